// For tests: the power goes, or the disk is full, at a write that the test places. Whoever stores
// something on the host's disk asks before each write:
//
//     const std::size_t done = flash::power_lasts(size);
//     ... write `done` bytes ...
//     if (done != size) flash::power_lost();
#pragma once

#include <cstddef>

namespace flash {

enum class TornWrite {
    kHalf,     // the first half of it is done
    kNothing,  // none of it
    // As kHalf; a page or block of raw flash cannot be read afterwards, until the block is erased.
    kUnreadable,
};

// Cuts at the `count`th write or erase from now on, 1 being the next; 0: never.
void cut_power_at(unsigned count, TornWrite torn = TornWrite::kHalf);

// Called before each write or erase, while the disk is as a cut there would find it.
void watch_writes(void (*about_to_write)(std::size_t size));

// The disk is full when the `count`th change from now on wants more space, 1 being the next; 0:
// never. Only what is freed from then on can be used again.
void fill_disk_at(unsigned count);
bool disk_fills_up();  // asked before each such change

// How much of the next write gets done: less than `size` when the power goes. `size` is at least 1;
// what has no halves (an erase mark, a rename) has the size 1.
std::size_t power_lasts(std::size_t size);

bool tears_unreadably();  // whether the cut is a `kUnreadable`

// Ends the process at once with `hw::kResetStatus`. The test starts the next life on the folder.
[[noreturn]] void power_lost();

// Told of each file or directory of the file store that was flushed. What was not is lost by the
// worst power cut; a test can build that disk.
void watch_flushes(void (*flushed)(int file));
void report_flush(int file);

}  // namespace flash
