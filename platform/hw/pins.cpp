/*
 * Models the pins' registers and the interrupt lines that they hold up. A change to a pin ends in
 * `settle`: `level_of` works out the new level, a matching edge is latched, and `hold_line` enters
 * the pin among the holders of its line or removes it. A line falls when its last holder leaves.
 * The outside world acts through `pin_hold` and `pin_wire`.
 */
#include "platform/hw/pins.h"

#include <array>
#include <bitset>
#include <optional>

#include "platform/hw/board.h"
#include "platform/hw/interrupts.h"
#include "platform/hw/registers.h"
#include "platform/log/log.h"

namespace hw {
namespace {

// The values are those of the register fields, so the order of both enums matters.
enum Pull : std::uint32_t { kNoPull, kPullDown, kKeeper, kPullUp };
enum PinTrigger : std::uint32_t { kHigh, kLow, kRising, kFalling, kBothEdges };

struct Pin {
    std::uint32_t setting = 0;
    std::uint32_t interrupt = 0;
    // Kept while the pin is an input, and takes effect once it becomes an output.
    bool drives_high = false;
    // The level when last settled; edges are found against it, and a keeper holds it.
    bool is_high = false;
    bool is_latched = false;  // by an edge, or by software

    PinHold hold = PinHold::kOpen;
    std::optional<std::uint32_t> source;
    bool is_source = false;  // it has been wired to another pin
    bool is_watched = false;

    // The function field must be 0 too: a pin given to another function does not count as an
    // output.
    bool is_output() const { return (setting & (kPinFunctionMask | kPinIsOutput)) == kPinIsOutput; }
    std::uint32_t trigger() const { return interrupt & kPinTriggerMask; }
    std::uint32_t route() const { return interrupt >> kPinRouteShift & 0xF; }
    // A level trigger is pending just while the level matches; a latch is pending with any
    // trigger.
    bool is_pending() const { return is_latched || trigger() == (is_high ? kHigh : kLow); }
    bool interrupts() const { return (interrupt & kPinInterruptEnabled) != 0 && is_pending(); }
};

std::array<Pin, kPinCount> pins;

// The pins that hold each line up: the summary, then the direct ones.
std::array<std::bitset<kPinCount>, 1 + kPinDirectLines> holders;
static_assert(kPinDirectLine == kPinSummaryLine + 1);

// The summary is 0 and the direct routes follow: `kPinRouteDirect` + 2 gives 3. A pin routed
// elsewhere holds no line.
std::optional<unsigned> line_of(const Pin& pin) {
    if (pin.route() >= kPinRouteDirect) return 1 + pin.route() - kPinRouteDirect;
    return pin.route() == kApplicationProcessor ? std::optional(0u) : std::nullopt;
}

// Goes by the present route, so a pin must let go before `interrupt` changes, or its bit would
// stay with the old line and keep it up.
void hold_line(std::uint32_t number, bool holds) {
    const auto line = line_of(pins[number]);
    if (!line || holders[*line][number] == holds) return;
    holders[*line][number] = holds;
    if (holds) {
        // Raised for each pin that joins, not just the first, so that an edge-triggered line notes
        // every one.
        interrupt_raise(kPinSummaryLine + *line);
    } else if (holders[*line].none()) {
        interrupt_lower(kPinSummaryLine + *line);
    }
}

// The strongest comes first: the pin's own output, an output wired to it, a level held from
// outside, then the pull. A wire from a pin that is no output counts for nothing.
bool level_of(const Pin& pin) {
    if (pin.is_output()) return pin.drives_high;
    if (pin.source && pins[*pin.source].is_output()) return pins[*pin.source].drives_high;
    if (pin.hold != PinHold::kOpen) return pin.hold == PinHold::kHigh;
    const std::uint32_t pull = pin.setting >> kPinPullShift & 3;
    return pull == kKeeper ? pin.is_high : pull == kPullUp;
}

void settle(std::uint32_t number) {
    Pin& pin = pins[number];
    if (const bool is_high = level_of(pin); is_high != pin.is_high) {
        pin.is_high = is_high;
        // From low to high, kRising and kBothEdges latch and kFalling does not.
        if (pin.trigger() == kBothEdges || pin.trigger() == (is_high ? kRising : kFalling)) {
            pin.is_latched = true;
        }
        if (pin.is_watched) log_line("pin %u: %s", number, is_high ? "high" : "low");
    }
    // Also without a change of level, as the latch, the trigger or the enable bit may have
    // changed.
    hold_line(number, pin.interrupts());
}

void settle_with_wires(std::uint32_t number) {
    settle(number);
    if (!pins[number].is_source) return;
    // One step is enough: a pin passes on only what it drives as an output, not what it receives.
    for (std::uint32_t other = 0; other < kPinCount; ++other) {
        if (pins[other].source == number) settle(other);
    }
}

class PinRegisters : public Device {
  public:
    static constexpr std::uint32_t kStride = pin_registers(1) - pin_registers(0);

