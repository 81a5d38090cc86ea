// The library's cryptography, called with the keymaster's digests, modes and paddings; only here
// are they translated. The library's error e comes back as -e.
#pragma once

#include <cstdint>
#include <memory>

#include "platform/secure/ikeyrix/ikeyrix.h"
#include "platform/secure/tabase/crypto.h"

void km_hash_deinit(vault_hash* hash);
void km_hmac_deinit(vault_hash* hmac);
void km_cipher_deinit(vault_cipher* cipher);

namespace km {

template <auto release>
struct ReleaseWith {
    void operator()(auto* engine) const { release(engine); }
};
using Hash = std::unique_ptr<vault_hash, ReleaseWith<km_hash_deinit>>;
using Hmac = std::unique_ptr<vault_hash, ReleaseWith<km_hmac_deinit>>;
using Cipher = std::unique_ptr<vault_cipher, ReleaseWith<km_cipher_deinit>>;

inline constexpr std::size_t kLongestDigest = 64;
std::size_t digest_bytes(std::uint32_t digest);  // 0 for none and for an unknown one

// The library's key record; its numbers are erased and freed with it.
struct RsaKey : vault_rsa_key {
    RsaKey() : vault_rsa_key{} {}
    RsaKey(const RsaKey&) = delete;
    RsaKey& operator=(const RsaKey&) = delete;
    ~RsaKey();
};

struct RsaScheme {
    std::uint32_t padding;
    std::uint32_t digest;
};

std::size_t byte_length(const vault_bigint& number);
// Writes it big-endian, without leading zeros, to the beginning of `out`.
[[nodiscard]] int write_number(const vault_bigint& number, MutableBytes out);

}  // namespace km

[[nodiscard]] int km_device_kdf(km::Bytes input, km::MutableBytes output);

[[nodiscard]] int km_hash_init(km::Hash& hash, std::uint32_t digest);
[[nodiscard]] int km_hash_update(km::Hash& hash, km::Bytes data);
[[nodiscard]] int km_hash_final(km::Hash& hash, km::MutableBytes out);

[[nodiscard]] int km_hmac(std::uint32_t digest, km::Bytes data, km::Bytes key,
                          km::MutableBytes out);
[[nodiscard]] int km2_hmac_init(km::Hmac& hmac, std::uint32_t digest, km::Bytes key);
[[nodiscard]] int km_hmac_update(km::Hmac& hmac, km::Bytes data);
[[nodiscard]] int km_hmac_final(km::Hmac& hmac, km::MutableBytes out);

[[nodiscard]] int km_cipher_init(km::Cipher& cipher, std::uint32_t key_bits);
// Key, IV and tag are bytes. Direction and mode are a `km::Purpose` and a `km::BlockMode`.
[[nodiscard]] int km_cipher_set_param(km::Cipher& cipher, vault_cipher_param param,
                                      km::Bytes value);
[[nodiscard]] int km_cipher_set_param(km::Cipher& cipher, vault_cipher_param param,
                                      std::uint32_t value);
[[nodiscard]] int km_cipher_get_param(km::Cipher& cipher, vault_cipher_param param,
                                      km::MutableBytes value);
[[nodiscard]] int km_cipher_get_param(km::Cipher& cipher, km::BlockMode* mode);
// Both write as many bytes as they read; the second is for GCM, like the two after it.
[[nodiscard]] int KM2_SW_CipherData(km::Cipher& cipher, km::Bytes in, km::MutableBytes out);
[[nodiscard]] int KM2_SW_UpdateData(km::Cipher& cipher, km::Bytes in, km::MutableBytes out);
[[nodiscard]] int km_ae_update_aad(km::Cipher& cipher, km::Bytes data);
[[nodiscard]] int KM2_SW_FinalData(km::Cipher& cipher);

// Gives `number` a big integer with this value. `name` is for the log.
[[nodiscard]] int km2_rsa_init_key(vault_bigint*& number, km::Bytes big_endian, const char* name);
// 0 when the message, read as a number, is below the modulus.
[[nodiscard]] int km2_util_check_msg_gt_modulus(const km::RsaKey& key, km::Bytes message);

// `*out` names the room, and after a success the result.
[[nodiscard]] int km_rsa_sign(const km::RsaKey& key, km::RsaScheme scheme, km::Bytes message,
                              km::MutableBytes* out);
[[nodiscard]] int km_rsa_verify(const km::RsaKey& key, km::RsaScheme scheme, km::Bytes message,
                                km::Bytes signature);
[[nodiscard]] int km_rsa_encrypt(const km::RsaKey& key, km::RsaScheme scheme, km::Bytes in,
                                 km::MutableBytes* out);
[[nodiscard]] int km_rsa_decrypt(const km::RsaKey& key, km::RsaScheme scheme, km::Bytes in,
                                 km::MutableBytes* out);
