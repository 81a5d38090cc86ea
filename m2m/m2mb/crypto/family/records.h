// Requests of customer modules; family.cpp tells which subfunction has which record. The result is
// the response's byte, but its word where the call answers a length, an algorithm or an address.
#pragma once

#include "m2m/m2mb/crypto/crypto.h"
#include "m2m/m2mb/rm/records.h"

// Numbers 2, 3 and 68 have no name, so each value is written out: one left to count on from the
// line before would shift at these gaps, and a request would reach another call.
enum M2MB_CRYPTO_SUBFUNCTION : std::uint16_t {
    M2MB_CRYPTO_GET_ALGO = 0,
    M2MB_CRYPTO_CTX_SERIALIZE = 1,
    M2MB_CRYPTO_PRNG_GET_DATA = 4,
    M2MB_CRYPTO_MD_INIT = 5,
    M2MB_CRYPTO_MD_SETUP = 6,
    M2MB_CRYPTO_MD_UPDATE = 7,
    M2MB_CRYPTO_MD_FINAL = 8,
    M2MB_CRYPTO_MD_DEINIT = 9,
    M2MB_CRYPTO_MD = 10,
    M2MB_CRYPTO_HMAC_INIT = 11,
    M2MB_CRYPTO_HMAC_SETUP = 12,
    M2MB_CRYPTO_HMAC_UPDATE = 13,
    M2MB_CRYPTO_HMAC_FINAL = 14,
    M2MB_CRYPTO_HMAC_RESET = 15,
    M2MB_CRYPTO_HMAC_DEINIT = 16,
    M2MB_CRYPTO_HMAC = 17,
    M2MB_CRYPTO_CMAC_INIT = 18,
    M2MB_CRYPTO_CMAC_SETUP = 19,
    M2MB_CRYPTO_CMAC_UPDATE = 20,
    M2MB_CRYPTO_CMAC_FINAL = 21,
    M2MB_CRYPTO_CMAC_RESET = 22,
    M2MB_CRYPTO_CMAC_DEINIT = 23,
    M2MB_CRYPTO_CMAC = 24,
    M2MB_CRYPTO_AES_INIT = 25,
    M2MB_CRYPTO_AES_DEINIT = 26,
    M2MB_CRYPTO_AES_GENERATE_KEY = 27,
    M2MB_CRYPTO_AES_KEYBLOB_IMPORT = 28,
    M2MB_CRYPTO_AES_KEYBLOB_EXPORT = 29,
    M2MB_CRYPTO_AES_KEY_IMPORT = 30,
    M2MB_CRYPTO_AES_ECB = 31,
    M2MB_CRYPTO_AES_CBC = 32,
    M2MB_CRYPTO_DES_INIT = 33,
    M2MB_CRYPTO_DES_DEINIT = 34,
    M2MB_CRYPTO_DES_GENERATE_KEY = 35,
    M2MB_CRYPTO_DES_KEY_IMPORT = 36,
    M2MB_CRYPTO_DES_TWO_KEYS_IMPORT = 37,
    M2MB_CRYPTO_DES_THREE_KEYS_IMPORT = 38,
    M2MB_CRYPTO_DES_KEYBLOB_IMPORT = 39,
    M2MB_CRYPTO_DES_KEYBLOB_EXPORT = 40,
    M2MB_CRYPTO_DES_ECB = 41,
    M2MB_CRYPTO_DES_CBC = 42,
    M2MB_CRYPTO_RSA_INIT = 43,
    M2MB_CRYPTO_RSA_DEINIT = 44,
    M2MB_CRYPTO_RSA_PUBLIC_OPERATION = 45,
    M2MB_CRYPTO_RSA_PRIVATE_OPERATION = 46,
    M2MB_CRYPTO_RSA_GENERATE_KEY = 47,
    M2MB_CRYPTO_RSA_KEYBLOB_EXPORT = 48,
    M2MB_CRYPTO_RSA_KEYBLOB_IMPORT = 49,
    M2MB_CRYPTO_RSA_PUBLIC_KEY_EXPORT = 50,
    M2MB_CRYPTO_RSA_PUBLIC_KEY_IMPORT = 51,
    M2MB_CRYPTO_RSA_KEY_IMPORT = 52,
    M2MB_CRYPTO_RSA_ENCRYPT = 53,
    M2MB_CRYPTO_RSA_DECRYPT = 54,
    M2MB_CRYPTO_RSA_SIGN = 55,
    M2MB_CRYPTO_RSA_VERIFY = 56,
    M2MB_CRYPTO_ECC_INIT = 57,
    M2MB_CRYPTO_ECC_DP_INIT = 58,
    M2MB_CRYPTO_ECC_DP_IMPORT = 59,
    M2MB_CRYPTO_ECDSA_SIGN = 60,
    M2MB_CRYPTO_ECDSA_VERIFY = 61,
    M2MB_CRYPTO_ECDH_DERIVE = 62,
    M2MB_CRYPTO_ECC_KEYPAIR_GENERATE = 63,
    M2MB_CRYPTO_ECC_KEYBLOB_EXPORT = 64,
    M2MB_CRYPTO_ECC_KEYBLOB_IMPORT = 65,
    M2MB_CRYPTO_ECC_PUBLIC_KEY_EXPORT = 66,
    M2MB_CRYPTO_ECC_PUBLIC_KEY_IMPORT = 67,
    M2MB_CRYPTO_ECC_PRIVATE_KEY_IMPORT = 69,
    M2MB_CRYPTO_ECC_DEINIT = 70,
};

