#include "dataservices/location/terra/terra.h"

#include "dataservices/location/net/testing.h"
#include "dataservices/location/store/store.h"
#include "dataservices/location/terra/protocol.h"
#include "dataservices/netservice/ssl/store/store.h"
#include "platform/tls/testing.h"

namespace {

using namespace testing_downloads;
using namespace geon_terrawwan;
using testing_inet::Socket;

std::string packed(std::string hex) {
    std::erase(hex, ' ');
    return hex;
}

std::string encoded(std::span<const loc_cell> cells, std::span<const loc_observation> seen = {}) {
    loc_terrestrial_request_ind engine{};
    engine.client_version = {1, 2};
    engine.modem_version[0] = 'v';
    engine.most_records_present = 1;
    engine.most_records = 7;
    std::uint8_t out[kMostRequestBytes];
    std::string hex;
    for (const int byte :
         std::span(out, TerraProtocol::encode({0x1122334455667788, engine, cells, seen}, out))) {
        hex += {"0123456789ABCDEF"[byte >> 4], "0123456789ABCDEF"[byte & 15]};
    }
    return hex;
}

std::optional<TerraProtocol::Response> decoded(const std::string& hex) {
    std::vector<std::uint8_t> bytes;
    for (std::size_t at = 0; at < hex.size(); at += 2)
        bytes.push_back(std::stoi(hex.substr(at, 2), nullptr, 16));
    return TerraProtocol::decode(bytes, {6, {1, 2, 3, 4}});
}

TEST(CellMessages, RequestsOnTheWire) {
    run([] {
        const std::string client = " 04 01 0010 1122334455667788 02 7600 01 02 02 ";
        const loc_cell cells[] = {{6, {1, 2, 3, 4}}, {6, {1, 2, 9, 5}}, {6, {1, 2, 3, 6}}};
        EXPECT_EQ(encoded({cells, 1}),
                  packed("0024" + client + "0011 03 08 07 06 0001 0002 0003 00000004"));
        EXPECT_EQ(encoded(cells), packed("0036" + client +
                                         "0023 09 08 07 02 06 0001 0002 0003 02 00000004 00000006 "
                                         "06 0001 0002 0009 01 00000005"));
        loc_observation seen[2] = {
            {0x3F, 6, {1, 2, 3, 4}, 5, 6000, 7, -1, -45, 90, 100'000, 12.5, 0, {1, 2, 3, 4, 5, 6}}};
        EXPECT_EQ(encoded({}, {seen, 1}),
                  packed("0041" + client +
                         "002E 05 08 07 06 0001 0002 0003 00000004 0D C00000 400000 7F 0201 01 "
                         "0005 000006 010203040506 707F 02 00000007"));
        seen[1] = seen[0];
        const std::string member =
            " 00000004 0D C00000 400000 FF 000C 01 0005 001770 010203040506 FFFF 02 00000007";
        EXPECT_EQ(
            encoded({}, seen),
            packed("0064" + client + "0051 11 08 07 01 06 0001 0002 0003 02" + member + member));
        // Where there is no room for all, the last ones are left out.
        loc_cell many_cells[12];
        loc_observation many_seen[10];
        for (std::uint32_t i = 0; i < 12; ++i) many_cells[i] = {6, {1, 2, i, 4}};
        for (std::uint32_t i = 0; i < 10; ++i) (many_seen[i] = seen[1]).id[2] = i;
        EXPECT_EQ(encoded(many_cells, many_seen), encoded(many_cells, {many_seen, 8}));
        EXPECT_NE(encoded(many_cells, {many_seen, 8}), "");
        seen[0].flags = 0x18;
        EXPECT_EQ(encoded({}, {seen, 1}), "");
    });
}

TEST(CellMessages, AnAnswerCountsOnlyWhole) {
    run([] {
        const std::string answer = packed(
            "0000 81 0000 0F  01 2 03 4 05 06  01 06 0001 0002 0003 03"
            " 03 00000007 0F C00000 400000 01 0102 09 07 0000000000 00000000 00000000 000000000000"
            " 05 00000008 00  03 00000009 00 000000 400000 01   01 1 06 0001 0002 0003 0   02 02 "
            "01 0DE 001 00 0DF0");
        const auto response = decoded(answer);
        ASSERT_TRUE(response);
        const auto& result = response->result;
        EXPECT_EQ(result.least_time_between_s, 300u);
        ASSERT_EQ(result.cells_count, 2u) << "one is unknown to the server";
        EXPECT_NEAR(result.cells[0].latitude, -45, 1e-5);
        EXPECT_NEAR(result.cells[0].longitude, 90, 1e-5);
        EXPECT_EQ(result.cells[0].altitude, 2);
        EXPECT_EQ(result.cells[1].id[3], 9u);
        EXPECT_EQ(result.regions[0].mnc, 1);
        EXPECT_EQ(result.regions[1].mcc, 223);
        for (std::size_t cut = 0; cut < answer.size(); cut += 2)
            EXPECT_FALSE(decoded(answer.substr(0, cut))) << cut;

        std::string crowd = packed("0000 81 0000 02 01 06 0001 0002 0003 FF");
        for (int cell = 0; cell < 255; ++cell) crowd += "02" + std::string(16, '0');
        EXPECT_EQ(decoded(crowd).value().result.cells_count, 10u);
        EXPECT_EQ(decoded(packed("0000 82 0000 00 04 02 6E6F")).value().banSeconds, 7'776'000u);
    });
}

TEST(CellSessions, EveryFailureReachesTheEngineOnce) {
    const struct {
        const char* steps;
        int status;
    } cases[] = {
        {"", 5}, {"call refuse 33", 4}, {"fail loc 85 1", 2}, {"late wds 32 4000", -1}, {"", 5}};
    run([&] {
        put("/location/location.conf", "TERRA_URL=https://10.0.2.2/x\nTERRAWWAN_INTERVAL=2\n");
        put("/datatx/ca_list.bin", "damaged");
        install();
        const Client client;
        for (const auto& one : cases) {
            log().clear();
            script(std::string(one.steps) + "\nask cells");
            sleep_ms(20'000);
            EXPECT_EQ(count(log(), "cells, status"), 1) << log();
            EXPECT_EQ(count(log(), "cells, status " + std::to_string(one.status)), 1) << log();
        }
        EXPECT_FALSE(has_call());

        // The longest ban is a year. One that ends later was written before the clock began anew.
        for (const auto& [days, status] : {std::pair(364, 1), {366, 4}}) {
            put("/location/readonly/terrawwan_nv_items.db",
                "blacklisttime=" + std::to_string(LocOSIface::rtcSeconds() + days * 86'400) + "\n");
            script("call refuse 33\nask cells");
            const std::string expected = "cells, status " + std::to_string(status);
            EXPECT_TRUE(within(5, [&] { return count(log(), expected) == 1; })) << days;
            sleep_ms(5000);
        }
    });
}

TEST(CellSessions, ASilentServerHoldsUpNobody) {
    run([] {
        Mirror mirror;
        put("/location/location.conf", "TERRA_URL=https://10.0.2.2\n");
        put("/datatx/ca_list.bin",
            testing_tls::make({.name = "root", .is_authority = true}).certificate);
        const std::string_view own = "a module's list";
        ASSERT_EQ(dxi_Net_SSL_Cert_Store("ca_list.bin", ssl::kCaList, own.data(), own.size()), 0);
        install();
        const Socket listener = testing_inet::listening(443);
        auto first = std::make_unique<Client>();
        mirror.is_lossy = true;
        script("ask cells");
        sleep_ms(10'000);
        mirror.is_lossy = false;
        const Socket peer = listener.accept();
        sleep_ms(2000);
        const double begun = testing_inet::now_s();
        first.reset();
        static int shots;
        const Client second([](auto...) { ++shots; });
        second.api->getSingleShot(0);
        EXPECT_TRUE(within(5, [] { return shots != 0; }));
        EXPECT_LE(testing_inet::now_s() - begun, 5);
        EXPECT_TRUE(within(120, [] { return count(log(), "cells, status") == 1; })) << log();
        script("ask cells");
        listener.accept();

        ssl::Loaded list;
        ASSERT_EQ(list.load(ssl::kCaList, "/datatx/private/ssl/ca_lists/ca_list.bin"), 0);
        EXPECT_EQ(std::string(list.bytes().begin(), list.bytes().end()), own);
    });
}

TEST(CellSessions, TheLastClientTakesTheCallWithIt) {
    run([] {
        const Mirror mirror;
        install();
        {
            const Client client;
            script("ask cells");  // the default host has no address
            ASSERT_TRUE(within(5, has_call));
        }
        sleep_ms(60'000);
        EXPECT_FALSE(has_call());
    });
}

}  // namespace
