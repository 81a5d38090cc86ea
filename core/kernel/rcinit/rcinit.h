// The start-up framework: runs a table of init functions and tasks in eight ordered groups.
#pragma once

#include <cstdint>

#include "core/kernel/threads.h"

inline constexpr std::uint32_t kRcinitPolicy = 1;
inline constexpr std::uint32_t kRcinitFunction = 2;
inline constexpr std::uint32_t kRcinitTask = 6;  // a Kron task, the kind in use
inline constexpr std::uint32_t kRcinitFunctionPriority = 0xFFFE;
inline constexpr unsigned kRcinitGroups = 8;

struct rcinit_task_context {
    kron_thread_t thread;
    void* stack_block;
    std::uintptr_t entry;  // 1: run none
    std::uint32_t spare[2];
};
static_assert(sizeof(rcinit_task_context) == 20);

// An init function is called without argument, a task's entry with 0.
using rcinit_entry = void (*)(std::uint32_t argument);

struct rcinit_info {
    const char* name;  // unique, compared without case
    std::uint32_t hash;
    std::uint32_t kind;
    rcinit_entry entry;  // null: started by its owner, or its component does not exist yet
    std::uint32_t priority;
    std::uint32_t stack_size;
    std::uint8_t cpu;
    rcinit_task_context* context;
};
static_assert(sizeof(rcinit_info) == 32);

constexpr std::uint32_t rcinit_hash(const char* name) {
    std::uint32_t hash = 0;
    for (; *name != '\0'; ++name) {
        hash = (hash << 4) + static_cast<unsigned char>(*name);
        const std::uint32_t high = hash & 0xF0000000;
        if (high != 0) hash ^= high >> 24;
        hash &= ~high;
    }
    return hash;
}

const rcinit_info* rcinit_lookup(const char* name);  // null when there is none
std::uint32_t rcinit_lookup_priority(const char* name);    // 0 when there is none
std::uint32_t rcinit_lookup_stack_size(const char* name);  // likewise
rcinit_entry rcinit_lookup_entry(const char* name);
kron_thread_t rcinit_lookup_thread(const char* name);

// For an init function of group 0: starts a group-0 task whose row has no entry, and waits for its
// handshake.
void rcinit_start_task(const rcinit_info* task, rcinit_entry entry);

// Every started task calls this once, when it is ready to serve. Returns when its group is released.
void rcinit_task_ready();
