// Each of the modem's services comes late, restarts, and then answers late, not at all or with a
// refusal. A minute later what its users see works again, and meanwhile the AT port answers as
// ever.
//
// A row is a service, and what shows that its users have all that they need.
#include <gtest/gtest.h>

#include <span>

#include "m2m/m2mb/atp/testing.h"
#include "m2m/m2mb/gnss/gnss.h"
#include "m2m/m2mb/info/info.h"
#include "m2m/m2mb/net/net.h"
#include "m2m/m2mb/sms/sms.h"
#include "m2m/m2mb/sys/sys.h"

namespace {

using testing_atp::host;
using testing_atp::script;
using testing_kernel::sleep_ms;

bool answers(const char* command, const char* text) {
    return host.talk(command, 500).find(text) != std::string::npos;
}

// ---- Events of handles that stay open all the time

int events;

template <typename Handle, typename Size>
void count(Handle*, std::uint32_t, Size, const void*, void*) {
    ++events;
}

bool is_told(const char* steps) {
    events = 0;
    script(steps);
    sleep_ms(500);
    return events != 0;
}

bool registration_is_told() {
    static M2MB_NET_T* net;
    if (net == nullptr) {
        EXPECT_EQ(1, m2mb_net_init(&net, count<M2MB_NET_T, std::uint32_t>, nullptr));
        EXPECT_EQ(1, m2mb_net_enable_ind(net, M2MB_NET_REGISTRATION_IND, 1));
    }
    return is_told("net none") && is_told("net home");
}

bool messages_come() {
    static M2MB_SMS_T* sms;
    if (sms == nullptr) {
        EXPECT_EQ(1, m2mb_sms_init(&sms, count<M2MB_SMS_T, std::uint16_t>, nullptr));
        EXPECT_EQ(1, m2mb_sms_enable_ind(sms, M2MB_SMS_INCOMING_IND, 1));
    }
    return is_told("sms 123 hello");
}

bool mode_is_told() {
    static M2MB_SYS_T* sys;
    if (sys == nullptr) {
        EXPECT_EQ(1, m2mb_sys_init(&sys, count<M2MB_SYS_T, std::uint16_t>, nullptr));
    }
    events = 0;
    return answers("AT+CFUN=4\r", "OK") && answers("AT+CFUN=1\r", "OK") && events != 0;
}

bool positions_come() {
    static M2MB_GNSS_T* gnss;
    if (gnss == nullptr) {
        EXPECT_EQ(1, m2mb_gnss_init(&gnss, count<M2MB_GNSS_T, std::uint32_t>, nullptr));
        EXPECT_EQ(1, m2mb_gnss_enable(gnss, M2MB_GNSS_SERVICE_POSITION_REPORT));
        EXPECT_EQ(1, m2mb_gnss_start(gnss));
    }
    events = 0;
    sleep_ms(4000);
    return events != 0;
}

bool card_is_read() {
    static M2MB_INFO_T* info;
    if (info == nullptr) {
        EXPECT_EQ(1, m2mb_info_init(&info));
    }
    const char* text = nullptr;
    return m2mb_info_get(info, M2MB_INFO_ICCID, &text) == 1;
}

// ----

struct Service {
    const char* name;
    int renewal;  // the message that its users send first; -1: none
    bool (*works)();
};
constexpr Service kServices[] = {
    {"m2m", 0, [] { return answers("AT+CSQ\r", "+CSQ: "); }},
    {"nas", 3, registration_is_told},
    {"wms", 0x47, messages_come},
    {"dms", 1, mode_is_told},
    {"loc", 33, positions_come},
    {"uim", -1, card_is_read},
};

TEST(Restarts, EndWithEveryServiceAtWorkAgain) {
    testing_atp::run([](M2MB_ATP_T*) {
        for (const Service& service : kServices) {
            EXPECT_TRUE(service.works()) << service.name;
            const std::string name = service.name, down = "down " + name + '\n',
                              up = "\nup " + name,
                              first = name + ' ' + std::to_string(service.renewal);
            const std::string mishaps[] = {
                down + "at 25 up " + name,
                down + "up " + name,
                down + "up " + name + "\nat 0.5 down " + name + "\nat 0.8 up " + name,
                down + "lose " + first + up,
                down + "late " + first + " 1500" + up,
                down + "fail " + first + " 93" + up,
            };
            constexpr std::size_t kWithoutRenewal = 3;
            for (const std::string& mishap : std::span(mishaps).first(
                     service.renewal < 0 ? kWithoutRenewal : std::size(mishaps))) {
                script(mishap.c_str());
                for (int second = 0; second < 60; ++second) {
                    EXPECT_NE(host.talk("AT\r", 100).find("OK"), std::string::npos) << mishap;
                    sleep_ms(900);
                }
                EXPECT_TRUE(service.works()) << mishap;
            }
        }
    });
}

}  // namespace
