// What the board says about its rails.
#pragma once

#include "core/power/rpm/rpm.h"
#include "core/systemdrivers/vcs/corners.h"
#include "core/systemdrivers/vcs/hw_version.h"

struct VcsVoltage {
    std::uint8_t corner;
    std::uint32_t microvolts;
    std::uint32_t word;
};

// Of one kind of chip. Corners.
struct VcsRailLimits {
    std::uint8_t minimum;  // of a rail that is on
    std::uint8_t maximum;
    std::uint8_t initial;                  // as the boot loader leaves it
    std::uint8_t thermal;                  // held until the temperature is known; 0: nothing is
    const VcsVoltage* voltages = nullptr;  // the corners that the rail has; none: all
    std::uint32_t voltage_count = 0;
    ClockHWVersionType chips = {.max_major = 255, .max_minor = 255};
};

// A resource that a rail stands on: of the power manager, or local when it has no type.
struct VcsRemote {
    const char* name;
    rpm_remote remote;

    constexpr bool is_rpm() const { return remote.type != 0; }
};

struct VcsRailConfig {
    std::uint8_t id;  // 1 logic, 2 memory
    const char* name;
    const VcsRailLimits* limits;
    std::uint32_t limits_count;
    VcsRemote floor;  // a local one is defined by the rail itself
    VcsRemote level;  // a local one belongs to somebody else and takes corners
    bool released_by_cpr;
    bool scales;  // false: always at its maximum
};

struct VcsConfig {
    const VcsRailConfig* rails;
    std::uint32_t count;
};
