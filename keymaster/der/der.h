// Keys in the formats of the world outside: PKCS#8 (RFC 5208) comes in, a SubjectPublicKeyInfo
// (RFC 5280) goes out. The encoding itself is in asn1.h.
#pragma once

#include <array>
#include <cstdint>

#include "keymaster/services/memory.h"
#include "platform/secure/ikeyrix/ikeyrix.h"

namespace km {

// Numbers are big-endian and point into bytes of the caller's.
struct AsymmetricKey {
    Algorithm algorithm;
    std::array<Bytes, 8> rsa;  // in the order of PKCS#1, from the modulus
    std::uint32_t curve;
    std::uint32_t curve_bits;
    Bytes scalar, x, y;
};

}  // namespace km

// Private numbers lose their leading zeros. An EC key must bring its public point, uncompressed.
[[nodiscard]] int pkcs8_parse(km::Bytes der, km::AsymmetricKey* key);

// Takes the modulus and the public exponent, or the curve, x and y.
[[nodiscard]] int X509SubKeyInfo_write_noCert(const km::AsymmetricKey& key, km::Buffer& der);
