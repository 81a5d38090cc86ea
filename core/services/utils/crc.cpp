#include "core/services/utils/crc.h"

#include "core/debugtools/err.h"
#include "platform/bytes/crc.h"

namespace {

// The line tells in the crash record which of the calls got no data.
template <std::uint16_t kLine>
const std::uint8_t* required(const void* data) {
    if (data == nullptr) ERR_FATAL("crc", kLine, 0, 0, 0);
    return static_cast<const std::uint8_t*>(data);
}

using Crc16 = ForwardCrc<16, 0x1021>;
using Crc30 = ForwardCrc<30, 0x6030B9C7 & 0x3FFFFFFF>;
using Crc32 = ForwardCrc<32, 0x04C11DB7>;

using Reflected16 = ReflectedCrc<std::uint16_t, 0x8408>;

std::uint16_t run_bits(std::uint16_t value, const std::uint8_t* data, unsigned bits) {
    value = Reflected16::run(value, data, bits / 8);
    const unsigned rest = bits % 8;
    if (rest != 0) value ^= data[bits / 8] & ((1 << rest) - 1);
    for (unsigned bit = 0; bit < rest; ++bit) value = Reflected16::step(value);
    return value;
}

}  // namespace

std::uint16_t crc_16_calc(const void* data, std::uint16_t bits) {
    return ~Crc16::run(0xFFFF, required<357>(data), bits);
}

std::uint16_t crc_16_l_calc(const void* data, std::uint16_t bits) {
    return ~run_bits(0xFFFF, required<432>(data), bits);
}

std::uint32_t crc_30_calc(const void* data, std::uint16_t bits) {
    return ~Crc30::run(Crc30::kMask, required<507>(data), bits) & Crc30::kMask;
}

std::uint32_t crc_30_step(std::uint32_t seed, const void* data, std::uint16_t bits) {
    return ~Crc30::run(~seed & Crc30::kMask, required<596>(data), bits) & Crc30::kMask;
}

std::uint16_t crc_16_step(std::uint16_t seed, const void* data, std::uint16_t bytes) {
    const std::uint8_t* at = required<683>(data);
    std::uint32_t value = ~seed & Crc16::kMask;
    for (std::uint32_t left = bytes; left != 0; --left) value = Crc16::run(value, at++, 8);
    return ~value;
}

std::uint16_t crc_16_l_step(std::uint16_t seed, const void* data, std::uint32_t bytes) {
    return ~Reflected16::run(~seed, required<743>(data), bytes);
}

std::uint32_t crc_32_calc(const void* data, std::uint16_t bits, std::uint32_t seed) {
    return Crc32::run(seed, required<797>(data), bits);
}
