// Each service of the modem comes late, restarts, and then answers late, not at all or with a
// refusal. Within a minute all that its users have of it works again, and meanwhile the AT port and
// the events of the network answer as ever.
#include <random>

#include "core/services/time/time.h"
#include "dataservices/iot_app/dss/dss.h"
#include "image/testing/living.h"
#include "m2m/m2mb/info/info.h"
#include "m2m/m2mb/net/net.h"
#include "m2m/m2mb/sms/sms.h"
#include "m2m/m2mb/sys/sys.h"
#include "platform/log/log.h"
#include "platform/modem/idl/at.h"
#include "platform/modem/idl/dfs.h"
#include "platform/modem/idl/dms.h"
#include "platform/modem/idl/dpm.h"
#include "platform/modem/idl/dsd.h"
#include "platform/modem/idl/loc.h"
#include "platform/modem/idl/m2m.h"
#include "platform/modem/idl/nas.h"
#include "platform/modem/idl/nipd.h"
#include "platform/modem/idl/pdc.h"
#include "platform/modem/idl/time.h"
#include "platform/modem/idl/tmd.h"
#include "platform/modem/idl/uim.h"
#include "platform/modem/idl/wda.h"
#include "platform/modem/idl/wds.h"
#include "platform/modem/idl/wms.h"
#include "platform/modem/services/calls.h"
#include "platform/modem/services/clock.h"
#include "platform/modem/services/testing.h"

namespace {

using testing_kernel::sleep_ms;
using testing_modem::run;

// A data call that is made for one packet.
class Call {
  public:
    Call(const char* apn, std::uint8_t parameter, int value)
        : handle_(dss_wrap_get_data_srvc_hndl(note, this)) {
        const dss_value name{apn, int(std::strlen(apn))}, kind{nullptr, value};
        EXPECT_EQ(0, dxi_DSS_Set_Data_Call_Param(handle_, kDssApn, &name));
        EXPECT_EQ(0, dxi_DSS_Set_Data_Call_Param(handle_, parameter, &kind));
    }

    bool works(bool (*passes)(const Call&)) {
        is_up_ = has_data = false;
        dxi_DSS_Start_Data_Call(handle_);
        sleep_ms(500);
        const bool passed = is_up_ && passes(*this);
        dxi_DSS_Stop_Data_Call(handle_);
        sleep_ms(300);
        return passed;
    }
    operator dss_handle() const { return handle_; }

    bool has_data = false;

  private:
    static void note(dss_handle, void* self, dss_event event, dss_payload* payload) {
        Call& call = *static_cast<Call*>(self);
        call.is_up_ |= event == DSS_EVT_NET_IS_CONN;
        call.has_data |= payload->data != nullptr;
    }

    const dss_handle handle_;
    bool is_up_ = false;
};

class Users {
  public:
    explicit Users(testing_image::Living& living) : living_(living) {
        EXPECT_EQ(1, m2mb_net_init(&net_, count<M2MB_NET_T, std::uint32_t>, &cells_));
        EXPECT_EQ(1, m2mb_net_enable_ind(net_, M2MB_NET_REGISTRATION_IND, 1));
        EXPECT_EQ(1, m2mb_sms_init(&sms_, count<M2MB_SMS_T, std::uint16_t>, &messages_));
        EXPECT_EQ(1, m2mb_sms_enable_ind(sms_, M2MB_SMS_INCOMING_IND, 1));
        EXPECT_EQ(1, m2mb_info_init(&info_));
        log_capture(&log_);
    }
    ~Users() { log_capture(nullptr); }

    void expect_all_at_work_after(const std::string& steps, int seconds) {
        run("temperature 0 20");
        // The store has room for few messages.
        EXPECT_TRUE(living_.answers("AT+CMGD=1,4\r", "OK", 1000));
        set_the_clock();
        log_.clear();
        run(steps + "temperature 0 4");  // of which the modem must hear
        for (int second = 0; second < seconds; ++second) expect_no_delay(steps);
        reports_ = scripted::Broker::reports;
        told_ = living_.agent_server.notifications;
        changed_ = living_.client_server.notifications;
        // With the first answer to every message gone, some operations fail more than once, and the
        // start of a call lasts two minutes.
        const bool has_answers =
            steps.find("lose") == steps.npos && steps.find("fail") == steps.npos;
        const int patience = has_answers ? 60 : 150;
        std::map<std::string, std::function<bool()>> left = users_;
        for (int second = 0; second < patience && !left.empty(); ++second) {
            expect_no_delay(steps);
            std::erase_if(left, [](const auto& user) { return user.second(); });
        }
        for (const auto& user : left) ADD_FAILURE() << user.first << " after\n" << steps;
    }

  private:
    template <typename Handle, typename Size>
    static void count(Handle*, std::uint32_t, Size, const void*, void* events) {
        ++*static_cast<int*>(events);
    }

