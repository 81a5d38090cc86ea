// Two APNs with six users from three layers, who start and leave at random, while the network
// drops calls, and the modem's data service is late, restarts or loses answers at any step.
#include <array>
#include <memory>
#include <random>

#include "dataservices/iot_app/device_info/device_info.h"
#include "dataservices/iot_app/iot_dss/iot_dss.h"
#include "dataservices/netservice/start/dxi_net.h"
#include "m2m/m2mb/pdp/testing.h"
#include "platform/modem/services/calls.h"

namespace {

using testing_kernel::sleep_ms;

std::uint32_t now_s() { return kernel::tick_get() / 100; }

class User {
  public:
    explicit User(std::string name) : apn(std::move(name)) {}
    virtual ~User() = default;

    void start() {
        if (wants) return;
        wants = true;
        since_s = now_s();
        if (!begin()) wants = false;
        since_s = now_s();  // it may have waited for the modem
    }
    void stop() {
        if (!wants || ends || !may_stop()) return;
        wants = up = false;
        ends = true;
        since_s = now_s();
        if (!end()) ends = false;
    }
    virtual void replace() = 0;  // releases its handle, whatever that does, and gets another
    virtual std::string device() const = 0;

    void heard(bool is_up) {
        // A start may have followed the stop that this ends.
        if (!is_up && std::exchange(ends, false)) return;
        up = is_up && wants;
        wants = up;
    }
    void forget() { wants = up = ends = false; }

    const std::string apn;
    bool wants = false, up = false, ends = false;
    std::uint32_t since_s = 0;
    bool takes_either = false;  // IPv4 or IPv6

  protected:
    virtual bool begin() = 0;
    virtual bool end() = 0;
    virtual bool may_stop() const { return true; }
};

class DataServiceUser : public User {
  public:
    DataServiceUser(const char* name, dss_ip_version version) : User(name), version_(version) {
        takes_either = version == kDssDualStack;
        replace();
    }
    void replace() override {
        call_.reset();
        forget();
        call_ = std::make_unique<testing_dss::Call>(apn.c_str(), version_);
        call_->hears = [this](dss_event event) {
            if (event <= DSS_EVT_NET_NO_NET) heard(event == DSS_EVT_NET_IS_CONN);
        };
    }

    std::string device() const override { return call_->device(); }

  private:
    bool begin() override { return dxi_DSS_Start_Data_Call(*call_) == 0; }
    bool end() override { return dxi_DSS_Stop_Data_Call(*call_) == 0; }

    const dss_ip_version version_;
    std::unique_ptr<testing_dss::Call> call_;
};

class FirmwareUser : public User {
  public:
    explicit FirmwareUser(const char* name) : User(name) { replace(); }
    ~FirmwareUser() override { iot_dss_release(call_); }
    void replace() override {
        iot_dss_release(call_);
        forget();
        const iot_dss_params params{.callback = on_status, .apn = apn.c_str(), .user_data = this};
        call_ = iot_dss_register(&params);
        ASSERT_NE(call_, nullptr);
    }
    std::string device() const override {
        char name[20] = "";
        iot_dss_get_device_name(call_, name, sizeof name);
        return name;
    }

  private:
    static void on_status(iot_dss_call*, void* self, iot_dss_status status) {
        constexpr int kTold = kIotDssConnected | kIotDssStopped | kIotDssFailed;
        if (status & kTold) static_cast<FirmwareUser*>(self)->heard(status == kIotDssConnected);
    }
    bool begin() override { return iot_dss_start(call_) == 0; }
    bool end() override { return iot_dss_stop(call_), true; }
    bool may_stop() const override { return up; }  // else the stop waits for the start

    iot_dss_call* call_ = nullptr;
};

class ContextUser : public User {
  public:
    ContextUser(const char* name, std::uint8_t cid, bool as_is)
        : User(name), cid_(cid), as_is_(as_is) {
        takes_either = cid == 4;  // one of its users takes what its profile says
        replace();
    }
    ~ContextUser() override { m2mb_pdp_release(handle_); }
    void replace() override {
        if (handle_ != nullptr) m2mb_pdp_release(handle_);
        forget();
        const M2MB_PDP_CALLBACK on_event = [](M2MB_PDP_T*, std::uint32_t event, std::uint8_t,
                                              void* self) {
            static_cast<ContextUser*>(self)->heard(event == M2MB_PDP_UP);
        };
        EXPECT_EQ(m2mb_pdp_init(&handle_, on_event, this), 1);
    }
    std::string device() const override {
        char name[20] = "";
        m2mb_pdp_get_iface_name(cid_, name, sizeof name);
        return name;
    }

