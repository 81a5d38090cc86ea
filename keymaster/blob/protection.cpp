// The encryption of a blob's secret.
#include <string_view>

#include "keymaster/blob/blob.h"
#include "keymaster/services/services.h"
#include "platform/bytes/bytes.h"

using namespace km;

namespace {

constexpr std::string_view kBlobCipherPurpose = "keyrix blob cipher key";

// Joins the key's id, the root of trust, the application's id and data, and a fixed text: 8 + 76 +
// 22 = 106 bytes when id and data are empty. Sealing and opening must supply the same bytes in the
// same order. The extra rounds are asked for only when id or data is present.
int derive_blob_key(const KeyContext& context, MutableBytes key) {
    const std::size_t bound = context.application_id.size() + context.application_data.size();
    Buffer input;
    if (const int error = input.allocate(sizeof context.key_id + context.root_of_trust.size() +
                                         bound + kBlobCipherPurpose.size())) {
        return error;
    }
    ByteWriter writer(input.bytes());
    writer.le64(context.key_id);
    writer.bytes(context.root_of_trust);
    writer.bytes(context.application_id.bytes());
    writer.bytes(context.application_data.bytes());
    writer.text(kBlobCipherPurpose);
    return getDeviceBoundDerivedKey(bound != 0, input.bytes(), key);
}

int KM2_Cipher_keyBlob(const Protection& protection, Bytes key, MutableBytes data) {
    Cipher cipher;
    if (const int error = km_cipher_init(cipher, 8 * key.size())) {
        return error == kUnsupportedKeySize ? error : kPlatformFailure;
    }
    int result = kOk;
    // Stores its result in the enclosing variable, so the chain of calls below stops at the first
    // failure and that code is returned. The function name is captured because inside the lambda
    // __func__ would name the lambda's own operator.
    const auto set = [&, function = __func__](vault_cipher_param param, auto value,
                                              const char* name) {
        result = km_cipher_set_param(cipher, param, value);
        if (result != kOk) {
            KM_LOG("%s: vault_SW_Cipher_SetParam faile for SW_CIPHER_PARAM_%s", function, name);
        }
        return result == kOk;
    };
    const bool decrypts = protection.direction == kDecrypt;
    if (!set(kVaultDirection, protection.direction, "DIRECTION") ||
        !set(kVaultMode, kGcm, "MODE") || !set(kVaultKey, key, "KEY") ||
        !set(kVaultIv, protection.iv, "IV")) {
        return result;
    }
    // The IV is authenticated as well as used. This has to come before the data, and in both
    // directions, or the tags would differ.
    if (const int error = km_ae_update_aad(cipher, protection.iv)) return error;
    // When decrypting, the expected tag must be in place before the final step, which compares it.
    // When encrypting, it exists only after that step and is fetched last.
    if (decrypts && !set(kVaultTag, protection.tag, "TAG")) return result;
    // Works in place, so when the final step refuses the tag the buffer has already been
    // overwritten. After an error its content must not be used.
    if (const int error = KM2_SW_UpdateData(cipher, data, data)) return error;
    if (const int error = KM2_SW_FinalData(cipher)) return error;
    return decrypts ? kOk : km_cipher_get_param(cipher, kVaultTag, protection.tag);
}

}  // namespace

int encryptDecryptKeyBlob(const Protection& protection, MutableBytes secret,
                          const KeyContext& context) {
    // The size comes from a setting and not from the blob: 128 takes 16 bytes of the room, 256
    // takes 32. A blob sealed under one does not open under the other.
    const std::uint32_t bits = get_use_128_256();
    if (bits != 128 && bits != 256) return KM_FAILURE(kUnsupportedKeySize);
    Secret<kDerivedKeyBytes> room;
    const MutableBytes key = MutableBytes(room).first(bits / 8);
    if (const int error = derive_blob_key(context, key)) return error;
    return KM2_Cipher_keyBlob(protection, key, secret);
}
