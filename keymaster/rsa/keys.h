// The material of an RSA key: a directory of eight offsets and lengths, then the numbers,
// big-endian and in the order of the library's key record.
#pragma once

#include "keymaster/context/context.h"

namespace km {

int rsa_generate(KeyContext& context);
int rsa_import(KeyContext& context, std::uint32_t format, Bytes data);
int rsa_export(KeyContext& context, std::uint32_t format, Output& output);
int rsa_encrypt_decrypt_secret(KeyContext& context, const Protection& protection);

// Gives the key the type for its secret: with CRT when it has all that takes.
[[nodiscard]] int load_rsa_key(const KeyContext& context, RsaKey& key);

}  // namespace km
