/*
 * Opens the module's pins by name, sets them through the chip's pin driver and passes their
 * interrupts to callbacks. A pin's record is the state that later calls are checked against, and
 * its line settings change only after the driver took them. The interrupt handler merely counts or
 * queues; a task then calls `deliver`, which copies the record under the mutex and runs the
 * callback without it. The public calls for a single command hold that mutex throughout. The first
 * open starts the task and the last close ends it.
 */
#include "m2m/m2mb/gpio/gpio.h"

#include <algorithm>
#include <iterator>

#include "core/systemdrivers/gpioint/dxi_gpioint.h"
#include "core/systemdrivers/tlmm/dxi_tlmm.h"
#include "m2m/m2mb/device/device.h"
#include "m2m/m2mb/gpio/settings.h"
#include "m2m/m2mb/gpio/task.h"
#include "m2m/m2mb/info/ico.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_gpio", TC_GENERIC);

namespace {

using gpio::Record;
using m2mb::kDeviceError;
using m2mb::kDeviceOk;

constexpr std::uint32_t kPins = 10;
// As in "/dev/GPIO10": 5 characters, 4 and 2.
constexpr std::size_t kLongestName = 11;

// The last is for all other variants.
constexpr struct PinMap {
    std::uint8_t variant;
    // Indexed by the module's number less one: GPIO3 of variant 1 is chip pin 35.
    std::uint8_t chip_pins[kPins];
} kPinMaps[] = {
    {1, {4, 6, 35, 7, 50, 48, 59, 78, 45, 77}},
    {2, {4, 6, 35, 7, 50, 48, 49, 79, 0, 0}},
    {20, {25, 50, 35, 47, 43, 49, 59, 78, 0, 0}},
    {ICO_UNKNOWN_VARIANT, {4, 6, 35, 7, 50, 48, 49, 79, 45, 77}},
};
// Indexed by the record's `drive`, as the next table is by its `trigger`.
constexpr std::uint32_t kDriveCodes[] = {1, 3, 7};
constexpr std::uint32_t kTriggerCodes[] = {kGpioIntRising, kGpioIntFalling, kGpioIntBothEdges};

// The interrupt driver is given this object's address, so it must stay in place while its
// interrupt is registered.
struct Pin {
    std::uint32_t number;  // the module's, from 1
    std::uint32_t chip_pin;
    std::uint16_t id;  // the driver's
    Record record;
    int descriptor;
    // Raised by the interrupt handler, and lowered by `deliver` for each one handled.
    std::uint32_t waiting = 0;  // interrupts, for the task

