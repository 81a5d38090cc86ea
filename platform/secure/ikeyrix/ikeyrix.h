// The keymaster's service as both worlds know it: its numbers, and the calls of a client.
//
// Parameters are a CBOR map with the labels below; a label that may be repeated takes an array.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "platform/secure/objects/objects.h"

namespace km {

using Bytes = std::span<const std::uint8_t>;
using MutableBytes = std::span<std::uint8_t>;

inline constexpr std::uint32_t kServiceId = 121;

enum ServiceOperation : std::uint32_t {
    kGenerateKey = 0,
    kImportKey = 1,
    kExportKey = 2,
    kGetKeyCharacteristics = 3,
    kBegin = 4,
    kBeginCipher = 5,
};
enum OperationStep : std::uint32_t { kUpdate = 0, kFinish = 1, kFinishVerify = 2 };

enum Label : std::int64_t {
    kLabelApplicationId = 0,  // only in the caller's credentials
    kLabelAlgorithm = 51,
    kLabelKeySize = 52,  // bits
    kLabelPurpose = 53,
    kLabelDigest = 54,
    kLabelPadding = 55,
    kLabelBlockMode = 56,
    kLabelCurve = 57,
    kLabelNonce = 58,  // in a key's characteristics: whether the caller may choose it
    kLabelPublicExponent = 59,
    kLabelMacLength = 60,  // bits: of a key the least, at begin the one to use
    kLabelApplicationData = 61,
    kLabelCallerNonce = 62,
};

enum Algorithm : std::uint32_t { kRsa = 1, kEc = 3, kAes = 32, kHmac = 128 };
enum Purpose : std::uint32_t { kEncrypt = 0, kDecrypt = 1, kSign = 2, kVerify = 3 };
enum Digest : std::uint32_t { kNoDigest = 0, kMd5, kSha1, kSha224, kSha256, kSha384, kSha512 };
enum Padding : std::uint32_t {
    kNoPadding = 1,
    kOaep = 2,
    kPss = 3,
    kPkcs1Encryption = 4,
    kPkcs1Signature = 5,
    kPkcs7 = 64,
};
enum BlockMode : std::uint32_t { kEcb = 1, kCbc = 2, kCtr = 3, kGcm = 32 };
enum Curve : std::uint32_t { kP224 = 0, kP256 = 1, kP384 = 2, kP521 = 3 };
enum KeyFormat : std::uint32_t { kX509 = 0, kPkcs8 = 1, kRaw = 3 };

// Results, beside those that every object has.
inline constexpr int kOk = 0;
inline constexpr int kFailed = -1;
inline constexpr int kUnsupportedPurpose = -2;
inline constexpr int kIncompatiblePurpose = -3;
inline constexpr int kUnsupportedAlgorithm = -4;
inline constexpr int kIncompatibleAlgorithm = -5;
inline constexpr int kUnsupportedKeySize = -6;
inline constexpr int kUnsupportedBlockMode = -7;
inline constexpr int kIncompatibleBlockMode = -8;
inline constexpr int kUnsupportedMacLength = -9;
inline constexpr int kUnsupportedPadding = -10;
inline constexpr int kIncompatiblePadding = -11;
inline constexpr int kUnsupportedDigest = -12;
inline constexpr int kIncompatibleDigest = -13;
inline constexpr int kUnsupportedKeyFormat = -17;
inline constexpr int kIncompatibleKeyFormat = -18;
inline constexpr int kInvalidInputLength = -21;
inline constexpr int kKeyNotYetValid = -24;
inline constexpr int kKeyExpired = -25;
inline constexpr int kNotAuthenticated = -26;
inline constexpr int kInvalidHandle = -28;
inline constexpr int kBufferTooSmall = -29;
inline constexpr int kVerificationFailed = -30;
inline constexpr int kTooManyOperations = -31;
inline constexpr int kInvalidKeyBlob = -33;
inline constexpr int kInvalidArgument = -38;
inline constexpr int kInvalidTag = -40;
inline constexpr int kNoMemory = -41;
inline constexpr int kImportMismatch = -44;
inline constexpr int kPlatformFailure = -49;
inline constexpr int kInvalidNonce = -52;
inline constexpr int kRateLimitExceeded = -54;
inline constexpr int kCallerNonceProhibited = -55;
inline constexpr int kMaxUsesExceeded = -56;
inline constexpr int kInvalidMacLength = -57;
inline constexpr int kMissingMinMacLength = -58;
inline constexpr int kUnsupportedMinMacLength = -59;
inline constexpr int kUnsupportedCurve = -61;
inline constexpr int kKeyRequiresUpgrade = -62;
inline constexpr int kNoSecureProcessor = -10008;

inline trix_arg in(Bytes bytes) { return trix_in(bytes.data(), bytes.size()); }
inline trix_arg out(MutableBytes room) { return trix_out(room.data(), room.size()); }

// Invokes, and after a success cuts `*output` to what was written into the first output buffer.
inline int invoke(trix_object object, std::uint32_t op, trix_arg* args, trix_counts counts,
                  MutableBytes* output) {
    const int result = trix_invoke(object, op, args, counts);
    if (result != kOk) return result;
    const std::size_t written = args[trix::Positions(counts).buffers_out].b.size;
    if (written > output->size()) return kFailed;
    *output = output->first(written);
    return kOk;
}

}  // namespace km

