// A context's key size and padding change only with its key: buffers are measured by them.
#include "m2m/m2mb/crypto/operation.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_crypto", TC_GENERIC);

using namespace crypto;
using namespace icrypto;

namespace {

// Of 64 bits, so that sums starting with it cannot wrap: a capacity of 4294967295 gives 4294967300
// in m2mb_crypto_rsa_decrypt, not 4.
constexpr std::uint64_t kWord = sizeof(std::uint32_t);

// The size is in bytes, as buffers are measured by it: 256 for a key of 2048 bits. A failed call
// leaves the old one in place.
int note_key_size(const Operation& operation, M2MB_CRYPTO_RSA_T& context, std::uint32_t size) {
    if (operation.is_done()) context.key_size = size;
    return operation.result();
}

}  // namespace

int m2mb_crypto_rsa_init(M2MB_CRYPTO_RSA_T** out, std::uint32_t padding, std::uint32_t hash) {
    Operation operation(__func__);
    init_crypto_lib();
    if (!make_context(operation, out, M2MB_CRYPTO_ALGO_RSA)) return operation.result();
    (*out)->padding = padding;
    (*out)->hash = hash;
    // If no id comes back, the context goes through deinit and `*out` becomes null, so the caller
    // has nothing left to end a second time.
    return release_unless_done(ask_for_id(operation, **out, kRsaInit, padding, hash), out,
                               m2mb_crypto_rsa_deinit);
}

int m2mb_crypto_rsa_deinit(M2MB_CRYPTO_RSA_T* context) {
    return free_context(__func__, kRsaFree, context);
}

int m2mb_crypto_rsa_generate_key(M2MB_CRYPTO_RSA_T* context, std::uint32_t key_size,
                                 std::uint32_t public_exponent) {
    Operation operation(__func__);
    if (context == nullptr) return operation.null_argument();
    // `key_size` is in bytes here too, since the same number is noted in the context below.
    operation.send(0, kRsaGenerate, context->id, key_size, public_exponent);
    return note_key_size(operation, *context, key_size);
}

int m2mb_crypto_rsa_keyblob_export(M2MB_CRYPTO_RSA_T* context, void* blob, std::uint32_t* length) {
    Operation operation(__func__);
    if (context == nullptr || length == nullptr) return operation.null_argument();
    if (blob == nullptr) TRACE(DEBUG, "Function: crypto_rsa_keyblob_export.keyblob is NULL\n");
    return export_blob(operation, kRsaExportBlob, *context, blob, *length);
}

// Only the secure world can tell the size of the key in a blob.
int m2mb_crypto_rsa_keyblob_import(M2MB_CRYPTO_RSA_T* context, const void* blob,
                                   std::uint32_t length) {
    Operation operation(__func__);
    // send_bytes also refuses a null context, so the context may be used below this test.
    if (send_bytes(operation, kRsaImportBlob, context, blob, length) != m2mb::kDone) {
        return operation.result();
    }
    std::uint32_t exponent_length;
    // Null buffers make the export report sizes only, so it never reads the two lengths and
    // `exponent_length` may start unset. The modulus size goes straight into the context. If the
    // export fails, so does the import.
    return operation.end(m2mb_crypto_rsa_public_key_export(context, nullptr, &context->key_size,
                                                           nullptr, &exponent_length));
}

