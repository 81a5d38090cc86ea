#include "dataservices/netservice/httpc/parser.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <utility>

#include "core/services/msg/msg.h"

namespace httpc {
namespace {

constexpr std::string_view kLineEnd = "\r\n";
// Of an empty line. Some servers pass on the lines of a script, which end without a CR.
constexpr std::string_view kHeaderEnds[] = {"\n\r\n", "\n\n"};
constexpr std::size_t kStatusOffset = 9;  // behind "HTTP/1.1 "
constexpr std::uint32_t kLongestExtension = 1024;

enum : std::uint32_t {
    kLowestStatus = 100,
    kSwitchingProtocols = 101,
    kLowestFinalStatus = 200,
    kNoContent = 204,
    kLowestRedirection = 300,
    kNotModified = 304,
    kHighestStatus = 999,
};

std::string_view take(std::string_view& input, std::size_t most) {
    const std::string_view taken = input.substr(0, most);
    input.remove_prefix(taken.size());
    return taken;
}

std::string_view trimmed(std::string_view text) {
    take(text, text.find_first_not_of(" \t"));
    return text.substr(0, text.find_last_not_of(" \t\r") + 1);
}

bool begins_with(std::string_view text, std::string_view word) {  // in either case
    return text.size() >= word.size() && ::strncasecmp(text.data(), word.data(), word.size()) == 0;
}

// The whole text, as a number of at most 31 bits.
std::optional<std::uint32_t> number_of(std::string_view text, int base) {
    std::uint32_t number = 0;
    const auto [end, error] = std::from_chars(text.begin(), text.end(), number, base);
    if (error != std::errc() || end != text.end() || number > INT32_MAX) return std::nullopt;
    return number;
}

}  // namespace

std::optional<Parser::Piece> Parser::next(std::string_view& input) {
    std::optional<Piece> piece;
    while (!piece && !input.empty()) {
        switch (phase_) {
            case Phase::kHeader:
                piece = read_header(input);
                break;
            case Phase::kCounted:
                return read_counted(input);
            case Phase::kUntilClose:
                return Piece{kMore, std::exchange(input, {})};
            case Phase::kChunkSize:
                piece = read_chunk_size(input);
                break;
            case Phase::kChunkData:
                return read_chunk_data(input);
            case Phase::kChunkEnd:
                piece = read_chunk_end(input);
                break;
        }
    }
    return piece;
}

std::string_view Parser::take_header() {
    if (!has_header() || std::exchange(is_header_taken_, true)) return {};
    return {room_.data(), header_length_};
}

std::optional<Parser::Piece> Parser::read_header(std::string_view& input) {
    // A chunked body ends with its size of 0; the line end behind that may come this late.
    if (header_length_ == 0) take(input, input.find_first_not_of(kLineEnd));
    const auto is_at_end = [&](std::string_view end) {
        return std::string_view(room_.data(), header_length_).ends_with(end);
    };
    while (std::ranges::none_of(kHeaderEnds, is_at_end)) {
        if (input.empty()) {
            MSG(kMsgLow, "HTTP session[%d] - response header is not received completely\n",
                session_);
            return std::nullopt;
        }
        if (header_length_ + 1 >= room_.size()) {
            MSG(kMsgError,
                "HTTP session[%d] - response header is not received completely(no buffer space)\n",
                session_);
            return Piece{kHeaderTooLarge};
        }
        room_[header_length_++] = take(input, 1).front();
    }
    room_[header_length_] = '\0';

    const char* const end = room_.data() + header_length_;
    status_ = 0;
    if (header_length_ > kStatusOffset) std::from_chars(&room_[kStatusOffset], end, status_);
    if (status_ < kLowestStatus || status_ > kHighestStatus) {
        MSG(kMsgError, "HTTP session[%d] - response code out of range[%d]\n", session_, status_);
        return Piece{kBadStatus};
    }
    if (status_ >= kLowestFinalStatus || status_ == kSwitchingProtocols) return begin_body(input);
    header_length_ = 0;  // an interim answer: the real one follows
    return std::nullopt;
}

std::optional<Parser::Piece> Parser::begin_body(std::string_view& input) {
    MSG(kMsgLow, "HTTP session[%d] - headersize[%u], datasize[%u]\n", session_, header_length_,
        input.size());
    announces_close_ = is_last_of_connection();
    phase_ = Phase::kCounted;
    if (!has_body()) return read_counted(input);
    if (field("Transfer-Encoding:")) {
        MSG(kMsgLow, "HTTP session[%d] - transfer encoding is set to chunked\n", session_);
        phase_ = Phase::kChunkSize;
        return std::nullopt;
    }
    const auto announced = field("Content-Length:");
    if (!announced) {
        phase_ = Phase::kUntilClose;
        return Piece{kMore, std::exchange(input, {})};
    }
    const auto length = number_of(*announced, 10);
    if (!length) return Piece{kMalformed};
    remaining_ = *length;
    MSG(kMsgLow, "HTTP session[%d] - reponse data content length[%d]\n", session_, remaining_);
    return read_counted(input);
}

// A proxy that refuses a tunnel says why.
bool Parser::has_body() const {
    const bool opens_tunnel = command_ == kConnect && status_ < kLowestRedirection;
    return command_ != kHead && !opens_tunnel && status_ != kNoContent && status_ != kNotModified;
}

bool Parser::is_last_of_connection() const {
    const std::string_view connection = field("Connection:").value_or("");
    const bool is_old = begins_with(room_.data(), "HTTP/1.0");
    return is_old ? !begins_with(connection, "keep-alive") : begins_with(connection, "close");
}

std::optional<std::string_view> Parser::field(std::string_view name) const {
    for (std::string_view rest(room_.data(), header_length_); !rest.empty();) {
        const std::string_view line = take(rest, rest.find('\n'));
        take(rest, 1);
        if (begins_with(line, name)) return trimmed(line.substr(name.size()));
    }
    return std::nullopt;
}

Parser::Piece Parser::read_counted(std::string_view& input) {
    const std::string_view data = take(input, remaining_);
    remaining_ -= data.size();
    if (remaining_ == 0) {
        MSG(kMsgLow, "HTTP session[%d] - received response data completely\n", session_);
        return {kComplete, data};
    }
    MSG(kMsgLow, "HTTP session[%d] - remaining response data [%d] bytes\n", session_, remaining_);
    return {kMore, data};
}

std::optional<Parser::Piece> Parser::read_chunk_size(std::string_view& input) {
    while (!input.empty()) {
        const char character = take(input, 1).front();
        if (character == '\n') return begin_chunk();
        if (character == ';' || extension_length_ != 0) {
            if (++extension_length_ <= kLongestExtension) continue;
            MSG(kMsgError, "HTTP session[%d] - chunk size still not received, invalid response\n",
                session_);
            return Piece{kMalformed};
        }
        if (size_line_length_ + 1 == sizeof size_line_) {
            MSG(kMsgError, "HTTP session[%d] - chunk size still not received, not enough memory\n",
                session_);
            return Piece{kMalformed};
        }
        size_line_[size_line_length_++] = character;
    }
    return std::nullopt;
}

std::optional<Parser::Piece> Parser::begin_chunk() {
    const auto size = number_of(trimmed({size_line_, size_line_length_}), 16);
    size_line_length_ = extension_length_ = 0;
    if (!size) {
        MSG(kMsgError, "HTTP session[%d] - chunk size is not valid\n", session_);
        return Piece{kMalformed};
    }
    if (*size == 0) {
        MSG(kMsgLow, "HTTP session[%d] - received chunked response data completely\n", session_);
        return Piece{kComplete};
    }
    remaining_ = *size;
    phase_ = Phase::kChunkData;
    return std::nullopt;
}

Parser::Piece Parser::read_chunk_data(std::string_view& input) {
    const std::string_view data = take(input, remaining_);
    remaining_ -= data.size();
    MSG(kMsgLow, "HTTP session[%d] - chunk size [%d] bytes, remaining chunk size [%d] bytes\n",
        session_, data.size(), remaining_);
    if (remaining_ == 0) {
        phase_ = Phase::kChunkEnd;
        remaining_ = kLineEnd.size();
    }
    return {kMore, data};
}

std::optional<Parser::Piece> Parser::read_chunk_end(std::string_view& input) {
    if (take(input, 1).front() != kLineEnd[kLineEnd.size() - remaining_]) {
        MSG(kMsgError, "HTTP session[%d] - invalid chunk offset [%d] bytes\n", session_,
            remaining_);
        return Piece{kMalformed};
    }
    if (--remaining_ == 0) {
        phase_ = Phase::kChunkSize;
    } else if (input.empty()) {
        MSG(kMsgLow, "HTTP session[%d] - chunk offset [%d] bytes\n", session_, remaining_);
    }
    return std::nullopt;
}

}  // namespace httpc
