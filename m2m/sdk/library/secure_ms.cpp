// Items and buffers are only numbers here: nothing stands at their addresses.
#include "m2m/m2mb/secure_ms/secure_ms.h"

#include "m2m/m2mb/secure_ms/family/records.h"
#include "m2m/sdk/library/listening.h"

using module::about;

namespace {

std::uint32_t word(const void* handle) { return about(handle).handle; }

template <typename Request>
int ask(M2MB_SECURE_MS_SUBFUNCTION subfunction, const Request& request) {
    return module::ask(M2MB_FAMILY_SECURE_MS, subfunction, request, m2mb::kFailed).byte;
}

template <typename Request>
int ask(M2MB_SECURE_MS_CRYPTO_SUBFUNCTION subfunction, const Request& request) {
    return module::ask(M2MB_FAMILY_SECURE_MS_CRYPTO, subfunction, request, m2mb::kFailed).byte;
}

M2MB_SECURE_MS_ERROR_E error_of(M2MB_FAMILY family, std::uint32_t subfunction, const void* handle) {
    return M2MB_SECURE_MS_ERROR_E(
        module::ask(family, subfunction, about(handle), M2MB_SECURE_MS_NOT_INITIALISED).word);
}

}  // namespace

int m2mb_secure_ms_init() { return ask(M2MB_SECURE_MS_DO_INIT, about(nullptr)); }
int m2mb_secure_ms_open(M2MB_SECURE_MS_T** out, std::int32_t file, std::uint16_t item,
                        std::uint16_t flags) {
    if (out == nullptr) return m2mb::kFailed;
    auto* handle = reinterpret_cast<M2MB_SECURE_MS_T*>(module::new_handle());
    const int result =
        ask(M2MB_SECURE_MS_DO_OPEN, M2MB_SECURE_MS_OPEN_T{about(handle), file, item, flags});
    *out = result == m2mb::kDone ? handle : nullptr;
    return result;
}
int m2mb_secure_ms_read(M2MB_SECURE_MS_T* handle, void* buffer, std::uint32_t capacity,
                        std::uint32_t* length) {
    return ask(M2MB_SECURE_MS_DO_READ,
               M2MB_SECURE_MS_READ_T{about(handle), buffer, capacity, length});
}
int m2mb_secure_ms_write(M2MB_SECURE_MS_T* handle, const void* data, std::uint32_t length) {
    return ask(M2MB_SECURE_MS_DO_WRITE, M2MB_SECURE_MS_DATA_T{about(handle), data, length});
}
int m2mb_secure_ms_compare(M2MB_SECURE_MS_T* handle, const void* data, std::uint32_t length) {
    return ask(M2MB_SECURE_MS_DO_COMPARE, M2MB_SECURE_MS_DATA_T{about(handle), data, length});
}
int m2mb_secure_ms_delete(M2MB_SECURE_MS_T* handle) {
    return ask(M2MB_SECURE_MS_DO_DELETE, about(handle));
}
int m2mb_secure_ms_close(M2MB_SECURE_MS_T* handle) {
    return ask(M2MB_SECURE_MS_DO_CLOSE, about(handle));
}
M2MB_SECURE_MS_ERROR_E m2mb_secure_ms_errno(M2MB_SECURE_MS_T* handle) {
    return error_of(M2MB_FAMILY_SECURE_MS, M2MB_SECURE_MS_DO_ERRNO, handle);
}
int m2mb_secure_ms_remove_file(std::int32_t file) {
    return ask(M2MB_SECURE_MS_DO_REMOVE_FILE, M2MB_SECURE_MS_FILE_T{0, 0, file});
}
int m2mb_secure_ms_manage(std::uint16_t operation, std::uint8_t* generation) {
    return ask(M2MB_SECURE_MS_DO_MANAGE, M2MB_SECURE_MS_MANAGE_T{0, operation, generation});
}

// ---- Crypto buffers

