// Interrupts of pins, for code in the image and, through their library, for customer modules.
// All calls answer 0; -1 when the driver refuses or the service has not started; -2 for a trigger
// that does not exist or a null pointer.
#pragma once

#include <cstdint>

enum : std::uint32_t {
    kGpioIntHigh,
    kGpioIntLow,
    kGpioIntRising,
    kGpioIntFalling,
    kGpioIntBothEdges,
};

// One of the image runs in the interrupt, one of a module in its callback thread.
using dxi_GPIOINT_Routine = void (*)(std::uint32_t parameter);

// Enables it, too. A pin has one routine; the same again takes the new parameter and trigger.
int dxi_GPIOINT_Register_Interrupt(std::uint32_t pin, dxi_GPIOINT_Routine routine,
                                   std::uint32_t parameter, std::uint32_t trigger);
int dxi_GPIOINT_Deregister_Interrupt(std::uint32_t pin);
int dxi_GPIOINT_Set_Trigger(std::uint32_t pin, std::uint32_t trigger);

// These may be called in an interrupt. An edge at a disabled pin stays pending until it is enabled.
int dxi_GPIOINT_Enable_Interrupt(std::uint32_t pin);
int dxi_GPIOINT_Disable_Interrupt(std::uint32_t pin);
int dxi_GPIOINT_Trigger_Interrupt(std::uint32_t pin);
int dxi_GPIOINT_Is_Interrupt_Pending(std::uint32_t pin, std::uint32_t* is_pending);
