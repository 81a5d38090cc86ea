/*
 * Switches the PHY's supply through the power manager and a pin, and keeps track of VBUS. A VBUS
 * notice may come in any context, so it is only queued; the task then drops repeats, wakes the
 * controller, stores the new state and passes the event to the interrupt code.
 */
#include <optional>
#include <utility>

#include "core/systemdrivers/pm/vbus.h"
#include "core/systemdrivers/tlmm/tlmm.h"
#include "core/wiredconnectivity/hsusb/bus/power.h"
#include "core/wiredconnectivity/hsusb/bus/state.h"
#include "core/wiredconnectivity/hsusb/os/records.h"
#include "core/wiredconnectivity/hsusb/os/task.h"

using namespace hsu;

namespace {

constexpr std::uint32_t kPhySupplyPin = 0x2007C1D0;
enum PmicMode : std::uint32_t { kOff = 0, kActive = 1 };

struct {
    npa_client* pmic;  // null where the hardware is emulated
    DalDeviceHandle* pins;
    bool is_on;
    // Empty until the first notice, which therefore is not taken for a repeat even if it says that
    // VBUS is absent. Until then, VBUS counts as absent.
    std::optional<bool> vbus;
} g;

void configure_supply_pin() {
    HSU_ASSERT(dal_call(g.pins, &TlmmInterface::configure, kPhySupplyPin, 1) == kDalOk);
}

void drive_supply_pin(bool high) {
    HSU_ASSERT(dal_call(g.pins, &TlmmInterface::drive, kPhySupplyPin, high) == kDalOk);
}

void hsusb_vregmgr_vbus_callback_al_queued(void* argument) {
    const bool present = argument != nullptr;
    if (g.vbus == present) {
        HSU_LOG(kBus,
                present ? "%s, high_pmic_usb_vbus, dupe_filtered, core_index %u"
                        : "%s, low_pmic_usb_vbus, dupe_filtered, core_index %u",
                kPrimaryCore);
        return count_event(present ? kVbusHighAgain : kVbusLowAgain);
    }
    // Requested while g.vbus still holds the former state, because the exit path consults it. As a
    // software vote it is not discarded when VBUS is absent.
    hsu_os_bus_lpm_exit_req(kPrimaryCore, kUsbVoteBySoftware);
    HSU_LOG(
        kBus,
        present ? "%s, high_pmic_usb_vbus, core_index %u" : "%s, low_pmic_usb_vbus, core_index %u",
        kPrimaryCore);
    g.vbus = present;
    inject_vbus_event(kPrimaryCore, present ? kUsbVbusPresent : kUsbVbusGone);
}

}  // namespace

void hsu_vregmgr_init() {
    if (hsu_platform_get_info()->kind == kZizi) return;
    g.pmic =
        npa_create_sync_client("/pmic/client/usb_hs1", "hsusb", NPA_CLIENT_REQUIRED, 0, nullptr);
    HSU_ASSERT(g.pmic != nullptr && DalSys_DeviceAttach(kTlmmId, &g.pins) == kDalOk);
}

void hsu_vregmgr_turn_on(std::uint32_t regulator) {
    if (g.pmic == nullptr || regulator != 0) return;
    // The power request is made only on a change, but the pin is configured and driven on each
    // call.
    if (!std::exchange(g.is_on, true)) {
        hsu_npa_issue_required_request(g.pmic, kActive);
        HSU_LOG(kRegisters, "%s, pmic_npa_mode_id_usb_hs_peri_lpm_0_active, vreg_id %u", regulator);
    }
    configure_supply_pin();
    drive_supply_pin(true);
}

void hsu_vregmgr_turn_off(std::uint32_t regulator) {
    // The flag is set only where g.pmic exists, so this test also covers emulated hardware.
    if (regulator != 0 || !std::exchange(g.is_on, false)) return;
    // The pin goes low before the power request is withdrawn, the reverse of switching on.
    drive_supply_pin(false);
    configure_supply_pin();
    hsu_npa_issue_required_request(g.pmic, kOff);
    HSU_LOG(kRegisters, "%s, pmic_npa_mode_id_usb_power_off, vreg_id %u", regulator);
}

void hsu_vregmgr_pmic_vbus_register() {
    HSU_ASSERT(pmapp_usb_vbus_status_register(hsusb_vregmgr_vbus_callback) == kPmOk);
}

void hsusb_vregmgr_vbus_callback(std::uint32_t present) {
    // The number itself travels as the pointer and is not dereferenced: 0 arrives as null, meaning
    // absent, and any other value means present.
    hsu_al_task_enqueue_cmd(hsusb_vregmgr_vbus_callback_al_queued,
                            reinterpret_cast<void*>(present));
}

bool hsu_vregmgr_vbus_is_present() { return g.vbus.value_or(false); }
