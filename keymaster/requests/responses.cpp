/*
 * Writes two CBOR responses: the characteristics of a key, and the nonce of a begun encryption.
 * Both go through write_map, which opens a map in the caller's buffer, lets a callback add the
 * pairs and records the length. The begin's response also registers the operation, and does so
 * last, because the handle table then owns the context.
 */
#include "keymaster/requests/responses.h"

#include "keymaster/blob/blob.h"
#include "keymaster/handles/handles.h"
#include "keymaster/services/services.h"
#include "platform/tcbor/tcbor.h"

using namespace km;

namespace {

constexpr std::size_t kLongestCharacteristics = 160;
constexpr std::size_t kLongestNonce = 16;
constexpr int kEncodingFailed = 11;

void add(TCBOREncodeContext& map, Label label, std::uint64_t value) {
    TCBOREncode_AddUInt64(&map, {.number = label}, value);
}

// Elements of a CBOR array carry no label, hence the empty one; an empty list still writes its
// label and an empty array.
void add(TCBOREncodeContext& map, Label label, std::span<const std::uint32_t> values) {
    TCBOREncode_OpenArray(&map, {.number = label});
    for (const std::uint32_t value : values) TCBOREncode_AddUInt64(&map, {}, value);
    TCBOREncode_Close(&map);
}

// `fill` adds the pairs.
tcbor::Error write_map(Output& output, std::size_t room, auto fill) {
    TCBOREncodeContext map;
    TCBOREncode_Init(&map, output.buffer.data(), room);
    TCBOREncode_OpenMap(&map);
    fill(map);
    TCBOREncode_Close(&map);
    return TCBOREncode_FinishGetSize(&map, &output.written);
}

// A caller that passes no output cannot learn the nonce, so the begin is refused rather than left
// with a nonce nobody was told.
int write_nonce(Output* output, Bytes nonce) {
    if (nonce.size() > kLongestNonce) return kBufferTooSmall;
    if (output == nullptr) return kInvalidArgument;
    const tcbor::Error error = write_map(*output, output->buffer.size(), [&](auto& map) {
        TCBOREncode_AddBytes(&map, {.number = kLabelNonce}, nonce.data(), nonce.size());
    });
    if (error == tcbor::kOk) return kOk;
    return error == tcbor::kBufferTooSmall ? kBufferTooSmall : kEncodingFailed;
}

}  // namespace

// The whole buffer is zeroed first, so what follows the map is 0. Absent values are written as 0,
// which keeps the map at nine pairs for every key.
int serializeGetCharacteristics(Output& output, const KeyContext& context) {
    if (const int error = check_response_room(output, kBlobHeaderBytes, __func__)) return error;
    std::ranges::fill(output.buffer, 0);
    const Characteristics& key = context.key;
    write_map(output, kLongestCharacteristics, [&](auto& map) {
        add(map, kLabelAlgorithm, key.algorithm.value_or(0));
        add(map, kLabelKeySize, key.key_bits.value_or(0));
        add(map, kLabelPurpose, key.purposes.items());
        add(map, kLabelDigest, key.digests.items());
        add(map, kLabelPadding, key.paddings.items());
        add(map, kLabelBlockMode, key.block_modes.items());
        add(map, kLabelCurve, key.curve.value_or(0));
        add(map, kLabelNonce, key.caller_nonce);
        add(map, kLabelPublicExponent, key.public_exponent.value_or(0));
    });
    return kOk;
}

int km_serialize_begin(Output* output, Ptr<KeyContext>& context, std::uint64_t* handle) {
    const BeginParameters& begin = context->begin;
    if (!begin.nonce.empty() && begin.purpose == kEncrypt) {
        if (const int error = write_nonce(output, begin.nonce.bytes())) return error;
    }
    // Steps that can fail come before the handle is made, so on an error the caller still owns the
    // context and can abort it. A handle of 0 means that the table did not take it.
    if (const int error = context->check_reserve()) return error;
    *handle = km_add_handle(context);
    if (*handle == 0) return kTooManyOperations;
    KM_LOG("operation_handle: %zu", static_cast<std::size_t>(*handle));
    return kOk;
}
