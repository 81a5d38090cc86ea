// Device 0x2000004: the interrupt controller.
#pragma once

#include "core/systemdrivers/dal/driver.h"

inline constexpr std::uint32_t kInterruptControllerId = 0x2000004;

// The numbers that all callers use.
enum InterruptTrigger : std::uint32_t {
    kTriggerHigh = 0,
    kTriggerLow = 1,
    kTriggerRising = 2,
    kTriggerFalling = 3,
    kTriggerBothEdges = 4,
};

// All answer -1 for an interrupt or trigger that does not exist.
struct InterruptControllerInterface {
    DalDeviceInterface common;
    // Connects and enables. The handler runs in interrupt context. -1 when the interrupt has one.
    int (*register_handler)(DalDeviceHandle*, std::uint32_t interrupt, void (*handler)(void*),
                            void* context, std::uint32_t trigger);
    int (*deregister)(DalDeviceHandle*, std::uint32_t interrupt);
    int (*enable)(DalDeviceHandle*, std::uint32_t interrupt);
    int (*disable)(DalDeviceHandle*, std::uint32_t interrupt);
    int (*clear)(DalDeviceHandle*, std::uint32_t interrupt);  // forgets a pending edge
    int (*set_trigger)(DalDeviceHandle*, std::uint32_t interrupt, std::uint32_t trigger);
};

extern const DalDriverInfo interrupt_controller_driver;
