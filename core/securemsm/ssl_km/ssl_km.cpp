/*
 * Makes AES-256-GCM keys in the keymaster and encrypts or decrypts with them, while the firmware
 * holds a key just as a blob. The service is opened on first use and kept in one global. A request
 * first writes its parameters as a map into a local buffer, then goes to the service; a cipher
 * request runs as begin, updates in chunks and finish, each with the same parameters. Results are
 * handed over in heap buffers that the caller must free, and only after success.
 */
#include "core/securemsm/ssl_km/ssl_km.h"

#include <algorithm>
#include <array>
#include <initializer_list>

#include "core/kernel/static_mutex.h"
#include "core/memory/heap.h"
#include "core/securemsm/trix/trix.h"
#include "core/services/msg/msg.h"
#include "platform/secure/ikeyrix/ikeyrix.h"
#include "platform/tcbor/tcbor.h"

namespace {

using namespace km;

constexpr std::uint32_t kKeyBits = 256;
constexpr std::uint32_t kTagBits = 8 * ssl_km::kTagBytes;
constexpr std::size_t kBlobRoom = 2047;
constexpr std::size_t kChunkBytes = 512;
constexpr std::size_t kSpareBytes = 16;  // of a result, for the tag

// Both may be used before any start-up row has run.
StaticMutex g_opening;
// Null until an opening succeeds, then kept for good. It is set under g_opening.
trix_object g_service;

// One request's parameter list.
class Parameters {
  public:
    // Opens the map that finish() closes, so entries can be added only in between. The encoder
    // writes into `buffer_`, so the object has to stay where it was made.
    Parameters() {
        TCBOREncode_Init(&map_, buffer_.data(), buffer_.size());
        TCBOREncode_OpenMap(&map_);
    }

    void number(Label label, std::uint32_t value) {
        TCBOREncode_AddUInt64(&map_, {.number = label}, value);
    }
    void flag(Label label) { TCBOREncode_AddBool(&map_, {.number = label}, true); }
    void bytes(Label label, Bytes value) {
        TCBOREncode_AddBytes(&map_, {.number = label}, value.data(), value.size());
    }
    void array(Label label, std::initializer_list<std::uint32_t> values) {
        TCBOREncode_OpenArray(&map_, {.number = label});
        // The empty label is right here: elements of an array have none, unlike entries of the
        // map.
        for (const std::uint32_t value : values) TCBOREncode_AddUInt64(&map_, {}, value);
        TCBOREncode_Close(&map_);
    }

    // Empty after a failure.
    Bytes finish() {
        // Ends the list, so it is called once and last. The bytes returned lie in `buffer_` and
        // are good only as long as this object.
        TCBOREncode_Close(&map_);
        Bytes encoded;
        if (const int error = TCBOREncode_Finish(&map_, &encoded)) {
            MSG(kMsgError, "SSL_KM_TA:TCBOREncode_Finish failed with %d", error);
        }
        return encoded;
    }

