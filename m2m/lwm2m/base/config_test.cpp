#include "m2m/lwm2m/base/testing.h"

namespace {

using namespace lwm2m;
using testing_agent::content;
using testing_agent::free_heap;
using testing_agent::put;
using testing_agent::run;

Config load(const std::string& text) {
    put("lwm2m/a.ini", text);
    Config config;
    config.dm_lifetime = 1;
    brant_lwm2m_appconfig_load(&config, "lwm2m/a.ini");
    return config;
}

TEST(AgentConfig, IsWrittenBackAsItWasLoaded) {
    run([] {
        const std::string identity(128, 'i');
        Config config = load(
            "\xEF\xBB\xBF[GENERAL]\r\nOPERATOR=ATT\r\nCOLOUR=red\r\nIDENTITY = " + identity +
            "\r\nAPN_CLASS:4\r\nDTLS_ENABLED=0\r\n" + "[SECURITY_OBJECT]\nBOOT_SERVER_INST=300\n" +
            "[SERVER_OBJECT]\nDM_DEFAULT_MAX_PERIOD=-1\nDM_LIFETIME=300");
        EXPECT_EQ(kForAtt, config.customization);
        EXPECT_EQ(identity, config.identity);

        Config changed = config;
        std::strcpy(changed.misc_dev_type, "not written");
        ASSERT_EQ(0, brant_lwm2m_appconfig_write(&changed, "b.ini"));
        EXPECT_EQ("[GENERAL]\r\nDTLS_ENABLED=0\r\nAPN_CLASS=4\r\nOPERATOR=ATT\r\nIDENTITY=" +
                      identity + "\r\n[SECURITY_OBJECT]\r\nBOOT_SERVER_INST=300\r\n" +
                      "[SERVER_OBJECT]\r\nDM_DEFAULT_MAX_PERIOD=4294967295\r\n",
                  content("b.ini"));
        EXPECT_EQ(config, load(content("b.ini")));
        EXPECT_EQ(-2, brant_lwm2m_appconfig_write(&config, "none/b.ini"));
        EXPECT_EQ(0, brant_lwm2m_appconfig_remove("b.ini"));
        EXPECT_EQ(-1, brant_lwm2m_appconfig_remove("b.ini"));

        std::memset(static_cast<void*>(&changed), 'x', sizeof changed);
        EXPECT_EQ(0, brant_lwm2m_appconfig_write(&changed, "b.ini")) << "the longest there is";
    });
}

TEST(AgentConfig, ConvertsValues) {
    run([] {
        const std::pair<const char*, int> kAlerts[] = {
            {"300", 44}, {"many", 12}, {"", 12}, {"010", 10}, {"4294967296", 12}, {"7 ; few", 7}};
        for (const auto& [text, value] : kAlerts) {
            EXPECT_EQ(value,
                      load(std::string("[GENERAL]\nDTLS_MAX_ALERTS=") + text).dtls_max_alerts)
                << text;
        }
        EXPECT_EQ(12, load("[POWER]\nDTLS_MAX_ALERTS=1").dtls_max_alerts);
        EXPECT_STREQ("onetwo", load("[GENERAL]\nEP_NAME=one\n  two\n").ep_name);
        const Config other = load("[GENERAL]\nOPERATOR=TESTFESTIVAL");
        EXPECT_STREQ("TESTFESTIV", other.operator_name);
        EXPECT_EQ(kForVzw, other.customization);

        constexpr char kOwn[] = "[GENERAL]\nOPERATOR=BRANT\nAPN_CLASS_BRN_VZW=6";
        EXPECT_EQ(2, load(kOwn).apn_class);
        brant_lwm2m_set_operator_agent("VZW");
        EXPECT_EQ(6, load(kOwn).apn_class);
    });
}

TEST(AgentConfig, ABadFileGivesTheDefaults) {
    run([] {
        std::string binary;
        for (int byte = 0; byte < 4096; ++byte) binary += static_cast<char>(byte * 37);
        load("");
        const std::uint32_t before = free_heap();
        for (const std::string& text : {std::string(), std::string("[GENERAL]\nAGENT_I"), binary,
                                        std::string(M2MB_OS_HEAP_SIZE + 1, 'x')}) {
            EXPECT_EQ(Config{}, load(text)) << text.size();
        }
        EXPECT_EQ(before, free_heap());
        testing_agent::Trace trace;
        Config config;
        brant_lwm2m_appconfig_blank(&config);
        EXPECT_EQ(0, config.agent_id + config.operator_name[0] + config.pw_release_time);
        brant_lwm2m_appconfig_load(&config, "none.ini");
        EXPECT_EQ(Config{}, config);
        EXPECT_TRUE(trace.had("Can't load none.ini, default values will be used! (-1)"));
    });
}

TEST(AgentConfig, NoSecretIsTraced) {
    run([] {
        testing_agent::Trace trace;
        const Config config = load("[GENERAL]\nSECRET=hunter2\nEP_NAME=me");
        brant_lwm2m_appconfig_dump(&config);
        savePskForDiagSrvVzw("hunter2", std::string(40, 'i').c_str());
        char psk[kPskSize], identity[kDiagIdentitySize];
        getPskForDiagSrvVzw(psk);
        getIdentityForDiagSrvVzw(identity);
        EXPECT_STREQ("hunter2", psk);
        EXPECT_EQ(std::string(32, 'i'), identity);
        EXPECT_EQ(std::string::npos, trace.text.find("hunter2"));
        EXPECT_TRUE(trace.had("Config EP_NAME=me\n----- Config EP_ID=0\n"));
    });
}

}  // namespace
