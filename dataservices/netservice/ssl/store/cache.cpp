#include <cstdio>
#include <cstring>
#include <new>

#include "core/kernel/dxi/waits.h"
#include "core/kernel/signals.h"
#include "core/kernel/static_mutex.h"
#include "core/memory/heap.h"
#include "dataservices/netservice/ssl/store/inner.h"

using namespace ssl;

namespace {

constexpr std::uint32_t kReady = 1;

struct Entry {
    const char* name() const { return reinterpret_cast<const char*>(path.bytes().data()); }

    Entry* next;
    Secret path;
    Secret data = {};  // empty when it is ready: the load has failed
    unsigned references = 1;
    bool has_failed = false;
    bool is_stale = false;  // who comes now reads the file again
    kron_signal_t ready = {};
};

struct Cache {
    StaticMutex mutex;
    Entry* entries;
};

Cache g_caches[kDeviceIdentity + 1];

Cache* cache_of(std::uint8_t type) {
    return type < std::size(g_caches) ? &g_caches[type] : nullptr;
}

// ---- Under the cache's mutex

template <typename Test>
Entry** link_to(Cache& cache, Test is_it) {
    Entry** link = &cache.entries;
    while (*link != nullptr && !is_it(**link)) link = &(*link)->next;
    return link;
}

Entry* find_entry(Cache& cache, const void* data) {
    return *link_to(cache, [data](const Entry& one) { return one.data.bytes().data() == data; });
}

Entry* add_entry(Cache& cache, const char* path) {
    Secret copy(bytes_at(path, std::strlen(path) + 1));
    void* block = copy ? heap::malloc(sizeof(Entry)) : nullptr;
    if (block == nullptr) return nullptr;
    Entry* entry = new (block) Entry{cache.entries, std::move(copy)};
    kron_signal_init(&entry->ready);
    return cache.entries = entry;
}

void drop_reference(Cache& cache, Entry* entry) {
    if (--entry->references != 0) return;
    *link_to(cache, [entry](const Entry& other) { return &other == entry; }) = entry->next;
    kron_signal_destroy(&entry->ready);
    entry->~Entry();
    heap::free(entry);
}

}  // namespace

int ssl_cache_get(std::uint8_t type, const char* path, const std::uint8_t** data,
                  std::uint32_t* length) {
    Cache* cache = cache_of(type);
    if (cache == nullptr || path == nullptr || data == nullptr || length == nullptr)
        return kBadArgument;

    for (;;) {
        Entry* entry;
        bool is_first;
        {
            const Lock lock(cache->mutex);
            entry = *link_to(*cache, [path](const Entry& one) {
                return !one.has_failed && !one.is_stale && std::strcmp(one.name(), path) == 0;
            });
            is_first = entry == nullptr;
            if (is_first) entry = add_entry(*cache, path);
            if (entry == nullptr) return kNoMemory;
            if (!is_first) ++entry->references;
        }
        if (is_first) {
            Secret plain;
            entry->has_failed = ssl_store_read_decrypted(path, plain) != kOk || !plain;
            entry->data = std::move(plain);
            kron_signal_set(&entry->ready, kReady);
        }
        if (dxi::wait(&entry->ready, kReady) != 0 && !entry->has_failed) {
            *data = entry->data.bytes().data();
            *length = entry->data.bytes().size();
            return kOk;
        }
        const Lock lock(cache->mutex);
        drop_reference(*cache, entry);
        // The first one may have failed only because its caller had to end.
        if (is_first || dxi_caller_is_ending()) return kUnavailable;
    }
}

int ssl_cache_release(std::uint8_t type, const void* data) {
    Cache* cache = cache_of(type);
    if (cache == nullptr || data == nullptr) return kBadArgument;
    const Lock lock(cache->mutex);
    Entry* entry = find_entry(*cache, data);
    if (entry == nullptr) return kBadArgument;
    drop_reference(*cache, entry);
    return kOk;
}

bool ssl_cache_is_stale(std::uint8_t type, const void* data) {
    Cache* cache = cache_of(type);
    if (cache == nullptr || data == nullptr) return false;
    const Lock lock(cache->mutex);
    const Entry* entry = find_entry(*cache, data);
    return entry != nullptr && entry->is_stale;
}

// An entry whose file is still being read may get the old content or the new.
void ssl_cache_forget(const char* path) {
    for (Cache& cache : g_caches) {
        const Lock lock(cache.mutex);
        for (Entry* entry = cache.entries; entry != nullptr; entry = entry->next)
            entry->is_stale |= std::strcmp(entry->name(), path) == 0;
    }
}

Loaded& Loaded::operator=(Loaded&& other) {
    release();
    type_ = other.type_;
    bytes_ = std::exchange(other.bytes_, {});
    std::memcpy(path_, other.path_, sizeof path_);
    return *this;
}

int Loaded::load(std::uint8_t type, const char* path) {
    release();
    const std::uint8_t* data;
    std::uint32_t length;
    if (const int failed = ssl_cache_get(type, path, &data, &length)) return failed;
    type_ = type;
    bytes_ = {data, length};
    std::snprintf(path_, sizeof path_, "%s", path);
    return kOk;
}

void Loaded::release() {
    if (*this) ssl_cache_release(type_, std::exchange(bytes_, {}).data());
}