  private:
    std::array<std::uint8_t, 128> buffer_;
    TCBOREncodeContext map_;
};

Bytes key_parameters(Parameters& list) {
    list.number(kLabelAlgorithm, kAes);
    list.array(kLabelPurpose, {kEncrypt, kDecrypt});
    list.number(kLabelKeySize, kKeyBits);
    list.array(kLabelPadding, {kNoPadding});
    list.array(kLabelBlockMode, {kGcm});
    list.number(kLabelMacLength, kTagBits);
    // Needed because ssl_km_ta_encrypt_decrypt passes in a nonce of its caller instead of letting
    // the keymaster choose one.
    list.flag(kLabelCallerNonce);
    return list.finish();
}

Bytes cipher_parameters(Parameters& list, const std::uint8_t* nonce) {
    list.number(kLabelBlockMode, kGcm);
    list.number(kLabelMacLength, kTagBits);
    list.number(kLabelPadding, kNoPadding);
    // Reads kNonceBytes from a bare pointer, so the caller must provide that many.
    list.bytes(kLabelNonce, {nonce, ssl_km::kNonceBytes});
    return list.finish();
}

bool has_service() {
    // A failed opening is not remembered: the next request tries again.
    if (!trix_is_null(g_service) || ssl_KM_TA_crypto_services_initialize() == kOk) return true;
    MSG(kMsgError, "SSL_KM_TA: ssl_KM_TA_crypto_services_initialize failed");
    return false;
}

template <typename T>
std::span<T> chunk_at(std::span<T> all, std::size_t offset) {
    // `offset` may equal the size, which gives an empty span, but must not exceed it. In a room of
    // 4112 bytes, offset 4096 gives the last 16.
    return all.subspan(offset, std::min(kChunkBytes, all.size() - offset));
}

// `*result` names the room, and after a success what was produced.
bool run_cipher(std::uint32_t purpose, Bytes blob, Bytes parameters, Bytes input,
                MutableBytes* result) {
    trix::Ref operation;
    MutableBytes piece = chunk_at(*result, 0);
    if (const int error =
            IKeyrix_beginCipher(g_service, purpose, blob, parameters, &piece, &operation)) {
        MSG(kMsgError, "SSL_KM_TA:IKeyrix_beginCipher for encryption/decryption failed with %d",
            error);
        return false;
    }
    // What the begin wrote is not kept: the updates fill the room from offset 0 again.
    std::ranges::fill(*result, 0);

    std::size_t produced = 0;
    // Input and output advance separately, since an update may produce more or less than it
    // consumed. `piece` has been cut to the bytes produced by the time it is added. Empty input
    // goes straight to the finish.
    for (std::size_t done = 0; done < input.size(); produced += piece.size()) {
        const Bytes chunk = chunk_at(input, done);
        piece = chunk_at(*result, produced);
        std::uint32_t consumed = 0;
        int error = ICipherOperation_update(operation.get(), chunk, parameters, &piece, &consumed);
        // Taking nothing would keep the loop going for ever, and taking more than was offered
        // would move `done` past the end of the input.
        if (error == kOk && (consumed == 0 || consumed > chunk.size())) error = kFailed;
        if (error != kOk) {
            MSG(kMsgError,
                "SSL_KM_TA:ICipherOperation_update for encryption/decryption failed with %d",
                error);
            return false;
        }
        done += consumed;
    }

    // Room for what the finish still gives. After 4096 bytes of output in a room of 4112, that is
    // the 16 spare bytes for the tag.
    piece = chunk_at(*result, produced);
    if (const int error = ICipherOperation_finish(operation.get(), {}, parameters, &piece)) {
        MSG(kMsgError, "SSL_KM_TA:ICipherOperation_finish for encryption/decryption failed with %d",
            error);
        return false;
    }
    *result = result->first(produced + piece.size());
    MSG(kMsgHigh,
        "SSL_KM_TA: Encryption/decryption successful in_buf_consumed_total_len:%d "
        "temp_out_buf_len:%d  ",
        input.size(), result->size());
    return true;
}

}  // namespace

int ssl_KM_TA_crypto_services_initialize() {
    const Lock lock(g_opening);
    // Looked at again under the lock, because another thread may have opened the service since
    // has_service looked.
    if (!trix_is_null(g_service)) return kOk;

    trix_load_keymaster();
    trix_object opened{};
    if (const int error = dxi_TRIXInvoke_GetOpener(&opened)) {
        MSG(kMsgError, "SSL_KM_TA:FAILED to dxi_TRIXInvoke_GetOpener with %d", error);
        return error;
    }
    const trix::Ref opener(opened);
    ta_sync_lock();
    // The opener now has its own reference, so `opened` can be reused to receive the service.
    const int error = IOpener_open(opener.get(), kServiceId, &opened);
    // Unlocked before the error is looked at, so a failed opening does not leave it locked.
    ta_sync_unlock();
    if (error != kOk) {
        MSG(kMsgError, "SSL_KM_TA: FAILED to IOpener_open with %d", error);
        return error;
    }
    // Set last, so a failure on the way leaves the service null and the opening can be repeated.
    g_service = opened;
    MSG(kMsgHigh, "SSL_KM_TA: Initialize successful and got the kmobj");
    return kOk;
}

