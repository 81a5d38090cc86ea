// Crypto buffers: each call checks its ranges, and sends one tagged command.
#include <cstring>

#include "m2m/m2mb/secure_ms/storage.h"
#include "m2m/m2mb/secure_ms/tee.h"

using namespace secure_ms;

struct M2MB_SECURE_MS_BUFFER_T {
    bool holds(std::uint32_t offset, std::uint32_t length) const {
        return offset <= size && length <= size - offset;
    }

    std::uint8_t id;
    std::uint16_t size;
    Error error;
};

namespace {

using Buffer = M2MB_SECURE_MS_BUFFER_T;

constexpr Error kIllegal = M2MB_SECURE_MS_ILLEGAL_PARAMETER;
constexpr Error kOutOfRange = M2MB_SECURE_MS_NO_SPACE;

enum class Direction : std::uint32_t { kDecrypt = 0, kEncrypt = 1 };

int missing_buffer() { return result_of(kIllegal, last_error()); }

Bytes bytes_of(const void* data, std::uint32_t length) {
    return {static_cast<const std::uint8_t*>(data), length};
}

int put(const char* name, Tag tag, Buffer* buffer, std::uint32_t offset, const void* data,
        std::uint32_t length) {
    if (buffer == nullptr) return missing_buffer();
    if (data == nullptr) return result_of(kIllegal, buffer->error);
    if (!buffer->holds(offset, length)) return result_of(kOutOfRange, buffer->error);
    const Error error = tee_send(name, {{Tag::kDestination, buffer->id},
                                        {Tag::kDestinationOffset, offset},
                                        {tag, bytes_of(data, length)}});
    return result_of(error, buffer->error);
}

Error put_item(const Buffer& buffer, std::uint32_t offset, const Handle& item) {
    const m2mb::Lock lock(record_mutex());
    if (const Error error = check_data(item)) return error;
    const Record& record = item.item->record;
    if (!buffer.holds(offset, record.length())) return kOutOfRange;
    const TaggedItem content = record.has(kEnciphered) ? TaggedItem(Tag::kPutRecord, record.bytes())
                                                       : TaggedItem(Tag::kPut, record.data());
    return tee_send("m2mb_secure_ms_crypto_put_item", {key(Tag::kFirstKey, item.transport_key),
                                                       {Tag::kDestination, buffer.id},
                                                       {Tag::kDestinationOffset, offset},
                                                       content});
}

// 0: the key takes no vector.
std::uint32_t vector_size(const M2MB_CRYPTO_CTX_T* context) {
    const std::uint32_t algorithm = m2mb_crypto_get_algo(context);
    if (algorithm == M2MB_CRYPTO_ALGO_AES) return M2MB_CRYPTO_AES_BLOCK;
    return algorithm == M2MB_CRYPTO_ALGO_DES ? M2MB_CRYPTO_DES_BLOCK : 0;
}

int cipher(const char* name, Direction direction, const M2MB_CRYPTO_CTX_T* context, Buffer* source,
           std::uint32_t source_offset, std::uint32_t length, Buffer* destination,
           std::uint32_t destination_offset, const void* iv) {
    if (source == nullptr || destination == nullptr) return missing_buffer();
    const auto result = [&](Error error) {
        return result_of(error, source->error, destination->error);
    };
    if (!source->holds(source_offset, length) || !destination->holds(destination_offset, length)) {
        return result(kOutOfRange);
    }
    if (context == nullptr) return result(kIllegal);
    const Bytes vector = bytes_of(iv, iv != nullptr ? vector_size(context) : 0);
    if (iv != nullptr && vector.empty()) return result(kIllegal);
    return result(tee_send(name, {key(Tag::kFirstKey, context),
                                  {Tag::kSource, source->id},
                                  {Tag::kSourceOffset, source_offset},
                                  {Tag::kDestination, destination->id},
                                  {Tag::kDestinationOffset, destination_offset},
                                  TaggedItem(Tag::kVectorOrRecord, vector).only_if(iv != nullptr),
                                  {Tag::kLength, length},
                                  {Tag::kCipher, static_cast<std::uint32_t>(direction)}}));
}

Error write_item(const Buffer& buffer, std::uint32_t offset, std::uint32_t length, Handle& item) {
    if (!buffer.holds(offset, length)) return kOutOfRange;
    const m2mb::Lock lock(record_mutex());
    Record record;
    if (const Error error = begin_write(item, length, &record)) return error;
    const Error error = tee_send("m2mb_secure_ms_crypto_write",
                                 {key(Tag::kFirstKey, item.transport_key),
                                  {Tag::kSource, buffer.id},
                                  {Tag::kSourceOffset, offset},
                                  {Tag::kWriteRecord, record.bytes()}},
                                 record.bytes());
    return error != kNoError ? error : end_write(item, std::move(record));
}

template <typename T>
std::span<std::uint8_t> room_in(T& value) {
    return {reinterpret_cast<std::uint8_t*>(&value), sizeof value};
}

Error import_item(const Handle& item, M2MB_CRYPTO_CTX_T* context, std::uint32_t value) {
    if (context == nullptr) return kIllegal;
    const m2mb::Lock lock(record_mutex());
    if (const Error error = check_data(item)) return error;
    const Error error =
        tee_send("m2mb_secure_ms_crypto_import", {key(Tag::kFirstKey, item.transport_key),
                                                  key(Tag::kSecondKey, context),
                                                  {Tag::kVectorOrRecord, item.item->record.bytes()},
                                                  {Tag::kImport, value}});
    if (error != kNoError || context->algorithm != M2MB_CRYPTO_ALGO_RSA) return error;
    // This side measures an RSA key's buffers by its size.
    auto* rsa = static_cast<M2MB_CRYPTO_RSA_T*>(context);
    std::uint32_t exponent_length;
    const int result =
        m2mb_crypto_rsa_public_key_export(rsa, nullptr, &rsa->key_size, nullptr, &exponent_length);
    return result == m2mb::kDone ? kNoError : M2MB_SECURE_MS_CRYPTO_FAILURE;
}

}  // namespace

