// Values as bytes, and what the handlers of the Security, Server and Access Control objects share.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>

#include "m2m/lwm2m/core/context.h"

namespace lwm2m {

using Bytes = std::span<const std::uint8_t>;

inline Bytes bytes_of(const void* data, std::size_t length) {
    return {static_cast<const std::uint8_t*>(data), length};
}
template <typename Field>
Bytes bytes_of(const Field& field) {
    return bytes_of(&field, sizeof field);
}

std::optional<double> float_of(Bytes value);  // of 4 or 8 bytes
bool is_true(Bytes value);                    // a Boolean of any width
std::string hex_of(Bytes bytes);

// What a read handler does with the field that it has found.
inline int hand_out(Bytes field, const void** value, std::size_t* length) {
    *value = field.data();
    *length = field.size();
    return kContent;
}

// What a write handler does with the number of bytes that it has taken, or -1.
inline int report_taken(int taken, bool* changed) {
    if (taken >= 0 && changed != nullptr) *changed = true;
    return taken;
}

// A number for a field of 32 bits. One of fewer bytes is traced, and taken.
std::optional<std::int64_t> number_of(Bytes value);
// These answer the bytes taken, or -1.
int set_word(std::int32_t* field, Bytes value);  // the low 32 bits
int set_byte(std::uint8_t* field, Bytes value);  // the first

inline int accept_resource(Lwm2mCoreContext*, int, int, int) { return 0; }

// Takes an instance, or a resource, out of the tree and the store, with its endpoints.
void forget_path(Lwm2mCoreContext* context, const Path& path);

// Whether the Security object takes its secret key as hexadecimal text now.
bool takes_key_as_hex(const Lwm2mCoreContext* context);

}  // namespace lwm2m
