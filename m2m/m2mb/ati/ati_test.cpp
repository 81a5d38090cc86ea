#include "m2m/m2mb/ati/ati.h"

#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <vector>

#include "core/kernel/testing.h"
#include "m2m/m2mb/os/os.h"
#include "m2m/m2mb/vsd/vsd.h"

namespace {

constexpr std::uint32_t kPort = VSD_UPORT_AT0;

struct Event {
    std::uint32_t event, value;
    bool operator==(const Event&) const = default;
};
std::vector<Event> of_port, of_user;

void keep(M2MB_ATI_T*, std::uint32_t event, std::uint16_t size, void* data, void* user_data) {
    EXPECT_EQ(user_data, &of_user);
    EXPECT_EQ(size, data != nullptr ? 2 : 0);
    of_user.push_back({event, data != nullptr ? *static_cast<std::uint32_t*>(data) : 0});
}

void run(const std::function<void(M2MB_ATI_T* ati)>& body) {
    testing_kernel::run([&] {
        m2mb_os_init();
        m2mb_ati_start();
        VSD_SetIndication(kPort, [](std::uint32_t, std::uint32_t event, std::uint32_t value) {
            of_port.push_back({event, value});
        });
        M2MB_ATI_T* ati = nullptr;
        ASSERT_EQ(m2mb_ati_init(&ati, 0, keep, &of_user), 1);
        body(ati);
    });
}

int write(const std::string& text) { return VSD_Tx(kPort, text.data(), text.size()); }

TEST(AtInterface, CarriesBytesBothWays) {
    run([](M2MB_ATI_T* ati) {
        char buffer[5000];
        // Several times around both buffers.
        for (int i = 0; i < 5; ++i) {
            const std::string text(1500 + i, static_cast<char>('a' + i));
            of_port.clear();
            of_user.clear();
            EXPECT_EQ(m2mb_ati_send_cmd(ati, text.data(), text.size()), 1);
            EXPECT_EQ(of_port, (std::vector<Event>{{VSD_RECEIVED, text.size()}}));
            EXPECT_EQ(VSD_Rx(kPort, buffer, sizeof buffer), static_cast<int>(text.size()));
            EXPECT_EQ(std::string(buffer, text.size()), text);

            EXPECT_EQ(write(text), static_cast<int>(text.size()));
            EXPECT_EQ(of_user, (std::vector<Event>{{M2MB_ATI_RECEIVED, text.size()}}));
            EXPECT_EQ(m2mb_ati_rcv_resp(ati, buffer, 1000), 1000u);
            EXPECT_EQ(m2mb_ati_rcv_resp(ati, buffer, sizeof buffer), text.size() - 1000);
        }
    });
}

TEST(AtInterface, HoldsOneByteLessThanItsBuffers) {
    run([](M2MB_ATI_T* ati) {
        const std::string text(4096, 'x');
        EXPECT_EQ(m2mb_ati_send_cmd(ati, text.data(), 4096), 0);
        EXPECT_EQ(m2mb_ati_send_cmd(ati, text.data(), 4095), 1);
        EXPECT_EQ(m2mb_ati_send_cmd(ati, "x", 1), 0);
        EXPECT_EQ(m2mb_ati_send_cmd(ati, "x", 0), -1);
        EXPECT_EQ(m2mb_ati_send_cmd(ati, nullptr, 1), -1);

        EXPECT_EQ(VSD_TxFreeSpace(kPort), 4095);
        EXPECT_EQ(VSD_TxSize(kPort), 4095);
        EXPECT_EQ(write(text), 4095);
        EXPECT_EQ(write(text), 0);
        // Who writes hears of the room that a read makes.
        of_port.clear();
        char buffer[10];
        EXPECT_EQ(m2mb_ati_rcv_resp(ati, buffer, 10), 10u);
        EXPECT_EQ(of_port, (std::vector<Event>{{VSD_SENT, 0}}));
        EXPECT_EQ(VSD_TxFreeSpace(kPort), 10);
    });
}

TEST(AtInterface, TellsHowTheCommandGoes) {
    run([](M2MB_ATI_T*) {
        VSD_SetRunning(kPort, true);
        VSD_SetRunning(kPort, true);
        VSD_SetOnline(kPort, true);
        VSD_SetRunning(kPort, false);
        VSD_SetOnline(kPort, false);
        VSD_SetRunning(kPort, true);
        VSD_SetRunning(kPort, false);
        EXPECT_EQ(of_user, (std::vector<Event>{{4, 0}, {16 | 2, 0}, {8, 0}, {4, 0}, {2, 0}}));
    });
}

TEST(AtInterface, OpensEachInstanceOnce) {
    run([](M2MB_ATI_T* ati) {
        M2MB_ATI_T* other = nullptr;
        for (const int instance : {-1, 3, 4}) {
            EXPECT_EQ(m2mb_ati_init(&other, instance, keep, &of_user), -1);
        }
        EXPECT_EQ(m2mb_ati_init(&other, 1, nullptr, nullptr), -1);
        EXPECT_EQ(m2mb_ati_init(&other, 0, keep, &of_user), 0);
        EXPECT_EQ(VSD_GetLowerPort(kPort), VSD_LPORT_ATI0);
        EXPECT_EQ(m2mb_ati_deinit(ati), 1);
        EXPECT_EQ(VSD_GetLowerPort(kPort), HW_ASC_NULL) << "as before";
        EXPECT_EQ(m2mb_ati_deinit(ati), -1);
        EXPECT_EQ(m2mb_ati_send_cmd(ati, "x", 1), 0);
        EXPECT_EQ(m2mb_ati_init(&other, 0, keep, &of_user), 1);
    });
}

}  // namespace
