// Everybody who uses the module, at once, in the whole firmware on the virtual clock. Whatever has
// happened to them: when all is well again, each soon knows the truth and gets what it asks for.
#pragma once

#include "core/services/time/time.h"
#include "dataservices/iot_app/dss/dss.h"
#include "dataservices/iot_app/psm/client/client.h"
#include "image/testing/living.h"
#include "image/testing/tethered.h"
#include "image/testing/vendor.h"
#include "m2m/lwm2m/api/api.h"
#include "m2m/m2mb/info/info.h"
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
#include "platform/modem/services/clock.h"
#include "platform/modem/services/testing.h"

namespace testing_image {

// All that the modem gives them.
inline constexpr std::pair<const char*, pcx_service_object> kServices[] = {
    {"at", kAtService},     {"dfs", kDfsService}, {"dms", kDmsService},   {"dpm", kDpmService},
    {"dsd", kDsdService},   {"loc", kLocService}, {"m2m", kM2mService},   {"nas", kNasService},
    {"nipd", kNipdService}, {"pdc", kPdcService}, {"time", kTimeService}, {"tmd", kTmdService},
    {"uim", kUimService},   {"wda", kWdaService}, {"wds", kWdsService},   {"wms", kWmsService},
};

// A data call of the firmware's own, made for one packet.
class BriefCall {
  public:
    // The firmware keeps `this` for its callbacks, so the object must stay at its address for as
    // long as events can come.
    BriefCall(const char* apn, std::uint8_t parameter, int value)
        : handle_(dss_wrap_get_data_srvc_hndl(note, this)) {
        // One type carries texts and numbers: a text has its pointer and length, a number a null
        // pointer and the value.
        const dss_value name{apn, int(std::strlen(apn))}, kind{nullptr, value};
        EXPECT_EQ(0, dxi_DSS_Set_Data_Call_Param(handle_, kDssApn, &name));
        EXPECT_EQ(0, dxi_DSS_Set_Data_Call_Param(handle_, parameter, &kind));
    }

    bool works(bool (*passes)(const BriefCall&)) {
        // Cleared before the start, so that only events of this attempt count.
        is_up_ = has_data = false;
        dxi_DSS_Start_Data_Call(handle_);
        testing_kernel::sleep_ms(500);
        // The test runs only if the call came up within the half second. The call is stopped in
        // either case, and the pause after it lets it go down before anybody starts it again, so
        // an attempt takes at least 800 ms.
        const bool passed = is_up_ && passes(*this);
        dxi_DSS_Stop_Data_Call(handle_);
        testing_kernel::sleep_ms(300);
        return passed;
    }
    // Lets the tests given to works() pass the call straight to the firmware's functions.
    operator dss_handle() const { return handle_; }

    bool has_data = false;

  private:
    static void note(dss_handle, void* self, dss_event event, dss_payload* payload) {
        BriefCall& call = *static_cast<BriefCall*>(self);
        // Both marks are only ever added to here; a later event without data does not erase that
        // some has come.
        call.is_up_ |= event == DSS_EVT_NET_IS_CONN;
        call.has_data |= payload->data != nullptr;
    }

    const dss_handle handle_;
    bool is_up_ = false;
};

// Lets the module sleep only when it is told to, and calls it back when it goes.
class Sleeper {
  public:
    Sleeper() { EXPECT_EQ(kPsmOk, psm_client_register(&id_, note)); }

    void vote() {
        // Called again in each round of expect_sleep(), since a vote may come before the others
        // are ready to sleep.
        psm_vote_window ten_minutes{0, psm_in(600), psm_in(600), true};
        psm_client_enter_psm_with_range(id_, &ten_minutes);
    }

    // Common to all sleepers, and nothing here sets it back. As expect_sleep() wants zero at its
    // start, it can succeed only once in a process.
    static inline int sleeps = 0;

  private:
    static void note(psm_daemon_status* news) {
        // The daemon's question whether the client still lives has to be answered, whatever else
        // is going on.
        if (news->status == kPsmHealthCheck) psm_client_health_check_ack(news->client_id);
        if (news->status != kPsmEntered) return;
        ++sleeps;
        // Takes the vote back as soon as the sleep is counted, so that this user does not ask for
        // more.
        psm_cancel_power_save(news->client_id);
    }

