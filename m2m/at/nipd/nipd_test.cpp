#include "m2m/at/nipd/nipd.h"

#include <deque>

#include "m2m/at/nipd/inbox.h"
#include "m2m/m2mb/atp/testing.h"
#include "m2m/m2mb/nipd/nipd.h"
#include "m2m/m2mb/pdp/testing.h"
#include "platform/modem/services/profiles.h"

namespace {

using testing_atp::host;

constexpr char kOk[] = "\r\nOK\r\n", kError[] = "\r\nERROR\r\n";

std::string ask(const std::string& command, std::uint32_t ms = 50) {
    return host.talk("AT#NIPD" + command + "\r", ms);
}
std::string answer(const std::string& line) { return "\r\n#NIPD" + line + "\r\n" + kOk; }

void connect() {
    EXPECT_EQ(ask("CFG=0,5"), kOk);
    EXPECT_EQ(ask("CONN=1", 4000), kOk);
}

void run(const std::function<void()>& body) {
    testing_atp::run(
        [&](M2MB_ATP_T* parser) {
            app_init_NIPD(parser);
            m2mb_atp_at_command_conf(parser, 0, "E0", 0, nullptr);
            body();
        },
        {testing_pdp::start});
}

TEST(NipdCommands, TakeOnlyWhatTheyKnow) {
    const std::string longest(127, 'u');
    const std::string refused[] = {
        "CFG",
        "CFG=0",
        "CFG=,5",
        "CFG=0,",
        "CFG=0,10",
        "CFG=-1,5",
        "CFG=0,1,\"u\"",
        "CFG=0,1,\"u\",",
        "CFG=0,1,\"u\",\"p",
        "CFG=0,1,u" + longest + ",p",
        "CFG=0,1,u,p,1",
        "CFG=0,1,u,p,0,0,0",
        "CONN",
        "CONN=",
        "CONN=2",
        "CONN=1,1",
        "SEND?",
        "SEND=0",
        "SEND=0,",
        "SEND=0,\"\"",
        "SEND=0,\"ab",
        "SEND=1,ABC",
        "SEND=1,4G",
        "SEND=0," + std::string(101, 'x'),
        "RECV=10",
        "RECV=1025",
        "RECV=-1",
        "RECV=,1",
        "RECV=0,x",
        "RECV=4294967296",
    };
    run([&] {
        EXPECT_EQ(ask("SEND=0,a"), kError);
        connect();
        for (const std::string& command : refused) EXPECT_EQ(ask(command), kError) << command;
        EXPECT_EQ(ask("CFG?"), answer("CFG: 0,5,\"\",0,0"));
        EXPECT_EQ(ask("CFG=1,05,\"" + longest + "\",\"secret\",,0"), kOk);
        EXPECT_EQ(ask("CFG=1,4,,"), kOk);
        EXPECT_EQ(ask("CFG?"), answer("CFG: 1,4,\"" + longest + "\",0,0"));
        EXPECT_EQ(ask("CFG=?"), answer("CFG: (0,1),(0-6),127,127,(0),(0)"));
    });
}

TEST(NipdCommands, FailedConnectionsKeepNoHandle) {
    run([] {
        EXPECT_EQ(ask("CFG=0,1"), kOk);
        EXPECT_EQ(ask("CONN=1", 29'000), "");
        EXPECT_EQ(host.talk("", 2000), kError) << "a profile for IP";
        EXPECT_EQ(ask("CFG=0,5"), kOk);
        testing_atp::script("net none");
        for (int i = 0; i < 3; ++i) EXPECT_EQ(ask("CONN=1", 32'000), kError);
        testing_atp::script("net home");
        connect();
    });
}

TEST(NipdCommands, ADroppedContextTakesItsDataWithIt) {
    run([] {
        connect();
        EXPECT_EQ(ask("SEND=1,41004243"), kOk + std::string("\r\n#NIPDSRING: 4\r\n\r\n"));
        EXPECT_EQ(ask("RECV=3"), answer("RECV: 3,A"));
        testing_dss::script("call drop 0 36");
        EXPECT_EQ(ask("CONN?"), answer("CONN: 0"));
        EXPECT_EQ(ask("RECV=0"), answer("RECV: 0,0,0"));
        EXPECT_EQ(ask("RECV=1"), kError);
    });
}

TEST(NipdCommands, AnotherContextsEndLeavesTheDataOfThisOne) {
    run([] {
        modem::Profile second;
        second.pdp_type = kWdsPdpNonIp;
        second.apn = "other";
        ASSERT_TRUE(modem::set_profile(6, second));
        connect();
        EXPECT_EQ(ask("CFG=0,6"), kOk);
        EXPECT_EQ(ask("CONN=1", 4000), kOk);
        ask("SEND=0,abcd");
        testing_dss::script("call drop 0 36");
        EXPECT_EQ(ask("RECV=0"), answer("RECV: 4,0,4"));
    });
}

TEST(NipdCommands, AContextComesUpAgainBehindItsEnd) {
    run([] {
        connect();
        EXPECT_EQ(ask("CONN=0"), kOk);
        EXPECT_EQ(ask("CONN=1", 4000), kOk);
        EXPECT_EQ(ask("CONN?"), answer("CONN: 1"));
    });
}

TEST(NipdCommands, ConnectingFailsWithoutAFreeHandle) {
    run([] {
        std::deque<testing_dss::Call> all;
        for (int i = 0; i < 20; ++i) all.emplace_back("a");
        EXPECT_EQ(ask("CFG=0,5"), kOk);
        EXPECT_EQ(ask("CONN=1", 32'000), kError);
    });
}

TEST(NipdCommands, TwoThatConnectAtOnceShareACall) {
    run([] {
        M2MB_NIPD_T* nipd = nullptr;
        ASSERT_EQ(m2mb_nipd_init(&nipd, nullptr, nullptr), 1);
        const auto activate = [=] {
            EXPECT_EQ(m2mb_nipd_activate(nipd, 5, nullptr, nullptr, 0), 1);
        };
        testing_dss::script("late wds 43 100");
        { const testing_inet::Task one(activate), other(activate); }
        m2mb_nipd_deactivate(nipd, 5);
        testing_dss::settle();
        std::deque<testing_dss::Call> all;
        for (int i = 0; i < 20; ++i) EXPECT_NE(all.emplace_back("a"), 0u);
    });
}

TEST(NipdCommands, UnreadDataLeavesRoomForCommands) {
    run([] {
        connect();
        const std::vector<std::uint8_t> datagram(1000, 0xAB);
        for (int i = 0; i < 1000; ++i) (void)at_nipd::keep(datagram);
        EXPECT_LT(at_nipd::totals().received, 500'000u);
        std::string digits;
        for (int i = 0; i < 1024; ++i) digits += "AB";
        EXPECT_EQ(ask("RECV=1024,1"), answer("RECV: 1024," + digits));
    });
}

TEST(NipdCommands, LoseNoDataOfAHostThatReadsLate) {
    run([] {
        connect();
        std::string answers;
        host.stop_reading();
        for (const char byte : {'1', '2', '3', '4', '5'}) {
            ASSERT_TRUE(at_nipd::keep(std::vector<std::uint8_t>(1024, byte)));
            std::string digits;
            for (int i = 0; i < 1024; ++i) digits += {'3', byte};
            answers += answer("RECV: 1024," + digits);
        }
        std::string received;
        for (int i = 0; i < 5; ++i) {
            if (i == 4) host.go_on_reading();
            received += ask("RECV=1024,1", 1000);
        }
        EXPECT_TRUE(received == answers) << received.size();
    });
}

TEST(NipdCommands, AThousandDatagramsLeaveTheHeapsAsTheyWere) {
    run([] {
        connect();
        const std::string data(100, 'x');
        const auto round = [&] {
            ask("SEND=0," + data);
            return ask("RECV=100") == answer("RECV: 100," + data);
        };
        ASSERT_TRUE(round());
        const auto before = testing_pdp::heaps_used();
        for (int i = 0; i < 1000; ++i) ASSERT_TRUE(round()) << i;
        EXPECT_EQ(testing_pdp::heaps_used(), before);
    });
}

}  // namespace
