// Contexts are only numbers here: nothing stands at their addresses.
#include "m2m/m2mb/crypto/crypto.h"

#include "m2m/m2mb/crypto/family/records.h"
#include "m2m/sdk/library/listening.h"

using module::about;

namespace {

// An address that is not the module's makes it `kInvalid`.
template <typename Request>
int ask(M2MB_CRYPTO_SUBFUNCTION subfunction, const Request& request) {
    // The answer starts out as `kInvalid` and keeps that value when the request is not served.
    // Only the low byte is the result.
    return module::ask(M2MB_FAMILY_CRYPTO, subfunction, request, m2mb::kInvalid).byte;
}

// For answers that need the whole word: an algorithm, a count or an address. A request that is not
// served gives 0 here, not `kInvalid`, so these calls cannot tell why they failed.
template <typename Request>
std::uint32_t ask_word(M2MB_CRYPTO_SUBFUNCTION subfunction, const Request& request) {
    return module::ask(M2MB_FAMILY_CRYPTO, subfunction, request, 0).word;
}

template <typename Request>
std::uint8_t* one_shot(M2MB_CRYPTO_SUBFUNCTION subfunction, const Request& request) {
    // The word is the address of the result, as the firmware gives it. It is null when the request
    // was not served, so callers must check it even when they gave an output of their own.
    return reinterpret_cast<std::uint8_t*>(ask_word(subfunction, request));
}

// Without an output the result is in the module's own memory, where no other module writes.
template <std::size_t kSize>
void* or_own(void* output, std::uint8_t (&own)[kSize]) {
    // Taking the array by reference lets buffers of different sizes come here without a cast. The
    // size itself is not passed on.
    return output != nullptr ? output : own;
}

// `Request` comes first so that a caller can name it alone and have the rest deduced.
// `init<M2MB_CRYPTO_VALUE_T>(..., out, variant)` sends `{about(context), variant}`; without extra
// values the bare header goes.
template <typename Request = M2MB_REQUEST_T, typename Context, typename... Values>
int init(M2MB_CRYPTO_SUBFUNCTION subfunction, Context** out, Values... values) {
    if (out == nullptr) return m2mb::kInvalid;
    // The context is a fresh number in the form of a pointer, and the firmware keeps what belongs
    // to it. After a failure `*out` becomes null, so an old context does not stay in the caller's
    // variable.
    auto* context = reinterpret_cast<Context*>(module::new_handle());
    const int result = ask(subfunction, Request{about(context), values...});
    *out = result == m2mb::kDone ? context : nullptr;
    return result;
}

}  // namespace

std::uint32_t m2mb_crypto_get_algo(const M2MB_CRYPTO_CTX_T* context) {
    return ask_word(M2MB_CRYPTO_GET_ALGO, about(context));
}
// Returns the whole word, unlike `m2mb_crypto_md_final`, which sends the same kind of record but
// reads the low byte as a result. The record has no size, so the caller must know that the buffer
// is large enough.
int m2mb_crypto_ctx_serialize(const M2MB_CRYPTO_CTX_T* context, void* buffer) {
    return ask_word(M2MB_CRYPTO_CTX_SERIALIZE, M2MB_CRYPTO_OUTPUT_T{about(context), buffer});
}
std::uint32_t m2mb_crypto_prng_get_data(void* buffer, std::uint32_t length) {
    // There is no context, so the header is just two zeros, and the first of them is overwritten
    // with the record's size. A return of 0 can mean that nothing was written: check it before
    // using the buffer as random data.
    return ask_word(M2MB_CRYPTO_PRNG_GET_DATA, M2MB_CRYPTO_RANDOM_T{0, 0, buffer, length});
}

// ---- Digests and MACs

