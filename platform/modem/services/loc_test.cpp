// The location engine and the small services, byte by byte and as a script moves the module.
#include <gtest/gtest.h>

#include <algorithm>

#include "platform/flash/testing.h"
#include "platform/modem/idl/loc.h"
#include "platform/modem/idl/pdc.h"
#include "platform/modem/idl/tmd.h"
#include "platform/modem/idl/trace.h"
#include "platform/modem/idl/uim_remote.h"
#include "platform/modem/services/nmea.h"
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
using testing_modem::word;

const pcx_service_object kLoc = kLocService;
const pcx_service_object kPdc = kPdcService;

struct Location : testing::Test {
    Location() { modem::services_start(); }

    void want(Client& client, std::uint8_t low, std::uint8_t second = 0) {
        EXPECT_EQ(kDone, client.ask(33, {0x01, 8, 0, low, second, 0, 0, 0, 0, 0, 0}));
    }
};

TEST_F(Location, PeriodicReports) {
    Client loc(kLoc);
    want(loc, 1);
    EXPECT_EQ(kDone,
              loc.ask(34, join({{0x01, 1, 0, 9}, word(0x10, 1), {0x13, 4, 0, 0xD0, 7, 0, 0}})));
    const Bytes report = loc.indication(0x24, 100);
    const Bytes begin = join({word(0x01, 0),
                              {0x02, 1, 0, 9},
                              {0x10, 8, 0, 0, 0, 0, 0, 0, 0xC0, 0x46, 0x40},  // 45.5
                              {0x11, 8, 0, 0, 0, 0, 0, 0, 0x80, 0x22, 0x40},  // 9.25
                              {0x12, 4, 0, 0, 0, 0xA0, 0x40},                 // 5 m
                              {0x14, 4, 0, 0, 0, 0xF0, 0x42}});               // 120 m
    ASSERT_LT(begin.size(), report.size());
    EXPECT_EQ(begin,
              Bytes(report.begin(), report.begin() + static_cast<std::ptrdiff_t>(begin.size())));
    EXPECT_EQ(Bytes{}, loc.indication(0x24, 1800));
    EXPECT_NE(Bytes{}, loc.indication(0x24, 300)) << "every two seconds";
    EXPECT_EQ(Bytes{}, loc.indication(0x60, 100));

    EXPECT_EQ(kDone, loc.ask(35, {0x01, 1, 0, 9}));
    EXPECT_EQ(Bytes{}, loc.indication(0x24, 5000));
    EXPECT_EQ(kDone, loc.ask(35, {0x01, 1, 0, 9})) << "it is stopped already";
}

