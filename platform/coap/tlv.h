// The head of an element in LwM2M's TLV format, for both LwM2M clients. The value follows it.
//
//     type     bits 7-6 what it holds, bit 5 the id has 16 bits, bits 4-3 bytes of the length
//     field;
//              without one, bits 2-0 are the length
//     id       8 or 16 bits
//     length   up to 24 bits
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>

#include "platform/bytes/bytes.h"

namespace tlv_kit {

enum Holds : std::uint8_t {
    kInstance = 0x00,
    kResourceInstance = 0x40,
    kMultipleResource = 0x80,
    kResource = 0xC0,
};

inline constexpr std::size_t kLongestHead = 6, kLongestValue = 0xFFFFFF;

struct Head {
    Holds holds;
    std::uint16_t id;
    std::uint32_t length;  // of the value

    std::size_t size() const { return 2 + is_wide() + width(); }

    void write(ByteWriter& out) const {
        out.u8(holds | (is_wide() ? kWideId : 0) |
               (width() != 0 ? width() << kWidthShift : length));
        is_wide() ? out.be16(id) : out.u8(id);
        for (unsigned left = width(); left-- != 0;) out.u8(length >> 8 * left);
    }
    // The reader is no longer `ok` when it is not all there.
    static Head read(ByteReader& in) {
        const std::uint8_t type = in.u8();
        const std::uint16_t id = (type & kWideId) != 0 ? in.be16() : in.u8();
        Head head{Holds(type & kHoldsMask), id, 0};
        const unsigned width = type >> kWidthShift & 3;
        if (width == 0) head.length = type & kShortLengthMask;
        for (const std::uint8_t byte : in.bytes(width)) head.length = head.length << 8 | byte;
        return head;
    }

  private:
    static constexpr std::uint8_t kHoldsMask = 0xC0, kWideId = 0x20, kShortLengthMask = 0x07;
    static constexpr unsigned kWidthShift = 3;

    bool is_wide() const { return id > UINT8_MAX; }
    unsigned width() const {
        return length <= kShortLengthMask ? 0 : (std::bit_width(length) + 7) / 8;
    }
};

}  // namespace tlv_kit