    bool tells(const std::string& step, int& events) {
        const int before = events;
        run(step);
        sleep_ms(100);
        return events != before;
    }
    bool tells_the_cell() { return tells("set cell " + std::to_string(++cell_), cells_); }

    // A second.
    void expect_no_delay(const std::string& steps) {
        EXPECT_TRUE(living_.answers("AT\r", "OK", 100)) << steps;
        EXPECT_TRUE(steps.find("down nas") != steps.npos || tells_the_cell()) << steps;
        sleep_ms(800);
    }

    static void set_the_clock() {
        time_julian_type now;
        time_get_julian(&now);
        now.minute = (now.minute + 1) % 60;
        EXPECT_TRUE(time_set_julian(&now));
    }
    static bool agree_on_the_time() {
        const auto ahead = modem::module_time() - modem::network_time();
        const std::chrono::milliseconds own(time_genoff_get_offset(kTimeBaseTod));
        return abs(ahead - own) < std::chrono::milliseconds(20);
    }
    static bool hears(scripted::Manager& server, int before) {
        server.write();
        return server.notifications > before;
    }

    const std::map<std::string, std::function<bool()>> users_ = {
        {"a modem command", [this] { return living_.answers("AT+CSQ\r", "+CSQ: ", 200); }},
        {"a command that the modem hands back",
         [this] { return living_.answers("AT+IPR?\r", "+IPR:", 200); }},
        {"the clock",
         [] {
             if (!agree_on_the_time()) return false;
             EXPECT_TRUE(modem::set_module_time(modem::module_time() + std::chrono::minutes(1)));
             sleep_ms(50);
             return agree_on_the_time();
         }},
        {"the network's events", [this] { return tells_the_cell(); }},
        {"a message", [this] { return tells("sms 123 hello", messages_); }},
        {"the card",
         [this] {
             const char* text = nullptr;
             return m2mb_info_get(info_, M2MB_INFO_ICCID, &text) == 1;
         }},
        {"the cold",
         [this] { return log_.find("tmd: cpuv_restriction_cold at level 1") != log_.npos; }},
        {"a data call",
         [this] {
             return ip_.works([](const Call& call) {
                 static dss_add_filters add{sizeof add.filters, {}};
                 static dss_added_filters added;
                 return dxi_DSS_Add_MO_Exception_IPdata_Filters(call, &add, &added) == 0;
             });
         }},
        {"a call without IP",
         [this] {
             // The others' servers can be reached by the first link only.
             const auto is_first = [](const modem::Call& call) { return call.link == 0; };
             return modem::find_call(is_first) != nullptr && plain_.works([](const Call& call) {
                 const bool is_sent = dxi_DSS_Nipd_Send(call, "x", 1, 0) == 0;
                 sleep_ms(100);
                 return is_sent && call.has_data;
             });
         }},
        {"positions", [this] { return scripted::Broker::reports > reports_; }},
        {"the agent", [this] { return hears(living_.agent_server, told_); }},
        {"the client", [this] { return hears(living_.client_server, changed_); }},
    };