TEST_F(Location, SingleFixWaitsForAPosition) {
    Client loc(kLoc);
    want(loc, 1);
    run("fix none");
    const Bytes single = join({{0x01, 1, 0, 1}, word(0x10, 2), {0x14, 4, 0, 0x88, 0x13, 0, 0}});
    loc.ask(34, single);
    EXPECT_EQ(Bytes{}, loc.indication(0x24, 4000));
    run("fix 1.5 2.5 3");
    EXPECT_EQ(1.5, loc.indication<loc_position_ind>(0x24).latitude);
    EXPECT_EQ(Bytes{}, loc.indication(0x24, 10'000)) << "only one";

    run("fix none");
    loc.ask(34, single);
    EXPECT_EQ(join({word(0x01, 3), {0x02, 1, 0, 1}}), loc.indication(0x24, 5100)) << "too late";
}

TEST_F(Location, SentencesOfAReceiver) {
    Client loc(kLoc);
    want(loc, 4);
    run("set nmea on");
    loc.ask(34, join({{0x01, 1, 0, 1}, word(0x10, 2)}));
    EXPECT_STREQ("$GPGGA,000000.00,4530.0000,N,00915.0000,E,1,06,0.9,120.0,M,0.0,M,,*5F\r\n",
                 loc.indication<loc_nmea_ind>(0x60).sentence);
    const char* others[] = {"$GPRMC,000000.00,A,4530.0000,N,00915.0000,E,0.0,,010124,,,A",
                            "$GPGSA,A,3,03,07,12,19,22,28,,,,,,,1.8,0.9,1.6", "$GPGSV,2,1,06,03,",
                            "$GPGSV,2,2,06,22,"};
    for (const char* begin : others) {
        EXPECT_TRUE(std::string(loc.indication<loc_nmea_ind>(0x60).sentence).starts_with(begin))
            << begin;
    }
    const auto south_west = modem::nmea_sentences({-0.5, -0.25, 0}, modem::network_time());
    EXPECT_NE(std::string::npos, south_west[0].find("0030.0000,S,00015.0000,W"));
}

TEST_F(Location, GeofenceIsCrossed) {
    Client loc(kLoc);
    want(loc, 0, 2);
    run("fix 10 20 0");
    loc_add_geofence_req add{};
    add.transaction = 77;
    add.latitude = 10;
    add.longitude = 20;
    add.radius = 1000;
    add.breach_mask = 3;
    EXPECT_EQ(0u, loc.ask<pcx_result_resp>(54, add).error);
    const auto added = loc.indication<loc_add_geofence_ind>(54);
    EXPECT_EQ(77u, added.transaction);
    EXPECT_EQ(1, added.success);

    run("fix 10.008 20 0");  // 890 m away
    EXPECT_EQ(Bytes{}, loc.indication(0x35, 100));
    run("fix 10.01 20 0");
    EXPECT_EQ(2u, loc.indication<loc_breach_ind>(0x35).kind);
    EXPECT_EQ(111u, loc.ask<pcx_result_resp>(97, loc_transaction_req{1}).error +
                        loc.indication<loc_backoff_ind>(97).geofence_distance);
    run("fix 10 20 0");
    EXPECT_EQ(1u, loc.indication<loc_breach_ind>(0x35).kind);

    EXPECT_EQ(0u, loc.ask<pcx_result_resp>(55, loc_remove_geofence_req{added.geofence, 78}).error);
    EXPECT_EQ(added.geofence, loc.indication<loc_remove_geofence_ind>(55).geofence);
    run("fix 0 0 0");
    EXPECT_EQ(Bytes{}, loc.indication(0x35, 100));
}

TEST_F(Location, BatchOfPositions) {
    Client loc(kLoc);
    want(loc, 0, 4);
    EXPECT_EQ(refused(kPcxErrorBadArgument), loc.ask(61, word(0x01, 1))) << "no size yet";
    EXPECT_EQ(kDone, loc.ask(60, join({word(0x01, 5), word(0x02, 3)})));
    EXPECT_EQ(join({word(0x01, 0), word(0x02, 5), word(0x03, 3)}), loc.indication(60));
    EXPECT_EQ(kDone, loc.ask(61, word(0x01, 1)));
    EXPECT_EQ(join({word(0x01, 0), word(0x02, 1)}), loc.indication(61));
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(Bytes{}, loc.indication(0x3E, 10)) << i;
        EXPECT_EQ(45.5, loc.indication<loc_live_batched_ind>(0x48, 1100).latitude);
    }
    EXPECT_EQ(word(0x01, 3), loc.indication(0x3E));
    loc.ask(64, join({word(0x01, 1), word(0x02, 6)}));
    EXPECT_EQ(word(0x01, 0), loc.indication(64));

    loc.ask(63, join({word(0x01, 2), word(0x02, 7)}));
    const auto read = loc.indication<loc_read_batch_ind>(63);
    ASSERT_EQ(2u, read.positions_count);
    EXPECT_EQ(1000u, read.positions[1].utc_ms - read.positions[0].utc_ms);
    loc.ask(63, join({word(0x01, 5), word(0x02, 7)}));
    EXPECT_EQ(1u, loc.indication<loc_read_batch_ind>(63).positions_count);
    EXPECT_EQ(refused(kPcxErrorBadArgument), loc.ask(63, join({word(0x01, 6), word(0x02, 7)})));

    loc.ask(61, word(0x01, 1));
    loc.ask(60, join({word(0x01, 8), word(0x02, 0)}));
    EXPECT_EQ(Bytes{}, loc.indication(0x48, 2000)) << "no place is left";
}

TEST_F(Location, WhatHelpsTheEngine) {
    Client loc(kLoc);
    const struct {
        std::uint16_t message;
        Bytes request, outcome;
    } cases[] = {
        {43, {}, word(0x01, 11)},
        {45, join({{0x01, 8, 0, 1, 2, 3, 4, 5, 6, 7, 8}, word(0x02, 9)}), word(0x01, 0)},
        {66, word(0x01, 5), {}},
        {68, word(0x01, 3), word(0x01, 0)},
        {79, {0x01, 8, 0, 1, 0, 0, 0, 2, 0, 0, 0}, word(0x01, 0)},
        {81, word(0x01, 1), word(0x01, 11)},
        {85, word(0x01, 1),
         join({word(0x01, 0), {0x02, 21, 0, 1, 3, 0, 0, 0, 1,    0,    0,    0,
                               1,    0,  0, 0, 1, 0, 0, 0, 0x01, 0xD0, 0xA2, 1}})},
        {86, word(0x01, 0), word(0x01, 0)},
        {98, {}, join({word(0x01, 0), word(0x02, 0), word(0x03, 0)})},
    };
    for (const auto& each : cases) {
        EXPECT_EQ(kDone, loc.ask(each.message, each.request)) << each.message;
        const Bytes outcome = loc.indication(each.message);
        if (each.outcome.empty()) continue;
        EXPECT_EQ(each.outcome, outcome) << each.message;
    }
    EXPECT_EQ(refused(kPcxErrorNotSupported), loc.ask(42));

    const auto part = [&](std::uint8_t number) {
        return loc.ask(
            78,
            join({word(0x01, 4), {0x02, 2, 0, 2, 0}, {0x03, 2, 0, number, 0}, {0x04, 2, 0, 7, 7}}));
    };
    EXPECT_EQ(refused(kPcxErrorBadArgument), part(2)) << "the first is missing";
    EXPECT_EQ(kDone, part(1));
    EXPECT_EQ(kDone, part(2));
    loc.indication(78);
    EXPECT_EQ(join({word(0x01, 0), {0x02, 2, 0, 2, 0}}), loc.indication(78));
    loc.ask(81, word(0x01, 1));
    EXPECT_EQ(join({word(0x01, 0), {0x11, 2, 0, 0, 0}}), loc.indication(81));
}

TEST_F(Location, TerrestrialPositionsAreSwitched) {
    Client loc(kLoc);
    const auto status = [&] {
        loc.ask(66, word(0x01, 1));
        return loc.indication<loc_terrestrial_fix_ind>(66).status;
    };
    EXPECT_EQ(0u, status());
    EXPECT_EQ(refused(kPcxErrorBadArgument), loc.ask(47, {0x01, 1, 0, 0}));
    for (const std::uint8_t byte : {'A', 'R', 'T', 'X', '\0'}) {
        EXPECT_EQ(kDone, loc.ask(47, {0x01, 1, 0, byte}));
        EXPECT_EQ(word(0x01, 0), loc.indication(47));
    }
    EXPECT_EQ(2u, status());
}

TEST(Pdc, SelectedConfigurationIsActiveAfterARestart) {
    testing_flash::Folder folder;
    const Bytes other = join({{0x01, 17, 0, 1, 0, 0, 0, 12},
                              Bytes{'t', 'e', 's', 't', '-', 'n', 'e', 't', 'w', 'o', 'r', 'k'}});
    const Bytes software = word(0x01, 1);
    const Bytes good{0x01, 2, 0, 0, 0};
    const auto selected = [&](Client& pdc) {
        EXPECT_EQ(kDone, pdc.ask(34, software));
        return pdc.indication(34);
    };
    EXPECT_EQ(0, folder.start([&] {
        modem::services_start();
        Client pdc(kPdc);
        EXPECT_EQ(join({good, text(0x10, "generic")}), selected(pdc));
        EXPECT_EQ(kDone, pdc.ask(36, software));
        EXPECT_EQ(2u, pdc.indication<pdc_list_ind>(36).configurations_count);
        EXPECT_EQ(kDone, pdc.ask(32, {0x10, 1, 0, 1}));
        EXPECT_EQ(kDone, pdc.ask(35, other));
        EXPECT_EQ(good, pdc.indication(35));
        EXPECT_EQ(other, pdc.indication(33));
        EXPECT_EQ(join({good, text(0x10, "generic"), text(0x11, "test-network")}), selected(pdc));
        EXPECT_EQ(kDone, pdc.ask(40, other));
        EXPECT_STREQ("Test network", pdc.indication<pdc_information_ind>(40).description);
    }));
    EXPECT_EQ(0, folder.start([&] {
        modem::services_start();
        Client pdc(kPdc);
        EXPECT_EQ(join({good, text(0x10, "test-network")}), selected(pdc));
        EXPECT_EQ(kDone, pdc.ask(43, software));
        EXPECT_EQ(good, pdc.indication(43));
        EXPECT_EQ((Bytes{0x01, 2, 0, 16, 0}), selected(pdc)) << "none is selected";
    }));
}

TEST(SmallServices, AnswerAsDescribed) {
    modem::services_start();
    Client tmd(kTmdService, 1);
    EXPECT_EQ(kDone.size() + 3 + 1 + 5 * 34, tmd.ask(32).size());
    Bytes level = join({{0x01, 34, 0, 'p', 'a'}, Bytes(31), {3}});
    EXPECT_EQ(kDone, tmd.ask(33, level));
    level.back() = 4;
    EXPECT_EQ(refused(kPcxErrorBadArgument), tmd.ask(33, level));
    level[3] = 'q';
    level.back() = 0;
    EXPECT_EQ(refused(kPcxErrorBadArgument), tmd.ask(33, level)) << "no such device";

    Client trace(kTraceService);
    EXPECT_EQ(kDone, trace.ask(0x20, join({word(0x01, 255), word(0x02, 6)})));
    EXPECT_EQ(join({kDone, word(0x10, 6)}), trace.ask(0x21, word(0x01, 2)));
    EXPECT_EQ(join({kDone, word(0x10, 0)}), trace.ask(0x23, word(0x01, 2)));
    EXPECT_EQ(kDone, trace.ask(0x24, join({word(0x01, 2), {0x02, 8, 0, 9, 0, 0, 0, 1, 0, 0, 0}})));
    EXPECT_EQ(join({kDone, word(0x10, 1)}),
              trace.ask(0x25, join({word(0x01, 2), {0x02, 8, 0, 9, 0, 0, 0, 0, 0, 0, 0}})));
    EXPECT_EQ(refused(kPcxErrorBadArgument), trace.ask(0x21, word(0x01, 11)));
}

TEST(RemoteSim, ModemConnectsAndSelectsTheRoot) {
    modem::services_start();
    Client sim(kUimRemoteService);
    const auto event = [&](std::uint8_t number) {
        return sim.ask(0x21, {0x01, 8, 0, number, 0, 0, 0, 1, 0, 0, 0});
    };
    EXPECT_EQ(kDone, event(1));
    EXPECT_EQ(word(0x01, 1), sim.indication(0x23));
    EXPECT_EQ(kDone, event(5));
    EXPECT_EQ((Bytes{0x01, 8, 0, 1, 0, 0, 0, 1, 0, 0, 0, 0x02, 7, 0, 0, 0xA4, 0, 0x0C, 2, 0x3F, 0}),
              sim.indication(0x22));
    const Bytes answer{0x01, 12, 0, 0, 0, 0, 0, 1, 0, 0, 0,    1, 0, 0,    0, 0x10,
                       8,    0,  2, 0, 0, 0, 0, 0, 0, 0, 0x11, 2, 0, 0x90, 0};
    EXPECT_EQ(kDone, sim.ask(0x22, answer));
    Bytes unasked = answer;
    unasked[11] = 2;
    EXPECT_EQ(refused(kPcxErrorBadArgument), sim.ask(0x22, unasked));
}

}  // namespace
