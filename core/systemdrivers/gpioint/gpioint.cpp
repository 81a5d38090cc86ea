/*
 * Keeps a record for each pin, writes it to the pin's registers and runs the pin's routine when
 * its interrupt comes. Operations change the record and `program` copies it to the hardware;
 * interrupts arrive through `on_summary` or `on_direct` and end in `serve`. Registering,
 * deregistering and changing a trigger hold `g.mutex`, while enabling and masking rely on
 * `program` holding interrupts off. `init` has to succeed first: until then `pin_count` is 0 and
 * the operations refuse the pin.
 */
#include "core/systemdrivers/gpioint/gpioint.h"

#include <bit>
#include <span>
#include <utility>

#include "core/kernel/mutexes.h"
#include "core/power/npa/events.h"
#include "core/services/msg/msg.h"
#include "core/systemdrivers/chip/interrupt_controller.h"
#include "core/systemdrivers/chip/register_mapping.h"
#include "core/systemdrivers/gpioint/board.h"
#include "core/systemdrivers/gpioint/mpmint.h"
#include "core/systemdrivers/properties/properties.h"
#include "platform/hw/registers.h"

namespace {

constexpr std::uint32_t kNotDirect = 0x7FFFFFFF;

// `kWakes` says what the pin should do, `kRenewWakeup` that mpmint has not taken it yet. They are
// apart because a freed pin, which no longer wakes, may still have to be withdrawn there.
constexpr std::uint16_t kWakes = 1 << 1;
constexpr std::uint16_t kRenewWakeup = 1 << 2;

struct Pin {
    dxi_GPIOINT_Routine routine = nullptr;  // null: free
    std::uint32_t parameter = 0;
    std::uint32_t route = 0;
    std::uint32_t direct_interrupt = kNotDirect;
    std::uint8_t trigger = kGpioIntRising;
    bool is_enabled = false;
    bool is_masked = false;  // by `gpioint_mask_level`
    std::uint16_t flags = 0;

