// Structures to elements and back, driven by the fields of a description.
#pragma once

#include <cstdint>
#include <span>

#include "platform/modem/idl/service.h"

namespace pcx_idl {

// False when a count or a text is longer than described, or the buffer is full.
bool encode(std::span<const Field> fields, const void* structure, ByteWriter& out);

// False when the bytes do not fit the description; the structure is then half filled. It is
// expected to be clear.
bool decode(std::span<const Field> fields, ByteReader& in, void* structure);

}  // namespace pcx_idl
