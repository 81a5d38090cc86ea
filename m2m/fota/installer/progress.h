// The steps of a run count what they have done; this makes a percentage of it.
#pragma once

#include <cstdint>

namespace installer {

struct Progress {
    std::uint32_t sections_done = 0, sections_expected = 1;  // here: deltas of whole partitions
    std::uint32_t reported = 0;

    struct Counters {
        std::uint64_t bytes_done = 0, bytes_total = 0;  // of the new image
        std::uint32_t sectors_verified = 0, sectors_total = 1;
        // Of the section at work: two for each sector that it rewrites, and its size.
        std::uint32_t half_steps = 0, half_steps_total = 0, bytes_at_work = 0;
    } now;
};

extern Progress progress;

bool kv_progress_update();  // tells the device when the percentage has risen
bool count_verified_sector();
void kv_progress_reset();
void kv_progress_reset_all();

}  // namespace installer
