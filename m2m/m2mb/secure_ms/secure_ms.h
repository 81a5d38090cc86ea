// Secure storage: small items, each one file under "/SDA", signed and enciphered by the secure
// world. Crypto buffers lie in that world, and work on items without showing them to this one.
//
//   items.cpp           handles: open, read, write, compare, delete, close
//   start.cpp           the transport key, the generations of the system file, whole files
//   folders.cpp         the records in memory and their files
//   record.h            the bytes of one
//   buffers.cpp         crypto buffers
//   tee.cpp             the tagged command that all of them send
//   owned.h             handles and contexts that end with their owners
//   sealed_file.h       files that are enciphered with a stored key
//   operator_items.cpp  restores what the factory has stored for the operator
//
// Calls answer `m2mb::kDone` or `kFailed`; the two `errno` calls tell why. Any task of the firmware
// may call, and waits while another one does; a handle or buffer is for one task at a time.
#pragma once

#include <cstdint>

#include "m2m/m2mb/crypto/crypto.h"

enum M2MB_SECURE_MS_ERROR_E : std::uint32_t {
    M2MB_SECURE_MS_NO_ERROR = 0,
    M2MB_SECURE_MS_BUSY = 1,     // of a whole file: a handle is open
    M2MB_SECURE_MS_REFUSED = 2,  // also of an open, while somebody writes the item
    M2MB_SECURE_MS_EXISTS = 3,
    M2MB_SECURE_MS_NOT_FOUND = 4,
    M2MB_SECURE_MS_ILLEGAL_PARAMETER = 5,
    M2MB_SECURE_MS_NO_SPACE = 6,  // also a size or a range that does not fit
    M2MB_SECURE_MS_NULL_HANDLE = 7,
    M2MB_SECURE_MS_NO_MEMORY = 8,  // for a handle
    M2MB_SECURE_MS_BAD_RECORD = 9,
    M2MB_SECURE_MS_CRYPTO_FAILURE = 10,
    M2MB_SECURE_MS_FILE_FAILURE = 11,
    M2MB_SECURE_MS_NOT_INITIALISED = 13,
    M2MB_SECURE_MS_LOCKED = 14,  // the item belongs to a locked generation
};

// User files are 0 to 11. Items of file 0 are gone when their handle is closed.
inline constexpr std::int32_t M2MB_SECURE_MS_USER_FILES = 12;
// Its items 1 and 2 are the storage's own.
inline constexpr std::int32_t M2MB_SECURE_MS_SYSTEM_FILE = -1;

// Flags of an open. With neither of the first two the handle only reads.
inline constexpr std::uint16_t M2MB_SECURE_MS_WRITE = 0x01;   // nobody else has it open meanwhile
inline constexpr std::uint16_t M2MB_SECURE_MS_CREATE = 0x02;  // it must not exist yet
// These stay with a new item for good.
inline constexpr std::uint16_t M2MB_SECURE_MS_GUARDED = 0x04;  // each open needs this flag
inline constexpr std::uint16_t M2MB_SECURE_MS_WRITE_ONCE = 0x08;
inline constexpr std::uint16_t M2MB_SECURE_MS_UNREADABLE = 0x10;
inline constexpr std::uint16_t M2MB_SECURE_MS_COMPARABLE = 0x20;
inline constexpr std::uint16_t M2MB_SECURE_MS_PLAIN = 0x80;  // signed, but not enciphered

inline constexpr std::uint32_t M2MB_SECURE_MS_LONGEST_ITEM = 65488;

// The room that an item of that length takes, and that a read needs.
constexpr std::uint32_t m2mb_secure_ms_padded(std::uint32_t length) { return (length + 15) & ~15u; }

struct M2MB_SECURE_MS_T;

// The first open does it, too. `kFailed` also when an item was rejected: the others can be used.
int m2mb_secure_ms_init();

int m2mb_secure_ms_open(M2MB_SECURE_MS_T** out, std::int32_t file, std::uint16_t item,
                        std::uint16_t flags);
// With a null buffer it only tells the length.
int m2mb_secure_ms_read(M2MB_SECURE_MS_T* handle, void* buffer, std::uint32_t capacity,
                        std::uint32_t* length);
// An item keeps its padded length. One of a locked generation gets a copy in the active one.
int m2mb_secure_ms_write(M2MB_SECURE_MS_T* handle, const void* data, std::uint32_t length);
// `kDone`: equal. After four failures in a row the item is refused until the next start.
int m2mb_secure_ms_compare(M2MB_SECURE_MS_T* handle, const void* data, std::uint32_t length);
int m2mb_secure_ms_delete(M2MB_SECURE_MS_T* handle);  // needs a handle that writes
// Stores what was written or deleted; when that fails the item is as before. Frees the handle in
// any case.
int m2mb_secure_ms_close(M2MB_SECURE_MS_T* handle);

// The handle's last error. With null: that of the last call without a handle, which is cleared.
M2MB_SECURE_MS_ERROR_E m2mb_secure_ms_errno(M2MB_SECURE_MS_T* handle);

// ---- Whole files, while no handle is open

int m2mb_secure_ms_remove_file(std::int32_t file);  // a user file