// ---- For several kinds of context

struct M2MB_CRYPTO_VALUE_T {
    M2MB_REQUEST_T head;
    std::uint32_t value;
};
// The head takes 8 of these 12 bytes. The asserts below count 4 for a pointer too, so a build with
// wider pointers stops here instead of misreading a module's record.
static_assert(sizeof(M2MB_CRYPTO_VALUE_T) == 12);

struct M2MB_CRYPTO_VALUES_T {
    M2MB_REQUEST_T head;
    std::uint32_t first, second;
};
static_assert(sizeof(M2MB_CRYPTO_VALUES_T) == 16);

struct M2MB_CRYPTO_INPUT_T {
    M2MB_REQUEST_T head;
    const void* data;
    std::uint32_t length;  // not used for a DES key
};
static_assert(sizeof(M2MB_CRYPTO_INPUT_T) == 16);

struct M2MB_CRYPTO_OUTPUT_T {
    M2MB_REQUEST_T head;
    void* output;
};
static_assert(sizeof(M2MB_CRYPTO_OUTPUT_T) == 12);

// With a null blob the call only asks for the length. Otherwise `*length` holds the room before
// the call and the blob's size after a success.
struct M2MB_CRYPTO_EXPORT_T {
    M2MB_REQUEST_T head;
    void* blob;
    // No type here, since the width depends on the kind of key: a store of 32 bits into an ECC
    // module's 16-bit variable would overwrite the two bytes behind it.
    void* length;  // of 32 bits, but 16 for ECC
};
static_assert(sizeof(M2MB_CRYPTO_EXPORT_T) == 16);

// ---- Without a context

struct M2MB_CRYPTO_RANDOM_T {
    // Records without a handle begin with these 4 bytes, not the 8 of M2MB_REQUEST_T: 4 + 4 + 4
    // makes 12.
    std::uint16_t size;
    std::uint16_t unused;
    void* buffer;
    std::uint32_t length;
};
static_assert(sizeof(M2MB_CRYPTO_RANDOM_T) == 12);

struct M2MB_CRYPTO_DIGEST_T {
    std::uint16_t size;
    std::uint16_t unused;
    std::uint32_t type;
    const void* data;
    std::uint32_t length;
    void* output;
};
static_assert(sizeof(M2MB_CRYPTO_DIGEST_T) == 20);

// Key and input are each a pointer followed by its length, but nothing tells the room at `output`.
struct M2MB_CRYPTO_MAC_T {
    std::uint16_t size;
    std::uint16_t unused;
    std::uint32_t type;
    const void* key;
    std::uint32_t key_length;
    const void* input;
    std::uint32_t length;
    void* output;
};
static_assert(sizeof(M2MB_CRYPTO_MAC_T) == 28);

