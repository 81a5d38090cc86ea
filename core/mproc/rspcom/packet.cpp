/*
 * Turns a stream of bytes into checked packets and data into framed ones. The reader is fed byte
 * by byte and keeps its state between calls, so a packet may arrive in any number of pieces; its
 * data stays escaped. Framing does the reverse in one go, escaping first and summing afterwards.
 */
#include "core/mproc/rspcom/packet.h"

#include <charconv>

#include "platform/bytes/bytes.h"

namespace rspcom {
namespace {

constexpr std::uint8_t kStart = '$';
constexpr std::uint8_t kEnd = '#';
constexpr std::uint8_t kEscape = '}';
constexpr std::uint8_t kRepetition = '*';  // in a reply: the last character comes again
constexpr std::uint8_t kEscaped = 0x20;    // flipped in what follows an escape

bool needs_escape(std::uint8_t byte) {
    return byte == kStart || byte == kEnd || byte == kEscape || byte == kRepetition;
}

}  // namespace

PacketReader::Found PacketReader::take(std::uint8_t byte) {
    // Inside data it would be escaped: the rest of the last packet was lost.
    if (byte == kStart) {
        state_ = State::kData;
        length_ = digit_count_ = sum_ = 0;
        return Found::kNothing;
    }
    switch (state_) {
        case State::kOutside:
            return byte == kRefused ? Found::kRefusal : Found::kNothing;
        case State::kData:
            if (byte == kEnd) {
                state_ = State::kSum;
                return Found::kNothing;
            }
            // Bytes beyond the buffer are counted but not stored, so that `finish` can tell that
            // the packet was too long.
            if (length_ < data_.size()) data_[length_] = byte;
            ++length_;
            sum_ += byte;
            return Found::kNothing;
        case State::kSum:
            digits_[digit_count_++] = static_cast<char>(byte);
            return digit_count_ < digits_.size() ? Found::kNothing : finish();
    }
    return Found::kNothing;
}

// Both characters must be hex digits, of either case: "3F" passes, while "3x" stops the conversion
// early and "x3" fails it.
PacketReader::Found PacketReader::finish() {
    state_ = State::kOutside;
    std::uint8_t wanted = 0;
    const char* end = digits_.data() + digits_.size();
    const auto [stop, error] = std::from_chars(digits_.data(), end, wanted, 16);
    const bool is_good = error == std::errc{} && stop == end && wanted == sum_;
    return is_good && length_ <= data_.size() ? Found::kPacket : Found::kBadPacket;
}

std::size_t frame(std::span<const std::uint8_t> data, Framed& out) {
    constexpr char kDigits[] = "0123456789abcdef";
    ByteWriter writer(out);
    writer.u8(kStart);
    for (const std::uint8_t byte : data) {
        // '#' (0x23) goes out as '}' and 0x03.
        if (needs_escape(byte)) writer.u8(kEscape);
        writer.u8(needs_escape(byte) ? byte ^ kEscaped : byte);
    }
    std::uint8_t sum = 0;
    // The sum covers the data as escaped, without the '$', modulo 256: "OK" gives 0x4f + 0x4b =
    // 0x9a. It has to be taken before the '#' is written.
    for (const std::uint8_t byte : writer.written().subspan(1)) sum += byte;
    writer.u8(kEnd);
    writer.u8(kDigits[sum >> 4]);
    writer.u8(kDigits[sum & 15]);
    return writer.size();
}

}  // namespace rspcom