int m2mb_secure_ms_crypto_alloc(std::uint32_t size, Buffer** out) {
    if (out == nullptr) return missing_buffer();
    *out = nullptr;
    if (size == 0 || size > M2MB_SECURE_MS_LARGEST_BUFFER) {
        return result_of(M2MB_SECURE_MS_NO_SPACE, last_error());
    }
    auto buffer = m2mb::make<Buffer>();
    if (buffer == nullptr) return result_of(M2MB_SECURE_MS_NO_MEMORY, last_error());
    buffer->size = size;
    const Error error = tee_send(__func__, {{Tag::kAllocate, buffer->size}}, room_in(buffer->id));
    if (error == kNoError) *out = buffer.release();
    return result_of(error, last_error());
}

int m2mb_secure_ms_crypto_free(Buffer* buffer) {
    if (buffer == nullptr) return missing_buffer();
    const m2mb::Ptr<Buffer> owner(buffer);
    return result_of(tee_send(__func__, {{Tag::kFree, buffer->id}}), last_error());
}

int m2mb_secure_ms_crypto_put(Buffer* buffer, std::uint32_t offset, const void* data,
                              std::uint32_t length) {
    return put(__func__, Tag::kPut, buffer, offset, data, length);
}

int m2mb_secure_ms_crypto_put_ext(Buffer* buffer, std::uint32_t offset, const void* data,
                                  std::uint32_t length) {
    return put(__func__, Tag::kPutExtended, buffer, offset, data, length);
}

int m2mb_secure_ms_crypto_put_item(Buffer* buffer, std::uint32_t offset, Handle* item) {
    if (buffer == nullptr) return missing_buffer();
    if (item == nullptr) return result_of(M2MB_SECURE_MS_NULL_HANDLE, buffer->error);
    return result_of(put_item(*buffer, offset, *item), buffer->error);
}

int m2mb_secure_ms_crypto_md(std::uint32_t type, Buffer* source, std::uint32_t source_offset,
                             std::uint32_t length, Buffer* destination,
                             std::uint32_t destination_offset) {
    if (source == nullptr || destination == nullptr) return missing_buffer();
    if (!source->holds(source_offset, length) ||
        !destination->holds(destination_offset, m2mb_crypto_md_digest_length(type))) {
        return result_of(kOutOfRange, source->error, destination->error);
    }
    const Error error = tee_send(__func__, {{Tag::kSource, source->id},
                                            {Tag::kSourceOffset, source_offset},
                                            {Tag::kDestination, destination->id},
                                            {Tag::kDestinationOffset, destination_offset},
                                            {Tag::kLength, length},
                                            {Tag::kDigest, type}});
    return result_of(error, source->error, destination->error);
}

int m2mb_secure_ms_crypto_final(M2MB_CRYPTO_CTX_T* context, Buffer* destination,
                                std::uint32_t offset) {
    if (destination == nullptr) return missing_buffer();
    if (context == nullptr) return result_of(kIllegal, destination->error);
    if (!destination->holds(offset, m2mb_crypto_final_length(*context))) {
        return result_of(kOutOfRange, destination->error);
    }
    const Error error = tee_send(__func__, {key(Tag::kFirstKey, context),
                                            {Tag::kDestination, destination->id},
                                            {Tag::kDestinationOffset, offset},
                                            {Tag::kFinish, std::uint8_t{1}}});
    return result_of(error, destination->error);
}

