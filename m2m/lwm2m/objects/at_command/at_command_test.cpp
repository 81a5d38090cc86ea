#include "m2m/lwm2m/objects/at_command/at_command.h"

#include "m2m/lwm2m/objects/testing/testing.h"
#include "m2m/m2mb/atp/testing.h"
#include "m2m/m2mb/vsd/vsd.h"

namespace {

using namespace testing_agent_objects;

M2MB_ATP_T* g_parser;
constexpr std::uint32_t kInstance = 0;

struct Commander : Agent {
    explicit Commander(const std::string& settings = "")
        : Agent({OBJECT(ATCommand)}, "BRANT",
                "[MISC_OBJECTS]\r\nMISC_ATCMD_INSTANCE=0\r\n" + settings) {
        EXPECT_EQ(0, Brant_ATCommand_Open());
    }
    void start(const std::string& command) const {
        EXPECT_EQ("204", write("/33206/0/0", command));
        EXPECT_EQ("204", post("/33206/0/4"));
    }
    std::string response(int slot = 0) const { return value(33206, 0, 1, slot); }
};

// "AT#WAIT" runs until `answer` ends it.
void with_parser(const std::function<void()>& body) {
    const M2MB_ATP_CALLBACK wait = [](auto...) {};
    run(
        [&] {
            m2mb_ati_start();
            g_parser = testing_atp::start_parser();
            ASSERT_EQ(1, m2mb_atp_register(g_parser, "#WAIT", M2MB_ATP_WITHOUT_SIM, wait, nullptr));
            body();
        },
        {testing_atp::start_services});
}

void answer(int lines, std::size_t length) {
    sleep_ms(500);
    for (int i = 0; i < lines; ++i) {
        EXPECT_EQ(1, m2mb_atp_msgout(g_parser, kInstance, std::string(length, 'a').c_str()));
        sleep_ms(50);
    }
    m2mb_atp_release(g_parser, kInstance, M2MB_ATP_OK, 0);
    sleep_ms(500);
}

TEST(AtCommandObject, RunsACommandAndKeepsItsAnswer) {
    with_parser([] {
        const Commander agent;
        EXPECT_EQ("405", agent.post("/33206/0/4")) << "there is none yet";
        agent.start("ATE1");
        sleep_ms(1000);
        agent.start("at+cgmi");
        EXPECT_EQ("205 RUNNING", agent.get("/33206/0/2"));
        sleep_ms(1000);
        EXPECT_EQ("205 IDLE", agent.get("/33206/0/2"));
        EXPECT_EQ("at+cgmi\r\r\nBrant\r\n\r\nOK\r\n", agent.response());
        EXPECT_EQ("204", agent.write("/33206/0/0", ""));
        EXPECT_EQ("", agent.response());
    });
}

TEST(AtCommandObject, AnEchoIsSkippedHoweverItIsCut) {
    with_parser([] {
        const Commander agent("MISC_ATCMD_SKIP_ECO=1\r\n");
        for (const char* command : {"ATE1", "AT"}) {
            agent.start(command);
            sleep_ms(1000);
            EXPECT_EQ("\r\nOK\r\n", agent.response());
        }
        VSD_Configure(VSD_UPORT_AT0, {.echo = VSD_ECHO_OFF});
        agent.start("AT#WAIT");
        for (const std::string_view piece : {"AT#W", "AIT\rAT", "A"}) {
            sleep_ms(100);
            VSD_Tx(VSD_UPORT_AT0, piece.data(), piece.size());
        }
        answer(0, 0);
        EXPECT_EQ("ATA\r\nOK\r\n", agent.response());
    });
}

TEST(AtCommandObject, TakesOneCommandAtATimeAndTellsObservers) {
    with_parser([] {
        const Commander agent;
        agent.observe("/33206/0/2");
        agent.start("AT#WAIT");
        agent.run_for(2000);
        agent.expect_refusals(33206, 0, {{0, "AT", 500}});
        EXPECT_EQ("405", agent.post("/33206/0/4"));
        answer(0, 0);
        agent.run_for(2000);
        EXPECT_EQ("RUNNING IDLE", notified("/33206/0/2"));
        agent.expect_refusals(33206, 0,
                              {{0, "AT+CGMI;+CGMM", 400},
                               {0, "AT\rAT", 400},
                               {0, "AT\nAT", 400},
                               {0, std::string("AT\0AT", 5), 400},
                               {0, "A", 400},
                               {0, "+CGMI", 400},
                               {0, "AT" + std::string(253, ' '), 500},
                               {2, "IDLE", 500}});
        EXPECT_EQ("405", agent.remove("/33206/0"));
    });
}

TEST(AtCommandObject, ALongAnswerFillsTheSlotsAndTheRestIsDropped) {
    with_parser([] {
        const Commander agent("MISC_ATCMD_SKIP_ECO=1\r\n");
        const auto sizes = [&] {
            std::string all;
            for (int slot = 0; slot <= 10; ++slot)
                all += std::to_string(agent.response(slot).size()) + ' ';
            return all;
        };
        agent.start("AT#WAIT");
        answer(12, 800);
        EXPECT_EQ("512 512 512 512 512 512 512 512 512 512 0 ", sizes());
        EXPECT_EQ("204", agent.post("/33206/0/4"));
        answer(1, 1300 - std::size("\r\n\r\n\r\nOK\r\n") + 1);
        EXPECT_EQ("512 512 276 0 0 0 0 0 0 0 0 ", sizes());
    });
}

TEST(AtCommandObject, ACommandThatNobodyCanEndIsGivenUp) {
    with_parser([] {
        const Commander agent;
        const struct {
            const char* command;
            std::uint32_t wait_s;
            const char* status;
        } cases[] = {
            {"ATD*99***1#", 1, "205 IDLE"},
            {"AT#WAIT", 590, "205 RUNNING"},
            {"", 20, "205 TIMEOUT"},
        };
        for (const auto& [command, wait_s, status] : cases) {
            if (*command != '\0') agent.start(command);
            sleep_ms(1000 * wait_s);
            EXPECT_EQ(0, Brant_ATCommand_Supervise());
            EXPECT_EQ(status, agent.get("/33206/0/2")) << command;
        }
        answer(0, 0);
        agent.start("AT#WAIT");
        EXPECT_EQ(0, Brant_ATCommand_Close());
        EXPECT_EQ(0, Brant_ATCommand_Open());
        answer(0, 0);
        agent.start("AT+CGMI");
        sleep_ms(1000);
        EXPECT_NE(std::string::npos, agent.response().find("Brant"));
    });
}

TEST(AtCommandObject, AnAnswerMayComeBehindTheAgentsEnd) {
    with_parser([] {
        const Commander agent;
        agent.start("AT#WAIT");
        TerminateTask(nullptr);
        testing_agent::Trace trace;
        answer(1, 10);
        EXPECT_TRUE(trace.had("unknown client"));
    });
}

}  // namespace
