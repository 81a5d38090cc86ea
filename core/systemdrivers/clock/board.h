// The clocks of this board. All frequencies are made from the 19.2 MHz crystal.
#pragma once

#include "core/systemdrivers/clock/config.h"

// ---- Sources

inline constexpr ClockSourceFreqConfigType kCrystalFrequencies[] = {{19'200'000, {}, kCornerOff},
                                                                    {}};
// The output is the parent times l + m/n: 19.2 MHz x (41 + 2/3) = 800 MHz. An empty row ends the
// list.
inline constexpr ClockSourceFreqConfigType kPll0Frequencies[] = {
    {800'000'000, {.parent = kCrystal, .l = 41, .m = 2, .n = 3}, kCornerLow}, {}};
// 19.2 MHz x (20 + 5/6) = 400 MHz.
inline constexpr ClockSourceFreqConfigType kBusPllFrequencies[] = {
    {400'000'000, {.parent = kCrystal, .l = 20, .m = 5, .n = 6}, kCornerOff}, {}};
// Whole multiples of the crystal: 57, 62 and 68 times 19.2 MHz. kCpuPlan points at these rows by
// index, so a row put in between changes what its last entries mean.
inline constexpr ClockSourceFreqConfigType kCpuPllFrequencies[] = {
    {1'094'400'000, {.parent = kCrystal, .l = 57}, kCornerNominal},
    {1'190'400'000, {.parent = kCrystal, .l = 62}, kCornerNominalPlus},
    {1'305'600'000, {.parent = kCrystal, .l = 68}, kCornerTurbo},
    {}};
// 50 x 19.2 MHz = 960 MHz, which is not among the operating frequencies above.
inline constexpr ClockSourceCalibrationType kCpuPllCalibrations[] = {
    {{960'000'000, {.parent = kCrystal, .l = 50}, kCornerNominal}, {}}, {}};

// The external inputs have no frequency list because the caller of select_external_source states
// the rate; their ids follow kExternalSource in the order of the inputs.
inline constexpr ClockSourceConfigType kClockSources[] = {
    {kCrystal, "xo", 0, kCrystalFrequencies, nullptr, 0},
    {kPll0, "gpll0", kSourceVote, kPll0Frequencies, nullptr, 0},
    {kBusPll, "bus_pll", 0, kBusPllFrequencies, nullptr, 0},
    {kCpuPll, "cpu_pll", kSourceMainOutput, kCpuPllFrequencies, kCpuPllCalibrations, 0},
    {kExternalSource, "external0", 0, nullptr, nullptr, 0},
    {kExternalSource + 1, "external1", 0, nullptr, nullptr, 0},
    {kExternalSource + 2, "external2", 0, nullptr, nullptr, 0},
    {kExternalSource + 3, "external3", 0, nullptr, nullptr, 0},
    {}};

// ---- Plans of the devices' domains

inline constexpr ClockMuxConfigType kUsbPlan[] = {
    {19'200'000, {.source = kCrystal}, kCornerLow},
    {80'000'000, {.source = kPll0, .divider = 20}, kCornerLow},
    {133'333'333, {.source = kPll0, .divider = 12}, kCornerLowPlus},
    {177'777'777, {.source = kPll0, .divider = 9}, kCornerNominal},
    {}};
// Dividers count halves, which also allows steps such as 4.5. Here 32 divides by 16 and gives 800
// / 16 = 50 MHz; 10 divides by 5 and gives 160 MHz. A row without a divider passes its source
// undivided.
inline constexpr ClockMuxConfigType kCryptoPlan[] = {
    {19'200'000, {.source = kCrystal}, kCornerLow},
    {50'000'000, {.source = kPll0, .divider = 32}, kCornerLow},
    {100'000'000, {.source = kPll0, .divider = 16}, kCornerLowPlus},
    {160'000'000, {.source = kPll0, .divider = 10}, kCornerNominal},
    {}};
// The m/n counter scales the source: 800 MHz x 72 / 31,250 = 1,843,200 Hz, sixteen times 115,200
// baud. With twice_d equal to n the output is high for half of each period.
inline constexpr ClockMuxConfigType kUartPlan[] = {
    {1'843'200, {.source = kPll0, .m = 72, .n = 31'250, .twice_d = 31'250}, kCornerLow},
    {7'372'800, {.source = kPll0, .m = 288, .n = 31'250, .twice_d = 31'250}, kCornerLow},
    {19'200'000, {.source = kCrystal}, kCornerLow},
    {48'000'000, {.source = kPll0, .m = 3, .n = 50, .twice_d = 50}, kCornerLowPlus},
    {64'000'000, {.source = kPll0, .m = 2, .n = 25, .twice_d = 25}, kCornerNominal},
    {}};
// Divider and counter combine: 800 MHz / 16 x 1/2 = 25 MHz.
inline constexpr ClockMuxConfigType kSerialPlan[] = {
    {9'600'000, {.source = kCrystal, .divider = 4}, kCornerLow},
    {19'200'000, {.source = kCrystal}, kCornerLow},
    {25'000'000, {.source = kPll0, .divider = 32, .m = 1, .n = 2, .twice_d = 2}, kCornerLow},
    {50'000'000, {.source = kPll0, .divider = 32}, kCornerNominal},
    {}};

// Up to which frequency of a UART's clock a corner does.
inline constexpr ClockMuxConfigType kUartCorners[] = {
    {19'200'000, {}, kCornerLow}, {48'000'000, {}, kCornerLowPlus}, {}};

// ---- The processor

inline constexpr char kCpuClock[] = "cpu_clk";

// kCpuLevels refers to rows by position, so their order matters. The three fastest take the
// processor's PLL undivided, and each points at the PLL frequency it needs, with the same rate and
// corner. The slower ones divide kPll0, which keeps its one frequency: 800 MHz with divider 8 is
// 200 MHz.
inline constexpr ClockMuxConfigType kCpuPlan[] = {
    {200'000'000, {.source = kPll0, .divider = 8}, kCornerLow},
    {400'000'000, {.source = kPll0, .divider = 4}, kCornerLow},
    {800'000'000, {.source = kPll0}, kCornerLowPlus},
    {1'094'400'000, {.source = kCpuPll}, kCornerNominal, {}, &kCpuPllFrequencies[0]},
    {1'190'400'000, {.source = kCpuPll}, kCornerNominalPlus, {}, &kCpuPllFrequencies[1]},
    {1'305'600'000, {.source = kCpuPll}, kCornerTurbo, {}, &kCpuPllFrequencies[2]},
    {}};
inline constexpr std::uint32_t kCpuLevels[] = {0, 1, 2, 3, 4, 5};
inline constexpr ClockCpuConfigType kCpuConfigs[] = {
    {.chips = {}, .lowest = 0, .highest = 5, .levels = kCpuLevels, .initial = 5}};

// By way of kCpuLevels, sleep level 1 is 400 MHz and boot level 2 is 800 MHz, both from kPll0; run
// level 5 is 1,305.6 MHz from kCpuPll.
inline constexpr ClockImageBSPType kClockImage = {
    .scaling = true,
    .plan = kCpuPlan,
    .configs = kCpuConfigs,
    .config_count = 1,
    .rail_data = 0,
    .query_byte = 0,
    .rail = "/vdd/cpu",
    .sleep_level = 1,
    .boot_level = 2,
    .run_level = 5,
    .clock = kCpuClock,
    .self_test = false,
    .self_test_log_bytes = 0,
};

// ---- What is special

inline constexpr ClockInitFlag kClockFlags[] = {
    {kClockNode, kCpuClock, kClockInternal | kClockSuppressible},
    {kDomainNode, kCpuClock, kDomainNoVoltage},
    {kDomainNode, "gcc_usb_hs_system_clk", kDomainWaitsForRoot},
    {kSourceNode, "bus_pll", kSourceUntouched},
    {kSourceNode, "cpu_pll", kSourceReprogrammable | kSourceNotEmulated},
    {kSourceNode, "external0", kSourceUntouched},
    {kSourceNode, "external1", kSourceUntouched},
    {kSourceNode, "external2", kSourceUntouched},
    {kSourceNode, "external3", kSourceUntouched},
    {}};

inline constexpr ClockLogDefaults kClockLogs = {
    .log_bytes = 4096,
    .flags = kLogEnable | kLogFrequency,
    .self_test_log_bytes = 0,
    .self_test = false,
};
