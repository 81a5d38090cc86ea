// Requests of customer modules; family.cpp tells which subfunction has which record. The result is
// the response's byte, an error number its word. Buffers, items and contexts are named by their
// handles, each of its own family.
#pragma once

#include "m2m/m2mb/rm/records.h"

// ---- Items

enum M2MB_SECURE_MS_SUBFUNCTION : std::uint16_t {
    // The numbers are part of what modules send, and family_test.cpp lists the record sizes by
    // them, so a new one goes at the end.
    M2MB_SECURE_MS_DO_OPEN = 0,
    M2MB_SECURE_MS_DO_READ = 1,
    M2MB_SECURE_MS_DO_WRITE = 2,
    M2MB_SECURE_MS_DO_COMPARE = 3,
    M2MB_SECURE_MS_DO_DELETE = 4,
    M2MB_SECURE_MS_DO_CLOSE = 5,
    M2MB_SECURE_MS_DO_ERRNO = 6,
    M2MB_SECURE_MS_DO_MANAGE = 7,
    M2MB_SECURE_MS_DO_REMOVE_FILE = 8,
    M2MB_SECURE_MS_DO_INIT = 9,
};

// The handle in the head is the one that the opened item is to have. 8 bytes of head, 4 of file
// and two halfwords make the 16.
struct M2MB_SECURE_MS_OPEN_T {
    M2MB_REQUEST_T head;
    std::int32_t file;
    std::uint16_t item;
    std::uint16_t flags;
};
static_assert(sizeof(M2MB_SECURE_MS_OPEN_T) == 16);

// `length` is an address that receives the size, while `capacity` is the room at `buffer`.
struct M2MB_SECURE_MS_READ_T {
    M2MB_REQUEST_T head;
    void* buffer;
    std::uint32_t capacity;
    std::uint32_t* length;
};
// 8 + 4 + 4 + 4: addresses have 4 bytes here, and a build with wider ones stops at this line.
static_assert(sizeof(M2MB_SECURE_MS_READ_T) == 20);

// For both write and compare.
struct M2MB_SECURE_MS_DATA_T {
    M2MB_REQUEST_T head;
    const void* data;
    std::uint32_t length;
};
static_assert(sizeof(M2MB_SECURE_MS_DATA_T) == 16);

// Works on no item, so the operation and an address follow the size directly, without a head.
struct M2MB_SECURE_MS_MANAGE_T {
    std::uint16_t size;
    std::uint16_t operation;
    std::uint8_t* generation;
};
static_assert(sizeof(M2MB_SECURE_MS_MANAGE_T) == 8);

struct M2MB_SECURE_MS_FILE_T {
    std::uint16_t size;
    // Fills the halfword after the size, so that `file` starts at offset 4.
    std::uint16_t unused;
    std::int32_t file;
};
static_assert(sizeof(M2MB_SECURE_MS_FILE_T) == 8);

// ---- Crypto buffers

enum M2MB_SECURE_MS_CRYPTO_SUBFUNCTION : std::uint16_t {
    M2MB_SECURE_MS_CRYPTO_ALLOC = 0,
    M2MB_SECURE_MS_CRYPTO_PUT = 1,
    M2MB_SECURE_MS_CRYPTO_PUT_EXT = 2,
    M2MB_SECURE_MS_CRYPTO_PUT_ITEM = 3,
    M2MB_SECURE_MS_CRYPTO_MD = 4,
    M2MB_SECURE_MS_CRYPTO_FINAL = 5,
    M2MB_SECURE_MS_CRYPTO_ENCRYPT = 6,
    M2MB_SECURE_MS_CRYPTO_DECRYPT = 7,
    M2MB_SECURE_MS_CRYPTO_XOR = 8,
    M2MB_SECURE_MS_CRYPTO_ROTATE = 9,
    M2MB_SECURE_MS_CRYPTO_WRITE = 10,
    M2MB_SECURE_MS_CRYPTO_READ = 11,
    M2MB_SECURE_MS_CRYPTO_FREE = 12,
    M2MB_SECURE_MS_CRYPTO_IMPORT = 13,
    M2MB_SECURE_MS_CRYPTO_ERRNO = 14,
    M2MB_SECURE_MS_CRYPTO_FIND = 15,
};

