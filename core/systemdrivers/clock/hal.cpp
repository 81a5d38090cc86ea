#include "core/systemdrivers/clock/hal.h"

#include "core/services/timetick/busywait.h"
#include "core/systemdrivers/clock/hal_controls.h"
#include "platform/hw/clock_controller.h"
#include "platform/hw/registers.h"

namespace {

std::uint32_t base;

std::uint32_t read(std::uint32_t reg) { return hw::read32(base + reg); }
void write(std::uint32_t reg, std::uint32_t value) { hw::write32(base + reg, value); }

void change(std::uint32_t reg, std::uint32_t mask, std::uint32_t bits) {
    write(reg, (read(reg) & ~mask) | bits);
}

constexpr std::uint32_t offset(std::uint32_t address) { return address - hw::kClockController; }

// ---- Clocks

void enable(const HalClock& clock) { change(clock.reg, hw::kBranchEnable, hw::kBranchEnable); }
void disable(const HalClock& clock) { change(clock.reg, hw::kBranchEnable, 0); }
bool is_enabled(const HalClock& clock) { return (read(clock.reg) & hw::kBranchEnable) != 0; }
bool is_on(const HalClock& clock) { return (read(clock.reg) & hw::kBranchOff) == 0; }

constexpr std::uint32_t kVotes = offset(hw::kClockVotes);
void vote(const HalClock& clock) { change(kVotes, 0, clock.vote_mask); }
void unvote(const HalClock& clock) { change(kVotes, clock.vote_mask, 0); }
bool is_voted(const HalClock& clock) { return (read(kVotes) & clock.vote_mask) != 0; }

std::uint32_t block_of(const HalClock& clock) { return clock.reg & ~0xFFFu; }
void reset(const HalClock& clock, bool held) {
    change(block_of(clock), 1u << clock.index, held ? 1u << clock.index : 0);
}
bool is_reset(const HalClock& clock) { return (read(block_of(clock)) >> clock.index & 1) != 0; }

void configure(const HalClock& clock, std::uint32_t value) {
    change(clock.reg, hw::kBranchConfiguration, value << 4 & hw::kBranchConfiguration);
}
std::uint32_t configuration(const HalClock& clock) {
    return (read(clock.reg) & hw::kBranchConfiguration) >> 4;
}
void set_divider(const HalClock& clock, std::uint32_t divider) {
    const std::uint32_t field = divider > 1 ? divider - 1 : 0;
    change(clock.reg, hw::kBranchDivider, field << 8 & hw::kBranchDivider);
}
std::uint32_t divider(const HalClock& clock) {
    return ((read(clock.reg) & hw::kBranchDivider) >> 8) + 1;
}
void invert(const HalClock& clock, bool inverted) {
    change(clock.reg, hw::kBranchInvert, inverted ? hw::kBranchInvert : 0);
}

// ---- Domains

constexpr std::uint32_t kRatio = 1 << 13;

void configure_root(const HalDomain& domain, const HalMuxConfig& mux) {
    const std::uint32_t divider = mux.divider > 1 ? mux.divider - 1 : 0;
    const std::uint32_t ratio = mux.n != 0 ? kRatio : 0;
    write(domain.reg + hw::kRootM, mux.m);
    write(domain.reg + hw::kRootN, mux.n);
    write(domain.reg + hw::kRootD, mux.twice_d);
    write(domain.reg + hw::kRootConfiguration, ratio | mux.source << 8 | divider);
    write(domain.reg + hw::kRootCommand, 1);
}

HalMuxConfig root_configuration(const HalDomain& domain) {
    const std::uint32_t value = read(domain.reg + hw::kRootConfiguration);
    const std::uint32_t divider = value & 0x1F;
    HalMuxConfig mux;
    const std::uint32_t source = value >> 8 & 0x1F;
    mux.source = source != 0 ? source : std::uint32_t{kCrystal};
    mux.divider = divider != 0 ? divider + 1 : 0;
    if ((value & kRatio) != 0) {
        mux.m = read(domain.reg + hw::kRootM);
        mux.n = read(domain.reg + hw::kRootN);
        mux.twice_d = read(domain.reg + hw::kRootD);
    }
    return mux;
}

bool root_is_on(const HalDomain& domain) { return read(domain.reg) >> 31 == 0; }

// ---- Sources

constexpr std::uint32_t kRuns = 1u << 31;

bool runs(const HalSource& source) {
    for (std::uint32_t polls = 0; (read(source.reg) & kRuns) == 0; ++polls) {
        if (polls == kHalPolls) return false;
        busywait(1);
    }
    return true;
}

// The outputs that were open are kept while a source is off.
bool start(const HalSource& source, std::uint32_t mode, std::uint32_t* outputs) {
    change(source.reg + hw::kSourceControl, 0xFF, 1 | mode << 1);
    if (!runs(source)) return false;
    if (outputs != nullptr) write(source.reg + hw::kSourceOutputs, *outputs);
    return true;
}

void stop(const HalSource& source, std::uint32_t, std::uint32_t* outputs) {
    if (outputs != nullptr) *outputs = read(source.reg + hw::kSourceOutputs);
    write(source.reg + hw::kSourceOutputs, 0);
    change(source.reg + hw::kSourceControl, 1, 0);
}

void set_outputs(const HalSource& source, std::uint32_t selector) {
    constexpr struct {
        std::uint32_t close, bit;
    } kOutputs[] = {{kCloseMain, 1}, {kCloseAux, 2}, {kCloseEarly, 4}, {kCloseAll, kRuns}};
    for (const auto& output : kOutputs) {
        if (selector == output.close) change(source.reg + hw::kSourceOutputs, output.bit, 0);
        if (selector == output.close + 1) change(source.reg + hw::kSourceOutputs, 0, output.bit);
    }
}

bool configure_pll(const HalSource& source, const HalPllConfig& pll, HalPllChange how) {
    write(source.reg + hw::kSourceL, pll.l);
    write(source.reg + hw::kSourceM, pll.m);
    write(source.reg + hw::kSourceN, pll.n);
    write(source.reg + hw::kSourceFraction, pll.fraction[0]);
    write(source.reg + hw::kSourceFraction + 4, pll.fraction[1]);
    write(source.reg + hw::kSourceDividers,
          pll.pre_divider | pll.post_divider << 8 | pll.parent << 16);
    if (how == HalPllChange::kSlew) write(source.reg + hw::kSourceUpdate, 1);
    return true;
}

HalPllConfig pll_configuration(const HalSource& source) {
    const std::uint32_t dividers = read(source.reg + hw::kSourceDividers);
    const auto part = [=](unsigned shift) { return static_cast<std::uint8_t>(dividers >> shift); };
    return {.parent = part(16),
            .pre_divider = part(0),
            .post_divider = part(8),
            .l = read(source.reg + hw::kSourceL),
            .m = read(source.reg + hw::kSourceM),
            .n = read(source.reg + hw::kSourceN),
            .fraction = {read(source.reg + hw::kSourceFraction),
                         read(source.reg + hw::kSourceFraction + 4)}};
}

constexpr std::uint32_t kSourceVotes = offset(hw::kSourceVotes);
bool vote_source(const HalSource& source) {
    change(kSourceVotes, 0, source.vote_mask);
    return runs(source);
}
void unvote_source(const HalSource& source) { change(kSourceVotes, source.vote_mask, 0); }

// ---- Power domains

void enable_supply(const HalPowerDomain& domain) { change(domain.reg, 1, 1); }
void disable_supply(const HalPowerDomain& domain) { change(domain.reg, 1, 0); }
bool supply_is_enabled(const HalPowerDomain& domain) { return (read(domain.reg) & 1) != 0; }
bool supply_is_on(const HalPowerDomain& domain) { return read(domain.reg) >> 31 != 0; }

// ---- Measuring

constexpr std::uint32_t kPeriods = 0x8000;
constexpr std::uint32_t kCounterRuns = 1 << 20;
constexpr std::uint32_t kCounterDone = 1 << 25;
constexpr std::uint32_t kReferenceHz = 19'200'000;
constexpr std::uint32_t kLongestMeasureUs = 5000;

// An input's bits 16 to 19 tell which multiplexer it belongs to.
void select_input(std::uint32_t input) {
    if ((input >> 16 & 0xF) == kBehindProcessor) {
        write(offset(hw::kMeasureProcessor), input & 0xFFFF);
        write(offset(hw::kMeasureInput), hw::kProcessorInput);
    } else {
        write(offset(hw::kMeasureInput), input & 0xFFFF);
    }
}

}  // namespace

