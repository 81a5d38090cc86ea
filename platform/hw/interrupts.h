// The interrupt controller: devices raise lines, firmware handles them.
#pragma once

#include <cstdint>

namespace hw {

inline constexpr unsigned kInterruptLines = 1024;

enum class Trigger : std::uint32_t {
    kHighLevel = 0,
    kRisingEdge = 1,
};

// Connects and enables. The handler runs in interrupt context at the next kernel call while the
// mask is open. False when the line does not exist or has a handler.
bool interrupt_register(unsigned line, void (*handler)(void* context), void* context,
                        Trigger trigger);
bool interrupt_deregister(unsigned line);
bool interrupt_enable(unsigned line);
bool interrupt_disable(unsigned line);
bool interrupt_clear(unsigned line);  // forgets a pending edge
bool interrupt_set_trigger(unsigned line, Trigger trigger);
bool interrupt_pending(unsigned line);
unsigned interrupts_pending();  // lines that wait for their handler

// For device models. An edge is remembered until it is handled; a level is taken again and again
// until the device lowers it.
void interrupt_raise(unsigned line);
void interrupt_lower(unsigned line);

}  // namespace hw
