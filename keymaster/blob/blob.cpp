/*
 * Turns a key into a blob and back. Writing has the row encrypt the secret in place through
 * `protect`, lays out a fixed header and the material, and signs the whole. Reading checks the MAC
 * before it parses a field, then asks whether the blob needs an upgrade, and decrypts last. Both
 * directions hold the MAC field at zero while the HMAC is computed.
 */
#include "keymaster/blob/blob.h"

#include "keymaster/blob/header.h"
#include "keymaster/handles/key_ids.h"
#include "keymaster/services/services.h"

using namespace km;

namespace {

constexpr std::uint32_t kStandAlone = 0;
constexpr std::size_t kMacBytes = 32;
// The MAC closes the header: 395 - 32 = 363. The fields that `serializeKeyBlob` writes before it
// must add up to this offset.
constexpr std::size_t kMacOffset = kBlobHeaderBytes - kMacBytes;

using Mac = std::array<std::uint8_t, kMacBytes>;
using Tag = std::array<std::uint8_t, 12>;
using Iv = std::array<std::uint8_t, 16>;

// With `compare` set, `mac` is read and a mismatch makes the blob invalid; otherwise it is
// written. The result is computed in a buffer of its own, so `mac` may lie inside `data`.
int hmacVerifyKeyBlob(bool compare, Bytes data, MutableBytes mac) {
    Secret<kDerivedKeyBytes> key;
    if (const int error = getDerivedKey(kBlobMacKey, key)) return error;
    if (mac.size() != kMacBytes) {
        KM_LOG_VALUES(mac.size(), "!=", kMacBytes);
        return kBufferTooSmall;
    }
    Secret<kMacBytes> computed;
    if (const int error = km_hmac(kSha256, data, key, computed)) return error;
    if (compare)
        return km_memcmp_ct(computed.data(), mac.data(), kMacBytes) ? kInvalidKeyBlob : kOk;
    std::ranges::copy(computed, mac.begin());
    return kOk;
}

// Only a blob that is none of this device's, or damaged, is called invalid: its owner gives it up.
int isKm20Blob(MutableBytes blob) {
    const MutableBytes field = blob.subspan(kMacOffset, kMacBytes);
    // Starts as zeros: the first swap takes the stored MAC out and leaves the zeros it was
    // computed over, the second puts it back. A return between them would leave the caller's blob
    // without its MAC.
    Mac stored{};
    std::ranges::swap_ranges(field, stored);
    const int result = hmacVerifyKeyBlob(true, blob, stored);
    std::ranges::swap_ranges(field, stored);
    return result == kOk ? kOk : KM_FAILURE(result);
}

bool keyBlobRequiresUpgrade(const Format& format, const Characteristics& key, BootState boot) {
    const std::uint32_t pairs[][2] = {
        {format[0], kFormat[0]},
        {format[1], kFormat[1]},
        {format[2], kFormat[2]},
        {format[3], kFormat[3]},
        {key.os_version.value_or(0), boot.os_version},
        {key.os_patchlevel.value_or(0), boot.os_patchlevel},
    };
    // Any difference counts, a newer value as much as an older one, and an absent version is taken
    // as 0.
    for (const auto& [found, current] : pairs) {
        if (found == current) continue;
        KM_LOG_VALUES(found, "!=", current);
        return true;
    }
    return false;
}

}  // namespace

int km::check_response_room(const Output& output, std::size_t needed, const char* writer) {
    if (output.buffer.size() >= needed) return kOk;
    KM_LOG("%s: rsplen less than required length rsplen: %u required_len: %u", writer,
           output.buffer.size(), needed);
    return kBufferTooSmall;
}

int add_kmta_origin_tags(KeyContext& context, Origin origin) {
    Characteristics& key = context.key;
    key.blob_usage = kStandAlone;
    key.origin = origin;
    if (const int error = addkeyId(origin == kGenerated, context)) return error;
    key.creation_ms = km_current_time_date();
    const BootState boot = km_rot_default(context);
    key.os_version = boot.os_version;
    key.os_patchlevel = boot.os_patchlevel;
    return kOk;
}

