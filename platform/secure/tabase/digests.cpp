#include <memory>
#include <new>

#include "platform/secure/tabase/engines.h"

using namespace tabase;

struct vault_hash : Owned<mbedtls_md_context_t, mbedtls_md_init, mbedtls_md_free> {
    bool keyed = false;
};

namespace {

int make(vault_hash** out, vault_hash_id id, bool hmac) {
    const mbedtls_md_info_t* info = mbedtls_md_info_from_type(digest_type(id));
    if (out == nullptr || info == nullptr) return kVaultBadArgument;
    std::unique_ptr<vault_hash> hash(new (std::nothrow) vault_hash);
    if (!hash || mbedtls_md_setup(hash.get(), info, hmac) != 0) return kVaultNoMemory;
    if (mbedtls_md_starts(hash.get()) != 0) return kVaultFailure;
    *out = hash.release();
    return 0;
}

bool fits(const mbedtls_md_info_t* info, const void* out, std::uint32_t length) {
    return info != nullptr && out != nullptr && length >= mbedtls_md_get_size(info);
}

}  // namespace

mbedtls_md_type_t tabase::digest_type(vault_hash_id id) {
    switch (id) {
        case kVaultMd5:
            return MBEDTLS_MD_MD5;
        case kVaultSha1:
            return MBEDTLS_MD_SHA1;
        case kVaultSha224:
        case kVaultOaepSha224:
            return MBEDTLS_MD_SHA224;
        case kVaultSha256:
        case kVaultOaepSha256:
            return MBEDTLS_MD_SHA256;
        case kVaultSha384:
        case kVaultOaepSha384:
            return MBEDTLS_MD_SHA384;
        case kVaultSha512:
        case kVaultOaepSha512:
            return MBEDTLS_MD_SHA512;
        default:
            return MBEDTLS_MD_NONE;
    }
}

int vault_SW_Hash_Init(vault_hash** hash, vault_hash_id id) { return make(hash, id, false); }

int vault_SW_Hash_Update(vault_hash* hash, const void* data, std::uint32_t length) {
    if (hash == nullptr) return kVaultBadArgument;
    return result_of(mbedtls_md_update(hash, bytes(data), length));
}

int vault_SW_Hash_Final(vault_hash* hash, void* out, std::uint32_t length) {
    if (hash == nullptr || !fits(hash->md_info, out, length)) return kVaultBadArgument;
    return result_of(mbedtls_md_finish(hash, bytes(out)));
}

int vault_SW_Hash_Deinit(vault_hash* hash) {
    delete hash;
    return 0;
}

int vault_SW_Hmac_Init(vault_hash** hmac, vault_hash_id id) { return make(hmac, id, true); }

int vault_SW_Hash_SetParam(vault_hash* hmac, std::uint32_t param, const void* value,
                           std::uint32_t length) {
    if (hmac == nullptr || param != kVaultHmacKey) return kVaultBadArgument;
    hmac->keyed = mbedtls_md_hmac_starts(hmac, bytes(value), length) == 0;
    return hmac->keyed ? 0 : kVaultFailure;
}

int vault_SW_Hmac_Update(vault_hash* hmac, const void* data, std::uint32_t length) {
    if (hmac == nullptr || !hmac->keyed) return kVaultBadArgument;
    return result_of(mbedtls_md_hmac_update(hmac, bytes(data), length));
}

int vault_SW_Hmac_Final(vault_hash* hmac, void* out, std::uint32_t length) {
    if (hmac == nullptr || !hmac->keyed || !fits(hmac->md_info, out, length)) {
        return kVaultBadArgument;
    }
    return result_of(mbedtls_md_hmac_finish(hmac, bytes(out)));
}

int vault_SW_Hmac_Deinit(vault_hash* hmac) { return vault_SW_Hash_Deinit(hmac); }

int vault_SW_Hmac(vault_hash_id id, const void* data, std::uint32_t data_length, const void* key,
                  std::uint32_t key_length, void* out, std::uint32_t length) {
    const mbedtls_md_info_t* info = mbedtls_md_info_from_type(digest_type(id));
    if (!fits(info, out, length)) return kVaultBadArgument;
    return result_of(
        mbedtls_md_hmac(info, bytes(key), key_length, bytes(data), data_length, bytes(out)));
}