// Gives a new key as a blob that the caller owns and frees with heap::free. Both outputs are
// written after success only. The allocation keeps its 2047 bytes, while `*blob_length` tells how
// many are used.
int ssl_km_ta_generate_key(std::uint8_t** blob, std::uint32_t* blob_length) {
    if (!has_service()) return kFailed;
    if (blob == nullptr || blob_length == nullptr) {
        MSG(kMsgError, "SSL_TZ: Invalid Key blob parameters");
        return kFailed;
    }
    Parameters list;
    const Bytes parameters = key_parameters(list);
    if (parameters.empty()) return kFailed;

    heap::Ptr<std::uint8_t> buffer(static_cast<std::uint8_t*>(heap::calloc(1, kBlobRoom)));
    if (!buffer) {
        MSG(kMsgError, "SSL_TZ: Key blob allocation failure");
        return kFailed;
    }
    MutableBytes made(buffer.get(), kBlobRoom);
    if (const int error = IKeyrix_generateKey(g_service, parameters, &made)) {
        MSG(kMsgError, "SSL_KM_TA:IKeyrix_generateKey failed with %d", error);
        return kFailed;
    }
    MSG(kMsgHigh, "SSL_KM_TA: Generating KM key blob successful. key_material_len:%d ",
        made.size());
    *blob = buffer.release();
    *blob_length = made.size();
    return kOk;
}

// True only when the keymaster itself says the blob is invalid. A service that cannot be opened,
// or another error, gives false, so a passing failure is not taken for a bad key. The
// characteristics are fetched for the result code and dropped.
bool ssl_km_ta_refuses_key(const std::uint8_t* blob, std::uint32_t blob_length) {
    if (!has_service()) return false;
    std::array<std::uint8_t, 512> buffer;
    MutableBytes characteristics(buffer);
    const int result =
        IKeyrix_getKeyCharacteristics(g_service, {blob, blob_length}, &characteristics);
    if (result != kOk) MSG(kMsgError, "SSL_KM_TA: The key is not taken: %d", result);
    return result == kInvalidKeyBlob;
}

// Encrypts or decrypts `length` bytes into a new heap buffer that the caller frees. `*result` and
// `*result_length` stay untouched after a failure.
int ssl_km_ta_encrypt_decrypt(const std::uint8_t* blob, std::uint32_t blob_length,
                              const std::uint8_t* nonce, const std::uint8_t* input,
                              std::uint32_t length, std::uint8_t** result,
                              std::uint32_t* result_length, std::uint32_t operation) {
    if (!has_service()) return kFailed;
    if (blob == nullptr || nonce == nullptr || input == nullptr || result == nullptr ||
        result_length == nullptr) {
        MSG(kMsgError, "SSL_KM_TA: Invalid ptr for encryption ");
        return kFailed;
    }
    MSG(kMsgHigh,
        "SSL_KM_TA: KM Encryption/decryption key_buf_size: %d in_buf_size:%d in_buf_size:%d",
        blob_length, length, length);
    if (operation != ssl_km::kEncrypt && operation != ssl_km::kDecrypt) {
        MSG(kMsgError, "SSL_KM_TA: Invalid operation_type");
        return kFailed;
    }
    Parameters list;
    const Bytes parameters = cipher_parameters(list, nonce);
    if (parameters.empty()) return kFailed;

    // The sum can wrap where std::size_t has 32 bits: 0xFFFFFFF8 + 16 gives 8. Then `room` is not
    // above `length`, and the request ends as an allocation failure instead of running with a tiny
    // buffer.
    const std::size_t room = length + kSpareBytes;
    heap::Ptr<std::uint8_t> buffer(room > length ? static_cast<std::uint8_t*>(heap::malloc(room))
                                                 : nullptr);
    if (!buffer) {
        MSG(kMsgError, "SSL_KM_TA: Temp buffer allocation failure");
        return kFailed;
    }
    MutableBytes produced(buffer.get(), room);
    // `produced` is cut to the result only after success, so on failure it still names the whole
    // room and all of it is cleared.
    if (!run_cipher(operation, {blob, blob_length}, parameters, {input, length}, &produced)) {
        std::ranges::fill(produced, 0);  // it may hold a deciphered text
        return kFailed;
    }
    *result = buffer.release();
    *result_length = produced.size();
    return kOk;
}