constinit const HalClockControl kPlainClock = {
    .enable = enable,
    .disable = disable,
    .is_enabled = is_enabled,
    .is_on = is_on,
    .reset = reset,
    .is_reset = is_reset,
    .configure = configure,
    .configuration = configuration,
    .set_divider = set_divider,
    .divider = divider,
    .invert = invert,
};
constinit const HalClockControl kSharedClock = {
    .enable = vote,
    .disable = unvote,
    .is_enabled = is_voted,
    .is_on = is_on,
    .reset = reset,
    .is_reset = is_reset,
    .configure = configure,
    .configuration = configuration,
};
constinit const HalDomainControl kRoot = {configure_root, root_configuration, root_is_on};
constinit const HalDomainControl kFixedRoot = {
    .configuration = root_configuration,
    .is_on = root_is_on,
};
constinit const HalSourceControl kPll = {
    .enable = start,
    .disable = stop,
    .outputs = set_outputs,
    .configure = configure_pll,
    .configuration = pll_configuration,
};
constinit const HalSourceControl kSharedPll = {
    .configuration = pll_configuration,
    .enable_vote = vote_source,
    .disable_vote = unvote_source,
};
constinit const HalPowerDomainControl kSupply = {enable_supply, disable_supply, supply_is_enabled,
                                                 supply_is_on};

void hal_set_base(std::uint32_t address) { base = address; }

std::uint32_t hal_measure(const HalClock& clock) {
    if (clock.debug_input == 0) return 0;
    if (clock.control->is_on != nullptr && !clock.control->is_on(clock)) return 0;
    const std::uint32_t before = read(offset(hw::kMeasureInput));
    select_input(clock.debug_input);
    write(offset(hw::kMeasureControl), 0);
    write(offset(hw::kMeasureControl), kCounterRuns | kPeriods);
    busywait(5);
    std::uint32_t status = read(offset(hw::kMeasureStatus));
    for (std::uint32_t us = 0; (status & kCounterDone) == 0 && us < kLongestMeasureUs; ++us) {
        busywait(1);
        status = read(offset(hw::kMeasureStatus));
    }
    write(offset(hw::kMeasureControl), 0);
    write(offset(hw::kMeasureInput), before);
    if ((status & kCounterDone) == 0) return 0;
    const std::uint64_t count = status & (kCounterDone - 1);
    return static_cast<std::uint32_t>(count * kReferenceHz / kPeriods);
}
