#include "m2m/lwm2m/services/services.h"

#include "core/storage/flash/flash_device.h"
#include "m2m/lwm2m/base/testing.h"
#include "m2m/m2mb/info/testing.h"
#include "m2m/m2mb/pdp/testing.h"

namespace {

using namespace lwm2m;
using testing_agent::content;
using testing_agent::put;
using testing_m2mb::script;

constexpr char kFails[] = "(fails)";
constexpr std::int32_t kNoValue = -999;

void run(const std::function<void()>& body, const testing_m2mb::Ground& ground = {.modem = true}) {
    testing_agent::run([&] { testing_agent::Task().run(body); }, ground);
}

void run_with_contexts(const std::function<void()>& body) {
    run(body, {.modem = true, .starts = {testing_pdp::start}});
}

void sleep_s(std::uint32_t seconds) { m2mb_os_taskSleep(m2mb_os_ms2ticks(seconds * 1000)); }

std::string text(int (*get)(char*, std::size_t), std::size_t size = 255) {
    std::vector<char> out(size);
    return get(out.data(), size) == 0 ? out.data() : kFails;
}

std::int32_t number(int (*get)(std::int32_t*)) {
    std::int32_t value = 0;
    return get(&value) == 0 ? value : kNoValue;
}

int radio_mode() {
    OperatingMode mode{};
    EXPECT_EQ(0, brant_lwm2m_utils_get_operating_mode(nullptr, &mode));
    return mode.mode;
}

TEST(AgentDevice, TellsWhatTheModemIs) {
    const auto body = [] {
        EXPECT_EQ(kFails, text(brant_lwm2m_utils_get_model)) << "not opened by itself";
        ASSERT_EQ(0, brant_lwm2m_utils_info_init());
        script("set model Tern\nset imei 490154203237518\nset svn 05\nset msisdn 441234567890");
        EXPECT_EQ("Tern", text(brant_lwm2m_utils_get_model, 5));
        EXPECT_EQ(kFails, text(brant_lwm2m_utils_get_model, 4));
        EXPECT_EQ("490154203237518", text(brant_lwm2m_utils_get_imei));
        EXPECT_EQ("05", text(brant_lwm2m_utils_get_svn));
        testing_info::install(testing_info::record(2));
        std::uint8_t byte = 9;
        EXPECT_EQ(0, brant_lwm2m_utils_get_tid_type(&byte));
        EXPECT_EQ(0, byte);
        EXPECT_EQ(0, brant_lwm2m_utils_get_sms_tx_counter(nullptr, &byte));

        char out[50];
        EXPECT_EQ(-2, brant_lwm2m_utils_get_info(out, sizeof out, 14));
        EXPECT_EQ(-1, brant_lwm2m_utils_get_msisdn(out, 12, false));
        testing_agent::become(kAgentVzw);
        EXPECT_EQ(0, brant_lwm2m_utils_get_msisdn(out, 12, false));
        EXPECT_STREQ("1234567890", out);

        script("sim out\nat 25 sim in");
        const std::uint64_t start_ms = Lwm2mCore_GetTickCountMs();
        EXPECT_EQ(0, brant_lwm2m_utils_get_msisdn(out, sizeof out, true));
        EXPECT_EQ(30u, (Lwm2mCore_GetTickCountMs() - start_ms) / 1000);
        EXPECT_EQ(0, brant_lwm2m_utils_info_deinit());
    };
    run(body, {.modem = true, .device = &flash_driver});
}

TEST(AgentDevice, EachHostEntryKeepsItsOwnText) {
    run([] {
        char out[kHostTextSize];
        EXPECT_EQ(-1, brant_lwm2m_utils_nv_read_item(out, 0)) << "not opened by itself";
        ASSERT_EQ(0, brant_lwm2m_utils_nv_init());
        const auto text_of = [](int host, int section) {
            return std::string(host == 0 ? 1 : 63 + host, 'a' + 3 * section + host);
        };
        for (int host = 0; host < 3; ++host) {
            EXPECT_EQ(0, brant_lwm2m_utils_nv_write_item(text_of(host, 3).c_str(), host));
            for (int section = 0; section < 3; ++section) {
                const std::string written = text_of(host, section);
                EXPECT_EQ(0, brant_lwm2m_utils_nv_write_section(written.c_str(), host, section));
            }
        }
        for (int host = 0; host < 3; ++host) {
            EXPECT_EQ(0, brant_lwm2m_utils_nv_read_item(out, host));
            EXPECT_EQ(text_of(host, 3), out);
            for (int section = 0; section < 3; ++section) {
                EXPECT_EQ(0, brant_lwm2m_utils_nv_read_section(out, host, section));
                EXPECT_EQ(text_of(host, section), out);
            }
        }
        char* item = nullptr;
        ASSERT_EQ(0, brant_lwm2m_utils_nv_read(&item, 50200));
        EXPECT_EQ('i', item[195 * 2 + 65 * 2]);
        m2mb_os_free(item);

        EXPECT_EQ(-1, brant_lwm2m_utils_nv_read_item(out, 3));
        EXPECT_EQ(-1, brant_lwm2m_utils_nv_write_model("x", 3));
        EXPECT_EQ(0, brant_lwm2m_utils_nv_deinit());
    });
}

TEST(AgentNetwork, ValuesFollowTheTechnology) {
    run([] {
        script("set rsrp -101\nset rsrq -11\nset snr 12\nset cell 4711\nset mcc 262\nset mnc 07");
        const struct {
            const char* rat;
            std::int32_t bearer, signal, quality, sinr;
        } kCases[] = {
            {"m1", 6, -101, 135, 26},
            {"nb1", 7, -101, 135, 26},
            {"lte", kNoValue, -101, 135, 26},
            {"wcdma", 2, kNoValue, kNoValue, 0},
        };
        for (const auto& one : kCases) {
            SCOPED_TRACE(one.rat);
            script(std::string("rat ") + one.rat);
            EXPECT_EQ(one.bearer, number(brant_lwm2m_utils_get_bearer));
            EXPECT_EQ(one.signal, number(brant_lwm2m_utils_get_radio_signal));
            EXPECT_EQ(one.quality, number(brant_lwm2m_utils_get_link_quality));
            EXPECT_EQ(one.sinr, number(brant_lwm2m_utils_get_sinr));
            EXPECT_EQ(0, brant_lwm2m_utils_get_srxlev());
            EXPECT_EQ(4711, number(brant_lwm2m_utils_get_cell_id));
        }
        EXPECT_EQ(262, number(brant_lwm2m_utils_get_smcc));
        EXPECT_EQ(7, number(brant_lwm2m_utils_get_smnc));
        for (const auto& [state, expected] :
             {std::pair("net roaming", true), {"net none", false}}) {
            script(state);
            bool is_registered = !expected;
            EXPECT_EQ(0, brant_lwm2m_utils_get_net_status(&is_registered));
            EXPECT_EQ(expected, is_registered);
        }
        std::int32_t* bearers = nullptr;
        int count = 0;
        ASSERT_EQ(0, brant_lwm2m_utils_get_available_bearers(&bearers, &count));
        EXPECT_EQ((std::vector<std::int32_t>{6}), std::vector(bearers, bearers + count));
        EXPECT_EQ(-1, brant_lwm2m_utils_get_available_bearers(&bearers, &count));
        m2mb_os_free(bearers);

        script("down nas");
        EXPECT_EQ(kNoValue, number(brant_lwm2m_utils_get_cell_id)) << "no stale value";
    });
}

TEST(AgentNetwork, EdrxAndTheServiceCentreAreReadBack) {
    run([] {
        EXPECT_EQ(0, brant_lwm2m_utils_set_edrx(10, 1, 0x35));
        EXPECT_EQ(0, brant_lwm2m_utils_set_edrx(11, 0, 0x12));
        setTaskLwm2mNetHandleEdrx(nullptr, 10, 0, 0);
        std::uint8_t is_enabled = 0, value = 0;
        EXPECT_EQ(0, brant_lwm2m_utils_get_edrx(10, &is_enabled, &value));
        EXPECT_EQ(std::pair(1, 0x35), std::pair(+is_enabled, +value));

        EXPECT_EQ(0, brant_lwm2m_utils_sms_set_sca("+4917000"));
        setTaskLwm2mSmsHandleSca(nullptr, "");
        char centre[kScaSize];
        int type = 0;
        EXPECT_EQ(0, brant_lwm2m_utils_sms_get_sca(centre, &type));
        EXPECT_STREQ("+4917000", centre);
        EXPECT_EQ(145, type);
    });
}

void set_clock_back(std::uint32_t seconds) {
    const int clock = m2mb_rtc_open("/dev/rtc0", 0);
    M2MB_RTC_TIMEVAL_T now;
    ASSERT_NE(-1, m2mb_rtc_ioctl(clock, M2MB_RTC_GET_TIMEVAL, &now));
    now.seconds -= seconds;
    ASSERT_NE(-1, m2mb_rtc_ioctl(clock, M2MB_RTC_SET_TIMEVAL, &now));
    m2mb_rtc_close(clock);
}

TEST(AgentContexts, OneIsAskedForOnceIn90SecondsAndReleasedOnlyByWhoAsked) {
    run_with_contexts([] {
        testing_agent::become(kAgentAtt);
        EXPECT_EQ(-1, brant_lwm2m_utils_pdp_activate(2));
        ASSERT_EQ(0, brant_lwm2m_utils_pdp_init());
        EXPECT_EQ(-1, brant_lwm2m_utils_pdp_activate(5));

        setTaskLwm2mPdpActivated(nullptr, 2, kPdpByAgent, Lwm2mCore_GetTickCountMs());
        set_clock_back(86'400);
        std::uint64_t now_ms = 0;
        brant_lwm2m_utils_rtc_now_ms(&now_ms);
        for (const bool comes_up : {false, true}) {
            sleep_s(50);
            EXPECT_EQ(0, brant_lwm2m_utils_pdp_activate(2));
            testing_dss::settle();
            EXPECT_EQ(comes_up, brant_lwm2m_utils_task_cid_active());
        }
        EXPECT_EQ(1, getTaskLwm2mCidNotify(nullptr));
        EXPECT_NE(0u, brant_lwm2m_utils_get_my_ip_by_class(2));
        std::uint64_t up_ms = 0, sent = 1, received = 1;
        EXPECT_EQ(0, brant_lwm2m_utils_get_pdp_action_time(2, kPdpActivated, &up_ms));
        EXPECT_EQ(100u, (up_ms - now_ms) / 10000 * 10);
        EXPECT_EQ(0, brant_lwm2m_utils_pdp_datavol_all_cids(nullptr, 6, &sent, &received));

        testing_pdp::Client user;
        user.activate(1);
        for (const int apn_class : {1, 2}) EXPECT_EQ(0, brant_lwm2m_utils_pdp_reset(apn_class));
        testing_dss::settle();
        EXPECT_TRUE(brant_lwm2m_utils_class_active(1));
        EXPECT_FALSE(brant_lwm2m_utils_class_active(2));
        EXPECT_EQ(0, brant_lwm2m_utils_pdp_deinit());
    });
}

TEST(AgentContexts, AModuleWithADefaultApnKeepsThatOfClass3) {
    run_with_contexts([] {
        testing_agent::become(kAgentVzw);
        ASSERT_EQ(0, brant_lwm2m_utils_pdp_init());
        ASSERT_EQ(0, brant_lwm2m_utils_set_apnname_by_class(3, "old"));
        EXPECT_EQ(-1, brant_lwm2m_utils_set_apnname_by_class(3, std::string(64, 'a').c_str()));
        EXPECT_EQ(0, brant_lwm2m_utils_update_apn_profile());
        EXPECT_EQ(1, brant_lwm2m_utils_count_apn_users("old", 32, 2));
        EXPECT_EQ(0, brant_lwm2m_utils_count_apn_users("old", 32, 3));
    });
}

TEST(AgentRadio, APeriodSwitchesItOffAndOnAgainWhateverHappensMeanwhile) {
    run([] {
        const struct {
            const char* trouble;  // after 50 s
            std::uint32_t off_s;  // at most
        } kCases[] = {
            {"", 75},
            {"fail dms 46 3", 85},
            {"fail dms 45 3", 85},
            {"down dms\nat 30 up dms", 110},
            {"lose dms 45", 120},
        };
        for (const auto& [trouble, off_s] : kCases) {
            SCOPED_TRACE(trouble);
            EXPECT_EQ(0, brant_lwm2m_utils_set_disable_radio_period(nullptr, 1));
            sleep_s(50);
            EXPECT_EQ(kRadioDisabled, brant_lwm2m_utils_check_disable_radio_state());
            EXPECT_EQ(1, radio_mode());
            set_clock_back(3600);
            script(trouble);
            sleep_s(off_s - 50);
            EXPECT_EQ(kNoRadioPeriod, brant_lwm2m_utils_check_disable_radio_state());
            EXPECT_EQ(0, radio_mode());
        }
        script("fail dms 46 3");
        EXPECT_EQ(-1, brant_lwm2m_utils_set_disable_radio_period(nullptr, 1));
        sleep_s(15);
        EXPECT_EQ(1, radio_mode()) << "asked again";
        script("fail dms 46 3");
        EXPECT_EQ(-1, brant_lwm2m_utils_set_disable_radio_period(nullptr, 0));
        sleep_s(15);
        EXPECT_EQ(0, radio_mode());
    });
}

TEST(AgentRadio, ASilentModemHoldsUpNoOtherTimer) {
    run([] {
        script("lose dms 45");
        EXPECT_EQ(0, brant_lwm2m_utils_begin_disable_radio_period(nullptr, 1));
        static bool has_expired = false;
        lwm2m::Timer* timer = nullptr;
        EXPECT_EQ(0, brant_lwm2m_utils_tmr_start(
                         &timer, 100, [](lwm2m::Timer*, void*) { has_expired = true; }, nullptr));
        sleep_s(1);
        EXPECT_TRUE(has_expired);
        EXPECT_EQ(0, brant_lwm2m_utils_tmr_stop(timer));
        sleep_s(120);
        EXPECT_EQ(kNoRadioPeriod, brant_lwm2m_utils_check_disable_radio_state());
    });
}

TEST(AgentMarkers, AResetLeavesTheDefaultTreeAndAnUpdateTheChosenServerToo) {
    const std::vector<std::string> kFiles = {"ATT/DEF/0_1", "ATT/CUR/0_1",  "ATT/BST/0_1",
                                             "ATT/0_0_STS", "ATT/custom/v", "BRN/CUR/0_1",
                                             "custom/v"};
    const auto left_after = [&](const std::string& marker) {
        for (const std::string& file : kFiles) put("lwm2m/" + file, "x");
        put("lwm2m/" + marker, "x");
        brant_lwm2m_utils_check_fw_updated(true, "ATT");
        std::string left;
        for (const std::string& file : kFiles) left += content("lwm2m/" + file) == "x" ? 'x' : '-';
        return left + (content("lwm2m/" + marker) == "x" ? " marker" : "");
    };
    run([&] {
        EXPECT_EQ("x----xx", left_after("ATT/factoryReset"));
        EXPECT_EQ("xxxxx--", left_after("BRN/factoryReset"));
        EXPECT_EQ("x--x---", left_after("fwUpdated"));
        put("lwm2m/ATT/CUR/folder/file", "x");
        EXPECT_EQ("x--x--- marker", left_after("fwUpdated"));
        EXPECT_EQ(-2, brant_lwm2m_utils_delete_new_dirs(std::string(114, 'a').c_str()));

        put("FOTA_SUCCESS", "");
        put("FOTA_LWM2M_CAR", "");
        for (const auto& [removed, stays] :
             {std::pair(kOwnUpdate, true), {kCarrierUpdate, false}}) {
            bool has_succeeded = !stays;
            EXPECT_EQ(0, brant_lwm2m_utils_fota_success_remove(removed));
            EXPECT_EQ(0, brant_lwm2m_utils_fota_success_check(&has_succeeded, kCarrierUpdate));
            EXPECT_EQ(stays, has_succeeded);
        }
        EXPECT_EQ("(none)", content("FOTA_SUCCESS"));
    });
}

TEST(AgentBuffers, KeepApplicationDataAndTheLastPosition) {
    run([] {
        const std::string bytes(513, 'b');
        Buffer copy;
        EXPECT_EQ(0, brant_lwm2m_utils_appdata_set(kDownlink, bytes.data(), 512, 9));
        EXPECT_EQ(-1, brant_lwm2m_utils_appdata_set(kDownlink, bytes.data(), 513, 9));
        EXPECT_EQ(-1, brant_lwm2m_utils_appdata_set(kDownlink, bytes.data(), 1, 10));
        EXPECT_EQ(-1, brant_lwm2m_utils_appdata_get(&copy, 9, kUplink));
        EXPECT_EQ(0, brant_lwm2m_utils_appdata_get(&copy, 9, kDownlink));
        EXPECT_EQ(512u, copy.length);
        brant_lwm2m_utils_generic_free(&copy);

        const M2MB_GNSS_POSITION_T* position = nullptr;
        ASSERT_EQ(0, brant_lwm2m_utils_gnss_get_location(&position));
        EXPECT_EQ(0, position->latitude_valid);
        M2MB_GNSS_POSITION_T report{};
        report.horizontal_speed = 3;
        report.vertical_speed = 4;
        brant_lwm2m_utils_gnss_cb(nullptr, 0, sizeof report, &report);
        ASSERT_EQ(0, brant_lwm2m_utils_gnss_get_location(&position));
        EXPECT_EQ(5, position->third_component);
    });
}

}  // namespace
