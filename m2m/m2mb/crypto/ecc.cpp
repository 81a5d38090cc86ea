// ECDSA and ECDH.
#include <cstring>

#include "m2m/m2mb/crypto/operation.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_crypto", TC_GENERIC);

using namespace crypto;
using namespace icrypto;

namespace {

using PublicKey = M2MB_CRYPTO_ECC_PUBLIC_KEY_T;

constexpr std::uint32_t kPrimeField = 2;
constexpr std::uint32_t kCofactor = 1;

struct Domain {
    const char *p, *a, *b, *gx, *gy, *n;
};
constexpr Domain kDomains[] = {
    // M2MB_CRYPTO_ECC_BRAINPOOL_P256R1
    {"A9FB57DBA1EEA9BC3E660A909D838D726E3BF623D52620282013481D1F6E5377",
     "7D5A0975FC2C3057EEF67530417AFFE7FB8055C126DC5C6CE94A4B44F330B5D9",
     "26DC5C6CE94A4B44F330B5D9BBD77CBF958416295CF7E1CE6BCCDC18FF8C07B6",
     "8BD2AEB9CB7E57CB2C4B482FFC81B7AFB9DE27E1E3BD23C23A4453BD9ACE3262",
     "547EF835C3DAC4FD97F8461A14611DC9C27745132DED8E545C1D54C72F046997",
     "A9FB57DBA1EEA9BC3E660A909D838D718C397AA3B561A6F7901E0E82974856A7"},
    // M2MB_CRYPTO_ECC_NIST_P256
    {"FFFFFFFF00000001000000000000000000000000FFFFFFFFFFFFFFFFFFFFFFFF",
     "FFFFFFFF00000001000000000000000000000000FFFFFFFFFFFFFFFFFFFFFFFC",
     "5AC635D8AA3A93E7B3EBBD55769886BC651D06B0CC53B0F63BCE3C3E27D2604B",
     "6B17D1F2E12C4247F8BCE6E563A440F277037D812DEB33A0F4A13945D898C296",
     "4FE342E2FE1A7F9B8EE7EB4A7C0F9E162BCE33576B315ECECBB6406837BF51F5",
     "FFFFFFFF00000000FFFFFFFFFFFFFFFFBCE6FAADA7179E84F3B9CAC2FC632551"},
};

// A public key as commands carry it: the carried word, the length, x and y, then zeros. The
// caller's record is read once, since another task of a customer module may change it.
class PackedKey {
  public:
    static constexpr std::uint32_t kSize = sizeof(PublicKey);

    explicit PackedKey(const PublicKey& given) {
        const PublicKey key = given;
        fits_ = key.length <= M2MB_CRYPTO_ECC_LONGEST;
        if (!fits_) return;
        ByteWriter out(bytes_);
        out.le32(key.carried);
        out.le32(key.length);
        out.bytes(key.x, key.length);
        out.bytes(key.y, key.length);
    }

    bool fits() const { return fits_; }
    Data field() const { return {bytes_, kSize}; }

  private:
    std::uint8_t bytes_[kSize] = {};
    bool fits_;
};

Data text(const char* digits) { return {digits, std::strlen(digits)}; }

}  // namespace

int m2mb_crypto_ecc_init(M2MB_CRYPTO_ECC_T** out, std::uint32_t group) {
    Operation operation(__func__);
    if (!operation.opens_channel() || !make_context(operation, out, M2MB_CRYPTO_ALGO_ECC)) {
        return operation.result();
    }
    if (group > M2MB_CRYPTO_ECC_NO_GROUP) return m2mb::kFailed;
    (*out)->field = kPrimeField;
    ask_for_id(operation, **out, kEccInit, kPrimeField);
    if (!operation.is_done() || group == M2MB_CRYPTO_ECC_NO_GROUP) return operation.result();
    const auto [p, a, b, gx, gy, n] = kDomains[group];
    return operation.end(m2mb_crypto_ecc_dp_init(*out, p, a, b, gx, gy, n, &kCofactor));
}

int m2mb_crypto_ecc_deinit(M2MB_CRYPTO_ECC_T* context) {
    return free_context(__func__, kEccFree, context);
}

int m2mb_crypto_ecc_dp_init(M2MB_CRYPTO_ECC_T* context, const char* p, const char* a, const char* b,
                            const char* gx, const char* gy, const char* n,
                            const std::uint32_t* cofactor) {
    Operation operation(__func__);
    if (context == nullptr || p == nullptr || a == nullptr || b == nullptr || gx == nullptr ||
        gy == nullptr || n == nullptr || cofactor == nullptr) {
        return operation.null_argument();
    }
    const auto send = [&](auto... numbers) {
        return operation.send(0, kEccDomain, context->id, numbers.length..., numbers...);
    };
    return send(text(p), text(a), text(b), text(gx), text(gy), text(n),
                Data{cofactor, sizeof *cofactor});
}