// ---- HMAC, AES and DES

struct M2MB_CRYPTO_HMAC_SETUP_T {
    M2MB_REQUEST_T head;
    std::uint32_t type;
    const void* key;
    std::uint32_t key_length;
};
static_assert(sizeof(M2MB_CRYPTO_HMAC_SETUP_T) == 20);

struct M2MB_CRYPTO_ECB_T {
    M2MB_REQUEST_T head;
    std::uint32_t mode;
    const void* input;
    // Holds the place between the pointers: without it `output` would move from offset 20 to 16,
    // away from where the module puts it.
    std::uint32_t unused;
    void* output;
    std::uint32_t spare = 0;
};
static_assert(sizeof(M2MB_CRYPTO_ECB_T) == 28);

// Unlike in the ECB record, `output` follows `input` directly, at offset 16, and a length comes
// behind it.
struct M2MB_CRYPTO_CBC_T {
    M2MB_REQUEST_T head;
    std::uint32_t mode;
    const void* input;
    void* output;
    std::uint32_t length;
    void* iv;
    std::uint32_t spare = 0;
};
static_assert(sizeof(M2MB_CRYPTO_CBC_T) == 32);

// ---- RSA

struct M2MB_CRYPTO_RSA_PUBLIC_T {
    M2MB_REQUEST_T head;
    // Neither buffer has a length here. m2mb_crypto_rsa_public derives the input's from the
    // context's padding and key size, and fills `output` with a whole key size.
    const void* input;
    void* output;
};
static_assert(sizeof(M2MB_CRYPTO_RSA_PUBLIC_T) == 16);

// Output before input, the reverse of the public record but the order of m2mb_crypto_rsa_private.
// Both records have 16 bytes, so the assert would not notice a swap.
struct M2MB_CRYPTO_RSA_PRIVATE_T {
    M2MB_REQUEST_T head;
    void* output;
    const void* input;
};
static_assert(sizeof(M2MB_CRYPTO_RSA_PRIVATE_T) == 16);

// Both length pointers are required, even where a buffer is null. A length is read as room only if
// its buffer is given.
struct M2MB_CRYPTO_RSA_PUBLIC_EXPORT_T {
    M2MB_REQUEST_T head;
    void* modulus;
    std::uint32_t* modulus_length;
    void* exponent;
    std::uint32_t* exponent_length;
};
static_assert(sizeof(M2MB_CRYPTO_RSA_PUBLIC_EXPORT_T) == 24);

// Here the lengths are plain numbers. `modulus_length` becomes the context's key size, so a
// leading zero byte in the modulus would count as well.
struct M2MB_CRYPTO_RSA_PUBLIC_IMPORT_T {
    M2MB_REQUEST_T head;
    const void* modulus;
    std::uint32_t modulus_length;
    const void* exponent;
    std::uint32_t exponent_length;
};
static_assert(sizeof(M2MB_CRYPTO_RSA_PUBLIC_IMPORT_T) == 24);

// The parts come as n, p, q, d, e, with e last. Those of p, q and d may be null if their length is
// 0. Ten words of parts, the head and the padding make 40 + 8 + 4 = 52.
struct M2MB_CRYPTO_RSA_KEY_T {
    M2MB_REQUEST_T head;
    const void* n;
    std::uint32_t n_length;
    const void* p;
    std::uint32_t p_length;
    const void* q;
    std::uint32_t q_length;
    const void* d;
    std::uint32_t d_length;
    const void* e;
    std::uint32_t e_length;
    std::uint32_t padding;
};
static_assert(sizeof(M2MB_CRYPTO_RSA_KEY_T) == 52);

struct M2MB_CRYPTO_RSA_ENCRYPT_T {
    M2MB_REQUEST_T head;
    std::uint32_t mode;
    std::uint32_t length;
    const void* input;
    void* output;
};
static_assert(sizeof(M2MB_CRYPTO_RSA_ENCRYPT_T) == 24);

