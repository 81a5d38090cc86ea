/*
 * Checks first the arithmetic that turns a request into a need, then the arbiter as a whole:
 * clients ask, and the tests read back the clocks, the power manager's values and the registers.
 * Each test of the whole goes through `run`, which starts the arbiter and its two clocks before
 * the body. The steps in a body build on each other, as earlier requests stay in force until
 * completed, replaced or destroyed.
 */
#include <gtest/gtest.h>

#include "core/power/icb/arbiter.h"
#include "core/power/icb/board.h"
#include "core/power/npa/query.h"
#include "core/power/rpm/testing.h"
#include "core/systemdrivers/chip/register_mapping.h"
#include "platform/hw/registers.h"
#include "platform/hw/rpm.h"

namespace {

constexpr std::uint32_t kBw = rpm_name("bw"), kMaster = rpm_name("bmas"), kSlave = rpm_name("bslv"),
                        kLatency = rpm_name("blat");
constexpr std::uint64_t kMegabyte = 1'000'000;

void define_clock(const char* name) {
    // The definitions are on the heap because a resource goes on pointing to its definition after
    // this function has returned.
    auto* clock = new npa_resource_definition{
        .name = name, .units = "KHz", .max = kNpaNoLimit, .plugin = &npa_max_plugin};
    auto* node = new npa_node_definition{
        .name = name, .driver = npa_take_state, .resource_count = 1, .resources = clock};
    npa_define_node(node, nullptr, nullptr, nullptr);
}

void run(std::function<void()> body) {
    testing_rpm::run(
        [body = std::move(body)] {
            // The arbiter is started before its clocks are defined, so each run also covers its
            // wait for them.
            icbarb_init();
            define_clock("/clk/bimc");
            define_clock("/clk/pcnoc");
            body();
        },
        {{nullptr, &register_mapping_driver}});
}

// An unknown clock fails the query and with it the test, instead of passing for a clock at 0.
std::uint32_t khz(const char* clock) {
    npa_query_result result{};
    EXPECT_EQ(npa_query_by_name(clock, kNpaActiveState, &result), kNpaQueryOk);
    return result.value;
}

constexpr icb_route kCrypto = {kIcbCrypto, kIcbMemory}, kProcessor = {kIcbProcessor, kIcbMemory};

icb_request bandwidth(std::uint64_t peak, std::uint64_t average) {
    return {.type = kIcbBandwidth, .bandwidth = {peak, average}, .latency = 0};
}

TEST(Needs, EachWayToTellABandwidth) {
    constexpr std::uint64_t kTooMuch = ~std::uint64_t{0};
    // Marks the cases that must be refused; no sound case has this peak.
    constexpr std::uint64_t kInvalid = 12345;
    const auto transfer = [](std::uint64_t bytes, std::uint32_t us, std::uint32_t period) {
        // The latency of 9 must come out as 0 from a type below 6, which carries none.
        return icb_request{.type = 0, .transfer = {bytes, us, period}, .latency = 9};
    };
    const auto usage = [](std::uint64_t bandwidth, std::uint32_t percentage) {
        return icb_request{.type = 4, .usage = {bandwidth, percentage, 0}, .latency = 9};
    };
    // Rounding is up and comes before the multiplication: 1001 bytes in 10 us are 101 bytes a
    // microsecond, so 101 MB/s, and over a period of 100 us they are 11 MB/s. Likewise 20 percent
    // of 1001 is 11 * 20 = 220. Zero bytes are sound even with zero times, one byte in no time is
    // not, and products beyond 64 bits are refused. Type 5 counts as type 2, and 9 is the first
    // type out of range.
    const struct {
        icb_request request;
        std::uint64_t peak, average;
        std::uint32_t latency;
    } kCases[] = {
        {transfer(1001, 10, 100), 101 * kMegabyte, 11 * kMegabyte, 0},
        {transfer(0, 0, 0), 0, 0, 0},
        {transfer(1, 0, 5), kInvalid, 0, 0},
        {transfer(1, 5, 0), kInvalid, 0, 0},
        {transfer(kTooMuch, 1, 1), kInvalid, 0, 0},
        {usage(1001, 20), 1001, 11 * 20, 0},
        {usage(kTooMuch, 101), kInvalid, 0, 0},
        {{.type = 5, .bandwidth = {7, 8}, .latency = 9}, 7, 8, 0},
        {{.type = 8, .bandwidth = {7, 8}, .latency = 9}, 7, 8, 9},
        {{.type = 9, .bandwidth = {7, 8}, .latency = 9}, kInvalid, 0, 0},
    };
    for (const auto& test : kCases) {
        SCOPED_TRACE(&test - kCases);
        icb::Need need;
        ASSERT_EQ(icb::convert(test.request, need), test.peak != kInvalid);
        // After a refusal the need may be half filled, so it is not compared.
        if (test.peak == kInvalid) continue;
        EXPECT_EQ(need, (icb::Need{test.peak, test.average, test.latency}));
    }
}

TEST(Arbiter, ClocksAndThePowerManagerFollowTheSumOfAllRequests) {
    run([] {
        npa_client* crypto = icbarb_create_suppressible_client("crypto", &kCrypto, 1);
        npa_client* processor = icbarb_create_client("processor", &kProcessor, 1);
        const icb_request large = bandwidth(300 * kMegabyte, 100 * kMegabyte);
        EXPECT_EQ(icbarb_issue_request(crypto, &large, 1), kIcbOk);
        EXPECT_EQ(khz("/clk/pcnoc"), 50'000u);  // 37,500 over 8 bytes
        EXPECT_EQ(khz("/clk/bimc"), 100'000u);
        EXPECT_EQ(hw::rpm_value(kRpmActiveSet, kMaster, kIcbCrypto, kBw), 300 * kMegabyte);
        // A suppressible client counts for nothing asleep, which shows here as a value of 0, not
        // as a missing one.
        EXPECT_EQ(hw::rpm_value(kRpmSleepSet, kMaster, kIcbCrypto, kBw), 0u);
        EXPECT_EQ(rpm_message_in_flight(), 0u);

        // Averages add up where the ways meet, peaks do not.
        const icb_request steady = bandwidth(0, 3000 * kMegabyte);
        // The slave's sum is 100 + 3000 MB/s awake but only 3000 asleep, where the crypto client
        // drops out. 3000 MB/s over 8 bytes need 375,000 kHz, and the clock goes to 403,200.
        EXPECT_EQ(icbarb_issue_request(processor, &steady, 1), kIcbOk);
        EXPECT_EQ(hw::rpm_value(kRpmActiveSet, kSlave, kIcbMemory, kBw), 3100 * kMegabyte);
        EXPECT_EQ(hw::rpm_value(kRpmSleepSet, kSlave, kIcbMemory, kBw), 3000 * kMegabyte);
        EXPECT_EQ(khz("/clk/bimc"), 403'200u);  // 375,000 at the processor
        EXPECT_EQ(khz("/clk/pcnoc"), 50'000u);

        // Turned into a required client, it counts asleep too.
        npa_set_client_type_required(crypto);
        // Both sets now want 3100 MB/s, and the sleep set is then expected to have no value of its
        // own.
        EXPECT_EQ(hw::rpm_value(kRpmSleepSet, kSlave, kIcbMemory, kBw), std::nullopt);

        icbarb_complete_request(crypto);
        EXPECT_EQ(khz("/clk/pcnoc"), 1u);  // for the settings
        EXPECT_EQ(hw::rpm_value(kRpmActiveSet, kMaster, kIcbCrypto, kBw), std::nullopt);
        EXPECT_EQ(hw::rpm_value(kRpmActiveSet, kSlave, kIcbMemory, kBw), 3000 * kMegabyte);
        icbarb_destroy_client(processor);
        EXPECT_EQ(hw::rpm_value(kRpmActiveSet, kSlave, kIcbMemory, kBw), std::nullopt);
        // The log has the bandwidths in hexadecimal: 0x11e1a300 is the peak of 300,000,000 and
        // 0x05f5e100 the average of 100,000,000.
        EXPECT_NE(testing_npa::log_text("ICB Arb Log")
                      .find("Issue Pair Request (MID: 23, SID: 0) (request: Ib: 0x11e1a300 "
                            "Ab: 0x05f5e100)"),
                  std::string::npos);
    });
}

TEST(Arbiter, TheShortestLatencyCounts) {
    run([] {
        npa_client* clients[2];
        for (npa_client*& client : clients) client = icbarb_create_client("c", &kProcessor, 1);
        const auto ask = [&](int who, std::uint32_t latency) {
            const icb_request request = {
                .type = kIcbBandwidthWithLatency, .bandwidth = {1, 1}, .latency = latency};
            EXPECT_EQ(icbarb_issue_request(clients[who], &request, 1), kIcbOk);
            return hw::rpm_value(kRpmActiveSet, kLatency, kIcbProcessor, 0x736E746C);
        };
        EXPECT_EQ(ask(0, 500), 500u);
        EXPECT_EQ(ask(1, 300), 300u);
        // A latency of 0 means no wish, not the shortest one: the 500 of the other client counts
        // again, and once both are at 0 the value is gone.
        EXPECT_EQ(ask(1, 0), 500u);
        EXPECT_EQ(ask(0, 0), std::nullopt);
    });
}

TEST(Arbiter, RefusesWhatItCannotServe) {
    run([] {
        // One unknown route is enough to refuse the whole client, though the first one is good.
        constexpr icb_route kNowhere[] = {kProcessor, {5, 5}};
        EXPECT_EQ(icbarb_create_client("lost", kNowhere, 2), nullptr);
        EXPECT_EQ(icbarb_create_client("none", nullptr, 1), nullptr);

        constexpr icb_route kRoutes[] = {kProcessor, kCrypto};
        npa_client* client = icbarb_create_client("both", kRoutes, 2);
        icb_request requests[] = {bandwidth(kMegabyte, 0), bandwidth(kMegabyte, 0)};
        EXPECT_EQ(icbarb_issue_request(client, requests, 2), kIcbOk);
        EXPECT_EQ(icbarb_issue_request(client, requests, 1), kIcbWrongCount);
        EXPECT_EQ(icbarb_issue_request(nullptr, requests, 2), kIcbInvalid);
        EXPECT_EQ(icbarb_issue_request(client, nullptr, 2), kIcbInvalid);
        // The three refused calls returned before they wrote to the client's elements, so the
        // first request still stands.
        EXPECT_EQ(hw::rpm_value(kRpmActiveSet, kMaster, kIcbProcessor, kBw), kMegabyte);

        requests[1].type = 9;  // spoils the other one too
        EXPECT_EQ(icbarb_issue_request(client, requests, 2), kIcbInvalid);
        EXPECT_EQ(hw::rpm_value(kRpmActiveSet, kMaster, kIcbProcessor, kBw), std::nullopt);
    });
}

TEST(Buses, SettingsAndRequestsComeBackAfterASleep) {
    run([] {
        constexpr std::uint32_t kPriority = 0x00400000 + 0x1000 + 4;  // the processor's
        EXPECT_EQ(hw::read32(kPriority), 2u);
        npa_client* client = icbarb_create_client("c", &kProcessor, 1);
        const icb_request request = bandwidth(kMegabyte, 0);
        icbarb_issue_request(client, &request, 1);

        // Undoes by hand what a sleep would lose: the priority in the register and the processor's
        // entry in the active set. The restore has to bring back both without a new request from
        // the client.
        hw::write32(kPriority, 0);
        hw::rpm_send({1, kRpmActiveSet, kMaster, kIcbProcessor}, {});
        icbarb_restore();
        EXPECT_EQ(hw::read32(kPriority), 2u);
        EXPECT_EQ(hw::rpm_value(kRpmActiveSet, kMaster, kIcbProcessor, kBw), kMegabyte);
        // Nothing is still on its way when the restore returns.
        EXPECT_EQ(rpm_message_in_flight(), 0u);
    });
}

}  // namespace
