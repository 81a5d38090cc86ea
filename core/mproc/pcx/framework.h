// What the files of the client side share.
#pragma once

#include <cstdint>

#include "core/kernel/mutexes.h"
#include "core/kernel/threads.h"
#include "core/mproc/ipc_router/router.h"
#include "core/mproc/pcx/pcx.h"

// Something to do in the callback thread. `run` frees the job; with `released` the client is being
// released, and only what hands back its user's memory is still called.
struct pcx_job {
    pcx_job* next = nullptr;
    pcx_client* client = nullptr;
    void (*run)(pcx_job* job, bool released) = nullptr;
};

namespace pcx {
struct Lasting;  // lasting.cpp

// A thread that runs functions of clients' owners.
struct CallbackThread {
    kron_mutex_t running;  // held while one runs
    kron_thread_t thread;
    const pcx_client* client;  // whose runs; with the framework's mutex

    int start(const char* name, std::uint16_t priority, void (*entry)(void*));
    // Until none of the client runs; returns at once in the thread itself.
    void wait_for(const pcx_client* client);
};
}  // namespace pcx

// A request without its response.
struct pcx_transaction {
    pcx_transaction* next = nullptr;
    std::uint16_t id = 0;
    std::uint16_t message = 0;
    void* response = nullptr;
    std::uint32_t response_size = 0;
    std::uint64_t deadline = 0;        // 0: whoever asks looks after it
    std::int32_t loss = kPcxNoServer;  // why there is no answer

    // With the mutex held, once, and not on any list any more. Null: the answer is lost.
    void (*answered)(pcx_transaction* transaction, const pcx_client* client,
                     ipc::DatagramPtr answer) = nullptr;
};

struct pcx_client {
    pcx_client* next;
    pcx_service_object service;

    ipc::Port port;  // closed: a notifier
    ipc::Address server;
    bool gone;
    std::uint16_t last_transaction;
    pcx_transaction* open;
    pcx_client_ind_cb indication;
    void* indication_data;
    pcx_client_error_cb error;
    void* error_data;

    pcx_client_notify_cb notify;
    void* notify_data;
    pcx_os_params* params;

    pcx::Lasting* lasting;  // may be null
};

namespace pcx {

inline constexpr std::uint64_t kNever = UINT64_MAX;  // a time of `kron_sysclock_get_ticks`
inline constexpr std::uint32_t kStackSize = 8192;    // of the framework's threads

kron_mutex_t& mutex();  // guards the clients and all that hangs on them

pcx_client* make_client(pcx_service_object service);  // null without memory
// The next four with the mutex held.
pcx_client* clients();
bool is_client(pcx_client_handle handle);  // one that was not released
void add_client(pcx_client* client);
void remove_client(pcx_client* client);

ipc::Inbox& inbox();  // of all clients

// ---- Callbacks

int start_callbacks();
// The next two with the mutex held.
void queue(pcx_job* job);
pcx_job* take_jobs(const pcx_client* client);  // what is left of them, in order
void wait_for_callback(const pcx_client* client);

// ---- Requests, with the mutex held

void take_response(pcx_client* client, const pcx_header& header, ipc::DatagramPtr datagram);
void lose_requests(pcx_client* client);
// Loses those whose time is over, and answers when the next one's is.
std::uint64_t lose_late_requests(pcx_client* client, std::uint64_t now);

// ---- Lasting clients, and all that has its time

int start_lasting();
// The next two with the mutex held.
void look_at(std::uint64_t time);  // there is something to do then; 0: now
void drop_wishes(pcx_client* client);
void end_lasting(pcx_client* client);  // at its release, any client

// ---- Block of OS parameters

void open_params(pcx_os_params* params);  // null is ignored, as by the others
void close_params(pcx_os_params* params);
void raise(pcx_os_params* params);

}  // namespace pcx
