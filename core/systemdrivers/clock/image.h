// The processor's own clock, and the crystal.
#pragma once

#include "core/systemdrivers/clock/nodes.h"

enum ClockImageFlag : std::uint32_t {
    kCpuTestMode = 0x8,         // "/clk/cpu.test" decides
    kCpuScalingDisabled = 0x10  // always the highest level
};

struct ClockImageCtxt {
    ClockNode* clock;
    const ClockMuxConfigType* config;  // the present level; null: not started yet
    ClockHWVersionType chips;
    std::uint32_t lowest;  // indexes of `levels`
    std::uint32_t highest;
    const std::uint32_t* levels;
    std::uint32_t initial;
    const ClockMuxConfigType* saved;  // while the processor sleeps
    std::uint32_t flags;              // `ClockImageFlag`
    npa_client* impulse;              // on "/clk/cpu"
    const ClockImageBSPType* board;
    ULogHandle test_log;
    std::uint32_t test_log_bytes;
    bool test_at_start;
    npa_client* rail;

    const ClockMuxConfigType& level(std::uint32_t index) const {
        return board->plan[levels[index]];
    }
};
extern ClockImageCtxt clock_image;

constexpr std::uint32_t clock_khz(const ClockMuxConfigType& config) { return config.hz / 1000; }

// ---- cpu.cpp

// The first level at or above the frequency, else the highest.
const ClockMuxConfigType& clock_cpu_level_for(std::uint32_t khz);
// The highest level that needs no more than the corner and is no faster; null: none does.
const ClockMuxConfigType* clock_cpu_level_at(std::uint32_t corner,
                                             std::uint32_t most_khz = kNpaNoLimit);
// Takes the driver's mutex. 0 or -3.
int clock_cpu_switch(const ClockMuxConfigType& config);

int clock_processor_sleep(DalDeviceHandle*, std::uint32_t mode, std::uint32_t flags);
int clock_processor_restore(DalDeviceHandle*);

// ---- cpu_resource.cpp

void clock_cpu_define();
int clock_processor_at_voltage(DalDeviceHandle*, std::uint32_t enable, std::uint32_t* hz);

// ---- The other resources

void clock_crystal_define();             // crystal.cpp
void clock_remote_define();              // remote.cpp
void clock_allow_scaling(bool allowed);  // likewise; nothing before the start is over
void clock_cpu_self_test();              // cpu_self_check.cpp; without the mutex
