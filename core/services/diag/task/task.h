// The parts of the diagnostic task.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "core/services/diag/signals/diag_signals.h"
#include "core/services/diag/task/decoder.h"

namespace diag {

// Around `rcinit_task_ready`.
void start();
[[noreturn]] void serve();

// Everything the host has sent, one packet a call, and then what other threads have queued.
void receive_init();
void receive();
void serve_packet(std::span<const std::uint8_t> packet);  // of the host
Decoder& host_decoder();
void begin_anew();     // with another host: in the escaped form, and with a new packet
bool host_was_here();  // a good packet has come since the start

// Plays the stored requests; false when none are left.
bool mask_files_process();
void save_event_switch();  // for the next start

void security_lock_init();
bool is_allowed(const void* request, std::size_t length);

void commands_register();
void* start_thread_command(const void* request, std::uint16_t length);

void sleep_vote_init();

void idle_init();
void idle_run();

}  // namespace diag
