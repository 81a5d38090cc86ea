// The services of the data links byte by byte, and calls from their start to their end.
#include <gtest/gtest.h>

#include <algorithm>

#include "platform/flash/testing.h"
#include "platform/modem/channels/channels.h"
#include "platform/modem/data/testing.h"
#include "platform/modem/idl/dfs.h"
#include "platform/modem/idl/dpm.h"
#include "platform/modem/idl/dsd.h"
#include "platform/modem/idl/nas.h"
#include "platform/modem/idl/nipd.h"
#include "platform/modem/idl/wda.h"
#include "platform/modem/idl/wds.h"
#include "platform/modem/services/calls.h"
#include "platform/modem/services/testing.h"
#include "platform/modem/services/testing_bytes.h"

namespace {

using testing_modem::Bytes;
using testing_modem::Client;
using testing_modem::join;
using testing_modem::kDone;
using testing_modem::refused;
using testing_modem::run;
using testing_modem::text;

const pcx_service_object kWds = kWdsService;
const pcx_service_object kNipd = kNipdService;

// Everything else is zero, so the other optional fields count as absent.
wds_start_req call_to(std::string_view apn, std::uint8_t family) {
    wds_start_req request{};
    request.apn_present = request.family_present = 1;
    modem::put_text(request.apn, apn);
    request.family = family;
    return request;
}
wds_start_resp start(Client& wds, std::string_view apn, std::uint8_t family = kWdsIpv4) {
    return wds.ask<wds_start_resp>(0x20, call_to(apn, family));
}
// 0 means that the call was given back without an error.
std::uint32_t stop(Client& wds, std::uint32_t handle) {
    return wds.ask<pcx_result_resp>(0x21, wds_stop_req{handle}).error;
}

struct DataServices : testing::Test {
    DataServices() { modem::services_start(); }
};

// Compares whole messages, which fixes their layout: each field is a type byte, a length of two
// bytes with the low one first, and the value. The later tests mostly use the structures instead.
TEST_F(DataServices, CallOnTheWire) {
    Client wds(kWds);
    const Bytes answer = wds.ask(0x20, join({text(0x10, "internet"), {0x14, 1, 0, 4}}));
    // 11 bytes of kDone, then fields of 3 + 4, 3 + 1 and 3 + 8 bytes.
    ASSERT_EQ(33u, answer.size());
    // The handle differs from run to run of start_call, so it is taken from the answer: behind the
    // 11 bytes of kDone and the 3 that head its field.
    const Bytes handle(answer.begin() + 14, answer.begin() + 18);
    EXPECT_EQ(
        join({kDone, {0x01, 4, 0}, handle, {0x11, 1, 0, 1}, {0x12, 8, 0, 5, 0, 0, 0, 0, 0, 0, 0}}),
        answer);
    // Numbers have their low byte first, so 0xDC, 5 is 0x05DC, which is 1500. The addresses keep
    // the order in which they are written.
    EXPECT_EQ((Bytes{0x01, 2, 0, 2,    0,               // connected
                     0x11, 1, 0, 4,                     // IPv4
                     0x12, 4, 0, 3,    0,    0,   0,    // LTE
                     0x13, 4, 0, 0x10, 0xA3, 0,   0,    // all of these are new:
                     0x14, 4, 0, 10,   0,    2,   15,   // address
                     0x15, 4, 0, 255,  255,  255, 0,    // mask
                     0x16, 4, 0, 10,   0,    2,   2,    // gateway
                     0x17, 4, 0, 10,   0,    2,   3,    // name server
                     0x1D, 4, 0, 0xDC, 5,    0,   0}),  // 1500 bytes
              wds.indication(0x22));

    EXPECT_EQ(kDone, wds.ask(0x21, join({{0x01, 4, 0}, handle})));
    // Only the first two fields, of 7 bytes each, are compared. Both totals are zero because no
    // datagram was sent.
    EXPECT_EQ((Bytes{0x10, 4, 0, 0, 0, 0, 0, 0x11, 4, 0, 0, 0, 0, 0}), [&] {
        Bytes totals = wds.indication(0x01);
        totals.resize(14);
        return totals;
    }());
    // The reason is type 6, kNetworkReason, with code 36, kRegularEnd.
    EXPECT_EQ((Bytes{0x01, 2, 0, 1, 0, 0x10, 4, 0, 6, 0, 36, 0, 0x11, 1, 0, 4}),
              wds.indication(0x22));
    // The handle ended with its call, so a second stop is refused. Likewise there is no request
    // under way that could be aborted.
    EXPECT_EQ(refused(kPcxErrorBadArgument), wds.ask(0x21, join({{0x01, 4, 0}, handle})));
    EXPECT_EQ(refused(kPcxErrorNothingToAbort), wds.ask(0x02, {0x01, 2, 0, 1, 0}));
}

TEST_F(DataServices, DatagramsOfTwoCalls) {
    hw::clock_mode(hw::ClockMode::kHost);
    testing_data::Module module;
    testing_data::Program program;
    Client first(kWds), second(kWds);
    const struct {
        Client& wds;
        const char* apn;
        std::uint8_t network;
    } calls[] = {{first, "Internet", 2}, {second, "ims", 3}};
    // The first call gets link 0 and the second link 1. Each has its own network, so a datagram
    // that took the wrong link would show in the address or the mux number.
    for (unsigned link = 0; link < 2; ++link) {
        const auto& call = calls[link];
        EXPECT_EQ(link + 1, start(call.wds, call.apn).mux_id);
        const auto status = call.wds.indication<wds_packet_service_ind>(0x22);
        EXPECT_EQ((Bytes{10, 0, call.network, 15}), Bytes(status.address, status.address + 4));

        const testing_data::Datagram ping{modem::kGatewayHost, program.port(), 5000, "ping"};
        module.send(testing_data::on_link(link, testing_data::udp_packet({call.network}, ping)));
        EXPECT_EQ("ping", program.receive());
        program.answer("pong");
        const Bytes frame = module.next();
        ASSERT_LT(4u, frame.size());
        // The second byte of the frame's header is the mux number, one more than the link. The IP
        // packet starts behind four bytes of header.
        EXPECT_EQ(link + 1, frame[1]);
        EXPECT_EQ("pong", testing_data::read_udp({frame.begin() + 4, frame.end()}).text);

        const auto moved =
            call.wds.ask<wds_get_statistics_resp>(0x24, wds_get_statistics_req{0x41});
        // The mask selects which totals are given: those that were not asked for are absent, not
        // zero.
        EXPECT_TRUE(moved.packets_sent_present && !moved.packets_received_present);
        // 20 bytes of IPv4 header, 8 of UDP header and 4 of "ping".
        EXPECT_EQ(32u, moved.bytes_sent);
    }
}

TEST_F(DataServices, SecondHolderKeepsTheCall) {
    Client first(kWds), second(kWds);
    const auto own = start(first, "internet");
    first.indication(0x22);
    // The capitals show that an APN is compared without regard to case; otherwise this would be an
    // unknown APN.
    const auto joined = start(second, "INTERNET");
    // The answer looks like a refusal, but code 236, kAlreadyUp, says that the client now holds
    // the call as well. So it still carries a handle of its own and the mux number of the shared
    // link.
    EXPECT_EQ(kPcxErrorCallRefused, joined.error);
    EXPECT_EQ(236, joined.reason.code);
    EXPECT_EQ(1, joined.mux_id);
    EXPECT_NE(own.handle, joined.handle);
    EXPECT_EQ(kWdsConnected, second.indication<wds_packet_service_ind>(0x22).connection.status);

    // The first client gives back its handle, yet the second one's keeps the call up. The call
    // ends only with the next stop.
    EXPECT_EQ(0u, stop(first, own.handle));
    EXPECT_EQ(Bytes{}, first.indication(0x22, 100)) << "still up";
    EXPECT_EQ(0u, stop(second, joined.handle));
    EXPECT_EQ(kWdsDisconnected, second.indication<wds_packet_service_ind>(0x22).connection.status);
}

TEST_F(DataServices, CallOfTheAtParserIsTakenOver) {
    // Started directly, with kAtParser as its client, as the parser's holding a call must not
    // count as another data client.
    modem::start_call(modem::new_call_handle(), modem::kAtParser, "internet", kWdsIpv4);
    Client wds(kWds);
    const auto taken = start(wds, "internet");
    EXPECT_EQ(0u, taken.error);
    EXPECT_EQ(kWdsConnected, wds.indication<wds_packet_service_ind>(0x22).connection.status);
    // The parser's handle is still among the holders, but it does not keep a call up once the last
    // data client has gone.
    EXPECT_EQ(0u, stop(wds, taken.handle));
    EXPECT_EQ(kWdsDisconnected, wds.indication<wds_packet_service_ind>(0x22).connection.status);
}

TEST_F(DataServices, BothFamiliesShareALink) {
    Client ipv4(kWds), ipv6(kWds);
    // The APN is the same, so the second call takes the link of the first and both answers name
    // mux number 1.
    EXPECT_EQ(1, start(ipv4, "internet", kWdsIpv4).mux_id);
    EXPECT_EQ(1, start(ipv6, "internet", kWdsIpv6).mux_id);
    const auto status = ipv6.indication<wds_packet_service_ind>(0x22);
    EXPECT_EQ((Bytes{0x20, 1, 0xD, 0xB8, 0, 0, 0, 2, 0, 0, 0, 0, 0, 0, 0, 0x15}),
              Bytes(status.address6.address, status.address6.address + 16));
    const auto addresses = ipv6.ask<wds_ipv6_addresses_resp>(0xE3);
    ASSERT_EQ(1u, addresses.addresses_count);
    EXPECT_EQ(64, addresses.addresses[0].prefix);
    // The IPv4 client gets an empty list, though an IPv6 call is up on the same link.
    EXPECT_EQ(0u, ipv4.ask<wds_ipv6_addresses_resp>(0xE3).addresses_count);

    Client both(kWds);
    // One request starts two calls, and each is reported on its own, IPv4 first.
    start(both, "app", kWdsBothFamilies);
    EXPECT_EQ(kWdsIpv4, both.indication<wds_packet_service_ind>(0x22).family);
    EXPECT_EQ(kWdsIpv6, both.indication<wds_packet_service_ind>(0x22).family);
}

TEST_F(DataServices, CallsThatAreRefused) {
    Client wds(kWds);
    // The cases run in this order and build on each other. The refusal with 27 holds for one
    // start, as the next case gets 51. "call only" stays until "call any" lifts it, and "net none"
    // stays until "net home" below. The APN "nidd" exists, but only for calls without IP, so an
    // IPv4 call to it gets the same code as an unknown APN.
    const struct {
        const char* script;
        const char* apn;
        std::uint8_t family;
        std::uint16_t code;
    } cases[] = {
        {"", "nowhere", kWdsIpv4, 33},
        {"", "nidd", kWdsIpv4, 33},
        {"", "internet", kWdsNonIp, 33},
        {"call refuse 27", "internet", kWdsIpv4, 27},
        {"call only ipv6", "internet", kWdsIpv4, 51},
        {"call only ipv4", "internet", kWdsIpv6, 50},
        {"call any\nnet none", "internet", kWdsIpv4, 34},
    };
    for (const auto& refusal : cases) {
        run(refusal.script);
        const auto answer = start(wds, refusal.apn, refusal.family);
        EXPECT_EQ(kPcxErrorCallRefused, answer.error) << refusal.apn;
        EXPECT_EQ(6, answer.reason.type);
        EXPECT_EQ(refusal.code, answer.reason.code) << refusal.apn;
        // A refused call has no link and so no mux number.
        EXPECT_FALSE(answer.mux_id_present);
    }
    run("net home");
    // Four different APNs take four links. The call to "nidd" would be allowed by its profile, so
    // the code 33 comes from the missing link alone.
    for (const char* apn : {"internet", "ims", "admin", "app"})
        EXPECT_EQ(0u, start(wds, apn).error);
    EXPECT_EQ(33, start(wds, "nidd", kWdsNonIp).reason.code) << "no link is left";
}

TEST_F(DataServices, NetworkEndsCalls) {
    Client one(kWds), other(kWds);
    start(one, "internet");
    start(other, "ims");
    one.indication(0x22);
    other.indication(0x22);
    // Link 0 belongs to "internet", which was started first; 39 is the code that its client must
    // be told. The call on link 1 goes on.
    run("call drop 0 39");
    EXPECT_NE(Bytes{}, one.indication(0x01)) << "its totals come first";
    EXPECT_EQ(39, one.indication<wds_packet_service_ind>(0x22).reason.code);
    EXPECT_EQ(Bytes{}, other.indication(0x22, 100));

    Client nas(kNasService);
    // Without packet service the other call cannot stay up either.
    nas.ask(51, {0x15, 1, 0, 1});  // detach
    EXPECT_EQ(kWdsDisconnected, other.indication<wds_packet_service_ind>(0x22).connection.status);
}

TEST_F(DataServices, LateStartIsAborted) {
    Client wds(kWds);
    // 32 is 0x20, the message that starts a call, so its answer is held back.
    run("late wds 32 3000");
    EXPECT_EQ(Bytes{}, wds.ask(0x20, text(0x10, "internet"), 10));
    // Names the transaction of the start that is still waiting. Without such a request the same
    // bytes are refused, as CallOnTheWire shows.
    EXPECT_EQ(kDone, wds.ask(0x02, {0x01, 2, 0, 1, 0}));
    // Waits well past the delay, to be sure that the aborted start does not come up after all.
    EXPECT_EQ(Bytes{}, wds.indication(0x22, 5000));
    // Had the aborted start left a call behind, this one would be refused with kAlreadyUp.
    EXPECT_EQ(0u, start(wds, "internet").error) << "not up already";
}

TEST_F(DataServices, ClientThatLeavesEndsItsCalls) {
    {
        // The client leaves at the end of this block, without having stopped its call.
        Client gone(kWds);
        start(gone, "internet");
    }
    Client wds(kWds);
    // A call that was still held by the first client would make this an error with kAlreadyUp.
    EXPECT_EQ(0u, start(wds, "internet").error) << "not up already";
}

TEST_F(DataServices, ProfilesAreNamedByTypeAndApn) {
    Client wds(kWds);
    EXPECT_EQ(join({kDone, text(0x10, "internet")}), wds.ask(133));
    const auto list = [&] { return wds.ask<wds_list_contexts_resp>(241, wds_list_contexts_req{}); };
    EXPECT_EQ(5u, list().contexts_count);
    EXPECT_STREQ("nidd", list().contexts[4].apn);
    EXPECT_EQ(kWdsPdpNonIp, list().contexts[4].pdp_type);

    // IPv4v6 "ims" becomes IPv4 "private"; then no other profile may do the same.
    const auto modify = [&](std::string_view from) {
        // Fields 0x01 and 0x10 name the profile by its present type and APN, 0x11 and 0x12 give
        // the new ones, and 0x15 is the user.
        return wds.ask(238, join({{0x01, 4, 0, 3, 0, 0, 0},
                                  text(0x10, from),
                                  {0x11, 4, 0, 0, 0, 0, 0},
                                  text(0x12, "private"),
                                  text(0x15, "me")}));
    };
    // The first change makes the pair of IPv4 and "private" taken, so "app" may not have it. The
    // third call fails for another reason: nothing is named "ims" any more.
    EXPECT_EQ(kDone, modify("ims"));
    EXPECT_EQ(refused(kPcxErrorBadArgument), modify("app"));
    EXPECT_EQ(join({refused(kPcxErrorNoSuchProfile), {0x10, 2, 0, 5, 0}}), modify("ims"));
    // Found although the profile is written "private", so this lookup ignores case too.
    wds_profile_by_apn_req name{.pdp_type = 0, .apn_present = 1, .apn = "Private"};
    EXPECT_STREQ("me", wds.ask<wds_read_by_apn_resp>(240, name).user);

    EXPECT_EQ(join({kDone, {0x01, 2, 0, 0, 7}}),
              wds.ask(39, {0x01, 1, 0, 0, 0x10, 1, 0, 7, 0x11, 1, 0, 7}));
    EXPECT_EQ(kDone, wds.ask(40, join({{0x01, 2, 0, 0, 7}, text(0x10, "seven")})));
    // Five profiles and the new number 7 make seven entries: the list also shows the gap at 6,
    // with an empty APN. Reading number 6 directly is refused all the same.
    EXPECT_EQ(7u, list().contexts_count);
    EXPECT_STREQ("", list().contexts[5].apn);
    const Bytes seventh = wds.ask(43, {0x01, 2, 0, 0, 7});
    // 11 bytes of kDone and the 4 of the first field; the rest is not compared.
    EXPECT_EQ(join({kDone, {0x11, 1, 0, 7}}), Bytes(seventh.begin(), seventh.begin() + 15));
    EXPECT_EQ(join({refused(kPcxErrorNoSuchProfile), {0x10, 2, 0, 5, 0}}),
              wds.ask(43, {0x01, 2, 0, 0, 6}));
    // Removing "admin" frees a number below the gap at 6, and the new profile takes that one: it
    // is the third entry, not the sixth.
    EXPECT_EQ(kDone, wds.ask(239, join({{0x01, 4, 0, 3, 0, 0, 0}, text(0x10, "admin")})));
    EXPECT_EQ(kDone, wds.ask(237, join({{0x01, 4, 0, 0, 0, 0, 0}, text(0x10, "third")})));
    EXPECT_STREQ("third", list().contexts[2].apn);
}

TEST(Profiles, OutliveARestart) {
    testing_flash::Folder folder;
    // Both starts use the same folder, so the second can know of the change only from what the
    // first has stored. This test has no fixture, so each start brings up the services itself.
    EXPECT_EQ(0, folder.start([] {
        modem::services_start();
        EXPECT_EQ(kDone, Client(kWds).ask(40, join({{0x01, 2, 0, 0, 2}, text(0x10, "changed")})));
    }));
    EXPECT_EQ(0, folder.start([] {
        modem::services_start();
        const auto list = Client(kWds).ask<wds_list_contexts_resp>(241, wds_list_contexts_req{});
        // Still five: the changed profile replaced its start value and was not added to it.
        EXPECT_EQ(5u, list.contexts_count);
        EXPECT_STREQ("changed", list.contexts[1].apn);
    }));
}

TEST_F(DataServices, DataWithoutIp) {
    Client wds(kWds), nipd(kNipd);
    EXPECT_EQ(kDone, nipd.ask(0x03, {0x10, 1, 0, 1}));
    // 0x4E, 5 is 0x054E, or 1358: the most bytes that one message may carry.
    EXPECT_EQ(join({kDone, {0x10, 4, 0, 0x4E, 5, 0, 0}}), nipd.ask(0x22));
    // There is no call without IP yet, so the data has nowhere to go.
    EXPECT_EQ(refused(kPcxErrorCallRefused), nipd.ask(0x24, {0x01, 1, 0, 'a'}));
    const std::uint8_t mux = start(wds, "nidd", kWdsNonIp).mux_id;
    // 1358 bytes of data and 142 more make up the usual 1500.
    EXPECT_EQ(1358u + 142, wds.indication<wds_packet_service_ind>(0x22).mtu);
    // Names the call by its mux number, which is why the call has to be started first. The next
    // request reads the same setting back.
    EXPECT_EQ(kDone, nipd.ask(0x20, {0x10, 8, 0, 5, 0, 0, 0, 0, 0, 0, 0, 0x11, 1, 0, mux}));
    EXPECT_EQ(join({kDone, {0x10, 8, 0, 5, 0, 0, 0, 0, 0, 0, 0, 0x11, 1, 0, mux}}), nipd.ask(0x21));
    EXPECT_EQ(kDone, nipd.ask(0x24, {0x01, 3, 0, 'a', 'b', 'c', 0x10, 1, 0, 0}));
    EXPECT_EQ((Bytes{0x01, 3, 0, 'a', 'b', 'c'}), nipd.indication(0x23)) << "nobody else is there";
    // 0x4F, 5 is 0x054F, or 1359: one byte more than is allowed. The 3 bytes in front are the
    // field's type and length.
    Bytes long_data{0x01, 0x4F, 5};
    long_data.resize(3 + 1359);
    EXPECT_EQ(refused(kPcxErrorBadArgument), nipd.ask(0x24, long_data));
}

TEST_F(DataServices, FormatsAreRepeated) {
    Client wda(kWdaService);
    const Bytes format{0x10, 1, 0, 0,    0x12, 4, 0, 5, 0, 0, 0, 0x13, 4, 0, 5,
                       0,    0, 0, 0x14, 8,    0, 5, 0, 0, 0, 0, 0,    0, 0};
    // The answer repeats the format that was asked for, and 0x21 gives the same one afterwards.
    EXPECT_EQ(join({kDone, format}), wda.ask(0x20, format));
    EXPECT_EQ(join({kDone, format}), wda.ask(0x21, {0x14, 8, 0, 5, 0, 0, 0, 0, 0, 0, 0}));
    EXPECT_EQ(join({kDone, {0x10, 1, 0, 1}}),
              wda.ask(0x2B, {0x10, 1, 0, 1, 0x11, 8, 0, 5, 0, 0, 0, 0, 0, 0, 0}));
}

TEST_F(DataServices, Filters) {
    Client dfs(kDfsService);
    EXPECT_EQ(kDone, dfs.ask(0x21, {0x10, 4, 0, 4, 0, 0, 0, 0x12, 1, 0, 1}));
    EXPECT_EQ(refused(kPcxErrorBadArgument), dfs.ask(0x21, {0x10, 4, 0, 5, 0, 0, 0}));
    // The same request is accepted at the end of the test, after 0x38 has been asked with 9.
    EXPECT_EQ(refused(kPcxErrorBadArgument), dfs.ask(0x37, {0x01, 1, 0, 9})) << "there is none";
    EXPECT_EQ(join({kDone, {0x01, 4, 0, 1, 0, 0, 0}}), dfs.ask(0x38, {0x01, 2, 0, 9, 9}));
    EXPECT_EQ(kDone, dfs.ask(0x37, {0x01, 1, 0, 9}));
}

TEST_F(DataServices, PreferredSystem) {
    Client dsd(kDsdService);
    // 17 bytes: one for the count of systems, then two numbers of 4 bytes and a mask of 8. The 3
    // is LTE.
    const Bytes lte{0x10, 17, 0, 1, 0, 0, 0, 0, 3, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0};
    EXPECT_EQ(join({kDone, lte}), dsd.ask(36));
    EXPECT_EQ(kDone, dsd.ask(37, {0x10, 1, 0, 1}));
    run("net none");
    // Without a network the list has no systems, so just its count of 0 is left.
    EXPECT_EQ((Bytes{0x10, 1, 0, 0}), dsd.indication(38));
    // Each of the two steps is reported by itself: coming home still shows LTE, and only the
    // second indication shows 2, GSM.
    run("net home\nrat gsm");
    EXPECT_EQ(lte, dsd.indication(38));
    EXPECT_EQ(2u, dsd.indication<dsd_system_status_ind>(38).systems[0].rat);
}

// A host's program talks to the services as the firmware does.
TEST_F(DataServices, UsbHostOnTheControlChannel) {
    Client dpm(kDpmService);
    modem::ChannelEnd& host = modem::channel(1074).firmware;
    host.attach();
    const Bytes get_profile{1, 14, 0, 0, 1, 7, 0, 3, 0, 133, 0, 0, 0};
    // Writes the request, gives the modem a tenth of a second and reads once. Nothing to read
    // gives an empty packet.
    const auto answer = [&] {
        host.write(get_profile);
        hw::busy_wait(hw::kCountsPerSecond / 10);
        Bytes packet(1000);
        packet.resize(host.read(packet));
        return packet;
    };
    EXPECT_EQ(Bytes{}, answer()) << "the port is not open yet";

    // The field's 21 bytes are a count, the name's length of 11, the name and 8 more. The same
    // bytes open the port with 0x20 and close it with 0x21.
    const Bytes port = join({{0x10, 21, 0, 1, 11},
                             Bytes{'D', 'A', 'T', 'A', '4', '0', '_', 'C', 'N', 'T', 'L'},
                             {2, 0, 0, 0, 4, 0, 0, 0}});
    EXPECT_EQ(kDone, dpm.ask(0x20, port));
    hw::busy_wait(hw::kCountsPerSecond / 10);
    // Reads the channel empty, so that answer() sees only the reply to its own request.
    for (Bytes left(1000); host.read(left) != 0;) {
    }
    // 22 is the length of what follows: 11 bytes of kDone and 3 + 8 for the APN. Apart from the
    // header it is the answer that ProfilesAreNamedByTypeAndApn gets from the same message.
    EXPECT_EQ(join({{1, 34, 0, 0, 1, 7, 1, 3, 0, 133, 0, 22, 0}, kDone, text(0x10, "internet")}),
              answer());

    // The host closes the port that its request comes through.
    host.write(join({{1, 36, 0, 0, 0xA2, 7, 0, 4, 0, 0x21, 0, 24, 0}, port}));
    hw::busy_wait(hw::kCountsPerSecond / 10);
    Bytes packet(1000);
    packet.resize(host.read(packet));
    // The request that closes the port is still answered through it; only what the host writes
    // afterwards gets no reply.
    EXPECT_EQ(join({{1, 23, 0, 0, 0xA2, 7, 1, 4, 0, 0x21, 0, 11, 0}, kDone}), packet);
    EXPECT_EQ(Bytes{}, answer());
}

// Its frames go to a network of their own, where it gets its address.
TEST_F(DataServices, UsbHostAsksForAnAddress) {
    hw::clock_mode(hw::ClockMode::kHost);
    testing_data::Module port(8);
    // Ethernet header, IPv4 header, UDP header and 300 bytes of DHCP. The lengths written below
    // follow from these: 20 + 8 + 300 = 328 for IPv4 and 8 + 300 = 308 for UDP.
    Bytes frame(14 + 20 + 8 + 300);
    ByteWriter out{std::span(frame)};
    // Sent to everybody, since the host does not know any address yet. For the same reason the
    // IPv4 source is 0 and the destination is all ones.
    out.fill(0xFF, 6);
    const std::uint8_t own[] = {2, 0, 0, 0, 0, 9};
    out.bytes(own);
    out.be16(0x0800);
    out.be16(0x4500);
    out.be16(328);
    out.be32(0);
    out.be16(0x4000 | modem::kUdp);
    out.be16(0);
    out.be32(0);
    out.be32(0xFFFFFFFF);
    // DHCP clients send from port 68 to port 67.
    out.be16(68);
    out.be16(67);
    out.be16(308);
    out.be16(0);
    out.be32(0x01010600);  // a request over Ethernet
    out.be32(0x1234);
    // The times, flags and four addresses of DHCP, none of them known yet.
    out.fill(0, 20);
    out.bytes(own);
    // Fills up the hardware address to 16 bytes and leaves the server name of 64 and the file name
    // of 128 empty: 10 + 64 + 128 = 202. The options' mark must come right behind them.
    out.fill(0, 202);
    out.be32(0x63825363);
    const std::uint8_t discover[] = {53, 1, 1, 255};
    // Option 53, one byte long, with the value 1 for a discover; 255 ends the options.
    out.bytes(discover);
    // Comes after the last byte is written, as the IPv4 and UDP checksums were left at 0 above and
    // depend on the contents.
    modem::Segment::find(std::span(frame).subspan(14))->seal();
    port.send(frame);

    const Bytes offer = port.next();
    ASSERT_LT(62u, offer.size());
    // The offered address is 16 bytes into the DHCP message: 14 + 20 + 8 + 16 = 58.
    EXPECT_EQ((Bytes{10, 0, 9, 15}), Bytes(offer.begin() + 58, offer.begin() + 62));
}

}  // namespace
