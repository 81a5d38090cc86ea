/*
 * Puts the interrupt controller behind the framework's table of operations. Handler and trigger
 * are checked here; whether the line exists or is already taken is left to the hw functions, whose
 * bool becomes kDalOk or kDalFailure.
 */
#include "core/systemdrivers/chip/interrupt_controller.h"

#include "platform/hw/interrupts.h"

namespace {

DalDriverContext<1> driver;
extern const InterruptControllerInterface kInterface;

int result(bool done) { return done ? kDalOk : kDalFailure; }

// This controller knows the active level and the active edge of each line by itself.
hw::Trigger hardware(std::uint32_t trigger) {
    // Levels are 0 and 1, edges 2 to 4: kTriggerLow (1) gives kHighLevel, kTriggerFalling (3)
    // gives kRisingEdge.
    return trigger >= kTriggerRising ? hw::Trigger::kRisingEdge : hw::Trigger::kHighLevel;
}

int register_handler(DalDeviceHandle*, std::uint32_t interrupt, void (*handler)(void*),
                     void* context, std::uint32_t trigger) {
    // The range check must come before hardware(), which would take 5 for an edge.
    if (handler == nullptr || trigger > kTriggerBothEdges) return kDalFailure;
    return result(hw::interrupt_register(interrupt, handler, context, hardware(trigger)));
}

int set_trigger(DalDeviceHandle*, std::uint32_t interrupt, std::uint32_t trigger) {
    if (trigger > kTriggerBothEdges) return kDalFailure;
    return result(hw::interrupt_set_trigger(interrupt, hardware(trigger)));
}

// With the hw function as template argument, each instance is a plain function that fits the
// table.
template <bool (*operation)(unsigned line)>
int on_line(DalDeviceHandle*, std::uint32_t interrupt) {
    return result(operation(interrupt));
}

constexpr InterruptControllerInterface kInterface = {
    .common = {.attach = dal_attach<driver, kInterface>},
    .register_handler = register_handler,
    .deregister = on_line<hw::interrupt_deregister>,
    .enable = on_line<hw::interrupt_enable>,
    .disable = on_line<hw::interrupt_disable>,
    .clear = on_line<hw::interrupt_clear>,
    .set_trigger = set_trigger,
};
constexpr std::uint32_t kIds[] = {kInterruptControllerId};

}  // namespace

const DalDriverInfo interrupt_controller_driver = {kInterface.common.attach, 1, kIds};
