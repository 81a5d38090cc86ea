#include "m2m/at/nipd/inbox.h"

#include <algorithm>
#include <utility>

#include "m2m/m2mb/os/os.h"
#include "m2m/m2mb/os/static_mutex.h"

namespace at_nipd {
namespace {

constexpr std::uint32_t kMostWaitingBytes = M2MB_OS_HEAP_SIZE / 4;
constexpr std::uint32_t kHeapReserveBytes = M2MB_OS_HEAP_SIZE / 8;

// Its bytes follow it.
struct Datagram {
    Datagram* next;
    std::uint32_t length;

    std::uint8_t* bytes() { return reinterpret_cast<std::uint8_t*>(this + 1); }
};

struct {
    m2mb::StaticMutex mutex;
    Datagram* first = nullptr;
    Datagram* last = nullptr;
    std::uint32_t offset = 0;  // what has been read of the first
    std::uint32_t held = 0;    // of the heap
    Totals totals{};
} g;

bool has_room(std::uint32_t size) {
    constexpr std::uint32_t kFreeBytes = 1;
    std::uint32_t free = 0;
    m2mb_os_getMemInfo(kFreeBytes, &free);
    return g.held + size <= kMostWaitingBytes && free >= size + kHeapReserveBytes;
}

void drop_first() {
    g.offset = 0;
    g.held -= sizeof(Datagram) + g.first->length;
    m2mb_os_free(std::exchange(g.first, g.first->next));
}

}  // namespace

bool keep(std::span<const std::uint8_t> datagram) {
    const Lock lock(g.mutex);
    const std::uint32_t size = sizeof(Datagram) + datagram.size();
    auto* kept = static_cast<Datagram*>(has_room(size) ? m2mb_os_malloc(size) : nullptr);
    if (kept == nullptr) return false;
    *kept = {nullptr, datagram.size()};
    std::ranges::copy(datagram, kept->bytes());
    (g.first != nullptr ? g.last->next : g.first) = kept;
    g.last = kept;
    g.held += size;
    g.totals.received += datagram.size();
    return true;
}

std::uint32_t _nipd_read_data(std::span<std::uint8_t> out) {
    const Lock lock(g.mutex);
    std::uint32_t count = 0;
    while (count < out.size() && g.first != nullptr) {
        const std::uint32_t piece = std::min(g.first->length - g.offset, out.size() - count);
        std::copy_n(g.first->bytes() + g.offset, piece, out.begin() + count);
        count += piece;
        g.offset += piece;
        if (g.offset == g.first->length) drop_first();
    }
    g.totals.read += count;
    return count;
}

Totals totals() {
    const Lock lock(g.mutex);
    return g.totals;
}

void discard() {
    const Lock lock(g.mutex);
    while (g.first != nullptr) drop_first();
    g.totals = {};
}

}  // namespace at_nipd
