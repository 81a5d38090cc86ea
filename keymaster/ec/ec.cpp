/*
 * Generates, imports, exports and uses EC keys, with the arithmetic left to the vault library. A
 * key lives in the context's material as a small header and three numbers of equal width, which
 * lay_out prepares and Material finds again. An operation runs through begin, update and finish:
 * begin starts a hash or, without a digest, leaves none, and update goes by that to hash the input
 * or to hold it. Finish then signs or verifies the resulting message. Import runs the same signing
 * and verifying code once to prove that both halves of a key belong together.
 */
#include "keymaster/ec/ec.h"

#include "keymaster/blob/blob.h"
#include "keymaster/der/der.h"
#include "keymaster/ec/curves.h"
#include "keymaster/services/services.h"
#include "platform/bytes/bytes.h"

namespace km {
namespace {

// Seven 32-bit words: the size in bits, then an offset and a length for each of three numbers.
constexpr std::size_t kHeaderBytes = 28;
constexpr std::size_t kShortestSignature = 16;

// Rounded up, so that 521 bits take 66 bytes and not 65.
constexpr std::size_t bytes_for(std::uint32_t bits) { return (bits + 7) / 8; }

// ---- Keys

// The size in bits, an offset and a length for each of the three numbers, then those, big-endian.
struct Material {
    explicit Material(const KeyContext& context) {
        ByteReader header(context.material.bytes());
        bits = header.le32();
        for (MutableBytes* number : {&scalar, &x, &y}) {
            // Read in a statement of its own, because C++ does not fix the order in which two
            // arguments are evaluated, and the offset precedes the length in the header.
            const std::uint32_t offset = header.le32();
            *number = context.material_at(offset, header.le32());
        }
    }

