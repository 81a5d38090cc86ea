// Which mode is worth entering.
#pragma once

#include "core/power/sleep/registry.h"

namespace sleeping {

inline constexpr std::uint64_t kNever = ~std::uint64_t{0};

struct Situation {
    std::uint32_t khz;     // of the processor
    std::uint64_t hard;    // counts until the next timer
    std::uint64_t soft;    // counts until the wake-up that somebody requested
    std::uint32_t budget;  // counts that everybody tolerates

    std::uint64_t duration() const { return hard < soft ? hard : soft; }
};

struct Choice {
    SynthesizedMode* mode = nullptr;  // null: none
    std::uint32_t backoff = 0;
    Latency latency = {};
};

struct Solver {
    const char* name;
    void (*learn)(std::uint32_t khz);  // before the first choice at that frequency
    Choice (*choose)(const Situation& situation);
};
extern const Solver* solver;
void set_solver(const Solver& other);

// ---- The solver "Lookup Table"

inline constexpr std::uint32_t kCandidates = 3;

struct Candidates {
    std::uint64_t up_to;                  // of a sleep so long; that of the last entry is `kNever`
    SynthesizedMode* modes[kCandidates];  // the best first; null: no more
};

// From that frequency on.
struct ModeTable {
    std::uint32_t khz;
    std::span<const Candidates> entries;  // ascending
};

extern const Solver lookup_table;
// The tables ascend from 0 kHz on; `lpr` has their modes.
void set_mode_tables(std::span<const ModeTable> tables, const sleep_synthesized_lpr& lpr);

}  // namespace sleeping
