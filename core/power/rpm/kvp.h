// Buffers of key-value pairs, the contents of requests to the power manager.
#pragma once

#include <array>
#include <cstdint>
#include <span>

struct kvp_buffer;

kvp_buffer* kvp_create(std::uint32_t initial_size);  // in bytes; grows when needed. Null: no memory
void kvp_destroy(kvp_buffer* buffer);
void kvp_clear(kvp_buffer* buffer);
// False when there is no memory: the buffer is as it was.
bool kvp_put(kvp_buffer* buffer, std::uint32_t key, std::uint32_t length, const void* value);

// A pair: the key, the length of the value, the value filled up to whole words; little-endian.
using KvpBytes = std::span<const std::uint8_t>;
KvpBytes kvp_bytes(const kvp_buffer* buffer);

// One pair whose value is a word, without a buffer.
std::array<std::uint8_t, 12> kvp_word(std::uint32_t key, std::uint32_t value);
