// The keymaster's digests and the library's ids for them.
#pragma once

#include <cstdint>

#include "platform/secure/tabase/crypto.h"

namespace km {

struct DigestRow {
    std::uint8_t bytes;
    vault_hash_id id;
    vault_hash_id oaep_id;
};

// By `km::Digest`.
inline constexpr DigestRow kDigests[] = {
    {0, kVaultNoHash, kVaultNoHash},      {16, kVaultMd5, kVaultMd5},
    {20, kVaultSha1, kVaultSha1},         {28, kVaultSha224, kVaultOaepSha224},
    {32, kVaultSha256, kVaultOaepSha256}, {48, kVaultSha384, kVaultOaepSha384},
    {64, kVaultSha512, kVaultOaepSha512},
};

}  // namespace km