    std::int32_t id_ = -1;
};

// As the host or the customer module of a product does, until it has begun.
inline void enable_agent() {
    // Static so that the callback, which captures nothing, can set it.
    static bool is_done = false;
    const auto hear = [](m2mb_lwm2m_handle*, std::uint32_t event, std::uint16_t, const void* record,
                         void*) {
        // The record is read only after the event has been recognized, as other events may carry
        // something else. Any result but a failure ends the loop.
        is_done = event == M2MB_LWM2M_ENABLE_RES &&
                  *static_cast<const std::uint8_t*>(record) != M2MB_LWM2M_FAILED;
    };
    constexpr M2MB_LWM2M_ENABLE_REQ_T kRequest{{0, 1, 0, 0}, M2MB_LWM2M_ENABLE};
    m2mb_lwm2m_handle* handle = nullptr;
    // Asks again each second until the agent has answered. The handle is made once, and made again
    // only as long as it is null.
    for (; !is_done; testing_kernel::sleep_ms(1000)) {
        if (handle == nullptr) m2mb_lwm2m_init(&handle, hear, nullptr);
        m2mb_lwm2m_enable(handle, &kRequest);
    }
    m2mb_lwm2m_deinit(handle);
}

// Sets up the whole firmware with two customer images, two servers with their vendors, a cable and
// the firmware's own users. A test builds it, calls live(), and within the body breaks something
// and then calls expect_all_at_work(). The checks compare counters taken before with those taken
// after, partly from the host's side and partly from what the module reports at the serial port.
class Users : public Living {
  public:
    explicit Users(const std::string& script = "") : Living(20, {WITNESS_IMAGE, VENDING_IMAGE}) {
        // All files are written here, before live() starts the firmware. The name server comes
        // first in the script, so the lines of the test follow it and may change it.
        testing_host::write_file(folder.path / "script",
                                 "set dns " + std::to_string(names.port()) + "\n" + script);
        put(folder, "mod/echo.port", std::to_string(echo.port()));
        put(folder, "nv/item_files/hsusb/device_composition",
            "\x83");  // the module serves the host
        put(folder, "datatx/mobap_config",
            "Tech=Lte\nProfile=1\nGateway_IP=192.168.225.1\nSubnet=255.255.255.0\n"
            "DHCP_Start=192.168.225.20\nDHCP_End=192.168.225.60\nDHCP_Lease=43200\n"
            "Autoconnect=1\n");
        install_client(folder, client_server.port(), 40, client_key,
                       "WAIT_TIME_TO_TRIGGER_NEXT_REG_CYCLE=30;");  // as it is delivered
        make_products_agent(folder, agent_server.port());
        describe(folder, kModulesByAgent);
    }

    // The capture points at log_, which is about to be destroyed, so it must end first.
    ~Users() { log_capture(nullptr); }

    void live(std::function<void()> body) {
        Living::live([this, body = std::move(body)] {
            testing_kernel::spawn("own users", 200, [this] {
                testing_kernel::sleep_ms(8000);  // until their services are there
                // Made only now because the constructors already call the firmware's services.
                // Until then own_ is empty, so what uses it, such as expect_sleep(), must not run
                // in the first 8 seconds.
                own_.emplace();
                testing_modem::run("set psm 1");  // before, nobody would keep the module on
                enable_agent();
                for (int second = 0;; ++second, testing_kernel::sleep_ms(1000)) {
                    // Built anew each second, so a test can change the numbers of orders while
                    // everything runs. The agent's vendor gets none until the customer module has
                    // its trays.
                    const std::pair<Vendor*, int> vendors[] = {
                        {&agent_vendor, has_trays_in_agent() ? agent_orders : 0},
                        {&client_vendor, client_orders}};
                    for (const auto& [vendor, orders] : vendors) {
                        vendor->work(orders);
                        // Trays move at second 0 and at every tenth after it, and only for a
                        // vendor that has orders.
                        if (orders > 0 && second % 10 == 0) vendor->move_trays();
                    }
                }
            });
            log_capture(&log_);
            body();
        });
    }