// Each `km::MutableBytes*` names the room for a result, and after a success the result itself.

inline int IKeyrix_generateKey(trix_object service, km::Bytes parameters, km::MutableBytes* blob) {
    trix_arg args[] = {km::in(parameters), km::out(*blob)};
    return km::invoke(service, km::kGenerateKey, args, trix_counts_pack(1, 1, 0, 0), blob);
}

inline int IKeyrix_importKey(trix_object service, km::Bytes parameters, std::uint32_t format,
                             km::Bytes key, km::MutableBytes* blob) {
    trix_arg args[] = {km::in(parameters), trix_in(&format, sizeof format), km::in(key),
                       km::out(*blob)};
    return km::invoke(service, km::kImportKey, args, trix_counts_pack(3, 1, 0, 0), blob);
}

inline int IKeyrix_exportKey(trix_object service, km::Bytes blob, std::uint32_t format,
                             km::MutableBytes* public_key) {
    trix_arg args[] = {km::in(blob), trix_in(&format, sizeof format), km::out(*public_key)};
    return km::invoke(service, km::kExportKey, args, trix_counts_pack(2, 1, 0, 0), public_key);
}

// Needs 395 bytes of room.
inline int IKeyrix_getKeyCharacteristics(trix_object service, km::Bytes blob,
                                         km::MutableBytes* map) {
    trix_arg args[] = {km::in(blob), km::out(*map)};
    return km::invoke(service, km::kGetKeyCharacteristics, args, trix_counts_pack(1, 1, 0, 0), map);
}

// To sign or verify. An operation ends with its finish, its first failure or its release.
inline int IKeyrix_begin(trix_object service, std::uint32_t purpose, km::Bytes blob,
                         km::Bytes parameters, trix::Ref* operation) {
    trix_arg args[] = {trix_in(&purpose, sizeof purpose), km::in(blob), km::in(parameters), {}};
    const int result = trix_invoke(service, km::kBegin, args, trix_counts_pack(3, 0, 0, 1));
    if (result == km::kOk) *operation = trix::Ref(args[3].o);
    return result;
}

// To encrypt or decrypt. When encrypting takes a nonce, `response` is a map that tells it.
inline int IKeyrix_beginCipher(trix_object service, std::uint32_t purpose, km::Bytes blob,
                               km::Bytes parameters, km::MutableBytes* response,
                               trix::Ref* operation) {
    trix_arg args[] = {trix_in(&purpose, sizeof purpose),
                       km::in(blob),
                       km::in(parameters),
                       km::out(*response),
                       {}};
    const int result =
        km::invoke(service, km::kBeginCipher, args, trix_counts_pack(3, 1, 0, 1), response);
    if (result == km::kOk) *operation = trix::Ref(args[4].o);
    return result;
}

// For an operation of `IKeyrix_begin`.
inline int ICipherOperation_update(trix_object operation, km::Bytes input, km::Bytes parameters,
                                   std::uint32_t* consumed) {
    trix_arg args[] = {km::in(input), km::in(parameters), trix_out(consumed, sizeof *consumed)};
    return trix_invoke(operation, km::kUpdate, args, trix_counts_pack(2, 1, 0, 0));
}

// For an operation of `IKeyrix_beginCipher`.
inline int ICipherOperation_update(trix_object operation, km::Bytes input, km::Bytes parameters,
                                   km::MutableBytes* output, std::uint32_t* consumed) {
    trix_arg args[] = {km::in(input), km::in(parameters), km::out(*output),
                       trix_out(consumed, sizeof *consumed)};
    return km::invoke(operation, km::kUpdate, args, trix_counts_pack(2, 2, 0, 0), output);
}

inline int ICipherOperation_finish(trix_object operation, km::Bytes input, km::Bytes parameters,
                                   km::MutableBytes* output) {
    trix_arg args[] = {km::in(input), km::in(parameters), km::out(*output)};
    return km::invoke(operation, km::kFinish, args, trix_counts_pack(2, 1, 0, 0), output);
}

// A wrong signature is no failure: the result is 0, and so is `*verified`.
inline int ICipherOperation_finishVerify(trix_object operation, km::Bytes input,
                                         km::Bytes parameters, km::Bytes signature,
                                         std::uint32_t* verified) {
    trix_arg args[] = {km::in(input), km::in(parameters), km::in(signature),
                       trix_out(verified, sizeof *verified)};
    return trix_invoke(operation, km::kFinishVerify, args, trix_counts_pack(3, 1, 0, 0));
}