// The system file has three generations. Each operation is for one active generation only.
enum M2MB_SECURE_MS_OPERATION_E : std::uint16_t {
    M2MB_SECURE_MS_GET_GENERATION = 0,  // never waits; fails before the start
    M2MB_SECURE_MS_LOCK_0 = 1,          // generation 1 becomes active
    M2MB_SECURE_MS_EMPTY_1 = 2,         // it stays active
    M2MB_SECURE_MS_LOCK_1 = 3,
    M2MB_SECURE_MS_EMPTY_2 = 4,
};
// `generation` gets the active one, and may be null. From 1 on "/SDA" is closed to modules.
int m2mb_secure_ms_manage(std::uint16_t operation, std::uint8_t* generation);

// ---- Crypto buffers. A failure is the error of each buffer in the call.

struct M2MB_SECURE_MS_BUFFER_T;

inline constexpr std::uint32_t M2MB_SECURE_MS_LARGEST_BUFFER = 65535;

int m2mb_secure_ms_crypto_alloc(std::uint32_t size, M2MB_SECURE_MS_BUFFER_T** out);  // of zeros
int m2mb_secure_ms_crypto_free(M2MB_SECURE_MS_BUFFER_T* buffer);  // whatever it answers

int m2mb_secure_ms_crypto_put(M2MB_SECURE_MS_BUFFER_T* buffer, std::uint32_t offset,
                              const void* data, std::uint32_t length);
int m2mb_secure_ms_crypto_put_ext(M2MB_SECURE_MS_BUFFER_T* buffer, std::uint32_t offset,
                                  const void* data, std::uint32_t length);  // the same effect
int m2mb_secure_ms_crypto_put_item(M2MB_SECURE_MS_BUFFER_T* buffer, std::uint32_t offset,
                                   M2MB_SECURE_MS_T* item);

int m2mb_secure_ms_crypto_md(std::uint32_t type, M2MB_SECURE_MS_BUFFER_T* source,
                             std::uint32_t source_offset, std::uint32_t length,
                             M2MB_SECURE_MS_BUFFER_T* destination,
                             std::uint32_t destination_offset);
// The final of a digest, HMAC or CMAC context.
int m2mb_secure_ms_crypto_final(M2MB_CRYPTO_CTX_T* context, M2MB_SECURE_MS_BUFFER_T* destination,
                                std::uint32_t offset);
// CBC with an AES or DES key: the vector is one block, null for zeros, and stays as it is. An RSA
// key takes no vector.
int m2mb_secure_ms_crypto_encrypt(M2MB_CRYPTO_CTX_T* key, M2MB_SECURE_MS_BUFFER_T* source,
                                  std::uint32_t source_offset, std::uint32_t length,
                                  M2MB_SECURE_MS_BUFFER_T* destination,
                                  std::uint32_t destination_offset, const void* iv);
int m2mb_secure_ms_crypto_decrypt(M2MB_CRYPTO_CTX_T* key, M2MB_SECURE_MS_BUFFER_T* source,
                                  std::uint32_t source_offset, std::uint32_t length,
                                  M2MB_SECURE_MS_BUFFER_T* destination,
                                  std::uint32_t destination_offset, const void* iv);
int m2mb_secure_ms_crypto_xor(M2MB_SECURE_MS_BUFFER_T* source, std::uint32_t source_offset,
                              std::uint32_t length, M2MB_SECURE_MS_BUFFER_T* destination,
                              std::uint32_t destination_offset);
// The whole buffer, to the left.
int m2mb_secure_ms_crypto_rotate(M2MB_SECURE_MS_BUFFER_T* buffer, std::uint32_t bits);

// As `m2mb_secure_ms_write`; a failure is the item's error, too.
int m2mb_secure_ms_crypto_write(M2MB_SECURE_MS_BUFFER_T* buffer, std::uint32_t offset,
                                std::uint32_t length, M2MB_SECURE_MS_T* item);
int m2mb_secure_ms_crypto_read(M2MB_SECURE_MS_BUFFER_T* buffer, std::uint32_t offset,
                               std::uint32_t length, void* data);
// Searches from `*position` on, and leaves the place there. Error 4: it is not there.
int m2mb_secure_ms_crypto_find(M2MB_SECURE_MS_BUFFER_T* buffer, const char* text,
                               std::uint32_t* position);

// Makes the item the context's key: a key blob, or the bytes of an AES or DES key. A failure is the
// item's error. The value means nothing to the secure world.
int m2mb_secure_ms_crypto_import(M2MB_SECURE_MS_T* item, M2MB_CRYPTO_CTX_T* key,
                                 std::uint32_t value);

// The buffer's last error; with null as `m2mb_secure_ms_errno`.
M2MB_SECURE_MS_ERROR_E m2mb_secure_ms_crypto_errno(M2MB_SECURE_MS_BUFFER_T* buffer);

// ---- For the families

void m2mb_secure_ms_set_errno(M2MB_SECURE_MS_ERROR_E error);  // of a call without a handle
std::uint32_t m2mb_secure_ms_crypto_size(const M2MB_SECURE_MS_BUFFER_T& buffer);
