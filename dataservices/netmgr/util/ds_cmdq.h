// A queue of commands with a thread of its own, which runs them one at a time and in their order.
// The calls answer 0 or -1.
#pragma once

#include <cstdint>

#include "core/kernel/mutexes.h"
#include "core/kernel/signals.h"
#include "core/kernel/threads.h"
#include "dataservices/netmgr/util/ds_dll.h"

// The beginning of every command's record.
struct ds_cmd {
    void (*execute_f)(ds_cmd* command, void* data);
    void (*free_f)(ds_cmd* command, void* data);  // may be null
    void* data;
};

struct ds_cmdq {
    ds_dll_el* head;
    ds_dll_el* tail;
    int count;
    int maximum;  // more than this is logged, and queued all the same
    kron_thread_t thread;
    kron_signal_t signal;
    kron_mutex_t mutex;
    bool running;
};

// `name` is the thread's and may be null.
int ds_cmdq_init(ds_cmdq* queue, int maximum, std::uint16_t priority, const char* name);
int ds_cmdthrd_init(ds_cmdq* queue, std::uint16_t priority, const char* name);

// Takes the command over, unless it fails. From any thread, also from a command.
int ds_cmdq_enq(ds_cmdq* queue, ds_cmd* command);
ds_cmd* ds_cmdq_deq(ds_cmdq* queue);  // null when none waits
int ds_cmdq_flush(ds_cmdq* queue);    // frees what waits, without running it

// The thread ends after the command that it runs.
int ds_cmdthrd_deinit(ds_cmdq* queue);
// Not from a command: both wait for the thread's end.
int ds_cmdq_join_thread(ds_cmdq* queue);
int ds_cmdq_deinit(ds_cmdq* queue);

// Waits for bit 1 of the signal with the mutex released; the result of `kron_signal_wait_timed`.
int ds_cond_timedwait(kron_signal_t* signal, kron_mutex_t* mutex, std::uint64_t timeout_counts);
