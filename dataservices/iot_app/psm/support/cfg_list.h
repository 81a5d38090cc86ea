// An ordered list that can lock itself.
#pragma once

#include <cstdint>

#include "core/kernel/mutexes.h"
#include "core/kernel/signals.h"

constexpr void cfg_flags_set(std::uint64_t* flags, std::uint64_t bits) { *flags |= bits; }
constexpr void cfg_flags_clear(std::uint64_t* flags, std::uint64_t bits) { *flags &= ~bits; }
constexpr bool cfg_flags_test(std::uint64_t value, std::uint64_t mask, bool any = false) {
    return any ? (value & mask) != 0 : (value & mask) == mask;
}

// ---- A mutex, and perhaps a condition. Null is ignored.

inline constexpr std::uint64_t kCfgSyncHasSignal = 1;

struct cfg_sync {
    kron_mutex_t mutex;
    kron_signal_t signal;
    std::uint64_t flags;
};
void cfg_sync_init(cfg_sync* sync, std::uint64_t flags);
void cfg_sync_destroy(cfg_sync* sync);
int cfg_sync_lock(cfg_sync* sync);
int cfg_sync_unlock(cfg_sync* sync);
int cfg_sync_wait(cfg_sync* sync, std::uint32_t ms);  // with the mutex held; 0: without limit

// ---- The list

struct cfg_list_node {
    cfg_sync sync;
    std::uint64_t flags;  // the caller's
    void* element;
    cfg_list_node *previous, *next;
};

using cfg_list_order = bool (*)(const cfg_list_node* fresh,
                                const cfg_list_node* listed);  // before it
using cfg_list_release = void (*)(cfg_list_node* node);
using cfg_list_match = bool (*)(const cfg_list_node* node, const void* key);

inline constexpr std::uint64_t kCfgListOnHeap = 1, kCfgListLocks = 4, kCfgListHasSignal = 8;
inline constexpr int kCfgListFailed = 5;

struct cfg_list {
    char name[128];
    cfg_sync sync;
    cfg_list_node *head, *tail;
    cfg_list_order order;
    cfg_list_release release;
    std::uint64_t flags;
    std::uint32_t count;
};

// Where a function may be given, null stands for the list's.
cfg_list* cfg_list_create(cfg_list* list, cfg_list_order order, cfg_list_release release,
                          std::uint64_t flags);
[[nodiscard]] int cfg_list_insert(cfg_list* list, void* element, cfg_list_order order,
                                  std::uint64_t node_flags);
cfg_list_node* cfg_list_find(cfg_list* list, cfg_list_match match, const void* key);
// Does not lock the list.
void cfg_list_remove_node(cfg_list* list, cfg_list_node* node, bool releases,
                          cfg_list_release release);
void cfg_list_destroy(cfg_list* list, cfg_list_release release);
