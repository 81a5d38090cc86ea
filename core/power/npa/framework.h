// What the sources of the framework share: its locks, pools, queues and log.
#pragma once

#include <cstring>
#include <new>

#include "core/debugtools/err.h"
#include "core/debugtools/ulog/ulog.h"
#include "core/power/coreutils/core_mutex.h"
#include "core/power/coreutils/core_pool.h"
#include "core/power/coreutils/object_queue.h"
#include "core/power/npa/resource.h"

namespace npa {

struct Framework {
    core_mutex* graph_lock;  // the names; never held while other code is called
    core_mutex* event_lock;  // the event lists of all resources; likewise
    ULogHandle log;
    CoreObjectQueue* events;
    CoreObjectQueue* requests;

    core_pool resources;
    core_pool internals;
    core_pool clients;
    core_pool records;  // events, event headers and what waits for a name
    core_pool links;
    core_pool list_nodes;
};
extern Framework framework;

inline constexpr std::uint32_t kRecordSize = 44;
inline constexpr std::size_t kNameSize = 64;

template <typename T>
T* make(core_pool& pool, const T& value) {
    void* element = core_pool_alloc(&pool);
    if (element == nullptr) ERR_FATAL("npa.c", __LINE__, pool.element_size, 0, 0);
    return new (element) T(value);
}

inline std::uint32_t length(const char* name) {
    return static_cast<std::uint32_t>(strnlen(name, kNameSize));
}
inline bool same_name(const char* a, const char* b) { return std::strncmp(a, b, kNameSize) == 0; }

template <typename... Words>
void log(ULogHandle to, const char* format, Words... words) {
    static_assert(((sizeof(Words) == 4) && ...));
    ULogFront_Printf(to, sizeof...(words), format, words...);
}

// Up to `logged_elements` words of a vector, which is none unless somebody debugs.
extern std::uint32_t logged_elements;
void log_vector(ULogHandle to, const std::uint32_t* words, std::uint32_t count);

// Calls back about a name.
inline void tell(npa_callback callback, void* context, const char* name) {
    if (callback != nullptr) callback(context, 0, const_cast<char*>(name), length(name));
}

}  // namespace npa

enum npa_internal_flag : std::uint32_t {
    kNpaSuppressibleDependencies = 1 << 0,
    kNpaSuppressible2Dependencies = 1 << 1,
    kNpaSuppressible2Clients = 1 << 2,
};

struct npa_internal {
    std::uint32_t flags = 0;
    std::uint32_t reserved = 0;
    std::uint64_t longest_update = 0;  // counts of 19.2 MHz
    std::uint64_t updates = 0;
};
static_assert(sizeof(npa_internal) == 24);

inline constexpr std::uint32_t kNpaSequenceStep = 256;
inline constexpr std::uint32_t kNpaSequenceSkipped = 1 << 0;   // of a client: it changed nothing
inline constexpr std::uint32_t kNpaSequenceDisabled = 1 << 1;  // of a resource
