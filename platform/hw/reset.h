// Reset, power-off and what survives them.
#pragma once

#include <cstdint>
#include <string>

namespace hw {

enum class ResetReason : std::uint32_t {
    kPowerOn = 0,
    kWatchdog = 1,   // the bite, also the one that ends a fatal error
    kRequested = 2,  // an orderly restart
    kAlarm = 3,      // the real-time clock ended a power-off or a hibernation
    kPowerKey = 4,   // these two did so before its time
    kCable = 5,
};

// Ends this image and starts it again with the same options and flash folder. In tests, and
// wherever `reset_in_place` was not called, it ends the process with `kResetStatus` instead, after
// one log line "reset: REASON". A board that is to stay in download mode (board.h) ends in the same
// way and leaves its kept RAM in the flash folder's file "ram_dump"; the next start is a power-on.
[[noreturn]] void reset(ResetReason reason);
inline constexpr int kResetStatus = 86;

// For `main`: how to start the image again.
void reset_in_place(int argc, char** argv);

// Ends the process with status 0. While the real-time clock's alarm is armed the module stays off
// until it is due, then starts as after a power-on. Meanwhile SIGTERM ends it, SIGUSR1 is its power
// key, and SIGUSR2 a USB cable, which wakes it unless that trigger was switched off.
//
// On the virtual clock the wait is a jump: the process ends as in a reset, and the next one on that
// flash folder finds the time and the reason of the waking.
[[noreturn]] void power_off();
// The same wait, for that long whatever the alarm says.
[[noreturn]] void hibernate(std::uint64_t ms);

// What must be as it was before when the image ends or starts again (a terminal's mode) is put back
// by a function given to `std::at_quick_exit`.

// Why this image was started.
ResetReason reset_reason();
std::uint32_t boot_reason();  // the word at `kBootReason` of board.h

// The flash folder, made if it does not exist; `--flash DIR` sets it. Empty in a test that set
// none.
void flash_folder(const std::string& folder);
const std::string& flash_folder();

// RAM that is kept over a reset and cleared at power-on: a static variable with this mark. It is
// plain data without constructor. What it holds after a reset is read by `kept_restore`, which
// `main` calls first of all.
#define HW_KEPT __attribute__((section("kept_ram")))
void kept_restore();

// A host file that stays open over resets and power-offs, such as a pseudo-terminal that a host
// program uses. The next image asks for it by the same name; -1: there is none.
void keep_file(const char* name, int file);
int kept_file(const char* name);

}  // namespace hw
