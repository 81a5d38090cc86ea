// Digests, MACs, ciphers and signatures with keys that stay in the secure world. Nothing is
// computed here: each call is one command to the crypto application there, and waits for it.
//
//   digests.cpp, ciphers.cpp, rsa.cpp, ecc.cpp   the fields of each command
//   operation.h                                  makes the two records, and reads the results
//   channel.cpp                                  starts the application, sends, fetches its log
//
// Unless a line says otherwise a call answers `m2mb::kDone`, `kInvalid` for a null argument or a
// refused length, and `kFailed` for all else, a wrong signature too. Any task may call; a context
// is for one task at a time. A deinit frees its context whatever it answers.
//
// A key leaves the secure world only as a blob, which no other device can open. An export takes the
// buffer's size in `*length` and leaves the blob's there; without a buffer it only tells that.
#pragma once

#include <cstddef>
#include <cstdint>

#include "m2m/m2mb/result/result.h"

enum M2MB_CRYPTO_MD_E : std::uint32_t {
    M2MB_CRYPTO_MD_NONE = 0,
    M2MB_CRYPTO_MD_MD2 = 1,
    M2MB_CRYPTO_MD_MD4 = 2,
    M2MB_CRYPTO_MD_MD5 = 3,
    M2MB_CRYPTO_MD_SHA1 = 4,
    M2MB_CRYPTO_MD_SHA224 = 5,
    M2MB_CRYPTO_MD_SHA256 = 6,
    M2MB_CRYPTO_MD_SHA384 = 7,
    M2MB_CRYPTO_MD_SHA512 = 8,
};

// In bytes; 0 for an unknown type.
constexpr std::uint32_t m2mb_crypto_md_digest_length(std::uint32_t type) {
    constexpr std::uint8_t kLengths[] = {0, 16, 16, 16, 20, 28, 32, 48, 64};
    return type < sizeof kLengths ? kLengths[type] : 0;
}

enum M2MB_CRYPTO_ALGO_E : std::uint32_t {
    M2MB_CRYPTO_ALGO_HMAC = 9,
    M2MB_CRYPTO_ALGO_CMAC = 10,
    M2MB_CRYPTO_ALGO_RSA = 11,
    M2MB_CRYPTO_ALGO_ECC = 12,
    M2MB_CRYPTO_ALGO_AES = 13,
    M2MB_CRYPTO_ALGO_DES = 14,
};

// ---- Contexts. What a customer module gets is only a handle: nothing stands at its address.

struct M2MB_CRYPTO_CTX_T {
    std::uint32_t id;         // in the secure world
    std::uint32_t algorithm;  // M2MB_CRYPTO_ALGO_E; of a digest: its type, 0 for an unknown one
};
struct M2MB_CRYPTO_MD_T : M2MB_CRYPTO_CTX_T {
    std::uint32_t type;  // as it was given
    std::uint32_t unused[2];
};
struct M2MB_CRYPTO_HMAC_T : M2MB_CRYPTO_CTX_T {
    std::uint32_t md_info;  // the hash's type
};
struct M2MB_CRYPTO_CMAC_T : M2MB_CRYPTO_CTX_T {
    std::uint32_t key_size_code;  // 1, 2, 3 for 16, 24, 32 bytes
};
struct M2MB_CRYPTO_AES_T : M2MB_CRYPTO_CTX_T {
    std::uint32_t key_bits;  // of a generated key
};
struct M2MB_CRYPTO_DES_T : M2MB_CRYPTO_CTX_T {
    std::uint32_t variant;
    std::uint32_t key_bits;  // of a generated key
};
struct M2MB_CRYPTO_RSA_T : M2MB_CRYPTO_CTX_T {
    std::uint32_t padding;
    std::uint32_t hash;
    std::uint32_t key_size;  // bytes; 0 without a key
};
struct M2MB_CRYPTO_ECC_T : M2MB_CRYPTO_CTX_T {
    std::uint32_t field;
};
static_assert(sizeof(M2MB_CRYPTO_MD_T) == 20 && sizeof(M2MB_CRYPTO_HMAC_T) == 12 &&
              sizeof(M2MB_CRYPTO_CMAC_T) == 12 && sizeof(M2MB_CRYPTO_AES_T) == 12 &&
              sizeof(M2MB_CRYPTO_DES_T) == 16 && sizeof(M2MB_CRYPTO_RSA_T) == 20 &&
              sizeof(M2MB_CRYPTO_ECC_T) == 12);

