// What both ends of the data multiplexer send each other: a header of 8 bytes, then the frame.
#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/bytes/bytes.h"

namespace mux {

inline constexpr unsigned kChannels = 9;
inline constexpr std::size_t kLongestFrame = 8192;

enum class Command : std::uint8_t {
    kData = 0,
    kOpen = 1,
};

struct Header {
    static constexpr std::size_t kSize = 8;

    Command command = Command::kData;
    std::uint8_t channel = 0;
    std::uint16_t length = 0;  // of the frame
    std::uint32_t tag = 0;     // the sender's own, nothing to the receiver

    void write(ByteWriter& out) const {
        out.u8(static_cast<std::uint8_t>(command));
        out.u8(channel);
        out.le16(length);
        out.le32(tag);
    }
    // False unless the header is sound and exactly its frame follows.
    bool read(ByteReader& in) {
        command = static_cast<Command>(in.u8());
        channel = in.u8();
        length = in.le16();
        tag = in.le32();
        return in.ok() && command <= Command::kOpen && channel < kChannels &&
               length <= kLongestFrame && length == in.left();
    }
};

// In front of each IP packet, in the frames of the channel that carries the links.
struct LinkHeader {
    static constexpr std::size_t kSize = 4;
    static constexpr std::uint8_t kPaddingBits = 0x3F;

    std::uint8_t padding = 0;  // bytes behind the packet, to whole words
    std::uint8_t mux_id = 0;   // the link's number + 1
    std::uint16_t length = 0;  // of the packet and its padding

    void write(ByteWriter& out) const {
        out.u8(padding);
        out.u8(mux_id);
        out.be16(length);
    }
    // What the lengths are worth is the reader's matter: the module trims a packet to what its IP
    // header says.
    bool read(ByteReader& in) {
        padding = in.u8() & kPaddingBits;
        mux_id = in.u8();
        length = in.be16();
        return in.ok();
    }
};

}  // namespace mux