int serializeKeyBlob(Output& output, KeyContext& context, const AlgorithmRow& row) {
    // A view, so after `protect` it shows the ciphertext. Room is checked before that, while the
    // material is still unchanged.
    const Bytes material = context.material.bytes();
    if (const int error =
            check_response_room(output, kBlobHeaderBytes + material.size(), __func__)) {
        return error;
    }
    Iv iv;
    Tag tag;
    // Drawn anew for each blob, since GCM must not use an IV twice under one key.
    if (const int error = km_platform_prng_getdata(iv)) return error;
    if (const int error = row.protect(context, {kEncrypt, iv, tag})) return error;

    ByteWriter out(output.buffer);
    write_header(out, context);
    out.le32(kBlobHeaderBytes);
    out.le32(material.size());
    out.bytes(tag);
    out.bytes(iv);
    out.le32(0);  // no plugin data
    out.le32(0);
    // The HMAC below covers this field as well, so it must hold the same zeros that the reader
    // puts there before checking.
    out.fill(0, kMacBytes);
    out.bytes(material);

    const MutableBytes blob = out.written();
    if (const int error = hmacVerifyKeyBlob(false, blob, blob.subspan(kMacOffset, kMacBytes))) {
        return error;
    }
    output.written = blob.size();
    return kOk;
}

int deserializeKeyBlobCommon(MutableBytes blob, KeyContext& context, BootState boot,
                             RowLookup lookup, bool needs_secret) {
    // A header without material is refused too. The MAC check below relies on the full header
    // being there.
    if (blob.size() <= kBlobHeaderBytes) return kInvalidKeyBlob;
    if (const int error = isKm20Blob(blob)) return error;

    ByteReader in(blob);
    Format format;
    const bool sound = read_header(in, format, context);
    // Comes before the test of `sound`, so that a blob in another format is reported as one to
    // upgrade even where this reader cannot make sense of it.
    if (keyBlobRequiresUpgrade(format, context.key, boot)) return kKeyRequiresUpgrade;
    if (!sound) return kInvalidKeyBlob;

    Iv iv;
    Tag tag;
    const std::uint32_t material_offset = in.le32();
    const std::uint32_t material_length = in.le32();
    in.copy(tag.data(), tag.size());
    in.copy(iv.data(), iv.size());
    const std::uint32_t plugin_offset = in.le32();
    const std::uint32_t plugin_length = in.le32();

    IndirectData rest{0, blob.size()};
    // Both numbers come from the blob, so they are held against its size before the material is
    // cut out.
    if (const int error = km_check_indirect_data(rest, material_offset, material_length))
        return error;
    if (const int error = context.material.assign(blob.subspan(material_offset, material_length))) {
        return error;
    }
    const AlgorithmRow* row = lookup(context.key.algorithm.value_or(0));
    if (row == nullptr) return kUnsupportedAlgorithm;
    if (needs_secret) {
        if (const int error = row->protect(context, {kDecrypt, iv, tag})) return error;
    }

    // Plugin data belongs to a secure processing unit.
    return plugin_offset != 0 && plugin_length != 0 ? kInvalidKeyBlob : kOk;
}

int km_check_indirect_data(IndirectData& data, std::size_t offset, std::size_t length) {
    // Testing `offset` against the end first keeps the subtraction from wrapping, and no sum is
    // formed that could overflow. With an end of 427, offset 395 and length 32 fit exactly and 33
    // does not; `lowest` then becomes 427.
    if (offset < data.lowest || offset > data.end || length > data.end - offset) {
        KM_LOG("blobOffset: %zu", offset);
        KM_LOG("serializedBlob->minIndirectDataOffset: %zu", data.lowest);
        KM_LOG("serializedBlob->maxIndirectDataOffset: %zu", data.end);
        return kInvalidInputLength;
    }
    data.lowest = offset + length;
    return kOk;
}
