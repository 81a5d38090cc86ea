/*
 * Implements HMAC keys as a row of functions that work on a KeyContext. Generation and import
 * settle the key's characteristics and fill its material. For an operation, hmac_begin() checks
 * the request against the key and sets up context.hmac, hmac_update() feeds it, and hmac_finish()
 * either outputs the MAC or compares it with a signature. The digest always comes from the key,
 * never from the request.
 */
#include "keymaster/hmac/hmac.h"

#include "keymaster/blob/blob.h"
#include "keymaster/services/services.h"

namespace km {
namespace {

constexpr std::uint32_t kLeastBits = 64;  // of a key, and of the least MAC that it may ask for

// 64 and 72 are usable; 56 is too short and 68 is not whole bytes.
bool is_usable_length(std::uint32_t bits) { return bits >= kLeastBits && bits % 8 == 0; }

std::uint32_t digest_of(const Characteristics& key) {
    return key.digests.count != 0 ? key.digests.values[0] : kNoDigest;
}

int hmac_generate(KeyContext& context) {
    const Characteristics& key = context.key;
    // A generated key needs exactly one digest, and one with an output length, which rules out
    // kNoDigest.
    if (key.digests.count != 1 || digest_bytes(digest_of(key)) == 0) return kUnsupportedDigest;
    // A missing size counts as 0 and is refused here.
    if (!is_usable_length(key.key_bits.value_or(0))) {
        KM_LOG("%s: km_is_key_size_valid failed keysize:%u ", __func__, key.key_bits.value_or(0));
        return kUnsupportedKeySize;
    }
    if (!key.min_mac_bits) return kMissingMinMacLength;
    if (!is_usable_length(*key.min_mac_bits)) {
        KM_LOG("operation->keyblob.teeParams.minMacLength: %u", *key.min_mac_bits);
        return kUnsupportedMinMacLength;
    }
    return draw_material(context, __func__);
}

int hmac_import(KeyContext& context, std::uint32_t format, Bytes data) {
    if (const int error = check_raw_import(context, format, data, __func__)) return error;
    // Relies on check_raw_import() having left the key size set. Neither a digest nor a least MAC
    // length is asked for here, so the functions below must cope with keys that lack them.
    KM_LOG("operation->keyblob.teeParams.keySize: %u", *context.key.key_bits);
    return context.material.assign(data);
}

int hmac_export(KeyContext&, std::uint32_t, Output&) {
    KM_LOG("Key export not supported for HMAC in %s", __func__);
    return kUnsupportedKeyFormat;
}

int hmac_encrypt_decrypt_secret(KeyContext& context, const Protection& protection) {
    return encryptDecryptKeyBlob(protection, context.material.bytes(), context);
}

int hmac_begin(KeyContext& context) {
    BeginParameters& begin = context.begin;
    // Has to come first, since the next line dereferences the purpose.
    if (!is_signature_purpose(begin.purpose)) return kUnsupportedPurpose;
    if (!context.key.purposes.holds(*begin.purpose)) return kIncompatiblePurpose;
    // Replaces whatever digest the request gave; hmac_finish() reads it again for the length of
    // the MAC.
    begin.digest = digest_of(context.key);
    const std::size_t digest_bits = 8 * digest_bytes(*begin.digest);
    if (digest_bits == 0) return kIncompatibleDigest;
    if (begin.purpose == kSign) {
        // With SHA-1 up to 160 bits can be asked for, so 168 is refused. Only signing needs a
        // length, as verifying takes it from the signature.
        if (begin.mac_bits == 0 || begin.mac_bits % 8 != 0 || begin.mac_bits > digest_bits) {
            return kUnsupportedMacLength;
        }
        if (begin.mac_bits < context.key.min_mac_bits.value_or(0)) return kInvalidMacLength;
    }
    return km2_hmac_init(context.hmac, *begin.digest, context.material.bytes());
}

int hmac_update(KeyContext& context, Bytes input, Output*) {
    // The engine is missing until hmac_begin() has succeeded.
    if (!context.hmac) return kInvalidArgument;
    return input.empty() ? kOk : km_hmac_update(context.hmac, input);
}

int hmac_finish(KeyContext& context, Bytes input, Bytes signature, Output* output) {
    // Also refuses a finish without an engine, even when the last input is empty.
    if (const int error = hmac_update(context, input, nullptr)) return error;
    Secret<kLongestDigest> room;
    if (const int error = km_hmac_final(context.hmac, room)) return error;
    // The buffer fits the longest digest; with SHA-1 only its first 20 bytes are the MAC.
    const Bytes mac = Bytes(room).first(digest_bytes(*context.begin.digest));

    if (context.begin.purpose == kSign) {
        // A shortened MAC is the beginning of the full one: 96 bits give the first 12 bytes.
        return output ? output->append(mac.first(context.begin.mac_bits / 8)) : kBufferTooSmall;
    }
    // The lengths are checked before the comparison, which would otherwise read past the MAC. An
    // empty signature needs its own test, since comparing zero bytes finds no difference. With a
    // least length of 128 bits, 16 bytes are enough and 15 are not.
    const bool right = !signature.empty() && signature.size() <= mac.size() &&
                       signature.size() >= context.key.min_mac_bits.value_or(0) / 8 &&
                       km_memcmp_ct(signature.data(), mac.data(), signature.size()) == 0;
    return right ? kOk : kVerificationFailed;
}

}  // namespace

constinit const AlgorithmRow kHmacRow = {
    .id = kHmac,
    .generate = hmac_generate,
    .begin = hmac_begin,
    .update = hmac_update,
    .finish = hmac_finish,
    .abort = release_engines,
    .import_key = hmac_import,
    .export_key = hmac_export,
    .prepare = prepare_secret_key,
    .protect = hmac_encrypt_decrypt_secret,
};

}  // namespace km