// As the secure world knows it; 0 for a failure.
std::uint32_t m2mb_crypto_get_algo(const M2MB_CRYPTO_CTX_T* context);
// Writes the context's id, when there is a buffer, and answers its size: 4.
int m2mb_crypto_ctx_serialize(const M2MB_CRYPTO_CTX_T* context, void* buffer);

// The number of bytes produced; 0 for a failure.
std::uint32_t m2mb_crypto_prng_get_data(void* buffer, std::uint32_t length);

// ---- Digests and MACs
//
// A setup starts afresh, and so does a final, with the same type and key. The one-shot forms take
// no empty input or key. They answer `output` or, when that is null, a buffer that the next such
// call of anybody overwrites; null for a failure.

int m2mb_crypto_md_init(M2MB_CRYPTO_MD_T** out);
int m2mb_crypto_md_setup(M2MB_CRYPTO_MD_T* context, std::uint32_t type);  // null: `kFailed`
int m2mb_crypto_md_update(M2MB_CRYPTO_MD_T* context, const void* data,
                          std::uint32_t length);  // not 0
int m2mb_crypto_md_final(M2MB_CRYPTO_MD_T* context, void* output);
int m2mb_crypto_md_deinit(M2MB_CRYPTO_MD_T* context);
std::uint8_t* m2mb_crypto_md(std::uint32_t type, const void* data, std::uint32_t length,
                             void* output);

int m2mb_crypto_hmac_init(M2MB_CRYPTO_HMAC_T** out);
// Type 0 keeps the context's.
int m2mb_crypto_hmac_setup(M2MB_CRYPTO_HMAC_T* context, std::uint32_t type, const void* key,
                           std::uint32_t key_length);
int m2mb_crypto_hmac_update(M2MB_CRYPTO_HMAC_T* context, const void* data, std::uint32_t length);
int m2mb_crypto_hmac_final(M2MB_CRYPTO_HMAC_T* context, void* output);
int m2mb_crypto_hmac_reset(M2MB_CRYPTO_HMAC_T* context);  // does nothing: a setup drops the input
int m2mb_crypto_hmac_deinit(M2MB_CRYPTO_HMAC_T* context);
std::uint8_t* m2mb_crypto_hmac(std::uint32_t type, const void* key, std::uint32_t key_length,
                               const void* input, std::uint32_t length, void* output);

// With AES: keys have 16, 24 or 32 bytes.
inline constexpr std::uint32_t M2MB_CRYPTO_CMAC_SIZE = 16;
int m2mb_crypto_cmac_init(M2MB_CRYPTO_CMAC_T** out);
int m2mb_crypto_cmac_setup(M2MB_CRYPTO_CMAC_T* context, const void* key, std::uint32_t key_length);
int m2mb_crypto_cmac_update(M2MB_CRYPTO_CMAC_T* context, const void* data,
                            std::uint32_t length);  // not 0
int m2mb_crypto_cmac_final(M2MB_CRYPTO_CMAC_T* context, void* output);
int m2mb_crypto_cmac_reset(M2MB_CRYPTO_CMAC_T* context);
int m2mb_crypto_cmac_deinit(M2MB_CRYPTO_CMAC_T* context);
// The type means nothing to the secure world.
std::uint8_t* m2mb_crypto_cmac(std::uint32_t type, const void* key, std::uint32_t key_length,
                               const void* input, std::uint32_t length, void* output);

