// Pins and their interrupts.
#include "core/systemdrivers/gpioint/dxi_gpioint.h"
#include "core/systemdrivers/gpioint/requests.h"
#include "core/systemdrivers/tlmm/dxi_tlmm.h"
#include "core/systemdrivers/tlmm/requests.h"
#include "m2m/sdk/library/module.h"

using module::request;

int dxi_TLMM_Get_Gpio_ID(const dxi_TLMM_Config* config, std::uint16_t* id) {
    return request(kDxiTlmmGetId, config, id);
}
int dxi_TLMM_Release_Gpio_ID(const dxi_TLMM_Config* config, std::uint16_t id) {
    return request(kDxiTlmmReleaseId, config, id);
}
int dxi_TLMM_Config_Gpio(std::uint16_t id, const dxi_TLMM_Config* config) {
    return request(kDxiTlmmConfigure, id, config);
}
int dxi_TLMM_Drive_Gpio(std::uint16_t id, std::uint32_t pin, std::uint32_t value) {
    return request(kDxiTlmmDrive, id, pin, value);
}
int dxi_TLMM_Read_Gpio(std::uint16_t id, std::uint32_t pin) {
    int level = 0;
    const int result = request(kDxiTlmmRead, id, pin, &level);
    return result == 0 ? level : result;
}

int dxi_GPIOINT_Register_Interrupt(std::uint32_t pin, dxi_GPIOINT_Routine routine,
                                   std::uint32_t parameter, std::uint32_t trigger) {
    return request(kDxiGpioIntRegister, 0, pin, routine, parameter, trigger);
}
int dxi_GPIOINT_Deregister_Interrupt(std::uint32_t pin) {
    return request(kDxiGpioIntDeregister, 0, pin);
}
int dxi_GPIOINT_Set_Trigger(std::uint32_t pin, std::uint32_t trigger) {
    return request(kDxiGpioIntSetTrigger, 0, pin, trigger);
}
int dxi_GPIOINT_Enable_Interrupt(std::uint32_t pin) { return request(kDxiGpioIntEnable, 0, pin); }
int dxi_GPIOINT_Disable_Interrupt(std::uint32_t pin) { return request(kDxiGpioIntDisable, 0, pin); }
int dxi_GPIOINT_Trigger_Interrupt(std::uint32_t pin) { return request(kDxiGpioIntTrigger, 0, pin); }
int dxi_GPIOINT_Is_Interrupt_Pending(std::uint32_t pin, std::uint32_t* is_pending) {
    return request(kDxiGpioIntIsPending, 0, pin, is_pending);
}