    testing_image::Living& living_;
    M2MB_NET_T* net_;
    M2MB_SMS_T* sms_;
    M2MB_INFO_T* info_;
    Call ip_{"internet", kDssIpVersion, kDssIpv4};
    Call plain_{"nidd", kDssExtendedTechnology, kDssNonIpTechnology};
    int cells_ = 0, messages_ = 0, cell_ = 1;
    int reports_, told_, changed_;
    std::string log_;
};

struct Service {
    const char* name;
    pcx_service_object object;
};
constexpr Service kServices[] = {
    {"at", kAtService},     {"dfs", kDfsService}, {"dms", kDmsService},   {"dpm", kDpmService},
    {"dsd", kDsdService},   {"loc", kLocService}, {"m2m", kM2mService},   {"nas", kNasService},
    {"nipd", kNipdService}, {"pdc", kPdcService}, {"time", kTimeService}, {"tmd", kTmdService},
    {"uim", kUimService},   {"wda", kWdaService}, {"wds", kWdsService},   {"wms", kWmsService},
    {"all", nullptr},
};

auto mishaps_of(const Service& service) {
    if (service.object != nullptr) return testing_modem::mishaps(service.name, service.object);
    auto all = testing_modem::mishaps("nas", kNasService);
    for (const Service& each : kServices) {
        if (each.object == nullptr || each.object == kNasService) continue;
        const auto more = testing_modem::mishaps(each.name, each.object);
        for (std::size_t i = 0; i < all.size(); ++i) all[i].first += more[i].first;
    }
    return all;
}

void PrintTo(const Service& service, std::ostream* out) { *out << service.name; }

class Restarts : public testing::TestWithParam<Service> {};

TEST_P(Restarts, EndWithEverybodyAtWorkAgain) {
    auto mishaps = mishaps_of(GetParam());
    const auto [late_start, seconds] = mishaps.front();
    testing_image::Living living(5, {}, late_start);
    living.live([&] {
        sleep_ms(5000);
        for (int second = 5; second < seconds; ++second) {
            EXPECT_TRUE(living.answers("AT\r", "OK", 100)) << second;
            sleep_ms(900);
        }
        mishaps.front() = {"# a late start\n", 0};
        Users users(living);
        for (const auto& [steps, until] : mishaps) users.expect_all_at_work_after(steps, until);
    });
}

// SEED=N is another mixture, and LONG_RUN=1 a long one.
std::minstd_rand seeded() {
    const char* seed = std::getenv("SEED");
    return std::minstd_rand(seed != nullptr ? std::atoi(seed) : 1);
}
int rounds(int usual) { return std::getenv("LONG_RUN") != nullptr ? 100 : usual; }

TEST(SeveralRestarts, EndWithEverybodyAtWorkAgain) {
    testing_image::Living living(5);
    living.live([&] {
        sleep_ms(60'000);
        Users users(living);
        std::minstd_rand random = seeded();
        const auto below = [&](std::size_t limit) { return random() % limit; };
        for (int round = 0; round < rounds(5); ++round) {
            std::string steps;
            for (int i = 0; i < 3; ++i) {
                const Service& service = kServices[below(std::size(kServices) - 1)];
                const auto mishaps = testing_modem::mishaps(service.name, service.object);
                steps += mishaps[below(mishaps.size())].first;
            }
            users.expect_all_at_work_after(steps, 25);
        }
    });
}

// The network comes back in the very second in which the modem refuses to report it, and nothing
// happens afterwards that would wake who has missed the news.
TEST(NewsThatNobodyTold, IsKnownToEverybodyAMinuteLater) {
    testing_image::Living living(5);
    living.live([&] {
        sleep_ms(60'000);
        static M2MB_NET_STATE network;
        static M2MB_SYS_MODE mode;
        M2MB_NET_T* net;
        M2MB_SYS_T* sys;
        const auto note_network = [](M2MB_NET_T*, std::uint32_t event, std::uint32_t,
                                     const void* record, void*) {
            if (event != M2MB_NET_REGISTRATION_IND) return;
            network = static_cast<const M2MB_NET_REGISTRATION_T*>(record)->state;
        };
        const auto note_mode = [](M2MB_SYS_T*, std::uint32_t event, std::uint16_t, const void* data,
                                  void*) {
            if (event == M2MB_SYS_MODE_CHANGED) mode = *static_cast<const M2MB_SYS_MODE*>(data);
        };
        ASSERT_EQ(1, m2mb_net_init(&net, note_network, nullptr));
        ASSERT_EQ(1, m2mb_net_enable_ind(net, M2MB_NET_REGISTRATION_IND, 1));
        ASSERT_EQ(1, m2mb_sys_init(&sys, note_mode, nullptr));

        std::minstd_rand random = seeded();
        const auto below = [&](int limit) { return int(random() % limit); };
        for (int round = 0; round < rounds(3); ++round) {
            const int loss = below(3);
            const char* const steps = loss == 0 ? "net none" : loss == 1 ? "net roaming" : "";
            std::string down, up;
            for (const auto& [name, registrations] :
                 {std::pair("nas", std::vector{3}), {"dsd", {37}}, {"dms", {1, 3}}}) {
                if (below(4) == 0) continue;
                down += std::string("down ") + name + '\n';
                for (const int message : registrations) {
                    up += std::string("fail ") + name + ' ' + std::to_string(message) + " 93\n";
                }
                up += std::string("up ") + name + '\n';
            }
            SCOPED_TRACE(std::string(steps) + '\n' + down + up);
            run(steps);
            if (loss == 2) {
                EXPECT_TRUE(living.answers("AT+CFUN=4\r", "OK", 1000));
            }
            sleep_ms(below(20'000));
            run(down);
            sleep_ms(below(10'000));
            run(up);
            sleep_ms(below(900));
            run("net home");
            if (loss == 2) {
                EXPECT_TRUE(living.answers("AT+CFUN=1\r", "OK", 100));
            }

            sleep_ms(60'000);
            EXPECT_EQ(network, M2MB_NET_HOME);
            EXPECT_EQ(mode, M2MB_SYS_ONLINE);
            const int reports = scripted::Broker::reports;
            const int told = living.agent_server.notifications;
            const int changed = living.client_server.notifications;
            sleep_ms(60'000);
            EXPECT_GT(scripted::Broker::reports, reports);
            EXPECT_GT(living.agent_server.notifications, told);
            EXPECT_GT(living.client_server.notifications, changed);
        }
    });
}

INSTANTIATE_TEST_SUITE_P(, Restarts, testing::ValuesIn(kServices),
                         testing::PrintToStringParamName());

}  // namespace
