/*
 * Packs key-value pairs into a growing byte buffer. Each put reserves room for the whole pair
 * before it writes, so a refused put leaves the earlier contents in place. `kvp_word` builds the
 * same layout for one word without the heap.
 */
#include "core/power/rpm/kvp.h"

#include <algorithm>

#include "core/memory/heap.h"
#include "platform/bytes/bytes.h"

struct kvp_buffer {
    std::uint8_t* bytes;
    std::uint32_t used;
    std::uint32_t size;
};

namespace {

constexpr std::uint32_t kHeader = 8;  // key and length
constexpr std::uint32_t kLongestValue = 0xFFFF;

// The outer remainder turns 4 into 0: a length of 5 needs 3 bytes, a length of 8 none.
constexpr std::uint32_t filling(std::uint32_t length) { return (4 - length % 4) % 4; }

bool make_room(kvp_buffer& buffer, std::uint32_t needed) {
    if (buffer.size - buffer.used >= needed) return true;
    // At least doubles, so that many small puts seldom reallocate: with 16 of 16 bytes used, 8
    // more give 32, not 24.
    const std::uint32_t size = std::max(buffer.used + needed, 2 * buffer.size);
    auto* bytes = static_cast<std::uint8_t*>(heap::realloc(buffer.bytes, size));
    if (bytes == nullptr) return false;
    buffer.bytes = bytes;
    buffer.size = size;
    return true;
}

}  // namespace

kvp_buffer* kvp_create(std::uint32_t initial_size) {
    heap::Ptr<kvp_buffer> buffer(static_cast<kvp_buffer*>(heap::calloc(1, sizeof(kvp_buffer))));
    if (buffer == nullptr || !make_room(*buffer, initial_size)) return nullptr;
    return buffer.release();
}

void kvp_destroy(kvp_buffer* buffer) {
    if (buffer == nullptr) return;
    heap::free(buffer->bytes);
    heap::free(buffer);
}

void kvp_clear(kvp_buffer* buffer) { buffer->used = 0; }

bool kvp_put(kvp_buffer* buffer, std::uint32_t key, std::uint32_t length, const void* value) {
    // This sum can wrap: a length of 0xFFFFFFFF gives 8. The check of the length must therefore
    // come before `make_room` sees it.
    const std::uint32_t needed = kHeader + length + filling(length);
    if (length > kLongestValue || !make_room(*buffer, needed)) return false;
    ByteWriter out(buffer->bytes + buffer->used, needed);
    out.le32(key);
    out.le32(length);
    out.bytes(value, length);
    out.fill(0, filling(length));
    buffer->used += needed;
    return true;
}

// A view, not a copy: a put that grows the buffer or its destruction ends it.
KvpBytes kvp_bytes(const kvp_buffer* buffer) { return {buffer->bytes, buffer->used}; }

std::array<std::uint8_t, 12> kvp_word(std::uint32_t key, std::uint32_t value) {
    std::array<std::uint8_t, 12> pair;
    ByteWriter out(pair);
    out.le32(key);
    out.le32(sizeof value);
    out.le32(value);
    return pair;
}
