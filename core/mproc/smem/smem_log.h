// The event log that all processors share. It lies in RAM that is kept over a reset, so it tells
// the next image, or whoever reads a RAM dump, what led to the end of the last one.
#pragma once

#include <cstdint>

enum smem_log_event_id : std::uint32_t {
    kSmemLogStart = 0x60000,   // the reason of the reset (`hw::ResetReason`)
    kSmemLogFile = 0x60001,    // a fatal error: 20 characters of the file's name, the line
    kSmemLogThread = 0x60002,  // and of the thread's name, the thread's id
};

struct smem_log_event {
    alignas(8) std::uint64_t time;  // system counter
    std::uint32_t id;
    std::uint32_t words[6];
    std::uint32_t reserved;
};
static_assert(sizeof(smem_log_event) == 40);

// Takes the place of the oldest event when the log is full. Callable from anywhere, the fatal path
// included. Callers choose a lock; places are given out without one.
void smem_log_event6_ex(std::uint32_t lock, std::uint32_t event, std::uint32_t word1,
                        std::uint32_t word2, std::uint32_t word3, std::uint32_t word4,
                        std::uint32_t word5, std::uint32_t word6);

// 0 is the newest event; null when there are not so many.
const smem_log_event* smem_log_get(std::uint32_t index);

void smem_log_init();  // start-up row `smem_log`
