// The responses that are CBOR maps.
#pragma once

#include <cstdint>

#include "keymaster/context/context.h"

[[nodiscard]] int serializeGetCharacteristics(km::Output& output, const km::KeyContext& context);

// Tells an encryption's nonce and enters the operation in the handle table, which on success takes
// the context over.
[[nodiscard]] int km_serialize_begin(km::Output* output, km::Ptr<km::KeyContext>& context,
                                     std::uint64_t* handle);
