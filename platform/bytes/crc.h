// Cyclic redundancy checks, a table each.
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

// Least significant bit first. The polynomial is written that way too.
template <typename Word, Word kPolynomial>
struct ReflectedCrc {
    static constexpr Word step(Word value) {
        return (value & 1) != 0 ? value >> 1 ^ kPolynomial : value >> 1;
    }

    static constexpr std::array<Word, 256> kTable = [] {
        std::array<Word, 256> table{};
        for (std::size_t i = 0; i < table.size(); ++i) {
            Word value = static_cast<Word>(i);
            for (int bit = 0; bit < 8; ++bit) value = step(value);
            table[i] = value;
        }
        return table;
    }();

    static Word run(Word value, const std::uint8_t* data, std::size_t bytes) {
        for (; bytes != 0; --bytes) value = value >> 8 ^ kTable[(value ^ *data++) & 0xFF];
        return value;
    }
};
