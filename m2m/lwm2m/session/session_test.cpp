#include "m2m/lwm2m/session/testing.h"

#include "core/kernel/module/serving.h"
#include "m2m/lwm2m/api/requests.h"

namespace {

using namespace lwm2m;
using testing_agent::content;
using testing_session::kObject;

// A handle, and its events as "EVENT:FIRST TWO BYTES".
class Listener {
  public:
    Listener() { EXPECT_EQ(1, m2mb_lwm2m_init(&handle_, on_event, this)); }
    ~Listener() { m2mb_lwm2m_deinit(handle_); }
    operator m2mb_lwm2m_handle*() const { return handle_; }

    std::string heard(std::uint32_t ms = 1000) {
        testing_kernel::sleep_ms(ms);
        return std::exchange(events_, "");
    }
    std::string enable(M2MB_LWM2M_SETTINGS_T settings, std::uint8_t action = M2MB_LWM2M_ENABLE) {
        const M2MB_LWM2M_ENABLE_REQ_T request{settings, action};
        EXPECT_EQ(1, m2mb_lwm2m_enable(handle_, &request));
        return heard();
    }
    std::string ack() {
        const M2MB_LWM2M_ACK_REQ_T request{1};
        EXPECT_EQ(1, m2mb_lwm2m_ack(handle_, &request));
        return heard();
    }
    std::string disable() { return m2mb_lwm2m_disable(handle_) == 1 ? heard() : "refused"; }
    std::string after(Primitive code, ServerEvent event = kNoServerEvent) {
        auto notice = m2mb::make<ServerNotice>();
        *notice = {event, 101};
        EXPECT_EQ(0, brant_lwm2m_primitive_send(kAgentBrn, code, notice.release()));
        return heard();
    }
    int client_state() {
        m2mb_lwm2m_get_stat(handle_);
        heard();
        return last[2];
    }

    std::string last;  // the whole record

  private:
    static void on_event(m2mb_lwm2m_handle*, std::uint32_t event, std::uint16_t size,
                         const void* record, void* listener) {
        auto& self = *static_cast<Listener*>(listener);
        self.last.assign(static_cast<const char*>(record), size);
        self.events_ += (self.events_.empty() ? "" : " ") + std::to_string(event) + ':' +
                        std::to_string(self.last[0]);
        if (size > 1 && event != M2MB_LWM2M_SRV_INFO_IND) {
            self.events_ += ',' + std::to_string(self.last[1]);
        }
    }

