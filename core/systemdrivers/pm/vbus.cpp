/*
 * Passes the USB supply's present state, read from the power chip, to a single callback, at
 * registration and again whenever the line interrupts.
 */
#include "core/systemdrivers/pm/vbus.h"

#include "platform/hw/interrupts.h"
#include "platform/hw/pmic.h"
#include "platform/hw/usb.h"

namespace {

void (*listener)(std::uint32_t present);

void report(void*) {
    std::uint8_t present = 0;
    pm_comm_read_byte(hw::kPmicSlave, hw::kPmicVbus, &present);
    listener(present);
}

}  // namespace

pm_err_flag pmapp_usb_vbus_status_register(void (*callback)(std::uint32_t present)) {
    if (callback == nullptr) return kPmNullPointer;
    // Set before the interrupt is registered, because report calls it without a check.
    listener = callback;
    hw::interrupt_register(hw::kVbusLine, report, nullptr, hw::Trigger::kRisingEdge);
    hw::interrupt_clear(hw::kVbusLine);  // earlier changes are part of the present state
    report(nullptr);
    return kPmOk;
}
