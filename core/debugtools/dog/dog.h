// The watchdog: a task that keeps the hardware's one quiet, as long as its clients report in time.
#pragma once

#include <cstdint>

// `key` is the caller's identity; a key that is known gets its old handle back. The time-out is
// rounded to whole seconds. Too many clients and a bad handle are fatal, and so is a late report.
std::uint32_t dog_register(std::uint32_t key, std::uint32_t timeout_ms);
void dog_report(std::uint32_t handle);
std::uint32_t dog_report_get_period(std::uint32_t handle);  // reports; how often to do so, in ms
void dog_deregister(std::uint32_t handle);

void dog_monitoring(std::uint32_t off);  // 0: clients are supervised, as at start

void dog_hw_pet();

// 1: the chip enters low power, and nobody will pet the hardware's watchdog, which stops; 0: it is
// back. The clients age on, so no such sleep may be long.
void dog_set_sleep_state(std::uint32_t sleeping);

// For a debugger.
struct dog_debug_type {
    bool held_off = false;  // the debugger stops the hardware: it is neither petted nor stopped
    std::uint32_t startup_limit_ms = 40'000;  // a start that takes so long is fatal; 0: none is
};
extern dog_debug_type dog_debug;

void dog_init();                        // start-up row
void dog_task(std::uint32_t argument);  // start-up row `dog`
