// AES and DES.
#include "m2m/m2mb/crypto/operation.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_crypto", TC_GENERIC);

using namespace crypto;
using namespace icrypto;

namespace {

constexpr std::uint32_t kDesKeySize = 8;

template <typename Context>
int generate_key(const char* name, Command command, Context* context, std::uint32_t bits) {
    Operation operation(name);
    if (context == nullptr) return operation.null_argument();
    context->key_bits = bits;
    return operation.send(0, command, context->id, bits);
}

int import(const char* name, Command command, const M2MB_CRYPTO_CTX_T* context, const void* bytes,
           std::uint32_t length) {
    Operation operation(name);
    return send_bytes(operation, command, context, bytes, length);
}

int crypto_aes_des_keyblob_export(Command command, const M2MB_CRYPTO_CTX_T* context, void* blob,
                                  std::uint32_t* length) {
    Operation operation(__func__);
    if (context == nullptr) return operation.null_argument();
    if (length == nullptr) {
        TRACE(ERROR,
              "Function: crypto_aes_des_keyblob_export. Result: [ FAIL ]  Error: NULL pointer for "
              "keyblob length\n");
        return operation.end(m2mb::kInvalid);
    }
    if (export_blob(operation, command, *context, blob, *length) == m2mb::kDone) {
        TRACE(DEBUG, "Function: crypto_aes_des_keyblob_export. keyblob_length [%d]\n",
              int(*length));
    }
    return operation.result();
}

int crypto_aes_des_encdec(Command command, const M2MB_CRYPTO_CTX_T* context, std::uint32_t mode,
                          const void* input, void* output, std::uint32_t length, void* iv) {
    Operation operation(__func__);
    if (context == nullptr || input == nullptr || output == nullptr) {
        return operation.null_argument();
    }
    const std::uint32_t has_vector = iv != nullptr;
    std::uint8_t unused[M2MB_CRYPTO_IV_SIZE] = {};
    void* vector = has_vector ? iv : unused;
    operation.send(std::uint64_t{length} + M2MB_CRYPTO_IV_SIZE, command, context->id, mode, length,
                   has_vector, Data{vector, M2MB_CRYPTO_IV_SIZE}, Data{input, length});
    operation.take(vector, M2MB_CRYPTO_IV_SIZE);
    return operation.take(output, length);
}

}  // namespace

// ---- AES

int m2mb_crypto_aes_init(M2MB_CRYPTO_AES_T** out) {
    Operation operation(__func__);
    if (!operation.opens_channel() || !make_context(operation, out, M2MB_CRYPTO_ALGO_AES)) {
        return operation.result();
    }
    return release_unless_done(ask_for_id(operation, **out, kAesInit), out, m2mb_crypto_aes_deinit);
}

int m2mb_crypto_aes_deinit(M2MB_CRYPTO_AES_T* context) {
    return free_context(__func__, kAesFree, context);
}

int m2mb_crypto_aes_generate_key(M2MB_CRYPTO_AES_T* context, std::uint32_t bits) {
    return generate_key(__func__, kAesGenerate, context, bits);
}

int m2mb_crypto_aes_keyblob_import(M2MB_CRYPTO_AES_T* context, const void* blob,
                                   std::uint32_t length) {
    return import(__func__, kAesImportBlob, context, blob, length);
}

int m2mb_crypto_aes_keyblob_export(M2MB_CRYPTO_AES_T* context, void* blob, std::uint32_t* length) {
    return crypto_aes_des_keyblob_export(kAesExportBlob, context, blob, length);
}

int m2mb_crypto_aes_externalkey_import(M2MB_CRYPTO_AES_T* context, const void* key,
                                       std::uint32_t length) {
    if (length != 16 && length != 24 && length != 32) {
        TRACE(ERROR,
              "Function: m2mb_crypto_aes_externalkey_import. Result: [ FAIL ]  Error:  wrong key "
              "length[%d], must be: %d or %d or %d] bytes\n",
              int(length), 16, 24, 32);
        return m2mb::kInvalid;
    }
    return import(__func__, kAesImportKey, context, key, length);
}

int m2mb_crypto_aes_ecb_encdec(M2MB_CRYPTO_AES_T* context, std::uint32_t mode, const void* input,
                               void* output) {
    return crypto_aes_des_encdec(kAesEcb, context, mode, input, output, M2MB_CRYPTO_AES_BLOCK,
                                 nullptr);
}

int m2mb_crypto_aes_cbc_encdec(M2MB_CRYPTO_AES_T* context, std::uint32_t mode, const void* input,
                               void* output, std::uint32_t length, void* iv) {
    return crypto_aes_des_encdec(kAesCbc, context, mode, input, output, length, iv);
}

// ---- DES

int m2mb_crypto_des_init(M2MB_CRYPTO_DES_T** out, std::uint32_t variant) {
    Operation operation(__func__);
    init_crypto_lib();
    if (!make_context(operation, out, M2MB_CRYPTO_ALGO_DES)) return operation.result();
    (*out)->variant = variant;
    if (ask_for_id(operation, **out, kDesInit, variant) == m2mb::kDone) return m2mb::kDone;
    TRACE(ERROR,
          "Function: crypto_aes_des_encdec. Result: [FAIL]  Error: cmd_result [%d], m2mb_result "
          "[%d]\n",
          operation.command_result(), operation.result());
    return operation.end(m2mb::kFailed);
}

int m2mb_crypto_des_deinit(M2MB_CRYPTO_DES_T* context) {
    return free_context(__func__, kDesFree, context);
}

int m2mb_crypto_des_generate_key(M2MB_CRYPTO_DES_T* context, std::uint32_t bits) {
    return generate_key(__func__, kDesGenerate, context, bits);
}

int m2mb_crypto_des_externalkey_import(M2MB_CRYPTO_DES_T* context, const void* key) {
    return import(__func__, kDesImportKey, context, key, kDesKeySize);
}

int m2mb_crypto_3des_2externalkey_import(M2MB_CRYPTO_DES_T* context, const void* key) {
    return import(__func__, kDesImportTwoKeys, context, key, 2 * kDesKeySize);
}

int m2mb_crypto_3des_3externalkey_import(M2MB_CRYPTO_DES_T* context, const void* key) {
    return import(__func__, kDesImportThreeKeys, context, key, 3 * kDesKeySize);
}

int m2mb_crypto_des_keyblob_import(M2MB_CRYPTO_DES_T* context, const void* blob,
                                   std::uint32_t length) {
    return import(__func__, kDesImportBlob, context, blob, length);
}

int m2mb_crypto_des_keyblob_export(M2MB_CRYPTO_DES_T* context, void* blob, std::uint32_t* length) {
    return crypto_aes_des_keyblob_export(kDesExportBlob, context, blob, length);
}

int m2mb_crypto_des_ecb_encdec(M2MB_CRYPTO_DES_T* context, std::uint32_t mode, const void* input,
                               void* output) {
    return crypto_aes_des_encdec(kDesEcb, context, mode, input, output, M2MB_CRYPTO_DES_BLOCK,
                                 nullptr);
}

int m2mb_crypto_des_cbc_encdec(M2MB_CRYPTO_DES_T* context, std::uint32_t mode, const void* input,
                               void* output, std::uint32_t length, void* iv) {
    return crypto_aes_des_encdec(kDesCbc, context, mode, input, output, length, iv);
}
