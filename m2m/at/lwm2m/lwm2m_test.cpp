#include "m2m/at/lwm2m/lwm2m.h"

#include "m2m/at/lwm2m/testing.h"
#include "m2m/lwm2m/api/api.h"
#include "m2m/lwm2m/session/testing.h"
#include "m2m/m2mb/parser_service/parser_service.h"

namespace {

using testing_atlwm2m::ask;

using Steps = std::initializer_list<std::pair<std::string, std::string>>;
void expect(Steps steps) {
    for (const auto& [command, answer] : steps)
        EXPECT_EQ(answer, ask("#LWM2M" + command)) << command;
}

void with_agent(const std::function<void(testing_session::Agent&)>& body) {
    testing_atp::run([&](M2MB_ATP_T* parser) {
        app_init_atlwm2m(parser);
        ask("+CMEE=1");
        EXPECT_EQ("3", ask("#LWM2MENA=1")) << "no agent runs yet";
        testing_session::Agent agent;
        body(agent);
    });
}

TEST(Lwm2mCommands, SwitchTheAgent) {
    with_agent([](testing_session::Agent&) {
        expect({{"STAT", "#LWM2MGETSTAT: 0,\"DIS\"|OK"},
                {"ENA?", "#LWM2MENA: 0|OK"},
                {"ENA=?", "#LWM2MENA: (0,1),(1-6),(0,1),(1-100),(1-100)|OK"},
                {"ENA=0,1", "4"},
                {"ENA=2", "3"},
                {"ENA=1,7", "3"},
                {"ENA=1,01", "3"},
                {"ENA=1,1,0,101", "3"},
                {"ENA=1,1,0,5,-5", "3"},
                {"ENA=1,1,0,5,5,5", "4"},
                {"ENA", "4"},
                {"ENA=1,3,,50", "OK"},
                {"ENA?", "#LWM2MENA: 1,3,0,5,5,\"ACTIVE\"|OK"},
                {"ENA=1", "3"},
                {"ACK=0", "4"},
                {"ACK=2", "3"},
                {"ACK=1", "3"},
                {"ENA=0", "OK"},
                {"STAT", "#LWM2MGETSTAT: 1,\"DEREG\"|OK"},
                {"STAT?", "4"}});
    });
}

TEST(Lwm2mCommands, ReadAndWriteEachType) {
    with_agent([](testing_session::Agent&) {
        expect({{"W=0,9000,0,2,,\"a,\\22b\"", "OK"},
                {"R=0,9000,0,2,", "#LWM2MR: 612C2262|OK"},
                {"W=0,9000,0,2,,\"a,b\"", "OK"},
                {"R=0,9000,0,2,", "#LWM2MR: \"a,b\"|OK"},
                {"W=0,9000,0,3,0,-17", "OK"},
                {"R=0,9000,0,3,0", "#LWM2MR: -17|OK"},
                {"W=0,9000,0,4,,12", "4"},
                {"W=0,9000,0,4,,12.0", "OK"},
                {"R=0,9000,0,4,", "#LWM2MR: 12.000000|OK"},
                {"W=0,9000,0,5,,1", "OK"},
                {"R=0,9000,0,5,", "#LWM2MR: 1|OK"},
                {"W=0,9000,0,6,,\"00fF\"", "OK"},
                {"R=0,9000,0,6,", "#LWM2MR: 00FF|OK"},
                {"W=0,9000,0,7,,1700000000", "OK"},
                {"R=0,9000,0,7,", "#LWM2MR: 1700000000|OK"},
                {"W=0,9000,0,8,,1", "4"},
                {"W=0,9000,0,13,,1", "3"},
                {"W=0,9000,0,2,", "3"},
                {"W=0,9000,0,2,,\"a\\2\"", "3"},
                {"W=4,9000,0,2,,a", "4"},
                {"W=?", "#LWM2MW: (0-4),(0-65535),(0-65535),(0-65535),(0-65535),|OK"},
                {"R=4,3,0,0,0", "4"},
                {"R=2,3,0,0,0", "3"},
                {"R=0,74536,0,2,", "3"},
                {"R=0,9000,,2,", "3"},
                {"R=0,9000,0,2", "4"},
                {"R=0,1,1,1,", "3"},
                {"R?", "OK"},
                {"E=0,9000,0,20,", "OK"},
                {"E=0,9000,0,2,", "3"},
                {"E=4,9000,0,20,", "3"}});

        m2mb_lwm2m_handle* other = nullptr;
        m2mb_lwm2m_init(
            &other, [](auto...) {}, nullptr);
        const m2mb_lwm2m_uri uri{M2MB_LWM2M_RESOURCE, 9000, 0, 8, 0};
        m2mb_lwm2m_write(other, &uri, "\3\0\1\0", 4);
        expect({{"R=0,9000,0,8,", "#LWM2MR: /3/1|OK"}});
        m2mb_lwm2m_write(other, &uri, "\0\0\1\0", 4);
        expect({{"R=0,9000,0,8,", "#LWM2MR:|OK"}});
    });
}

TEST(Lwm2mCommands, KeepTheHostsValues) {
    with_agent([](testing_session::Agent&) {
        expect({{"SET=0,9000,0,13,0,5", "3"},
                {"ENA=1", "OK"},
                {"NEWINST=0,6,0", "3"},
                {"NEWINST=0,a,0", "3"},
                {"NEWINST=0,74536,1", "3"},
                {"NEWINST=0,9000,1", "OK"},
                {"NEWINST=0,9000,1", "3"},
                {"SET=0,9000,1,13,0,-5", "OK"},
                {"SET=0,9000,1,13,0,five", "3"},
                {"SET=1,9000,1,13,0,1.5", "3"},
                {"SET=2,9000,1,13,0,\"12345678\"", "3"},
                {"SET=0,9000,1,14,0,21", "3"},
                {"GET=0,9000,1,13,0", "#LWM2MGET: -5|OK"},
                {"SET=1,9000,1,14,0,21.5", "OK"},
                {"GET=1,9000,1,14,0", "#LWM2MGET: 21.500000|OK"},
                {"SET=0,9000,1,13,0,5000000000", "OK"},
                {"GET=0,9000,1,13,0", "#LWM2MGET: 5000000000|OK"},
                {"SET=0,9000,1,17,0,1700000000", "OK"},
                {"R=0,9000,1,17,0", "#LWM2MR: 1700000000|OK"},
                {"SET=0,9000,1,12,0,5", "3"},
                {"SET=2,9000,1,12,0,\"warm\"", "OK"},
                {"SET=2,9000,1,12,0," + std::string(129, 'a'), "4"},
                {"GET=2,9000,1,12,0", "#LWM2MGET: warm|OK"},
                {"SET=3,9000,1,16,0,0a0", "4"},
                {"SET=3,9000,1,16,0,0a00ff", "OK"},
                {"GET=3,9000,1,16,0", "#LWM2MGET: 0A00FF|OK"},
                {"SET=4,1,0,0,0,5", "4"},
                {"GET=4,1,0,0,0", "4"},
                {"GET=0,9000,1,13,", "3"},
                {"MON=1,0", "3"},
                {"MON=1,74536", "3"},
                {"MON=1,3", "OK"},
                {"MON=1,9000", "OK"},
                {"MON?", "#LWM2MMON: \"3\"\n#LWM2MMON: \"9000\"|OK"},
                {"SET=0,9000,1,13,0,6", "OK|#LWM2MMON: UPD,\"/9000/1/13/0\""},
                {"MON=0,3", "OK"},
                {"MON=0,9000", "OK"},
                {"MON?", "OK"}});
        for (int other = 0; other < 16; ++other)
            ask("#LWM2MSET=0,3,0," + std::to_string(other) + ",0,1");
        EXPECT_EQ("OK", ask("#LWM2MSET=0,9000,1,13,0,7", 550)) << "takes one turn";

        const std::vector<std::uint8_t> one_and_a_half{0, 0, 0xC0, 0x3F};
        EXPECT_TRUE(at_parser::agent.write({9000, 1, 14, 0}, one_and_a_half));
        EXPECT_FALSE(at_parser::agent.write({9000, 4, 14, 0}, one_and_a_half));
        expect({{"GET=1,9000,1,14,0", "#LWM2MGET: 1.500000|OK"},
                {"R=0,9000,1,14,", "#LWM2MR: 1.500000|OK"}});
        std::vector<std::uint8_t> status(2);
        EXPECT_TRUE(at_parser::agent.status(status));
        EXPECT_EQ(3, status[0]);
    });
}

TEST(Lwm2mCommands, SwitchTheServer) {
    with_agent([](testing_session::Agent&) {
        const auto chosen = [] { return testing_agent::content("lwm2m/BRN/0_0_STS"); };
        expect({{"STS=0,999", "3"},
                {"STS=0,999,\"http://a\"", "3"},
                {"STS=0,999,\"coap://a\",2", "3"},
                {"STS=0,268", "3"},
                {"STS=0,12,1", "3"},
                {"STS=0,12", "3"},
                {"STS=4", "4"},
                {"STS=0,999,\"coap://10.0.2.2:5693\",1", "OK"}});
        EXPECT_NE(std::string::npos, chosen().find("coap://10.0.2.2:5693"));
        testing_agent::put(lwm2m::kFactoryFile, "[LWM2M]\nSTS_SERVER_12=coap://twelve:5683\n");
        expect({{"STS=0,12", "OK"}});
        EXPECT_NE(std::string::npos, chosen().find("coap://twelve:5683"));
        expect({{"STS=0", "OK"}, {"STS=0", "OK"}});
        EXPECT_EQ("(none)", chosen());
    });
}

TEST(Lwm2mCommands, ASilentAgentIsAnErrorAndItsLateAnswerNobodys) {
    with_agent([](testing_session::Agent& agent) {
        expect({{"W=0,9000,0,2,,late", "OK"}});
        agent.is_stuck = true;
        EXPECT_EQ("3", ask("#LWM2MR=0,9000,0,2,", 31000));
        agent.is_stuck = false;
        expect({{"R=0,9000,0,3,", "#LWM2MR: 0|OK"}});
        EXPECT_EQ(-1, atlwm2m_send_broadcast_ind(ATLWM2M_END, std::string(64, '0').c_str()));
        EXPECT_EQ(255, atlwm2m_send_broadcast_ind(3, "x"));
    });
}

}  // namespace