    // First it only looks, then asks each of them for something, and then changes what they must
    // hear of: nothing may wake who would sleep for ever.
    void expect_all_at_work(const std::string& after, int patience_s) {
        // Nothing is stirred up here: a user who needs a push to recover fails in this phase. The
        // cell is read when the list is made, so it must not change during the wait.
        await(after, patience_s, [] {},
              {{"module: network", is("state", 1)},
               {"module: cell", is("cell", modem::state().cell)},
               {"module: call", is("up3", 1)},
               {"module: other call", is("up4", 1)},
               {"positions", more("positions")},
               {"agent: keeps in touch", more("agent contacts")},
               {"client: keeps in touch", more("client contacts")},
               {"agent: trays", [this] { return agree(agent_vendor, "agent.trays"); }},
               {"client: trays", [this] { return agree(client_vendor, "client.trays"); }},
               {"clock", agree_on_the_time}});
        // Later phases would only repeat the same trouble under other names.
        if (testing::Test::HasFailure()) return;
        await(after, patience_s, [this] { ask_all(); },
              {{"module: signal", more("signals")},
               {"module: message", more("sent")},
               {"module: alarm", more("alarms")},
               {"module: datagram", more("echoes3")},
               {"module: other datagram", more("echoes4")},
               {"module: name", more("names3")},
               {"module: other name", more("names4")},
               {"agent: answers", more("agent answers")},
               {"client: answers", more("client answers")},
               {"cable: datagram", more("cable echoes")},
               {"cable: name", more("cable names")},
               {"host: signal", [this] { return says("AT+CSQ", "+CSQ: 24"); }},
               {"host: forwarded", [this] { return says("AT+IPR?", "+IPR:"); }},
               {"card", [this] { return own_->knows_card(); }},
               {"own call", [this] { return own_->call_works(); }},
               {"own call without IP", [this] { return own_->plain_call_works(); }}});
        if (testing::Test::HasFailure()) return;
        // Moves to another cell, from 7 to 8 and from 1000 back to 1. It has to happen before the
        // list below is made, which reads the new cell as the expected one.
        testing_modem::run("set cell " + std::to_string(modem::state().cell % 1000 + 1));
        await(after, patience_s, [this] { change_all(); },
              {{"module: next cell", is("cell", modem::state().cell)},
               {"module: next message", more("received")},
               {"agent: notifies", more("agent notifications")},
               {"client: notifies", more("client notifications")},
               {"cold", [this] { return log_.find("restriction_cold at level 1") != log_.npos; }},
               {"new time", [] {
                    // Agrees first, then moves the module's clock by a minute and wants agreement
                    // 50 ms later. An offset that was not brought up to date would be wrong by
                    // 60,000 ms, far beyond the tolerance of 20.
                    if (!agree_on_the_time()) return false;
                    modem::set_module_time(modem::module_time() + std::chrono::minutes(1));
                    testing_kernel::sleep_ms(50);
                    return agree_on_the_time();
                }}});
    }
    // A second.
    void expect_prompt_answer(const std::string& after) {
        // Fails if the port is silent, and so watches in every round of await() that the module
        // still responds. The pause fills up the second by which await() counts.
        EXPECT_TRUE(answers("AT\r", "OK", 100)) << after;
        testing_kernel::sleep_ms(900);
    }
    // Abroad the client wants nothing, so one vote decides.
    void expect_sleep(const std::string& after, int patience_s) {
        // A sleep before any vote would mean that the module went without this user's leave.
        EXPECT_EQ(Sleeper::sleeps, 0) << "without leave " << after;
        testing_modem::run("net roaming");
        await(after, patience_s, [this] { own_->sleeper.vote(); },
              {{"sleep", [] { return Sleeper::sleeps > 0; }}});
    }

    // What comes back at the serial port, up to the result.
    std::string say(const std::string& command) {
        // Throws away what is left from earlier, so that the answer is not mixed with it. It then
        // gathers for at most 50 times 100 ms, or five seconds, and returns even an incomplete
        // answer.
        uart->received();
        uart->send(command + '\r');
        std::string heard;
        for (int i = 0; i < 50 && !heard.ends_with("\nOK\r\n") && !heard.ends_with("ERROR\r\n");
             ++i) {
            testing_kernel::sleep_ms(100);
            heard += uart->received();
        }
        return heard;
    }
    bool says(const std::string& command, const char* text) {
        return say(command).find(text) != std::string::npos;
    }

    // Stands before the cable because the cable's initializer asks it for its port; members are
    // made in the order of their declaration.
    const scripted::Reflector echo{false}, names{true};
    Tethered cable{folder.path / "usb", echo.port()};
    Vendor agent_vendor{agent_server, kModulesByAgent};
    Vendor client_vendor{client_server, kModulesByClient};
    int agent_orders = 0, client_orders = 0;  // in each second

  private:
    using Counts = std::map<std::string, long>;
    using Check = std::function<bool()>;

    // The users within the firmware.
    struct Own {
        bool knows_card() {
            const char* text = nullptr;
            // The handle is made at the first successful call and kept, so later rounds only ask
            // for the number.
            return (info != nullptr || m2mb_info_init(&info) == 1) &&
                   m2mb_info_get(info, M2MB_INFO_ICCID, &text) == 1;
        }
        bool call_works() {
            return call.works([](const BriefCall& one) {
                // The filters are all zero. What counts is that the firmware accepts them for a
                // call that is up.
                static dss_add_filters add{sizeof add.filters, {}};
                static dss_added_filters added;
                return dxi_DSS_Add_MO_Exception_IPdata_Filters(one, &add, &added) == 0;
            });
        }
        bool plain_call_works() {
            return plain_call.works([](const BriefCall& one) {
                // Sends one byte and then needs data back within 100 ms; works() has cleared the
                // mark before.
                const bool is_sent = dxi_DSS_Nipd_Send(one, "x", 1, 0) == 0;
                testing_kernel::sleep_ms(100);
                return is_sent && one.has_data;
            });
        }

