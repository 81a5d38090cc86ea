/*
 * Tests the driver and the requests of modules on pins that the tests themselves drive high and
 * low, with pin 80 as the first that does not exist. The first two tests call the driver from the
 * image and note the level that the routine finds; the others register routines of a `Guest` and
 * count its calls. `pulse` leaves the pin low, on which the expected strings rest.
 */
#include "core/systemdrivers/gpioint/gpioint.h"

#include <gtest/gtest.h>

#include "core/kernel/module/testing.h"
#include "core/kernel/timers.h"
#include "core/systemdrivers/gpioint/requests.h"
#include "core/systemdrivers/gpioint/testing.h"

namespace {

using testing_kernel::sleep_ms;
using testing_module::Guest;

void hold(std::uint32_t pin, bool high) {
    const kernel::InterruptLock taken_at_its_end;
    hw::pin_hold(pin, high ? hw::PinHold::kHigh : hw::PinHold::kLow);
}

void pulse(std::uint32_t pin, int count = 1) {
    // Even steps go high, odd ones low, so a count of 2 gives H, L, H, L: two rising and two
    // falling edges.
    for (int i = 0; i < 2 * count; ++i) hold(pin, i % 2 == 0);
}

std::string g_heard;

void hear(std::uint32_t pin) { g_heard += hw::pin_is_high(pin) ? 'H' : 'L'; }

// For levels, which would interrupt again as long as the pin stays where it is.
void hear_once(std::uint32_t pin) {
    hear(pin);
    dxi_GPIOINT_Disable_Interrupt(pin);
}

// Pins of the three words of the summary, and one with a line of its own.
constexpr std::uint32_t kPins[] = {6, 33, 79, 47};

TEST(GpioInt, EachTriggerInterruptsAndWakesAsItSays) {
    using W = mpmint_wakeup;
    struct Case {
        std::uint32_t trigger;
        const char* heard;
        W wakeup;
    };
    static constexpr Case kCases[] = {
        {0, "H", {W::kLevel, W::kHigh, 4}},   {1, "L", {W::kLevel, W::kLow, 4}},
        {2, "HH", {W::kEdge, W::kHigh, 4}},   {3, "LL", {W::kEdge, W::kLow, 4}},
        {4, "HLHL", {W::kEdge, W::kBoth, 4}},
    };
    testing_gpioint::run([] {
        for (const std::uint32_t pin : kPins) {
            for (const Case& one : kCases) {
                SCOPED_TRACE(testing::Message() << "pin " << pin << ", trigger " << one.trigger);
                g_heard.clear();
                const auto routine = one.trigger < 2 ? hear_once : hear;
                // Registered as rising first, so that another trigger and its wake-up have to come
                // from the call that follows.
                ASSERT_EQ(dxi_GPIOINT_Register_Interrupt(pin, routine, pin, 2), 0);
                ASSERT_EQ(dxi_GPIOINT_Set_Trigger(pin, one.trigger), 0);
                pulse(pin, 2);
                EXPECT_EQ(mpmint_wakeup_of(pin), one.wakeup);
                ASSERT_EQ(dxi_GPIOINT_Deregister_Interrupt(pin), 0);
                pulse(pin);
                EXPECT_EQ(g_heard, one.heard);
                EXPECT_FALSE(mpmint_wakeup_of(pin));
            }
        }
    });
}

TEST(GpioInt, AnEdgeWaitsWhileItIsDisabled) {
    testing_gpioint::run([] {
        DalDeviceHandle* device;
        // The driver's second id; the handle gives `is_enabled` and `clear`, which the plain calls
        // do not have.
        ASSERT_EQ(DalSys_DeviceAttach(0x200008B, &device), 0);
        for (const std::uint32_t pin : kPins) {
            SCOPED_TRACE(pin);
            g_heard.clear();
            // Neither 0 nor 1, so an answer that is not written shows.
            std::uint32_t answer = 7;
            ASSERT_EQ(dxi_GPIOINT_Register_Interrupt(pin, hear, pin, 2), 0);
            EXPECT_EQ(dxi_GPIOINT_Register_Interrupt(pin, hear_once, pin, 2), -1);
            EXPECT_EQ(dxi_GPIOINT_Register_Interrupt(pin, hear, pin, 2), 0);
            dxi_GPIOINT_Disable_Interrupt(pin);
            dal_call(device, &GpioIntInterface::is_enabled, pin, &answer);
            EXPECT_EQ(answer, 0u);
            pulse(pin);
            dxi_GPIOINT_Is_Interrupt_Pending(pin, &answer);
            EXPECT_EQ(answer, 1u);
            EXPECT_EQ(g_heard, "");
            dxi_GPIOINT_Enable_Interrupt(pin);
            // One call for the waiting edge. It hears L, not H, because the pulse is over by the
            // time the pin is enabled.
            EXPECT_EQ(g_heard, "L");

            dxi_GPIOINT_Disable_Interrupt(pin);
            pulse(pin);
            dal_call(device, &GpioIntInterface::clear, pin);
            dxi_GPIOINT_Enable_Interrupt(pin);
            EXPECT_EQ(g_heard, "L");
            dxi_GPIOINT_Trigger_Interrupt(pin);
            EXPECT_EQ(g_heard, "LL");
        }
        EXPECT_EQ(dxi_GPIOINT_Register_Interrupt(80, hear, 0, 2), -1);
        EXPECT_EQ(dxi_GPIOINT_Set_Trigger(80, 2), -1);
    });
}

void with_modules(const std::function<void()>& body) {
    testing_gpioint::run([&] {
        testing_module::start({{dxi::kGpioInterruptIds, dxi_gpioint_request}});
        body();
    });
}

TEST(GpioIntRequests, EveryEdgeIsACallUntilThePinIsDeregistered) {
    with_modules([] {
        Guest guest;
        ASSERT_EQ(guest.ask(65986, 0, 6, guest.memory->routine, 77, 2), 0);
        pulse(6, 3);  // before the callback thread gets a turn
        sleep_ms(10);
        // The first edge queues a call and the other two are counted; each finished call queues
        // the next while some are owed.
        ASSERT_EQ(guest.calls.size(), 3u);
        EXPECT_EQ(guest.calls[2][0], 77u);

        // The call for pin 6 waits behind this one.
        ASSERT_EQ(guest.ask(65986, 0, 7, guest.memory->other_routine, 88, 2), 0);
        // Runs inside the call for pin 7 while one for pin 6 is queued. Registering pin 6 again
        // gives it a new serial, so the queued call and the second one owed are dropped.
        guest.on_call = [&] {
            EXPECT_EQ(guest.request(65987, 0, 6), 0);
            EXPECT_EQ(guest.request(65986, 0, 6, guest.memory->routine, 99, 2), 0);
        };
        pulse(7);
        pulse(6, 2);
        sleep_ms(10);
        EXPECT_EQ(guest.calls.size(), 4u);
    });
}

TEST(GpioIntRequests, ALevelIsMaskedDuringTheRoutineAndLeavesTimeToOthers) {
    with_modules([] {
        Guest guest;
        ASSERT_EQ(guest.ask(65986, 0, 40, guest.memory->routine, 0, 0), 0);
        // The level stays for 30 ms of the routine; unmasked, it would bring more calls than one.
        guest.on_call = [] {
            sleep_ms(30);
            hold(40, false);
        };
        hold(40, true);
        sleep_ms(100);
        EXPECT_EQ(guest.calls.size(), 1u);

        guest.on_call = nullptr;
        hold(40, true);
        sleep_ms(100);
        // The level does not end now. Sixteen calls run between two rests, so seven bursts are
        // enough: 7 * 16 = 112.
        EXPECT_GE(guest.calls.size(), 100u);
        std::uint64_t rest = 0;  // for which the processor may sleep
        guest.run([&] { rest = kron_timer_next_timeout(); });
        EXPECT_EQ(rest, 1u);
        EXPECT_EQ(guest.ask(65990, 0, 40), 0) << "in a thread less urgent than the routine's";
        // Lets a call that is already on its way finish before the count starts.
        sleep_ms(20);
        guest.calls.clear();
        sleep_ms(100);
        EXPECT_EQ(guest.calls.size(), 0u);
    });
}

TEST(GpioIntRequests, OnlyItsOwnPinsAndRoutinesServeAModule) {
    with_modules([] {
        Guest one, other;
        const std::uint32_t routine = one.memory->routine;
        auto* answer = other.put<std::uint32_t>(0);
        EXPECT_EQ(one.ask(65986, 0, 6, routine, 0, 5), -2);
        // An address in the image, not in the module.
        EXPECT_EQ(one.ask(65986, 0, 6, hear, 0, 2), -2);
        EXPECT_EQ(one.ask(65986, 0, 6, 0, 0, 2), -2);
        EXPECT_EQ(one.ask(65986, 0, 80, routine, 0, 2), -1);
        ASSERT_EQ(one.ask(65986, 0, 6, routine, 0, 1), 0);
        EXPECT_EQ(one.ask(65986, 0, 6, routine, 0, 1), 0);
        EXPECT_EQ(one.ask(65986, 0, 6, one.memory->other_routine, 0, 2), -1);
        EXPECT_EQ(one.ask(65988, 0, 6, 5), -2);
        EXPECT_EQ(one.ask(65992, 0, 6, 0), -2);
        EXPECT_EQ(one.ask(65992, 0, 6, answer), -2);

        ASSERT_EQ(dxi_GPIOINT_Register_Interrupt(7, hear, 7, 2), 0);
        for (const std::uint32_t pin : {6, 7}) {
            // Pin 6 is taken by `one`, pin 7 by the image: the first is refused by its listener,
            // the second by the driver.
            EXPECT_EQ(other.ask(65986, 0, pin, other.memory->routine, 0, 2), -1);
            for (const std::uint32_t id : {65987, 65988, 65989, 65990, 65991, 65993}) {
                EXPECT_EQ(other.ask(id, 0, pin, 2), -1) << id;
            }
            EXPECT_EQ(other.ask(65992, 0, pin, answer), -1);
        }

        one.stop();  // with its level asserted
        // Works because stopping `one` gave pin 6 back. The single call counted below is the one
        // raised by hand; nothing of `one` is left over.
        ASSERT_EQ(other.ask(65986, 0, 6, other.memory->routine, 0, 2), 0);
        EXPECT_EQ(other.ask(65991, 0, 6), 0);
        sleep_ms(10);
        EXPECT_EQ(other.calls.size(), 1u);
    });
}

}  // namespace
