// What the files of this folder share.
#pragma once

#include <cstring>
#include <span>
#include <string_view>

#include "dataservices/iot_app/lwm2m/support/support.h"
#include "dataservices/iot_app/lwm2m/values/values.h"

namespace values {

inline std::string_view text_at(const void* bytes, std::size_t length) {
    return {static_cast<const char*>(bytes), length};
}
inline std::string_view text_of(const lwm2m_value& record) {
    return text_at(record.value.buffer.bytes, record.value.buffer.length);
}
inline std::span<lwm2m_value> children_of(const lwm2m_value& record) {
    return {record.value.children.array, record.value.children.count};
}

// A new buffer of exactly that text. Its length; 0, and null, when it is empty or without memory.
inline int hand_out(std::string_view text, std::uint8_t** out) {
    *out = text.empty() ? nullptr : static_cast<std::uint8_t*>(lwm2m_malloc(text.size()));
    if (*out == nullptr) return 0;
    std::memcpy(*out, text.data(), text.size());
    return text.size();
}

bool read_id(std::string_view text, std::uint16_t* id);  // half of an object link

}  // namespace values
