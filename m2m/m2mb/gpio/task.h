// The task that takes the pins' interrupts out of interrupt context.
#pragma once

#include <cstdint>

namespace gpio {

// `deliver` runs in the task, with what `on_interrupt` was given.
[[nodiscard]] bool gpio_task_callback_init(void (*deliver)(int handle));
// A task in the middle of a delivery stays, and serves the next start. To wait for it could be for
// ever: it may wait for the module that closes.
void terminate_dynamic_app_task();

// False: dropped, as there is no room. Whoever has one waiting leaves the last places to the
// others: one pin that never rests must not hide what happens at another.
bool on_interrupt(std::uint32_t handle, bool has_one_waiting);

}  // namespace gpio
