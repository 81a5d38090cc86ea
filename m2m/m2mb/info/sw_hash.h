// SHA-1 and SHA-256 in the application core, without a way into the secure world.
#pragma once

#include <cstdint>

enum sw_hash_algorithm : std::uint32_t {
    SW_HASH_SHA1 = 1,    // 20 bytes
    SW_HASH_SHA256 = 2,  // 32 bytes
};

enum sw_hash_result : int {
    SW_HASH_OK = 0,
    SW_HASH_NO_MEMORY = 15,  // also: no place for the context
    SW_HASH_BAD_ARGUMENT = 16,
};

struct sw_hash_context;
struct sw_hash_descriptor {
    void* data;
    std::uint32_t length;
};

// Lists of descriptors have exactly one.
int sw_hash_init(sw_hash_context** out, std::uint32_t algorithm);
int sw_hash_update(sw_hash_context* context, const sw_hash_descriptor* input, std::uint32_t count);
// The output has room for the digest, and gets its length. Frees the context in every case.
int sw_hash_final(sw_hash_context* context, sw_hash_descriptor* output, std::uint32_t count = 1);
