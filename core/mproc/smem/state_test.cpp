/*
 * Exercises the state words against a simulated modem, and the event log. The shared memory has to
 * be started before a word can exist, and the modem answers in its own word after an interrupt, so
 * the tests let time pass between writing and reading.
 */
#include <gtest/gtest.h>

#include "core/kernel/testing.h"
#include "core/mproc/smem/smem.h"
#include "core/mproc/smem/smem_log.h"
#include "core/mproc/smem/smp2p.h"
#include "core/mproc/smem/smsm.h"
#include "platform/hw/clock.h"
#include "platform/hw/registers.h"

namespace {

TEST(StateWords, ModemAnswersAFatalError) {
    testing_kernel::run([] {
        // The shared memory isn't started, so there is no word to write and the call does nothing.
        smp2p_write("master-kernel", 1, 1, 0);  // too early: nobody minds
        ASSERT_EQ(smem_init(), 0);
        smp2p_init();
        testing_kernel::sleep_ms(10);
        EXPECT_EQ(smp2p_read("slave-kernel"), 0u);

        // The fatal path polls with interrupts masked.
        kernel::InterruptLock masked;
        // The word changes but the modem isn't interrupted, so no answer may come.
        smp2p_write("master-kernel", 1, 1, kSmp2pQuiet);
        hw::busy_wait(19'200);
        EXPECT_EQ(smp2p_read("slave-kernel"), 0u);
        // The value is the same as before; the interrupt alone makes the modem look.
        smp2p_write("master-kernel", 1, 1, 0);
        hw::busy_wait(19'200);
        EXPECT_EQ(smp2p_read("slave-kernel"), 8u);
    });
}

TEST(StateWords, AModemMayAnswerLateOrNever) {
    testing_kernel::run([] {
        smem_init();
        modem::claim_interrupt();
        smp2p_write("master-kernel", 1, 1, kSmp2pQuiet);
        modem::ready_after(hw::kNever);
        // Raises the modem's interrupt directly, without touching the word, which was written
        // quietly above.
        hw::write32(modem::kInterrupt, 2);
        testing_kernel::sleep_ms(10'000);
        EXPECT_EQ(smp2p_read("slave-kernel"), 0u);

        modem::ready_after(hw::kCountsPerSecond);
        hw::write32(modem::kInterrupt, 2);
        // 990 ms and then 20 more bracket the one second after which the modem answers.
        testing_kernel::sleep_ms(990);
        EXPECT_EQ(smp2p_read("slave-kernel"), 0u);
        testing_kernel::sleep_ms(20);
        EXPECT_EQ(smp2p_read("slave-kernel"), 8u);
    });
}

TEST(StateWords, MaskSelectsTheBits) {
    testing_kernel::run([] {
        smem_init();
        const std::uint32_t* word = smem::word(smem::Owner::kFirmware, "bits");
        // Only the low byte is selected: 0x1234 & 0xFF = 0x34.
        smp2p_write("bits", 0xFF, 0x1234, 0);
        EXPECT_EQ(*word, 0x34u);
        // 0x34 keeps its unselected bits, 0x04, and gains 0xF0F0.
        smp2p_write("bits", 0xF0F0, 0xFFFF, 0);
        EXPECT_EQ(*word, 0xF0F4u);
        EXPECT_EQ(smem::word(smem::Owner::kFirmware, "a name of 16 ch."), nullptr);
        // 26 more names are too many for the table: "z" finds no room, and the word made first
        // must remain unharmed.
        for (char name[] = "a"; name[0] <= 'z'; ++name[0]) smp2p_write(name, 1, 1, 0);
        EXPECT_EQ(smem::word(smem::Owner::kFirmware, "z"), nullptr);
        EXPECT_EQ(*word, 0xF0F4u);
    });
}

TEST(StateWords, TellWhoHasStarted) {
    testing_kernel::run([] {
        smem_init();
        EXPECT_FALSE(smsm_modem_has_started());
        smsm_init();
        // The modem reports its own start only after it has been told of this one.
        testing_kernel::sleep_ms(10);
        EXPECT_TRUE(smsm_modem_has_started());
    });
}

TEST(SharedLog, KeepsTheNewestEvents) {
    testing_kernel::run([] {
        EXPECT_EQ(smem_log_get(0), nullptr);
        smem_log_init();
        EXPECT_EQ(smem_log_get(0)->id, kSmemLogStart);
        // With the start event that makes 201, so the oldest are overwritten. The newest holds
        // 199, and the one 127 places older 199 - 127 = 72.
        for (std::uint32_t i = 0; i < 200; ++i) smem_log_event6_ex(0, 0x60001, i, 2, 3, 4, 5, 6);
        EXPECT_EQ(smem_log_get(0)->words[0], 199u);
        EXPECT_EQ(smem_log_get(0)->words[5], 6u);
        EXPECT_EQ(smem_log_get(127)->words[0], 72u);
        EXPECT_EQ(smem_log_get(128), nullptr);
    });
}

}  // namespace
