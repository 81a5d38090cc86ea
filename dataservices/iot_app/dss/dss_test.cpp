// Data calls from the client's side, through the manager to the modem and the stack's interfaces.
#include <gtest/gtest.h>

#include <memory>

#include "core/kernel/module/testing.h"
#include "core/services/msg/testing.h"
#include "dataservices/iot_app/dss/testing.h"
#include "dataservices/netservice/inet/testing.h"
#include "dataservices/netservice/regions/regions.h"
#include "dataservices/netservice/start/dxi_net.h"

namespace {

using namespace testing_dss;
using testing_kernel::sleep_ms;
using testing_net::address_on;

using Reason = std::pair<int, int>;

// The tests take 0 as the sign that the link is down. The interface is not checked for null, so
// `link` must be one that the stack has.
ip_addr interface_address(int link = 0) { return net_if_get_by_index(link)->address; }

// Reads the first four bytes, so it is for IPv4 only. An address that is not valid becomes 0, and
// leftover bytes cannot match an expected address by chance.
ip_addr ipv4_of(const dss_address& address) {
    const auto* b = address.bytes;
    return address.valid ? net::ipv4(b[0], b[1], b[2], b[3]) : 0;
}

// Gives type and code as a pair, so that a test compares both at once. A failed question is
// reported here, and the test goes on.
Reason reason_of(dss_handle call, std::uint8_t family = kDssIpv4Index) {
    dss_end_reason reason{};
    EXPECT_EQ(dxi_DSS_Get_Call_End_Reason(call, &reason, family), 0);
    return {reason.type, reason.code};
}

// The counts start at zero, and a failed question is reported here as well as by the comparison of
// the caller.
std::uint32_t packets_sent(dss_handle call) {
    dss_statistics counts{};
    EXPECT_EQ(dxi_DSS_Get_Pkt_Stats(call, &counts), 0);
    return counts.packets_sent;
}

// What the first call of all leaves for good is left out of the measure.
std::uint32_t heap_at_rest() {
    // The call is a temporary and is gone at the end of this statement, before settle() and the
    // measurement.
    Call("internet").start();
    settle();
    return heap_used();
}

// The modem gives link 0 to the next call only when the earlier one has ended there.
void expect_nothing_left(std::uint32_t heap_before) {
    // Memory is measured first, since the call that is started below takes some itself. The
    // handles of the test must have been released before this, which is why many tests keep them
    // in an inner block.
    settle();
    EXPECT_EQ(heap_used(), heap_before);
    EXPECT_EQ(interface_address(), 0u);
    Call next("ims");
    EXPECT_EQ(next.start(), Events{1});
    EXPECT_EQ(next.device(), "rmnet_data0");
}

TEST(DataCall, BringsAnInterfaceUpAndDown) {
    run([] {
        // The events are compared as numbers: in these tests 1 is heard when a call comes up and 2
        // when it has ended.
        Call call("internet");
        EXPECT_EQ(call.device(), "");
        // There is nothing to stop yet. The manager refuses this, hence -1 and not the -2 of a bad
        // parameter.
        EXPECT_EQ(dxi_DSS_Stop_Data_Call(call), -1);
        ASSERT_EQ(call.start(), Events{1});
        EXPECT_EQ(call.start(), Events{}) << "it is attached already";
        EXPECT_EQ(call.device(), "rmnet_data0");
        EXPECT_EQ(interface_address(), address_on(0, 15));

        // The record is read as plain bytes, so that its layout is tested and not only its values.
        // A change in the order or the padding of the fields shows up here.
        std::uint8_t record[112];
        ASSERT_EQ(dxi_DSS_Get_IP_Addr(call, reinterpret_cast<netmgr_addr_info*>(record), 1), 0);
        const auto word = [&](int at) { return ByteReader(record + at, 4).be32(); };
        // Each address begins with a flag that tells whether it is valid. The four stand at 0, 32,
        // 64 and 88, and the last one has not been given by the modem.
        EXPECT_TRUE(record[0] && record[32] && record[64] && !record[88]);
        EXPECT_EQ(word(8), 0x0A00020Fu);
        EXPECT_EQ(word(24), 0xFFFFFF00u);
        EXPECT_EQ(word(40), 0x0A000202u);
        EXPECT_EQ(word(72), 0x0A000203u);

        std::uint32_t mtu = 0;
        EXPECT_EQ(dxi_DSS_Get_Link_Mtu(call, &mtu), 0);
        EXPECT_EQ(mtu, 1500u);
        // The call is up for IPv4 only, so a question about the other family fails though the call
        // has an MTU.
        EXPECT_EQ(dxi_DSS_Get_Link_Mtu_per_family(call, kDssIpv6, &mtu), -1);
        EXPECT_EQ(dss_wrap_get_bearer_tech(call), 14);
        // The modem refuses the first question about the bearer, and the answer must still be had
        // in another way. `mtu` only lends its room for it.
        script("fail wds 0x91 94");
        EXPECT_EQ(dxi_DSS_Get_Current_Data_Bearer_Tech(call, &mtu), 0) << "by the plain question";
        EXPECT_EQ(dxi_DSS_Set_Data_Transfer_Status(call, 2), 0);
        // This never reaches the manager: dss.cpp refuses numbers above 2 itself, with -2.
        EXPECT_EQ(dxi_DSS_Set_Data_Transfer_Status(call, 3), -2);

        EXPECT_EQ(call.stop(), Events{2});
        EXPECT_EQ(interface_address(), 0u);
        // The count is 0 both for a failed question and for no addresses, so this line does not
        // tell the two apart.
        EXPECT_EQ(dss_wrap_get_ip_addr_count(call), 0u);
    });
}

TEST(DataCall, TellsOfEachFamilyOfADualStackCall) {
    run([] {
        Call call("internet", kDssDualStack);
        // Event 1 says that the call is up, and 4 that a second family has joined it.
        ASSERT_EQ(call.start(), (Events{1, 4}));
        // There is one record more than there are families. The last must come back as not valid,
        // and not with whatever was in the array.
        netmgr_addr_info records[3];
        ASSERT_EQ(dxi_DSS_Get_IP_Addr(call, records, 3), 0);
        EXPECT_EQ(ipv4_of(records[0].interface), address_on(0, 15));
        EXPECT_EQ(records[1].interface.bytes[15], 0x15);
        // For IPv6 the field holds the length of the prefix, while for IPv4 it holds the mask
        // itself, as 0xFFFFFF00 in the test above.
        EXPECT_EQ(records[1].mask, 64u);
        EXPECT_FALSE(records[2].interface.valid);
        EXPECT_NE(net_if_find_ip6(testing_net::kModule6), nullptr);

        // The modem reports the end of IPv6 alone. The client hears 5 for a family that has gone,
        // and the IPv4 call goes on.
        script("send wds 0x22 010200010011010006");
        EXPECT_EQ(call.events(), Events{5});
        EXPECT_EQ(net_if_find_ip6(testing_net::kModule6), nullptr);
        EXPECT_EQ(dss_wrap_get_ip_addr_count(call), 1u);
        // With one family left there is only the end of the call to tell. With both up, as below,
        // 5 for the one comes before 2 for the last.
        EXPECT_EQ(call.stop(), Events{2});

        EXPECT_EQ(call.start(), (Events{1, 4}));
        EXPECT_EQ(call.stop(), (Events{5, 2}));

        script("call refuse 27");
        EXPECT_EQ(call.start(), Events{1}) << "one family is enough";
        // The reason of the refused family can be read although the call is up.
        EXPECT_EQ(reason_of(call), Reason(6, 27));
        EXPECT_EQ(call.stop(), Events{2});
    });
}

TEST(DataCall, AsksAgainForAFamilyThatIsMissing) {
    run([] {
        Call call("internet", kDssDualStack);
        // The refusal is good for one request, so one family comes up and the other is left for
        // the manager to ask for again.
        script("fail wds 0x20 14");
        ASSERT_EQ(call.start(), Events{1});
        script("lose wds 0x20");
        sleep_ms(30'000);
        EXPECT_EQ(call.events(), Events{}) << "this time the answer is lost";
        // The lost answer has to be given up first, and then comes another pause. Four minutes
        // leave room for both.
        sleep_ms(4 * 60'000);
        EXPECT_EQ(call.events(), Events{4});
        EXPECT_NE(interface_address(), 0u);
        script("send wds 0x22 010200010011010004");
        EXPECT_EQ(call.events(), Events{5}) << "the network has ended it";
        // An end by the network is followed by a new attempt within about half a minute, without a
        // word from the client.
        sleep_ms(31'000);
        EXPECT_EQ(call.events(), Events{4});
        EXPECT_EQ(call.stop(), (Events{5, 2}));

        script("call refuse 51");  // only IPv6 is allowed
        ASSERT_EQ(call.start(), Events{1});
        // After this refusal asking again would be in vain, so a whole day must pass without an
        // attempt that succeeds.
        sleep_ms(24 * 3'600'000);
        EXPECT_EQ(call.events(), Events{});
        EXPECT_EQ(call.stop(), Events{2});
        // Nothing that was still planned for the missing family may bring the call up after its
        // user has stopped it.
        sleep_ms(3'600'000);
        EXPECT_EQ(interface_address(), 0u);
    });
}

TEST(DataCall, JoinsTheMissingFamilyOnceAnotherUserHasIt) {
    run([] {
        // The handles live for one round only, so the second refusal meets a call that begins from
        // nothing. It is the one after which the manager does not ask again by itself, as the test
        // above shows.
        for (const char* refusal : {"call refuse 26", "call refuse 51"}) {
            Call call("internet", kDssDualStack), other("internet");
            script(refusal);
            ASSERT_EQ(call.start(), Events{1});
            ASSERT_EQ(other.start(), Events{1});
            // The family is joined at once when the other handle brings it up; no time is let pass
            // here.
            EXPECT_EQ(call.events(), Events{4}) << refusal;
            // Equal records show that both use one and the same connection, and not two of the
            // same kind.
            EXPECT_EQ(call.addresses(), other.addresses());
        }
    });
}

TEST(DataCall, IsSharedByTheHandlesOfOneApn) {
    run([] {
        const std::uint32_t before = heap_at_rest();
        {
            Call first("internet"), second("internet"), app("app");
            ASSERT_EQ(first.start(), Events{1});
            // The MTU is changed behind the manager's back as a mark. If the second start
            // configured the interface anew, the 1400 would be overwritten.
            net_if_get_by_index(0)->mtu = 1400;
            ASSERT_EQ(second.start(), Events{1});
            EXPECT_EQ(net_if_get_by_index(0)->mtu, 1400u) << "not configured again";
            // The modem counts the addresses of a link on: heap_at_rest() had 15, so the call of
            // these two has 16. A connection of its own would have brought `second` another one.
            EXPECT_EQ(ipv4_of(second.addresses().interface), address_on(0, 16));

            EXPECT_EQ(first.stop(), Events{2});
            EXPECT_EQ(interface_address(), address_on(0, 16));
            // It joins the call that `second` has kept up, and `second` must not notice.
            EXPECT_EQ(first.start(), Events{1});
            EXPECT_EQ(second.events(), Events{});

            // The network ends the call of link 0. Each handle hears of it and can read the reason
            // for itself, with the code 36 given here.
            script("call drop 0 36");
            for (Call* each : {&first, &second}) {
                EXPECT_EQ(each->events(), Events{2});
                EXPECT_EQ(reason_of(*each), Reason(6, 36));
            }
        }
        expect_nothing_left(before);
    });
}

// The call that a socket without an address takes.
std::string way_out(sock::Family family) {
    // The socket is not bound, so connecting makes the stack choose a route and with it an own
    // address. That address leads back to the interface. The destinations lie outside the networks
    // of the links, so that no link is chosen for being near.
    const testing_inet::Socket socket(family, sock::kDatagram);
    const bool four = family == sock::kInet;
    EXPECT_EQ(socket.connect(four ? testing_inet::at(net::ipv4(192, 0, 2, 1), 9)
                                  : testing_inet::at(net::ipv6({0x2A00, 1}), 9)),
              0);
    const sock::Address own = socket.name().address;
    return (four ? net_if_find_by_address(own.four()) : net_if_find_ip6(own.six())->iface)->name;
}

// Both families are tried, since each has a route of its own that could be left on the wrong link.
void expect_first(const Call& call, const char* when) {
    for (const sock::Family family : {sock::kInet, sock::kInet6}) {
        EXPECT_EQ(way_out(family), call.device()) << when;
    }
}

TEST(DataCall, TheFirstIsTheFirstAgainAfterAnOutage) {
    testing_inet::fill_hooks();
    run([] {
        // `internet` is started first and so has the first place, which it must get back whatever
        // the order after an outage.
        Call internet("internet", kDssDualStack), app("app", kDssDualStack);
        internet.start(), app.start();
        // The two links are dropped in either order, so that the outcome cannot depend on which
        // end is heard of first.
        for (const char* outage :
             {"call drop 0 36\ncall drop 1 36", "call drop 1 36\ncall drop 0 36"}) {
            script(outage);
            // Starting first after the outage gives `app` link 0 and, as long as it is alone, the
            // routes. `internet` then gets link 1, so the number of the link cannot be what
            // decides.
            app.start();
            expect_first(app, "while it is alone");
            internet.start();
            EXPECT_EQ(internet.device(), "rmnet_data1");
            expect_first(internet, outage);
        }
        // A stop and a new start of the second call change nothing for the first.
        app.stop(), app.start();
        expect_first(internet, "the other one has left for a while");
        // An end that the user wanted is not an outage. Here the place is given up, and the call
        // comes back behind `app`.
        internet.stop(), internet.start();
        expect_first(app, "its user has ended it");
    });
}

TEST(DataCall, IsTheFirstAgainAlsoBehindOneThatCameInTheOutage) {
    testing_inet::fill_hooks();
    run([] {
        Call internet("internet", kDssDualStack), app("app", kDssDualStack);
        Call admin("admin", kDssDualStack);
        internet.start(), app.start();
        script("call drop 0 36\ncall drop 1 36");
        // `admin` was not there before the outage and starts ahead of `internet`. That one comes
        // last, on link 2, and must still pass both.
        app.start(), admin.start(), internet.start();
        EXPECT_EQ(internet.device(), "rmnet_data2");
        expect_first(internet, "the app, which has the first link, is behind it");
    });
}

// As a host's and a module's, of which the first names only a profile.
TEST(DataCall, IsTheFirstAgainUnderEachOfItsNames) {
    testing_inet::fill_hooks();
    run([] {
        // `host` and `internet` share one call, so there are only two links: theirs is 0 and that
        // of `app` is 1.
        Call host(""), internet("internet"), app("app");
        host.start(), internet.start(), app.start();
        // The shared call comes back under one name, then the other, then the first again. So its
        // place must be remembered for the call and not for the name of the handle that started
        // it.
        for (Call* back : {&internet, &host, &internet}) {
            script("call drop 0 36\ncall drop 1 36");
            // `app` takes link 0 in each round because it starts first, which leaves link 1 to the
            // one that returns.
            app.start(), back->start();
            EXPECT_EQ(back->device(), "rmnet_data1");
            EXPECT_EQ(way_out(sock::kInet), "rmnet_data1");
        }
    });
}

TEST(DataCall, IsNotTheFirstForHavingBeenThereAlone) {
    testing_inet::fill_hooks();
    run([] {
        Call internet("internet", kDssDualStack), agent("app", kDssDualStack);
        // The agent is up alone when it is dropped. It was before nobody, so it has no place to
        // claim when `internet` starts ahead of it.
        agent.start();
        script("call drop 0 36");
        internet.start(), agent.start();
        expect_first(internet, "nobody was behind the agent's");

        internet.stop(), agent.stop();
        agent.start(), internet.start();
        // Now it had the first place with `internet` behind it, but its user stopped it before the
        // outage. The drop is for link 1, where `internet` came up as the second.
        agent.stop();
        script("call drop 1 36");
        internet.start(), agent.start();
        expect_first(internet, "the agent has ended its own");
    });
}

TEST(DataCall, ASecondHandleMayJoinWhileTheFirstIsComingUp) {
    run([] {
        Call busy("app"), first("internet"), second("internet");
        // Callbacks run in the manager's thread, so one that sleeps keeps the manager from the
        // modem's answers.
        busy.hears = [](dss_event) { sleep_ms(1000); };  // the modem's answers pile up meanwhile
        busy.start();
        // The plain function is used because both starts must be made before the first one is
        // answered.
        dxi_DSS_Start_Data_Call(first);
        dxi_DSS_Start_Data_Call(second);
        sleep_ms(1000);
        EXPECT_EQ(first.events(), Events{1});
        EXPECT_EQ(second.events(), Events{1});
        // The second handle has joined the pending call and not asked for another link.
        EXPECT_EQ(second.device(), "rmnet_data1");
        EXPECT_EQ(ipv4_of(second.addresses().interface), address_on(1, 15));
        // The answers were worked off in one go, and each link must have got its own address.
        EXPECT_EQ(interface_address(0), address_on(0, 15));
        EXPECT_EQ(interface_address(1), address_on(1, 15));
    });
}

TEST(DataCall, AFailedStartIsToldOnlyToItsHandle) {
    run([] {
        const std::uint32_t before = heap_at_rest();
        {
            // One handle for each kind of start, and one that is idle and must hear nothing of the
            // failures of the others.
            Call idle("internet"), single("nowhere"), dual("nowhere", kDssDualStack),
                plain("nowhere", kDssNonIp);
            EXPECT_EQ(single.start(), Events{2});
            EXPECT_EQ(reason_of(single), Reason(6, 33));
            // A question with the non-IP index is turned into one about IPv4, so it finds the same
            // reason.
            EXPECT_EQ(reason_of(single, kDssNonIpIndex), Reason(6, 33));
            EXPECT_EQ(dual.start(), Events{2});
            EXPECT_EQ(reason_of(dual, kDssIpv6Index), Reason(6, 33));
            EXPECT_EQ(plain.start(), Events{2});
            // Here the same question concerns a real non-IP call, whose reason has to be found
            // under that index too.
            EXPECT_EQ(reason_of(plain, kDssNonIpIndex), Reason(6, 33));
            EXPECT_EQ(idle.events(), Events{});

            script("fail wds 0xA2 48");
            // When a request that precedes the call is refused, the start itself answers -1. There
            // is then no event, so a client has to look at both.
            EXPECT_EQ(dxi_DSS_Start_Data_Call(idle), -1);
            script("down dfs");
            EXPECT_EQ(dxi_DSS_Start_Data_Call(idle), -1);
            // The service must be back before the end of the test, which starts one more call.
            script("up dfs");
        }
        expect_nothing_left(before);
    });
}

TEST(DataCall, CanBeStoppedBeforeItIsUp) {
    run([] {
        const std::uint32_t before = heap_at_rest();
        {
            Call call("internet");
            // The answer to the start comes five seconds late, which leaves time to stop before
            // it.
            script("late wds 0x20 5000");
            EXPECT_EQ(call.start(), Events{});
            EXPECT_EQ(call.stop(), Events{2}) << "aborted";
            // By now the late answer has arrived. It belongs to a start that was given up and must
            // not be told as a call that is up.
            sleep_ms(6000);
            EXPECT_EQ(call.events(), Events{});

            // The modem has answered, but the manager's thread has not come to it yet.
            Call busy("nowhere");
            // The event of the failed start holds the manager's thread for two seconds, while the
            // modem answers `call`.
            busy.hears = [](dss_event) { sleep_ms(2000); };
            busy.start();
            call.start();
            EXPECT_EQ(call.stop(), Events{});
            sleep_ms(2000);
            // Only the end is heard, though the modem had brought the call up before the stop.
            EXPECT_EQ(call.events(), Events{2});
        }
        expect_nothing_left(before);
    });
}

TEST(DataCall, PassesToAHandleThatStartedWhileItsLastUserStopped) {
    run([] {
        const std::uint32_t before = heap_at_rest();
        {
            Call leaving("internet"), coming("internet");
            leaving.start();
            // The delay applies to the request of `coming`, which is still waiting when the last
            // user of the call leaves.
            script("late wds 0x20 2000");
            EXPECT_EQ(coming.start(), Events{});
            dxi_DSS_Stop_Data_Call(leaving);
            sleep_ms(2000);
            EXPECT_EQ(leaving.events(), Events{2});
            EXPECT_EQ(coming.events(), Events{1});
            // Still 16, the address that `leaving` had: the connection was handed on and not set
            // up again. The interface must have kept it too.
            EXPECT_EQ(ipv4_of(coming.addresses().interface), address_on(0, 16));
            EXPECT_EQ(interface_address(), address_on(0, 16));
            EXPECT_EQ(coming.stop(), Events{2});
        }
        expect_nothing_left(before);
    });
}

TEST(DataCall, EndsAfterAStopEvenWhenTheModemReportsNoEnd) {
    run([] {
        const std::uint32_t before = heap_at_rest();
        {
            // The end is reported to the second, but the first has the last answer.
            Call first("internet"), second("internet");
            first.start();
            second.start();
            // The answer to the first stop is held back, so the stop of the second overtakes it.
            script("late wds 0x21 2000");
            EXPECT_EQ(first.stop(), Events{});
            EXPECT_EQ(second.stop(), Events{2});
            // Time for the late answer and for the wait after it. The end then comes from the
            // manager's patience running out and not from a report.
            sleep_ms(13'000);
            EXPECT_EQ(first.events(), Events{2});
        }
        expect_nothing_left(before);
    });
}

TEST(DataCall, IsNotUpWithTheWordOfAnEarlierOne) {
    run([] {
        Call other("app"), first("internet"), second("internet");
        testing_modem::run(
            "late dfs 0x21 1500");  // the manager waits, and the modem's word piles up
        // Started in this order, `other` has link 0 and `first` link 1. All this happens while the
        // manager waits for the late answer, so it learns of the drop on link 1 only afterwards.
        dxi_DSS_Start_Data_Call(other);
        sleep_ms(200);
        dxi_DSS_Start_Data_Call(first);
        sleep_ms(200);
        testing_modem::run("call drop 1 36");
        sleep_ms(200);
        dxi_DSS_Start_Data_Call(second);
        sleep_ms(5000);
        EXPECT_EQ(second.events(), Events{1});
        // An event alone would not prove much here. The ping to the far end of link 1 shows that
        // the interface of the new call is really configured.
        EXPECT_EQ(dxi_Net_Ping(address_on(1, 2), 8), 0);
    });
}

TEST(DataCall, EndsWhenTheModemsServiceRestarts) {
    run([] {
        // Compared between rounds and not with a measurement at the start, because the handles
        // stay and the first round may leave things behind for good.
        std::uint32_t used = 0;  // from the second round on it stays
        {
            Call first("internet"), second("internet"), dual("app", kDssDualStack);
            Call plain("nidd", kDssNonIp), late("ims");
            for (int round = 0; round < 3; ++round) {
                for (Call* each : {&first, &second, &plain}) EXPECT_EQ(each->start(), Events{1});
                EXPECT_EQ(dual.start(), (Events{1, 4}));
                // One start is still without an answer when the service goes down. It must be told
                // as ended just like the calls that were up.
                script("late wds 0x20 5000");
                EXPECT_EQ(late.start(), Events{});
                script("down wds");
                for (Call* each : {&first, &second, &plain, &late}) {
                    EXPECT_EQ(each->events(), Events{2});
                }
                // The call with two families tells of the loss of one before its end, as after a
                // stop.
                EXPECT_EQ(dual.events(), (Events{5, 2}));
                EXPECT_EQ(interface_address(), 0u);
                script("up wds");
                const std::uint32_t earlier = std::exchange(used, heap_used());
                // In the rounds 0 and 1 the number is compared with itself. Only round 2 is
                // compared, with what round 1 has left.
                EXPECT_EQ(used, round > 1 ? earlier : used);
            }
        }
    });
}

TEST(DataCall, IsTheJoinersAlsoWithoutItsStarter) {
    run([] {
        Call starter("internet"), joiner("internet");
        // The delay hits the request of the starter, so the joiner has its answer first and is up
        // while the starter still waits.
        script("late wds 0x20 5000");
        starter.start();
        EXPECT_EQ(joiner.start(), Events{1});
        EXPECT_EQ(starter.stop(), Events{2});
        // The stop of the starter must give up its own request only and leave the connection to
        // the joiner.
        EXPECT_EQ(joiner.events(), Events{});
        EXPECT_EQ(interface_address(), address_on(0, 15));
    });
}

TEST(DataCall, StartsAgainBehindItsEnd) {
    run([] {
        const std::uint32_t before = heap_at_rest();
        {
            Call call("internet", kDssDualStack);
            call.start();
            // The plain function does not wait for the end, so the new start is made while the old
            // call is still going down. Its events may come only behind those of the end.
            dxi_DSS_Stop_Data_Call(call);
            EXPECT_EQ(call.start(), (Events{5, 2, 1, 4}));
            // The answer to the stop takes a second, in which the client changes its mind twice.
            // The start in between must leave no trace, neither an event 1 nor a call.
            script("late wds 0x21 1000");
            dxi_DSS_Stop_Data_Call(call);
            dxi_DSS_Start_Data_Call(call);
            dxi_DSS_Stop_Data_Call(call);
            sleep_ms(1000);
            EXPECT_EQ(call.events(), (Events{5, 2})) << "the last word counts";
            call.start();
            dxi_DSS_Stop_Data_Call(call);
            // The handle goes out of scope with a stop and a new start under way. Whatever that
            // start has taken must be given back as well.
            dxi_DSS_Start_Data_Call(call);
        }
        expect_nothing_left(before);
    });
}

TEST(DataCall, EndsInTimeWhenTheModemLosesItsAnswers) {
    run([] {
        const std::uint32_t before = heap_at_rest();
        {
            Call first("internet"), second("internet"), dual("internet", kDssDualStack);
            script("lose wds 0x20");
            // The lost answer is that of `first`; `second` asks for the same call and is up at
            // once.
            EXPECT_EQ(first.start(), Events{});
            EXPECT_EQ(second.start(), Events{1});
            script("lose wds 0x20");
            EXPECT_EQ(dual.start(), Events{1});
            // Together with the next wait this frames the time that a start is given: nothing
            // after 118 seconds, the end before 123.
            sleep_ms(118'000);
            EXPECT_EQ(first.events(), Events{});
            sleep_ms(5000);
            EXPECT_EQ(first.events(), Events{2});
            // The family whose answer was lost is given up without a word, since the other one is
            // up.
            EXPECT_EQ(dual.events(), Events{}) << "one family is enough";

            EXPECT_EQ(first.start(), Events{1});
            script("lose wds 0x21");
            EXPECT_EQ(first.stop(), Events{});
            // A stop is given less time than a start: about ten seconds, after which the client
            // hears its end without the modem.
            sleep_ms(11'000);
            EXPECT_EQ(first.events(), Events{2});
            EXPECT_EQ(second.events(), Events{});
            // The modem refuses the stop, and the client hears the end of its call nevertheless.
            script("fail wds 0x21 48");
            EXPECT_EQ(second.stop(), Events{2});
        }
        expect_nothing_left(before);
    });
}

TEST(DataCall, EndsInTimeBesideOneThatIsStartedAgainAndAgain) {
    run([] {
        Call silent("internet"), busy("app");
        script("lose wds 0x20");
        EXPECT_EQ(silent.start(), Events{});
        // These rounds are also what lets the time pass. If each start began the wait anew, the
        // end of `silent` would be put off for as long as others are busy.
        for (int i = 0; i < 200; ++i) busy.start(), busy.stop();
        EXPECT_EQ(silent.events(), Events{2});
    });
}

TEST(DataCall, EndsALittleLaterWhenThereWasNoMemory) {
    run([] {
        Call call("internet");
        script("lose wds 0x20");
        EXPECT_EQ(call.start(), Events{});
        // This stops short of the time at which the start is given up.
        sleep_ms(110'000);
        std::vector<void*> blocks;
        // Takes the heap until nothing is left: blocks of the largest size as long as there are
        // any, then of half that size, down to single bytes.
        for (std::size_t size = heap::record().usable; size != 0; size /= 2) {
            while (void* block = heap::malloc(size)) blocks.push_back(block);
        }
        // The time of the start runs out in this wait, while the manager cannot get any memory.
        // The end must not be forgotten, and follows soon after the blocks are freed.
        sleep_ms(15'000);
        for (void* block : blocks) heap::free(block);
        sleep_ms(5000);
        EXPECT_EQ(call.events(), Events{2});
    });
}

TEST(DataCall, WaitsForADataPortThatIsOpenedLate) {
    run([] {
        Call call("internet");
        // Two hindrances in a row: the service is not there, and once it is, it refuses the first
        // request.
        script("down dpm\nfail dpm 0x20 52");
        // The start waits for the service, so it gets a task of its own and the test can go on. It
        // has to answer 0 in the end and not fail.
        const testing_inet::Task waiting([&] { EXPECT_EQ(dxi_DSS_Start_Data_Call(call), 0); });
        EXPECT_EQ(call.events(), Events{});
        script("up dpm");
        EXPECT_EQ(call.events(), Events{}) << "the port was refused once";
        sleep_ms(2000);
        EXPECT_EQ(call.events(), Events{1});
    });
}

TEST(DataCall, HoldsNobodyUpWhileAServiceIsMissing) {
    run([] {
        Call call("internet"), plain("nidd", kDssNonIp);
        call.start();
        plain.start();
        // Without this service a non-IP call cannot go on, so `plain` ends; the IP call stays up.
        script("down nipd");
        EXPECT_EQ(plain.events(), Events{2});
        // This start waits until the service is back. The short sleep after it gives the task time
        // to get there.
        const testing_inet::Task waiting([&] { dxi_DSS_Start_Data_Call(plain); });
        sleep_ms(100);
        const kernel::Ticks begin = kernel::tick_get();
        std::uint32_t mtu = 0;
        EXPECT_EQ(dxi_DSS_Get_Link_Mtu(call, &mtu), 0);
        // Fewer than ten ticks mean that the question was answered at once. A lock held over the
        // waiting start would keep this client waiting too.
        EXPECT_LT(kernel::tick_get() - begin, 10u);
        script("up nipd");
        // The start that waited goes through without being repeated.
        EXPECT_EQ(plain.events(), Events{1});
    });
}

// A template, because the table below takes plain functions with a handle as their only parameter.
template <dss_ip_version Version>
int start_another(dss_handle) {
    Call other("ims", Version);
    EXPECT_EQ(dxi_DSS_Start_Data_Call(other), 0);
    // Keeps the call alive well past the measurement, which the test makes after one second.
    sleep_ms(11'000);
    // The start itself succeeds. The -1 is there only because the test expects it of each question
    // in the table.
    return -1;
}

int start_again(dss_handle call) {
    // `nipd` is asked when a call is set up, so a call that is already up has to be ended and
    // started again.
    EXPECT_EQ(dxi_DSS_Stop_Data_Call(call), 0);
    settle();
    EXPECT_EQ(dxi_DSS_Start_Data_Call(call), 0);
    sleep_ms(11'000);
    return -1;
}

TEST(DataCall, ALostAnswerHoldsUpOnlyWhoAsked) {
    struct Question {
        const char* lost;
        int (*ask)(dss_handle call);
    };
    // Each entry names the message whose answer the modem will lose, and a function that makes the
    // manager send it.
    constexpr Question kQuestions[] = {
        {"wds 0x24",
         [](dss_handle call) {
             dss_statistics counts;
             return dxi_DSS_Get_Pkt_Stats(call, &counts);
         }},
        {"wds 0x24", dxi_DSS_Reset_Pkt_Stats},
        {"wds 0xD5", [](dss_handle call) { return dxi_DSS_Set_Data_Transfer_Status(call, 2); }},
        {"nipd 0x24", [](dss_handle call) { return dxi_DSS_Nipd_Send(call, "data", 4, 0); }},
        {"dfs 0x37",
         [](dss_handle call) {
             const dss_remove_filters remove{.length = 4, .filters = {}};
             return dxi_DSS_Remove_MO_Exception_IPdata_Filters(call, &remove);
         }},
        // These are asked for a start, whose outcome is an event.
        {"dfs 0x21", start_another<kDssIpv4>},
        {"wds 0xE3", start_another<kDssIpv6>},
        {"nipd 0x22", start_again},
        {"nipd 0x20", start_again},
    };
    run([&] {
        Call call("internet"), plain("nidd", kDssNonIp);
        call.start();
        plain.start();
        for (const Question& question : kQuestions) {
            script(std::string("lose ") + question.lost);
            // The entries for `nipd` begin with an n and need the non-IP call; the others are
            // asked about the IP call.
            const dss_handle asked = question.lost[0] == 'n' ? plain : call;
            const testing_inet::Task asking([&] { EXPECT_EQ(question.ask(asked), -1); });
            // After a second the question is out and waits for the answer that will not come. Only
            // then is the other client's question measured.
            sleep_ms(1000);
            const kernel::Ticks begin = kernel::tick_get();
            std::uint32_t mtu = 0;
            EXPECT_EQ(dxi_DSS_Get_Link_Mtu(call, &mtu), 0);
            EXPECT_LT(kernel::tick_get() - begin, 10u) << question.lost;
        }
    });
}

using Steps = std::pair<std::string, std::string>;  // before the start, and before the release
class Release : public testing::TestWithParam<Steps> {};

TEST_P(Release, EndsTheCallWhateverTheModemDoes) {
    run([] {
        const std::uint32_t before = heap_at_rest();
        Call call("internet", kDssDualStack);
        script(GetParam().first);
        // The events are not checked, because they differ with the steps.
        call.start();
        script(GetParam().second);
        // Takes what has been heard so far, so that the check behind the release sees only what
        // the release itself has caused.
        call.events();
        EXPECT_EQ(call.release(), 0);
        // The first release has made the handle unknown, even if the modem did not play along.
        EXPECT_EQ(call.release(), -1);
        EXPECT_EQ(call.events(), Events{});
        expect_nothing_left(before);
    });
}
// In turn: nothing special, a refused stop, a start without an answer, a refused filter request,
// and a service that has restarted.
INSTANTIATE_TEST_SUITE_P(DataCall, Release,
                         testing::Values(Steps("", ""), Steps("", "fail wds 0x21 48"),
                                         Steps("lose wds 0x20", ""), Steps("fail dfs 0x21 48", ""),
                                         Steps("", "down wds\nup wds")));

TEST(DataCall, EndsWhenItsStartWaitsForALostAnswer) {
    run([] {
        const std::uint32_t before = heap_at_rest();
        for (const char* lost : {"dfs 0x21", "wds 0xE3"}) {
            // Each lost answer is tried with both ways to leave: a release, which must stay
            // silent, and a stop, which must end in event 2.
            for (const bool stops : {false, true}) {
                Call call("internet", kDssDualStack);
                script(std::string("lose ") + lost);
                call.start();
                EXPECT_EQ(stops ? dxi_DSS_Stop_Data_Call(call) : call.release(), 0);
                sleep_ms(21'000);
                const Events heard = call.events();
                // A vector without events has no last one, so it counts as 0. That is what a
                // release has to give.
                EXPECT_EQ(heard.empty() ? 0 : heard.back(), stops ? 2 : 0) << lost;
            }
        }
        expect_nothing_left(before);
    });
}

TEST(DataCall, ClientsMayStartStopAndReleaseInTheirCallback) {
    run([] {
        Call call("internet"), other("internet");
        int ups = 0;
        // The callback drives the call by itself: up, stop, down, start, up. It stops only the
        // first time, so `ups` ends at 2 and the call stays up for the next part.
        call.hears = [&](dss_event event) {
            if (event == DSS_EVT_NET_NO_NET) dxi_DSS_Start_Data_Call(call);
            if (event == DSS_EVT_NET_IS_CONN && ++ups == 1) dxi_DSS_Stop_Data_Call(call);
        };
        call.start();
        settle();
        EXPECT_EQ(ups, 2);

        other.start();
        // One event goes to both handles. The callback of the first releases the second, whose
        // copy is waiting at that moment and must not be delivered any more.
        call.hears = [&](dss_event) { other.release(); };
        script("send wds 0x22 010200020111010004");
        EXPECT_EQ(other.events(), Events{}) << "its event was waiting already";

        bool returned = false;
        // The callback writes to a local variable, as clients do with their user data. A release
        // that did not wait for it would let that memory go while it is in use.
        call.hears = [&](dss_event) {
            sleep_ms(1000);
            returned = true;
        };
        script("call drop 0 36");
        call.release();
        // Set only if the release came back behind the callback and not during its sleep.
        EXPECT_TRUE(returned);
    });
}

TEST(DataCall, FollowsAChangedAddress) {
    run([] {
        Call call("internet"), other("internet");
        call.start();
        other.start();
        script("send wds 0x22 010200020013040000010000140400C0000207");
        EXPECT_EQ(call.events(), Events{3});
        EXPECT_EQ(other.events(), Events{3});
        EXPECT_EQ(interface_address(), net::ipv4(192, 0, 2, 7));
        EXPECT_EQ(ipv4_of(call.addresses().primary_dns), address_on(0, 3));

        script("send wds 0x22 01020002001304000001000014040000000000");
        EXPECT_EQ(call.events(), Events{2}) << "no interface can have that address";
        // The end for a useless address is an ordinary one, after which the same handle can start
        // again.
        EXPECT_EQ(call.start(), Events{1});
    });
}

TEST(DataCall, IsUpWhenItsAddressIsKnown) {
    run([] {
        Call call("internet"), both("ims", kDssDualStack);
        script("call names");
        // Event 1 may come only when the address and the DNS server can be read, because clients
        // ask for them as soon as they hear it.
        EXPECT_EQ(call.start(), Events{1});
        EXPECT_EQ(ipv4_of(call.addresses().interface), address_on(0, 15));
        EXPECT_EQ(ipv4_of(call.addresses().primary_dns), address_on(0, 3));

        EXPECT_EQ(both.start(), (Events{1, 4}));
        script("send wds 0x22 0102000201110100041304000001000014040000000000");
        // Earlier tests lose IPv6 and hear 5; here IPv4 is lost with the same event. So 5 tells
        // that one of the two has gone, and not which.
        EXPECT_EQ(both.events(), Events{5}) << "IPv6 stays";
    });
}

TEST(DataCall, CountsPacketsOverTheCallsOfAnApn) {
    run([] {
        // `watcher` never starts a call, and still reads the counts of its APN.
        Call call("internet"), watcher("internet");
        // One ping is sent in each round, so the number of the round is also the total that is
        // expected.
        for (std::uint32_t round = 1; round <= 2; ++round) {
            call.start();
            dxi_Net_Ping(testing_net::kGateway, 8);
            EXPECT_EQ(packets_sent(call), round);
            EXPECT_EQ(packets_sent(watcher), round);
            call.stop();
            EXPECT_EQ(packets_sent(call), round);
            // The new call has no counts of its own yet. The old total must neither vanish in this
            // time nor be added twice.
            script("late wds 0x20 1000");
            call.start();
            EXPECT_EQ(packets_sent(call), round) << "while it comes up";
            call.stop();
        }
        call.start();
        EXPECT_EQ(dxi_DSS_Reset_Pkt_Stats(call), 0);
        EXPECT_EQ(packets_sent(call), 0u);
        // A reset sets a new beginning for one handle; the total of the APN, 2 after two rounds,
        // is not touched.
        EXPECT_EQ(packets_sent(watcher), 2u) << "for the others they go on";
    });
}

TEST(DataCall, CountsForEverybodyWhoUsesIt) {
    run([] {
        Call module("internet");
        const dss_handle host = dss_wrap_get_data_srvc_hndl(
            [](dss_handle, void*, dss_event, dss_payload*) {}, nullptr);  // names no APN
        module.start();
        dxi_Net_Ping(testing_net::kGateway, 8);
        // The host joins after the ping, and the module leaves before the host. The one packet
        // must be counted once for each of them, neither lost nor doubled when the users change.
        dxi_DSS_Start_Data_Call(host);
        settle();
        module.stop();
        EXPECT_EQ(packets_sent(module), 1u);
        dxi_DSS_Stop_Data_Call(host);
        settle();
        EXPECT_EQ(packets_sent(module), 1u);
        EXPECT_EQ(packets_sent(host), 1u);
    });
}

// The modem then reports no totals, and who adds up takes a lower count for a new beginning.
TEST(DataCall, KeepsItsCountsWhenTheModemsServiceRestarts) {
    run([] {
        Call call("internet"), second("internet");
        for (std::uint32_t round = 1; round <= 3; ++round) {
            call.start();
            second.start();
            dxi_Net_Ping(testing_net::kGateway, 8);
            EXPECT_EQ(packets_sent(call), round);
            // The last round ends with a stop, so that the counts are carried over both kinds of
            // end before the final check.
            if (round == 3) {
                call.stop();
                second.stop();
                continue;
            }
            script("down wds");
            // Asked while the service is down and again when it is back, since the total must come
            // from what the manager has remembered.
            EXPECT_EQ(packets_sent(call), round);
            script("up wds");
            EXPECT_EQ(packets_sent(call), round);
        }
        call.start();
        script("down wds");
        EXPECT_EQ(packets_sent(call), 3u) << "of this call nothing was told";
    });
}

// As a host's, beside a server that asks for what the APN has moved.
TEST(DataCall, CountsForTheApnOfTheProfileThatItNames) {
    run([] {
        Call host(""), watcher("internet");
        // The host gives no APN but the number of a profile. Its packets must still be counted for
        // "internet", which `watcher` names directly.
        host.set(kDssProfile, 1);
        for (std::uint32_t round = 1; round <= 2; ++round) {
            host.start();
            dxi_Net_Ping(testing_net::kGateway, 8);
            EXPECT_EQ(packets_sent(watcher), round);
            host.stop();
            EXPECT_EQ(packets_sent(watcher), round);
            EXPECT_EQ(packets_sent(host), round);
        }
    });
}

TEST(DataCall, CarriesNonIpDataBesideTheNextLinksCall) {
    run([] {
        Call call("nidd", kDssNonIp), second("nidd", kDssNonIp), ip("internet");
        ASSERT_EQ(call.start(), Events{1});
        EXPECT_EQ(ip.start(), Events{1});
        // Two handles may share an IP call, but the second one for the same non-IP call is refused
        // at the start, without an event.
        EXPECT_EQ(dxi_DSS_Start_Data_Call(second), -1);

        // One byte more than the link takes: 1359 is refused and 1358 passes, which pins down the
        // limit.
        const std::string data(1359, 'x');
        EXPECT_EQ(dxi_DSS_Nipd_Send(call, data.data(), 1359, 0), -1);
        // An IP call does not carry non-IP data, not even a single byte.
        EXPECT_EQ(dxi_DSS_Nipd_Send(ip, data.data(), 1, 0), -1);
        EXPECT_EQ(dxi_DSS_Nipd_Send(call, data.data(), 1358, kDssNonIpException), 0);
        // What was sent comes back from the other side, as event 6 with the same 1358 bytes.
        EXPECT_EQ(call.events(), Events{6});
        EXPECT_EQ(call.received, std::vector{data.substr(1)});
        script("fail nipd 0x24 44");
        // The one refusal with a number of its own; dss.cpp passes it on where other failures
        // become -1.
        EXPECT_EQ(dxi_DSS_Nipd_Send(call, data.data(), 1, 0), -20027);
        EXPECT_EQ(call.stop(), Events{2});
        EXPECT_EQ(interface_address(1), address_on(1, 15));
    });
}

TEST(DataCall, DropsNonIpDataThatASlowClientLetsPileUp) {
    run([] {
        Call call("nidd", kDssNonIp);
        call.start();
        // The client takes 1.5 seconds for each message, far longer than the loop below needs to
        // send one.
        call.hears = [](dss_event) { sleep_ms(1500); };
        const std::string data(1358, 'x');
        const std::uint32_t before = heap_used();
        // A hundred messages of 1358 bytes are 135,800 bytes. With less than 80,000 in use
        // afterwards, a part of them must have been dropped.
        for (int i = 0; i < 100; ++i) dxi_DSS_Nipd_Send(call, data.data(), data.size(), 0);
        settle();
        EXPECT_LT(heap_used() - before, 80'000u);

        // A hundred times 1.5 seconds, enough for the client to work off whatever was kept.
        sleep_ms(150'000);
        EXPECT_GT(call.events().size(), 20u);
        dxi_DSS_Nipd_Send(call, data.data(), data.size(), 0);
        sleep_ms(1500);
        EXPECT_EQ(call.events(), Events{6}) << "there is room again";
    });
}

TEST(DataCall, PassesFiltersToTheModem) {
    run([] {
        Call call("internet");
        call.start();
        // Made this way the records start out zeroed, so that only the length has to be set.
        const auto add = std::make_unique<dss_add_filters>();
        const auto added = std::make_unique<dss_added_filters>();
        add->length = sizeof add->filters;
        EXPECT_EQ(dxi_DSS_Add_MO_Exception_IPdata_Filters(call, add.get(), added.get()), 0);
        EXPECT_EQ(added->accepted, 1u);
        // The service restarts under a call that is up. Filters must be accepted again without a
        // new start of the call.
        script("down dfs\nup dfs");
        EXPECT_EQ(dxi_DSS_Add_MO_Exception_IPdata_Filters(call, add.get(), added.get()), 0);
        dss_remove_filters remove{.length = 4, .filters = {}};
        EXPECT_EQ(dxi_DSS_Remove_MO_Exception_IPdata_Filters(call, &remove), 0);
        remove.length = 1021;
        // The length is refused behind dss.cpp, which looks only for null pointers here, hence -1
        // and not -2.
        EXPECT_EQ(dxi_DSS_Remove_MO_Exception_IPdata_Filters(call, &remove), -1);
    });
}

TEST(DataCall, ChecksItsParametersAndNeverLogsThePassword) {
    run([] {
        // One string is longer than any text that is accepted, the other has just the 150
        // characters that an APN may have.
        const std::string longer(200, 'p'), longest_apn(150, 'a');
        const struct {
            int parameter, number;
            const char* text;
            int result;
        } kCases[] = {
            {0, 1, nullptr, -1},
            {11, 1, nullptr, -1},
            {2, 150, longer.data(), 0},
            {2, 151, longer.data(), -1},
            {2, 0, "", -1},
            {2, 151, longest_apn.data(), 0},
            {3, 128, longer.data(), -1},
            {4, 127, longer.data(), 0},
            {5, 4, nullptr, -1},
            {7, 16, nullptr, 0},
            {8, 2, nullptr, -1},
            {9, 2, nullptr, -1},
            {10, 3, nullptr, -1},
            {2, 3, "application", 0},
        };
        std::string log;
        // Begins before the handle is made and ends before `log` goes away, so the log of the
        // whole setup and start is searched.
        testing_msg::capture(&log);
        Call call("internet");
        for (const auto& each : kCases) {
            EXPECT_EQ(call.set(each.parameter, each.number, each.text), each.result)
                << each.parameter << ", " << each.number;
        }
        EXPECT_EQ(call.start(), Events{1});
        testing_msg::capture(nullptr);
        EXPECT_NE(log.find("Add entry for APN name [app]"), std::string::npos);
        // The long texts are runs of this letter, so a password in the log would be found by four
        // of them.
        EXPECT_EQ(log.find("pppp"), std::string::npos);
    });
}

TEST(DataCall, HasTwentyHandlesAndNoneWithoutRandomNumbers) {
    run([] {
        const auto another = [] {
            return dss_wrap_get_data_srvc_hndl([](dss_handle, void*, dss_event, dss_payload*) {},
                                               nullptr);
        };
        dss_handle last = 0;
        for (int i = 0; i < 20; ++i) ASSERT_NE(last = another(), 0u);
        // All twenty are taken, and the next request answers 0. One release is then needed before
        // the last part can tell the lack of random numbers from the lack of room.
        EXPECT_EQ(another(), 0u);
        dxi_DSS_Rel_Data_Srvc_Hndl(last);
        const auto random = std::exchange(net::hooks.random, nullptr);
        // The request fails without the source of random numbers. It must not use up the free
        // place, or the last request would fail as well.
        EXPECT_EQ(another(), 0u);
        net::hooks.random = random;
        EXPECT_NE(another(), 0u);
    });
}

TEST(DataCallOfModule, IsHeardOfNoMoreWhenItsHandleHasGone) {
    run([] {
        testing_module::admit();
        testing_module::Guest guest;
        const guest::Memory& memory = *guest.memory;
        const auto call = [&](std::uint32_t function, std::uint32_t a = 0, std::uint32_t b = 0) {
            std::uint32_t result = 0;
            modules::call(guest.id(), function, {a, b}, &result);
            return result;
        };
        auto* handle = guest.put<dss_handle>(0);
        ASSERT_EQ(guest.ask(kDxiDssGetHandle, memory.routine, 7, handle, memory.other_routine), 0);
        // The module lends memory of its own for the events of this handle, and it has to give
        // back each block that it is handed.
        call(memory.offer_region, *handle, net::kRegionDataCall);
        const auto* apn = guest.put(std::to_array("internet"));
        guest.ask(kDxiDssSetParameter, *handle, kDssApn, guest.put(dss_value{apn->data(), 8}));

        // Measured after the setup and before the first event, so what is missing at the end would
        // be a block of an event.
        const std::uint32_t free = call(memory.free_in_region);
        guest.on_call = [&] {
            // The first callback is still running when the call is dropped and the handle
            // released, so the second event is held up behind it.
            sleep_ms(2000);
            kron_module_release(guest.id(), reinterpret_cast<void*>(guest.calls.back()[4]));
        };
        EXPECT_EQ(guest.ask(kDxiDssStart, *handle), 0);
        settle();
        ASSERT_EQ(guest.calls.size(), 1u);
        EXPECT_EQ(guest.calls[0][1], *handle);
        script("call drop 0 36");  // its event waits behind the first one
        EXPECT_EQ(guest.ask(kDxiDssReleaseHandle, *handle), 0);
        sleep_ms(3000);
        // The waiting event was not delivered. Its block must have been returned without the
        // module's help, which the next line checks.
        EXPECT_EQ(guest.calls.size(), 1u);
        EXPECT_EQ(call(memory.free_in_region), free);
    });
}

TEST(DataCallOfModule, LeavesHandlesToTheOthersWhenItReleasesNone) {
    run([] {
        testing_module::admit();
        const auto take_all = [](testing_module::Guest& guest) {
            const guest::Memory& memory = *guest.memory;
            auto* handle = guest.put<dss_handle>(0);
            int taken = 0;
            // Takes handles until the first refusal and releases none, as a careless module would.
            while (guest.ask(kDxiDssGetHandle, memory.routine, 7, handle, memory.other_routine) ==
                   0) {
                ++taken;
            }
            return taken;
        };
        testing_module::Guest first, second, third;
        // The first module is stopped at 12 though 20 exist, and those that come later still get
        // some: 12, 3 and 1 make 16, which leaves 4 over.
        EXPECT_EQ(take_all(first), 12);
        EXPECT_EQ(take_all(second), 3);
        EXPECT_EQ(take_all(third), 1);
    });
}

TEST(DataCall, AHundredCallsLeaveNothingBehind) {
    run([] {
        const std::uint32_t before = heap_at_rest();
        for (int i = 0; i < 100; ++i) {
            // Every fourth call has both families and every second one is stopped. So number 0 is
            // dual and stopped, while 1 is released as it is, still up.
            Call call("internet", i % 4 == 0 ? kDssDualStack : kDssIpv4);
            ASSERT_EQ(call.start().front(), 1) << i;
            if (i % 2 == 0) call.stop();
        }
        // A leak of a few bytes for each call would have grown a hundredfold by now.
        expect_nothing_left(before);
    });
}

}  // namespace
