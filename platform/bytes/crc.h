// Cyclic redundancy checks that begin with the most significant bit.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

// Most significant bit first. The register may carry bits above its width between steps; they
// never come back.
template <unsigned kWidth, std::uint32_t kPolynomial>
struct ForwardCrc {
    static constexpr std::uint32_t kMask = ~0u >> (32 - kWidth);
    static constexpr unsigned kByte = kWidth - 8;  // where a byte enters

    static constexpr std::uint32_t step(std::uint32_t value) {
        const bool top = (value >> (kWidth - 1) & 1) != 0;
        return top ? value << 1 ^ kPolynomial : value << 1;
    }

    static constexpr std::array<std::uint32_t, 256> kTable = [] {
        std::array<std::uint32_t, 256> table{};
        for (std::uint32_t i = 0; i < table.size(); ++i) {
            std::uint32_t value = i << kByte;
            for (int bit = 0; bit < 8; ++bit) value = step(value);
            table[i] = value & kMask;
        }
        return table;
    }();

    static std::uint32_t run(std::uint32_t value, const std::uint8_t* data, std::size_t bits) {
        for (; bits >= 8; bits -= 8) {
            value = value << 8 ^ kTable[(value >> kByte ^ *data++) & 0xFF];
        }
        if (bits != 0) {
            const std::uint32_t taken = *data & 0xFF00 >> bits;
            value ^= taken << kByte;
            for (; bits != 0; --bits) value = step(value);
        }
        return value & kMask;
    }
};