struct M2MB_CRYPTO_RSA_DECRYPT_T {
    M2MB_REQUEST_T head;
    std::uint32_t mode;
    // Only written, and only after a success; the room at `output` is `capacity`. The input has no
    // length because the context's key size is read from it.
    std::uint32_t* length;
    void* output;
    std::uint32_t capacity;
    const void* input;
};
static_assert(sizeof(M2MB_CRYPTO_RSA_DECRYPT_T) == 28);

struct M2MB_CRYPTO_RSA_SIGN_T {
    M2MB_REQUEST_T head;
    std::uint32_t mode;
    std::uint32_t type;
    // Counts the bytes of `hash`. The signature has no length: it takes the context's key size.
    std::uint32_t length;
    const void* hash;
    void* signature;
};
static_assert(sizeof(M2MB_CRYPTO_RSA_SIGN_T) == 28);

struct M2MB_CRYPTO_RSA_VERIFY_T {
    M2MB_REQUEST_T head;
    // May be null; m2mb_crypto_rsa_verify then takes its length as 0, whatever the next field
    // says.
    const void* prefix;
    std::uint32_t prefix_length;
    std::uint32_t type;
    std::uint32_t hash_length;
    const void* hash;
    const void* signature;
};
static_assert(sizeof(M2MB_CRYPTO_RSA_VERIFY_T) == 32);

// ---- Elliptic curves

struct M2MB_CRYPTO_ECC_DOMAIN_T {
    M2MB_REQUEST_T head;
    const char *p, *a, *b, *gx, *gy, *n;
    // Passed by its address, unlike the other numbers a module hands in, so it takes a pointer's 4
    // bytes: 8 + 6 * 4 + 4 = 36.
    const std::uint32_t* cofactor;
};
static_assert(sizeof(M2MB_CRYPTO_ECC_DOMAIN_T) == 36);

struct M2MB_CRYPTO_ECC_GROUP_T {
    M2MB_REQUEST_T head;
    std::uint32_t group_id;
    std::uint32_t length;
    const void* data;
};
static_assert(sizeof(M2MB_CRYPTO_ECC_GROUP_T) == 20);

struct M2MB_CRYPTO_ECDSA_SIGN_T {
    M2MB_REQUEST_T head;
    const void* hash;
    std::uint32_t hash_length;
    void* signature;
    // A number, not a pointer, so the call cannot report another length through it.
    std::uint32_t signature_length;
};
static_assert(sizeof(M2MB_CRYPTO_ECDSA_SIGN_T) == 24);

struct M2MB_CRYPTO_ECDSA_VERIFY_T {
    M2MB_REQUEST_T head;
    const void* hash;
    std::uint32_t hash_length;
    const M2MB_CRYPTO_ECC_PUBLIC_KEY_T* key;
    const void* signature;
    std::uint32_t signature_length;
};
static_assert(sizeof(M2MB_CRYPTO_ECDSA_VERIFY_T) == 28);

struct M2MB_CRYPTO_ECDH_T {
    M2MB_REQUEST_T head;
    void* output;
    // Of 16 bits, like the length in an ECC export; the RSA records point to 32 bits.
    std::uint16_t* length;
    const M2MB_CRYPTO_ECC_PUBLIC_KEY_T* peer;
};
static_assert(sizeof(M2MB_CRYPTO_ECDH_T) == 20);

struct M2MB_CRYPTO_ECC_PUBLIC_T {
    M2MB_REQUEST_T head;
    M2MB_CRYPTO_ECC_PUBLIC_KEY_T* key;
};
static_assert(sizeof(M2MB_CRYPTO_ECC_PUBLIC_T) == 12);

#pragma pack(push, 2)
// The fields end at 8 + 4 + 2 = 14. With normal alignment the compiler would pad the record to 16,
// hence the packing to 2 around it. The pop below keeps it from reaching later declarations.
struct M2MB_CRYPTO_ECC_PRIVATE_T {
    M2MB_REQUEST_T head;
    const void* key;
    std::uint16_t length;
};
static_assert(sizeof(M2MB_CRYPTO_ECC_PRIVATE_T) == 14);
#pragma pack(pop)
