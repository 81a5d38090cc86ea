// The device "VCS": the voltage rails. Whoever needs a voltage votes for a corner (corners.h):
//
//     npa_client* rail =
//         npa_create_sync_client("/vdd/cx", "my driver", NPA_CLIENT_REQUIRED, 0, nullptr);
//     npa_issue_scalar_request(rail, kCornerNominal);
//
// A rail keeps to its limits and hands the corner on to the power manager.
#pragma once

#include <cstdint>

#include "core/systemdrivers/dal/driver.h"

inline constexpr int kVcsBadArgument = -24;
inline constexpr int kVcsNotSupported = -42;
inline constexpr int kVcsNoResource = -3;

struct VcsInterface {
    DalDeviceInterface common;
    int (*unsupported[2])(DalDeviceHandle*);
    // Votes on the rail with that id (1 logic, 2 memory) for the driver itself, while the processor
    // runs.
    int (*set_corner)(DalDeviceHandle*, std::uint32_t rail, std::uint32_t corner);
};

extern const DalDriverInfo vcs_driver;

// What the rails answer to `npa_query_by_name`. Entries are those of the rail's voltage table; this
// board leaves voltages to the power manager and has none.
enum VcsQuery : std::uint32_t {
    kVcsEntryCount = 4096,
    kVcsVoltage = 4097,  // in microvolts, 0: unknown
    kVcsCorner = 4098,
    kVcsEntryCorner = 4099,  // + n, n below 32
    kVcsEntryVoltage = 4131,
    kVcsEntryWord = 4163,
};

// ---- Rows of the start-up table

void vcs_init();          // `vcs`: attaches the device
void vcs_cpr_init();      // `vcs_cpr`: the rails may follow their clients
void vcs_thermal_init();  // `vcs_thermal`: the temperature is known, the start's floor may go
