#include "m2m/at/cmux/frames.h"

#include "platform/bytes/bytes.h"
#include "platform/bytes/crc.h"

namespace cmux {
namespace {

constexpr std::uint8_t kFlag = 0xF9;
constexpr std::uint32_t kShortHeader = 3;
constexpr std::uint32_t kLongestShort = 127;  // for one length octet

std::uint8_t fcs_of(Bytes header, const Frame& frame) {
    using Crc = ReflectedCrc<std::uint8_t, 0xE0>;
    const Bytes covered = frame.control == kUih ? Bytes{} : frame.information;
    const std::uint8_t value = Crc::run(0xFF, header.data(), header.size());
    return 0xFF - Crc::run(value, covered.data(), covered.size());
}

}  // namespace

Bytes encode(const Frame& frame, std::span<std::uint8_t, kLongestFrame> to) {
    const std::size_t length = frame.information.size();
    ByteWriter out(to);
    out.u8(kFlag);
    out.u8(frame.address);
    out.u8(frame.control);
    if (length <= kLongestShort) {
        out.u8(static_cast<std::uint8_t>(length << 1 | kLastOctet));
    } else {
        out.le16(static_cast<std::uint16_t>(length << 1));
    }
    const std::uint8_t fcs = fcs_of(out.written().subspan(1), frame);
    out.bytes(frame.information);
    out.u8(fcs);
    out.u8(kFlag);
    return out.written();
}

std::optional<Frame> Receiver::take(std::uint8_t octet, std::uint32_t largest_information) {
    switch (cmuxRxState) {
        case State::kHunt:
            held_ = 0;
            if (octet == kFlag) cmuxRxState = State::kHeader;
            break;
        case State::kHeader:
            if (held_ == 0 && octet == kFlag) break;
            octets_[held_++] = octet;
            if (held_ < kShortHeader) break;
            length_ = octet >> 1;
            cmuxRxState = State::kSecondLength;
            if ((octet & kLastOctet) != 0) start_body(largest_information);
            break;
        case State::kSecondLength:
            octets_[held_++] = octet;
            length_ |= std::uint32_t{octet} << 7;
            start_body(largest_information);
            break;
        case State::kBody:
            octets_[held_++] = octet;
            if (held_ > header_size_ + length_) cmuxRxState = State::kClosingFlag;
            break;
        case State::kClosingFlag:
            InitCMUXRx();
            if (octet == kFlag) return checked();
            break;
    }
    return std::nullopt;
}

void Receiver::start_body(std::uint32_t largest_information) {
    header_size_ = held_;
    cmuxRxState = length_ <= largest_information ? State::kBody : State::kHunt;
}

std::optional<Frame> Receiver::checked() const {
    ByteReader in(octets_.data(), held_);
    const Bytes header = in.bytes(header_size_);
    ByteReader fields(header);
    const Frame frame{fields.u8(), fields.u8(), in.bytes(length_)};
    if (in.u8() != fcs_of(header, frame)) return std::nullopt;
    return frame;
}

}  // namespace cmux
