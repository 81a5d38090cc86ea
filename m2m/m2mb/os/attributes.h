// Attribute objects: one word for each selector from 2 on, in the width that the kind allows.
//
// This folder is compiled into customer modules, too, all but `system.cpp` and `hw_tmr.cpp`: it
// uses kernel services, no C++ run-time library, and of the firmware only what system.h names.
#pragma once

#include <cstdarg>
#include <cstdint>

#include "m2m/m2mb/os/os.h"

namespace os {

inline constexpr std::uint32_t kCreate = 0;
inline constexpr std::uint32_t kDelete = 1;
inline constexpr std::uint32_t kFirstValue = 2;
inline constexpr std::uint32_t kMostValues = 8;

// Four letters, as they lie in memory.
constexpr std::uint32_t tag(const char (&letters)[5]) {
    std::uint32_t word = 0;
    for (int i = 3; i >= 0; --i) word = word << 8 | static_cast<std::uint8_t>(letters[i]);
    return word;
}

enum class Width : std::uint8_t { kNone, kWord, kHalf, kByte, kTwoBits, kFlag };

struct AttributeKind {
    std::uint32_t tag;
    Width widths[kMostValues];  // kNone: no such selector
};

struct Attributes {
    std::uint32_t tag;
    std::uint32_t given;  // bit n: selector n was set
    std::uint32_t values[kMostValues];

    bool has(std::uint32_t selector) const { return (given & 1u << selector) != 0; }
    void set(std::uint32_t selector, std::uint32_t value) {
        given |= 1u << selector;
        values[selector - kFirstValue] = value;
    }
    std::uint32_t value(std::uint32_t selector) const { return values[selector - kFirstValue]; }
    template <typename T = char*>
    T address(std::uint32_t selector) const {
        return reinterpret_cast<T>(value(selector));
    }
    // What a handle shows as its name.
    const char* label() const { return address(has(3) && value(3) != 0 ? 3 : 2); }
};

M2MB_OS_RESULT_E set_items(Attributes** attr, const AttributeKind& kind, std::uint32_t count,
                           std::va_list items);

template <typename Attr>
M2MB_OS_RESULT_E set_items(Attr** attr, std::uint32_t count, std::va_list items) {
    if (attr == nullptr) return M2MB_OS_NULL_ARGUMENT;
    Attributes* base = *attr;
    const M2MB_OS_RESULT_E result = set_items(&base, Attr::kKind, count, items);
    *attr = static_cast<Attr*>(base);
    return result;
}

// The attributes that an init was given, checked.
template <typename Attr>
M2MB_OS_RESULT_E check_attributes(Attr** attr) {
    if (attr == nullptr || *attr == nullptr) return M2MB_OS_NULL_ARGUMENT;
    return (*attr)->tag == Attr::kKind.tag ? M2MB_OS_SUCCESS : M2MB_OS_INVALID;
}

// The object is made: its attributes are gone.
template <typename Attr>
void consume(Attr** attr) {
    (*attr)->tag = 0;
    m2mb_os_free(*attr);
    *attr = nullptr;
}

// Calls `apply(selector, value, is_first, is_last)` for each pair, until one gives a result other
// than 0, and returns that.
template <typename Apply>
auto for_each_item(std::uint32_t count, std::va_list items, Apply apply) {
    const std::uint32_t pairs = count & 0xFF;
    std::va_list values;
    va_copy(values, items);
    for (std::uint32_t i = 0; i < pairs; ++i) va_arg(values, std::uint32_t);
    decltype(apply(0u, 0u, true, true)) result{};
    for (std::uint32_t i = 0; i < pairs && result == 0; ++i) {
        const auto selector = va_arg(items, std::uint32_t);
        const auto value = va_arg(values, std::uint32_t);
        result = apply(selector, value, i == 0, i + 1 == pairs);
    }
    va_end(values);
    return result;
}

}  // namespace os
