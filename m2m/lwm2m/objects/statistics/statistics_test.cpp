#include "m2m/lwm2m/objects/statistics/statistics.h"

#include "m2m/lwm2m/objects/testing/testing.h"
#include "platform/modem/services/messages.h"
#include "platform/modem/services/profiles.h"
#include "platform/modem/services/state.h"

namespace {

using namespace testing_agent_objects;

void send_messages(int count) {
    constexpr std::uint8_t kSubmit[] = {0x00, 0x01, 0x00, 0x01, 0x81, 0xF1, 0x00, 0x00, 0x01, 0x41};
    for (int i = 0; i < count; ++i) EXPECT_TRUE(modem::send_message(kSubmit));
}

// To a port that does not answer; each packet has 1000 bytes with its headers.
void send_packets(int count) {
    const testing_inet::Socket socket(sock::kInet, sock::kDatagram);
    for (int i = 0; i < count; ++i) {
        EXPECT_EQ(
            0, socket.send_to(testing_inet::at(testing_net::kGateway, 9), std::string(972, 'x')));
        sleep_ms(50);
    }
}

TEST(StatisticsObject, CountsFromStartToStop) {
    run([] {
        // The network chooses its APN.
        ASSERT_TRUE(modem::set_profile(6, {.pdp_type = kWdsPdpIpv4v6, .apn = ""}));
        const Agent agent({OBJECT(ConnStats)});
        const auto counts = [&] {
            return agent.get("/7/0/0").substr(4) + agent.get("/7/0/1").substr(3) +
                   agent.get("/7/0/2").substr(3);
        };
        const auto traffic = [] {
            send_messages(9);
            lwm2m_sms_count_received();
            send_packets(5);
        };
        agent.bring_context_up();
        modem::state().messages_sent = 241;
        traffic();
        EXPECT_EQ("0 0 0", counts());

        EXPECT_EQ("204", agent.post("/7/0/6"));
        traffic();
        EXPECT_EQ("9 1 4", counts()) << "from 250 to 3";
        traffic();
        EXPECT_EQ("204", agent.post("/7/0/7"));
        traffic();
        EXPECT_EQ("18 2 9", counts());
        EXPECT_EQ("204", agent.post("/7/0/6"));
        EXPECT_EQ("0 0 0", counts());
    });
}

TEST(StatisticsObject, APeriodEndsByItselfAndIsSampledOnTheWay) {
    run([] {
        const Agent agent({OBJECT(ConnStats)});
        EXPECT_EQ("204", agent.write("/7/0/8", "600"));
        EXPECT_EQ("204", agent.post("/7/0/6"));
        EXPECT_EQ("204", agent.post("/7/0/7")) << "and does nothing";
        // Without a sample in each step the card's counter would wrap unseen.
        for (const int seconds : {179, 180, 180, 60}) {
            sleep_ms(seconds * 1000);
            send_messages(200);
        }
        sleep_ms(2000);
        send_messages(1);
        lwm2m_sms_count_received();
        EXPECT_EQ("205 800", agent.get("/7/0/0"));
        EXPECT_EQ("205 0", agent.get("/7/0/1"));
        agent.expect_refusals(7, 0, {{0, raw(0), 500}, {8, std::string(255, 1), 500}});

        // 2^32 ms and a second
        EXPECT_EQ("204", agent.write("/7/0/8", "4294968"));
        EXPECT_EQ("204", agent.post("/7/0/6"));
        sleep_ms(5000);
        send_messages(3);
        EXPECT_EQ("205 3", agent.get("/7/0/0"));
    });
}

TEST(StatisticsObject, AnOutageLeavesTheBytesAndAFailedSampleIsAnError) {
    run([] {
        const Agent agent({OBJECT(ConnStats)});
        agent.bring_context_up();
        EXPECT_EQ("204", agent.post("/7/0/6"));
        send_packets(3);
        EXPECT_EQ("205 2", agent.get("/7/0/2"));
        EXPECT_EQ(0, brant_lwm2m_utils_pdp_reset(1));
        sleep_ms(5000);
        EXPECT_EQ("205 2", agent.get("/7/0/2"));
        agent.bring_context_up();
        send_packets(3);
        EXPECT_EQ("205 5", agent.get("/7/0/2"));
        EXPECT_EQ(0, brant_lwm2m_utils_set_apnname_by_cid(1, "other"));
        EXPECT_EQ("205 0", agent.get("/7/0/2")) << "the count of another APN";

        send_messages(2);
        script("fail uim 32 3");
        EXPECT_EQ("(500)", agent.value(7, 0, 0));
        script("late uim 32 2000");
        EXPECT_EQ("205 2", agent.get("/7/0/0"));
    });
}

TEST(StatisticsObject, EachOperatorHasItsResourcesAndTheCollectionEndsWithTheAgent) {
    run([] {
        for (const auto& [name, expected] :
             {std::pair{"ATT", "0123458"}, {"TMO", "23"}, {"VZW", ""}, {"BRANT", "01238"}}) {
            const Agent agent({OBJECT(ConnStats)}, name);
            std::string readable;
            for (const char id : std::string("0123458")) {
                if (agent.get(std::string("/7/0/") + id) == "205 0") readable += id;
            }
            EXPECT_EQ(expected, readable) << name;
            agent.post("/7/0/6");
        }
        testing_agent::Trace trace;
        sleep_ms(400'000);
        EXPECT_FALSE(trace.had("Failed"));
    });
}

}  // namespace