    std::uint32_t bits;
    // These point into the context's material: writing through them changes the key, and
    // allocating the material anew leaves them dangling.
    MutableBytes scalar, x, y;
};

// Allocates the material and writes its header.
int lay_out(KeyContext& context, std::uint32_t bits) {
    // For P-256 the width is 32 and the whole 28 + 96 = 124 bytes, with the numbers at 28, 60 and
    // 92. Only the header is filled in; the numbers are the caller's task.
    const std::size_t width = bytes_for(bits);
    if (const int error = context.material.allocate(kHeaderBytes + 3 * width)) return error;
    ByteWriter header(context.material.bytes());
    header.le32(bits);
    for (std::size_t i = 0; i < 3; ++i) {
        header.le32(kHeaderBytes + i * width);
        header.le32(width);
    }
    return kOk;
}

// The field is a pointer to a member of CurveRow, so one search serves both the curve's number and
// its size. Null means that no row has the value.
const CurveRow* find_curve(std::uint32_t value, auto field) {
    const CurveRow* row = std::ranges::find(kCurves, value, field);
    return row != std::end(kCurves) ? row : nullptr;
}

// Chooses the curve by its number or its size, and sets the other of the two.
int km_is_key_size_valid(Characteristics& key, const CurveRow*& row) {
    if (!key.curve && !key.key_bits) return kUnsupportedKeySize;
    // A given curve takes precedence, and the size is then only compared with it.
    row = key.curve ? find_curve(*key.curve, &CurveRow::id)
                    : find_curve(*key.key_bits, &CurveRow::bits);
    if (row == nullptr) {
        KM_LOG("%s: Unsupported key size", __func__);
        return kUnsupportedKeySize;
    }
    // Fails only when both were given and disagree, such as P-256 with 384 bits. If the size alone
    // was given, the row was found by it and must match.
    if (key.key_bits.value_or(row->bits) != row->bits) return kInvalidArgument;
    // Later steps count on both: export needs the curve, and update takes its limit from the size.
    key.curve = row->id;
    key.key_bits = row->bits;
    return kOk;
}

// The vault functions return 0 for success; these two wrappers turn that into true, so that calls
// can be chained with &&.
bool read(vault_ecc_bigval& value, Bytes from) {
    return vault_SW_GENERIC_ECC_binary_to_bigval(&value, from.data(), from.size()) == 0;
}
bool write(MutableBytes to, const vault_ecc_bigval& value) {
    return vault_SW_GENERIC_ECC_bigval_to_binary(to.data(), to.size(), &value) == 0;
}

int km_ecc_serialize_key(KeyContext& context, std::uint32_t bits, const vault_ecc_bigval& scalar,
                         const vault_ecc_point& point) {
    if (const int error = lay_out(context, bits)) return error;
    // Can only be made after lay_out, since it reads the header written there.
    const Material to(context);
    if (write(to.scalar, scalar) && write(to.x, point.x) && write(to.y, point.y)) return kOk;
    KM_LOG("%s: vault_SW_GENERIC_ECC_bigval_to_binary failed keysize:%u", __func__, bits);
    return kPlatformFailure;
}

int ecc_generate(KeyContext& context) {
    const CurveRow* row = nullptr;
    if (const int error = km_is_key_size_valid(context.key, row)) {
        KM_LOG("%s: km_is_key_size_valid failed: %u", __func__, error);
        return error;
    }
    Erased<vault_ecc_curve> curve;
    if (vault_SW_GENERIC_ECC_init(&curve, &row->domain) != 0) {
        KM_LOG("%s: vault_SW_GENERIC_ECC_init failed keySize: %u", __func__, row->bits);
        return kPlatformFailure;
    }
    Erased<vault_ecc_bigval> scalar;
    Erased<vault_ecc_point> point;
    if (vault_SW_GENERIC_ECC_keypair_generate(&curve, &scalar, &point) != 0) {
        KM_LOG("%s: vault_SW_GENERIC_ECC_keypair_generate failed keysize: %u", __func__, row->bits);
        return kPlatformFailure;
    }
    const int result = km_ecc_serialize_key(context, row->bits, scalar, point);
    if (result != kOk) KM_LOG("%s: km_ecc_serialize_key failed keysize: %u", __func__, row->bits);
    return result;
}

// Declared ahead for ecc_import. The definition follows km_ecdsa_sign and km_ecdsa_verify, which
// it calls.
bool are_a_pair(const CurveRow& row, const Material& key);

int ecc_import(KeyContext& context, std::uint32_t format, Bytes data) {
    if (format != kPkcs8) return kIncompatibleKeyFormat;
    AsymmetricKey parsed;
    // The parser's own error is dropped: a key on an unknown curve yields kImportMismatch here, as
    // a malformed one does.
    if (pkcs8_parse(data, &parsed) != kOk) return KM_FAILURE(kImportMismatch);
    if (parsed.algorithm != kEc) return KM_FAILURE(kImportMismatch);

    Characteristics& key = context.key;
    // If the caller named a curve but no size, the size of the parsed key goes in, so that a P-256
    // key sent for P-384 fails in km_is_key_size_valid.
    if (!key.key_bits) key.key_bits = parsed.curve_bits;
    // The parser has limited each number to this many bytes. Equal widths therefore mean that the
    // numbers fit the fields they are copied into below.
    if (bytes_for(*key.key_bits) != bytes_for(parsed.curve_bits))
        return KM_FAILURE(kImportMismatch);
    const CurveRow* row = nullptr;
    if (km_is_key_size_valid(key, row) != kOk) return KM_FAILURE(kImportMismatch);

    if (const int error = lay_out(context, row->bits)) return error;
    const Material to(context);
    // Big-endian numbers without their leading zeros must be aligned to the right: a scalar of 31
    // bytes on P-256 fills bytes 1 to 31. Byte 0 is not written here, so the allocation has to
    // come zeroed.
    std::ranges::copy_backward(parsed.scalar, to.scalar.end());
    std::ranges::copy_backward(parsed.x, to.x.end());
    std::ranges::copy_backward(parsed.y, to.y.end());
    return are_a_pair(*row, to) ? kOk : KM_FAILURE(kImportMismatch);
}

int ecc_export(KeyContext& context, std::uint32_t format, Output& output) {
    if (format != kX509) {
        KM_LOG("Unsupported key export format (%u) in %s", format, __func__);
        KM_LOG("Supported formats: KM_KEY_FORMAT_X509 (%u)", kX509);
        return kUnsupportedKeyFormat;
    }
    if (!context.key.curve) return kUnsupportedCurve;
    const Material material(context);
    // The scalar is left empty, so the private number does not reach the encoder.
    AsymmetricKey key{};
    key.algorithm = kEc;
    key.curve = *context.key.curve;
    key.x = material.x;
    key.y = material.y;
    Buffer der;
    if (const int error = X509SubKeyInfo_write_noCert(key, der)) return error;
    return output.append(der.bytes());
}

int ecc_encrypt_decrypt_secret(KeyContext& context, const Protection& protection) {
    // Only the scalar is handed to the cipher; x and y stay readable in the blob. The same call
    // serves both directions, as the protection tells.
    const MutableBytes scalar = Material(context).scalar;
    return scalar.empty() ? kInvalidKeyBlob : encryptDecryptKeyBlob(protection, scalar, context);
}

// ---- Operations

int prepare(const KeyContext& context, bool* is_public) {
    *is_public = context.begin.purpose == kVerify;
    // Here it matters only that a purpose was given. Whether it suits EC is settled in ecc_begin,
    // which refuses encryption with kUnsupportedPurpose.
    return context.begin.purpose ? kOk : kIncompatiblePurpose;
}

int ecc_begin(KeyContext& context) {
    const BeginParameters& begin = context.begin;
    if (!is_signature_purpose(begin.purpose)) return kUnsupportedPurpose;
    if (!begin.digest || *begin.digest > kSha512) return kUnsupportedDigest;
    // Only signing needs the key's permission. Verifying uses nothing but the public half, so a
    // key without purposes or digests can still do it.
    if (begin.purpose == kSign) {
        if (!context.key.purposes.holds(kSign)) return kIncompatiblePurpose;
        if (!context.key.digests.holds(*begin.digest)) {
            KM_LOG("operation->algCtx.digest: %u", *begin.digest);
            return kIncompatibleDigest;
        }
    }
    // Without a digest no hash is started, and ecc_update takes the absence of context.hash as the
    // sign to hold the input instead.
    if (begin.digest == kNoDigest || km_hash_init(context.hash, *begin.digest) == kOk) return kOk;
    KM_LOG("km_hash_init failed in %s for digest:%u", __func__, *begin.digest);
    return kPlatformFailure;
}

int ecc_update(KeyContext& context, Bytes input, Output*) {
    if (!is_signature_purpose(context.begin.purpose)) return kUnsupportedPurpose;
    if (context.hash) {
        const int error = km_hash_update(context.hash, input);
        if (error == kOk) return kOk;
        KM_LOG("km_hash_update failed in %s for len:%u ret:%d", __func__, input.size(), error);
        return kPlatformFailure;
    }
    // Written as a subtraction, because the sum could itself wrap. With 0xFFFFFFF0 bytes held
    // there is room for 15 more, and 16 are refused.
    if (input.size() > UINT32_MAX - context.held_length) {
        KM_LOG("Integer Overflow([%s::%d]: a=%u, b=%u", __func__, __LINE__, context.held_length,
               input.size());
        return kBufferTooSmall;
    }
    // The limit is the key's length in bytes, 32 for P-256. Longer input is no error: signing 100
    // bytes gives a signature that the first 32 alone verify.
    return context.hold(input, context.key.key_bits.value_or(0) / 8);
}

int km_ecdsa_sign(const vault_ecc_curve& curve, const Material& key, Bytes message,
                  Output* output) {
    const std::size_t width = bytes_for(key.bits);
    // A missing output counts as one without room and ends in kBufferTooSmall, before the key is
    // touched.
    const MutableBytes room = output != nullptr ? output->room() : MutableBytes();
    if (room.size() < 2 * width) {
        KM_LOG("Invalid output length for ECC sign in %s", __func__);
        KM_LOG("output_length: %d", room.size());
        KM_LOG("Required out length: %d", 2 * width);
        return kBufferTooSmall;
    }
    Erased<vault_ecc_bigval> scalar;
    vault_ecdsa_signature signature;
    // Names the first call that failed. The chain stops there, so one log line and one error code
    // serve all the steps.
    const char* failed = nullptr;
    if (!read(scalar, key.scalar)) {
        failed = "vault_SW_GENERIC_ECC_binary_to_bigval";
    } else if (vault_SW_GENERIC_ECDSA_sign(&curve, &scalar, message.data(), message.size(),
                                           &signature)) {
        failed = "vault_SW_GENERIC_ECDSA_sign";
    } else if (!write(room.first(width), signature.r) ||
               !write(room.subspan(width, width), signature.s)) {
        failed = "vault_SW_GENERIC_ECC_bigval_to_binary";
    }
    if (failed != nullptr) {
        KM_LOG("%s failed in %s", failed, __func__);
        return kInvalidInputLength;
    }
    // Counted only after both halves are in place, so an r written before s failed is not reported
    // as output. P-256 adds 64.
    output->written += 2 * width;
    return kOk;
}

int km_ecdsa_verify(const vault_ecc_curve& curve, const Material& key, Bytes message, Bytes given) {
    const std::size_t width = bytes_for(key.bits);
    // On the four curves twice the width decides, as even P-224 needs 56 bytes. Shorter input is
    // turned away before first and subspan could reach past its end.
    if (given.size() < std::max(kShortestSignature, 2 * width)) {
        KM_LOG("Invalid signature length for ECDSA verify in %s", __func__);
        KM_LOG("signature: %u r: %u at 0 s: %u at %u", given.size(), width, width, width);
        return kVerificationFailed;
    }
    vault_ecdsa_signature signature;
    vault_ecc_point point;
    if (!read(signature.r, given.first(width)) || !read(signature.s, given.subspan(width, width)) ||
        !read(point.x, key.x) || !read(point.y, key.y)) {
        return KM_FAILURE(kVerificationFailed);
    }
    const int error =
        vault_SW_GENERIC_ECDSA_verify(&curve, &point, message.data(), message.size(), &signature);
    if (error == 0) return kOk;
    KM_LOG("km_ecdsa_verify failed in %s with ret: %d", "ecc_finish", error);
    return kVerificationFailed;
}

// Whoever deletes the original of a damaged key has lost it.
bool are_a_pair(const CurveRow& row, const Material& key) {
    constexpr std::array<std::uint8_t, 32> kMessage = {1};
    // Sized for the widest curve, 2 * 66 = 132 bytes; narrower ones use only the front, as
    // signature.written tells.
    std::array<std::uint8_t, 2 * bytes_for(521)> room;
    Output signature{.buffer = room};
    Erased<vault_ecc_curve> curve;
    // The order matters: the curve must be set up before use, and the signature made before it is
    // checked. Signing uses the scalar and verifying uses x and y, so a scalar that does not
    // belong to the point fails at the last step.
    return vault_SW_GENERIC_ECC_init(&curve, &row.domain) == 0 &&
           km_ecdsa_sign(curve, key, kMessage, &signature) == kOk &&
           km_ecdsa_verify(curve, key, kMessage, Bytes(room).first(signature.written)) == kOk;
}

int ecc_finish(KeyContext& context, Bytes input, Bytes signature, Output* output) {
    if (const int error = input.empty() ? kOk : ecc_update(context, input, nullptr)) {
        KM_LOG("ecc_update failed during rsa_finish with ret: %d", error);
        return error;
    }
    // The message is a mere view, so the digest is declared beside it, to last until the signature
    // is made or checked.
    Secret<kLongestDigest> digest;
    Bytes message;
    if (const int error = context.final_message(digest, &message)) {
        KM_LOG("km_hash_finish failed in %s", __func__);
        return error;
    }

    const Material key(context);
    // The curve comes from the size in the material's header, the same size that gives the numbers
    // their width.
    const CurveRow* row = find_curve(key.bits, &CurveRow::bits);
    if (row == nullptr) {
        KM_LOG("Unsupported key size in %s", __func__);
        KM_LOG("key_size: %u", key.bits);
        return kUnsupportedKeySize;
    }
    Erased<vault_ecc_curve> curve;
    if (const int error = vault_SW_GENERIC_ECC_init(&curve, &row->domain)) {
        KM_LOG("vault_SW_GENERIC_ECC_init failed in %s with ret: %d", __func__, error);
        return kPlatformFailure;
    }
    // Begin admits only signature purposes, so whatever is not kSign is a verification.
    return context.begin.purpose == kSign ? km_ecdsa_sign(curve, key, message, output)
                                          : km_ecdsa_verify(curve, key, message, signature);
}

}  // namespace

// The functions above have internal linkage and are reached from outside through this row alone.
// Constant initialisation makes it ready before any constructor runs.
constinit const AlgorithmRow kEcRow = {
    .id = kEc,
    .generate = ecc_generate,
    .begin = ecc_begin,
    .update = ecc_update,
    .finish = ecc_finish,
    .abort = release_engines,
    .import_key = ecc_import,
    .export_key = ecc_export,
    .prepare = prepare,
    .protect = ecc_encrypt_decrypt_secret,
};

}  // namespace km
