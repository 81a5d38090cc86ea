/*
 * Runs the manager against a scripted modem, a simulated cable and captured packets, and checks
 * what its clients hear and what leaves the device. with_manager writes the settings, registers
 * the control stream and a Listener, then runs the test's body. The body switches DTR, feeds steps
 * to script, and reads the outcome as numbers from Listener::news or as packets from a Tap, Host
 * or Cable. Messages to the listener gather in one global list, which reading with news empties,
 * so a test must look at details such as reasons before it calls news.
 */
#include "core/storage/efs/testing.h"
#include "dataservices/mobileap/config/config.h"
#include "dataservices/mobileap/manager/testing.h"
#include "dataservices/netservice/dns/dxi_dns.h"
#include "dataservices/netservice/ipv4/ipv4.h"
#include "dataservices/netservice/start/testing_transport.h"
#include "platform/modem/idl/nas.h"

namespace {

using namespace testing_net;
using testing_dss::script;
using testing_kernel::sleep_ms;
using testing_mobap::UsbPort;
using Numbers = std::vector<unsigned>;

constexpr At kServer{net::ipv4(198, 51, 100, 7), 7};

// The time is kept because the retry tests measure the gaps between reports.
struct Heard {
    mobap_message_id id;
    mobap_message message;
    double at_s;
};
// Global because a client callback is a plain function pointer: the lambda in Listener can capture
// nothing, not even the listener itself.
std::vector<Heard> heard;

// A second client, which only listens until it enables.
struct Listener {
    Listener() {
        constexpr auto kHear = [](mobap_message_id id, const mobap_message& message,
                                  std::uint32_t) {
            heard.push_back({id, message, testing_inet::now_s()});
        };
        EXPECT_TRUE(mobap_client_reg_cb(kHear, &index));
    }
    // Since the last call: the calls' states, and 100 + the access point's.
    Numbers news() const {
        // Settles first and then empties the list, so no message is reported twice. Answers to
        // requests are included with their plain values. So 101 is enabled and 102 disabled, 3 and
        // 9 are IPv4 and IPv6 connected, 6 and 12 are the two disconnected.
        testing_dss::settle();
        Numbers all;
        for (const Heard& one : std::exchange(heard, {})) {
            all.push_back(one.message.value + (one.id == kMobapStatus ? 100 : 0));
        }
        return all;
    }
    // The answer is the first message that is a status neither of the access point nor of a call.
    // The first enable request also stores the handle from its answer; until then requests go out
    // with handle 0. The answer and any statuses stay in the list for a later news.
    mobap_message ask(mobap_command_id id, std::uint32_t value = 0) {
        heard.clear();
        mobap_send_cmd(id, {handle, value}, index);
        testing_dss::settle();
        const auto response = std::ranges::find_if(heard, [](const Heard& one) {
            return one.id != kMobapStatus && one.id != kMobapWwanStatus;
        });
        if (id == MOBAP_MOBILEAP_ENABLE_REQ_EVT && handle == 0) handle = response->message.value;
        return response->message;
    }

