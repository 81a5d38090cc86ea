// Files that the factory or a host has enciphered for this device: AES-CBC with a zero vector over
// the payload, its SHA-256 and a padding whose last byte is its length. The key is an item of the
// system file.
#pragma once

#include <cstdint>
#include <span>

#include "m2m/m2mb/crypto/secret.h"

namespace m2mb {

inline constexpr std::uint16_t kSealKeyItem = 3;

struct SealedFile {
    enum Error : std::uint8_t {
        kSound = 0,
        kNoFile = 1,
        kNoKey = 2,
        kNotDeciphered = 3,  // also: no whole number of blocks
        kWrongDigest = 4,    // also: no room for one
        kNoMeans = 5,        // memory, or a context of the secure world
    } error;
    crypto::Secret plain = {};
    std::span<std::uint8_t> payload = {};  // in `plain`, with a zero behind it
};

// Of a file above `most` bytes only so many are read.
SealedFile read_sealed_file(const char* path, std::uint16_t key_item,
                            std::uint32_t most = UINT32_MAX);

}  // namespace m2mb
