// The diagnostic service: one task that answers the host's tool and sends it what the firmware has
// to tell. How others use it: msg.h, event.h, log.h, and diagpkt.h for commands of their own.
//
// Commands of subsystem 18 that are served here:
//
//     526  starts a thread that ends at once: 76 bytes, its priority at 8 -> the same, with 64 at 4
//          With a 1 in the word at 12, the priority is a signed distance from the service's own.
//     536  frames all packets from its answer on by their length: 7E, 01, length, payload, 7E.
//          Half a second of anything else leads back to the escaped form.
#pragma once

#include <cstddef>
#include <cstdint>

#include "core/services/diag/diagpkt/dispatch.h"

// Before the start: the host is reached through service 4097, instance 2, of the message router,
// and no serial port is opened.
void diag_use_socket();

void diag_task();  // start-up row `diag`

// Serves a request as if it came from the host; `completion` gets its response. From any thread.
// False when there is no memory for it.
bool diag_queue_request(const void* request, std::size_t length, diagpkt_completion completion,
                        std::uint32_t parameter);

// Called with its argument after each piece of work of the task, which must not wait for it. It may
// unregister itself. There may be ten; one that is there already is not added again.
using diag_idle_function = void (*)(std::uint32_t argument);
bool diag_idle_processing_register(diag_idle_function function, std::uint32_t argument);
bool diag_idle_processing_unregister(diag_idle_function function, std::uint32_t argument);

// `left` runs in the task when a host has gone or the port is closed, and gives back what was held
// for that host. There is one such function.
void diag_on_host_left(void (*left)());

// While it is locked, only harmless commands are answered.
bool diag_is_security_locked();
int diag_set_security_locked(bool locked);  // 1

// Holds the processor's supply for one of four clients, once a host has sent a packet.
void diag_sleep_vote(std::uint32_t client, bool release);
void diag_sleep_vote_enable(bool enable);
bool diag_traffic_active();

int diag_set_preset_id(std::uint8_t id);  // 0; 1 for any but the only one, which is 1
std::uint8_t diag_get_preset_id();