    std::uint32_t index = 0, handle = 0;
};

// The settings are lines behind the defaults.
void with_manager(const std::string& settings, const std::function<void(Listener&)>& body) {
    // The file must be complete before the port and the listener register, because the first
    // registration of a client reads it. The port comes before the listener, and no cable is
    // connected yet when the body starts.
    testing_mobap::run([&] {
        ASSERT_EQ(mobap_write_default_config(), 0);
        const int file = efs_open("/datatx/mobap_config", kEfsWrite | kEfsAppend);
        efs_write(file, settings.data(), settings.size());
        efs_close(file);
        sio_open_type record = {.port_id = kSioUsbControl};
        ASSERT_TRUE(mobap_register_ecm_port(sio_control_open(&record)));
        Listener listener;
        body(listener);
    });
}

// For reports of both families where their order is not fixed.
Numbers sorted(Numbers numbers) { return std::ranges::sort(numbers), numbers; }

// Older packets are thrown away first, so that sent[0] can only be a new one. The result is 0 when
// nothing has left.
ip_addr source_seen_outside(Host& host, Tap& network) {
    network.take();
    host.send(udp4({kHost, 5000}, kServer));
    const auto sent = network.take();
    return sent.empty() ? 0 : header4(sent[0]).source;
}

TEST(Mobap, FollowsTheCableAndDisablesOnlyAfterBothCallsHaveEnded) {
    with_manager("Autoconnect=1\n", [](Listener& listener) {
        sleep_ms(10);
        // The cable is still off here, so the interface to the host must not be up for IPv6 yet.
        EXPECT_EQ(net_if_get_by_index(net::kEcmIndex)->ipv6.state, net::kDown)
            << "a host's first packets come before the notice of it";
        for (int round = 0; round < 2; ++round) {
            UsbPort::set_dtr(true);
            EXPECT_EQ(listener.news(), (Numbers{101, 3, 9}));
            UsbPort::set_dtr(false);
            EXPECT_EQ(listener.news(), (Numbers{6, 12, 102}));
        }
        UsbPort::set_dtr(true);
        listener.news();
        // The delay holds back the end of the IPv4 call, so 12 is heard before 6. The cable
        // returns after 10 ms, yet 102 must wait for both ends, and only then may 101 and the new
        // calls follow.
        script("late wds 0x21 200");
        UsbPort::set_dtr(false);
        sleep_ms(10);
        UsbPort::set_dtr(true);
        sleep_ms(1000);
        EXPECT_EQ(listener.news(), (Numbers{12, 6, 102, 101, 3, 9})) << "back while the calls end";

        script("call drop 0 36");
        // Has to be read before news, which would empty the list.
        EXPECT_EQ(heard.at(0).message.reason.code, 36);
        // Long enough for the first retry, which comes after 1 s: each family has then ended and
        // connected again.
        sleep_ms(1500);
        EXPECT_EQ(sorted(listener.news()), (Numbers{3, 6, 9, 12}));
    });
}

TEST(Mobap, HidesNoServersOfTheNetworkInAProductWithoutACable) {
    testing_mobap::run([] {
        testing_dss::settle();
        const Tap network;
        ip_addr next_hop;
        // No control stream is registered in this test, so even the host's address is routed over
        // interface 0 and not towards a cable.
        EXPECT_EQ(ip_route_get_if(kHost, &next_hop)->index(), 0);
    });
}

TEST(Mobap, OutlivesLostAnswers) {
    with_manager("Autoconnect=1\n", [](Listener& listener) {
        script("lose wds 0x20");
        UsbPort::set_dtr(true);
        // The IPv4 attempt without an answer is reported neither as connected nor as failed, and
        // it must not hold up IPv6.
        EXPECT_EQ(listener.news(), (Numbers{101, 9}));
        UsbPort::set_dtr(false);
        // The unanswered attempt must not block disabling either: 102 still comes, and comes last.
        EXPECT_EQ(listener.news().back(), 102u);
        script("lose wds 0x20");
        UsbPort::set_dtr(true);
        listener.news();
        // With the cable left on, IPv4 has to recover by itself within this time.
        sleep_ms(125'000);
        EXPECT_EQ(listener.news().back(), 3u);
    });
}

TEST(Mobap, RetriesEverMoreRarelyAndAtOnceWhenServiceIsBack) {
    with_manager("Autoconnect=1\nProfile=9\n", [](Listener&) {
        // Seconds between successive reports of one status. Adding 0.3 before the fraction is cut
        // off lets a report come slightly early: 0.98 s gives 1.28 and so 1, and 4.1 s gives 4.4
        // and so 4.
        const auto gaps = [](unsigned status) {
            Numbers seconds;
            std::optional<double> last;
            for (const Heard& one : heard) {
                if (one.id != kMobapWwanStatus || one.message.value != status) continue;
                if (last) seconds.push_back(one.at_s - *last + 0.3);
                last = one.at_s;
            }
            return seconds;
        };
        UsbPort::set_dtr(true);
        // The expected gaps add up to 383 s, and the next would end at 511 s, so 390 s holds
        // exactly nine of them. The wait doubles from 1 s and stays at 128 s.
        sleep_ms(390'000);
        // Connecting has failed: 2 for IPv4, and 2 + 6 = 8 for IPv6.
        for (const unsigned failed : {2, 8}) {
            EXPECT_EQ(gaps(failed), (Numbers{1, 2, 4, 8, 16, 32, 64, 128, 128}));
        }
        script("net none");
        heard.clear();
        sleep_ms(200'000);
        EXPECT_TRUE(heard.empty());
        script("net home");
        // One failure for each family, at once and without waiting out the 128 s.
        EXPECT_EQ(heard.size(), 2u);
        sleep_ms(4000);
        // The waits have started again from 1 s: the failures lie at about 0, 1 and 3 s, and the
        // next would come at 7 s.
        EXPECT_EQ(gaps(2), (Numbers{1, 2}));

        // Roaming is not allowed by these settings, so service abroad must cause no attempt, as if
        // there were none.
        script("net roaming");
        heard.clear();
        sleep_ms(300'000);
        EXPECT_TRUE(heard.empty());
    });
}

TEST(Mobap, RetriesEverMoreRarelyAlsoWhereTheNetworkEndsEachCallAtOnce) {
    with_manager("Autoconnect=1\n", [](Listener& listener) {
        // Looks once a second and drops the link as soon as IPv4 has connected, so no call lasts
        // much longer than a second.
        const auto count_calls = [&](int seconds) {
            int calls = 0;
            for (int second = 0; second < seconds; ++second) {
                sleep_ms(1000);
                const int more = std::ranges::count(listener.news(), 3u);
                if (more != 0) script("call drop 0 36");
                calls += more;
            }
            return calls;
        };
        UsbPort::set_dtr(true);
        // The first call and eight retries: the waits 1, 2, 4 and so on to 128 add up to 255 s,
        // and looking once a second adds a little to each. Were the waits reset by every
        // connection, there would be far more calls.
        EXPECT_EQ(count_calls(270), 9);
        // Outlasts the 128 s wait for the tenth call and then leaves that call up for a while, so
        // that it counts as useful.
        sleep_ms(165'000);
        for (int turn = 0; turn < 4; ++turn) {
            script("call drop 0 36");
            // Discards the reports of the drop, so that only the new connections are compared
            // below.
            listener.news();
            sleep_ms(2000);
            EXPECT_EQ(sorted(listener.news()), (Numbers{3, 9})) << "the last one was of use";
            // Each call has to last again before the next drop, or the waits would grow as in the
            // first part.
            sleep_ms(35'000);
        }
    });
}

TEST(Mobap, ConnectsWhenTheNetworkServiceComes) {
    with_manager("Autoconnect=1\n", [](Listener& listener) {
        script("net none");
        UsbPort::set_dtr(true);
        EXPECT_EQ(listener.news(), Numbers{101});
        // The modem's service is down when the network returns, so no report of it can arrive and
        // nothing may be heard. The reopening of the service must itself start the calls.
        script("down nas\nnet home");
        EXPECT_EQ(listener.news(), Numbers{});
        script("up nas");
        EXPECT_EQ(listener.news(), (Numbers{3, 9}));
    });
}

TEST(Mobap, HearsOfTheNetworkWhateverItsServiceHasAnswered) {
    with_manager("Autoconnect=1\n", [](Listener& listener) {
        UsbPort::set_dtr(true);
        listener.news();
        for (const auto& [steps, seconds] : testing_modem::mishaps("nas", kNasService)) {
            script("net none");
            listener.news();
            // Each mishap begins while there is no network, and the network returns after 1 s.
            // Both families must end up connected, which is also the state the next round starts
            // from.
            script(steps + "at 1 net home");
            sleep_ms(60'000 + seconds * 1000);
            EXPECT_EQ(sorted(listener.news()), (Numbers{3, 9})) << steps;
        }
    });
}

TEST(Mobap, BothCallsComeBackThoughTheirReportsWereRefusedTwice) {
    with_manager("Autoconnect=1\n", [](Listener& listener) {
        UsbPort::set_dtr(true);
        listener.news();
        for (const char* steps :
             {"fail nas 3 93\nat 0.5 net none\nat 1.2 fail nas 3 93\nat 3 net home\n"
              "at 3.1 fail nas 3 93",
              "net none\nat 1 down nas\nat 5 fail nas 3 93\nat 5 fail nas 77 93\nat 5 up nas\n"
              "at 5.5 fail nas 3 93\nat 5.9 net home"}) {
            script(steps);
            sleep_ms(200'000);
            // Only the last state of each family counts, since the number of attempts in between
            // is open. The start values stand for a family that reports nothing because its call
            // was never lost.
            unsigned ipv4 = 3, ipv6 = 9;
            for (const unsigned state : listener.news()) (state <= 6 ? ipv4 : ipv6) = state;
            EXPECT_EQ(ipv4, 3u) << steps;
            EXPECT_EQ(ipv6, 9u) << steps;
        }
    });
}

TEST(Mobap, SharesItsOwnCallWhenTheFirstLinkIsTaken) {
    with_manager("Autoconnect=1\n", [](Listener& listener) {
        testing_dss::Call other("ims");
        other.start();
        // A server set by somebody else on the link that the manager's call will get. The host's
        // question below must not go to it.
        ASSERT_EQ(dxi_Net_DNSc_Add_Server_on_iface("10.0.3.3", 0, "rmnet_data1"), 0);
        UsbPort::set_dtr(true);
        listener.news();
        Tap network(1);
        Host host;
        // The other call holds link 0, so the manager's is on link 1, and NAT has to use the
        // address of that one.
        EXPECT_EQ(source_seen_outside(host, network), address_on(1, 15));
        // A DNS question for the IPv4 address of "a": identifier 0 with the flag for recursion,
        // one question, six zero bytes for the other counts, the name, then 0x10001 for type 1 and
        // class 1.
        host.send(udp4({kHost, 4000}, {kModuleOnCable, 53},
                       join(be32(0x100), be16(1), Bytes(6), Bytes{1, 'a', 0}, be32(0x10001))));
        EXPECT_EQ(header4(network.take().at(0)).destination, address_on(1, 3));
    });
}

TEST(Mobap, SendsNothingOverTheCallsOfOthers) {
    with_manager("", [](Listener& listener) {
        testing_dss::Call other("private", kDssDualStack);
        other.start();
        UsbPort::set_dtr(true);
        listener.news();
        Tap network;
        // A router solicitation, ICMPv6 type 133, from the host. Another's call is up on the link
        // but the manager has none, so it must not get out.
        Cable().send(0x86DD, icmp6(kHost6, net::kAllRouters, 133, 0, 0, {}));
        EXPECT_EQ(network.take(), std::vector<Bytes>{});
        Host host;
        // 0 means that no packet was seen.
        EXPECT_EQ(source_seen_outside(host, network), 0u);
    });
}

TEST(Mobap, SharesTheNewAddressWhenTheNetworkChangesIt) {
    with_manager("Autoconnect=1\n", [](Listener& listener) {
        UsbPort::set_dtr(true);
        listener.news();
        Tap network;
        Host host;
        EXPECT_EQ(source_seen_outside(host, network), kModule);
        script("send wds 0x22 010200020013040000010000140400C0000207");
        // The address changes within the running call, so clients hear no new state, though NAT
        // must take up the new address.
        EXPECT_EQ(listener.news(), Numbers{});
        host.send(udp4({kHost, 5000}, kServer));
        const Bytes sent = network.take().at(0);
        // The IPv4 header takes 20 bytes, so bytes 20 and 21 are the UDP source port. NAT may have
        // changed it, so the reply must go to the port seen outside to reach the host's port 5000.
        const At outside{header4(sent).source, std::uint16_t(sent[20] << 8 | sent[21])};
        EXPECT_EQ(outside.address, net::ipv4(192, 0, 2, 7));
        network.send(udp4(kServer, outside));
        EXPECT_EQ(host.take(), std::vector<Bytes>{udp4(kServer, {kHost, 5000})});

        // The 8 digits, 22 zeros and 2 digits make 32, the 16 bytes of 2001:db8::9, which becomes
        // the IPv6 name server.
        script("send wds 0x22 010200020011010006130400100000001B100020010DB8" +
               std::string(22, '0') + "09");
        network.take();
        // The same question with type 28, for an IPv6 address: 0x1C is 28.
        host.send(udp4({kHost, 4000}, {kModuleOnCable, 53},
                       join(be32(0x100), be16(1), Bytes(6), Bytes{1, 'a', 0}, be32(0x1C0001))));
        // The destination lies at bytes 24 to 39 of an IPv6 header.
        EXPECT_EQ(part(network.take().at(0), 24, 16),
                  join(net::ipv6({0x2001, 0xDB8, 0, 0, 0, 0, 0, 9}).bytes));
    });
}

TEST(Mobap, FindsIpv4AddressesAlsoWhenOnlyIpv6NameServersAreKnown) {
    with_manager("Autoconnect=1\n", [](Listener& listener) {
        UsbPort::set_dtr(true);
        listener.news();
        // Leaves the call without an IPv4 name server, so the question of type 1 has to go to the
        // IPv6 one.
        script("send wds 0x22 01020002011101000413040010000000170400" + std::string(8, '0'));
        Tap network;
        Host host;
        host.send(udp4({kHost, 4000}, {kModuleOnCable, 53},
                       join(be32(0x100), be16(1), Bytes(6), Bytes{1, 'a', 0}, be32(0x10001))));
        EXPECT_EQ(part(network.take().at(0), 24, 16), join(address6_on(0, 3).bytes));
    });
}

TEST(Mobap, AsksTheOtherFamilysNameServerWhereOneIsSilent) {
    with_manager("Autoconnect=1\n", [](Listener& listener) {
        UsbPort::set_dtr(true);
        listener.news();
        Tap network;
        Host host;
        const Bytes four = bytes_of(address_on(0, 3)), six = join(address6_on(0, 3).bytes);
        for (const std::uint8_t type : {1, 28}) {
            host.send(
                udp4({kHost, 4000}, {kModuleOnCable, 53},
                     join(be32(0x100), be16(1), Bytes(6), Bytes{1, 'a', 0, 0, type}, be16(1))));
            // Nobody answers, and within these 3 s the proxy must have turned to the second
            // server.
            sleep_ms(3000);
            std::vector<Bytes> asked;
            for (const Bytes& query : network.take()) {
                // The first four bits of a packet are its IP version, which decides where the
                // destination lies: at byte 24 in IPv6, at byte 16 in IPv4.
                const bool is_six = query.at(0) >> 4 == 6;
                asked.push_back(is_six ? part(query, 24, 16) : part(query, 16, 4));
            }
            EXPECT_EQ(asked, type == 1 ? (std::vector{four, six}) : (std::vector{six, four}));
            sleep_ms(5000);  // nobody waits for it any more
            network.take();
        }
    });
}

TEST(Mobap, LeavesItsNameServersPlacesToOthersWhenItsCallHasEnded) {
    with_manager("Autoconnect=1\n", [](Listener& listener) {
        const auto add = [](const char* server) {
            return dxi_Net_DNSc_Add_Server_on_iface(server, dns::kAnySlot, "rmnet_data0");
        };
        UsbPort::set_dtr(true);
        listener.news();
        script("send wds 0x22 010200020111010004130400100000001704000A0700011804000A070002");
        EXPECT_EQ(add("10.8.0.1"), dns::kFamilyFull);
        UsbPort::set_dtr(false);
        listener.news();
        std::uint32_t slot = 0;
        // The end of the call does not remove them; they only give way. Two new servers therefore
        // fit, and the third meets a list full of others' servers.
        EXPECT_EQ(dxi_Net_DNSc_Get_Server_Index("10.7.0.1", &slot, "rmnet_data0"), 0);
        for (const char* server : {"10.8.0.1", "10.8.0.2"}) EXPECT_EQ(add(server), 0) << server;
        EXPECT_EQ(add("10.8.0.3"), dns::kFamilyFull);
    });
}

TEST(Mobap, FindsTheModulesNamesAlsoWhenItsCallHasChangedPlacesWithAnother) {
    with_manager("Autoconnect=1\n", [](Listener& listener) {
        UsbPort::set_dtr(true);
        listener.news();
        testing_dss::Call other("app", kDssDualStack);
        other.start();
        script("call drop 0 36\ncall drop 1 36");
        // Starts before the manager's first retry, which waits 1 s, and so gets link 0. The
        // manager's call then lands on link 1.
        other.start();
        sleep_ms(3000);
        EXPECT_EQ(other.device(), "rmnet_data0");
        Tap network(1);
        // The lookup waits for an answer that never comes, so it runs in a task of its own while
        // the test looks for its question on link 1.
        const testing_inet::Task asker([] {
            dxi_ip_address found{sock::kInet, 0, {}};
            dxi_Net_DNSc_Reshost("a.test", &found);
        });
        EXPECT_FALSE(network.take().empty());
    });
}

TEST(Mobap, PassesTheAdvertisementOnAndWithdrawsItsPrefix) {
    with_manager("Autoconnect=1\n", [](Listener&) {
        testing_dss::Call of_others("admin", kDssDualStack);  // has the first link
        of_others.start();
        Tap network(1);
        Cable cable;
        UsbPort::set_dtr(true);
        testing_dss::settle();
        // The ICMPv6 type follows the 40 bytes of the IPv6 header.
        const auto solicits = [](const Bytes& packet) { return packet.at(40) == 133; };
        EXPECT_TRUE(std::ranges::any_of(network.take(), solicits));
        cable.take();

        const ip6_addr prefix = net::ipv6({0x2001, 0xDB8});
        // A router advertisement, type 134, with a router lifetime of 1800 s. Its one option is a
        // prefix of 64 bits, valid and preferred for 9000 s.
        network.send(icmp6(
            net::ipv6({0xFE80, 0, 0, 0, 0, 0, 0, 2}), net::kAllNodes, 134, 0, 1800,
            join(Bytes(8), Bytes{3, 4, 64, 0xC0}, be32(9000), be32(9000), be32(0), prefix.bytes)));
        // On the cable 14 bytes of Ethernet header come before the IPv6 header.
        EXPECT_EQ(cable.take().at(0).at(14 + 40), 134);
        const ip6_addr far = net::ipv6({0x2001, 0xDB8, 1}), host = net::ipv6({0x2001, 0xDB8, 0, 9});
        // An echo reply is all that the host ever sends, and it must be enough to make its address
        // known for the check after the reconnection.
        cable.send(net::kTypeIpv6, icmp6(host, far, 129, 0, 0, {}));
        script("call drop 1 36");
        const Bytes withdrawal = cable.take().at(0);
        EXPECT_EQ(withdrawal.at(14 + 40), 134);
        // The last 28 bytes are the valid lifetime of 2 s, the preferred one of 1 s, a reserved
        // word and the prefix, so the host soon drops its addresses from it.
        EXPECT_EQ(part(withdrawal, withdrawal.size() - 28),
                  join(be32(2), be32(1), be32(0), prefix.bytes));

        sleep_ms(5000);  // the call is back, perhaps with the same prefix
        network.send(icmp6(far, host, 128, 0, 0, {}));
        EXPECT_EQ(cable.take().size(), 1u) << "a host that only answers is still reached";
    });
}

TEST(Mobap, AnswersItsClientsRequests) {
    with_manager("", [](Listener& client) {
        Tap network;
        // No enable request has been made, so the handle is still 0 and the request is refused.
        EXPECT_EQ(client.ask(MOBAP_MOBILEAP_GET_ROAMING_REQ_EVT).error, 9u);
        EXPECT_EQ(client.ask(MOBAP_MOBILEAP_ENABLE_REQ_EVT).result, 0u);
        UsbPort::set_dtr(true);
        script("net roaming");
        // The steps build on each other: bring-up fails with 13 until roaming is allowed. IPv6
        // adds 6 to a status, so 7 is connecting, 10 disconnecting, and a refused request with
        // status 0 gives 6. Deleting another address than the one set is refused, so the host
        // keeps its role for the check below.
        const struct {
            mobap_command_id id;
            std::uint32_t value, error, answer;
        } kSteps[] = {
            {MOBAP_MOBILEAP_ENABLE_REQ_EVT, 0, 26, 0},
            {MOBAP_MOBILEAP_BRING_UP_WWAN_REQ_EVT, 0, 13, 0},
            {MOBAP_MOBILEAP_SET_ROAMING_REQ_EVT, 1, 0, 1},
            {MOBAP_MOBILEAP_GET_ROAMING_REQ_EVT, 0, 0, 1},
            {MOBAP_MOBILEAP_TEAR_DOWN_WWAN_REQ_EVT, 1, 26, 0},
            {MOBAP_MOBILEAP_BRING_UP_WWAN_REQ_EVT, 3, 64, 0},
            {MOBAP_MOBILEAP_BRING_UP_WWAN_REQ_EVT, 2, 0, 7},
            {MOBAP_MOBILEAP_BRING_UP_WWAN_REQ_EVT, 2, 26, 6},
            {MOBAP_MOBILEAP_TEAR_DOWN_WWAN_REQ_EVT, 2, 0, 10},
            {MOBAP_MOBILEAP_SET_DMZIP_REQ_EVT, net::ipv4(10, 9, 9, 30), 3, 0},
            {MOBAP_MOBILEAP_SET_DMZIP_REQ_EVT, kHost, 0, 0},
            {MOBAP_MOBILEAP_DELETE_DMZIP_REQ_EVT, kModule, 3, 0},
            {MOBAP_MOBILEAP_SET_AUTOCONNECT_REQ_EVT, 1, 0, 1},
        };
        for (const auto& [id, value, error, answer] : kSteps) {
            const mobap_message response = client.ask(id, value);
            EXPECT_EQ(std::pair(std::uint32_t{response.error}, response.value),
                      std::pair(error, answer))
                << int{id} << ' ' << value;
        }
        // The 1 is the answer to the last request, which news does not filter out. Switching
        // Autoconnect on then connects both families without a further request.
        EXPECT_EQ(client.news(), (Numbers{1, 3, 9}));
        // Cleared first, so that the two settings can only come from the file.
        mobap_config = {};
        mobap_read_config_file();
        EXPECT_TRUE(mobap_config.autoconnect && mobap_config.roaming);

        Host host;
        // A first TCP packet, with the flag SYN, that the host has not asked for. It gets through
        // only because of the DMZ address.
        network.send(tcp4(kServer, {address_on(0, 16), 22}, 2));
        EXPECT_EQ(host.take(), std::vector<Bytes>{tcp4(kServer, {kHost, 22}, 2)});

        const mobap_message left = client.ask(MOBAP_MOBILEAP_DISABLE_REQ_EVT);
        EXPECT_TRUE(left.result == 0 && left.error == 26) << "the cable still needs it";
        EXPECT_EQ(source_seen_outside(host, network), address_on(0, 16));

        std::uint32_t index;
        constexpr auto kDeaf = [](mobap_message_id, const mobap_message&, std::uint32_t) {};
        // The cable and the listener hold two of the five places, so three more clients fit and
        // the fourth is refused.
        for (int i = 2; i < 6; ++i) EXPECT_EQ(mobap_client_reg_cb(kDeaf, &index), i < 5);
    });
}

TEST(Mobap, TakesNoClientAndKeepsTheFileWhileAnAddressInItIsNone) {
    testing_mobap::run([] {
        for (const std::string& gateway : {std::string("router"), std::string(33, '1')}) {
            const std::string text = "Gateway_IP=" + gateway + "\nAutoconnect=1\n";
            testing_efs::put("/datatx/mobap_config", text);
            std::uint32_t index;
            EXPECT_FALSE(mobap_client_reg_cb(
                [](mobap_message_id, const mobap_message&, std::uint32_t) {}, &index));
            // Cleared so that the text must come from the file: the refused registration may not
            // have replaced it with defaults.
            mobap_config = {};
            mobap_read_config_file();
            EXPECT_EQ(mobap_config.gateway.text, gateway);
        }
    });
}

}  // namespace
