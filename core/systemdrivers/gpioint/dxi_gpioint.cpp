/*
 * Forwards plain calls for pins to the driver through one device handle and turns its results into
 * the codes of dxi. `dxi_gpioint` attaches the handle and then starts the requests of modules;
 * until it has, the calls answer `kFailed`.
 */
#include "core/systemdrivers/gpioint/dxi_gpioint.h"

#include "core/kernel/dxi/dxi.h"
#include "core/systemdrivers/gpioint/gpioint.h"
#include "core/systemdrivers/gpioint/requests.h"

namespace {

DalDeviceHandle* g_device;

template <typename Operation, typename... Arguments>
int call_if(bool is_sound, Operation operation, Arguments... arguments) {
    // Checked before the arguments, so a bad trigger before the start answers -1, not -2.
    if (g_device == nullptr) return dxi::kFailed;
    if (!is_sound) return dxi::kBadParameter;
    return dal_call(g_device, operation, arguments...) == kDalOk ? 0 : dxi::kFailed;
}

template <typename Operation>
int call(Operation operation, std::uint32_t pin) {
    return call_if(true, operation, pin);
}

}  // namespace

int dxi_gpioint() {
    // A second start keeps the handle and must not set up the mutex and timer of the requests
    // again.
    if (g_device != nullptr) return 1;
    if (DalSys_DeviceAttach(kGpioIntId, &g_device) != kDalOk) return 0;
    gpioint_start_requests();
    return 1;
}

bool dxi_gpioint_is_ready() { return g_device != nullptr; }

int dxi_GPIOINT_Register_Interrupt(std::uint32_t pin, dxi_GPIOINT_Routine routine,
                                   std::uint32_t parameter, std::uint32_t trigger) {
    // Trigger 5 or a null routine ends here with -2; a pin out of range is left to the driver,
    // whose refusal becomes -1.
    return call_if(trigger <= kGpioIntBothEdges && routine != nullptr,
                   &GpioIntInterface::register_isr, pin, trigger, routine, parameter);
}

int dxi_GPIOINT_Deregister_Interrupt(std::uint32_t pin) {
    return call(&GpioIntInterface::deregister_isr, pin);
}

int dxi_GPIOINT_Set_Trigger(std::uint32_t pin, std::uint32_t trigger) {
    return call_if(trigger <= kGpioIntBothEdges, &GpioIntInterface::set_trigger, pin, trigger);
}

int dxi_GPIOINT_Enable_Interrupt(std::uint32_t pin) { return call(&GpioIntInterface::enable, pin); }

int dxi_GPIOINT_Disable_Interrupt(std::uint32_t pin) {
    return call(&GpioIntInterface::disable, pin);
}

int dxi_GPIOINT_Trigger_Interrupt(std::uint32_t pin) {
    return call(&GpioIntInterface::trigger, pin);
}

int dxi_GPIOINT_Is_Interrupt_Pending(std::uint32_t pin, std::uint32_t* is_pending) {
    return call_if(is_pending != nullptr, &GpioIntInterface::is_pending, pin, is_pending);
}
