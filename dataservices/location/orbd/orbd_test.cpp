// From the engine's request to what it is given, in virtual time, with servers inside the module.
#include "dataservices/location/orbd/orbd.h"

#include <deque>

#include "dataservices/iot_app/psm/client/testing.h"
#include "dataservices/location/net/testing.h"
#include "dataservices/location/orbd/client.h"
#include "dataservices/location/store/loc_misc_utils.h"
#include "dataservices/location/store/store.h"
#include "platform/bytes/bytes.h"
#include "platform/tls/testing.h"

namespace {

using namespace testing_downloads;
using namespace geon_orbd;
using testing_inet::Socket;
using namespace std::string_literals;

constexpr unsigned kDay = 86'400;
constexpr char kUrl[] = "http://10.0.2.2:8080/orbd3gr.bin";
const std::string kOk = "HTTP/1.1 200 OK\r\ncontent-length: 5\r\n\r\nhello";

std::string redirect(const std::string& to) {
    return "HTTP/1.1 302 Found\r\nLocation: " + to + "\r\n\r\n";
}

// Gives its answers one after another, then `kOk`.
struct Web {
    Web() {
        testing_kernel::spawn("web", 100, [this] {
            for (Socket peer = listener.accept(); peer != -1;
                 std::construct_at(&peer, listener.accept())) {
                requests.push_back(peer.receive());
                sleep_ms(delay_ms);
                peer.send(answers.empty() ? kOk : answers.front());
                if (!answers.empty()) answers.pop_front();
                sleep_ms(open_ms);
                peer.close();
            }
        });
    }
    ~Web() {
        listener.close();
        sleep_ms(100);
    }

