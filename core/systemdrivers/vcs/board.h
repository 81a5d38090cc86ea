// The rails of this board. Their voltages are the power manager's business.
#pragma once

#include "core/systemdrivers/vcs/config.h"

// Fits every family and chip id. Without a voltage table each corner from the minimum up is
// accepted and the voltage stays unknown.
inline constexpr VcsRailLimits kVcsLimits[] = {
    {.minimum = kCornerLow, .maximum = kCornerTurbo, .initial = kCornerNominal, .thermal = 0}};

inline constexpr std::uint32_t kVcsLevelKey = rpm_name("vlvl");
inline constexpr std::uint32_t kVcsFloorKey = rpm_name("vfl");

// Both remotes have a type, so level and floor go to the power manager and no local floor is
// defined.
inline constexpr VcsRailConfig kVcsRails[] = {
    {.id = 1,
     .name = "/vdd/cx",
     .limits = kVcsLimits,
     .limits_count = 1,
     .floor = {"/vdd/cx/active_floor", {rpm_name("smpa"), 3, kVcsFloorKey}},
     .level = {"/vdd/cx/vlvl", {rpm_name("smpa"), 3, kVcsLevelKey}},
     .released_by_cpr = false,
     .scales = true},
    {.id = 2,
     .name = "/vdd/mx",
     .limits = kVcsLimits,
     .limits_count = 1,
     .floor = {"/vdd/mx/active_floor", {rpm_name("ldoa"), 12, kVcsFloorKey}},
     .level = {"/vdd/mx/vlvl", {rpm_name("ldoa"), 12, kVcsLevelKey}},
     .released_by_cpr = false,
     .scales = true},
};

// The count must match the rows above, as the driver walks exactly that many.
inline constexpr VcsConfig kVcsBoard = {kVcsRails, 2};
