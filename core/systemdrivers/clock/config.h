// What the board says about its clocks: the structures behind the properties in clock.device.
#pragma once

#include <cstdint>

#include "core/systemdrivers/vcs/corners.h"
#include "core/systemdrivers/vcs/hw_version.h"

// ---- Sources

inline constexpr std::uint32_t kClockSourceCount = 23;
enum ClockSourceId : std::uint8_t {
    kNoSource = 0,
    kCrystal = 1,
    kPll0 = 2,    // 800 MHz, shared with other processors
    kBusPll = 3,  // the power manager's
    kCpuPll = 12,
    kExternalSource = 14,  // and the three behind it
};
inline constexpr std::uint32_t kExternalSources = 4;

// How a PLL makes its frequency: parent / pre * (l + m / n + fraction / 2^40) / post.
struct HalPllConfig {
    std::uint8_t parent = kNoSource;
    std::uint8_t pre_divider = 1;
    std::uint8_t post_divider = 1;
    std::uint32_t l = 0;
    std::uint32_t m = 0;
    std::uint32_t n = 0;
    std::uint32_t fraction[2] = {};  // the lower 32 bits come first

    constexpr bool is_fractional() const { return fraction[0] != 0 || fraction[1] != 0; }
    constexpr bool operator==(const HalPllConfig&) const = default;
};

struct ClockSourceFreqConfigType {
    std::uint32_t hz;  // 0 ends a list
    HalPllConfig pll;
    std::uint8_t corner;
};

// What a PLL is started with when it is set up for the first time.
struct ClockSourceCalibrationType {
    ClockSourceFreqConfigType start;  // a frequency of 0 ends a list
    ClockHWVersionType chips;
};

enum ClockSourceBoardFlag : std::uint32_t {
    kSourceVote = 0x1,  // shared: enabled by a vote
    kSourceMainOutput = 0x2,
    kSourceAuxOutput = 0x4,
    kSourceEarlyOutput = 0x8,
};

struct ClockSourceConfigType {
    std::uint8_t id;  // 0 ends the list
    const char* name;
    std::uint32_t flags;
    const ClockSourceFreqConfigType* frequencies;
    const ClockSourceCalibrationType* calibrations;
    std::uint32_t enable_mode;
};

// ---- Domains

struct HalMuxConfig {
    std::uint8_t source = kNoSource;
    std::uint8_t divider = 0;  // twice the divider: 3 is 1.5; up to 2: none
    std::uint16_t m = 0;       // times m / n, when n is not 0
    std::uint16_t n = 0;
    std::uint16_t twice_d = 0;
};

struct ClockMuxConfigType {
    std::uint32_t hz;  // 0 ends a plan
    HalMuxConfig mux;
    std::uint8_t corner;
    ClockHWVersionType chips = {};
    const ClockSourceFreqConfigType* source = nullptr;  // what the source has to run at; null: any
};

// ---- Flags of nodes, from "ClockInitFlags"

enum ClockNodeType : std::uint8_t {
    kClockNode = 1,
    kDomainNode = 2,  // named after one of its clocks
    kSourceNode = 3,
    kPowerDomainNode = 4,
};
struct ClockInitFlag {
    std::uint8_t type;  // 0 ends the list
    const char* name;
    std::uint32_t flags;
};

enum ClockFlag : std::uint32_t {
    kClockLogEnable = 0x1,
    kClockLogFrequency = 0x2,
    kClockLogDivider = 0x4,
    kClockLogReset = 0x8,
    kClockLogInvert = 0x10,
    kClockNeverOff = 0x100,
    kClockSuppressible = 0x200,
    kClockInternal = 0x4000,  // no client may touch it
};
enum ClockDomainFlag : std::uint32_t {
    kDomainSuppressible = 0x200,
    kDomainNoVoltage = 0x400,
    kDomainOwnsConfig = 0x800,
    kDomainWaitsForRoot = 0x100000,
};
enum ClockSourceFlag : std::uint32_t {
    kSourceLogEnable = 0x1,
    kSourceLogFrequency = 0x2,
    kSourceNeverOff = 0x100,
    kSourceReprogrammable = 0x8000,  // also while it runs
    kSourceConfigured = 0x10000,
    kSourceExternal = 0x20000,   // its callers see to everything around it
    kSourceUntouched = 0x40000,  // never switched here
    kSourceNotEmulated = 0x80000,
};
enum ClockPowerDomainFlag : std::uint32_t { kPowerDomainLog = 0x1, kPowerDomainNeverOff = 0x100 };

enum ClockGlobalFlag : std::uint32_t {
    kLogEnable = 0x1,
    kLogFrequency = 0x2,
    kLogDivider = 0x4,
    kLogReset = 0x8,
    kLogSources = 0x10,
    kLogPowerDomains = 0x20,
    kLogSwitchedSources = 0x80,
    kClocksNeverOff = 0x100,
    kSourcesNeverOff = 0x200,
    kPowerDomainsNeverOff = 0x400,
    kLogInvert = 0x1000,
};
struct ClockLogDefaults {
    std::uint32_t log_bytes;
    std::uint32_t flags;
    std::uint32_t self_test_log_bytes;  // 0: 0x10000
    bool self_test;                     // at the start
};

// ---- The processor

struct ClockCpuConfigType {
    ClockHWVersionType chips;
    std::uint32_t lowest;  // indexes of `levels`
    std::uint32_t highest;
    const std::uint32_t* levels;  // indexes of the plan, from the lowest frequency up
    std::uint32_t initial;        // index of `levels`
};

struct ClockImageBSPType {
    bool scaling;
    const ClockMuxConfigType* plan;
    const ClockCpuConfigType* configs;
    std::uint32_t config_count;
    std::uint32_t rail_data;    // for the client on the rail
    std::uint8_t query_byte;    // what `kClockCpuBoardByte` answers
    const char* rail;           // a resource that takes corners
    std::uint32_t sleep_level;  // the last three are indexes of `levels`
    std::uint32_t boot_level;
    std::uint32_t run_level;
    const char* clock;
    bool self_test;
    std::uint32_t self_test_log_bytes;
};
