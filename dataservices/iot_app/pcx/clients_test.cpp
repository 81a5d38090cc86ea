// What device information does not reach; its own tests read the rest through these clients.
#include "dataservices/iot_app/pcx/clients.h"

#include <gtest/gtest.h>

#include "core/services/msg/testing.h"
#include "dataservices/iot_app/dss/testing.h"
#include "platform/modem/idl/wds.h"
#include "platform/modem/idl/wms.h"

namespace {

using testing_dss::script;

std::string text(char* given) {
    const heap::Ptr<char> owned(given);
    return given != nullptr ? given : "none";
}

// Two services tell of one change, in either order: the notices of each are kept apart.
std::string told, told_by_dsd;

void run(const std::function<void()>& body) {
    testing_dss::run([&] {
        for (const auto init : {iotapp_pcx_dms_init, iotapp_pcx_nas_init, iotapp_pcx_uim_init,
                                iotapp_pcx_wds_init, iotapp_pcx_dsd_init, iotapp_pcx_wms_init}) {
            ASSERT_EQ(init(), 0);
        }
        iotapp_pcx_listeners.nas_status = [](int status) {
            status ? told_by_dsd += "service " : told += "none ";
        };
        iotapp_pcx_listeners.notify = [](const device_info_record& record) {
            (record.id == kInfoNetworkBearer ? told_by_dsd : told) +=
                std::to_string(record.id) + "=" +
                (record.type == kInfoText ? record.text
                 : record.boolean         ? "yes"
                                          : "no") +
                " ";
        };
        body();
    });
}

TEST(Clients, StayOpenUntilTheirLastUserHasGone) {
    run([] {
        iotapp_pcx_dms_init();
        iotapp_pcx_dms_release();
        EXPECT_EQ(text(get_device_model_number()), "NX510");
        script("fail dms 34 23");
        EXPECT_EQ(text(get_device_model_number()), "none");
        iotapp_pcx_dms_release();
        EXPECT_EQ(text(get_device_model_number()), "none");
        script("down dms");
        EXPECT_EQ(iotapp_pcx_dms_init(), -1);
    });
}

TEST(Clients, OpenAgainWhenTheModemsServicesRestart) {
    run([] {
        ASSERT_EQ(register_psm_cfg_change() | wms_set_mt_report(), 0);
        for (const std::string service : {"dms", "nas", "uim", "wds", "dsd", "wms"}) {
            script("down " + service);
            script("up " + service);
        }
        EXPECT_EQ(text(get_device_model_number()), "NX510");
        EXPECT_EQ(uim_get_sim_state(), 7);
        EXPECT_EQ(iotapp_pcx_wds_get_profile_id("app"), 4);
        EXPECT_EQ(told_by_dsd, "service service ") << "who waits for it may have missed the news";
        told = "";

        script("send dms 103 1104003C000000120400100E0000\nset sms passed\nsms 123 hello");
        EXPECT_EQ(told, "48=60 47=3600 ");
        EXPECT_TRUE(iotapp_pcx_take_sms().held);
        told = told_by_dsd = "";
        script("rat gsm\nnet roaming");
        EXPECT_NE(told.find("30=yes"), std::string::npos);
        EXPECT_NE(told_by_dsd.find("35=0"), std::string::npos);
    });
}

TEST(Clients, TellWhatChangedWhileTheModemsServiceWasAway) {
    run([] {
        ASSERT_EQ(register_psm_cfg_change() | wms_set_mt_report(), 0);
        const struct {
            const char* steps;
            const char* notice;
        } kCases[] = {
            {"down nas\nnet none\nup nas", "none "},
            {"net roaming\ndown nas\nnet home\nup nas", "30=no "},
            {"down dsd\nrat gsm\nup dsd", "35=0 "},
            {"down nas\nfail nas 3 93\nup nas\nat 5 net none", "none "},
            {"net home\ndown dsd\nlose dsd 37\nup dsd\nat 9 rat lte", "35=6 "},
            // Before the modem has agreed to report it.
            {"net none\ndown dsd\nat 1 net home\nat 2 up dsd", "service "},
            {"net none\ndown dsd\nfail dsd 37 93\nup dsd\nat 0.5 net home", "service "},
            {"net roaming\ndown nas\nfail nas 3 93\nup nas\nat 0.5 net home", "30=no "},
            {"down dms\nfail dms 3 93\nup dms", "47=3600 "},
        };
        for (const auto& [steps, notice] : kCases) {
            told = told_by_dsd = "";
            script(steps);
            testing_kernel::sleep_ms(10'000);
            EXPECT_NE((told + told_by_dsd).find(notice), std::string::npos) << steps << "\n"
                                                                            << told << told_by_dsd;
        }
        script("down wms\nfail wms 1 93\nup wms\nat 5 set sms passed\nat 5 sms 123 hello");
        testing_kernel::sleep_ms(6000);
        EXPECT_TRUE(iotapp_pcx_take_sms().held);
    });
}

TEST(Clients, OpenWhenTheModemsServiceComesLate) {
    testing_dss::run([] {
        static std::string heard;
        iotapp_pcx_listeners.nas_status = [](int status) {
            heard += status ? "service " : "none ";
        };
        script("down nas\ndown dms\nat 25 up nas\nat 30 up dms");
        EXPECT_EQ(iotapp_pcx_nas_init(), -1);
        EXPECT_EQ(iotapp_pcx_dms_init(), -1);
        EXPECT_EQ(text(get_device_model_number()), "none");
        testing_kernel::sleep_ms(15'000);
        EXPECT_EQ(heard, "service ");
        EXPECT_EQ(text(get_device_model_number()), "NX510");
    });
}

TEST(Clients, TurnIndicationsIntoNotices) {
    run([] {
        ASSERT_EQ(register_psm_cfg_change(), 0);
        const std::pair<const char*, const char*> kSteps[] = {
            {"net roaming", "49=2 30=yes 12=001 13=01 17=27447297 service "},
            {"net home", "49=2 30=no 12=001 13=01 17=27447297 service "},
            {"set rssi -80", "10=-80 36=-9 "},
            {"send nas 83 100200F401", ""},
            {"net none", "49=2 none "},
            {"send nas 78", ""},
            {"rat gsm\nnet home", "none 12=001 13=01 17=27447297 35=0 service "},
            {"send nas 83 100200F401", "36=5 "},
            {"send nas 83 100100F4", ""},
            {"send wds 1 1601000717010007", "37=0 38=0 "},
            {"send dms 103 1104003C000000120400100E0000", "48=60 47=3600 "},
        };
        for (const auto& [step, notices] : kSteps) {
            script(step);
            EXPECT_EQ(std::exchange(told, "") + std::exchange(told_by_dsd, ""), notices) << step;
        }
    });
}

TEST(Clients, FollowTheServingTechnology) {
    run([] {
        lwm2m_connectivity record{};
        std::uint32_t missing = 99;
        script("set mnc 123\nset zone -4\nrat nb1");
        m2m_get_connectivity_info(&record, &missing);
        EXPECT_EQ(missing, 0u);
        EXPECT_EQ(std::tuple(record.signal_strength, record.link_quality, record.cell_id,
                             record.mcc, record.mnc),
                  std::tuple(-65, -9, 27447297u, 1, 123));
        EXPECT_EQ(iotapp_pcx_network().lte_mode, kBearerNbIot);
        std::uint8_t summer;
        EXPECT_EQ(pcx_nas_get_network_time(&summer), -60);

        script("rat m1\nfail nas 79 23");
        EXPECT_EQ(iotapp_pcx_network().lte_mode, kBearerLteFdd);
        m2m_get_connectivity_info(&record, &missing);
        EXPECT_EQ(missing, 3u);
        script("fail nas 77 23");
        m2m_get_connectivity_info(&record, &missing);
        EXPECT_EQ(missing, 0xEu);

        script("rat gsm");
        EXPECT_EQ(nas_get_ue_info("TAC"), -1);
        EXPECT_EQ(nas_get_ue_info("LAC"), 1);
        EXPECT_EQ(nas_get_signal_strength("RSRQ"), nas_get_rxqual_gsm());
        EXPECT_EQ(dsd_get_network_bearer(&record), 0);
        EXPECT_EQ(record.network_bearer, kBearerGsm);
    });
}

TEST(Clients, SetPagingAndAttachment) {
    run([] {
        std::uint8_t edrx = 0;
        EXPECT_EQ(nas_set_edrx_params(0x29), 0);
        EXPECT_EQ(nas_get_edrx_params(&edrx), 0);
        EXPECT_EQ(edrx, 0x29);
        script("rat nb1");
        nas_get_edrx_params(&edrx);
        EXPECT_NE(edrx, 0x29) << "each mode has its own";

        const std::uint32_t one = 1;
        EXPECT_EQ(pcx_nas_set_sys_sel_pref(kInfoDetach, 1, &one), -2);
        EXPECT_EQ(pcx_nas_set_sys_sel_pref(kInfoDetach, 0, nullptr), 0);
        EXPECT_EQ(iotapp_pcx_get_service_status(), 0);
        EXPECT_EQ(pcx_nas_set_sys_sel_pref(kInfoAttach, 0, nullptr), 0);
        EXPECT_EQ(iotapp_pcx_get_service_status(), 1);
    });
}

TEST(Clients, HoldOrReadAShortMessage) {
    run([] {
        static int arrived;
        ASSERT_EQ(wms_set_mt_report(), 0);
        script("set sms passed\nsms 123 hello");
        const iotapp_sms sms = iotapp_pcx_take_sms();
        EXPECT_TRUE(sms.held) << "also without a listener";
        EXPECT_EQ(sms.acknowledge, 0);
        EXPECT_EQ(wms_send_mt_ack(), 0);

        iotapp_pcx_listeners.sms_arrived = [] { ++arrived; };
        iotapp_pcx_listeners.sms_decode_msg = [](const std::uint8_t*, std::uint32_t length,
                                                 std::uint8_t**, bool starts_with_tpdu) {
            return starts_with_tpdu ? -1 : static_cast<int>(length);
        };
        script("set sms stored\nsms 123 hello");
        EXPECT_EQ(iotapp_pcx_take_sms().acknowledge, 1);
        EXPECT_GT(pcx_wms_raw_read_msg(), sms.length) << "with the centre's address";

        arrived = 0;
        script("set sms passed\nsms 123 first\nsms 123 second");
        const iotapp_sms first = iotapp_pcx_take_sms();
        EXPECT_EQ(wms_send_mt_ack(), 0);
        EXPECT_EQ(arrived, 3) << "one more waits";
        EXPECT_GT(iotapp_pcx_take_sms().transaction, first.transaction);
        EXPECT_EQ(wms_send_mt_ack(), 0);
        EXPECT_FALSE(iotapp_pcx_take_sms().held);

        arrived = 1;
        std::string log;
        testing_msg::capture(&log);
        script("send wms 1 110701000100000006FF" + std::string(512, '0'));
        testing_msg::capture(nullptr);
        EXPECT_FALSE(iotapp_pcx_take_sms().held);
        EXPECT_EQ(arrived, 1);
        EXPECT_NE(log.find("cannot be > 255"), std::string::npos);

        EXPECT_EQ(wms_set_smsc_address(std::string(22, '1').c_str()), -1);
        EXPECT_EQ(wms_set_smsc_address("+4912345"), 0);
        EXPECT_EQ(text(wms_get_smsc_address()), "+4912345");
    });
}

// Else the network sends the message again.
TEST(Clients, AcknowledgeAShortMessageTheWayItCame) {
    static std::string ways;
    struct Modem : modem::Service {
        Modem() : Service(kWmsService) {
            on(kWmsEventReport, [](modem::Client& client, const wms_event_report_req&) {
                client.want(kWmsEventReport);
            });
            on(kWmsAcknowledge, [](const wms_acknowledge_req& in, wms_acknowledge_resp&) {
                ways += in.over_ims_present ? std::to_string(in.over_ims) : "-";
            });
        }
        void pass(bool is_over_ims) {
            wms_event_report_ind report{};
            report.passed_present = 1;
            report.over_ims_present = report.over_ims = is_over_ims;
            indicate(kWmsEventReport, report);
        }
    };
    run([] {
        modem::find_service(pcx_idl_service_id(kWmsService))->down();
        auto& modem = *new Modem;
        modem.up();
        testing_kernel::sleep_ms(1000);
        ASSERT_EQ(wms_set_mt_report(), 0);
        for (const bool is_over_ims : {true, false}) {
            modem.pass(is_over_ims);
            testing_kernel::sleep_ms(100);
            EXPECT_TRUE(iotapp_pcx_take_sms().held);
            EXPECT_EQ(wms_send_mt_ack(), 0);
        }
        EXPECT_EQ(ways, "1-");
    });
}

TEST(Clients, CreateChangeAndDeleteProfiles) {
    run([] {
        wds_profile_request request{};
        std::strcpy(request.apn, "meter");
        request.enabled = true;
        request.pdp_type = request.matching_pdp_type = kWdsPdpIpv4;
        ASSERT_EQ(wds_set_profile_params(&request), 0);
        EXPECT_EQ(iotapp_pcx_wds_get_profile_id("meter"), 6);
        EXPECT_EQ(wds_set_profile_params(&request), kPcxErrorBadArgument);

        request.single_family = true;
        EXPECT_EQ(wds_profile_request_238(&request), 0);
        EXPECT_EQ(wds_set_profile_apn(6, "gauge"), 0);
        EXPECT_EQ(wds_profile_request_239(kWdsPdpIpv4, "gauge"), kPcxErrorNoSuchProfile);
        EXPECT_EQ(wds_profile_request_239(kWdsPdpIpv4v6, "gauge"), 0);
        EXPECT_EQ(iotapp_pcx_wds_get_profile_id("gauge"), -1);
        EXPECT_EQ(wds_set_profile_apn(1, std::string(151, 'a').c_str()), -1);
    });
}

}  // namespace