// For the firmware: what the context's final writes; 0 for a key.
std::uint32_t m2mb_crypto_final_length(const M2MB_CRYPTO_CTX_T& context);

// ---- AES and DES
//
// ECB takes one block, CBC whole blocks; input and output may be the same. The vector has 16 bytes,
// also for DES, and is replaced by the one that goes on with the stream. Null stands for zeros.

enum M2MB_CRYPTO_MODE_E : std::uint32_t {
    M2MB_CRYPTO_ENCRYPT = 0,
    M2MB_CRYPTO_DECRYPT = 1,
};
inline constexpr std::uint32_t M2MB_CRYPTO_AES_BLOCK = 16;
inline constexpr std::uint32_t M2MB_CRYPTO_DES_BLOCK = 8;
inline constexpr std::uint32_t M2MB_CRYPTO_IV_SIZE = 16;

int m2mb_crypto_aes_init(M2MB_CRYPTO_AES_T** out);
int m2mb_crypto_aes_deinit(M2MB_CRYPTO_AES_T* context);
int m2mb_crypto_aes_generate_key(M2MB_CRYPTO_AES_T* context, std::uint32_t bits);  // 128, 192, 256
int m2mb_crypto_aes_keyblob_import(M2MB_CRYPTO_AES_T* context, const void* blob,
                                   std::uint32_t length);
int m2mb_crypto_aes_keyblob_export(M2MB_CRYPTO_AES_T* context, void* blob, std::uint32_t* length);
int m2mb_crypto_aes_externalkey_import(M2MB_CRYPTO_AES_T* context, const void* key,
                                       std::uint32_t length);  // 16, 24, 32
int m2mb_crypto_aes_ecb_encdec(M2MB_CRYPTO_AES_T* context, std::uint32_t mode, const void* input,
                               void* output);
int m2mb_crypto_aes_cbc_encdec(M2MB_CRYPTO_AES_T* context, std::uint32_t mode, const void* input,
                               void* output, std::uint32_t length, void* iv);

// The key's length chooses between DES and triple-DES, whatever the variant. In the firmware a
// context that a failed init has left in `*out` needs its deinit.
int m2mb_crypto_des_init(M2MB_CRYPTO_DES_T** out, std::uint32_t variant);
int m2mb_crypto_des_deinit(M2MB_CRYPTO_DES_T* context);
// 64, 128, 192, or without the parity bits 56, 112, 168.
int m2mb_crypto_des_generate_key(M2MB_CRYPTO_DES_T* context, std::uint32_t bits);
int m2mb_crypto_des_externalkey_import(M2MB_CRYPTO_DES_T* context, const void* key);    // 8 bytes
int m2mb_crypto_3des_2externalkey_import(M2MB_CRYPTO_DES_T* context, const void* key);  // 16
int m2mb_crypto_3des_3externalkey_import(M2MB_CRYPTO_DES_T* context, const void* key);  // 24
int m2mb_crypto_des_keyblob_import(M2MB_CRYPTO_DES_T* context, const void* blob,
                                   std::uint32_t length);
int m2mb_crypto_des_keyblob_export(M2MB_CRYPTO_DES_T* context, void* blob, std::uint32_t* length);
int m2mb_crypto_des_ecb_encdec(M2MB_CRYPTO_DES_T* context, std::uint32_t mode, const void* input,
                               void* output);
int m2mb_crypto_des_cbc_encdec(M2MB_CRYPTO_DES_T* context, std::uint32_t mode, const void* input,
                               void* output, std::uint32_t length, void* iv);

// ---- RSA
//
// Numbers are big-endian, a modulus without a leading zero. Signatures and enciphered texts are as
// long as the modulus.