int m2mb_crypto_md_init(M2MB_CRYPTO_MD_T** out) { return init(M2MB_CRYPTO_MD_INIT, out); }
// Nothing about the digest is kept here between the steps. Each call sends the context's number,
// and the firmware finds the state by it, so the steps must use the context that
// `m2mb_crypto_md_init` gave.
int m2mb_crypto_md_setup(M2MB_CRYPTO_MD_T* context, std::uint32_t type) {
    return ask(M2MB_CRYPTO_MD_SETUP, M2MB_CRYPTO_VALUE_T{about(context), type});
}
int m2mb_crypto_md_update(M2MB_CRYPTO_MD_T* context, const void* data, std::uint32_t length) {
    return ask(M2MB_CRYPTO_MD_UPDATE, M2MB_CRYPTO_INPUT_T{about(context), data, length});
}
int m2mb_crypto_md_final(M2MB_CRYPTO_MD_T* context, void* output) {
    // No size goes with the output. The caller has to give room for the whole digest of the type
    // chosen at setup, for example 32 bytes for SHA-256.
    return ask(M2MB_CRYPTO_MD_FINAL, M2MB_CRYPTO_OUTPUT_T{about(context), output});
}
int m2mb_crypto_md_deinit(M2MB_CRYPTO_MD_T* context) {
    // The caller's pointer is not changed and still holds the old number, which should not be used
    // again.
    return ask(M2MB_CRYPTO_MD_DEINIT, about(context));
}
std::uint8_t* m2mb_crypto_md(std::uint32_t type, const void* data, std::uint32_t length,
                             void* output) {
    // Kept between calls, so the returned address stays valid, but the next call without an output
    // may write over the digest. Copy it first if it is still needed. 64 bytes are enough for
    // SHA-512.
    static std::uint8_t own[64];
    return one_shot(M2MB_CRYPTO_MD,
                    M2MB_CRYPTO_DIGEST_T{0, 0, type, data, length, or_own(output, own)});
}
int m2mb_crypto_hmac_init(M2MB_CRYPTO_HMAC_T** out) { return init(M2MB_CRYPTO_HMAC_INIT, out); }
int m2mb_crypto_hmac_setup(M2MB_CRYPTO_HMAC_T* context, std::uint32_t type, const void* key,
                           std::uint32_t key_length) {
    // The key has an explicit length, so it may contain zero bytes. Type and key go together here,
    // which is why this does not use the record of `m2mb_crypto_md_setup`.
    return ask(M2MB_CRYPTO_HMAC_SETUP,
               M2MB_CRYPTO_HMAC_SETUP_T{about(context), type, key, key_length});
}
int m2mb_crypto_hmac_update(M2MB_CRYPTO_HMAC_T* context, const void* data, std::uint32_t length) {
    return ask(M2MB_CRYPTO_HMAC_UPDATE, M2MB_CRYPTO_INPUT_T{about(context), data, length});
}
int m2mb_crypto_hmac_final(M2MB_CRYPTO_HMAC_T* context, void* output) {
    return ask(M2MB_CRYPTO_HMAC_FINAL, M2MB_CRYPTO_OUTPUT_T{about(context), output});
}
int m2mb_crypto_hmac_reset(M2MB_CRYPTO_HMAC_T* context) {
    // Sends only the context's number: neither type nor key is given again.
    return ask(M2MB_CRYPTO_HMAC_RESET, about(context));
}
int m2mb_crypto_hmac_deinit(M2MB_CRYPTO_HMAC_T* context) {
    return ask(M2MB_CRYPTO_HMAC_DEINIT, about(context));
}
std::uint8_t* m2mb_crypto_hmac(std::uint32_t type, const void* key, std::uint32_t key_length,
                               const void* input, std::uint32_t length, void* output) {
    // Separate from the buffer in `m2mb_crypto_md`, so a digest and a MAC made without outputs do
    // not overwrite each other.
    static std::uint8_t own[64];
    return one_shot(M2MB_CRYPTO_HMAC, M2MB_CRYPTO_MAC_T{0, 0, type, key, key_length, input, length,
                                                        or_own(output, own)});
}
int m2mb_crypto_cmac_init(M2MB_CRYPTO_CMAC_T** out) { return init(M2MB_CRYPTO_CMAC_INIT, out); }
int m2mb_crypto_cmac_setup(M2MB_CRYPTO_CMAC_T* context, const void* key, std::uint32_t key_length) {
    // Has no type to send, so the plain input record does, with the key in the place of the data.
    return ask(M2MB_CRYPTO_CMAC_SETUP, M2MB_CRYPTO_INPUT_T{about(context), key, key_length});
}
int m2mb_crypto_cmac_update(M2MB_CRYPTO_CMAC_T* context, const void* data, std::uint32_t length) {
    return ask(M2MB_CRYPTO_CMAC_UPDATE, M2MB_CRYPTO_INPUT_T{about(context), data, length});
}
int m2mb_crypto_cmac_final(M2MB_CRYPTO_CMAC_T* context, void* output) {
    return ask(M2MB_CRYPTO_CMAC_FINAL, M2MB_CRYPTO_OUTPUT_T{about(context), output});
}
int m2mb_crypto_cmac_reset(M2MB_CRYPTO_CMAC_T* context) {
    return ask(M2MB_CRYPTO_CMAC_RESET, about(context));
}
int m2mb_crypto_cmac_deinit(M2MB_CRYPTO_CMAC_T* context) {
    return ask(M2MB_CRYPTO_CMAC_DEINIT, about(context));
}
std::uint8_t* m2mb_crypto_cmac(std::uint32_t type, const void* key, std::uint32_t key_length,
                               const void* input, std::uint32_t length, void* output) {
    // Has the size of one CMAC, whatever the type, where the HMAC's buffer must allow for digests
    // of different lengths.
    static std::uint8_t own[M2MB_CRYPTO_CMAC_SIZE];
    // The same record as for the one-shot HMAC. The key and the input are both an address with a
    // length, so a swap of the two pairs would compile.
    return one_shot(M2MB_CRYPTO_CMAC, M2MB_CRYPTO_MAC_T{0, 0, type, key, key_length, input, length,
                                                        or_own(output, own)});
}

