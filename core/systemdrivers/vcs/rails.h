// The rails as power resources.
#pragma once

#include "core/debugtools/ulog/ulog.h"
#include "core/power/npa/query.h"
#include "core/power/npa/remote.h"
#include "core/systemdrivers/vcs/config.h"

struct VcsRail {
    // Why the rail is still held for the start.
    enum Hold : std::uint8_t { kUntilCpr = 0x10, kForGood = 0x04 };
    enum Pin : std::uint8_t { kNoScaling = 0x04 };
    static constexpr std::uint32_t kRequired = 0;  // indexes of `dependencies`
    static constexpr std::uint32_t kSuppressible = 1;
    static constexpr std::uint32_t kDependencies = 2;

    const VcsRailConfig* config = nullptr;
    const VcsRailLimits* limits = nullptr;
    std::uint32_t corner = 0;
    std::uint32_t microvolts = 0;  // 0: unknown
    std::uint32_t minimum = 0;     // raised by the local floor
    std::uint32_t saved_minimum = 0;
    const VcsVoltage* entries[kCornerCount] = {};  // by corner, when the rail has a voltage table
    std::uint8_t holds = 0;
    std::uint8_t pins = 0;
    // For a rail that this processor switches itself. 0 on success.
    int (*set_voltage)(VcsRail& rail, std::uint32_t corner) = nullptr;

    npa_resource_definition resource;
    npa_node_dependency dependencies[kDependencies];
    npa_node_definition node;
    npa_resource_definition floor;
    npa_node_dependency floor_dependency;
    npa_node_definition floor_node;
    npa_remote_definition remote_floor;
    npa_remote_definition remote_level;

    npa_client* impulse = nullptr;
    npa_client* thermal = nullptr;
    npa_client* own = nullptr;  // the driver's vote
};

extern ULogHandle vcs_log;

// Chooses the limits that fit the chip and fills the record. -1: none do.
int vcs_rail_prepare(VcsRail& rail, const VcsRailConfig& config, const ChipVersion& chip);
void vcs_rail_define(VcsRail& rail);  // the resources; the record must live on

void vcs_rail_release_hold(VcsRail& rail);   // `vcs_cpr`
void vcs_rail_release_floor(VcsRail& rail);  // `vcs_thermal`

// The lowest corner at or above `corner` that the rail has. 0 stays 0.
std::uint32_t vcs_rail_carry(const VcsRail& rail, std::uint32_t corner);

// The functions of the resources.
std::uint32_t vcs_rail_set(npa_resource* resource, npa_client* client, std::uint32_t state);
std::uint32_t vcs_floor_set(npa_resource* resource, npa_client* client, std::uint32_t state);
std::uint32_t vcs_rail_query(npa_resource* resource, std::uint32_t id, npa_query_result* result);