int m2mb_secure_ms_crypto_alloc(std::uint32_t size, M2MB_SECURE_MS_BUFFER_T** out) {
    if (out == nullptr) return m2mb::kFailed;
    auto* buffer = reinterpret_cast<M2MB_SECURE_MS_BUFFER_T*>(module::new_handle());
    // What the request cannot carry is sent as 0, which the firmware refuses in the same way.
    const std::uint16_t bytes = size <= M2MB_SECURE_MS_LARGEST_BUFFER ? size : 0;
    const int result =
        ask(M2MB_SECURE_MS_CRYPTO_ALLOC, M2MB_SECURE_MS_ALLOC_T{0, bytes, word(buffer)});
    *out = result == m2mb::kDone ? buffer : nullptr;
    return result;
}
int m2mb_secure_ms_crypto_free(M2MB_SECURE_MS_BUFFER_T* buffer) {
    return ask(M2MB_SECURE_MS_CRYPTO_FREE, about(buffer));
}
int m2mb_secure_ms_crypto_put(M2MB_SECURE_MS_BUFFER_T* buffer, std::uint32_t offset,
                              const void* data, std::uint32_t length) {
    return ask(M2MB_SECURE_MS_CRYPTO_PUT,
               M2MB_SECURE_MS_PUT_T{about(buffer), offset, data, length});
}
int m2mb_secure_ms_crypto_put_ext(M2MB_SECURE_MS_BUFFER_T* buffer, std::uint32_t offset,
                                  const void* data, std::uint32_t length) {
    return ask(M2MB_SECURE_MS_CRYPTO_PUT_EXT,
               M2MB_SECURE_MS_PUT_T{about(buffer), offset, data, length});
}
int m2mb_secure_ms_crypto_put_item(M2MB_SECURE_MS_BUFFER_T* buffer, std::uint32_t offset,
                                   M2MB_SECURE_MS_T* item) {
    return ask(M2MB_SECURE_MS_CRYPTO_PUT_ITEM,
               M2MB_SECURE_MS_PUT_ITEM_T{about(buffer), offset, word(item)});
}
int m2mb_secure_ms_crypto_md(std::uint32_t type, M2MB_SECURE_MS_BUFFER_T* source,
                             std::uint32_t source_offset, std::uint32_t length,
                             M2MB_SECURE_MS_BUFFER_T* destination,
                             std::uint32_t destination_offset) {
    return ask(M2MB_SECURE_MS_CRYPTO_MD,
               M2MB_SECURE_MS_MD_T{0, 0, type, word(source), source_offset, length,
                                   word(destination), destination_offset});
}
int m2mb_secure_ms_crypto_final(M2MB_CRYPTO_CTX_T* context, M2MB_SECURE_MS_BUFFER_T* destination,
                                std::uint32_t offset) {
    return ask(M2MB_SECURE_MS_CRYPTO_FINAL,
               M2MB_SECURE_MS_FINAL_T{about(context), word(destination), offset});
}
int m2mb_secure_ms_crypto_encrypt(M2MB_CRYPTO_CTX_T* key, M2MB_SECURE_MS_BUFFER_T* source,
                                  std::uint32_t source_offset, std::uint32_t length,
                                  M2MB_SECURE_MS_BUFFER_T* destination,
                                  std::uint32_t destination_offset, const void* iv) {
    return ask(M2MB_SECURE_MS_CRYPTO_ENCRYPT,
               M2MB_SECURE_MS_CIPHER_T{about(source), source_offset, length, word(key), iv,
                                       word(destination), destination_offset});
}
int m2mb_secure_ms_crypto_decrypt(M2MB_CRYPTO_CTX_T* key, M2MB_SECURE_MS_BUFFER_T* source,
                                  std::uint32_t source_offset, std::uint32_t length,
                                  M2MB_SECURE_MS_BUFFER_T* destination,
                                  std::uint32_t destination_offset, const void* iv) {
    return ask(M2MB_SECURE_MS_CRYPTO_DECRYPT,
               M2MB_SECURE_MS_CIPHER_T{about(source), source_offset, length, word(key), iv,
                                       word(destination), destination_offset});
}
int m2mb_secure_ms_crypto_xor(M2MB_SECURE_MS_BUFFER_T* source, std::uint32_t source_offset,
                              std::uint32_t length, M2MB_SECURE_MS_BUFFER_T* destination,
                              std::uint32_t destination_offset) {
    return ask(M2MB_SECURE_MS_CRYPTO_XOR,
               M2MB_SECURE_MS_XOR_T{about(source), source_offset, length, word(destination),
                                    destination_offset});
}
int m2mb_secure_ms_crypto_rotate(M2MB_SECURE_MS_BUFFER_T* buffer, std::uint32_t bits) {
    return ask(M2MB_SECURE_MS_CRYPTO_ROTATE, M2MB_SECURE_MS_ROTATE_T{about(buffer), bits});
}
int m2mb_secure_ms_crypto_write(M2MB_SECURE_MS_BUFFER_T* buffer, std::uint32_t offset,
                                std::uint32_t length, M2MB_SECURE_MS_T* item) {
    return ask(M2MB_SECURE_MS_CRYPTO_WRITE,
               M2MB_SECURE_MS_WRITE_ITEM_T{about(buffer), offset, length, word(item)});
}
int m2mb_secure_ms_crypto_read(M2MB_SECURE_MS_BUFFER_T* buffer, std::uint32_t offset,
                               std::uint32_t length, void* data) {
    return ask(M2MB_SECURE_MS_CRYPTO_READ,
               M2MB_SECURE_MS_READ_BUFFER_T{about(buffer), offset, length, data});
}
int m2mb_secure_ms_crypto_find(M2MB_SECURE_MS_BUFFER_T* buffer, const char* text,
                               std::uint32_t* position) {
    return ask(M2MB_SECURE_MS_CRYPTO_FIND, M2MB_SECURE_MS_FIND_T{about(buffer), text, position});
}
int m2mb_secure_ms_crypto_import(M2MB_SECURE_MS_T* item, M2MB_CRYPTO_CTX_T* key,
                                 std::uint32_t value) {
    return ask(M2MB_SECURE_MS_CRYPTO_IMPORT,
               M2MB_SECURE_MS_IMPORT_T{about(item), word(key), std::uint8_t(value)});
}
M2MB_SECURE_MS_ERROR_E m2mb_secure_ms_crypto_errno(M2MB_SECURE_MS_BUFFER_T* buffer) {
    return error_of(M2MB_FAMILY_SECURE_MS_CRYPTO, M2MB_SECURE_MS_CRYPTO_ERRNO, buffer);
}