    std::uint32_t read(std::uint32_t offset) override {
        const Pin& pin = pins[offset / kStride];
        switch (offset % kStride) {
            case kPinSetting:
                return pin.setting;
            case kPinLevel:
                // The two can differ: an input may be high while its output value is low.
                return (pin.is_high ? kPinIsHigh : 0) | (pin.drives_high ? kPinDrivesHigh : 0);
            case kPinInterrupt:
                return pin.interrupt;
            default:
                return pin.is_pending();
        }
    }

    void write(std::uint32_t offset, std::uint32_t value) override {
        const std::uint32_t number = offset / kStride;
        Pin& pin = pins[number];
        switch (offset % kStride) {
            case kPinSetting:
                pin.setting = value;
                break;
            case kPinLevel:
                pin.drives_high = (value & kPinDrivesHigh) != 0;
                break;
            case kPinInterrupt:
                hold_line(number, false);  // the route may change
                pin.interrupt = value;
                break;
            default:
                // Any other value clears the latch, but a level trigger stays pending while its
                // level lasts.
                pin.is_latched = value == kPinRaise;
        }
        // After a write to the interrupt register, this also puts a pin that is still pending back
        // on its line.
        settle_with_wires(number);
    }
};

class Summary : public Device {
  public:
    std::uint32_t read(std::uint32_t offset) override {
        // Offset 4 gives pins 32 to 63. The mask is needed because `to_ulong` throws when a higher
        // bit is set. Pins with a direct line do not show here.
        return (holders[0] >> offset * 8 & std::bitset<kPinCount>(UINT32_MAX)).to_ulong();
    }
    void write(std::uint32_t, std::uint32_t) override {}
};

}  // namespace

void claim_pins() {
    static PinRegisters registers;
    static Summary summary;
    claim(kPinBlock + pin_registers(0), kPinCount * PinRegisters::kStride, registers);
    // Whole words of 32 pins, rounded up.
    claim(kPinBlock + kPinSummary, (kPinCount + 31) / 32 * 4, summary);
}

// A hold cuts the pin's wire, as a wire ends a hold: the last call wins. `at` throws for a number
// out of range before anything changes.
void pin_hold(std::uint32_t pin, PinHold hold) {
    pins.at(pin).hold = hold;
    pins[pin].source.reset();
    settle(pin);
}

void pin_wire(std::uint32_t from, std::uint32_t to) {
    pins.at(from).is_source = true;
    pins.at(to).source = from;
    pins[to].hold = PinHold::kOpen;
    // Takes over the level that the source drives now; later writes to the source arrive through
    // `settle_with_wires`.
    settle(to);
}

void pin_watch(std::uint32_t pin) { pins.at(pin).is_watched = true; }

bool pin_is_high(std::uint32_t pin) { return pins.at(pin).is_high; }

}  // namespace hw
