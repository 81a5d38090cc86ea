// Inside `formats`: elements of TLV, whose head is that of platform/coap/tlv.h.
#pragma once

#include "m2m/lwm2m/formats/codecs.h"
#include "platform/coap/tlv.h"

namespace lwm2m::tlv {

using tlv_kit::Holds;
using enum tlv_kit::Holds;

// These are `Serialiser`s and `Deserialiser`s.
std::remove_pointer_t<Serialiser> write_object, write_instance, write_resource;
std::remove_pointer_t<Deserialiser> read_object, read_instance, read_resource;

}  // namespace lwm2m::tlv
