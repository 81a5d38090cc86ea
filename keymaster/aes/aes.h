// AES keys: ECB, CBC, CTR and GCM on input that arrives in pieces of any length.
#pragma once

#include "keymaster/context/context.h"

namespace km {

extern const AlgorithmRow kAesRow;

}  // namespace km