    bool is_same(const Pin& other) const { return number == other.number; }
    bool interrupts() const { return record.interrupt == M2MB_GPIO_INTR_ON; }
};

struct {
    m2mb::Devices<Pin> pins;
    const PinMap* map = nullptr;  // null: not started
} g;

bool succeeds(const char* call, int result) {
    if (result != 0) TRACE(ERROR, "%s nStatus= %d", call, result);
    return result == 0;
}

bool refuse(const char* why) {
    TRACE(ERROR, "%s", why);
    return false;
}

constexpr int result_of(bool success) { return success ? kDeviceOk : kDeviceError; }

// ---- Start and end

void deliver(int handle) {
    // Gets a descriptor and no pointer, since the pin may have been closed after the interrupt was
    // queued.
    Record record;
    {
        const Lock lock(g.pins.mutex());
        Pin* pin = g.pins.find(handle);
        if (pin == nullptr) return;
        // Lowered before the checks, so that an interrupt which is not passed on is taken off,
        // too.
        --pin->waiting;
        // The settings may have changed since the interrupt: a pin that now counts, or whose
        // interrupt is off, gets no callback.
        if (pin->record.counts != 0 || !pin->interrupts()) return;
        record = pin->record;
    }
    if (record.callback != nullptr) record.callback(handle, record.argument);
}

// Counts at once: the task may have its turn much later, and its queue is short.
void on_interrupt(std::uint32_t address) {
    Pin& pin = *reinterpret_cast<Pin*>(address);
    // A counting pin never troubles the task. Otherwise the queue is told whether an interrupt is
    // already waiting, and what it returns is added for `deliver` to take off.
    if (pin.record.counts != 0) {
        ++pin.record.count;
    } else {
        pin.waiting += gpio::on_interrupt(pin.descriptor, pin.waiting != 0);
    }
}

bool start() {
    if (g.map != nullptr) return true;
    // The search leaves out the last entry, so a variant that is not found ends at just that one,
    // the fallback.
    const PinMap* map =
        std::ranges::find(kPinMaps, std::end(kPinMaps) - 1, ico_get_hw_variant(), &PinMap::variant);
    // The map is set only when the task runs, so after a failure the next open tries again.
    if (gpio::gpio_task_callback_init(deliver)) g.map = map;
    return g.map != nullptr;
}

// Also runs after a failed open, which may have started the task for nothing.
void end_if_unused() {
    if (g.pins.count() != 0) return;
    g.map = nullptr;
    gpio::terminate_dynamic_app_task();
}

int open(std::uint32_t number) {
    // The caller has checked that the number is 1 to 10, so the index is 0 to 9.
    Pin* pin = g.pins.open({number, g.map->chip_pins[number - 1], 0, {}, 0});
    if (pin == nullptr) return kDeviceError;
    const dxi_TLMM_Config which{pin->chip_pin};
    if (succeeds("dxi_TLMM_Get_Gpio_ID", dxi_TLMM_Get_Gpio_ID(&which, &pin->id))) {
        return pin->descriptor;
    }
    g.pins.close(pin->descriptor);
    return kDeviceError;
}

// ---- Settings

bool configure(Pin& pin, const Record& wanted) {
    // Direction and pull are refused when out of range, but drive is not: 1 gives code 3, while 5
    // gives code 0.
    if (wanted.direction > M2MB_GPIO_OUTPUT || wanted.pull > M2MB_GPIO_PULL_UP) return false;
    const std::uint32_t drive =
        wanted.drive < std::size(kDriveCodes) ? kDriveCodes[wanted.drive] : 0;
    const dxi_TLMM_Config configuration{pin.chip_pin, 0, wanted.direction, wanted.pull, drive};
    if (!succeeds("dxi_TLMM_Config_Gpio", dxi_TLMM_Config_Gpio(pin.id, &configuration))) {
        return false;
    }
    pin.record.direction = wanted.direction;
    pin.record.pull = wanted.pull;
    pin.record.drive = wanted.drive;
    return true;
}

// The driver is told only if the interrupt is on and the trigger differs. While it is off, the
// value waits in the record until the interrupt is enabled.
bool set_trigger(Pin& pin, std::uint32_t trigger) {
    if (trigger >= std::size(kTriggerCodes)) return false;
    if (pin.interrupts() && trigger != pin.record.trigger &&
        !succeeds("dxi_GPIOINT_Set_Trigger",
                  dxi_GPIOINT_Set_Trigger(pin.chip_pin, kTriggerCodes[trigger]))) {
        return false;
    }
    pin.record.trigger = trigger;
    return true;
}

// Both callers pass a trigger that was checked before, so the table is not overrun. A pin whose
// interrupt is on is refused, not registered again.
bool enable(Pin& pin, std::uint32_t trigger) {
    if (pin.interrupts()) return false;
    if (!succeeds("set_gpio_register_interrupt dxi_GPIOINT_Register_Interrupt",
                  dxi_GPIOINT_Register_Interrupt(pin.chip_pin, on_interrupt,
                                                 reinterpret_cast<std::uint32_t>(&pin),
                                                 kTriggerCodes[trigger]))) {
        return false;
    }
    pin.record.trigger = trigger;
    pin.record.interrupt = M2MB_GPIO_INTR_ON;
    return true;
}

bool disable(Pin& pin) {
    if (!pin.interrupts()) return false;  // the chip pin's interrupt may be somebody else's
    const bool is_disabled =
        succeeds("dxi_GPIOINT_Disable_Interrupt", dxi_GPIOINT_Disable_Interrupt(pin.chip_pin));
    // Tried even if the disabling failed. The record says off only once the driver has let go of
    // the pin, while the answer needs both steps.
    const bool is_gone = succeeds("dxi_GPIOINT_Deregister_Interrupt",
                                  dxi_GPIOINT_Deregister_Interrupt(pin.chip_pin));
    if (is_gone) pin.record.interrupt = M2MB_GPIO_INTR_OFF;
    return is_disabled && is_gone;
}

// Whether the pin can take the record while its interrupt stays on.
bool may_become(const Record& now, const Record& wanted) {
    // A running interrupt cannot turn into a counter here. A callback or argument may be added
    // where there was none, but not exchanged.
    if (wanted.counts != 0) return false;
    if (now.callback != nullptr && wanted.callback != now.callback) {
        return refuse("set_gpio_register_interrupt handle_gpio->cfg.cfg_intr.cb_fn != NULL");
    }
    if (now.argument != nullptr && wanted.argument != now.argument) {
        return refuse("set_gpio_register_interrupt handle_gpio->cfg.cfg_intr.arg_cb != NULL");
    }
    return true;
}

// Three cases: "on" has to be a fresh enable, and fails if the interrupt is on already; "off" ends
// it; any other value leaves a running interrupt on, if the rest of the record may change.
bool switch_interrupt(Pin& pin, const Record& wanted) {
    if (wanted.interrupt == M2MB_GPIO_INTR_ON) return enable(pin, wanted.trigger);
    if (!pin.interrupts()) return true;
    return wanted.interrupt == M2MB_GPIO_INTR_OFF ? disable(pin) : may_become(pin.record, wanted);
}

bool set_gpio_register_interrupt(Pin& pin, const Record& wanted) {
    if (wanted.trigger >= std::size(kTriggerCodes)) return false;
    // An interrupt may come as soon as it is enabled, before the callback below is stored.
    // `deliver` still finds the new one, because it waits for the mutex that the caller holds.
    if (!switch_interrupt(pin, wanted) || !set_trigger(pin, wanted.trigger)) return false;
    pin.record.callback = wanted.callback;
    pin.record.argument = wanted.argument;
    pin.record.count = wanted.count;
    pin.record.counts = wanted.counts;
    return true;
}

// Whether a word of the record may change while the interrupt is on.
bool may_set(const Record& now, std::uint32_t command, const Record& wanted) {
    // Changing from counting to callbacks needs a callback first, or the interrupts would go
    // nowhere.
    if (command == M2MB_GPIO_IOCTL_SET_INTR_TYPE && wanted.counts == 0 && now.callback == nullptr) {
        return refuse("M2MB_GPIO_IOCTL_SET_INTR_TYPE ignited == 1 cfg.cfg_intr.cb_fn == NULL");
    }
    if (now.callback != nullptr && wanted.callback != now.callback) {
        return refuse("M2MB_GPIO_IOCTL_SET_INTR_CB handle_gpio->cfg.cfg_intr.cb_fn != NULL");
    }
    if (now.callback != nullptr && wanted.argument != now.argument) {
        return refuse("M2MB_GPIO_IOCTL_SET_INTR_TYPE handle_gpio->cfg.cfg_intr.arg_cb differ");
    }
    return true;
}

bool set_one(Pin& pin, std::uint32_t command, std::uint32_t value) {
    // The change is tried on a copy, so that the checks can compare old and new before the pin's
    // record is touched.
    Record wanted = pin.record;
    gpio::set_word(wanted, command, value);
    // These commands are the line settings, which go through the driver together: changing the
    // pull sends direction and drive again as they were.
    if (command <= M2MB_GPIO_IOCTL_SET_DRIVE) return configure(pin, wanted);
    if (command == M2MB_GPIO_IOCTL_SET_INTR_TRIGGER) return set_trigger(pin, value);
    if (pin.interrupts() && !may_set(pin.record, command, wanted)) return false;
    gpio::set_word(pin.record, command, value);  // all else of it may have changed: it counts
    return true;
}

bool control(Pin& pin, std::uint32_t command, std::uint32_t argument) {
    // A record's address for the two CFG commands only; for others the same word is a value to set
    // or the address for a result.
    auto* record = reinterpret_cast<Record*>(argument);
    switch (command) {
        case M2MB_GPIO_IOCTL_ENABLE_INTR:
            return enable(pin, pin.record.trigger);
        case M2MB_GPIO_IOCTL_DISABLE_INTR:
            return disable(pin);
        case M2MB_GPIO_IOCTL_GET_CFG:
            if (record != nullptr) *record = pin.record;
            return record != nullptr;
        case M2MB_GPIO_IOCTL_SET_CFG:
            // The line is set before the interrupt, so that it is not enabled on a pin with the
            // old direction or pull. If the interrupt part fails, the line settings stay.
            return record != nullptr && configure(pin, *record) &&
                   set_gpio_register_interrupt(pin, *record);
        default:
            if (gpio::sets_word(command)) return set_one(pin, command, argument);
            return gpio::gets_word(command) &&
                   gpio::get_word(pin.record, command, argument) == kDeviceOk;
    }
}

}  // namespace

