// RSA keys of 256 to 4096 bits: making, importing and exporting them (keys.cpp), and signing,
// verifying, encrypting and decrypting (rsa.cpp).
#pragma once

#include "keymaster/context/context.h"

namespace km {

extern const AlgorithmRow kRsaRow;

}  // namespace km
