// The TLS layer's client of the keymaster: an AES-256-GCM key that only the secure world can use.
//
// Any task may call; a call waits for the secure world. All answer 0, or -1 after a debug message.
// What they hand out is the caller's, to be given to `heap::free`; after a failure nothing is.
#pragma once

#include <cstdint>

namespace ssl_km {

inline constexpr std::uint32_t kEncrypt = 0;
inline constexpr std::uint32_t kDecrypt = 1;
inline constexpr std::uint32_t kNonceBytes = 12;
inline constexpr std::uint32_t kTagBytes = 8;  // what encrypting adds to a text

}  // namespace ssl_km

// Opens the keymaster's service for good; the two calls below do it when nobody has. A failure is
// answered with the result of the step that failed.
int ssl_KM_TA_crypto_services_initialize();

// The blob is of use on this device only, and only to the firmware itself.
[[nodiscard]] int ssl_km_ta_generate_key(std::uint8_t** blob, std::uint32_t* blob_length);

// Whether no later call can use the blob either: it is damaged, or another device's. A secure world
// that is absent, busy or out of memory refuses nothing.
[[nodiscard]] bool ssl_km_ta_refuses_key(const std::uint8_t* blob, std::uint32_t blob_length);

// `input` is needed also when `length` is 0. Decrypting fails when a byte was changed.
[[nodiscard]] int ssl_km_ta_encrypt_decrypt(const std::uint8_t* blob, std::uint32_t blob_length,
                                            const std::uint8_t* nonce, const std::uint8_t* input,
                                            std::uint32_t length, std::uint8_t** result,
                                            std::uint32_t* result_length, std::uint32_t operation);
