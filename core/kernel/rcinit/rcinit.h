// The start-up framework: runs a table of init functions and tasks in eight ordered groups.
#pragma once

#include <cstdint>
#include <span>

#include "core/kernel/threads.h"

inline constexpr std::uint32_t kRcinitPolicy = 1;
inline constexpr std::uint32_t kRcinitFunction = 2;
inline constexpr std::uint32_t kRcinitTask = 6;  // a Kron task, the kind in use
inline constexpr std::uint32_t kRcinitFunctionPriority = 0xFFFE;
inline constexpr std::uint8_t kRcinitAnyCpu = 0xFF;
inline constexpr unsigned kRcinitGroups = 8;  // as the current group: none runs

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
    rcinit_entry entry;  // null: started by its owner, or with nothing to do
    std::uint32_t priority;
    std::uint32_t stack_size;
    std::uint8_t cpu;
    rcinit_task_context* context;
    // `entry` adapts the row's function, which may have any result and no argument. This tells that
    // function's own address, which no constant can hold.
    std::uintptr_t (*address)() = nullptr;
};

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

const rcinit_info* rcinit_lookup(const char* name);        // null when there is none
std::uint32_t rcinit_lookup_priority(const char* name);    // 0 when there is none
std::uint32_t rcinit_lookup_stack_size(const char* name);  // likewise
std::uintptr_t rcinit_lookup_entry(const char* name);      // its function's address, or 0
std::uint8_t rcinit_lookup_cpu(const char* name);
kron_thread_t rcinit_lookup_thread(const char* name);

// The group of the current policy that lists such a row, or `kRcinitGroups`.
unsigned rcinit_lookup_group(const char* name);
unsigned rcinit_lookup_group(std::uintptr_t function);

unsigned rcinit_current_group();  // `kRcinitGroups` outside start-up
std::uint32_t rcinit_current_policy();

// For an init function of group 0: starts a group-0 task whose row has no entry, and waits for its
// handshake.
void rcinit_start_task(const rcinit_info* task, rcinit_entry entry);

// Every started task calls this once, when it is ready to serve. Returns when its group is
// released.
void rcinit_task_ready();

// For a policy function: start-up goes on with that policy. Once; an unknown name changes nothing.
void rcinit_use_policy(const char* name);

// Creates the thread of a task row; the result of `kron_thread_create`. For the framework itself.
int rcinit_task_spawn(const rcinit_info* task, rcinit_entry entry);

// ---- Shutdown. It begins when somebody signals "ssr:shutdown" and ends with "ssr:ack".

// Called when the groups are ended, the last one first, in the order of registration and in a
// thread of the framework. What a group does not finish within its time-out is left behind. False
// for no such group and when memory runs out.
using rcinit_term_callback = void (*)(void* context);
bool rcinit_term_register(unsigned group, rcinit_term_callback callback, void* context);

// In milliseconds. Other groups than 0 to 7 are ignored and read as 0.
void rcinit_term_set_timeout(unsigned group, std::uint32_t timeout_ms);
std::uint32_t rcinit_term_get_timeout(unsigned group);

// ---- What `image/` hands in

using rcinit_group = const rcinit_info* const*;  // in start order, ended by null; null when empty

struct rcinit_policy {
    const char* name;
    rcinit_group groups[kRcinitGroups];
};

struct rcinit_name {
    const char* name;
    const rcinit_info* info;
};

struct rcinit_table {
    std::span<const rcinit_name> names;       // every row, ascending by name without case
    std::span<const rcinit_policy> policies;  // ascending likewise; start-up begins with "default"
};

// Reads a number of the property set "tms_rcinit"; false when it is absent.
using rcinit_setting_reader = bool (*)(const char* property, std::uint32_t* value);

// Creates the task `rcinit`, which does all the rest. From the kernel's root thread.
void rcinit_start(const rcinit_table& table, rcinit_setting_reader settings = nullptr);
