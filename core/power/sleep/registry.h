// Which modes there are, and which may be entered now.
#pragma once

#include "core/power/sleep/lpr.h"

namespace sleeping {

struct Latency {
    std::uint32_t enter;
    std::uint32_t exit;
};

// Modes of several resources that are entered together, in that order, and left the other way
// round.
struct SynthesizedMode {
    const char* name;
    std::span<sleep_lprm* const> parts;

    // Sums by the frequency table of the solver; null when there was no memory.
    Latency* sums = nullptr;

    bool enabled() const;
    Latency latency(std::uint32_t khz) const;
    std::uint32_t backoff() const;
    bool collapses() const;
};

void enter(const SynthesizedMode& mode, std::uint64_t wakeup);
void exit(const SynthesizedMode& mode);

std::uint32_t enabled_resources();

void start_registry();  // the resource "/sleep/lpr"

}  // namespace sleeping

// What a core chooses its modes from.
struct sleep_synthesized_lpr {
    const char* name;
    std::span<sleeping::SynthesizedMode> modes;
    std::uint32_t cores;  // exactly one bit
    sleep_synthesized_lpr* next = nullptr;
};

void sleep_synthesized_register(sleep_synthesized_lpr* lpr);
