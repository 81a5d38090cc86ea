#include "platform/tls/records.h"

#include <algorithm>

#include "platform/bytes/bytes.h"

namespace tls {
namespace {

constexpr std::uint32_t kStreamHeaderBytes = header_bytes(Transport::kStream);
constexpr std::uint32_t kEpochAndSequenceBytes = 8;
constexpr std::uint32_t kMessageHeaderBytes = 4;
constexpr std::uint32_t kLongestSegment = 2048;

void append_record(Buffer& out, std::uint8_t type, std::uint16_t version, Bytes body) {
    const std::size_t start = out.size();
    out.resize(start + kStreamHeaderBytes + body.size());
    ByteWriter writer(out.data() + start, out.size() - start);
    writer.u8(type);
    writer.be16(version);
    writer.be16(body.size());
    writer.bytes(body);
}

}  // namespace

std::uint32_t Input::free_space() const {
    const std::uint32_t size = header_bytes(transport_) + longest_body_ + kLongestSegment;
    return size - std::min(size, buffered());
}

bool Input::append(Bytes bytes) {
    if (bytes.size() > free_space()) return false;
    forget_taken();
    const std::size_t start = bytes_.size();
    bytes_.resize(start + bytes.size());
    ByteWriter(bytes_.data() + start, bytes.size()).bytes(bytes);
    return true;
}

void Input::shrink(std::uint32_t size) {
    forget_taken();
    if (bytes_.capacity() > size) bytes_.shrink_to_fit();
    messages_.shrink_to_fit();
    joined_ = Buffer();
}

Input::Next Input::next(bool is_plain) {
    if (!is_plain || transport_ != Transport::kStream) return next_record();
    for (;;) {
        if (const Next message = next_message(); message.fault || !message.record.empty()) {
            return message;
        }
        const Next next = next_record();
        ByteReader in(next.record);
        const std::uint8_t type = in.u8();
        if (!in.ok() || type == kAlertRecord) return next;
        if (type != kHandshakeRecord) {
            return messages_.empty() ? next : Next{{}, Alert::kUnexpectedMessage};
        }
        messages_version_ = in.be16();
        const Bytes body = in.bytes(in.be16());
        messages_.insert(messages_.end(), body.begin(), body.end());
    }
}

Input::Next Input::next_record() {
    const Bytes waiting = Bytes(bytes_).subspan(taken_);
    ByteReader in(waiting);
    const std::uint8_t type = in.u8();
    in.skip(sizeof(std::uint16_t));
    if (transport_ == Transport::kDatagrams) in.skip(kEpochAndSequenceBytes);
    const std::uint32_t length = in.be16();

    if (transport_ == Transport::kStream && in.ok()) {
        if (type < kChangeCipher || type > kDataRecord) return {{}, Alert::kUnexpectedMessage};
        if (length > longest_body_) return {{}, Alert::kRecordOverflow};
    }
    if (!in.skip(length) || length > longest_body_) {
        if (transport_ == Transport::kDatagrams) taken_ = bytes_.size();
        return {};
    }
    const Bytes record = waiting.first(header_bytes(transport_) + length);
    taken_ += record.size();
    return {record};
}

Input::Next Input::next_message() {
    const std::uint32_t length = kMessageHeaderBytes + (ByteReader(messages_).be32() & 0xFF'FFFF);
    if (length > kLongestFragment) return {{}, Alert::kHandshakeFailure};
    if (length > messages_.size()) return {};
    joined_.clear();
    append_record(joined_, kHandshakeRecord, messages_version_, Bytes(messages_).first(length));
    messages_.erase(messages_.begin(), messages_.begin() + length);
    return {joined_};
}

void Input::forget_taken() {
    bytes_.erase(bytes_.begin(), bytes_.begin() + taken_);
    taken_ = 0;
}

void append_cut(Buffer& out, Bytes record, std::uint32_t fragment) {
    ByteReader in(record);
    const std::uint8_t type = in.u8();
    const std::uint16_t version = in.be16();
    in.skip(sizeof(std::uint16_t));
    while (in.ok() && in.left() != 0) {
        append_record(out, type, version, in.bytes(std::min(in.left(), fragment)));
    }
}

}  // namespace tls