enum M2MB_CRYPTO_RSA_PADDING_E : std::uint32_t {
    M2MB_CRYPTO_RSA_PKCS_V15 = 0,
    M2MB_CRYPTO_RSA_PKCS_V21 = 1,  // OAEP and PSS
    M2MB_CRYPTO_RSA_NO_PADDING = 4,
};
enum M2MB_CRYPTO_RSA_MODE_E : std::uint32_t {  // the half of the key that is used
    M2MB_CRYPTO_RSA_PUBLIC = 0,
    M2MB_CRYPTO_RSA_PRIVATE = 1,
};

// What `m2mb_crypto_rsa_public` reads.
constexpr std::uint32_t m2mb_crypto_rsa_input_length(std::uint32_t padding,
                                                     std::uint32_t key_size) {
    const std::uint32_t taken = padding == M2MB_CRYPTO_RSA_PKCS_V15     ? 11
                                : padding == M2MB_CRYPTO_RSA_PKCS_V21   ? 42
                                : padding == M2MB_CRYPTO_RSA_NO_PADDING ? 0
                                                                        : key_size;
    return key_size > taken ? key_size - taken : 0;
}

// The hash is that of OAEP and PSS; 0 means SHA-1.
int m2mb_crypto_rsa_init(M2MB_CRYPTO_RSA_T** out, std::uint32_t padding, std::uint32_t hash);
int m2mb_crypto_rsa_deinit(M2MB_CRYPTO_RSA_T* context);
// The size is in bytes, at most 512. It takes seconds, in which the secure world does nothing else.
int m2mb_crypto_rsa_generate_key(M2MB_CRYPTO_RSA_T* context, std::uint32_t key_size,
                                 std::uint32_t public_exponent);
int m2mb_crypto_rsa_keyblob_export(M2MB_CRYPTO_RSA_T* context, void* blob, std::uint32_t* length);
int m2mb_crypto_rsa_keyblob_import(M2MB_CRYPTO_RSA_T* context, const void* blob,
                                   std::uint32_t length);
// Unless both buffers are there it only tells the lengths.
int m2mb_crypto_rsa_public_key_export(M2MB_CRYPTO_RSA_T* context, void* modulus,
                                      std::uint32_t* modulus_length, void* exponent,
                                      std::uint32_t* exponent_length);
int m2mb_crypto_rsa_public_key_import(M2MB_CRYPTO_RSA_T* context, const void* modulus,
                                      std::uint32_t modulus_length, const void* exponent,
                                      std::uint32_t exponent_length);
// The modulus, its primes, the private and the public exponent. Either the primes or the private
// exponent may have the length 0.
int m2mb_crypto_rsa_externalkey_import(M2MB_CRYPTO_RSA_T* context, const void* n,
                                       std::uint32_t n_length, const void* p,
                                       std::uint32_t p_length, const void* q,
                                       std::uint32_t q_length, const void* d,
                                       std::uint32_t d_length, const void* e,
                                       std::uint32_t e_length, std::uint32_t padding);
int m2mb_crypto_rsa_encrypt(M2MB_CRYPTO_RSA_T* context, std::uint32_t mode, std::uint32_t length,
                            const void* input, void* output);
int m2mb_crypto_rsa_decrypt(M2MB_CRYPTO_RSA_T* context, std::uint32_t mode, std::uint32_t* length,
                            void* output, std::uint32_t capacity, const void* input);
// The same two for the longest text of the padding. A null context answers `kFailed`.
int m2mb_crypto_rsa_public(M2MB_CRYPTO_RSA_T* context, const void* input, void* output);
int m2mb_crypto_rsa_private(M2MB_CRYPTO_RSA_T* context, void* output, const void* input);
// `type` is the digest that made the hash; with 0 the bytes are signed without a digest's header.
int m2mb_crypto_rsa_sign(M2MB_CRYPTO_RSA_T* context, std::uint32_t mode, std::uint32_t type,
                         std::uint32_t length, const void* hash, void* signature);