    m2mb_lwm2m_handle* handle_ = nullptr;
    std::string events_;
};

void with_agent(const std::function<void(Listener&, testing_session::Agent&)>& body) {
    testing_m2mb::run({}, [&] {
        testing_session::Agent agent;
        Listener host;
        body(host, agent);
    });
}

void fall_idle(Listener& host) {
    EXPECT_EQ("2:0,3", host.ack());
    EXPECT_EQ("61:0,4", host.heard(11000));
}

TEST(Session, WithoutAcknowledgementItIsActiveAtOnce) {
    with_agent([](Listener& host, auto&) {
        EXPECT_EQ("0:0,3", host.enable({0, 3, 0, 150}));
        EXPECT_EQ("3,0,5,5", content("lwm2m_enabled"));
        host.enable({}, M2MB_LWM2M_READ_ENABLE);
        EXPECT_EQ(std::string("\0\3\0\3\5\5\"ACTIVE\"\0\0", 16), host.last);
        EXPECT_EQ("0:4,3", host.enable({}));
        EXPECT_EQ("2:4,3", host.ack());
        EXPECT_EQ("", host.heard(60000));

        EXPECT_EQ("63:4", host.after(kSrvInfoInd, kRegisteredEvent));
        EXPECT_EQ(101, host.last[2]);
        EXPECT_EQ(M2MB_LWM2M_CLIENT_REGISTERED, host.client_state());
        EXPECT_EQ("1:0,6", host.disable());
        EXPECT_EQ("(none)", content("lwm2m_enabled"));
        EXPECT_EQ("63:0", host.after(kDeregisteredInd, kDeregisteredEvent));
        EXPECT_EQ("1:0,1", host.disable());

        host.enable({});
        EXPECT_EQ("", host.after(kErrorInd));
        EXPECT_EQ("0:0,3", host.enable({}));
    });
}

TEST(Session, IsNotEnabledWhenTheFlashCannotKeepThat) {
    with_agent([](Listener& host, auto&) {
        brant_lwm2m_utils_mkdirs("lwm2m_enabled/");  // in the file's place
        EXPECT_EQ("0:1,1", host.enable({}));
        EXPECT_EQ(0, brant_lwm2m_utils_files_removeDirFromEfs("lwm2m_enabled"));
        EXPECT_EQ("0:0,3", host.enable({}));
    });
}

TEST(Session, EachReasonToTalkRingsAnIdleSession) {
    with_agent([](Listener& host, auto&) {
        Listener other;
        EXPECT_EQ("0:0,2 60:1,2", host.enable({1, 2, 5, 5}));
        EXPECT_EQ("60:1,2", other.heard(0)) << "the ring, but not the answer";
        EXPECT_EQ("2:0,3", host.ack());
        EXPECT_EQ("", host.heard(6500)) << "the two guard times follow each other";
        EXPECT_EQ("61:0,4", host.heard(2500));

        const struct {
            Primitive code;
            ServerEvent event;
            const char* heard;
        } cases[] = {
            {kSrvInfoInd, kUpdateDueEvent, "60:3,2"},
            {kSrvInfoInd, kReregisterEvent, "60:2,2"},
            {kSrvInfoInd, kRegisteringEvent, "63:3 60:1,2"},
            {kSrvInfoInd, kBootstrappingEvent, "63:1 60:1,2"},
            {kSrvInfoInd, kSuspendingEvent, "60:6,2"},
            {kSmsPushInd, kNoServerEvent, "60:4,2"},
            {kNotifyInd, kNoServerEvent, "60:5,2"},
        };
        for (const auto& one : cases) {
            EXPECT_EQ(one.heard, host.after(one.code, one.event));
            fall_idle(host);
        }
        EXPECT_EQ("63:6 61:0,4", host.after(kSrvInfoInd, kSuspendedEvent));
        EXPECT_EQ(M2MB_LWM2M_CLIENT_SUSPENDED, host.client_state());

        EXPECT_EQ("1:0,5 60:6,2", host.disable());
        EXPECT_EQ("60:6,2 60:6,2", host.heard(125'000)) << "again, for a host that was away";
        EXPECT_EQ("2:0,6", host.ack());
        EXPECT_EQ("63:0 61:0,1", host.after(kDeregisteredInd, kDeregisteredEvent));
    });
}

TEST(Session, TrafficKeepsItActive) {
    with_agent([](Listener& host, auto&) {
        host.enable({1, 1, 1, 3});
        host.ack();
        for (int second = 0; second < 10; ++second) EXPECT_EQ("", host.after(kResetToutInd));
        EXPECT_EQ("61:0,4", host.heard(4000));
    });
}

TEST(Session, TellsWhatIsOrderedAlsoRightBehindARing) {
    with_agent([](Listener& host, auto&) {
        const m2mb_lwm2m_uri value{3, kObject, 0, 2, 0}, action{3, kObject, 0, 20, 0};
        const M2MB_LWM2M_MON_REQ_T watch{M2MB_LWM2M_MON_SET, 1};
        host.enable({1, 1, 1, 3});
        EXPECT_EQ(1, m2mb_lwm2m_mon(host, &value, &watch));
        EXPECT_EQ("10:0,0", host.heard());
        fall_idle(host);
        EXPECT_EQ(0, brant_lwm2m_primitive_send(kAgentBrn, kNotifyInd, nullptr));
        EXPECT_EQ(1, m2mb_lwm2m_write(host, &value, "abc", 3));
        EXPECT_EQ(1, m2mb_lwm2m_exec(host, &action));
        EXPECT_EQ("60:5,1 4:0,0 5:0,0 64:4,0 62:2,0", host.heard(4000));
    });
}

TEST(Session, TellsWhatIsWrittenUntilItHasLeftItsServers) {
    with_agent([](Listener& host, auto&) {
        const m2mb_lwm2m_uri value{3, kObject, 0, 2, 0};
        const M2MB_LWM2M_MON_REQ_T watch{M2MB_LWM2M_MON_SET, 1};
        host.enable({1, 1, 1, 3});
        EXPECT_EQ(1, m2mb_lwm2m_mon(host, &value, &watch));
        EXPECT_EQ("10:0,0", host.heard());
        EXPECT_EQ("1:0,5 60:6,1", host.disable());
        EXPECT_EQ(1, m2mb_lwm2m_write(host, &value, "abc", 3));
        EXPECT_EQ("4:0,0 64:4,0", host.heard()) << "it waits for the host's word";
        EXPECT_EQ("2:0,6", host.ack());
        EXPECT_EQ(1, m2mb_lwm2m_write(host, &value, "def", 3));
        EXPECT_EQ("4:0,0 64:4,0", host.heard()) << "its servers have yet to answer";
    });
}

TEST(AgentApi, RefusesWhatCannotBeAsked) {
    with_agent([](Listener& host, auto&) {
        const m2mb_lwm2m_uri uri{3, kObject, 0, 2, 0}, instance{2, kObject, 0, 0, 0};
        char buffer[4];
        const M2MB_LWM2M_ACK_REQ_T defer{2};
        EXPECT_EQ(-1, m2mb_lwm2m_ack(host, &defer));
        EXPECT_EQ(-1, m2mb_lwm2m_exec(nullptr, &uri));
        EXPECT_EQ(255, m2mb_lwm2m_read(host, &uri, buffer, 0));
        EXPECT_EQ(255, m2mb_lwm2m_set(host, &uri, buffer, 0));
        for (const auto& [request, result] :
             std::vector<std::pair<M2MB_LWM2M_STS_REQ_T, int>>{{{1, "http://a", 8, 0, 0}, 0},
                                                               {{2, "coap://a", 8, 2, 0}, 255},
                                                               {{3, "coap://a", 8, 0, 0}, 255},
                                                               {{0, nullptr, 0, 0, 13}, 0}}) {
            EXPECT_EQ(result, m2mb_lwm2m_sts(host, &request));
        }
        EXPECT_EQ(1, m2mb_lwm2m_agent_config(host, kAgentAtt));
        EXPECT_EQ(-1, m2mb_lwm2m_agent_config(host, 4));
        EXPECT_EQ(-2, m2mb_lwm2m_read(host, &uri, buffer, sizeof buffer));
        m2mb_lwm2m_agent_config(host, kAgentBrn);
        EXPECT_EQ("", host.heard());

        m2mb_lwm2m_read(host, &instance, buffer, sizeof buffer);
        m2mb_lwm2m_write(host, &instance, "x", 1);
        m2mb_lwm2m_write(host, &uri, "longer", 6);
        m2mb_lwm2m_read(host, &uri, buffer, sizeof buffer);
        m2mb_lwm2m_get(host, &uri, buffer, sizeof buffer);
        m2mb_lwm2m_write(host, &uri, "", 0);
        m2mb_lwm2m_read(host, &uri, buffer, sizeof buffer);
        EXPECT_EQ("3:4,0 4:6,0 4:0,0 3:5,0 7:4,0 4:0,0 3:0,0", host.heard(4000));
    });
}

TEST(AgentApi, AModulesTasksLeaveTheTableToTheFirmwares) {
    with_agent([](auto&, auto&) {
        m2mb_lwm2m_handle* module = nullptr;
        const M2MB_LWM2M_CALLBACK ignore = [](auto...) {};
        open_for_module(&module, ignore, nullptr, [](auto...) { return true; });
        testing_agent::Task tasks[kTaskRecords];
        for (auto& task : tasks) {
            task.run([&] { EXPECT_EQ(1, m2mb_lwm2m_get_stat(module)); });
        }
        EXPECT_NE(nullptr, brant_lwm2m_task_get_record(testing_agent::Task().handle()));
    });
}

TEST(AgentApi, OneModulesRequestsLeavePlacesForTheOthers) {
    with_agent([](Listener& host, testing_session::Agent& agent) {
        const auto open = [](std::uint32_t module) {
            const kron_serving serving(module);
            m2mb_lwm2m_handle* handle = nullptr;
            const M2MB_LWM2M_CALLBACK ignore = [](auto...) {};
            open_for_module(&handle, ignore, nullptr, [](auto...) { return true; });
            return handle;
        };
        const auto ask = [](m2mb_lwm2m_handle* handle) {
            int taken = 0;
            while (taken < 20 && m2mb_lwm2m_get_stat(handle) == 1) ++taken;
            return taken;
        };
        m2mb_lwm2m_handle *first = open(1), *second = open(1), *other = open(2), *third = open(3);
        agent.is_stuck = true;
        EXPECT_EQ(12, ask(first));
        EXPECT_EQ(0, ask(second)) << "the same module";
        EXPECT_EQ(2, ask(other));
        EXPECT_EQ(1, ask(third));
        EXPECT_EQ(1, m2mb_lwm2m_get_stat(host));
        EXPECT_EQ(1, m2mb_lwm2m_deinit(first));
        agent.is_stuck = false;
        host.heard(10'000);
        agent.is_stuck = true;
        EXPECT_EQ(12, ask(second));
    });
}

TEST(AgentApi, AClosedHandleLeavesNothingBehind) {
    with_agent([](Listener& host, testing_session::Agent& agent) {
        const m2mb_lwm2m_uri uri{3, kObject, 0, 2, 0};
        const auto write = [&] {
            m2mb_lwm2m_write(host, &uri, "abc", 3);
            return host.heard();
        };
        host.enable({});
        EXPECT_EQ("4:0,0", write());
        const std::uint32_t free = testing_agent::free_heap();
        char buffer[4] = "";
        agent.is_stuck = true;
        EXPECT_EQ(1, m2mb_lwm2m_read(Listener(), &uri, buffer, sizeof buffer));
        {
            Listener at_the_same_address;
            agent.is_stuck = false;
            EXPECT_EQ("", at_the_same_address.heard());
        }
        EXPECT_STREQ("", buffer);
        EXPECT_EQ("4:0,0", write());
        const M2MB_LWM2M_MON_REQ_T watch{M2MB_LWM2M_MON_SET, 1};
        EXPECT_EQ(1, m2mb_lwm2m_mon(Listener(), &uri, &watch));
        host.heard();
        EXPECT_EQ("4:0,0", write()) << "nobody watches";
        {
            auto closed_meanwhile = std::make_unique<Listener>();
            EXPECT_EQ(1, m2mb_lwm2m_mon(*closed_meanwhile, &uri, &watch));
            const Guard guard(brant_lwm2m_common_mutex());
            host.heard();
            closed_meanwhile.reset();
        }
        host.heard();
        EXPECT_EQ("4:0,0", write()) << "nor then";
        EXPECT_NEAR(free, testing_agent::free_heap(), 16);
    });
}

}  // namespace