int m2mb_crypto_rsa_public_key_export(M2MB_CRYPTO_RSA_T* context, void* modulus,
                                      std::uint32_t* modulus_length, void* exponent,
                                      std::uint32_t* exponent_length) {
    Operation operation(__func__);
    if (context == nullptr || modulus_length == nullptr || exponent_length == nullptr) {
        return operation.null_argument();
    }
    if (modulus == nullptr) TRACE(DEBUG, "Function: crypto_rsa_public_key_export. modulus NULL\n");
    if (exponent == nullptr) {
        TRACE(DEBUG, "Function: crypto_rsa_public_key_export. public_exponent NULL\n");
    }
    // The caller's length is read only beside a buffer; without one it may be unset, as in
    // m2mb_crypto_rsa_keyblob_import.
    const std::uint32_t modulus_room = modulus != nullptr ? *modulus_length : 0;
    const std::uint32_t exponent_room = exponent != nullptr ? *exponent_length : 0;
    // One byte more when only the sizes are asked for: the payload is then 2 * 4 + 0 + 0 + 1 = 9
    // bytes. With room for 256 and 3 bytes it is 8 + 256 + 3 = 267.
    const std::uint32_t spare = modulus == nullptr && exponent == nullptr;
    operation.send(2 * kWord + modulus_room + exponent_room + spare, kRsaExportPublic, context->id,
                   modulus_room, exponent_room);
    // Read without a test of the result: after a failure neither number is used, since take()
    // copies nothing and the lengths are set only behind is_done().
    const std::uint32_t modulus_size = operation.answer().le32();
    const std::uint32_t exponent_size = operation.answer().le32();
    // The exponent lies behind the modulus in the payload, so the modulus must be taken first.
    // Bytes are copied only if both buffers are given; with just one, the call still reports both
    // sizes.
    if (modulus != nullptr && exponent != nullptr) {
        operation.take(modulus, modulus_size, modulus_room);
        operation.take(exponent, exponent_size, exponent_room);
    }
    // The caller's lengths change only after a full success. If the exponent does not fit, the
    // modulus may already have been copied.
    if (!operation.is_done()) return operation.result();
    *modulus_length = modulus_size;
    *exponent_length = exponent_size;
    return m2mb::kDone;
}

int m2mb_crypto_rsa_public_key_import(M2MB_CRYPTO_RSA_T* context, const void* modulus,
                                      std::uint32_t modulus_length, const void* exponent,
                                      std::uint32_t exponent_length) {
    Operation operation(__func__);
    if (context == nullptr || modulus == nullptr || exponent == nullptr) {
        return operation.null_argument();
    }
    // A modulus of no bytes would become a key size of 0, by which all later buffers are measured.
    if (modulus_length == 0 || exponent_length == 0) {
        TRACE(ERROR,
              "Function: crypto_rsa_public_key_import.Result: [ FAIL ]  Error: Invalid argument\n");
        return operation.end(m2mb::kInvalid);
    }
    // Both lengths go ahead of the bytes, so the secure world can tell where the modulus ends and
    // the exponent begins.
    operation.send(0, kRsaImportPublic, context->id, modulus_length, exponent_length,
                   Data{modulus, modulus_length}, Data{exponent, exponent_length});
    return note_key_size(operation, *context, modulus_length);
}

int m2mb_crypto_rsa_externalkey_import(M2MB_CRYPTO_RSA_T* context, const void* n,
                                       std::uint32_t n_length, const void* p,
                                       std::uint32_t p_length, const void* q,
                                       std::uint32_t q_length, const void* d,
                                       std::uint32_t d_length, const void* e,
                                       std::uint32_t e_length, std::uint32_t padding) {
    Operation operation(__func__);
    // n and e are required. The other three may be left out, but a null pointer with a length
    // would have send() read from null.
    if (context == nullptr || n == nullptr || e == nullptr || (p == nullptr && p_length != 0) ||
        (q == nullptr && q_length != 0) || (d == nullptr && d_length != 0)) {
        return operation.null_argument();
    }
    // All five lengths come before the first byte of key, and the parts follow in the same order;
    // a change to one list needs the same change in the other.
    operation.send(0, kRsaImportKey, context->id, padding, n_length, p_length, q_length, d_length,
                   e_length, Data{n, n_length}, Data{p, p_length}, Data{q, q_length},
                   Data{d, d_length}, Data{e, e_length});
    // Padding and key size change together, and only with the key, because m2mb_crypto_rsa_public
    // works out its input length from both.
    if (operation.is_done()) context->padding = padding;
    return note_key_size(operation, *context, n_length);
}

