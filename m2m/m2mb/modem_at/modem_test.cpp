// Requests to the modem's services, and what the modem tells.
#include "m2m/m2mb/modem_at/modem_at.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "m2m/m2mb/atp/testing.h"
#include "m2m/m2mb/modem/modem.h"
#include "platform/hw/clock.h"
#include "platform/modem/idl/dms.h"

namespace {

using testing_atp::host;
using testing_atp::script;
using testing_kernel::sleep_ms;

std::uint64_t now_ms() { return hw::clock_now() / 19'200; }

TEST(ModemAt, InternalCommands) {
    char answer[64];
    EXPECT_EQ(-2, m2m_pcx_at_send_cmd("at+ws46?", answer, sizeof answer)) << "not up yet";
    testing_atp::run([&](M2MB_ATP_T*) {
        ASSERT_TRUE(m2m_pcx_at_clnt());
        const struct {
            const char* line;
            int result;
            const char* answer = "";
        } kCases[] = {
            {"at+ws46?", 0, "+WS46: 28"},
            {"at#autofwswitch=1", 0, "OK"},
            {"cmux_closed_sig", 0},
            {"at#gpio=1,2", -1},
            {"AT+WS46?", -2},
            {"at+csq", -2},
            {"cmux_closed_sig2", -2},
        };
        for (const auto& one : kCases) {
            answer[0] = '\0';
            EXPECT_EQ(one.result, m2m_pcx_at_send_cmd(one.line, answer, sizeof answer)) << one.line;
            EXPECT_STREQ(one.answer, answer) << one.line;
        }
        char start[3] = {'x', 'x', 'x'};
        EXPECT_EQ(0, m2m_pcx_at_send_cmd("at+ws46?", start, 2));
        EXPECT_EQ("+Wx", std::string(start, 3));

        script("answer 15 two\nanswer 17 text");
        EXPECT_EQ(0, m2m_pcx_at_send_ext(2, "", answer, sizeof answer));
        EXPECT_STREQ("two", answer);
        EXPECT_EQ(-3, m2m_pcx_at_send_ext(5, "", answer, sizeof answer));
        EXPECT_EQ(0, m2m_pcx_at_send_text("anything"));
        script("lose m2m 5");
        const std::uint64_t begin = now_ms();
        EXPECT_EQ(-3, m2m_pcx_at_send_cmd("at#gpio=1,2", nullptr, 0));
        EXPECT_EQ(1000U, now_ms() - begin);
    });
}

TEST(ModemAt, PortsAndLevel) {
    testing_atp::run([](M2MB_ATP_T*) {
        std::uint32_t mode = 9, level = 9, dtr = 9;
        EXPECT_EQ(0, m2m_pcx_at_get_port_mode(6, &mode));
        EXPECT_EQ(0U, mode);
        EXPECT_EQ(0, m2m_pcx_at_set_port_mode(6));
        EXPECT_EQ(0, m2m_pcx_at_get_port_mode(6, &mode));
        EXPECT_EQ(1U, mode);
        EXPECT_EQ(-1, m2m_pcx_at_get_port_mode(5, &mode)) << "no such port";
        EXPECT_EQ(-2, m2m_pcx_at_get_port_mode(6, nullptr));
        EXPECT_EQ(0, m2m_pcx_at_port_notify(6, 3));
        EXPECT_EQ(0, m2m_pcx_at_get_uart_op_mode(&level, &dtr));
        EXPECT_EQ(1U, level);
    });
}

using Words = std::vector<std::uint32_t>;
std::vector<Words> told;
void keep(std::uint32_t first, std::uint32_t second, std::uint32_t third) {
    told.push_back({first, second, third});
}

TEST(ModemAt, TellsWhatTheModemDoes) {
    testing_atp::run([](M2MB_ATP_T*) {
        EXPECT_EQ(-2, m2m_pcx_at_cb_register(8, keep));
        EXPECT_EQ(0, m2m_pcx_at_cb_register(M2M_PCX_AT_PARSER, keep));
        EXPECT_EQ(0, m2m_pcx_at_cb_register(M2M_PCX_AT_LEVEL, keep));
        EXPECT_EQ(0, m2m_pcx_at_cb_register(M2M_PCX_AT_DTR, keep));
        host.talk("AT+NOBODY\r");
        EXPECT_EQ((std::vector<Words>{{0, 1, 0}, {0, 0, 1}}), told)
            << "running, idle after an error";

        told.clear();
        constexpr std::uint32_t kOnlyDtr = 0xFFFFFFFF;
        script("send m2m 10 0108000400000001000000");
        sleep_ms(50);
        script("send m2m 10 010800FFFFFFFF01000000");
        sleep_ms(50);
        EXPECT_EQ((std::vector<Words>{{4, 1, 0}, {kOnlyDtr, 1, 0}, {0, 1, 0}}), told);

        told.clear();
        script("send m2m 6 010C00060000006300000000000000");  // no such state
        script("send m2m 6 010C000A0000000100000000000000");  // no device's port
        script("send m2m 10 010300010203");                   // too short
        sleep_ms(100);
        EXPECT_TRUE(told.empty());
    });
}

TEST(ModemAt, ComesBackWithItsService) {
    testing_atp::run([](M2MB_ATP_T*) {
        told.clear();
        EXPECT_EQ(0, m2m_pcx_at_cb_register(M2M_PCX_AT_LEVEL, keep));
        m2mb::ModemClient dms;
        ASSERT_TRUE(dms.open(M2MB_PCX_DMS));
        for (const auto mode : {kDmsOnline, kDmsLowPower}) {
            script("down m2m");
            sleep_ms(20);
            EXPECT_EQ(-2, m2m_pcx_at_port_notify(6, 3));
            pcx_result_resp response;
            EXPECT_EQ(kPcxOk, dms.ask(kDmsSetOperatingMode, dms_set_operating_mode_req{mode},
                                      &response, 500));
            script("up m2m");
            sleep_ms(50);
            EXPECT_EQ(0, m2m_pcx_at_port_notify(6, 3));
        }
        script("send m2m 10 0108000500000001000000");
        sleep_ms(50);
        EXPECT_EQ((std::vector<Words>{{1, 1, 0}, {4, 1, 0}, {5, 1, 0}}), told)
            << "the level at each return, then its change";
    });
}

TEST(ModemClients, CountWhatIsUnderWay) {
    testing_atp::run([](M2MB_ATP_T*) {
        static std::vector<std::int32_t> errors;
        const auto note = [](pcx_client_handle, std::uint32_t, void*, std::uint32_t, void*,
                             std::int32_t error) { errors.push_back(error); };
        dms_model_resp model{};
        pcx_client_handle handle = nullptr;
        {
            m2mb::ModemClient dms;
            EXPECT_EQ(kPcxBadHandle, dms.send(note, nullptr, kDmsGetModel, &model));
            ASSERT_TRUE(dms.open(M2MB_PCX_DMS));
            handle = dms.handle();
            EXPECT_EQ(kPcxOk, dms.ask(kDmsGetModel, &model, 500));
            EXPECT_STRNE("", model.model);
            EXPECT_EQ(0, dms.in_flight());

            script("late dms 34 100");
            EXPECT_EQ(kPcxOk, dms.send(note, nullptr, kDmsGetModel, &model));
            EXPECT_EQ(1, dms.in_flight());
            sleep_ms(200);
            EXPECT_EQ(0, dms.in_flight());
            script("lose dms 34");
            EXPECT_EQ(kPcxOk, dms.send(note, nullptr, kDmsGetModel, &model));
        }
        ASSERT_EQ(2u, errors.size()) << "the end of the client ends its request";
        EXPECT_EQ(kPcxOk, errors[0]);
        EXPECT_NE(kPcxOk, errors[1]);
        EXPECT_EQ(0, m2mb_pcx_deinit(handle));
    });
}

TEST(ModemClients, OfEachKind) {
    testing_atp::run([](M2MB_ATP_T*) {
        EXPECT_EQ(nullptr, m2mb_pcx_client(M2MB_PCX_WDS, nullptr, nullptr));
        EXPECT_EQ(nullptr, m2mb_pcx_client(11, nullptr, nullptr));
        EXPECT_EQ(nullptr, m2mb_pcx_shared_client(M2MB_PCX_NAS));
        const pcx_client_handle shared = m2mb_pcx_shared_client(M2MB_PCX_WDS);
        EXPECT_NE(nullptr, shared);
        EXPECT_EQ(shared, m2mb_pcx_shared_client(M2MB_PCX_WDS));
        script("down wds");
        sleep_ms(20);
        EXPECT_EQ(nullptr, m2mb_pcx_shared_client(M2MB_PCX_WDS));
        script("up wds");
        EXPECT_NE(nullptr, m2mb_pcx_shared_client(M2MB_PCX_WDS));

        const pcx_client_handle client = m2mb_pcx_client(M2MB_PCX_DMS, nullptr, nullptr);
        ASSERT_NE(nullptr, client);
        std::uint8_t in_flight = 0;
        dms_model_resp response;
        const auto ask = [&] {
            return m2mb_pcx_send_msg_sync(client, 34, nullptr, 0, &response, sizeof response, 500,
                                          &in_flight);
        };
        EXPECT_EQ(kPcxOk, ask());
        EXPECT_EQ(1, in_flight);
        script("lose dms 34");
        EXPECT_EQ(kPcxTimeout, ask());
        EXPECT_EQ(1, in_flight);
        EXPECT_EQ(1, m2mb_pcx_deinit(client));
        EXPECT_EQ(0, m2mb_pcx_deinit(client));

        script("down dms");
        sleep_ms(20);
        const std::uint64_t begin = now_ms();
        EXPECT_EQ(nullptr, m2mb_pcx_client(M2MB_PCX_DMS, nullptr, nullptr));
        EXPECT_NEAR(2000, now_ms() - begin, 20);
    });
}

}  // namespace
