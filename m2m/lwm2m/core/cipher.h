// The cipher of stored credentials: AES-128-GCM. Its key, vector and additional data are the same
// for every value, and come from the factory's secrets.
#pragma once

#include <cstddef>
#include <cstdint>

namespace lwm2m {

inline constexpr std::size_t kCipherBlock = 16;  // lengths are multiples of it; so long is the tag

}  // namespace lwm2m

// The enciphered form is the ciphertext and the tag. `*out` is null or a block of the heap, which
// is replaced by one for `m2mb_os_free`. 0, -1 or -2.
int brant_lwm2m_crypto_encrypt(const void* clear, std::size_t length, std::uint8_t** out,
                               std::size_t* out_length);
int brant_lwm2m_crypto_decrypt(const void* enciphered, std::size_t length, std::uint8_t** out,
                               std::size_t* out_length);
