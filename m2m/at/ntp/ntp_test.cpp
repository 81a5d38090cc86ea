/*
 * Plays a time server against the #NTP and #NTPCFG commands, and in the last test against the
 * client under them. A Tap takes the packets that the module sends; `answer_to` builds a reply out
 * of such a request, and `send` returns it to the port the request came from. Test bodies go
 * through `run`, which registers the commands before anything is asked. A query also needs context
 * 1 to be activated first; without that it ends in an error.
 */
#include "m2m/at/ntp/ntp.h"

#include "m2m/m2mb/atp/testing.h"
#include "m2m/m2mb/ntp/ntp.h"
#include "m2m/m2mb/pdp/testing.h"
#include "m2m/m2mb/rtc/rtc.h"

namespace {

using namespace testing_net;
using testing_atp::host;

constexpr char kOk[] = "\r\nOK\r\n";
constexpr std::size_t kHeaders = 28;  // of IP and UDP

std::string ask(const std::string& command, std::uint32_t ms = 200) {
    return host.talk("AT#NTP" + command + "\r", ms);
}
std::string error(const std::string& what) { return "\r\n+CME ERROR: " + what + "\r\n"; }

void run(const std::function<void()>& body) {
    testing_atp::run(
        [&](M2MB_ATP_T* parser) {
            ASSERT_EQ(ntp_at_app_init(), 1);
            // Without echo an answer can be compared as one whole string. CMEE=1 then turns the
            // errors into the numbers that `error` is given.
            m2mb_atp_at_command_conf(parser, 0, "E0", 0, nullptr);
            host.talk("AT+CMEE=1\r");
            body();
        },
        {testing_pdp::start});
}

// Of a server at which it is 1,700,000,000 s after 1970.
Bytes answer_to(const Bytes& request) {
    // An NTP packet of 48 bytes: version 4 and server mode, then stratum 2. The request's transmit
    // time, from its byte 40 on, comes back at bytes 24 to 31, and the server's own stands at 40
    // to 47. NTP counts from 1900, so the seconds are 1,700,000,000 + 2,208,988,800 =
    // 3,908,988,800 = 0xE8FE6F80; the fraction 0x80000000 adds half a second.
    return join(Bytes{0x24, 2}, Bytes(22), part(request, kHeaders + 40), Bytes(8),
                be32(0xE8FE'6F80), be32(0x8000'0000));
}

void send(Tap& network, const Bytes& request, const Bytes& answer) {
    // Bytes 20 to 23 of the request are its source and destination ports, and they change places
    // here. The UDP length includes its own header of 8 bytes; over IPv4 a checksum of 0 means
    // that there is none.
    network.send(ip4_packet(kGateway, kModule, 17,
                            join(part(request, 22, 2), part(request, 20, 2),
                                 be16(8 + answer.size()), be16(0), answer)));
}

TEST(NtpCommands, TakeOnlyWhatTheyKnow) {
    const std::string refused[] = {
        "",
        "?",
        "=",
        "=s",
        "=,123",
        "=s,",
        "=s,0",
        "=s,65536",
        "=s,-1",
        "=s,123,2",
        "=s,123,1,0",
        "=s,123,1,11",
        "=s,123,1,1,49",
        "=s,123,1,1,-48",
        "=" + std::string(128, 's') + ",123",
        "CFG",
        "CFG=",
        "CFG=0",
        "CFG=7",
        "CFG=1,1",
        "CFG=1,3,u,p",
        "CFG=2,2,u",
    };
    run([&] {
        for (const std::string& command : refused) EXPECT_EQ(ask(command), error("3")) << command;
        // Asked after all the refusals: had a refused command kept its first value, such as the 1
        // of CFG=1,1, it would show here.
        EXPECT_EQ(ask("CFG?"), std::string("\r\n#NTPCFG: 2,2\r\n") + kOk);
        EXPECT_EQ(ask("CFG=1,1,u,p"), kOk);
        EXPECT_EQ(ask("=?"), std::string("\r\n#NTP: 64,(1-65535),(0-1),(1-10),(-47-48)\r\n") + kOk);
    });
}

TEST(NtpCommands, OnlyTheAnswerToTheRequestCounts) {
    run([] {
        Tap network;
        testing_pdp::Client().activate(1);
        network.on_packet = [&](const Bytes& request) {
            // Version 4 and client mode, then nothing but zeros up to the transmit time at byte
            // 40.
            EXPECT_EQ(part(request, kHeaders, 40), join(Bytes{0x23}, Bytes(39)));
            Bytes wrong = answer_to(request);
            // The seconds drop from 0xE8FE6F80 to 0xE8006F80, about 193 days earlier. If one of
            // the packets made from this were accepted, the date in the answer would give it away.
            wrong[41] = 0;  // another day
            // One byte short of a whole packet.
            send(network, request, part(wrong, 0, 47));
            constexpr int kNotSynchronized = 0xE4;
            // Offset and new value: version 0, client mode, a server without synchronization,
            // stratum 0, and two changes to the request's time that the answer must repeat.
            const std::pair<int, int> faults[] = {{0, 0x04}, {0, 0x23}, {0, kNotSynchronized},
                                                  {1, 0},    {27, 1},   {31, wrong[31] ^ 1}};
            for (const auto& [at, value] : faults) {
                Bytes forged = wrong;
                forged[at] = value;
                send(network, request, forged);
            }
            // Complete, but with a transmit time of zero.
            send(network, request, join(part(wrong, 0, 40), Bytes(8)));
            Bytes right = answer_to(request);
            right[44] = 0;  // some servers know only seconds
            send(network, request, right);
        };
        // The zone counts quarters of an hour: 4 is one hour, which makes 23:13:20 of 22:13:20
        // UTC. The -4 below goes an hour back, and its sign stands behind the plus.
        EXPECT_EQ(ask("=\"10.0.2.2\",123,0,1,4"),
                  std::string("\r\n#NTP: 23/11/14, 23:13:20+04\r\n") + kOk);
        EXPECT_EQ(ask("=10.0.2.2,123,0,1,-4"),
                  std::string("\r\n#NTP: 23/11/14, 21:13:20+-4\r\n") + kOk);
    });
}

TEST(NtpCommands, SetTheClockToUtcAndItsZoneBeside) {
    run([] {
        Tap network;
        testing_pdp::Client().activate(1);
        network.on_packet = [&](const Bytes& request) {
            send(network, request, answer_to(request));
        };
        // -32 quarters are eight hours back, so the host reads 14:13:20, while the clock must
        // still say hour 22 and hold the zone as a field of its own.
        EXPECT_EQ(ask("=10.0.2.2,123,1,1,-32"),
                  std::string("\r\n#NTP: 23/11/14, 14:13:20+-32\r\n") + kOk);
        const int clock = m2mb_rtc_open("/dev/rtc0", 0);
        M2MB_RTC_TIMEVAL_T value{};
        M2MB_RTC_TIME_T time{};
        EXPECT_EQ(m2mb_rtc_ioctl(clock, M2MB_RTC_GET_TIMEVAL, &value), 0);
        EXPECT_EQ(value.seconds, 1'700'000'000u);
        EXPECT_EQ(m2mb_rtc_ioctl(clock, M2MB_RTC_GET_TIME, &time), 0);
        EXPECT_EQ(time.hour, 22);
        EXPECT_EQ(time.time_zone, -32);
        EXPECT_EQ(m2mb_rtc_close(clock), 0);
    });
}

TEST(NtpCommands, AnAnswerMayComeAfterTheNextRequestAndTellsTheTimeAtItsArrival) {
    run([] {
        Tap network;
        testing_pdp::Client().activate(1);
        // The waits are 2 and then 4 seconds, so requests leave at 0 and 2 s and a third would
        // follow at 6 s. After 5.5 s there are exactly two.
        EXPECT_EQ(ask("=10.0.2.2,123,0,2", 5500), "");
        const auto requests = network.take();
        ASSERT_EQ(requests.size(), 2u);
        send(network, requests[0], answer_to(requests[0]));
        // The answer to the first request took 5.5 s. Half of that on top of the server's 20.5 s
        // gives 23.25, hence second 23.
        EXPECT_EQ(host.talk("", 200), std::string("\r\n#NTP: 23/11/14, 22:13:23+00\r\n") + kOk);
    });
}

TEST(NtpCommands, EveryFailureIsAnsweredOnceAndLeavesNothing) {
    run([] {
        Tap silent;
        // No context is active yet.
        EXPECT_EQ(ask("=10.0.2.2,123"), error("4"));
        testing_pdp::Client().activate(1);
        host.talk("AT+CMEE=2\r");
        // Taken with the context already up, so that its memory counts on both sides of the
        // comparison.
        const auto before = testing_pdp::heaps_used().second;

        // The three waits end at 11 s. This stops 0.1 s before, and the next call runs across the
        // end.
        EXPECT_EQ(ask("=10.0.2.2,123,0,2", 10'900), "") << "two, four and five seconds";
        EXPECT_EQ(host.talk("", 300).find("\r\n+CME ERROR: ntp error -8"), 0u);
        EXPECT_EQ(silent.take().size(), 3u);
        EXPECT_EQ(ask("=nowhere.test,123", 59'000).find("\r\n+CME ERROR: ntp error -5"), 0u);

        host.talk("AT+CMEE=1\r");
        testing_atp::script("net limited\nlose nas 77");
        EXPECT_EQ(ask("=10.0.2.2,123", 29'000), "");
        // Compared as a whole over a further minute, so a second answer to the same command would
        // fail here.
        EXPECT_EQ(host.talk("", 60'000), error("4"));
        EXPECT_EQ(testing_pdp::heaps_used().second, before);
    });
}

TEST(NtpClient, EndsInTheMiddleOfAQueryWithoutAResult) {
    run([] {
        // Static, because a lambda used as a plain callback can't capture a local.
        static std::vector<int> results;
        const auto on_result = [](M2MB_NTP_T*, std::int32_t result, std::uint32_t,
                                  const M2MB_NTP_TIME_T*, void*) { results.push_back(result); };
        Tap silent;
        testing_pdp::Client().activate(1);
        M2MB_NTP_T *client = nullptr, *second = nullptr;
        ASSERT_EQ(m2mb_ntp_init(&client, on_result, nullptr), 1);
        // There can be only one client at a time.
        EXPECT_EQ(m2mb_ntp_init(&second, on_result, nullptr), 0);
        // Both calls return 1, but only one result arrives. A timeout of 999 ms ends in -20
        // through the callback; the query with 1000 ms is still waiting when the client is
        // removed, and must report nothing.
        for (const std::uint32_t timeout_ms : {999, 1000}) {
            const M2MB_NTP_QUERY_T query{timeout_ms, 0, "10.0.2.2", 0};
            EXPECT_EQ(m2mb_ntp_query(client, &query), 1);
            testing_kernel::sleep_ms(100);
        }
        EXPECT_EQ(m2mb_ntp_deinit(client), 1);
        EXPECT_EQ(results, std::vector<int>{-20});
        // The query names no port, and the packet goes to 123.
        EXPECT_EQ(part(silent.take().at(0), 22, 2), be16(123));
        EXPECT_EQ(testing_inet::live_sockets(), 0u);
    });
}

}  // namespace
