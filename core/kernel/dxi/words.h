// How a call's arguments travel: as 32-bit words that follow each other, a 64-bit value as two, the
// low one first. Modules and the firmware share this header.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <type_traits>

// In place of the address of the ten words: there are none.
inline constexpr std::uint32_t kDxiNoWords = 0x4E415247;

namespace dxi {

using Words = std::array<std::uint32_t, 12>;  // p0, p1 and the ten further ones

template <typename T>
inline constexpr std::size_t kWordsOf = sizeof(T) == 8 ? 2 : 1;

template <typename T>
std::uint32_t to_word(T value) {
    static_assert(!std::is_floating_point_v<T>);
    if constexpr (std::is_pointer_v<T> || std::is_null_pointer_v<T>) {
        return reinterpret_cast<std::uint32_t>(value);
    } else {
        return static_cast<std::uint32_t>(value);
    }
}

// A narrow type gets the low bits.
template <typename T>
T from_words(const std::uint32_t* words) {
    static_assert(!std::is_floating_point_v<T>);
    if constexpr (std::is_pointer_v<T>) {
        return reinterpret_cast<T>(words[0]);
    } else if constexpr (kWordsOf<T> == 2) {
        return static_cast<T>(std::uint64_t{words[1]} << 32 | words[0]);
    } else {
        return static_cast<T>(words[0]);
    }
}

template <typename... Arguments>
Words to_words(Arguments... arguments) {
    static_assert((kWordsOf<Arguments> + ... + 0) <= Words{}.size());
    Words words{};
    std::size_t at = 0;
    [[maybe_unused]] const auto put = [&]<typename T>(T value) {
        words[at++] = to_word(value);
        if constexpr (kWordsOf<T> == 2) words[at++] = static_cast<std::uint64_t>(value) >> 32;
    };
    (put(arguments), ...);
    return words;
}

}  // namespace dxi
