// Inside `formats`: a TLV element is a type byte, an id, maybe a length, and the value.
//
//     bits 7-6  what it holds
//     bit  5    the id has 16 bits, not 8
//     bits 4-3  bytes of the length field; 0: the length is in bits 2-0
#pragma once

#include "m2m/lwm2m/formats/codecs.h"

namespace lwm2m::tlv {

enum Holds : std::uint8_t {
    kInstance = 0x00,
    kResourceInstance = 0x40,
    kMultipleResource = 0x80,
    kResource = 0xC0,
};
inline constexpr std::uint8_t kHoldsMask = 0xC0;
inline constexpr std::uint8_t kWideId = 0x20;
inline constexpr int kLengthWidthShift = 3;
inline constexpr std::uint8_t kShortLengthMask = 0x07;

// These are `Serialiser`s and `Deserialiser`s.
std::remove_pointer_t<Serialiser> write_object, write_instance, write_resource;
std::remove_pointer_t<Deserialiser> read_object, read_instance, read_resource;

}  // namespace lwm2m::tlv
