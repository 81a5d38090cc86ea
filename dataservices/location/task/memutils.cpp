#include "dataservices/location/task/memutils.h"

#include <cstring>
#include <utility>

#include "core/debugtools/err.h"
#include "core/kernel/static_mutex.h"
#include "core/memory/heap.h"

namespace {

constexpr std::uint32_t kHeaderGuard = 0xABCDEF01, kTrailerGuard = 0x10FEDCBA;
constexpr std::size_t kSmallStep = 32, kLargeStep = 1024, kLargestOfAClass = 65535;
constexpr std::int32_t kLastSmallClass = 31;

struct Header {
    union {
        std::uint32_t guard;
        Header* next;  // while the block is kept
    };
    std::int32_t size_class;
    std::uint32_t size;
};

struct {
    StaticMutex mutex;
    std::uint32_t caching = 0;
    Header* kept[kLastSmallClass + 1] = {};
} g;

std::size_t in_words(std::size_t size) { return (size + 3) / 4 * 4; }

// Not the large blocks: a file whose size differs each day would leave one more with each.
bool is_kept(std::int32_t size_class) { return size_class >= 0 && size_class <= kLastSmallClass; }

void* trailer_of(Header& header) {
    return reinterpret_cast<std::uint8_t*>(&header + 1) + in_words(header.size);
}

Header* take_kept(std::int32_t size_class) {
    if (g.caching == 0 || !is_kept(size_class)) return nullptr;
    const Lock lock(g.mutex);
    Header*& first = g.kept[size_class];
    return first != nullptr ? std::exchange(first, first->next) : nullptr;
}

bool keep(Header& header) {
    if (!is_kept(header.size_class)) return false;
    const Lock lock(g.mutex);
    if (g.caching == 0) return false;
    header.next = std::exchange(g.kept[header.size_class], &header);
    return true;
}

}  // namespace

std::int32_t loc_size_class(std::size_t size) {
    if (size == 0 || size > kLargestOfAClass) return kLocNoSizeClass;
    return size < kLargeStep ? (size - 1) / kSmallStep : (size - 1) / kLargeStep + kLastSmallClass;
}

void* loc_malloc(std::size_t size) {
    if (size > SIZE_MAX / 2) return nullptr;
    const std::int32_t size_class = loc_size_class(size);
    Header* header = take_kept(size_class);
    if (header == nullptr) {
        // The block may later serve the largest request of its class.
        const std::size_t room =
            is_kept(size_class) ? (size_class + 1) * kSmallStep : in_words(size);
        header = static_cast<Header*>(heap::malloc(sizeof(Header) + room + sizeof kTrailerGuard));
        if (header == nullptr) return nullptr;
    }
    *header = {{kHeaderGuard}, size_class, size};
    std::memcpy(trailer_of(*header), &kTrailerGuard, sizeof kTrailerGuard);
    return header + 1;
}

void loc_free(void* block) {
    if (block == nullptr) return;
    Header& header = static_cast<Header*>(block)[-1];
    if (header.guard != kHeaderGuard ||
        std::memcmp(trailer_of(header), &kTrailerGuard, sizeof kTrailerGuard) != 0) {
        ERR_FATAL("memutils", __LINE__, block, 0, 0);
    }
    if (!keep(header)) heap::free(&header);
}

void loc_enable_caching() {
    const Lock lock(g.mutex);
    ++g.caching;
}

void loc_disable_caching() {
    const Lock lock(g.mutex);
    if (g.caching == 0 || --g.caching != 0) return;
    for (Header*& first : g.kept) {
        while (first != nullptr) heap::free(std::exchange(first, first->next));
    }
}
