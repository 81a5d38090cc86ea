/*
 * Works out which board the module runs on and reports how often the chip slept without its
 * crystal. `current` points at one row of `platforms` and starts at the production row, so
 * `hsu_platform_get_info` has an answer before detection. `detect_platform` has to run before the
 * settings are read and the composition is chosen, as both depend on the row.
 */
#include "core/power/sleep/sleep.h"
#include "core/systemdrivers/chip/chip_info.h"
#include "core/systemdrivers/chip/platform_info.h"
#include "core/wiredconnectivity/hsusb/config/config.h"
#include "core/wiredconnectivity/hsusb/log/log.h"

namespace hsu {
namespace {

constexpr std::uint32_t kZiziType = 15;
constexpr std::uint32_t kSecondEmulatorType = 16;

// Indexed by `PlatformKind`, so each row must stand at the position of its kind.
Platform platforms[] = {
    {.kind = kProduction, .default_composition = 128},
    {.kind = 1},
    {.kind = 2},
    {.kind = 3},
    {.kind = kZizi, .default_composition = 0, .disables_ss_phy = true},
    {.kind = kSecondEmulator, .default_composition = 1},
};
Platform* current = &platforms[kProduction];

}  // namespace

void detect_platform() {
    DalDeviceHandle* device;
    PlatformInfo board;
    HSU_ASSERT(DalSys_DeviceAttach(kPlatformInfoId, &device) == kDalOk);
    HSU_ASSERT(dal_call(device, &PlatformInfoInterface::platform, &board) == kDalOk);
    // Any other board type leaves the production row in place. The choice must precede the version
    // query, which writes into the chosen row.
    if (board.type == kZiziType) current = &platforms[kZizi];
    if (board.type == kSecondEmulatorType) current = &platforms[kSecondEmulator];

    HSU_ASSERT(DalSys_DeviceAttach(kChipInfoId, &device) == kDalOk);
    HSU_ASSERT(dal_call(device, &ChipInfoInterface::version, &current->chip_version) == kDalOk);
    current->cleared_at_start = 0;
    hsu_conf_sel_comp_utils_update_default_comp_nv_value(current->default_composition);
}

}  // namespace hsu

hsu::Platform* hsu_platform_get_info() { return hsu::current; }

std::uint32_t hsu_platform_get_counter_xo_shutdown() {
    const std::uint32_t count = sleep_crystal_counts().at_full_voltage;
    HSU_LOG(kRegisters, "%s, XO_shutdown, no_vddmin_count %u", count);
    return count;
}

std::uint32_t hsu_platform_get_counter_vddmin() {
    const std::uint32_t count = sleep_crystal_counts().at_minimum_voltage;
    HSU_LOG(kRegisters, "%s, XO_shutdown, with_vddmin_count %u", count);
    return count;
}

void hsu_platform_log_xosd_and_vddmin_info() {
    // The snapshot only decides what to log; each function fetches its count again and may log a
    // newer one.
    const SleepCrystalCounts counts = sleep_crystal_counts();
    if (counts.at_full_voltage != 0) hsu_platform_get_counter_xo_shutdown();
    if (counts.at_minimum_voltage != 0) hsu_platform_get_counter_vddmin();
}
