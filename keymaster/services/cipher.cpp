/*
 * Drives the library's software ciphers for the keymaster, translating key sizes and block modes
 * into the library's numbers by their places in two tables. A cipher is started for a key size,
 * given its parameters, then fed data, and is released by its owning pointer. Failures of the
 * library are logged and its error comes back negated.
 */
#include <algorithm>

#include "keymaster/services/crypto.h"
#include "keymaster/services/services.h"

using namespace km;

namespace {

constexpr BlockMode kModes[] = {kEcb, kCbc, kCtr, kGcm};  // by vault_cipher_mode
// The order is the library's and not ascending: 256 bits give id 1 and 192 give id 2.
constexpr std::uint32_t kKeyBits[] = {128, 256, 192};     // by vault_cipher_id

int checked(int error, const char* message) {
    if (error != 0) KM_LOG("%s", message);
    return -error;
}

int set(Cipher& cipher, vault_cipher_param param, const void* value, std::size_t length) {
    return checked(vault_SW_Cipher_SetParam(cipher.get(), param, value, length),
                   "vault_SW_Cipher_SetParam failed");
}

int get(Cipher& cipher, vault_cipher_param param, void* value, std::size_t length) {
    return checked(vault_SW_Cipher_GetParam(cipher.get(), param, value, length),
                   "vault_SW_Cipher_GetParam failed");
}

}  // namespace

int km_cipher_init(Cipher& cipher, std::uint32_t key_bits) {
    // An unknown size is not found, which gives the index past the end, 3, and is refused before
    // the library is called.
    const auto id = vault_cipher_id(std::ranges::find(kKeyBits, key_bits) - kKeyBits);
    if (id == std::size(kKeyBits)) {
        KM_LOG("Unsupported key size: %u", key_bits);
        return kUnsupportedKeySize;
    }
    vault_cipher* started = nullptr;
    const int error = vault_SW_Cipher_Init(&started, id);
    // Taken over before the error is looked at, so whatever the library has left in `started` is
    // released with `cipher`.
    cipher.reset(started);
    return checked(error, "vault_SW_Cipher_Init failed");
}

int km_cipher_set_param(Cipher& cipher, vault_cipher_param param, Bytes value) {
    return set(cipher, param, value.data(), value.size());
}

int km_cipher_set_param(Cipher& cipher, vault_cipher_param param, std::uint32_t value) {
    // Only the mode has a translation: CBC goes to the library as 1. Values of other parameters
    // pass unchanged.
    if (param == kVaultMode) {
        value = std::ranges::find(kModes, value) - kModes;
        if (value == std::size(kModes)) return kUnsupportedBlockMode;
    }
    return set(cipher, param, &value, sizeof value);
}

int km_cipher_get_param(Cipher& cipher, vault_cipher_param param, MutableBytes value) {
    return get(cipher, param, value.data(), value.size());
}

int km_cipher_get_param(Cipher& cipher, BlockMode* mode) {
    std::uint32_t value = 0;
    if (const int error = get(cipher, kVaultMode, &value, sizeof value)) return error;
    // A number that the table does not cover must not index it; `*mode` is then left as it was.
    if (value >= std::size(kModes)) return kUnsupportedBlockMode;
    *mode = kModes[value];
    return kOk;
}

void km_cipher_deinit(vault_cipher* cipher) {
    // Runs as the deleter of `Cipher`, which has nobody to return an error to.
    if (const int error = vault_SW_Cipher_DeInit(cipher)) {
        KM_LOG("vault_SW_Cipher_DeInit failed: %d", error);
    }
}

int KM2_SW_CipherData(Cipher& cipher, Bytes in, MutableBytes out) {
    // The library is not told the size of `out`, so this check alone keeps it from writing past
    // the end.
    if (out.size() < in.size()) return kBufferTooSmall;
    return checked(vault_SW_CipherData(cipher.get(), in.data(), in.size(), out.data()),
                   "vault_SW_CipherData failed");
}

int KM2_SW_UpdateData(Cipher& cipher, Bytes in, MutableBytes out) {
    if (out.size() < in.size()) return kBufferTooSmall;
    return checked(vault_SW_AE_UpdateData(cipher.get(), in.data(), in.size(), out.data()),
                   "vault_SW_AE_UpdateData failed");
}

int km_ae_update_aad(Cipher& cipher, Bytes data) {
    return checked(vault_SW_AE_UpdateAAD(cipher.get(), data.data(), data.size()),
                   "vault_SW_AE_UpdateAAD failed");
}

int KM2_SW_FinalData(Cipher& cipher) {
    return checked(vault_SW_AE_FinalData(cipher.get()), "vault_SW_AE_FinalData failed");
}
