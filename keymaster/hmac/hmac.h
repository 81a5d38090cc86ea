// HMAC keys: signing and verifying with the one digest that a key has.
#pragma once

#include "keymaster/context/context.h"

namespace km {

extern const AlgorithmRow kHmacRow;

}  // namespace km
