// Digests, HMAC and the device's key derivation.
#include "keymaster/services/digests.h"

#include "keymaster/services/crypto.h"
#include "keymaster/services/services.h"

using namespace km;

// Entry 0 has 0 bytes, so no digest and an unknown one look alike. The functions below ask for
// this before they index `kDigests`, which makes it their range check as well.
std::size_t km::digest_bytes(std::uint32_t digest) {
    return digest < std::size(kDigests) ? kDigests[digest].bytes : 0;
}

int km_device_kdf(Bytes input, MutableBytes output) {
    trix_object opened{};
    if (const int error = vault_open(kVaultCryptoClass, &opened)) {
        KM_LOG("vault_open failed: %d", error);
        return kFailed;
    }
    const trix::Ref crypto(opened);
    trix_arg args[] = {in(input), out(output)};
    const int result = crypto.invoke(kVaultDeviceKdf, args, trix_counts_pack(1, 1, 0, 0));
    // The call must fill all of `output`: a result of another length counts as a failure, since a
    // shorter one would leave the end of the buffer without derived bytes.
    if (result == kTrixOk && args[1].b.size == output.size()) return kOk;
    KM_LOG("ICrypto_device_kdf failed: %d output_len_temp: %u output_len: %u", result,
           args[1].b.size, output.size());
    return kFailed;
}

int km_hash_init(Hash& hash, std::uint32_t digest) {
    if (digest_bytes(digest) == 0) return kUnsupportedDigest;
    vault_hash* started = nullptr;
    const int error = vault_SW_Hash_Init(&started, kDigests[digest].id);
    // Owned even after an error, so that an engine left in `started` is released; an engine that
    // `hash` held before is released too.
    hash.reset(started);
    return -error;
}

int km_hash_update(Hash& hash, Bytes data) {
    return -vault_SW_Hash_Update(hash.get(), data.data(), data.size());
}

int km_hash_final(Hash& hash, MutableBytes out) {
    return -vault_SW_Hash_Final(hash.get(), out.data(), out.size());
}

void km_hash_deinit(vault_hash* hash) { vault_SW_Hash_Deinit(hash); }

int km_hmac(std::uint32_t digest, Bytes data, Bytes key, MutableBytes out) {
    if (digest_bytes(digest) == 0) return kUnsupportedDigest;
    return -vault_SW_Hmac(kDigests[digest].id, data.data(), data.size(), key.data(), key.size(),
                          out.data(), out.size());
}

int km2_hmac_init(Hmac& hmac, std::uint32_t digest, Bytes key) {
    if (digest_bytes(digest) == 0) return kUnsupportedDigest;
    vault_hash* started = nullptr;
    if (const int error = vault_SW_Hmac_Init(&started, kDigests[digest].id)) {
        KM_LOG("%s: vault_SW_Hmac_Init failed with ret: %d", __func__, error);
        return -error;
    }
    // Owned before the key is set, since that step can still fail.
    hmac.reset(started);
    KM_LOG("%s: operation->keyblob.keyMaterial.key_material_size: %u", __func__, key.size());
    if (const int error = vault_SW_Hash_SetParam(started, kVaultHmacKey, key.data(), key.size())) {
        KM_LOG("%s: vault_SW_Hash_SetParam failed with ret: %d", __func__, error);
        // An engine without its key must not stay with the caller, who could go on to update it.
        hmac.reset();
        return -error;
    }
    KM_LOG("vault_SW_Hash_SetParam done");
    return kOk;
}

int km_hmac_update(Hmac& hmac, Bytes data) {
    return -vault_SW_Hmac_Update(hmac.get(), data.data(), data.size());
}

int km_hmac_final(Hmac& hmac, MutableBytes out) {
    return -vault_SW_Hmac_Final(hmac.get(), out.data(), out.size());
}

// Hashes and HMACs share the type `vault_hash`, so `Hash` and `Hmac` differ only in their
// deleters, and each engine must end by its own function.
void km_hmac_deinit(vault_hash* hmac) { vault_SW_Hmac_Deinit(hmac); }