int m2mb_gpio_open(const char* name) {
    const std::uint32_t number =
        m2mb::device_number(m2mb::name_behind(name, "/dev/GPIO", "/dev/gpio"), kPins);
    if (number == 0 || std::strlen(name) > kLongestName) return kDeviceError;
    const Lock lock(g.pins.mutex());
    if (!start()) return kDeviceError;
    const int handle = open(number);
    // Its last user may have left it as an output.
    if (Pin* pin = g.pins.find(handle)) configure(*pin, {});
    end_if_unused();
    return handle;
}

int m2mb_gpio_close(int handle) {
    const Lock lock(g.pins.mutex());
    Pin* pin = g.pins.find(handle);
    if (pin == nullptr) return kDeviceError;
    // The interrupt ends before the entry is closed, because the driver holds the address of the
    // Pin. On a pin without one this does nothing.
    disable(*pin);
    const dxi_TLMM_Config which{pin->chip_pin};
    succeeds("dxi_TLMM_Release_Gpio_ID", dxi_TLMM_Release_Gpio_ID(&which, pin->id));
    g.pins.close(handle);
    end_if_unused();
    return kDeviceOk;
}

int m2mb_gpio_ioctl(int handle, std::uint32_t command, std::uint32_t argument) {
    const Lock lock(g.pins.mutex());
    Pin* pin = g.pins.find(handle);
    return result_of(pin != nullptr && control(*pin, command, argument));
}

