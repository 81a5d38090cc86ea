// The library's digests, ciphers, RSA and elliptic curves. Results are those of tabase.h.
//
// What an `Init` hands out lives in the library, not on the application's heap, until the matching
// `Deinit`, which also erases it.
#pragma once

#include <cstdint>

#include "platform/secure/tabase/tabase.h"

enum vault_hash_id : std::uint32_t {
    kVaultNoHash = 1,
    kVaultSha1 = 2,
    kVaultSha256 = 3,
    kVaultSha224 = 4,
    kVaultSha384 = 5,
    kVaultSha512 = 6,
    kVaultMd5 = 7,
    // OAEP has ids of its own for the SHA-2 family. They say that the mask uses the same digest.
    kVaultOaepSha256 = 8,
    kVaultOaepSha224 = 9,
    kVaultOaepSha384 = 10,
    kVaultOaepSha512 = 11,
};
inline constexpr std::uint32_t kVaultHmacKey = 3;  // for `vault_SW_Hash_SetParam`
struct vault_hash;

enum vault_cipher_id : std::uint32_t { kVaultAes128 = 0, kVaultAes256 = 1, kVaultAes192 = 2 };
enum vault_cipher_param : std::uint32_t {
    kVaultDirection = 1,  // a word: 0 encrypts, 1 decrypts
    kVaultKey = 2,
    kVaultIv = 3,    // CBC and CTR: 16 bytes, read back as the chain's state; GCM: 1 to 16 bytes
    kVaultMode = 4,  // a word
    kVaultTag = 9,   // 1 to 16 bytes: set before a decryption ends, read after an encryption
};
enum vault_cipher_mode : std::uint32_t { kVaultEcb = 0, kVaultCbc, kVaultCtr, kVaultGcm };
struct vault_cipher;

struct vault_bigint {
    static constexpr std::uint32_t kMostWords = 128;
    std::uint32_t used;               // the highest of them is not 0
    std::uint32_t words[kMostWords];  // from the lowest
};

enum vault_rsa_key_type : std::uint32_t {
    kVaultRsaPublic = 1,
    kVaultRsaPlain = 3,
    kVaultRsaCrt = 4
};
enum vault_rsa_component {
    kVaultModulus,
    kVaultPublicExponent,
    kVaultPrivateExponent,
    kVaultPrime1,
    kVaultPrime2,
    kVaultExponent1,
    kVaultExponent2,
    kVaultCoefficient,
    kVaultRsaComponents,
};
// The type says how many components are read: the first two, the first three, or all.
struct vault_rsa_key {
    vault_rsa_key_type type;
    std::uint32_t bits;
    vault_bigint* components[kVaultRsaComponents];
};

enum vault_rsa_padding_type : std::uint32_t {
    kVaultPkcs1Signature = 1,
    kVaultPkcs1Encryption = 2,
    kVaultOaep = 3,  // without a label
    kVaultPssSign = 4,
    kVaultNoPadding = 5,  // the message is as long as the modulus
    kVaultPssVerify = 6,
};
struct vault_rsa_padding {
    vault_rsa_padding_type type;
    vault_hash_id hash;
    std::uint32_t salt_length;
};

// Big-endian, without leading zeros, inside the DER that was parsed.
struct vault_pkcs8_rsa_key {
    struct {
        const std::uint8_t* data;
        std::uint32_t length;
    } components[kVaultRsaComponents];
};

// In hexadecimal.
struct vault_ecc_domain {
    const char *prime, *a, *b, *base_x, *base_y, *order;
};
struct vault_ecc_curve {
    void* group;  // the library's, for good
};
struct vault_ecc_bigval {
    std::uint8_t bytes[66];
};
struct vault_ecc_point {
    vault_ecc_bigval x, y;
};
struct vault_ecdsa_signature {
    vault_ecc_bigval r, s;
};

inline constexpr std::uint32_t kVaultCryptoClass = 11;
inline constexpr std::uint32_t kVaultDeviceKdf = 2;  // its operation: a buffer in, a buffer out