int m2mb_crypto_rsa_encrypt(M2MB_CRYPTO_RSA_T* context, std::uint32_t mode, std::uint32_t length,
                            const void* input, void* output) {
    Operation operation(__func__);
    if (context == nullptr || input == nullptr || output == nullptr) {
        return operation.null_argument();
    }
    // The answer is one key size long, however short the input: with a key of 256 bytes, `output`
    // must hold 256 even for an input of 10.
    operation.send(context->key_size, kRsaEncrypt, context->id, mode, length, Data{input, length});
    return operation.take(output, context->key_size);
}

int m2mb_crypto_rsa_decrypt(M2MB_CRYPTO_RSA_T* context, std::uint32_t mode, std::uint32_t* length,
                            void* output, std::uint32_t capacity, const void* input) {
    Operation operation(__func__);
    if (context == nullptr || length == nullptr || output == nullptr || input == nullptr) {
        return operation.null_argument();
    }
    // The payload starts with a word for the length produced. `input` has no length of its own, so
    // the caller must supply a full key size of bytes.
    operation.send(kWord + capacity + 1, kRsaDecrypt, context->id, mode, capacity,
                   Data{input, context->key_size});
    const std::uint32_t produced = operation.answer().le32();
    // More bytes than `capacity` are a failure, and `*length` then keeps its old value.
    if (operation.take(output, produced, capacity) == m2mb::kDone) *length = produced;
    return operation.result();
}

int m2mb_crypto_rsa_public(M2MB_CRYPTO_RSA_T* context, const void* input, void* output) {
    if (context == nullptr) return m2mb::kFailed;
    // The caller gives no length, so `input` must hold as many bytes as the context's padding and
    // key size call for.
    const std::uint32_t length = m2mb_crypto_rsa_input_length(context->padding, context->key_size);
    return m2mb_crypto_rsa_encrypt(context, M2MB_CRYPTO_RSA_PUBLIC, length, input, output);
}

int m2mb_crypto_rsa_private(M2MB_CRYPTO_RSA_T* context, void* output, const void* input) {
    if (context == nullptr) return m2mb::kFailed;
    // Only written by the call below, and then dropped: the caller is not told how many bytes were
    // produced. `output` needs room for a whole key size.
    std::uint32_t length;
    return m2mb_crypto_rsa_decrypt(context, M2MB_CRYPTO_RSA_PRIVATE, &length, output,
                                   context->key_size, input);
}

int m2mb_crypto_rsa_sign(M2MB_CRYPTO_RSA_T* context, std::uint32_t mode, std::uint32_t type,
                         std::uint32_t length, const void* hash, void* signature) {
    Operation operation(__func__);
    if (context == nullptr || hash == nullptr || signature == nullptr) {
        return operation.null_argument();
    }
    operation.send(context->key_size + 1, kRsaSign, context->id, mode, type, length,
                   Data{hash, length});
    // Takes the key size and leaves the payload's extra byte behind: of 257 bytes for a key of
    // 256, the caller gets 256.
    return operation.take(signature, context->key_size);
}

int m2mb_crypto_rsa_verify(M2MB_CRYPTO_RSA_T* context, const void* prefix,
                           std::uint32_t prefix_length, std::uint32_t type,
                           std::uint32_t hash_length, const void* hash, const void* signature) {
    Operation operation(__func__);
    if (context == nullptr || hash == nullptr || signature == nullptr) {
        return operation.null_argument();
    }
    // Must come before the send, which would otherwise read `prefix_length` bytes from null.
    if (prefix == nullptr) prefix_length = 0;
    // There is no payload to take; the result itself is the verdict. The hash's length precedes
    // the prefix's, but the prefix's bytes precede the hash's. The signature is read as one key
    // size.
    return operation.send(0, kRsaVerify, context->id, type, hash_length, prefix_length,
                          Data{prefix, prefix_length}, Data{hash, hash_length},
                          Data{signature, context->key_size});
}