// ---- AES and DES

int m2mb_crypto_aes_init(M2MB_CRYPTO_AES_T** out) { return init(M2MB_CRYPTO_AES_INIT, out); }
int m2mb_crypto_aes_deinit(M2MB_CRYPTO_AES_T* context) {
    return ask(M2MB_CRYPTO_AES_DEINIT, about(context));
}
int m2mb_crypto_aes_generate_key(M2MB_CRYPTO_AES_T* context, std::uint32_t bits) {
    // The size is in bits, unlike the lengths of the imports. The key is not handed back by this
    // call, since the record has no place for an output.
    return ask(M2MB_CRYPTO_AES_GENERATE_KEY, M2MB_CRYPTO_VALUE_T{about(context), bits});
}
int m2mb_crypto_aes_externalkey_import(M2MB_CRYPTO_AES_T* context, const void* key,
                                       std::uint32_t length) {
    return ask(M2MB_CRYPTO_AES_KEY_IMPORT, M2MB_CRYPTO_INPUT_T{about(context), key, length});
}
int m2mb_crypto_aes_keyblob_import(M2MB_CRYPTO_AES_T* context, const void* blob,
                                   std::uint32_t length) {
    return ask(M2MB_CRYPTO_AES_KEYBLOB_IMPORT, M2MB_CRYPTO_INPUT_T{about(context), blob, length});
}
int m2mb_crypto_aes_keyblob_export(M2MB_CRYPTO_AES_T* context, void* blob, std::uint32_t* length) {
    // Here the length goes by address, not by value as for the import, so that the firmware can
    // write to it. The variable has to be there for the whole call.
    return ask(M2MB_CRYPTO_AES_KEYBLOB_EXPORT, M2MB_CRYPTO_EXPORT_T{about(context), blob, length});
}
int m2mb_crypto_aes_ecb_encdec(M2MB_CRYPTO_AES_T* context, std::uint32_t mode, const void* input,
                               void* output) {
    // The caller gives no length, and a fixed 0 stands between input and output. The 0 must stay,
    // or the output's address would land in the wrong field.
    return ask(M2MB_CRYPTO_AES_ECB, M2MB_CRYPTO_ECB_T{about(context), mode, input, 0, output});
}
int m2mb_crypto_aes_cbc_encdec(M2MB_CRYPTO_AES_T* context, std::uint32_t mode, const void* input,
                               void* output, std::uint32_t length, void* iv) {
    // Unlike ECB it has a length, which follows the output. The `iv` is not `const`, so the
    // firmware may change it: keep a copy if the first value is needed again, for example to
    // decrypt with the same buffer.
    return ask(M2MB_CRYPTO_AES_CBC,
               M2MB_CRYPTO_CBC_T{about(context), mode, input, output, length, iv});
}
int m2mb_crypto_des_init(M2MB_CRYPTO_DES_T** out, std::uint32_t variant) {
    // The variant has to be known when the context is made, so it goes with the init request,
    // where AES sends the bare header.
    return init<M2MB_CRYPTO_VALUE_T>(M2MB_CRYPTO_DES_INIT, out, variant);
}
int m2mb_crypto_des_deinit(M2MB_CRYPTO_DES_T* context) {
    return ask(M2MB_CRYPTO_DES_DEINIT, about(context));
}
int m2mb_crypto_des_generate_key(M2MB_CRYPTO_DES_T* context, std::uint32_t bits) {
    return ask(M2MB_CRYPTO_DES_GENERATE_KEY, M2MB_CRYPTO_VALUE_T{about(context), bits});
}
int m2mb_crypto_des_externalkey_import(M2MB_CRYPTO_DES_T* context, const void* key) {
    // The length goes as 0 because the subfunction tells how much key there is. With 8 bytes for a
    // DES key, that is 8 bytes here, 16 for two keys and 24 for three, and the caller must have
    // them all at the address.
    return ask(M2MB_CRYPTO_DES_KEY_IMPORT, M2MB_CRYPTO_INPUT_T{about(context), key, 0});
}
int m2mb_crypto_3des_2externalkey_import(M2MB_CRYPTO_DES_T* context, const void* key) {
    // Differs from the single key only in the subfunction. Nothing here checks that the context's
    // variant fits it.
    return ask(M2MB_CRYPTO_DES_TWO_KEYS_IMPORT, M2MB_CRYPTO_INPUT_T{about(context), key, 0});
}
int m2mb_crypto_3des_3externalkey_import(M2MB_CRYPTO_DES_T* context, const void* key) {
    return ask(M2MB_CRYPTO_DES_THREE_KEYS_IMPORT, M2MB_CRYPTO_INPUT_T{about(context), key, 0});
}
int m2mb_crypto_des_keyblob_import(M2MB_CRYPTO_DES_T* context, const void* blob,
                                   std::uint32_t length) {
    return ask(M2MB_CRYPTO_DES_KEYBLOB_IMPORT, M2MB_CRYPTO_INPUT_T{about(context), blob, length});
}
int m2mb_crypto_des_keyblob_export(M2MB_CRYPTO_DES_T* context, void* blob, std::uint32_t* length) {
    return ask(M2MB_CRYPTO_DES_KEYBLOB_EXPORT, M2MB_CRYPTO_EXPORT_T{about(context), blob, length});
}
int m2mb_crypto_des_ecb_encdec(M2MB_CRYPTO_DES_T* context, std::uint32_t mode, const void* input,
                               void* output) {
    // The record is that of AES, with the same fixed 0. What keeps the two ciphers apart is the
    // subfunction, and the context's type on the caller's side.
    return ask(M2MB_CRYPTO_DES_ECB, M2MB_CRYPTO_ECB_T{about(context), mode, input, 0, output});
}
int m2mb_crypto_des_cbc_encdec(M2MB_CRYPTO_DES_T* context, std::uint32_t mode, const void* input,
                               void* output, std::uint32_t length, void* iv) {
    return ask(M2MB_CRYPTO_DES_CBC,
               M2MB_CRYPTO_CBC_T{about(context), mode, input, output, length, iv});
}

