// Low-power resources: parts of the chip that can sleep while the processor does, each in one or
// more modes.
#pragma once

#include <cstdint>
#include <span>

#include "core/kernel/atomics.h"

struct sleep_lpr;

// Counts of 19.2 MHz. Code runs slower at a low processor clock.
struct sleep_latency {
    struct Step {
        std::uint32_t khz;  // from that processor clock on
        std::uint32_t counts;
    };
    std::uint32_t fixed = 0;
    std::span<const Step> steps = {};  // ascending, the first for 0 kHz; in place of `fixed`

    std::uint32_t at(std::uint32_t khz) const;
};

enum sleep_lprm_attribute : std::uint32_t {
    kSleepModeOfOneCore = 1 << 0,   // not shared between cores
    kSleepModeUnlocked = 1 << 1,    // called without the sleep lock
    kSleepModeCollapses = 1 << 16,  // the processor loses its supply
};

struct sleep_statistics {
    static constexpr std::uint64_t kBins[] = {192'000, 1'920'000, 19'200'000, ~std::uint64_t{0}};

    std::uint32_t entries;
    std::uint64_t counts;                         // time in the mode
    std::uint32_t by_duration[std::size(kBins)];  // entries by the sleep that was expected
};

struct sleep_lprm {
    const char* name = nullptr;
    void (*enter)(std::uint64_t wakeup) = nullptr;  // gets the count at which to wake up
    void (*exit)() = nullptr;
    sleep_latency enter_latency = {};
    sleep_latency exit_latency = {};
    std::uint32_t backoff = 0;  // added to the time in which the exit has to begin
    std::uint32_t attributes = 0;

    // The framework's.
    sleep_lpr* lpr = nullptr;
    bool disabled = false;  // by the board's data
    kron_atomic_t cores_awake = 0;
    std::uint64_t entered_at = 0;
    sleep_statistics statistics = {};
};

struct sleep_lpr {
    const char* name = nullptr;
    std::span<sleep_lprm> modes = {};
    std::uint32_t cores = 0;   // that share it, a bit each; 0: core 0
    void (*init)() = nullptr;  // at the registration

    // The framework's.
    bool registered = false;
    bool disabled = false;
    std::uint32_t allowed = 0;  // modes, a bit each: what its driver requests
    std::uint32_t entries = 0;
    sleep_lpr* next = nullptr;
};

// The result of the query `kSleepRegistry`.
struct sleep_registry {
    sleep_lpr* resources;
    struct sleep_synthesized_lpr* synthesized;
};

// Null, or a resource that is registered already, is fatal.
void sleep_lpr_register(sleep_lpr* lpr);
