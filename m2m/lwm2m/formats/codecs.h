// Inside `formats`: the three codecs, and what they share.
#pragma once

#include <optional>
#include <span>

#include "m2m/lwm2m/formats/formats.h"

namespace lwm2m {

using Bytes = std::span<const std::uint8_t>;

extern const Codec kTlvCodec;
extern const Codec kPlainTextCodec;
extern const Codec kOpaqueCodec;

// Of a resource instance's node. Nothing: the value has a width that its type cannot have.
std::optional<std::int64_t> integer_of(const Lwm2mPathNode& node);
std::optional<double> float_of(const Lwm2mPathNode& node);
std::optional<ObjectLink> link_of(const Lwm2mPathNode& node);

// Gives a resource's node an instance. False: no memory, or the value is too long.
bool add_instance(Lwm2mPathNode& resource, int id, const void* value, std::size_t length);
template <typename Value>
bool add_instance(Lwm2mPathNode& resource, int id, Value value) {
    return add_instance(resource, id, &value, sizeof value);
}

}  // namespace lwm2m
