#include "dataservices/iot_app/lwm2m/config/config.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "core/kernel/testing.h"
#include "core/services/msg/testing.h"
#include "core/storage/efs/testing.h"
#include "dataservices/iot_app/lwm2m/support/support.h"
#include "platform/flash/testing.h"

namespace {

using namespace lwm2m_client;
using namespace std::string_literals;
using testing_efs::put;
using List = std::vector<std::uint32_t>;

void run(const std::function<void()>& body) {
    const testing_flash::Folder folder;
    testing_kernel::run(body);
}

int configure(const std::string& text) {
    put(kConfigFile, text);
    return lwm2m_read_cfg();
}

List retries() { return {cfg_info.retry_list, cfg_info.retry_list + cfg_info.retry_count}; }

TEST(Config, TakesGoodValuesAndDefaultsForTheRest) {
    run([] {
        ASSERT_EQ(lwm2m_read_cfg(), 0);
        EXPECT_EQ(retries(), (List{30, 60, 120, 240, 480}));
        EXPECT_TRUE(cfg_info.enable_psm && cfg_info.ip_allowed && cfg_info.non_ip_allowed);

        ASSERT_EQ(configure("x {APN=meter;\r\n\tIP_FAMILY=V4v6; VERSION=1.1;BINDINGS=NonIP;"
                            "ENABLE_PSM=0;AWAKE_AFTER_PMIN=7;ACK_TIMEOUT=-1;LIFETIME_DELTA=3;"
                            "REG_EP_NAME=10;BOOTSTRAP_EP_NAME=9;MAX_BOOTSTRAP_WAIT_TIME=300;"
                            "CONNECTION_COUNT=0;SESSION_TIMEOUT=4294967396;ack_timeout=1;\n} y"),
                  0);
        EXPECT_STREQ(cfg_info.apn, "meter");
        EXPECT_EQ(cfg_info.ip_family, kDualIp);
        EXPECT_EQ(cfg_info.version, 1.1f);
        EXPECT_TRUE(!cfg_info.ip_allowed && cfg_info.non_ip_allowed);
        EXPECT_TRUE(!cfg_info.enable_psm && cfg_info.awake_after_pmin);
        EXPECT_EQ((List{cfg_info.ack_timeout, cfg_info.lifetime_delta, cfg_info.reg_ep_name,
                        cfg_info.bootstrap_ep_name, cfg_info.max_bootstrap_wait_time,
                        cfg_info.connection_count, cfg_info.session_timeout}),
                  (List{60, 5, 4, 9, 44, 5, 60}));

        ASSERT_EQ(configure("{VERSION=1.2;APN=" + std::string(65536, 'a') + ";}"), 0);
        EXPECT_EQ(cfg_info.version, 1.0f);
        EXPECT_EQ(cfg_info.apn, std::string(63, 'a'));
    });
}

TEST(Config, ABrokenFileLeavesAllDefaults) {
    run([] {
        for (const std::string& text :
             {"{}"s, "ACK_TIMEOUT=5;"s, "{ACK_TIMEOUT=5;"s, "}{ACK_TIMEOUT=5;"s,
              "{ACK_TIMEOUT=5;APN=x}"s, "{ACK_TIMEOUT=5;APN;X=1;}"s, "{ACK_TIMEOUT=5;\0}"s}) {
            EXPECT_EQ(configure(text), 0) << text;
            EXPECT_EQ(cfg_info.ack_timeout, 60u) << text;
        }
    });
}

TEST(Config, RetryTimesGrowUpToTheirLimit) {
    run([] {
        configure(
            "{RETRY_TIMEOUT=100;RETRY_EXPONENT_VAL=3;MAX_RETRY_TIMEOUT=500;MAX_NO_RETRIES=4;}");
        EXPECT_EQ(retries(), (List{100, 300, 500, 500}));
        configure(
            "{RETRY_TIMEOUT=65536;RETRY_EXPONENT_VAL=65536;MAX_RETRY_TIMEOUT=4000000000;"
            "MAX_NO_RETRIES=2;}");
        EXPECT_EQ(retries(), (List{65536, 4000000000}));
        configure("{MAX_NO_RETRIES=4000000000;}");
        EXPECT_EQ(cfg_info.retry_count, 128u);
        EXPECT_EQ(configure("{MAX_NO_RETRIES=0;ACK_TIMEOUT=5;}"), -1);
        EXPECT_EQ(cfg_info.ack_timeout, 5u);
    });
}

TEST(Config, NeverLogsTheSecret) {
    run([] {
        std::string log;
        testing_msg::capture(&log);
        configure("{APN=meter;APN_SECRET=hush;}");
        log_config();
        testing_msg::capture(nullptr);
        EXPECT_STREQ(cfg_info.apn_secret, "hush");
        EXPECT_NE(log.find("in config file: APN=meter"), log.npos);
        EXPECT_EQ(log.find("hush"), log.npos);
    });
}

TEST(CarrierFile, GivesAllItsEntriesOrNone) {
    const std::pair<std::string, const char*> kCases[] = {
        {"APN_NAME=b\r\nSHORT_SERVER_ID1=102\r\nAPN_CLASS=2\nBS_IF_REG_FAILS=1\nIP_FAMILY=V6\n"
         "BINDINGS=ip\n;\nAPN_NAME=a\nX=1\nSHORT_SERVER_ID1=101\n;\nSHORT_SERVER_ID1=103\n",
         "101 a class 3 family 2 ip nonip; 102 b class 2 family 3 ip bootstraps; "},
        {"SHORT_SERVER_ID1=101\nAPN_NAME=lost;", "101  class 3 family 2 ip nonip; "},
        {"SHORT_SERVER_ID1=101\n;APN_NAME=a\n;", ""},
        {"SHORT_SERVER_ID1=1\nAPN_NAME=a\n;SHORT_SERVER_ID1=2\nAPN_NAME=a\nBINDINGS=nonip\n;", ""},
        {"SHORT_SERVER_ID1=101\n\0;"s, ""},
        {"SHORT_SERVER_ID1=101\nAPN_NAME=" + std::string(65536, 'a') + "\n;", ""},
    };
    run([&] {
        lwm2m_read_cfg();
        for (const auto& [text, expected] : kCases) {
            put(kCarrierFile, text);
            apn_cfg* const list = read_carrier_file();
            std::string shown;
            for (const apn_cfg* entry = list; entry != nullptr; entry = entry->next) {
                shown += std::to_string(entry->id) + " " + entry->apn + " class " +
                         std::to_string(entry->apn_class) + " family " +
                         std::to_string(entry->ip_family) + (entry->ip_allowed ? " ip" : "") +
                         (entry->non_ip_allowed ? " nonip" : "") +
                         (entry->bootstrap_if_registration_fails ? " bootstraps; " : "; ");
                EXPECT_EQ(entry->retry_count, 5u);
            }
            EXPECT_EQ(shown, expected);
            lwm2m_idlist_free(list);
        }
    });
}

}  // namespace