int m2mb_secure_ms_crypto_encrypt(M2MB_CRYPTO_CTX_T* key, Buffer* source,
                                  std::uint32_t source_offset, std::uint32_t length,
                                  Buffer* destination, std::uint32_t destination_offset,
                                  const void* iv) {
    return cipher(__func__, Direction::kEncrypt, key, source, source_offset, length, destination,
                  destination_offset, iv);
}

int m2mb_secure_ms_crypto_decrypt(M2MB_CRYPTO_CTX_T* key, Buffer* source,
                                  std::uint32_t source_offset, std::uint32_t length,
                                  Buffer* destination, std::uint32_t destination_offset,
                                  const void* iv) {
    return cipher(__func__, Direction::kDecrypt, key, source, source_offset, length, destination,
                  destination_offset, iv);
}

int m2mb_secure_ms_crypto_xor(Buffer* source, std::uint32_t source_offset, std::uint32_t length,
                              Buffer* destination, std::uint32_t destination_offset) {
    if (source == nullptr || destination == nullptr) return missing_buffer();
    if (!source->holds(source_offset, length) || !destination->holds(destination_offset, length)) {
        return result_of(kOutOfRange, source->error, destination->error);
    }
    const Error error = tee_send(__func__, {{Tag::kSource, source->id},
                                            {Tag::kSourceOffset, source_offset},
                                            {Tag::kDestination, destination->id},
                                            {Tag::kDestinationOffset, destination_offset},
                                            {Tag::kXor, length}});
    return result_of(error, source->error, destination->error);
}

int m2mb_secure_ms_crypto_rotate(Buffer* buffer, std::uint32_t bits) {
    if (buffer == nullptr) return missing_buffer();
    const Error error = tee_send(__func__, {{Tag::kDestination, buffer->id}, {Tag::kRotate, bits}});
    return result_of(error, buffer->error);
}

int m2mb_secure_ms_crypto_write(Buffer* buffer, std::uint32_t offset, std::uint32_t length,
                                Handle* item) {
    if (buffer == nullptr) return missing_buffer();
    if (item == nullptr) return result_of(M2MB_SECURE_MS_NULL_HANDLE, buffer->error);
    return result_of(write_item(*buffer, offset, length, *item), buffer->error, item->error);
}

int m2mb_secure_ms_crypto_read(Buffer* buffer, std::uint32_t offset, std::uint32_t length,
                               void* data) {
    if (buffer == nullptr) return missing_buffer();
    if (data == nullptr) return result_of(kIllegal, buffer->error);
    if (!buffer->holds(offset, length)) return result_of(kOutOfRange, buffer->error);
    const Error error = tee_send(
        __func__,
        {TaggedItem(Tag::kSourceOffset, offset).only_if(offset != 0), {Tag::kRead, buffer->id}},
        {static_cast<std::uint8_t*>(data), length});
    return result_of(error, buffer->error);
}

int m2mb_secure_ms_crypto_find(Buffer* buffer, const char* text, std::uint32_t* position) {
    if (buffer == nullptr) return missing_buffer();
    if (text == nullptr || position == nullptr) return result_of(kIllegal, buffer->error);
    const std::uint32_t from = *position;
    const std::uint32_t size = std::strlen(text) + 1;
    if (!buffer->holds(from, 0) || size > UINT16_MAX) return result_of(kOutOfRange, buffer->error);
    const Error error = tee_send(__func__,
                                 {{Tag::kSource, buffer->id},
                                  {Tag::kSourceOffset, from},
                                  {Tag::kFind, bytes_of(text, size)}},
                                 room_in(*position), M2MB_SECURE_MS_NOT_FOUND);
    return result_of(error, buffer->error);
}

int m2mb_secure_ms_crypto_import(Handle* item, M2MB_CRYPTO_CTX_T* key, std::uint32_t value) {
    if (item == nullptr) return result_of(M2MB_SECURE_MS_NULL_HANDLE, last_error());
    return result_of(import_item(*item, key, value), item->error);
}

M2MB_SECURE_MS_ERROR_E m2mb_secure_ms_crypto_errno(Buffer* buffer) {
    return buffer != nullptr ? buffer->error : m2mb_secure_ms_errno(nullptr);
}

std::uint32_t m2mb_secure_ms_crypto_size(const Buffer& buffer) { return buffer.size; }