// A prefix, which may be null, stands in place of the digest's header.
int m2mb_crypto_rsa_verify(M2MB_CRYPTO_RSA_T* context, const void* prefix,
                           std::uint32_t prefix_length, std::uint32_t type,
                           std::uint32_t hash_length, const void* hash, const void* signature);

// ---- Elliptic curves: those that mbed TLS knows for ECDSA

enum M2MB_CRYPTO_ECC_GROUP_E : std::uint32_t {
    M2MB_CRYPTO_ECC_BRAINPOOL_P256R1 = 0,
    M2MB_CRYPTO_ECC_NIST_P256 = 1,
    M2MB_CRYPTO_ECC_NO_GROUP = 2,  // one of the two `dp` calls follows
};

inline constexpr std::uint32_t M2MB_CRYPTO_ECC_LONGEST = 32;  // coordinate or private key

struct M2MB_CRYPTO_ECC_PUBLIC_KEY_T {
    std::uint8_t x[33], y[33];  // big-endian, from the first byte
    std::uint8_t unused[2];
    std::uint32_t carried;  // comes back with an export, and means nothing
    std::uint32_t length;   // of each coordinate
};
static_assert(sizeof(M2MB_CRYPTO_ECC_PUBLIC_KEY_T) == 76 &&
              offsetof(M2MB_CRYPTO_ECC_PUBLIC_KEY_T, carried) == 68);

// In the firmware a context that a failed init has left in `*out` needs its deinit.
int m2mb_crypto_ecc_init(M2MB_CRYPTO_ECC_T** out, std::uint32_t group);
int m2mb_crypto_ecc_deinit(M2MB_CRYPTO_ECC_T* context);
// The numbers are hexadecimal texts.
int m2mb_crypto_ecc_dp_init(M2MB_CRYPTO_ECC_T* context, const char* p, const char* a, const char* b,
                            const char* gx, const char* gy, const char* n,
                            const std::uint32_t* cofactor);
// By mbed TLS's id of the group. The data means nothing to the secure world, and may be empty.
int m2mb_crypto_ecc_dp_import(M2MB_CRYPTO_ECC_T* context, std::uint32_t group_id,
                              std::uint32_t length, const void* data);
int m2mb_crypto_ecc_keypair_generate(M2MB_CRYPTO_ECC_T* context);
int m2mb_crypto_ecc_keyblob_export(M2MB_CRYPTO_ECC_T* context, void* blob, std::uint16_t* length);
int m2mb_crypto_ecc_keyblob_import(M2MB_CRYPTO_ECC_T* context, const void* blob,
                                   std::uint32_t length);
int m2mb_crypto_ecc_public_key_export(M2MB_CRYPTO_ECC_T* context,
                                      M2MB_CRYPTO_ECC_PUBLIC_KEY_T* key);
int m2mb_crypto_ecc_public_key_import(M2MB_CRYPTO_ECC_T* context,
                                      const M2MB_CRYPTO_ECC_PUBLIC_KEY_T* key);
int m2mb_crypto_ecc_private_key_import(M2MB_CRYPTO_ECC_T* context, const void* key,
                                       std::uint16_t length);
// A signature is r and s, each of half its length.
int m2mb_crypto_ecdsa_sign(M2MB_CRYPTO_ECC_T* context, const void* hash, std::uint32_t hash_length,
                           void* signature, std::uint32_t signature_length);
// With a null key, the context's.
int m2mb_crypto_ecdsa_verify(M2MB_CRYPTO_ECC_T* context, const void* hash,
                             std::uint32_t hash_length, const M2MB_CRYPTO_ECC_PUBLIC_KEY_T* key,
                             const void* signature, std::uint32_t signature_length);
// Exports the shared x coordinate as the blob of an AES-256 key.
int m2mb_crypto_ecdh_shared_key_derive(M2MB_CRYPTO_ECC_T* context, void* output,
                                       std::uint16_t* length,
                                       const M2MB_CRYPTO_ECC_PUBLIC_KEY_T* peer);