extern "C" {

// The crypto object is the only class. It derives from the secret that `vault_kdf` uses.
int vault_open(std::uint32_t class_id, trix_object* object);

// ---- Digests and HMAC. `length` is the room at `out`, at least the digest's size.

int vault_SW_Hash_Init(vault_hash** hash, vault_hash_id id);
int vault_SW_Hash_Update(vault_hash* hash, const void* data, std::uint32_t length);
int vault_SW_Hash_Final(vault_hash* hash, void* out, std::uint32_t length);
int vault_SW_Hash_Deinit(vault_hash* hash);

int vault_SW_Hmac_Init(vault_hash** hmac, vault_hash_id id);  // then it needs its key
int vault_SW_Hash_SetParam(vault_hash* hmac, std::uint32_t param, const void* value,
                           std::uint32_t length);
int vault_SW_Hmac_Update(vault_hash* hmac, const void* data, std::uint32_t length);
int vault_SW_Hmac_Final(vault_hash* hmac, void* out, std::uint32_t length);
int vault_SW_Hmac_Deinit(vault_hash* hmac);
int vault_SW_Hmac(vault_hash_id id, const void* data, std::uint32_t data_length, const void* key,
                  std::uint32_t key_length, void* out, std::uint32_t length);

// ---- AES. As many bytes come out as go in; `out` may be `in`.

int vault_SW_Cipher_Init(vault_cipher** cipher, vault_cipher_id id);
// Direction, mode and key are fixed by the first data, and so is the IV of GCM.
int vault_SW_Cipher_SetParam(vault_cipher* cipher, vault_cipher_param param, const void* value,
                             std::uint32_t length);
int vault_SW_Cipher_GetParam(vault_cipher* cipher, vault_cipher_param param, void* value,
                             std::uint32_t length);
int vault_SW_Cipher_DeInit(vault_cipher* cipher);

// ECB, CBC and CTR on whole blocks; the last chunk of CTR may have any length.
int vault_SW_CipherData(vault_cipher* cipher, const void* in, std::uint32_t length, void* out);

// GCM, in chunks of any length. Additional data comes before all other.
int vault_SW_AE_UpdateAAD(vault_cipher* cipher, const void* data, std::uint32_t length);
int vault_SW_AE_UpdateData(vault_cipher* cipher, const void* in, std::uint32_t length, void* out);
int vault_SW_AE_FinalData(vault_cipher* cipher);

// ---- RSA, up to 4096 bits. `*out_length` is the room at `out`, then the length of the result.

int vault_util_init_s_bigint(vault_bigint** number);
void vault_util_free_s_bigint(vault_bigint* number);
int vault_BIGINT_read_unsigned_bin(vault_bigint* number, const void* big_endian,
                                   std::uint32_t length);

// Fills the eight numbers that `key` already has.
int vault_rsa_key_gen(vault_rsa_key* key, std::uint32_t bytes, const void* exponent,
                      std::uint32_t exponent_length);
int vault_rsa_sign_hash(const vault_rsa_key* key, const vault_rsa_padding* padding,
                        const void* hash, std::uint32_t hash_length, void* out,
                        std::uint32_t* out_length);
int vault_rsa_verify_signature(const vault_rsa_key* key, const vault_rsa_padding* padding,
                               const void* hash, std::uint32_t hash_length, const void* signature,
                               std::uint32_t signature_length);
int vault_rsa_encrypt(const vault_rsa_key* key, const vault_rsa_padding* padding, const void* in,
                      std::uint32_t length, void* out, std::uint32_t* out_length);
int vault_rsa_decrypt(const vault_rsa_key* key, const vault_rsa_padding* padding, const void* in,
                      std::uint32_t length, void* out, std::uint32_t* out_length);

// Only PKCS#8 in the clear: bare PKCS#1 and encrypted keys are refused.
int vault_secpkcs8_parse(const void* der, std::uint32_t length, vault_pkcs8_rsa_key* key);

// ---- Elliptic curves: P-224, P-256, P-384 and P-521

int vault_SW_GENERIC_ECC_init(vault_ecc_curve* curve, const vault_ecc_domain* domain);
int vault_SW_GENERIC_ECC_keypair_generate(const vault_ecc_curve* curve, vault_ecc_bigval* secret,
                                          vault_ecc_point* point);
int vault_SW_GENERIC_ECC_binary_to_bigval(vault_ecc_bigval* value, const void* big_endian,
                                          std::uint32_t length);
// Writes exactly `length` bytes.
int vault_SW_GENERIC_ECC_bigval_to_binary(void* big_endian, std::uint32_t length,
                                          const vault_ecc_bigval* value);
int vault_SW_GENERIC_ECDSA_sign(const vault_ecc_curve* curve, const vault_ecc_bigval* secret,
                                const void* hash, std::uint32_t hash_length,
                                vault_ecdsa_signature* signature);
int vault_SW_GENERIC_ECDSA_verify(const vault_ecc_curve* curve, const vault_ecc_point* point,
                                  const void* hash, std::uint32_t hash_length,
                                  const vault_ecdsa_signature* signature);

}  // extern "C"
