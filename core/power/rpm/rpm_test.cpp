/*
 * Checks the layout of pairs, the numbering and waiting of messages, and the way from a client's
 * vote to the sets of the power manager. Each test runs its body inside `run`, which starts the
 * transport and the protocol first. The tests then read back through `hw::rpm_value` what the
 * manager was asked for, and set the delay of its acknowledgements where time matters.
 */
#include "core/power/rpm/rpm.h"

#include <gtest/gtest.h>

#include <functional>
#include <vector>

#include "core/power/npa/query.h"
#include "core/power/npa/remote.h"
#include "core/power/rpm/testing.h"
#include "platform/hw/clock.h"
#include "platform/hw/rpm.h"

namespace {

using testing_rpm::run;

constexpr std::uint32_t kType = rpm_name("bmas");
constexpr std::uint32_t kKey = rpm_name("bw");

TEST(Kvp, PairsAreWholeWordsLittleEndian) {
    run([] {
        // Too small for even one pair, so the puts have to grow it: to 16 bytes for the first,
        // then to 32.
        kvp_buffer* buffer = kvp_create(4);
        const std::uint8_t value[] = {0x11, 0x22, 0x33, 0x44, 0x55};
        ASSERT_TRUE(kvp_put(buffer, kKey, 5, value));
        // An empty value is a bare header of 8 bytes, without filling.
        ASSERT_TRUE(kvp_put(buffer, 0x736E746C, 0, nullptr));
        const std::uint8_t expected[] = {
            'b',  'w',  0,    0,    5,    0, 0, 0,  // key, length
            0x11, 0x22, 0x33, 0x44, 0x55, 0, 0, 0,  // value
            0x6C, 0x74, 0x6E, 0x73, 0,    0, 0, 0,
        };
        const auto bytes = kvp_bytes(buffer);
        EXPECT_EQ(std::vector(bytes.begin(), bytes.end()),
                  std::vector(std::begin(expected), std::end(expected)));
        // Header, length and filling wrap to 8 here, which would fit; the limit on the length has
        // to refuse it.
        EXPECT_FALSE(kvp_put(buffer, kKey, 0xFFFFFFFF, value));
        kvp_clear(buffer);
        EXPECT_TRUE(kvp_bytes(buffer).empty());
        kvp_destroy(buffer);
    });
}

// The value takes 8 bytes, so the tests can send more than 32 bits. The buffer may go right after
// the post, before any acknowledgement.
std::uint32_t post(std::uint32_t set, std::uint64_t value) {
    kvp_buffer* buffer = kvp_create(64);
    EXPECT_TRUE(kvp_put(buffer, kKey, sizeof value, &value));
    const std::uint32_t message = rpm_post_request(set, kType, 7, buffer);
    kvp_destroy(buffer);
    return message;
}

TEST(Rpm, BarrierWaitsForTheAcknowledgement) {
    run([] {
        hw::rpm_set_delay(19'200);
        const std::uint64_t start = hw::clock_now();
        // Wider than a word, to show that the upper half arrives too.
        const std::uint32_t message = post(kRpmActiveSet, 0x123456789);
        EXPECT_NE(message, 0u);
        EXPECT_NE(rpm_message_in_flight(), 0u);
        rpm_barrier(message);
        // Exactly the delay: the clock moves only as far as the wait takes it.
        EXPECT_EQ(hw::clock_now() - start, 19'200u);
        EXPECT_EQ(rpm_message_in_flight(), 0u);
        // A number already acknowledged and 0 both return without any time passing.
        rpm_barrier(message);
        rpm_barrier(0);
        EXPECT_EQ(hw::clock_now() - start, 19'200u);
        EXPECT_EQ(hw::rpm_value(kRpmActiveSet, kType, 7, kKey), 0x123456789u);
        EXPECT_EQ(hw::rpm_value(kRpmSleepSet, kType, 7, kKey), std::nullopt);
    });
}

TEST(Rpm, BarrierWorksWithInterruptsMasked) {
    run([] {
        hw::rpm_set_delay(19'200);
        const std::uint32_t message = post(kRpmActiveSet, 1);
        // Masked only after the post, so that the barrier has to poll for an acknowledgement the
        // handler can't take.
        kernel::InterruptLock masked;
        rpm_barrier(message);
        EXPECT_EQ(rpm_message_in_flight(), 0u);
    });
}

TEST(Rpm, WithdrawsOnlyWhatWasAskedFor) {
    run([] {
        // Nothing stands in the sleep set yet, so nothing is sent. After the post below, the first
        // withdrawal gets a number and the second gets 0 again.
        EXPECT_EQ(rpm_post_request(kRpmSleepSet, kType, 7, nullptr), 0u);
        post(kRpmSleepSet, 5);
        EXPECT_NE(rpm_post_request(kRpmSleepSet, kType, 7, nullptr), 0u);
        EXPECT_EQ(rpm_post_request(kRpmSleepSet, kType, 7, nullptr), 0u);
        EXPECT_EQ(hw::rpm_value(kRpmSleepSet, kType, 7, kKey), std::nullopt);
    });
}

TEST(Rpm, MoreMessagesThanPlacesWait) {
    run([] {
        std::uint32_t last = 0;
        // 100 posts for 32 places: from the 33rd on, a post must wait if none has been
        // acknowledged by then. All are for one resource, so the last value, 99, is what remains.
        for (std::uint32_t i = 0; i < 100; ++i) last = post(kRpmActiveSet, i);
        rpm_barrier(last);
        // Only the last message was waited for, so an empty table shows that the earlier ones were
        // acknowledged too.
        EXPECT_EQ(rpm_message_in_flight(), 0u);
        EXPECT_EQ(hw::rpm_value(kRpmActiveSet, kType, 7, kKey), 99u);
    });
}

TEST(RpmProtocol, SendsTheStateOfRemoteResources) {
    run([] {
        constexpr std::uint32_t kSmpa = rpm_name("smpa"), kLevel = rpm_name("vlvl");
        static rpm_remote rail = {kSmpa, 3, kLevel};
        static npa_remote_definition definition = {.local_name = "/vdd/cx/vlvl",
                                                   .remote_name = "smpa3",
                                                   .protocol = kRpmProtocol,
                                                   .plugin = &npa_max_plugin,
                                                   .units = "level",
                                                   .data = &rail};
        npa_remote_define_resource_cb(&definition, 0, nullptr, nullptr);
        ASSERT_NE(definition.handle, nullptr);
        const auto level = [&](std::uint32_t set) { return hw::rpm_value(set, kSmpa, 3, kLevel); };
        // The resource starts at 0, and the driver sends nothing for that.
        EXPECT_EQ(level(kRpmActiveSet), std::nullopt);

        const auto client = [](std::uint32_t type) {
            return npa_create_sync_client("/vdd/cx/vlvl", "test", type, 0, nullptr);
        };
        npa_client* required = client(NPA_CLIENT_REQUIRED);
        npa_issue_scalar_request(required, 128);
        EXPECT_EQ(level(kRpmActiveSet), 128u);
        // The required 128 holds awake and asleep alike, so the sleep set needs no request of its
        // own.
        EXPECT_EQ(level(kRpmSleepSet), std::nullopt);
        // Without fire-and-forget the driver has waited before the request returns.
        EXPECT_EQ(rpm_message_in_flight(), 0u);

        npa_client* awake = client(NPA_CLIENT_SUPPRESSIBLE);
        npa_set_request_attribute(awake, kNpaFireAndForget);
        npa_issue_scalar_request(awake, 256);
        // Now the driver returns at once, and its messages are still on their way.
        EXPECT_NE(rpm_message_in_flight(), 0u);
        EXPECT_EQ(level(kRpmActiveSet), 256u);
        // A suppressible vote doesn't count in sleep, where the required 128 remains. As that
        // differs from 256, the sleep set now gets a request.
        EXPECT_EQ(level(kRpmSleepSet), 128u);

        npa_set_request_attribute(awake, kNpaNextActiveSet);
        npa_issue_scalar_request(awake, 384);
        // The new state went to the next active set alone, so the present one keeps 256.
        EXPECT_EQ(level(kRpmActiveSet), 256u);
        EXPECT_EQ(level(kRpmNextActiveSet), 384u);
    });
}

TEST(Board, RegulatorsFollowTheirClients) {
    run([] {
        npa_client* card = npa_create_sync_client("/pmic/client/sd", "test", 64, 0, nullptr);
        // Above the highest mode, so the resource's maximum brings the 9 down to 3.
        npa_issue_scalar_request(card, 9);
        EXPECT_EQ(hw::rpm_value(0, rpm_name("ldoa"), 11, rpm_name("mode")), 3u);
    });
}

}  // namespace
