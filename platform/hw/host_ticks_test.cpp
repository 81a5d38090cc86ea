/*
 * Parks 1.5 in an x87 register while a loop spins, and repeats this until ten ticks have been
 * seen, so that ticks can land within the loop.
 */
#include "platform/hw/host_ticks.h"

#include <gtest/gtest.h>

TEST(HostTicks, LeaveTheX87RegistersAsTheyAre) {
    hw::host_ticks_start(hw::host_clock());
    for (int ticks = 0; ticks < 10; ticks += hw::host_tick_came()) {
        const double before = 1.5;
        double after = 0;
        asm volatile("fldl %1\n mov $50000, %%ecx\n 1: loop 1b\n fstpl %0"
                     : "=m"(after)
                     : "m"(before)
                     : "ecx", "st");
        ASSERT_EQ(before, after);
    }
    hw::host_ticks_stop();
}