// ---- RSA

int m2mb_crypto_rsa_init(M2MB_CRYPTO_RSA_T** out, std::uint32_t padding, std::uint32_t hash) {
    // Both values are plain 32-bit numbers and go in the order of the parameters, so padding and
    // hash in the wrong order would compile.
    return init<M2MB_CRYPTO_VALUES_T>(M2MB_CRYPTO_RSA_INIT, out, padding, hash);
}
int m2mb_crypto_rsa_deinit(M2MB_CRYPTO_RSA_T* context) {
    return ask(M2MB_CRYPTO_RSA_DEINIT, about(context));
}
int m2mb_crypto_rsa_generate_key(M2MB_CRYPTO_RSA_T* context, std::uint32_t key_size,
                                 std::uint32_t public_exponent) {
    // The same record as for the init, now with the key's size and the exponent. The exponent goes
    // by value, so it has to fit in 32 bits; the usual 65537 does.
    return ask(M2MB_CRYPTO_RSA_GENERATE_KEY,
               M2MB_CRYPTO_VALUES_T{about(context), key_size, public_exponent});
}
int m2mb_crypto_rsa_keyblob_export(M2MB_CRYPTO_RSA_T* context, void* blob, std::uint32_t* length) {
    return ask(M2MB_CRYPTO_RSA_KEYBLOB_EXPORT, M2MB_CRYPTO_EXPORT_T{about(context), blob, length});
}
int m2mb_crypto_rsa_keyblob_import(M2MB_CRYPTO_RSA_T* context, const void* blob,
                                   std::uint32_t length) {
    return ask(M2MB_CRYPTO_RSA_KEYBLOB_IMPORT, M2MB_CRYPTO_INPUT_T{about(context), blob, length});
}
int m2mb_crypto_rsa_public_key_export(M2MB_CRYPTO_RSA_T* context, void* modulus,
                                      std::uint32_t* modulus_length, void* exponent,
                                      std::uint32_t* exponent_length) {
    // Each of the two parts has an address for its data and one for its length, so the firmware
    // can write all four. The import below takes the same parts with the lengths by value.
    return ask(M2MB_CRYPTO_RSA_PUBLIC_KEY_EXPORT,
               M2MB_CRYPTO_RSA_PUBLIC_EXPORT_T{about(context), modulus, modulus_length, exponent,
                                               exponent_length});
}
int m2mb_crypto_rsa_public_key_import(M2MB_CRYPTO_RSA_T* context, const void* modulus,
                                      std::uint32_t modulus_length, const void* exponent,
                                      std::uint32_t exponent_length) {
    return ask(M2MB_CRYPTO_RSA_PUBLIC_KEY_IMPORT,
               M2MB_CRYPTO_RSA_PUBLIC_IMPORT_T{about(context), modulus, modulus_length, exponent,
                                               exponent_length});
}
int m2mb_crypto_rsa_externalkey_import(M2MB_CRYPTO_RSA_T* context, const void* n,
                                       std::uint32_t n_length, const void* p,
                                       std::uint32_t p_length, const void* q,
                                       std::uint32_t q_length, const void* d,
                                       std::uint32_t d_length, const void* e,
                                       std::uint32_t e_length, std::uint32_t padding) {
    // The parts go in the order n, p, q, d, e. All five are an address with a length, so the
    // compiler does not notice two that are exchanged.
    return ask(M2MB_CRYPTO_RSA_KEY_IMPORT,
               M2MB_CRYPTO_RSA_KEY_T{about(context), n, n_length, p, p_length, q, q_length, d,
                                     d_length, e, e_length, padding});
}
int m2mb_crypto_rsa_encrypt(M2MB_CRYPTO_RSA_T* context, std::uint32_t mode, std::uint32_t length,
                            const void* input, void* output) {
    // The length comes before the input and belongs to it. No size goes with the output, so the
    // caller must have room for a whole block of the modulus's size: 256 bytes for a 2048-bit key.
    return ask(M2MB_CRYPTO_RSA_ENCRYPT,
               M2MB_CRYPTO_RSA_ENCRYPT_T{about(context), mode, length, input, output});
}
int m2mb_crypto_rsa_decrypt(M2MB_CRYPTO_RSA_T* context, std::uint32_t mode, std::uint32_t* length,
                            void* output, std::uint32_t capacity, const void* input) {
    // The order differs from encryption: the output comes before the input. `capacity` is the room
    // at the output, and `length` goes by address so that the size of the plain text can be
    // written there.
    return ask(M2MB_CRYPTO_RSA_DECRYPT,
               M2MB_CRYPTO_RSA_DECRYPT_T{about(context), mode, length, output, capacity, input});
}
int m2mb_crypto_rsa_public(M2MB_CRYPTO_RSA_T* context, const void* input, void* output) {
    // Input first, then output. The private operation has them the other way round, in the call as
    // well as in the record.
    return ask(M2MB_CRYPTO_RSA_PUBLIC_OPERATION,
               M2MB_CRYPTO_RSA_PUBLIC_T{about(context), input, output});
}
int m2mb_crypto_rsa_private(M2MB_CRYPTO_RSA_T* context, void* output, const void* input) {
    // Output first. With two buffers that are not `const`, a call written in the order of the
    // public operation would compile and use them the wrong way round.
    return ask(M2MB_CRYPTO_RSA_PRIVATE_OPERATION,
               M2MB_CRYPTO_RSA_PRIVATE_T{about(context), output, input});
}
int m2mb_crypto_rsa_sign(M2MB_CRYPTO_RSA_T* context, std::uint32_t mode, std::uint32_t type,
                         std::uint32_t length, const void* hash, void* signature) {
    // `length` is that of the hash. The signature has none in the record: an RSA signature is as
    // long as the modulus, so the caller provides that much.
    return ask(M2MB_CRYPTO_RSA_SIGN,
               M2MB_CRYPTO_RSA_SIGN_T{about(context), mode, type, length, hash, signature});
}
int m2mb_crypto_rsa_verify(M2MB_CRYPTO_RSA_T* context, const void* prefix,
                           std::uint32_t prefix_length, std::uint32_t type,
                           std::uint32_t hash_length, const void* hash, const void* signature) {
    // As with signing, no length goes with the signature, so the buffer must hold all of it. The
    // type stands between the two lengths here, and `prefix_length` belongs to the pointer before
    // it.
    return ask(M2MB_CRYPTO_RSA_VERIFY,
               M2MB_CRYPTO_RSA_VERIFY_T{about(context), prefix, prefix_length, type, hash_length,
                                        hash, signature});
}