// `handle` is chosen by the caller and comes with the request. `bytes` has 16 bits, so one buffer
// has at most 65535; a library must refuse more before it fills the record, or the upper bits
// would be lost.
struct M2MB_SECURE_MS_ALLOC_T {
    std::uint16_t size;
    std::uint16_t bytes;
    std::uint32_t handle;
};
static_assert(sizeof(M2MB_SECURE_MS_ALLOC_T) == 8);

// For both ways to put data into a buffer.
struct M2MB_SECURE_MS_PUT_T {
    M2MB_REQUEST_T head;
    std::uint32_t offset;
    const void* data;
    std::uint32_t length;
};
static_assert(sizeof(M2MB_SECURE_MS_PUT_T) == 20);

struct M2MB_SECURE_MS_PUT_ITEM_T {
    M2MB_REQUEST_T head;
    std::uint32_t offset;
    std::uint32_t item;
};
static_assert(sizeof(M2MB_SECURE_MS_PUT_ITEM_T) == 16);

// Names two buffers and no context, as the digest is made in one call. Two halfwords and six words
// make the 28 bytes.
struct M2MB_SECURE_MS_MD_T {
    std::uint16_t size;
    std::uint16_t unused;
    std::uint32_t type;
    std::uint32_t source, source_offset, length;
    std::uint32_t destination, destination_offset;
};
static_assert(sizeof(M2MB_SECURE_MS_MD_T) == 28);

// The head names the context.
struct M2MB_SECURE_MS_FINAL_T {
    M2MB_REQUEST_T head;
    std::uint32_t destination, offset;
};
static_assert(sizeof(M2MB_SECURE_MS_FINAL_T) == 16);

// The head names the source, here and in the next.
struct M2MB_SECURE_MS_CIPHER_T {
    M2MB_REQUEST_T head;
    std::uint32_t source_offset, length;
    std::uint32_t key;
    const void* iv;
    std::uint32_t destination, destination_offset;
};
static_assert(sizeof(M2MB_SECURE_MS_CIPHER_T) == 32);

struct M2MB_SECURE_MS_XOR_T {
    M2MB_REQUEST_T head;
    std::uint32_t source_offset, length;
    std::uint32_t destination, destination_offset;
};
static_assert(sizeof(M2MB_SECURE_MS_XOR_T) == 24);

struct M2MB_SECURE_MS_ROTATE_T {
    M2MB_REQUEST_T head;
    std::uint32_t bits;
};
static_assert(sizeof(M2MB_SECURE_MS_ROTATE_T) == 12);

struct M2MB_SECURE_MS_WRITE_ITEM_T {
    M2MB_REQUEST_T head;
    std::uint32_t offset, length;
    std::uint32_t item;
};
static_assert(sizeof(M2MB_SECURE_MS_WRITE_ITEM_T) == 20);

struct M2MB_SECURE_MS_READ_BUFFER_T {
    M2MB_REQUEST_T head;
    std::uint32_t offset, length;
    void* data;
    // Not read by the handler, but it brings the record to 24 bytes, the size that modules send.
    std::uint32_t spare = 0;
};
static_assert(sizeof(M2MB_SECURE_MS_READ_BUFFER_T) == 24);

struct M2MB_SECURE_MS_FIND_T {
    M2MB_REQUEST_T head;
    // Ends with a zero byte, as no length is sent.
    const char* text;
    std::uint32_t* position;
};
static_assert(sizeof(M2MB_SECURE_MS_FIND_T) == 16);

#pragma pack(push, 1)
// The head names the item.
struct M2MB_SECURE_MS_IMPORT_T {
    M2MB_REQUEST_T head;
    std::uint32_t key;
    std::uint8_t value;
};
// 8 + 4 + 1. Without the packing, three bytes of padding would make it 16.
static_assert(sizeof(M2MB_SECURE_MS_IMPORT_T) == 13);
#pragma pack(pop)
