// What the fields of a description say about a structure in memory.
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>
#include <span>

#include "platform/modem/idl/service.h"

namespace pcx_idl {

// Numbers are copied as they lie in memory.
static_assert(std::endian::native == std::endian::little);

inline std::uint32_t word_at(const std::uint8_t* structure, std::uint32_t at) {
    std::uint32_t word;
    std::memcpy(&word, structure + at, sizeof word);
    return word;
}

inline std::uint32_t count_of(const Field& field, const std::uint8_t* structure) {
    return field.count == Count::kFixed ? field.most : word_at(structure, field.count_at);
}

// Text and bytes that are an element by themselves end with it.
inline bool writes_count(const Field& field) {
    const bool in_group = field.presence == Presence::kInGroup;
    switch (field.count) {
        case Count::kWritten:
            return true;
        case Count::kRest:
            return in_group;
        case Count::kFixed:
            return in_group && field.value == Value::kText;
        case Count::kInField:
            break;
    }
    return false;
}

// A response that reports a failure has none of its required elements.
inline bool has_failed(std::span<const Field> fields, const std::uint8_t* structure) {
    return !fields.empty() && fields[0].presence == Presence::kResult && word_at(structure, 0) != 0;
}

}  // namespace pcx_idl