  private:
    bool begin() override {
        if (as_is_) return m2mb_pdp_activate_as_is(handle_, cid_) == 1;
        return m2mb_pdp_activate(handle_, cid_, nullptr, nullptr, nullptr, M2MB_PDP_IPV4) == 1;
    }
    bool end() override { return m2mb_pdp_deactivate(handle_, cid_) == 1; }

    const std::uint8_t cid_;
    const bool as_is_;
    M2MB_PDP_T* handle_ = nullptr;
};

constexpr std::uint32_t kStartLimitS = 122, kEndLimitS = 12;
// While the manager waits for answers that are lost, it tells nobody what has become of a call.
constexpr std::uint32_t kLostAnswersS = 30;

class Watch {
  public:
    explicit Watch(const std::array<std::unique_ptr<User>, 6>& users) : users_(users) {}

    void look() {
        const auto has_ended = [](const auto& user) { return user->up && !can_send(*user); };
        if (std::ranges::any_of(users_, has_ended)) sleep_ms(kLostAnswersS * 1000);
        for (const auto& user : users_) {
            const std::uint32_t passed_s = now_s() - user->since_s;
            if (user->up) {
                EXPECT_TRUE(can_send(*user)) << user->apn;
            } else if (user->wants) {
                EXPECT_LE(passed_s, kStartLimitS) << user->apn;
            } else if (user->ends) {
                EXPECT_LE(passed_s, kEndLimitS) << user->apn;
            }
            if (user->wants) wanted_s_[user->apn] = now_s();
        }
        for (const modem::Call& call : modem::calls()) {
            EXPECT_LE(now_s() - wanted_s_[call.apn], kEndLimitS) << "nobody holds " << call.apn;
        }
    }

  private:
    static bool can_send(const User& user) {
        const modem::Call* call =
            modem::find_call([&](const modem::Call& one) { return one.apn == user.apn; });
        if (call == nullptr) return false;
        const unsigned link = call->link;
        if (user.device() != "rmnet_data" + std::to_string(link)) return false;
        if (dxi_Net_Ping(testing_net::address_on(link, 2), 8) == 0) return true;
        return user.takes_either && net_if_get_by_index(link)->ipv6.state == net::kUp;
    }

    const std::array<std::unique_ptr<User>, 6>& users_;
    std::map<std::string, std::uint32_t> wanted_s_;
};

class SharedCalls : public testing::TestWithParam<unsigned> {};

TEST_P(SharedCalls, ServeWhoHoldsThemAndNobodyElse) {
    const auto start = [] {
        testing_pdp::start();
        device_info_clients_init();
        iot_dss_init();
    };
    testing_m2mb::run({.modem = true, .starts = {start}}, [] {
        constexpr const char* kMishaps[] = {
            "call drop 0 36",         "call drop 1 36",      "lose wds 0x20",
            "lose wds 0x21",          "late wds 0x20 900",   "late wds 0x21 900",
            "late wds 0x20 200000",   "late wds 0x21 20000", "fail wds 0x21 48",
            "call refuse 33",         "down wds\nup wds",    "down wds\nat 6 up wds",
            "down wds\nat 14 up wds", "lose wds 238",        "lose wds 241",
            "late wds 241 6000",      "fail wds 241 3",      "lose dfs 0x21",
            "late dfs 0x21 1500",
        };
        std::mt19937 dice(GetParam());
        const auto below = [&](unsigned count) { return dice() % count; };
        const std::array<std::unique_ptr<User>, 6> users = {
            std::make_unique<DataServiceUser>("internet", kDssIpv4),
            std::make_unique<DataServiceUser>("app", kDssDualStack),
            std::make_unique<FirmwareUser>("internet"),
            std::make_unique<ContextUser>("internet", 1, false),
            std::make_unique<ContextUser>("app", 4, false),
            std::make_unique<ContextUser>("app", 4, true),
        };
        Watch watch(users);
        for (int step = 0; step < 200 && !testing::Test::HasFailure(); ++step) {
            SCOPED_TRACE(step);
            User& user = *users[below(users.size())];
            switch (below(8)) {
                case 0:
                case 1:
                case 2:
                    user.start();
                    break;
                case 3:
                case 4:
                    user.stop();
                    break;
                case 5:
                    user.replace();
                    break;
                default:
                    testing_m2mb::script(kMishaps[below(std::size(kMishaps))]);
            }
            if (below(3) == 0) continue;  // the next step meets what is under way
            sleep_ms(below(4) == 0 ? 30'000 : 500);
            watch.look();
        }
        for (const auto& user : users) user->replace();
        sleep_ms(kEndLimitS * 1000);
        EXPECT_TRUE(modem::calls().empty());
    });
}
INSTANTIATE_TEST_SUITE_P(, SharedCalls, testing::Values(1u, 2u, 3u, 4u, 53u));

}  // namespace