int m2mb_gpio_multi_ioctl(int handle, std::uint32_t count, ...) {
    std::va_list pairs;
    va_start(pairs, count);
    const int result = gpio::set_pairs(handle, count, pairs);
    va_end(pairs);
    return result;
}

int m2mb_gpio_read(int handle, std::uint32_t* level) {
    const Lock lock(g.pins.mutex());
    const Pin* pin = g.pins.find(handle);
    if (pin == nullptr || pin->record.direction != M2MB_GPIO_INPUT) return kDeviceError;
    const int result = dxi_TLMM_Read_Gpio(pin->id, pin->chip_pin);
    // The driver answers 1 or 0 for the level and a negative number for a failure. With min, 1
    // becomes 0 and passes, while -1 stays -1 and is traced.
    if (level == nullptr || !succeeds("dxi_TLMM_Read_Gpio", std::min(result, 0))) {
        return kDeviceError;
    }
    *level = result == 1;
    return kDeviceOk;
}

int m2mb_gpio_write(int handle, std::uint32_t level) {
    const Lock lock(g.pins.mutex());
    const Pin* pin = g.pins.find(handle);
    // Only an output can be driven; a pin is an input after opening until its direction is set.
    if (pin == nullptr || pin->record.direction != M2MB_GPIO_OUTPUT) return kDeviceError;
    return result_of(
        succeeds("dxi_TLMM_Drive_Gpio", dxi_TLMM_Drive_Gpio(pin->id, pin->chip_pin, level)));
}
