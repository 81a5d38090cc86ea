/*
 * Runs RSA operations for the keymaster and tries out imported keys, all reached through the row
 * of functions at the end. Begin checks purpose, padding and digest, and starts a hash only for
 * signatures with a digest; update then feeds that hash or collects at most a key's length of
 * bytes in the context. Finish adds the last input, loads the key, checks the message's length and
 * hands it to the library with the public or the secret numbers. It relies on begin having
 * succeeded, because the padding is read there without a further check.
 */
#include "keymaster/rsa/rsa.h"

#include "keymaster/rsa/keys.h"
#include "keymaster/services/services.h"

namespace km {
namespace {

constexpr std::size_t kPkcs1Overhead = 11;
constexpr std::size_t kOaepOverheadWithoutDigest = 42;
// What a PKCS#1 signature puts before the digest to name it; by `Digest`.
constexpr std::size_t kDigestInfoBytes[] = {0, 18, 15, 19, 19, 19, 19};

std::size_t key_bytes(const KeyContext& context) { return context.key.key_bits.value_or(0) / 8; }

// Reads the padding without a check, so it may be called only after `rsa_begin` has found one. A
// missing digest counts as none.
RsaScheme scheme_of(const KeyContext& context) {
    return {*context.begin.padding, context.begin.digest.value_or(kNoDigest)};
}

// What PSS and OAEP take of the key's length.
std::size_t masking_overhead(std::uint32_t digest) { return 2 * digest_bytes(digest) + 2; }

int prepare(const KeyContext& context, bool* is_public) {
    const Word purpose = context.begin.purpose;
    *is_public = purpose == kEncrypt || purpose == kVerify;
    return purpose ? kOk : kIncompatiblePurpose;
}

// ---- Begin and update

int check_padding(const KeyContext& context) {
    const auto [padding, digest] = scheme_of(context);
    const bool signs = is_signature_purpose(context.begin.purpose);
    switch (padding) {
        case kNoPadding:
            return digest == kNoDigest ? kOk : kIncompatibleDigest;
        case kPkcs1Signature:
            return signs ? kOk : kUnsupportedPadding;
        case kPkcs1Encryption:
            return signs ? kUnsupportedPadding : kOk;
        case kOaep:
            if (signs) return kUnsupportedPadding;
            return digest != kNoDigest ? kOk : kIncompatibleDigest;
        case kPss:
            if (!signs) return kUnsupportedPadding;
            if (digest == kNoDigest) return kIncompatibleDigest;
            // The digest and a salt as long must both fit in the key: with 512 bits, 64 bytes hold
            // SHA-224 (2 * 28 + 2 = 58) but not SHA-256 (66).
            return key_bytes(context) >= masking_overhead(digest) ? kOk : kIncompatibleDigest;
        default:
            return kUnsupportedPadding;
    }
}

int rsa_begin(KeyContext& context) {
    const BeginParameters& begin = context.begin;
    const Characteristics& key = context.key;
    if (!begin.purpose) return kUnsupportedPurpose;
    if (!begin.padding) return kUnsupportedPadding;
    const bool signs = is_signature_purpose(begin.purpose);
    const bool needs_digest = signs || begin.padding == kOaep;
    if (needs_digest && !begin.digest) return kUnsupportedDigest;

    // Only the secret half is bound by the key's own lists. Encrypting and verifying need just the
    // public numbers, so a key made for signing alone still encrypts.
    if (begin.purpose == kDecrypt || begin.purpose == kSign) {
        if (!key.purposes.holds(*begin.purpose)) return kIncompatiblePurpose;
        if (needs_digest && !key.digests.holds(*begin.digest)) return kIncompatibleDigest;
        if (!key.paddings.holds(*begin.padding)) return kIncompatiblePadding;
    }
    if (const int error = check_padding(context)) return error;
    // OAEP gets no hash although it has a digest: there the digest belongs to the padding, and the
    // data must be kept whole for the library. Whether `context.hash` is set decides the path that
    // `rsa_update` takes.
    return signs && begin.digest != kNoDigest ? km_hash_init(context.hash, *begin.digest) : kOk;
}

int rsa_update(KeyContext& context, Bytes input, Output*) {
    if (context.hash) return km_hash_update(context.hash, input);
    // Cannot wrap below zero as long as the check below keeps `held_length` within the key's
    // length. With a 2048-bit key and 200 bytes held, 56 more are taken and 57 are refused.
    const std::size_t room = key_bytes(context) - context.held_length;
    if (input.size() > room) {
        KM_LOG_VALUES(input.size(), ">", room);
        return kInvalidInputLength;
    }
    return context.hold(input, key_bytes(context));
}

// ---- Finish

// Makes `message` a number as long as the key, which lives in `padded`.
int rsa_pad_none(const RsaKey& key, Bytes& message, Buffer& padded) {
    if (message.size() > key.bits / 8) {
        KM_LOG("Msg len greater than key size for KM_PAD_NONE in %s", __func__);
        KM_LOG("key_temp->bitLength in bits: %u", key.bits);
        KM_LOG("*input_buf_len_temp: %u", message.size());
        return kInvalidInputLength;
    }
    if (const int error = padded.allocate(key.bits / 8)) return error;
    // Right-aligned, so the bytes in front are leading zeros and the value stays the same; this
    // counts on `allocate` giving zeroed memory. `message` then points into `padded`, which must
    // outlive it.
    std::ranges::copy(message, padded.bytes().last(message.size()).begin());
    message = padded.bytes();
    return km2_util_check_msg_gt_modulus(key, message);
}

// Whether a padded message of this length suits the key.
bool fits(const KeyContext& context, std::size_t length) {
    const auto [padding, digest] = scheme_of(context);
    const std::size_t size = key_bytes(context);
    // With a 64-byte key, 64 - 11 = 53 bytes can be signed without a digest, while SHA-384 is
    // refused, as 11 + 19 + 48 = 78.
    if (padding == kPkcs1Signature)
        return kPkcs1Overhead + kDigestInfoBytes[digest] + length <= size;
    if (padding == kPss) return masking_overhead(digest) <= size;

    const std::size_t overhead = padding == kPkcs1Encryption ? kPkcs1Overhead
                                 : digest == kNoDigest       ? kOaepOverheadWithoutDigest
                                                             : masking_overhead(digest);
    // A plain text may be shorter than the room left, which is 22 bytes for OAEP with SHA-1 and a
    // 64-byte key (64 - 42), but a ciphertext is exactly as long as the key.
    return context.begin.purpose == kEncrypt ? overhead + length <= size
                                             : overhead <= size && length == size;
}

bool has_room(const KeyContext& context, const Output* output) {
    return output != nullptr && output->room().size() >= key_bytes(context);
}

// A key whose CRT numbers are wrong still works by its private exponent.
int with_secret(bool signs, const RsaScheme& scheme, RsaKey& key, Bytes message,
                MutableBytes* out) {
    // Runs at most twice: only a failure with the CRT type leads to another round, and that round
    // has the plain type. With a CRT key, a ciphertext with bad padding therefore also fails twice
    // before its error is returned.
    for (;; key.type = kVaultRsaPlain) {
        const int result = (signs ? km_rsa_sign : km_rsa_decrypt)(key, scheme, message, out);
        if (result == kOk) return kOk;
        KM_LOG(
            signs ? "km2_rsa_sign_hash failed with ret: %d" : "km2_rsa_decrypt failed with ret: %d",
            result);
        if (key.type != kVaultRsaCrt) return result;
    }
}

int verify(const KeyContext& context, RsaKey& key, Bytes message, Bytes signature) {
    if (signature.size() < key_bytes(context)) return kVerificationFailed;
    key.type = kVaultRsaPublic;
    return km_rsa_verify(key, scheme_of(context), message, signature) ? kVerificationFailed : kOk;
}

int produce(const KeyContext& context, RsaKey& key, Bytes message, Output* output) {
    if (!has_room(context, output)) return kBufferTooSmall;
    const bool encrypts = context.begin.purpose == kEncrypt;
    if (encrypts) key.type = kVaultRsaPublic;
    MutableBytes out = output->room();
    const int result = encrypts ? km_rsa_encrypt(key, scheme_of(context), message, &out)
                                : with_secret(context.begin.purpose == kSign, scheme_of(context),
                                              key, message, &out);
    if (result == kOk) output->written += out.size();
    return result;
}

int rsa_finish(KeyContext& context, Bytes input, Bytes signature, Output* output) {
    if (const int error = input.empty() ? kOk : rsa_update(context, input, nullptr)) return error;
    RsaKey key;
    if (const int error = load_rsa_key(context, key)) return error;

    // An encryption or decryption without any data ends here. Signatures are let through, since a
    // hashed message leaves nothing in `held`.
    if (is_cipher_purpose(context.begin.purpose)) {
        if (!has_room(context, output)) return kBufferTooSmall;
        if (context.held.empty()) {
            KM_LOG("overflow_buf NULL in %s", __func__);
            return kInvalidArgument;
        }
    }
    Secret<kLongestDigest> digest;
    Bytes message;
    if (const int error = context.final_message(digest, &message)) return error;

    Buffer padded;
    if (context.begin.padding == kNoPadding) {
        if (const int error = rsa_pad_none(key, message, padded)) return error;
    } else if (!fits(context, message.size())) {
        return kInvalidInputLength;
    }
    return context.begin.purpose == kVerify ? verify(context, key, message, signature)
                                            : produce(context, key, message, output);
}

// Whether the modulus and both exponents belong together.
bool is_sound(const KeyContext& context) {
    constexpr RsaScheme kScheme{kPkcs1Signature, kNoDigest};
    constexpr std::array<std::uint8_t, 16> kMessage = {1};
    RsaKey key;
    Buffer room;
    if (load_rsa_key(context, key) != kOk || room.allocate(key_bytes(context)) != kOk) return false;
    MutableBytes signature = room.bytes();
    // Goes through `with_secret`, so a key with only a wrong CRT number passes, while one whose
    // modulus and exponents do not match fails. The 16 bytes fit even the shortest key: 11 + 16 =
    // 27 of 32.
    if (with_secret(true, kScheme, key, kMessage, &signature) != kOk) return false;
    key.type = kVaultRsaPublic;
    return km_rsa_verify(key, kScheme, kMessage, signature) == kOk;
}

int import_key(KeyContext& context, std::uint32_t format, Bytes data) {
    if (const int error = rsa_import(context, format, data)) return error;
    return is_sound(context) ? kOk : KM_FAILURE(kImportMismatch);
}

}  // namespace

constinit const AlgorithmRow kRsaRow = {
    .id = kRsa,
    .generate = rsa_generate,
    .begin = rsa_begin,
    .update = rsa_update,
    .finish = rsa_finish,
    .abort = release_engines,
    .import_key = import_key,
    .export_key = rsa_export,
    .prepare = prepare,
    .protect = rsa_encrypt_decrypt_secret,
};

}  // namespace km
