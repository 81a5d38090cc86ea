// Trees of values as payloads, and back: TLV, plain text and opaque.
//
// In a node, a text or opaque value is its bytes; an integer or time has 8 bytes (1, 2 and 4 are
// also read), a float is a double (or a single), a Boolean one byte, a link an `ObjectLink`. A
// resource's node must have its definition.
#pragma once

#include <cstddef>
#include <cstdint>

#include "m2m/lwm2m/model/definitions.h"
#include "m2m/lwm2m/model/node.h"

namespace lwm2m {

enum ContentFormat : int {
    kPlainText = 0,
    kOctetStream = 42,
    kOldPlainText = 1541,
    kOldTlv = 1542,
    kOldOpaque = 1544,
    kTlv = 11542,
};

// Besides -1
inline constexpr int kWrongFormat = -2;  // it cannot carry this resource
inline constexpr int kWrongInstanceId = -3;
inline constexpr int kWrongNode = -4;
inline constexpr int kNoSerialiser = -5;
inline constexpr int kTooLong = -6;  // for the buffer

// Answers the payload's length. The ids only appear in the trace. Plain text needs one byte more,
// for a terminator.
using Serialiser = int (*)(const Lwm2mPathNode* node, int object, int instance, int resource,
                           std::uint8_t* buffer, std::size_t size);
// Answers the bytes used. `*out` is the caller's to free; after a failure it is null.
using Deserialiser = int (*)(Lwm2mPathNode** out, const DefinitionRegistry* registry, int object,
                             int instance, int resource, const std::uint8_t* payload,
                             std::size_t length);

// Null where the format has nothing for the level.
struct Codec {
    Serialiser serialise_object;
    Serialiser serialise_instance;
    Serialiser serialise_resource;
    Deserialiser deserialise_object;
    Deserialiser deserialise_instance;
    Deserialiser deserialise_resource;
};

}  // namespace lwm2m

const lwm2m::Codec* serdes_lookup(int format);  // null: not one of the six

int serdes_serialise_object(int format, const Lwm2mPathNode* node, int object, std::uint8_t* buffer,
                            std::size_t size);
// Without an element around the resources.
int serdes_serialise_instance(int format, const Lwm2mPathNode* node, int object, int instance,
                              std::uint8_t* buffer, std::size_t size);
int serdes_serialise_resource(int format, const Lwm2mPathNode* node, int object, int instance,
                              int resource, std::uint8_t* buffer, std::size_t size);

// Resources without an instance's element around them become one instance with id -1.
int serdes_deserialise_object(int format, Lwm2mPathNode** out, const DefinitionRegistry* registry,
                              int object, const std::uint8_t* payload, std::size_t length);
// The resources may stand in an instance's element with the same id.
int serdes_deserialise_instance(int format, Lwm2mPathNode** out, const DefinitionRegistry* registry,
                                int object, int instance, const std::uint8_t* payload,
                                std::size_t length);
// Deserialises a resource.
int serdes_get_deserialiser(int format, Lwm2mPathNode** out, const DefinitionRegistry* registry,
                            int object, int instance, int resource, const std::uint8_t* payload,
                            std::size_t length);
