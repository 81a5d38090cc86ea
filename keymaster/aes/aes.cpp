/*
 * Generates and imports AES keys and runs them in ECB, CBC, CTR and GCM, all reached through one
 * table row. An operation goes from begin through updates to finish on one KeyContext. Begin
 * checks the request against the key and sets up the cipher, update processes what is ready and
 * holds back up to 16 bytes whose role is still open, and finish settles those as padding, tag or
 * the end of a stream.
 */
#include "keymaster/aes/aes.h"

#include "keymaster/blob/blob.h"
#include "keymaster/services/services.h"

namespace km {
namespace {

constexpr std::size_t kBlock = 16;
constexpr std::size_t kGcmNonceBytes = 12;
constexpr std::uint32_t kLongestTagBits = 128;
constexpr std::uint32_t kShortestTagBits = 8;
constexpr std::uint32_t kLowestMinMacBits = 64;

// ---- Keys

int check_key_size(const KeyContext& context, const char* function) {
    // A missing size compares unequal to all three and is refused like a wrong one.
    const Word bits = context.key.key_bits;
    if (bits == 128u || bits == 192u || bits == 256u) return kOk;
    KM_LOG("%s: Unsupported key size", function);
    return kUnsupportedKeySize;
}

bool is_tag_length(std::uint32_t bits, std::uint32_t least) {
    // With a least of 64, 96 passes, while 56 is too short, 136 too long and 100 no whole number
    // of bytes.
    return bits >= least && bits <= kLongestTagBits && bits % 8 == 0;
}

int aes_generate(KeyContext& context) {
    if (const int error = check_key_size(context, __func__)) return error;
    const Word least = context.key.min_mac_bits;
    // Only a GCM key needs a minimum tag length here. A missing one counts as 0 and fails the
    // range check; the return below tells the two cases apart.
    if (context.key.block_modes.holds(kGcm) &&
        !is_tag_length(least.value_or(0), kLowestMinMacBits)) {
        KM_LOG("%s: km_is_min_mac_length_valid failed", __func__);
        return least ? kUnsupportedMinMacLength : kMissingMinMacLength;
    }
    return draw_material(context, __func__);
}

int aes_import(KeyContext& context, std::uint32_t format, Bytes data) {
    if (const int error = check_raw_import(context, format, data, __func__)) return error;
    if (const int error = check_key_size(context, __func__)) return error;
    return context.material.assign(data);
}

int aes_export(KeyContext&, std::uint32_t, Output&) {
    KM_LOG("Key export not supported for AES in %s", __func__);
    return kUnsupportedKeyFormat;
}

int aes_encrypt_decrypt_secret(KeyContext& context, const Protection& protection) {
    return encryptDecryptKeyBlob(protection, context.material.bytes(), context);
}

// ---- Begin

int nonceValidations(KeyContext& context, std::size_t length) {
    Buffer& nonce = context.begin.nonce;
    // Encryption without a nonce draws a random one and leaves it in context.begin, where
    // start_cipher finds it. A given one needs the key's permission. Decryption can't invent a
    // nonce, so an empty one fails the length check at the end.
    if (context.begin.purpose == kEncrypt && nonce.empty()) {
        if (const int error = nonce.allocate(length)) return error;
        const int result = km_platform_prng_getdata(nonce.bytes());
        if (result != kOk) {
            KM_LOG("%s: km_platform_prng_getdata failed:%u while getting IV", __func__, result);
        }
        return result;
    }
    if (context.begin.purpose == kEncrypt && !context.key.caller_nonce)
        return kCallerNonceProhibited;
    return nonce.size() == length ? kOk : kInvalidNonce;
}

int check_mode(KeyContext& context) {
    const BeginParameters& begin = context.begin;
    // A padding that is missing altogether is refused later, as in the other modes.
    const bool padded = begin.padding.value_or(kNoPadding) != kNoPadding;
    switch (*begin.block_mode) {
        case kEcb:
            return kOk;
        case kCbc:
            return nonceValidations(context, kBlock);
        case kCtr:
            return padded ? kIncompatiblePadding : nonceValidations(context, kBlock);
        case kGcm:
            if (!is_tag_length(begin.mac_bits, kShortestTagBits)) return kUnsupportedMacLength;
            // A tag length valid in itself may be too short for this key: 64 bits pass the line
            // above but not a minimum of 96.
            if (begin.mac_bits < context.key.min_mac_bits.value_or(0)) return kInvalidMacLength;
            return padded ? kIncompatiblePadding : nonceValidations(context, kGcmNonceBytes);
        default:
            return kUnsupportedBlockMode;
    }
}

int start_cipher(KeyContext& context) {
    const BeginParameters& begin = context.begin;
    Cipher& cipher = context.cipher;
    // The chain stops at the first failure, and the reset then leaves no half-configured cipher
    // behind.
    if (km_cipher_init(cipher, 8 * context.material.size()) ||
        km_cipher_set_param(cipher, kVaultDirection, *begin.purpose) ||
        km_cipher_set_param(cipher, kVaultMode, *begin.block_mode) ||
        km_cipher_set_param(cipher, kVaultKey, context.material.bytes()) ||
        (begin.block_mode != kEcb && km_cipher_set_param(cipher, kVaultIv, begin.nonce.bytes()))) {
        cipher.reset();
        return kPlatformFailure;
    }
    return kOk;
}

int aes_begin(KeyContext& context) {
    const BeginParameters& begin = context.begin;
    const Characteristics& key = context.key;
    if (!is_cipher_purpose(begin.purpose)) return kUnsupportedPurpose;
    if (!key.purposes.holds(*begin.purpose)) return kIncompatiblePurpose;
    if (!begin.block_mode) return kUnsupportedBlockMode;
    if (!key.block_modes.holds(*begin.block_mode)) return kIncompatibleBlockMode;
    if (const int error = check_mode(context)) return error;
    // A missing padding is unequal to both values and ends here, which makes the dereference in
    // the next line valid.
    if (begin.padding != kNoPadding && begin.padding != kPkcs7) return kUnsupportedPadding;
    if (!key.paddings.holds(*begin.padding)) return kIncompatiblePadding;
    return start_cipher(context);
}

// ---- Update

// The chain of CBC and CTR goes from call to call through the nonce.
int cipher_chained(KeyContext& context, Bytes chunk, MutableBytes out) {
    const MutableBytes iv = context.begin.nonce.bytes();
    if (const int error = km_cipher_set_param(context.cipher, kVaultIv, iv)) return error;
    if (const int error = KM2_SW_CipherData(context.cipher, chunk, out)) return error;
    // Only whole blocks leave a chain to go on from. A shorter chunk is the end of a CTR stream,
    // sent by aes_finish, so no later call needs the IV.
    return chunk.size() % kBlock == 0 ? km_cipher_get_param(context.cipher, kVaultIv, iv) : kOk;
}

int processAesData(KeyContext& context, Bytes chunk, Output& output) {
    if (chunk.empty()) return kOk;
    const MutableBytes out = output.room();
    if (chunk.size() > out.size()) return kBufferTooSmall;
    const Word mode = context.begin.block_mode;
    const int failed = mode == kGcm   ? KM2_SW_UpdateData(context.cipher, chunk, out)
                       : mode == kEcb ? KM2_SW_CipherData(context.cipher, chunk, out)
                                      : cipher_chained(context, chunk, out);
    if (failed) return kPlatformFailure;
    output.written += chunk.size();
    return kOk;
}

int process_held(KeyContext& context, std::size_t count, Output& output) {
    const Bytes held = context.held_bytes();
    // The count must not exceed held_length. An error leaves the held bytes in place; otherwise
    // the rest moves to the front, where hold can append to it.
    if (const int error = processAesData(context, held.first(count), output)) return error;
    std::shift_left(context.held.bytes().begin(), context.held.bytes().end(), count);
    context.held_length -= count;
    return kOk;
}

int feed_additional_data(KeyContext& context) {
    if (context.begin.block_mode != kGcm || context.additional_data.empty()) return kOk;
    // GCM takes additional data only ahead of the message, so update and finish both come here
    // first. Clearing the buffer keeps it from being fed twice.
    const int failed = km_ae_update_aad(context.cipher, context.additional_data.bytes());
    context.additional_data.clear();
    return failed ? kPlatformFailure : kOk;
}

// How many of the bytes so far must wait: a part of a block, or what may be the padding or the tag.
std::size_t bytes_to_hold(const BeginParameters& begin, std::size_t total) {
    // In PKCS7 decryption a total of 32 holds back 16, as the last block may carry the padding,
    // while 37 holds only 5: more must follow, so the second block isn't the last. GCM decryption
    // keeps back the latest mac_bits / 8 bytes, since any of them may belong to the tag.
    const bool decrypts = begin.purpose == kDecrypt;
    if (begin.block_mode == kGcm) return decrypts ? std::min(total, begin.mac_bits / 8) : 0;
    const bool may_be_padding = decrypts && begin.padding == kPkcs7 && total % kBlock == 0;
    return may_be_padding ? std::min(total, kBlock) : total % kBlock;
}

int check_begun(const BeginParameters& begin) {
    if (!is_cipher_purpose(begin.purpose)) {
        KM_LOG("Invalid Purpose:%u", begin.purpose.value_or(0));
        return kIncompatiblePurpose;
    }
    const std::uint32_t mode = begin.block_mode.value_or(0);
    if (mode == kEcb || mode == kCbc || mode == kCtr || mode == kGcm) return kOk;
    KM_LOG("Invalid Mode: %u for purpose:%u", mode, *begin.purpose);
    return kIncompatibleBlockMode;
}

int aes_update(KeyContext& context, Bytes input, Output* output) {
    // Empty input is an error here, so aes_finish skips this call when it has none.
    if (input.empty() || output == nullptr) return kInvalidArgument;
    if (const int error = check_begun(context.begin)) return error;
    if (const int error = feed_additional_data(context)) return error;

    const std::size_t total = context.held_length + input.size();
    const std::size_t ready = total - bytes_to_hold(context.begin, total);
    // Checked before any input is taken or held bytes move, so a short buffer loses no data.
    if (ready > output->room().size()) return kBufferTooSmall;

    // What was held goes first; outside GCM the input fills it up to a block.
    if (context.begin.block_mode != kGcm && ready != 0 && context.held_length != 0) {
        // With 5 held and 30 new bytes, 32 of 35 are ready: 11 fill the held block, 16 go out from
        // there, 16 straight from the input, and 3 are held. A ready above 0 means the input is
        // long enough for the filling.
        const Bytes filling = input.first(kBlock - context.held_length);
        if (const int error = context.hold(filling, kBlock)) return error;
        input = input.subspan(filling.size());
    }
    // GCM decryption may drain the held bytes in part: with a 16-byte tag, 16 held and 4 new, the
    // 4 oldest go out, 12 stay and the new ones join them.
    const std::size_t from_held = std::min(ready, context.held_length);
    const std::size_t from_input = ready - from_held;
    if (const int error = process_held(context, from_held, *output)) return error;
    if (const int error = processAesData(context, input.first(from_input), *output)) return error;
    return from_input == input.size() ? kOk : context.hold(input.subspan(from_input), kBlock);
}

// ---- Finish

int add_padding(KeyContext& context, Output& output) {
    std::array<std::uint8_t, kBlock> padding;
    // With 5 held, 11 bytes of value 11 complete the block. With none held, a whole block of 16s
    // is added, so decryption always finds a padding to strip.
    padding.fill(kBlock - context.held_length);
    if (const int error = context.hold(padding, kBlock)) return error;
    return process_held(context, kBlock, output);
}

int strip_padding(KeyContext& context, Output& output) {
    // Update has kept the last full block back, so another length means that the ciphertext was
    // empty or no multiple of 16.
    if (context.held_length != kBlock) {
        KM_LOG("Invalid last blk size in %s", "aes_finish");
        KM_LOG("purpose: %u mode: %u length: %u", *context.begin.purpose, *context.begin.block_mode,
               context.held_length);
        return kInvalidInputLength;
    }
    Secret<kBlock> block;
    Output last{block};
    if (const int error = process_held(context, kBlock, last)) return error;

    const std::uint8_t length = block.back();
    // The range is tested first because last(length) must stay within the block. A final 3 asks
    // for three 3s and leaves 13 bytes; a final 16 leaves none.
    if (length < 1 || length > kBlock ||
        std::ranges::count(Bytes(block).last(length), length) != length) {
        KM_LOG("pad_len: %u", length);
        return kInvalidArgument;
    }
    return output.append(Bytes(block).first(kBlock - length));
}

int append_tag(KeyContext& context, Output& output) {
    const std::size_t length = context.begin.mac_bits / 8;
    if (length > output.room().size()) return kBufferTooSmall;
    // The tag is complete only after the final step. It goes behind the ciphertext, 12 bytes for
    // 96 bits.
    if (KM2_SW_FinalData(context.cipher) ||
        km_cipher_get_param(context.cipher, kVaultTag, output.room().first(length))) {
        return kPlatformFailure;
    }
    output.written += length;
    return kOk;
}

int check_tag(KeyContext& context) {
    // What is still held at the end is the tag; fewer bytes mean that the whole input was shorter
    // than one.
    if (context.held_length != context.begin.mac_bits / 8) {
        KM_LOG("Aead tag not set %s", "aes_finish");
        return kUnsupportedMacLength;
    }
    // The expected tag must be set before the final step, which verifies it. A mismatch keeps its
    // own code; other failures become kPlatformFailure.
    if (km_cipher_set_param(context.cipher, kVaultTag, context.held_bytes()))
        return kPlatformFailure;
    const int result = KM2_SW_FinalData(context.cipher);
    return result == kOk || result == kVerificationFailed ? result : kPlatformFailure;
}

int aes_finish(KeyContext& context, Bytes input, Bytes, Output* output) {
    if (output == nullptr) return kBufferTooSmall;
    if (const int error = input.empty() ? kOk : aes_update(context, input, output)) {
        KM_LOG_VALUES(0, "!=", input.size());  // consumed and given
        return error;
    }
    // Without any message data aes_update never ran, so the additional data is still waiting.
    if (const int error = feed_additional_data(context)) return error;

    const BeginParameters& begin = context.begin;
    const bool encrypts = begin.purpose == kEncrypt;
    if (begin.block_mode == kGcm)
        return encrypts ? append_tag(context, *output) : check_tag(context);
    // CTR needs no full block, so the 0 to 15 bytes left go out at their own length.
    if (begin.block_mode == kCtr) return process_held(context, context.held_length, *output);
    if (begin.padding == kNoPadding) return context.held_length == 0 ? kOk : kInvalidInputLength;
    return encrypts ? add_padding(context, *output) : strip_padding(context, *output);
}

}  // namespace

// constinit makes the row ready before any dynamic initialisation, so other static objects may use
// it.
constinit const AlgorithmRow kAesRow = {
    .id = kAes,
    .generate = aes_generate,
    .begin = aes_begin,
    .update = aes_update,
    .finish = aes_finish,
    .abort = release_engines,
    .import_key = aes_import,
    .export_key = aes_export,
    .prepare = prepare_secret_key,
    .protect = aes_encrypt_decrypt_secret,
};

}  // namespace km
