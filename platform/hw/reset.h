// Reset, power-off and what survives them.
#pragma once

#include <cstdint>
#include <string>

namespace hw {

enum class ResetReason : std::uint32_t {
    kPowerOn = 0,
    kWatchdog = 1,  // the bite, also the one that ends a fatal error
    kRequested = 2, // an orderly restart
};

// Ends this image and starts it again with the same options and flash folder. In tests, and
// wherever `reset_in_place` was not called, it ends the process with `kResetStatus` instead, after
// one log line "reset: REASON".
[[noreturn]] void reset(ResetReason reason);
inline constexpr int kResetStatus = 86;

// For `main`: how to start the image again.
void reset_in_place(int argc, char** argv);

// Ends the process with status 0.
[[noreturn]] void power_off();

// Why this image was started.
ResetReason reset_reason();

// The flash folder, made if it does not exist; `--flash DIR` sets it. Empty in a test that set none.
void flash_folder(const std::string& folder);
const std::string& flash_folder();

// RAM that is kept over a reset and cleared at power-on: a static variable with this mark. It is
// plain data without constructor. What it holds after a reset is read by `kept_restore`, which
// `main` calls first of all.
#define HW_KEPT __attribute__((section("kept_ram")))
void kept_restore();

}  // namespace hw