    bool is_direct() const { return direct_interrupt != kNotDirect; }
};

struct {
    kron_mutex_t mutex{};
    DalDeviceHandle* controller = nullptr;
    const char* crystal = nullptr;  // the power resource
    std::uint32_t processor = 0;
    std::uint32_t base = 0;
    std::uint32_t pin_count = 0;  // 0 until the driver has started
    Pin pins[hw::kPinCount];
} g;

// ---- Registers

std::uint32_t address(std::uint32_t pin, hw::PinWord word) {
    return g.base + hw::pin_registers(pin) + word;
}

void clear_status(std::uint32_t pin) { hw::write32(address(pin, hw::kPinStatus), hw::kPinClear); }

// Writes what the pin's record says.
void program(std::uint32_t number) {
    // Record and register must change as one: if an interrupt routine disabled the pin between the
    // read and the write, the old value would open it again.
    const kernel::InterruptLock masked;
    const Pin& pin = g.pins[number];
    const bool is_open = pin.is_enabled && !pin.is_masked;
    hw::write32(address(number, hw::kPinInterrupt), pin.trigger | pin.route << hw::kPinRouteShift |
                                                        (is_open ? hw::kPinInterruptEnabled : 0));
}

// ---- Interrupts

// Cleared first: an edge during the routine is another interrupt.
void serve(std::uint32_t number) {
    clear_status(number);
    const Pin& pin = g.pins[number];
    // `free_pin` drops the routine before it closes the pin, so an interrupt between the two can
    // find an enabled pin without one.
    if (pin.routine != nullptr) pin.routine(pin.parameter);
}

void on_summary(void*) {
    for (std::uint32_t first = 0; first < g.pin_count; first += 32) {
        // One bit for each pin, 32 to a word. For pin 33 `first` is 32, the word is 4 bytes
        // further on, and its bit 1 gives 32 + 1.
        std::uint32_t pending = hw::read32(g.base + hw::kPinSummary + first / 8);
        for (; pending != 0; pending &= pending - 1) {
            const std::uint32_t pin = first + std::countr_zero(pending);
            if (g.pins[pin].is_enabled) serve(pin);  // an earlier routine may have disabled it
        }
    }
}

// The controller remembers an edge of the line, also when the pin was cleared or disabled since.
void on_direct(void* record) {
    // `connect` gave the controller the address of the pin's record, so its distance from the
    // first one is the pin's number.
    const std::uint32_t pin = static_cast<Pin*>(record) - g.pins;
    if (g.pins[pin].is_enabled && hw::read32(address(pin, hw::kPinStatus)) != 0) serve(pin);
}

// ---- Waking the chip

// What the controller did not take stays marked, and is handed over before the crystal stops.
void renew_wakeup(std::uint32_t number) {
    using W = mpmint_wakeup;
    // Indexed by trigger, so the order must follow the constants in dxi_gpioint.h: 3, falling,
    // picks the edge to low.
    constexpr std::pair<W::Detection, W::Polarity> kByTrigger[] = {
        {W::kLevel, W::kHigh}, {W::kLevel, W::kLow}, {W::kEdge, W::kHigh},
        {W::kEdge, W::kLow},   {W::kEdge, W::kBoth},
    };
    Pin& pin = g.pins[number];
    // Set before the attempt, so a refusal, as before `mpmint_init`, leaves the mark for
    // `on_crystal_change`.
    pin.flags |= kRenewWakeup;
    const auto [detection, polarity] = kByTrigger[pin.trigger];
    std::optional<W> wakeup;
    // Without `kWakes` the value stays empty, which withdraws the pin's earlier wake-up.
    if ((pin.flags & kWakes) != 0) wakeup = W{detection, polarity, g.processor};
    if (mpmint_configure(number, wakeup)) pin.flags &= ~kRenewWakeup;
}

void on_crystal_change(void*, std::uint32_t, void*, std::uint32_t) {
    Lock lock(g.mutex);
    for (std::uint32_t pin = 0; pin < g.pin_count; ++pin) {
        if ((g.pins[pin].flags & kRenewWakeup) != 0) renew_wakeup(pin);
    }
}

void on_crystal_available(void*, std::uint32_t, void*, std::uint32_t) {
    npa_create_event(g.crystal, "GPIOInt", NPA_TRIGGER_CHANGE_EVENT, on_crystal_change, nullptr);
}

// ---- Operations

// What came under the old trigger is forgotten.
bool apply_trigger(std::uint32_t number, std::uint32_t trigger) {
    using Controller = InterruptControllerInterface;
    // Refused before anything has changed. Larger values would also run past the table in
    // `renew_wakeup`.
    if (trigger > kGpioIntBothEdges) return false;
    const kernel::InterruptLock masked;
    Pin& pin = g.pins[number];
    const std::uint32_t line = pin.direct_interrupt;
    // The line is closed at the controller first, so nothing gets through while pin and controller
    // disagree about the trigger.
    if (pin.is_direct() && dal_call(g.controller, &Controller::disable, line) != kDalOk)
        return false;
    pin.trigger = trigger;
    program(number);
    clear_status(number);
    // A direct line has a memory of its own at the controller, so it is cleared there as well.
    // Enabling comes last: when a step before it fails, the line stays disabled.
    return !pin.is_direct() ||
           (dal_call(g.controller, &Controller::set_trigger, line, trigger) == kDalOk &&
            dal_call(g.controller, &Controller::clear, line) == kDalOk &&
            dal_call(g.controller, &Controller::enable, line) == kDalOk);
}

// Needs the mutex. The mask goes too, or the next routine at this pin would start out masked; the
// trigger stays, because `renew_wakeup` still looks it up.
void free_pin(std::uint32_t number) {
    Pin& pin = g.pins[number];
    pin.routine = nullptr;
    pin.parameter = 0;
    pin.is_enabled = pin.is_masked = false;
    program(number);
    pin.flags &= ~kWakes;
    renew_wakeup(number);
}

// Takes no mutex, since interrupt routines come here. `program` reads the flag afresh under its
// lock, so a change that an interrupt makes between the two lines is not overwritten.
int set_enabled(std::uint32_t pin, bool is_enabled) {
    g.pins[pin].is_enabled = is_enabled;
    program(pin);
    return kDalOk;
}

int GPIOIntr_RegisterIsr(DalDeviceHandle*, std::uint32_t number, std::uint32_t trigger,
                         dxi_GPIOINT_Routine routine, std::uint32_t parameter) {
    if (number >= g.pin_count) {
        MSG_ERROR("GPIOIntr_RegisterIsr : This GPIO %d is not supported", number);
        return kDalFailure;
    }
    Lock lock(g.mutex);
    Pin& pin = g.pins[number];
    // The same routine may come again, with a new parameter or trigger. Another is refused before
    // anything has changed.
    if (pin.routine != nullptr && pin.routine != routine) {
        MSG_ERROR("GPIOIntr_RegisterIsr:This GPIO %d is already assigned", number);
        return kDalFailure;
    }
    pin.routine = routine;
    pin.parameter = parameter;
    // A null routine gets here only at a free pin, as the check above refuses it at a taken one. A
    // failure frees the pin even if this routine had it before.
    if (routine == nullptr || !apply_trigger(number, trigger)) {
        free_pin(number);
        MSG_ERROR("GPIOIntr_RegisterIsr:GPIO Configuration failed! for gpio %d", number);
        return kDalFailure;
    }
    pin.flags |= kWakes;
    renew_wakeup(number);
    // Last, when trigger and wake-up are in place; registering again also enables a pin that was
    // disabled.
    return set_enabled(number, true);
}

int GPIOIntr_DeregisterIsr(DalDeviceHandle*, std::uint32_t pin) {
    Lock lock(g.mutex);
    if (pin >= g.pin_count || g.pins[pin].routine == nullptr) return kDalFailure;
    free_pin(pin);
    return kDalOk;
}

int GPIOIntr_SetTrigger(DalDeviceHandle*, std::uint32_t pin, std::uint32_t trigger) {
    if (pin >= g.pin_count) {
        MSG_ERROR("GPIOIntr_SetTrigger : This GPIO %d is invalid", pin);
        return kDalFailure;
    }
    Lock lock(g.mutex);
    if (!apply_trigger(pin, trigger)) return kDalFailure;
    // A pin without a routine may change its trigger too, but has no wake-up to renew.
    if ((g.pins[pin].flags & kWakes) != 0) renew_wakeup(pin);
    return kDalOk;
}

int GPIOIntr_EnableInterrupt(DalDeviceHandle*, std::uint32_t pin) {
    if (pin >= g.pin_count || g.pins[pin].routine == nullptr) return kDalFailure;
    return set_enabled(pin, true);
}

int GPIOIntr_DisableInterrupt(DalDeviceHandle*, std::uint32_t pin) {
    return pin < g.pin_count ? set_enabled(pin, false) : kDalFailure;
}

int GPIOIntr_ClearInterrupt(DalDeviceHandle*, std::uint32_t pin) {
    if (pin >= g.pin_count) return kDalFailure;
    clear_status(pin);
    return kDalOk;
}

int GPIOIntr_TriggerInterrupt(DalDeviceHandle*, std::uint32_t pin) {
    if (pin >= g.pin_count) return kDalFailure;
    // Holds the raised interrupt off until the function returns, so the routine does not run in
    // the middle of it.
    const kernel::InterruptLock taken_at_its_end;
    hw::write32(address(pin, hw::kPinStatus), hw::kPinRaise);
    return kDalOk;
}

int GPIOIntr_IsInterruptPending(DalDeviceHandle*, std::uint32_t pin, std::uint32_t* answer) {
    if (pin >= g.pin_count || answer == nullptr) return kDalFailure;
    *answer = hw::read32(address(pin, hw::kPinStatus));
    return kDalOk;
}

int GPIOIntr_IsInterruptEnabled(DalDeviceHandle*, std::uint32_t pin, std::uint32_t* answer) {
    if (pin >= g.pin_count || answer == nullptr) return kDalFailure;
    *answer = g.pins[pin].is_enabled;
    return kDalOk;
}

// ---- Start

int fail(const char* why) {
    MSG_TEXT(kMsgError, "GPIO Interrupt Controller: %s", why);
    return kDalFailure;
}

// Without the mapping device the physical address serves as it is.
bool map_block(std::uint32_t physical) {
    g.base = physical;
    DalDeviceHandle* mapping;
    if (DalSys_DeviceAttach(kRegisterMappingId, &mapping) != kDalOk) return true;
    const int result =
        dal_call(mapping, &RegisterMappingInterface::map_physical, physical, &g.base);
    DalSys_DeviceDetach(mapping);
    return result == kDalOk;
}

bool connect(std::uint32_t summary, std::span<const GpioIntDirect> direct) {
    // Lines start as `kTriggerHigh`; `apply_trigger` later gives a direct one the trigger of its
    // pin.
    const auto connect_line = [](std::uint32_t line, void (*handler)(void*), void* context) {
        return dal_call(g.controller, &InterruptControllerInterface::register_handler, line,
                        handler, context, kTriggerHigh) == kDalOk;
    };
    for (Pin& pin : g.pins) pin.route = g.processor;
    for (std::uint32_t slot = 0; slot < direct.size(); ++slot) {
        Pin& pin = g.pins[direct[slot].pin];
        pin.route = hw::kPinRouteDirect + slot;
        pin.direct_interrupt = direct[slot].interrupt;
        if (!connect_line(pin.direct_interrupt, on_direct, &pin)) return false;
    }
    return connect_line(summary, on_summary, nullptr);
}

// Both ids lead to the one pin block, which stays started.
int init(DalDeviceHandle*) {
    if (g.pin_count != 0) return kDalOk;
    DalPropHandle board;
    DalPropVar value;
    // Each read overwrites `value`, so a result must be used or copied before the next one.
    const auto read = [&](const char* name) {
        return DalSys_GetPropertyValue(board, name, 0, &value) == kDalOk;
    };

    if (DalSys_GetPropertyHandle(kGpioIntId, &board) != kDalOk || !read("PROCESSOR")) {
        return fail("Target Data is corrupt");
    }
    g.processor = value.number;
    if (!read("XO_SHUTDOWN_RSRC")) return fail("Target Data is corrupt");
    g.crystal = value.text;
    if (!read("GPIOINT_PHYSICAL_ADDRESS") || !map_block(value.number)) {
        return fail("could not get a base address for GPIOInt");
    }
    const char* const no_controller = "could not the main interrupt controller for GPIOInt";
    if (!read("INTERRUPT_PLATFORM")) return fail(no_controller);
    const std::uint32_t pin_count = static_cast<const GpioIntPlatform*>(value.structure)->pin_count;
    const auto direct_count = dal_property_number(board, "NUMBER_OF_DIRECT_CONNECT_INTERRUPTS", 0);
    if (pin_count < direct_count || pin_count > hw::kPinCount) return fail("Invalid Config Data ");
    if (!read("SUMMARY_INTR_ID")) return fail("summary intr id is corrupt");
    const std::uint32_t summary = value.number;
    // Read last, because `value` still has to hold the map when `connect` gets it. Eight entries
    // of 8 bytes need a size of 64; with a count of 0 the span is empty and the pointer is not
    // followed.
    if (direct_count != 0 &&
        (!read("DIRECT_CONNECT_CONFIG_MAP") || value.size < direct_count * sizeof(GpioIntDirect))) {
        return fail("gpioint_config_map is corrupt");
    }
    if (DalSys_DeviceAttach(kInterruptControllerId, &g.controller) != kDalOk ||
        !connect(summary, {static_cast<const GpioIntDirect*>(value.structure), direct_count})) {
        return fail(no_controller);
    }

    kron_pimutex_init(&g.mutex);
    // Opens the driver, so it comes after the handlers and the mutex: operations that see a count
    // above 0 go on to lock.
    g.pin_count = pin_count;
    for (std::uint32_t pin = 0; pin < pin_count; ++pin) program(pin);
    npa_resource_available_cb(g.crystal, on_crystal_available, nullptr);
    return kDalOk;
}

constexpr std::uint32_t kIds[] = {kGpioIntId, 0x200008B};
DalDriverContext<std::size(kIds)> driver;
// Declared ahead because its own initialiser hands it to `dal_attach`.
extern const GpioIntInterface kInterface;
constexpr GpioIntInterface kInterface = {
    .common = {.attach = dal_attach<driver, kInterface>, .init = init},
    .register_isr = GPIOIntr_RegisterIsr,
    .deregister_isr = GPIOIntr_DeregisterIsr,
    .set_trigger = GPIOIntr_SetTrigger,
    .enable = GPIOIntr_EnableInterrupt,
    .disable = GPIOIntr_DisableInterrupt,
    .clear = GPIOIntr_ClearInterrupt,
    .trigger = GPIOIntr_TriggerInterrupt,
    .is_pending = GPIOIntr_IsInterruptPending,
    .is_enabled = GPIOIntr_IsInterruptEnabled,
};

}  // namespace

const DalDriverInfo gpioint_driver = {kInterface.common.attach, std::size(kIds), kIds};

void gpioint_init() {
    DalDeviceHandle* device;
    DalSys_DeviceAttach(kGpioIntId, &device);
}

void gpioint_mask_level(std::uint32_t number, bool masked) {
    Pin& pin = g.pins[number];
    // Only triggers 0 and 1 are levels. For an edge a request to mask becomes false, so it also
    // lifts a mask left from when the pin had a level.
    const bool is_masked = masked && pin.trigger <= kGpioIntLow;
    if (std::exchange(pin.is_masked, is_masked) != is_masked) program(number);
}
