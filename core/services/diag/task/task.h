// The parts of the diagnostic task.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "core/services/diag/signals/diag_signals.h"
#include "core/services/diag/task/decoder.h"

void diag_init();
// Serves the task's signals until one of `mask` comes, and returns all that wait then.
std::uint32_t diag_wait(std::uint32_t mask);
// Plays the stored requests; false when none are left.
bool diag_mask_files_process();
bool diag_cmd_allowed_when_locked(const void* request);
void diag_idle_processing_run();

namespace diag {

// After `diag_init` and `rcinit_task_ready`.
[[noreturn]] void serve();

// Everything the host has sent, one packet a call, and then what other threads have queued.
void receive_init();
void receive();
void serve_packet(std::span<const std::uint8_t> packet);  // of the host
Decoder& host_decoder();
void begin_anew();     // with another host: in the escaped form, and with a new packet
bool host_was_here();  // a good packet has come since the start

void save_event_switch();  // for the next start

void security_lock_init();

void commands_register();
void* start_thread_command(const void* request, std::uint16_t length);

void sleep_vote_init();

void idle_init();

}  // namespace diag