int m2mb_crypto_ecc_dp_import(M2MB_CRYPTO_ECC_T* context, std::uint32_t group_id,
                              std::uint32_t length, const void* data) {
    constexpr Zeros kSpare{5};
    Operation operation(__func__);
    if (context == nullptr || (data == nullptr && length != 0)) return operation.null_argument();
    if (group_id > UINT8_MAX) return m2mb::kFailed;
    return operation.send(0, kEccDomainByGroup, context->id, length, std::uint8_t(group_id),
                          Data{data, length}, kSpare);
}

int m2mb_crypto_ecc_keypair_generate(M2MB_CRYPTO_ECC_T* context) {
    Operation operation(__func__);
    if (context == nullptr) return operation.null_argument();
    return operation.send(0, kEccGenerate, context->id);
}

int m2mb_crypto_ecc_keyblob_export(M2MB_CRYPTO_ECC_T* context, void* blob, std::uint16_t* length) {
    Operation operation(__func__);
    if (context == nullptr || length == nullptr) return operation.null_argument();
    if (blob == nullptr) TRACE(DEBUG, "Function: crypto_ecc_keyblob_export.keyblob is NULL\n");
    return export_blob(operation, kEccExportBlob, *context, blob, *length);
}

int m2mb_crypto_ecc_keyblob_import(M2MB_CRYPTO_ECC_T* context, const void* blob,
                                   std::uint32_t length) {
    Operation operation(__func__);
    return send_bytes(operation, kEccImportBlob, context, blob, length);
}

int m2mb_crypto_ecc_public_key_export(M2MB_CRYPTO_ECC_T* context, PublicKey* key) {
    Operation operation(__func__);
    if (context == nullptr || key == nullptr) return operation.null_argument();
    if (operation.send(PackedKey::kSize, kEccExportPublic, context->id) != m2mb::kDone) {
        return operation.result();
    }
    const std::uint32_t carried = operation.answer().le32();
    const std::uint32_t length = operation.answer().le32();
    *key = {};
    if (length > M2MB_CRYPTO_ECC_LONGEST) {
        TRACE(ERROR,
              "Function: crypto_ecc_public_key_export. Result: [ FAIL ]  Error: result key size is "
              "too big");
        return operation.end(m2mb::kFailed);
    }
    key->carried = carried;
    key->length = length;
    operation.take(key->x, length);
    return operation.take(key->y, length);
}

int m2mb_crypto_ecc_public_key_import(M2MB_CRYPTO_ECC_T* context, const PublicKey* key) {
    Operation operation(__func__);
    if (context == nullptr || key == nullptr) return operation.null_argument();
    const PackedKey packed(*key);
    if (!packed.fits()) return operation.invalid_length();
    return operation.send(0, kEccImportPublic, context->id, packed.field());
}

int m2mb_crypto_ecc_private_key_import(M2MB_CRYPTO_ECC_T* context, const void* key,
                                       std::uint16_t length) {
    Operation operation(__func__);
    if (context == nullptr || key == nullptr) return operation.null_argument();
    if (length == 0 || length > M2MB_CRYPTO_ECC_LONGEST) {
        TRACE(ERROR,
              "Function: m2mb_crypto_ecc_private_key_import. Result: [ FAIL ]  Error: argument "
              "parameter incorrect\n");
        return operation.end(m2mb::kInvalid);
    }
    return operation.send(0, kEccImportPrivate, context->id, length, Data{key, length});
}

int m2mb_crypto_ecdsa_sign(M2MB_CRYPTO_ECC_T* context, const void* hash, std::uint32_t hash_length,
                           void* signature, std::uint32_t signature_length) {
    Operation operation(__func__);
    if (context == nullptr || hash == nullptr || signature == nullptr) {
        return operation.null_argument();
    }
    operation.send(signature_length, kEcdsaSign, context->id, signature_length, hash_length,
                   Data{hash, hash_length});
    return operation.take(signature, signature_length);
}

int m2mb_crypto_ecdsa_verify(M2MB_CRYPTO_ECC_T* context, const void* hash,
                             std::uint32_t hash_length, const PublicKey* key, const void* signature,
                             std::uint32_t signature_length) {
    Operation operation(__func__);
    if (context == nullptr || hash == nullptr || signature == nullptr) {
        return operation.null_argument();
    }
    const std::uint8_t has_key = key != nullptr;
    if (has_key) {
        TRACE(DEBUG, "Function: pubkey is not NULL\n");
    } else {
        TRACE(DEBUG, "Function: pubkey is NULL\n");
    }
    const PackedKey packed(has_key ? *key : PublicKey{});
    if (!packed.fits()) return operation.invalid_length();
    return operation.send(0, kEcdsaVerify, context->id, has_key, hash_length, signature_length,
                          Data{hash, hash_length}, Data{signature, signature_length},
                          has_key ? packed.field() : Data{});
}

int m2mb_crypto_ecdh_shared_key_derive(M2MB_CRYPTO_ECC_T* context, void* output,
                                       std::uint16_t* length, const PublicKey* peer) {
    constexpr Zeros kSpare{4};
    Operation operation(__func__);
    if (context == nullptr || length == nullptr || peer == nullptr) {
        return operation.null_argument();
    }
    const PackedKey packed(*peer);
    if (!packed.fits()) return operation.invalid_length();
    return export_blob(operation, kEcdh, *context, output, *length, packed.field(), kSpare);
}