        M2MB_INFO_T* info = nullptr;
        BriefCall call{"internet", kDssIpVersion, kDssIpv4};
        BriefCall plain_call{"nidd", kDssExtendedTechnology, kDssNonIpTechnology};
        Sleeper sleeper;
    };

    // Whether the customer module has made all of its trays. It makes two a second.
    bool has_trays_in_agent() const {
        // Looks for the file of the last tray, 10501_39 with 40 trays counted from 0. At two a
        // second that takes about 20 seconds.
        return std::filesystem::exists(
            folder.path / "flash/files/lwm2m/BRN/CUR" /
            (std::to_string(kModulesByAgent) + '_' + std::to_string(kTrays - 1)));
    }
    bool agree(const Vendor& vendor, const char* trays) const {
        const std::string differences = vendor.differences(trays_in(folder, trays));
        // With TALK set in the environment, shows at each check which trays still differ.
        if (std::getenv("TALK") != nullptr) std::printf("%s:%s\n", trays, differences.c_str());
        return differences.empty();
    }
    static bool agree_on_the_time() {
        // The modem's lead over the network must equal the offset that the firmware keeps, within
        // 20 ms either way.
        const auto ahead = modem::module_time() - modem::network_time();
        const std::chrono::milliseconds own(time_genoff_get_offset(kTimeBaseTod));
        return abs(ahead - own) < std::chrono::milliseconds(20);
    }

    Counts counts() {
        Counts all{{"positions", scripted::Broker::reports},
                   {"agent contacts", agent_server.registrations + agent_server.updates},
                   {"agent answers", agent_server.answers},
                   {"agent notifications", agent_server.notifications},
                   {"client contacts", client_server.registrations + client_server.updates},
                   {"client answers", client_server.answers},
                   {"client notifications", client_server.notifications},
                   {"cable echoes", cable.echoes},
                   {"cable names", cable.names}};
        const std::string heard = say("AT#SEEN"), head = "#SEEN: ";
        // Without the heading, find() gives npos and the minimum turns it into the text's length,
        // so the rest is empty and no values are added.
        std::istringstream seen(heard.substr(std::min(heard.find(head), heard.size())));
        seen.ignore(head.size());
        long value;
        // Reads pairs of a name and a number: "cell 7 sent 2" gives cell 7 and sent 2. It stops at
        // the closing OK, which no number follows.
        for (std::string name; seen >> name >> value;) all[name] = value;
        return all;
    }
    Check more(const char* name) {
        // A count missing from the latest reading fails the check, and one missing from the
        // earlier reading counts as 0.
        return [=, this] { return now_.contains(name) && now_[name] > before_[name]; };
    }
    Check is(const char* name, long truth) {
        // The expected value is fixed when the check is made, while the reading is looked up each
        // time it runs.
        return [=, this] { return now_.contains(name) && now_[name] == truth; };
    }

    void ask_all() {
        say("AT#ASK");
        cable.ask();
        agent_server.read();
        client_server.read();
    }
    void change_all() {
        // Otherwise a cold message from an earlier round or phase would satisfy the check.
        log_.clear();
        // Goes up to 20 first and down to 4 after five seconds, so that each round crosses into
        // the cold anew, even if the last one ended there.
        testing_modem::run("sms 123 hello\ntemperature 0 20");
        testing_kernel::sleep_ms(5000);
        testing_modem::run("temperature 0 4");
        agent_server.write();
        client_server.write();
        say("AT+CMGD=1,4");  // the store has room for few
    }
    void await(const std::string& after, int patience_s, const std::function<void()>& stir,
               std::map<std::string, Check> left) {
        // Taken once, before anything is stirred up, so a reply that arrives in a late round still
        // counts.
        before_ = counts();
        // Each round stands for five seconds: a patience of 12 gives rounds at 0, 5 and 10. It
        // ends early when nobody is left. The stirring is repeated in each round, so a request
        // that got lost is made again.
        for (int second = 0; second < patience_s && !left.empty(); second += 5) {
            stir();
            for (int i = 0; i < 5; ++i) expect_prompt_answer(after);
            now_ = counts();
            // Who has passed once is not asked again, even if it fails later. Some of these checks
            // talk to the firmware themselves and take time.
            std::erase_if(left, [](const auto& user) { return user.second(); });
        }
        // Reports each remaining user separately, so that one run shows all that are stuck.
        for (const auto& user : left) ADD_FAILURE() << user.first << " after " << after;
    }

    std::optional<Own> own_;
    Counts before_, now_;
    std::string log_;
};

}  // namespace testing_image
