// The registers behind clocks, domains, sources and power domains: each record names the functions
// that serve it. A function that is absent does nothing and answers 0, which `hal` sees to.
#pragma once

#include <cstdint>
#include <span>
#include <type_traits>

#include "core/systemdrivers/clock/config.h"

struct HalClock;
struct HalDomain;
struct HalSource;
struct HalPowerDomain;

struct HalClockControl {
    void (*enable)(const HalClock&) = nullptr;
    void (*disable)(const HalClock&) = nullptr;
    bool (*is_enabled)(const HalClock&) = nullptr;
    bool (*is_on)(const HalClock&) = nullptr;
    void (*reset)(const HalClock&, bool held) = nullptr;
    bool (*is_reset)(const HalClock&) = nullptr;
    void (*configure)(const HalClock&, std::uint32_t value) = nullptr;  // 1 to 11
    std::uint32_t (*configuration)(const HalClock&) = nullptr;
    void (*set_divider)(const HalClock&, std::uint32_t divider) = nullptr;
    std::uint32_t (*divider)(const HalClock&) = nullptr;
    void (*invert)(const HalClock&, bool inverted) = nullptr;
};

struct HalDomainControl {
    void (*configure)(const HalDomain&, const HalMuxConfig&) = nullptr;
    HalMuxConfig (*configuration)(const HalDomain&) = nullptr;
    bool (*is_on)(const HalDomain&) = nullptr;
};

enum class HalPllChange { kStopped, kSlew };

// What `outputs` is told: to close and to open one output or, the last two, all that are open.
enum HalOutput : std::uint32_t {
    kCloseMain = 3,
    kOpenMain = 4,
    kCloseAux = 5,
    kOpenAux = 6,
    kCloseEarly = 9,
    kOpenEarly = 10,
    kCloseAll = 11,
    kOpenAll = 12,
};

// `state` is a word that a source keeps while it is off. True: it is done.
struct HalSourceControl {
    bool (*enable)(const HalSource&, std::uint32_t mode, std::uint32_t* state) = nullptr;
    void (*disable)(const HalSource&, std::uint32_t mode, std::uint32_t* state) = nullptr;
    void (*outputs)(const HalSource&, std::uint32_t selector) = nullptr;
    bool (*configure)(const HalSource&, const HalPllConfig&, HalPllChange) = nullptr;
    HalPllConfig (*configuration)(const HalSource&) = nullptr;  // without a parent: none
    bool (*enable_vote)(const HalSource&) = nullptr;
    void (*disable_vote)(const HalSource&) = nullptr;
};

struct HalPowerDomainControl {
    void (*enable)(const HalPowerDomain&) = nullptr;
    void (*disable)(const HalPowerDomain&) = nullptr;
    bool (*is_enabled)(const HalPowerDomain&) = nullptr;
    bool (*is_on)(const HalPowerDomain&) = nullptr;
};

// Registers are offsets into the clock controller.
struct HalClock {
    const char* name;
    const HalClockControl* control;
    std::uint32_t reg;
    std::uint32_t index;          // in its block
    std::uint32_t debug_input;    // 0: it cannot be measured
    std::uint32_t vote_mask = 0;  // of a clock that other processors need too
};

struct HalDomain {
    const HalDomainControl* control;
    std::uint32_t reg;
    std::span<const HalClock> clocks;
    const ClockMuxConfigType* plan;  // null: it stays as it is
};

struct HalSource {
    const HalSourceControl* control = nullptr;
    std::uint32_t reg = 0;
    std::uint32_t vote_mask = 0;
};

struct HalPowerDomain {
    const char* name;
    const HalPowerDomainControl* control;
    std::uint32_t reg;
};

// The board's, in board_hal.cpp.
extern const std::span<const HalDomain> kHalDomains;
extern const std::span<const HalPowerDomain> kHalPowerDomains;
const HalSource& hal_source(std::uint32_t id);

// The register blocks that the records' offsets count from.
void hal_set_base(std::uint32_t address);

// In Hz; 0 for a clock that stands or has no `debug_input`. Takes two milliseconds.
std::uint32_t hal_measure(const HalClock& clock);
// Whether that is the frequency, give or take 1 kHz, or 100 Hz in each MHz.
constexpr bool hal_is_frequency(std::uint32_t measured, std::uint32_t wanted) {
    constexpr std::uint32_t kMostHz = 1000, kMostHzPerMHz = 100;
    const std::uint32_t error = measured > wanted ? measured - wanted : wanted - measured;
    return error <= kMostHz || error <= wanted / 1'000'000 * kMostHzPerMHz;
}

inline constexpr std::uint32_t kHalPolls = 150;  // 1 us apart: until then hardware has reacted

template <typename Control, typename Result, typename... Parameters>
Result hal(const Control* control, Result (*Control::*operation)(Parameters...),
           std::type_identity_t<Parameters>... arguments) {
    if (control == nullptr || control->*operation == nullptr) return Result();
    return (control->*operation)(arguments...);
}
