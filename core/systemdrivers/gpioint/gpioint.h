// Device 0x20000AB: interrupts of pins. Most pins share the summary interrupt; those in board.h
// have a line of their own. A pin that has a routine also wakes the chip (mpmint.h).
//
// dxi_gpioint.h has the same as plain calls, requests.h for customer modules.
#pragma once

#include "core/systemdrivers/dal/driver.h"
#include "core/systemdrivers/gpioint/dxi_gpioint.h"

inline constexpr std::uint32_t kGpioIntId = 0x20000AB;

// All answer 0 or -1. Only the first three take a mutex; the others may be called in an interrupt.
struct GpioIntInterface {
    DalDeviceInterface common;
    int (*register_isr)(DalDeviceHandle*, std::uint32_t pin, std::uint32_t trigger,
                        dxi_GPIOINT_Routine routine, std::uint32_t parameter);
    int (*deregister_isr)(DalDeviceHandle*, std::uint32_t pin);
    int (*set_trigger)(DalDeviceHandle*, std::uint32_t pin, std::uint32_t trigger);
    int (*enable)(DalDeviceHandle*, std::uint32_t pin);  // only a pin that has a routine
    int (*disable)(DalDeviceHandle*, std::uint32_t pin);
    int (*clear)(DalDeviceHandle*, std::uint32_t pin);  // forgets an edge
    int (*trigger)(DalDeviceHandle*, std::uint32_t pin);
    int (*is_pending)(DalDeviceHandle*, std::uint32_t pin, std::uint32_t* answer);
    int (*is_enabled)(DalDeviceHandle*, std::uint32_t pin, std::uint32_t* answer);
};

extern const DalDriverInfo gpioint_driver;

// Start-up rows. The second answers 1 when the calls of dxi_gpioint.h are ready, else 0.
void gpioint_init();
int dxi_gpioint();
bool dxi_gpioint_is_ready();

// For a routine whose work is done later, in a thread: a level would interrupt again and again
// meanwhile. Masks the pin, apart from whether it is enabled, until this is called with false or
// the pin loses its routine. Edges are left alone. From any context.
void gpioint_mask_level(std::uint32_t pin, bool masked);