// ---- Elliptic curves

int m2mb_crypto_ecc_init(M2MB_CRYPTO_ECC_T** out, std::uint32_t group) {
    // The group goes with the init request, in the same one-value record that DES uses for its
    // variant.
    return init<M2MB_CRYPTO_VALUE_T>(M2MB_CRYPTO_ECC_INIT, out, group);
}
int m2mb_crypto_ecc_deinit(M2MB_CRYPTO_ECC_T* context) {
    return ask(M2MB_CRYPTO_ECC_DEINIT, about(context));
}
int m2mb_crypto_ecc_dp_init(M2MB_CRYPTO_ECC_T* context, const char* p, const char* a, const char* b,
                            const char* gx, const char* gy, const char* n,
                            const std::uint32_t* cofactor) {
    // The six curve values go as `const char*` without lengths, unlike the keys in the other
    // calls. The cofactor goes by address, not by value, so it must be there during the call.
    return ask(M2MB_CRYPTO_ECC_DP_INIT,
               M2MB_CRYPTO_ECC_DOMAIN_T{about(context), p, a, b, gx, gy, n, cofactor});
}
int m2mb_crypto_ecc_dp_import(M2MB_CRYPTO_ECC_T* context, std::uint32_t group_id,
                              std::uint32_t length, const void* data) {
    return ask(M2MB_CRYPTO_ECC_DP_IMPORT,
               M2MB_CRYPTO_ECC_GROUP_T{about(context), group_id, length, data});
}
int m2mb_crypto_ecc_keypair_generate(M2MB_CRYPTO_ECC_T* context) {
    // Needs only the number, since no curve is given here: it must already belong to the context.
    // The public half is read with `m2mb_crypto_ecc_public_key_export`.
    return ask(M2MB_CRYPTO_ECC_KEYPAIR_GENERATE, about(context));
}
int m2mb_crypto_ecc_keyblob_export(M2MB_CRYPTO_ECC_T* context, void* blob, std::uint16_t* length) {
    // The length is a 16-bit variable here but a 32-bit one for AES, DES and RSA, though the
    // record is the same. The record does not tell them apart, so the parameter's type is what
    // keeps callers right.
    return ask(M2MB_CRYPTO_ECC_KEYBLOB_EXPORT, M2MB_CRYPTO_EXPORT_T{about(context), blob, length});
}
int m2mb_crypto_ecc_keyblob_import(M2MB_CRYPTO_ECC_T* context, const void* blob,
                                   std::uint32_t length) {
    return ask(M2MB_CRYPTO_ECC_KEYBLOB_IMPORT, M2MB_CRYPTO_INPUT_T{about(context), blob, length});
}
int m2mb_crypto_ecc_public_key_export(M2MB_CRYPTO_ECC_T* context,
                                      M2MB_CRYPTO_ECC_PUBLIC_KEY_T* key) {
    return ask(M2MB_CRYPTO_ECC_PUBLIC_KEY_EXPORT, M2MB_CRYPTO_ECC_PUBLIC_T{about(context), key});
}
int m2mb_crypto_ecc_public_key_import(M2MB_CRYPTO_ECC_T* context,
                                      const M2MB_CRYPTO_ECC_PUBLIC_KEY_T* key) {
    return ask(
        M2MB_CRYPTO_ECC_PUBLIC_KEY_IMPORT,
        M2MB_CRYPTO_ECC_PUBLIC_T{about(context), const_cast<M2MB_CRYPTO_ECC_PUBLIC_KEY_T*>(key)});
}
int m2mb_crypto_ecc_private_key_import(M2MB_CRYPTO_ECC_T* context, const void* key,
                                       std::uint16_t length) {
    return ask(M2MB_CRYPTO_ECC_PRIVATE_KEY_IMPORT,
               M2MB_CRYPTO_ECC_PRIVATE_T{about(context), key, length});
}
int m2mb_crypto_ecdsa_sign(M2MB_CRYPTO_ECC_T* context, const void* hash, std::uint32_t hash_length,
                           void* signature, std::uint32_t signature_length) {
    // The signature's length goes by value, so this call cannot report a different one back. The
    // caller has to know the size that the curve needs.
    return ask(M2MB_CRYPTO_ECDSA_SIGN, M2MB_CRYPTO_ECDSA_SIGN_T{about(context), hash, hash_length,
                                                                signature, signature_length});
}
int m2mb_crypto_ecdsa_verify(M2MB_CRYPTO_ECC_T* context, const void* hash,
                             std::uint32_t hash_length, const M2MB_CRYPTO_ECC_PUBLIC_KEY_T* key,
                             const void* signature, std::uint32_t signature_length) {
    // The public key comes with the call, so the signer's key can be given without importing it
    // into the context first.
    return ask(M2MB_CRYPTO_ECDSA_VERIFY,
               M2MB_CRYPTO_ECDSA_VERIFY_T{about(context), hash, hash_length, key, signature,
                                          signature_length});
}
int m2mb_crypto_ecdh_shared_key_derive(M2MB_CRYPTO_ECC_T* context, void* output,
                                       std::uint16_t* length,
                                       const M2MB_CRYPTO_ECC_PUBLIC_KEY_T* peer) {
    // The length is a 16-bit variable passed by address, so it can be written to. The peer's key
    // comes last in the record, after the output; the context stands for the caller's own side.
    return ask(M2MB_CRYPTO_ECDH_DERIVE, M2MB_CRYPTO_ECDH_T{about(context), output, length, peer});
}
