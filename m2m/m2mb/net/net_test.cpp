#include "m2m/m2mb/net/net.h"

#include <cstring>
#include <vector>

#include "m2m/m2mb/net/answers.h"
#include "m2m/m2mb/testing/testing.h"

namespace {

using testing_m2mb::script;
using Bytes = std::vector<std::uint8_t>;

Bytes heard;  // of each event: its number, and up to four bytes of its record

void on_event(M2MB_NET_T*, std::uint32_t event, std::uint32_t size, const void* record, void*) {
    heard.push_back(event);
    std::copy_n(static_cast<const std::uint8_t*>(record), std::min(size, 4u),
                std::back_inserter(heard));
}

Bytes after(int result) {
    EXPECT_EQ(result, 1);
    testing_kernel::sleep_ms(200);
    return std::exchange(heard, {});
}

void run(const std::function<void(M2MB_NET_T* net)>& body) {
    testing_m2mb::run({.modem = true}, [&] {
        M2MB_NET_T* net = nullptr;
        EXPECT_EQ(m2mb_net_init(&net, nullptr, nullptr), 0);
        ASSERT_EQ(m2mb_net_init(&net, on_event, nullptr), 1);
        body(net);
    });
}

TEST(Net, AnswersWhatTheModemTells) {
    run([](M2MB_NET_T* net) {
        EXPECT_EQ(after(m2mb_net_get_ber(net)), (Bytes{2, 0, 255, 255, 255}));
        EXPECT_EQ(after(m2mb_net_set_edrx_info(net, 11, 0x39, 1)), (Bytes{9, 0, 1}));
        EXPECT_EQ(after(m2mb_net_get_edrx_info(net, 11)), (Bytes{8, 0, 11, 0x39, 1}));
        EXPECT_EQ(after(m2mb_net_get_reg_status_info(net)), (Bytes{6, 0, 1, 8, 3}));
        script("fail nas 77 1");
        EXPECT_EQ(after(m2mb_net_get_reg_status_info(net)), (Bytes{6, 1, 1, 8, 3}));
        script("net denied");
        EXPECT_EQ(after(m2mb_net_get_reg_status_info(net)), (Bytes{6, 0, 3, 8, 4}));

        std::uint8_t selection[2] = {9, 9};
        EXPECT_EQ(_m2mb_net_query_ws46(net, selection), 1);
        EXPECT_EQ(selection[0], 28);
        EXPECT_LE(selection[1], 2);
    });
}

TEST(Net, IndicationsFollowOnlyWhatTheModemHasGranted) {
    run([](M2MB_NET_T* net) {
        EXPECT_EQ(m2mb_net_enable_ind(net, 5, 1), 0);
        EXPECT_EQ(m2mb_net_conf(net, 1, M2MB_NET_SET_ASYNC, 2), 0);
        EXPECT_EQ(m2mb_net_conf(net, 1, M2MB_NET_SET_ASYNC, 1), 1);
        script("fail nas 3 1");
        EXPECT_EQ(after(m2mb_net_enable_ind(net, 7, 1)), (Bytes{10, 1, 0}));
        script("send nas 78");
        EXPECT_EQ(after(1), Bytes{});
        EXPECT_EQ(after(m2mb_net_enable_ind(net, 7, 2)), (Bytes{10, 0, 1}));
        script("send nas 78");
        EXPECT_EQ(after(1), (Bytes{7, 0, 4, 255, 0}));
        script("down nas");
        script("net limited\nup nas");
        EXPECT_EQ(after(1), (Bytes{7, 0, 2, 255, 0})) << "what changed meanwhile";
        script("down nas\nfail nas 3 93\nup nas");
        testing_kernel::sleep_ms(1100);
        after(1);
        script("net none");
        EXPECT_EQ(after(1), (Bytes{7, 0, 0, 255, 0})) << "the modem was asked again";
        script("down nas\nfail nas 3 93\nup nas\nat 0.5 net home");
        testing_kernel::sleep_ms(2000);
        EXPECT_EQ(after(1), (Bytes{7, 0, 1, 8, 3})) << "what changed before it agreed";
    });
}

TEST(Net, ARadioWithoutServiceHidesNoNetwork) {
    run([](M2MB_NET_T* net) {
        EXPECT_EQ(m2mb_net_enable_ind(net, 7, 1), 1);
        after(1);
        // GSM has none, LTE has it.
        script(
            "send nas 78 1204000000000014040002000000"
            "20130001000000000000000000000000000000000000"
            "22130001030100013030313031FF0101000101000000");
        EXPECT_EQ(after(1), (Bytes{7, 0, 1, 9, 3}));
    });
}

TEST(Net, AServiceThatComesLateIsHeardAllTheSame) {
    testing_m2mb::run({.modem = true}, [] {
        script("down nas\nat 5 up nas");
        M2MB_NET_T* net = nullptr;
        ASSERT_EQ(m2mb_net_init(&net, on_event, nullptr), 1);
        EXPECT_EQ(m2mb_net_get_ber(net), 0);
        EXPECT_EQ(m2mb_net_enable_ind(net, 7, 1), 1);
        testing_kernel::sleep_ms(5000);
        EXPECT_EQ(after(1), (Bytes{7, 0, 1, 8, 3}));
        script("net limited");
        EXPECT_EQ(after(1), (Bytes{7, 0, 2, 255, 0}));

        script("down nas");
        EXPECT_EQ(m2mb_net_enable_ind(net, 7, 0), 1);
        script("fail nas 3 93\nup nas");
        testing_kernel::sleep_ms(200);
        EXPECT_EQ(m2mb_net_enable_ind(net, 7, 1), 1);
        testing_kernel::sleep_ms(2000);
        after(1);
        script("net home");
        EXPECT_EQ(after(1), (Bytes{7, 0, 1, 8, 3})) << "the last wish counts";
    });
}

TEST(Net, AHandleStaysWhileAQueryIsUnderWay) {
    run([](M2MB_NET_T* net) {
        script("lose nas 79");
        EXPECT_EQ(after(m2mb_net_get_signal_info(net)), Bytes{});
        EXPECT_EQ(m2mb_net_deinit(net), 0);
        testing_kernel::sleep_ms(30'000);
        EXPECT_EQ(after(1), Bytes{M2MB_NET_FAILURE}) << "no query waits for ever";
        EXPECT_EQ(m2mb_net_deinit(net), 1);
        EXPECT_EQ(m2mb_net_get_ber(net), 0);
    });
}

// Of each cell: RAT, type and size, then the first 16-bit words of its record.
std::vector<std::vector<int>> cells_of(const nas_cell_location_resp& answer, unsigned words) {
    M2MB_NET_CELLS_T list{};
    EXPECT_TRUE(network::fill(list, answer));
    std::vector<std::vector<int>> all;
    for (const M2MB_NET_CELL_T* cell = list.first; cell != nullptr; cell = cell->next) {
        std::int16_t record[14] = {};
        std::memcpy(record, cell->record, cell->size);
        all.push_back({cell->rat, cell->type, cell->size});
        all.back().insert(all.back().end(), record, record + words);
    }
    EXPECT_EQ(list.count, all.size());
    network::clear(list);
    return all;
}

TEST(Net, ListsNeighboursAndScannedNetworks) {
    testing_m2mb::run({}, [] {
        using Cells = std::vector<std::vector<int>>;
        nas_cell_location_resp lte{};
        lte.lte_present = lte.other_lte_present = lte.lte_gsm_present = lte.lte_utran_present = 1;
        lte.lte = {1,   {0x13, 0x00, 0x14},
                   7,   99,
                   300, 5,
                   2,   {{6, -100, -900, -600, 20}, {5, -110, -950, -650, 21}}};
        lte.other_lte = {1, 1, {{301, 1, {{8, -120, -1000, -700, 22}}}}};
        lte.lte_gsm = {1, 1, {{1, {{50, 9, -800, 23}}}}};
        lte.lte_utran = {1, 1, {{400, 1, {{10, -850, -60, 24}}}}};
        const Cells cells = cells_of(lte, 13);
        ASSERT_EQ(cells.size(), 5u);
        const auto words = [&](int cell, int first, int count) {
            return std::vector(&cells[cell][first], &cells[cell][first] + count);
        };
        EXPECT_EQ(words(0, 5, 11), (std::vector{99, 0, 310, 410, 7, 300, 5, -11, -95, -65, 21}));
        EXPECT_EQ(words(1, 4, 6), (std::vector{300, 6, -10, -90, -60, 20}));
        EXPECT_EQ(words(2, 4, 6), (std::vector{301, 8, -12, -100, -70, 22}));
        EXPECT_EQ(words(3, 0, 7), (std::vector{0, 3, 24, 50, 9, -80, 23}));
        EXPECT_EQ(words(4, 0, 8), (std::vector{2, 2, 20, 400, 10, -85, -6, 24}));

        nas_cell_location_resp utran{};
        utran.utran_present = 1;
        utran.utran = {9, {0x62, 0xF2, 0x10}, 7, 400, 1, -80, -5, 1, {{401, 2, -81, -6}},
                       1, {{50, 2, 3, -90}}};
        EXPECT_EQ(cells_of(utran, 4), (Cells{{2, 1, 20, 9, 0, 262, 1},
                                             {2, 2, 20, 401, 2, -81, -6},
                                             {0, 3, 24, 50, 19, -90, 0}}));
        nas_cell_location_resp gsm{};
        gsm.gsm_present = 1;
        gsm.gsm.neighbours_count = 1000;
        EXPECT_EQ(cells_of(gsm, 6).size(), 7u);
        EXPECT_EQ(cells_of(gsm, 6).back().back(), -110);

        nas_network_scan_resp scan{};
        scan.networks_count = 4;
        scan.networks[0] = {262, 1, 0x01, ""};
        scan.networks[1] = {262, 2, 0x12, ""};
        scan.networks[2] = {262, 3, 0x02, ""};
        scan.networks[3] = {262, 2, 0x12, ""};
        scan.radios_count = 3;
        scan.radios[0] = {262, 2, 4};
        scan.radios[1] = {262, 1, 8};
        scan.radios[2] = {262, 2, 8};
        M2MB_NET_NETWORKS_T list{};
        ASSERT_TRUE(network::fill(list, scan));
        Bytes found;
        for (auto* one = list.first; one != nullptr; one = one->next) {
            found.insert(found.end(), {one->availability, one->rat});
        }
        EXPECT_EQ(found, (Bytes{2, 9, 3, 0, 1, 255, 3, 9}));
    });
}

}  // namespace
