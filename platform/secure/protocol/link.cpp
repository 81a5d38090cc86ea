/*
 * Carries requests and answers over a stream socket as frames with a length in front. Each send
 * works out the size of its body, and send_frame writes length and body into one buffer and pushes
 * it out; each receive has receive_frame collect a whole frame and then parses it. Both directions
 * share `frame_`, so a body that was received is good only until the next call on the same link.
 */
#include "platform/secure/protocol/link.h"

#include <sys/socket.h>

#include <algorithm>
#include <cerrno>

#include "platform/bytes/bytes.h"

namespace secure {
namespace {

// A frame is the length of its body, then the body.
constexpr std::size_t kLengthSize = 4;
constexpr std::size_t kLongestBody = 32 << 20;
constexpr std::size_t kUsualFrame = 16 << 10;  // read in one go

// The id, four arguments and the counter: 4 + 16 + 8. The input follows and takes the rest of the
// body.
constexpr std::size_t kRequestSize = 28;
constexpr std::size_t kAnswerSize = 16;
constexpr std::size_t kOutputSize = 8;

}  // namespace

template <typename Fill>
bool Link::send_frame(std::size_t size, const Fill& fill_body) {
    // The buffer grows and never shrinks, so what goes out is what was written, not the whole
    // buffer.
    frame_.resize(std::max(frame_.size(), kLengthSize + size));
    ByteWriter out(frame_);
    out.le32(size);
    fill_body(out);
    for (std::span<const std::uint8_t> left = out.written(); !left.empty();) {
        // The socket may take only a part, and the loop goes on with the rest. Without
        // MSG_NOSIGNAL a closed peer would raise SIGPIPE instead of giving an error.
        const ssize_t sent = ::send(socket_, left.data(), left.size(), MSG_NOSIGNAL);
        if (sent < 0 && errno != EINTR) return false;
        if (sent > 0) left = left.subspan(sent);
    }
    return true;
}

// Reads as much as has come: the other end sends nothing behind a frame until it is asked.
bool Link::fill(std::size_t* have, std::size_t wanted) {
    frame_.resize(std::max({frame_.size(), wanted, kUsualFrame}));
    while (*have < wanted) {
        // Asking for 4 bytes offers room for 16384, so a usual frame comes with its length in one
        // read.
        const std::size_t room = std::max(wanted, kUsualFrame) - *have;
        const ssize_t got = ::recv(socket_, frame_.data() + *have, room, 0);
        if (got == 0 || (got < 0 && errno != EINTR)) return false;
        if (got > 0) *have += got;
    }
    return true;
}

bool Link::receive_frame(std::span<const std::uint8_t>* body) {
    std::size_t have = 0;
    if (!fill(&have, kLengthSize)) return false;
    const std::uint32_t size = ByteReader(frame_).le32();
    // The limit is checked before `fill` resizes the buffer, so a wild length cannot claim memory.
    if (size > kLongestBody || !fill(&have, kLengthSize + size)) return false;
    *body = std::span(frame_).subspan(kLengthSize, size);
    // Bytes beyond the frame would be lost, as the next call starts from zero; they count as an
    // error. A body of 28 must leave exactly 32.
    return have == kLengthSize + size;
}

bool Link::send(const Request& request) {
    return send_frame(kRequestSize + request.input.size(), [&](ByteWriter& out) {
        out.le32(request.id);
        for (const std::uint32_t word : request.args) out.le32(word);
        out.le64(request.counter);
        out.bytes(request.input);
    });
}

bool Link::send(const Answer& answer) {
    std::size_t size = kAnswerSize;
    // One output of 10 bytes makes a body of 16 + 8 + 10 = 34.
    for (const Output& output : answer.outputs) size += kOutputSize + output.bytes.size();
    return send_frame(size, [&](ByteWriter& out) {
        out.le32(answer.status);
        for (const std::uint32_t word : answer.results) out.le32(word);
        for (const Output& output : answer.outputs) {
            out.le32(output.address);
            out.le32(output.bytes.size());
            out.bytes(output.bytes);
        }
    });
}

bool Link::receive(Request* request) {
    std::span<const std::uint8_t> body;
    if (!receive_frame(&body)) return false;
    ByteReader in(body);
    request->id = in.le32();
    for (std::uint32_t& word : request->args) word = in.le32();
    request->counter = in.le64();
    request->input = in.rest();
    return in.ok();
}

bool Link::receive(Answer* answer) {
    std::span<const std::uint8_t> body;
    if (!receive_frame(&body)) return false;
    ByteReader in(body);
    answer->status = in.le32();
    for (std::uint32_t& word : answer->results) word = in.le32();
    // The caller may pass an answer that was used before. Its new outputs are copies and, unlike a
    // request's input, outlive the frame.
    answer->outputs.clear();
    while (in.ok() && in.left() != 0) {
        const std::uint32_t address = in.le32();
        const auto bytes = in.bytes(in.le32());
        answer->outputs.push_back({address, {bytes.begin(), bytes.end()}});
    }
    return in.ok();
}

}  // namespace secure