    Mirror mirror;
    Socket listener = testing_inet::listening(8080);
    std::deque<std::string> answers;
    std::vector<std::string> requests;
    unsigned delay_ms = 0, open_ms = 0;  // before an answer, and behind it
};

int injections() { return count(log(), "location engine: assistance data"); }

void ask(const std::string& what = "assistance") {
    script("ask " + what);
    sleep_ms(10'000);
}

void run_engine(const std::string& settings, const std::function<void(Web&)>& body) {
    run([&] {
        put("/location/location.conf", settings + "\n");
        script(std::string("set assistance ") + kUrl);
        install();
        Web web;
        body(web);
    });
}

void run_client(const std::string& settings, const std::function<void(Web&)>& body) {
    run_engine(settings, [&](Web& web) {
        const Client client;
        sleep_ms(5000);
        body(web);
    });
}

// Moves the clocks, but no timer.
void next_day() {
    time_genoff* const clock = time_genoff_get_base(kTimeBaseRtc);
    time_genoff_apply_offset(clock, clock->offset + std::int64_t{kDay} * 1000);
}

TEST(Assistance, IsFetchedOnceADay) {
    run_client("ORBD_TEST_ENABLED=1\nORBD_UA_MODEL=A/B X", [](Web& web) {
        ask();
        ask();
        ASSERT_EQ(web.requests.size(), 1u);
        EXPECT_TRUE(web.requests[0].starts_with(
            "GET /orbd3gr_72h.bin HTTP/1.1\r\nHost: 10.0.2.2 \r\n"
            "Accept: */*, application/vnd.wap.mms-message, application/vnd.wap.sic\r\n"));
        EXPECT_EQ(count(web.requests[0], "/-/A%2FB#X/"), 1) << web.requests[0];
        EXPECT_TRUE(web.requests[0].ends_with("/GEON.1.0\r\n\r\n"));
        EXPECT_FALSE(has_call());
        next_day();
        ask();
        EXPECT_EQ(injections(), 2);
        EXPECT_TRUE(web.requests.back().ends_with("/-\r\n\r\n"));
    });
}

// As in the morning of a module without a backup battery.
TEST(Assistance, ComesOnceBeforeTheTimeIsToldAndOnceWithIt) {
    run_client("", [](Web& web) {
        const time_julian_type unset{1980, 1, 6, 0, 0, 20, 0}, told{2026, 6, 1, 8, 0, 0, 0};
        for (const time_julian_type& now : {unset, told}) {
            ASSERT_TRUE(time_set_julian(&now));
            ask();
            ask();
        }
        EXPECT_EQ(web.requests.size(), 2u);
    });
}

// As a weak battery does at each start. What is in flash while a file comes is what the next start
// finds.
TEST(Assistance, FilesThatPowerCutsBreakOffComeSeldomThen) {
    run_client("", [](Web& web) {
        web.open_ms = 20'000;
        const auto break_off = [&] {
            constexpr char kItems[] = "/location/readonly/orbd_nv_items.db";
            web.answers = {"HTTP/1.1 200 OK\r\ncontent-length: 5\r\n\r\nhe"};
            ask();
            loc::List<char> items;
            ASSERT_EQ(loc_util_read_file(kItems, &items), 0);
            sleep_ms(20'000);
            put(kItems, loc::view(items));
        };
        for (int start = 0; start < 5; ++start) break_off();
        EXPECT_EQ(web.requests.size(), 3u);
        for (int hours = 0; hours < 12; hours += 3) {
            ASSERT_TRUE(time_set_ms(time_get_ms_u64() + 3 * 3'600'000));
            for (int start = 0; start < 2; ++start) break_off();
        }
        EXPECT_EQ(web.requests.size(), 7u);
        web.answers.clear();
        sleep_ms(4 * 3'600'000);
        EXPECT_EQ(injections(), 1) << "a start that lasts";
    });
}

// Without a backup battery a start knows the day only when the network has told it.
TEST(Assistance, AttemptsOfTodayCountAlsoWhenTheTimeComesBehindTheCall) {
    run_client("", [](Web& web) {
        const time_julian_type unset{1980, 1, 6, 0, 0, 20, 0}, told{2026, 6, 1, 8, 0, 0, 0};
        ASSERT_TRUE(time_set_julian(&told));
        for (int attempt = 0; attempt < 2; ++attempt) OrbdNvItems().incrementToday(kUrl);
        ASSERT_TRUE(time_set_julian(&unset));
        script("ask assistance");
        sleep_ms(2000);
        ASSERT_TRUE(time_set_julian(&told));
        sleep_ms(10'000);
        EXPECT_EQ(web.requests.size(), 0u);
    });
}

TEST(Assistance, AFailureIsTriedAgainAfterFourToFiveMinutes) {
    run_client("", [](Web& web) {
        web.answers = {"HTTP/1.1 200 OK\r\n\r\nhello"};
        ask();
        sleep_ms(225'000);
        EXPECT_EQ(web.requests.size(), 1u);
        EXPECT_FALSE(has_call());
        sleep_ms(75'000);
        EXPECT_EQ(web.requests.size(), 2u);
        EXPECT_EQ(injections(), 1);
    });
}

TEST(Assistance, ComesWithANetworkThatIsLate) {
    run_client("", [](Web&) {
        script("net none\nask assistance\nat 35 net home");
        sleep_ms(50'000);
        EXPECT_EQ(injections(), 1);
    });
}

TEST(Assistance, GoesOnAfterAnOutage) {
    run_client(
        "ORBD_MP_ONLY=0\nORBD_TEST_ENABLED=1\nORBD_THROTTLE_ENABLED=0\nORBD_INTERVAL=600\n"
        "ORBD_RETRY_TIMES_CAP=2\nORBD_RETRY_LONG_INTERVAL=1000",
        [](Web&) {
            ask();
            script("net none\nat 1700 net home");
            sleep_ms(1'700'000);
            EXPECT_EQ(injections(), 1);
            sleep_ms(700'000);
            EXPECT_EQ(injections(), 2);
        });
}

TEST(Assistance, AClientErrorHoldsItBackAlsoWhileLocationIsOff) {
    run_engine("ORBD_TEST_ENABLED=1\nORBD_RETRY_LONG_INTERVAL=100", [](Web& web) {
        web.answers = {"HTTP/1.1 404 Not Found\r\n\r\n"};
        {
            const Client first;
            ask();
        }
        const Client second;
        ask();
        EXPECT_EQ(web.requests.size(), 1u);
        sleep_ms(100'000);
        EXPECT_EQ(injections(), 1);
    });
}

// A module that opens a client for each position.
TEST(Assistance, KeepsComingToClientsThatStayAMoment) {
    const std::string settings =
        "ORBD_MP_ONLY=0\nNTP_MP_ONLY=0\nORBD_TEST_ENABLED=1\nORBD_THROTTLE_ENABLED=0\n"
        "ORBD_INTERVAL=200\nNTP_INTERVAL=200\nNTP_SERVER=10.0.2.2";
    run_engine(settings, [](Web& web) {
        const Socket server(sock::kInet, sock::kDatagram);
        server.bind({{}, 123});
        int queries = 0;
        for (int minute = 0; minute < 20; ++minute) {
            {
                const Client client;
                sleep_ms(15'000);
            }
            while (server.receive(sock::kDoNotWait).size() == 48) ++queries;
            sleep_ms(45'000);
        }
        EXPECT_GE(web.requests.size(), 4u);
        EXPECT_GE(queries, 2);
    });
}

TEST(Assistance, ComesWholeBeforeTheModuleSleeps) {
    const auto sleep = [](Web& web) {
        script("set psm 1\nask assistance");
        testing_psm::start_tasks();
        web.delay_ms = 30'000;
        std::int32_t id = 0;
        psm_client_register(&id, [](psm_daemon_status*) {});
        const psm_vote_times an_hour{10, 1, psm_in(3600)};
        psm_client_enter_power_save(id, &an_hour);
        sleep_ms(60'000);
    };
    EXPECT_EXIT(run_client("", sleep), testing::ExitedWithCode(hw::kResetStatus),
                "assistance data, 1 parts.*power off for");
}

TEST(Assistance, AFailureIsTriedAgainForTheNextClient) {
    run_engine("", [](Web& web) {
        web.answers = {"HTTP/1.1 503 Busy\r\n\r\n"};
        {
            const Client first;
            ask();
            EXPECT_EQ(web.requests.size(), 1u);
        }
        sleep_ms(600'000);
        EXPECT_EQ(web.requests.size(), 1u);
        const Client second;
        sleep_ms(10'000);
        EXPECT_EQ(injections(), 1);
    });
}

TEST(Assistance, AFileCountsWhenTheEngineHasTakenIt) {
    run_client("", [](Web& web) {
        web.delay_ms = 3000;
        script("ask assistance\nat 2 down loc\nat 6 up loc");
        sleep_ms(20'000);
        EXPECT_EQ(web.requests.size(), 1u);
        EXPECT_EQ(injections(), 0);
        ask();
        EXPECT_EQ(injections(), 1);
        ask();
        EXPECT_EQ(web.requests.size(), 2u);
    });
}

TEST(Assistance, ARequestOutlivesACallThatDropsWhileItWaits) {
    run_client("NTP_SERVER=10.0.2.2", [](Web& web) {
        script("ask assistance\nask time");  // nobody tells the time
        sleep_ms(10'000);
        EXPECT_EQ(web.requests.size(), 0u);
        script("call drop 0 36");
        sleep_ms(600'000);
        EXPECT_EQ(injections(), 1);
    });
}

TEST(Assistance, ComesForGeofencesAloneFromTheServersThatWereNamedLast) {
    run_engine("ORBD_TEST_ENABLED=1\nORBD_THROTTLE_ENABLED=0", [](Web&) {
        LocationAPI* api = LocationAPI::createInstance({.capabilities = [](auto...) {},
                                                        .response = [](auto...) {},
                                                        .collectiveResponse = [](auto...) {},
                                                        .geofenceBreach = [](auto...) {}});
        sleep_ms(5000);
        ask();
        script("set assistance");
        ask();
        EXPECT_EQ(injections(), 2);
        api->destroy();
    });
}

TEST(Assistance, ComesByTlsFromAnAddress) {
    run_client("", [](Web&) {
        put("/location/security/cacerts/ca_list.bin",
            testing_tls::make({.name = "root", .is_authority = true}).certificate);
        const Socket listener = testing_inet::listening(443);
        script("set assistance https://10.0.2.2/x.bin\nask assistance");
        const Socket peer = listener.accept();
        EXPECT_TRUE(peer.receive().starts_with("\x16\x03")) << "the beginning of a handshake";
    });
}

TEST(Assistance, KeepsItsLimitsWithoutRoomForTheCounters) {
    run_engine("", [](Web& web) {
        const std::string block(100'000, 'x');
        int number = 0;
        for (const std::size_t size : {100'000, 4000, 500, 50, 1}) {
            while (efs_put(("/datatx/fill" + std::to_string(number)).c_str(), block.data(), size,
                           kEfsCreate | kEfsDirectories, 0644) == 0) {
                ++number;
            }
        }
        const Client client;
        sleep_ms(5000);
        for (int time = 0; time < 3; ++time) ask();
        EXPECT_EQ(web.requests.size(), 1u);
    });
}

TEST(Assistance, ASessionWaitsForTheIntegrityFileThatIsDue) {
    run_client("ORBD_INTEGRITY_DOWNLOAD_ENABLED=1", [](Web& web) {
        ask();
        next_day();
        const Client tracker;
        tracker.api->startTracking({});
        sleep_ms(10'000);
        ASSERT_EQ(web.requests.size(), 2u);
        EXPECT_TRUE(web.requests[1].starts_with("GET /orbd3int.bin "));
        EXPECT_EQ(injections(), 2);
        for (int day = 0; day < 4; ++day) next_day();
        sleep_ms(kDay * 1000);
        EXPECT_EQ(web.requests.size(), 2u) << "the orbits are too old";
    });
}

TEST(Assistance, AHundredDownloadsLeaveTheHeapAsItWas) {
    run_client("ORBD_TEST_ENABLED=1\nORBD_THROTTLE_ENABLED=0", [](Web&) {
        const auto heap_after = [](int downloads) {
            while (downloads-- != 0) ask();
            sleep_ms(130'000);  // closed connections linger
            return testing_dss::heap_used();
        };
        const std::uint32_t before = heap_after(5);
        EXPECT_LE(heap_after(100), before + 512);
        EXPECT_EQ(injections(), 105);
    });
}

TEST(Assistance, EveryAnswerHasItsStatus) {
    const std::string again = redirect("http://10.0.2.2:8080/x");
    const struct {
        std::deque<std::string> answers;
        int status;
    } cases[] = {
        {{again, again, again, again, again, kOk}, 0},
        {{again, again, again, again, again, again}, 6},
        {{redirect("/x"), kOk}, 0},
        {{redirect("https://10.0.2.2/x")}, 10},
        {{redirect("ftp://10.0.2.2/x")}, 1},
        {{redirect("http:///x")}, 1},
        {{redirect("")}, 6},
        {{redirect("http://10.0.2.2:8080/orbd3c.bin"), ""}, 9},  // there is no CA list
        {{redirect("http://10.0.2.2:9/x")}, 4},
        {{""}, 6},
        {{"HTTP/1.1 200 OK\r\nContent-Length: 0\r\n"}, 6},
        {{"HTTP/1.1 200 OK\r\nContent-Length: 6\r\n\r\nhello"}, 6},
        {{"HTTP/1.1 200 OK\r\nContent-Length: -1\r\n\r\nhello"}, 6},
        {{"HTTP/1.1 200 OK\r\nContent-Length: 4294967301\r\n\r\nhello"}, 6},
        {{"HTTP/1.1 200 OK\r\nX-Content-Length: 5\r\n\r\nhello"}, 6},
        {{"HTTP/1.1 200 OK\r\n" + std::string(0x200000, 'x')}, 6},
        {{"HTTP/1.1 401 No\r\n\r\n"}, 6},
        {{"HTTP/1.0 404 No\r\n\r\n"}, 12},
        {{"HTTP/1.1 503 No\r\n\r\n"}, 13},
    };
    run([&] {
        Web web;
        LocNetIface net([](bool, void*) {}, nullptr);
        ASSERT_EQ(net.startDataCallBlocking(60), 0);
        OrbdConfig config;
        OrbdNvItems items;
        OrbdDataRequest request(config, items, net);
        ServerNames servers{};
        std::strcpy(servers.names[0], (kUrl + "?key=1"s).c_str());
        loc::List<char> body;
        for (const int status : {0, 0, 7}) {
            EXPECT_EQ(int(request.download(DownloadType::kAssistance, servers, &body)), status);
        }
        std::strcpy(servers.names[1], (kUrl + "?key=2"s).c_str());
        std::strcpy(servers.names[2], (kUrl + "?key=3"s).c_str());
        web.answers.assign(4, "HTTP/1.1 200 OK\r\nContent-Length: 6\r\n\r\nhello");
        for (const int status : {6, 6, 7}) {
            EXPECT_EQ(int(request.download(DownloadType::kAssistance, servers, &body)), status);
        }
        EXPECT_EQ(web.requests.size(), 6u) << "all in one half of the day";
        servers.names[1][0] = servers.names[2][0] = '\0';
        config.throttle = 0;
        for (const auto& one : cases) {
            SCOPED_TRACE(one.answers[0].substr(0, 70));
            web.answers = one.answers;
            body = {};
            EXPECT_EQ(int(request.download(DownloadType::kAssistance, servers, &body)), one.status);
            EXPECT_EQ(loc::view(body), one.status == 0 ? "hello" : "");
            sleep_ms(1000);
        }
    });
}

TEST(Assistance, TheIntegrityScheduleFollowsTheFile) {
    constexpr std::uint32_t kNow = 1'400'000'000;
    const struct {
        std::uint32_t hours, age, integrity_time, count;
        std::int32_t seconds;
    } cases[] = {
        {168, kDay * 7 / 2, kLocNoTime, 0, 0},
        {168, kDay, kLocNoTime, 0, 2 * kDay},
        {168, 4 * kDay, kNow - kDay, 1, kDay},
        {168, 4 * kDay, kLocNoTime, 2, -1},
        {168, 6 * kDay, kLocNoTime, 0, -1},
        {24, 0, kLocNoTime, 0, -1},
        {48, 0, kLocNoTime, 0, -1},
    };
    run([&] {
        OrbdConfig config;
        for (const auto& one : cases) {
            config.durationHours = one.hours;
            EXPECT_EQ(
                timeToNextIntegrity(config, {kNow - one.age, one.integrity_time, one.count}, kNow),
                one.seconds);
        }
    });
}

TEST(Assistance, TheTimeIsTheServersAndServesForADay) {
    run_client("NTP_SERVER=10.0.2.2", [](Web&) {
        const Socket server(sock::kInet, sock::kDatagram);
        server.bind({{}, 123});
        sock::Endpoint asker;
        std::string query;
        const auto hear = [&] {
            query = server.receive(0, 128, &asker);
            EXPECT_EQ(query.substr(0, 40), "\x23" + std::string(39, 0));
        };
        const auto answer = [&](const Socket& from, std::size_t length, std::uint8_t change = 0,
                                const std::string& begin = "\x1C\x01") {
            std::string asked = query.substr(40), later = asked;
            asked[0] ^= change;
            const std::span stamp(reinterpret_cast<std::uint8_t*>(later.data()), 4);
            const std::uint32_t seconds = ByteReader(stamp).be32();
            ByteWriter(stamp).be32(seconds + 3600);
            from.send_to(asker,
                         (begin + std::string(22, 0) + asked + later + later).substr(0, length));
        };
        const auto lead_s = [](int times) {
            EXPECT_TRUE(within(10, [&] { return count(log(), "engine: time ") == times; }));
            return (std::atof(log().c_str() + log().rfind("engine: time ") + 13) -
                    LocOSIface::unixTimeMs()) /
                   1000;
        };
        script("ask time");
        hear();
        answer(server, 48, 0, "\xE4\0"s);  // it refuses
        sleep_ms(1000);
        script("ask time");
        hear();
        answer(Socket(sock::kInet, sock::kDatagram), 48);
        answer(server, 47);
        answer(server, 48, 1);  // to somebody else's query
        sleep_ms(1000);
        EXPECT_EQ(count(log(), "engine: time "), 0);
        answer(server, 48);
        EXPECT_NEAR(lead_s(1), 3600, 1);
        sleep_ms(72'000'000);
        script("ask time");
        EXPECT_NEAR(lead_s(2), 3600, 1);
        EXPECT_GT(std::atoi(log().c_str() + log().rfind("uncertainty ") + 12), 1000);
        EXPECT_EQ(server.receive(sock::kDoNotWait), "error 6");
    });
}

}  // namespace
