/*
 * Hands out reference-counted buffers from a few free lists, kept by rising size, and from the
 * heap for data that should not occupy them. pk_init fills a list; pk_alloc takes from the first
 * list that fits and links several buffers when one is not enough; pk_free lowers the counts and
 * returns what has no owner left. The lists, their counters and the failure count are shared
 * state, changed under the guard that pk_set_guard installs.
 */
#include "platform/packets/packets.h"

#include <sanitizer/asan_interface.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>

namespace {

constexpr std::uint32_t kIdsOfAClass = 100;
// As an id it marks a heap buffer, which give_back must free instead of putting it in a list.
constexpr std::uint32_t kNoPool = ~0u;

struct Pool {
    pk_pool_state state;
    net_pkt* free;
};

std::array<Pool, kPacketClasses> pools;  // by rising size
unsigned pool_count;
std::uint32_t failures;
void (*lock_pools)();
void (*unlock_pools)();

// Holds the lock for a scope, so early returns release it too. It is taken once per public call;
// the helpers below rely on their caller for it.
struct Guard {
    Guard() {
        if (lock_pools != nullptr) lock_pools();
    }
    ~Guard() {
        if (unlock_pools != nullptr) unlock_pools();
    }
};

std::span<Pool> all_pools() { return {pools.data(), pool_count}; }

std::uint32_t with_room(std::uint32_t size) { return kPacketLinkRoom + size + kPacketPaddingRoom; }

// Header, link room, data and padding room are one allocation, so one free releases them. A size
// of 128 takes 148 bytes behind the header. The data pointer and in_use stay zero for the caller
// to set.
net_pkt* make(std::uint32_t size, std::uint32_t id) {
    auto* packet = static_cast<net_pkt*>(std::calloc(1, sizeof(net_pkt) + with_room(size)));
    if (packet == nullptr) return nullptr;
    packet->buffer = reinterpret_cast<std::uint8_t*>(packet + 1) + kPacketLinkRoom;
    packet->buffer_size = size;
    packet->id = id;
    return packet;
}

// The sanitiser reports whoever still uses the bytes of a buffer that is back in its pool.
void put(Pool& pool, net_pkt* packet) {
    ASAN_POISON_MEMORY_REGION(packet->buffer - kPacketLinkRoom, with_room(packet->buffer_size));
    packet->next = pool.free;
    pool.free = packet;
    ++pool.state.free;
}

net_pkt* take(std::uint32_t size) {
    for (Pool& pool : all_pools()) {
        // Pools rise in size, so the first match is the smallest; an exhausted pool passes the
        // request on to the next larger one.
        if (pool.state.size < size || pool.free == nullptr) continue;
        net_pkt* packet = pool.free;
        pool.free = packet->next;
        pool.state.least_free = std::min(pool.state.least_free, --pool.state.free);

        // The whole header is rebuilt so that no flag, link or length of the last owner survives.
        // The data bytes are not cleared.
        net_pkt fresh{};
        fresh.buffer = fresh.data = packet->buffer;
        fresh.buffer_size = packet->buffer_size;
        fresh.id = packet->id;
        fresh.in_use = 1;
        *packet = fresh;
        ASAN_UNPOISON_MEMORY_REGION(fresh.buffer - kPacketLinkRoom, with_room(fresh.buffer_size));
        return packet;
    }
    return nullptr;
}

void give_back(net_pkt* packet) {
    while (packet != nullptr) {
        // Read first, because the packet may be gone after its count drops.
        net_pkt* rest = packet->next_segment;
        if (packet->in_use == 0) std::abort();  // freed twice
        if (--packet->in_use == 0 && packet->id == kNoPool) {
            std::free(packet);
        } else if (packet->in_use == 0) {
            // Size identifies the pool, which works because pk_init refuses a size twice.
            const auto pool = std::ranges::find_if(
                pools, [&](const Pool& p) { return p.state.size == packet->buffer_size; });
            put(*pool, packet);
        }
        packet = rest;
    }
}

}  // namespace

int pk_init(std::uint32_t size, std::uint32_t count) {
    const Guard guard;
    if (size == 0 || count == 0 || pool_count == kPacketClasses) return -1;
    if (std::ranges::any_of(pools, [&](const Pool& p) { return p.state.size == size; })) return -1;

    Pool pool{{"", size, count, 0, count}, nullptr};
    std::snprintf(pool.state.name, sizeof pool.state.name, "Q%04d",
                  static_cast<int>(size % 100000));
    // Counts down because the list is last in, first out: number 0 goes in last and is handed out
    // first.
    for (std::uint32_t number = count; number-- > 0;) {
        net_pkt* packet = make(size, pool_count * kIdsOfAClass + number);
        if (packet == nullptr) return -1;
        put(pool, packet);
    }
    // Insertion keeps the order that take and pk_largest_size depend on. Adding 2020, 128 and 512
    // leaves 128, 512, 2020.
    unsigned place = pool_count++;
    for (; place > 0 && pools[place - 1].state.size > size; --place)
        pools[place] = pools[place - 1];
    pools[place] = pool;
    return 0;
}

void pk_set_guard(void (*lock)(), void (*unlock)()) {
    lock_pools = lock;
    unlock_pools = unlock;
}

net_pkt* pk_alloc(std::uint32_t size) {
    const Guard guard;
    net_pkt* first = nullptr;
    net_pkt* last = nullptr;
    // Runs at least once, so a size of 0 still gets a buffer. With a largest size of 2020, a
    // request for 4169 is cut into 2020, 2020 and 129.
    do {
        const std::uint32_t piece = std::min(size, pk_largest_size());
        net_pkt* segment = take(piece);
        if (segment == nullptr) {
            // Returns the pieces taken so far. It is not pk_free, which would take the guard a
            // second time.
            give_back(first);
            ++failures;
            return nullptr;
        }
        segment->prev_segment = last;
        (last != nullptr ? last->next_segment : first) = segment;
        last = segment;
        size -= piece;
    } while (size != 0);
    return first;
}

// Needs no guard, since it touches no pool.
net_pkt* pk_alloc_apart(std::uint32_t size) {
    constexpr std::uint32_t kLeastRoom = 512;  // what follows in a stream may join small data
    net_pkt* packet = make(std::max(size, kLeastRoom), kNoPool);
    if (packet == nullptr) return nullptr;
    packet->data = packet->buffer;
    packet->in_use = 1;
    return packet;
}

net_pkt* pk_copy_apart(const net_pkt* packet) {
    std::uint32_t size = 0;
    // Added up from the buffers, because the copy is a single buffer that must hold the whole
    // chain.
    for (const net_pkt* one = packet; one != nullptr; one = one->next_segment) size += one->length;
    net_pkt* copy = pk_alloc_apart(size);
    if (copy == nullptr) return nullptr;
    copy->length = copy->total_length = size;
    copy->iface = packet->iface;
    std::uint8_t* end = copy->data;
    for (; packet != nullptr; packet = packet->next_segment) {
        end = std::copy_n(packet->data, packet->length, end);
    }
    return copy;
}

void pk_free(net_pkt* packet) {
    if (packet == nullptr) return;
    const Guard guard;
    give_back(packet);
}

std::uint32_t pk_largest_size() { return pool_count != 0 ? pools[pool_count - 1].state.size : 0; }
std::uint32_t pk_free_count() { return pool_count != 0 ? pools[pool_count - 1].state.free : 0; }

pk_pool_state pk_pool(unsigned index) {
    return index < pool_count ? pools[index].state : pk_pool_state{};
}

std::uint32_t pk_failures() { return failures; }
