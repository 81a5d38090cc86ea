#include <deque>

#include "m2m/lwm2m/base/testing.h"
#include "m2m/m2mb/atp/testing.h"

TRACE_SOURCE("test", TC_LWM2M);

namespace {

using namespace lwm2m;
using testing_agent::become;
using testing_agent::free_heap;
using testing_agent::put;
using testing_agent::run;
using testing_agent::Trace;

auto* const kClient = reinterpret_cast<TarnStaticClient*>(0x1000);

TEST(AgentTasks, TwoAgentsEachSeeTheirOwn) {
    run([] {
        put("att.ini", "[GENERAL]\nOPERATOR=ATT\nDTLS_MAX_ALERTS=3");
        put("brn.ini", "[GENERAL]\nOPERATOR=BRANT");
        Trace trace;
        testing_agent::Task att, brn;
        att.run([] {
            become(kAgentAtt, "att.ini");
            Lwm2m_SetLastError(kNotFound);
        });
        brn.run([] {
            become(kAgentBrn, "brn.ini");
            Lwm2m_SetLastError(kAlreadyDefined);
        });
        trace.text.clear();
        att.run([] {
            EXPECT_EQ(kForAtt, brant_lwm2m_appconfig_get_operator_profile());
            EXPECT_EQ(3, brant_lwm2m_appconfig_get_dtls_max_alerts());
            EXPECT_EQ(6001, brant_lwm2m_appconfig_get_coap_port());
            EXPECT_EQ(404, Lwm2m_GetLastError());
            AGENT_TRACE(LOG, "one\n");
        });
        brn.run([] {
            EXPECT_EQ(kForBrant, brant_lwm2m_appconfig_get_operator_profile());
            EXPECT_EQ(12, brant_lwm2m_appconfig_get_dtls_max_alerts());
            EXPECT_EQ(6002, brant_lwm2m_appconfig_get_coap_port());
            EXPECT_EQ(1000, Lwm2m_GetLastError());
            AGENT_TRACE(LOG, "%s", "100%s");
        });
        AGENT_TRACE(LOG, "three");
        EXPECT_EQ("--ATT one\n--BRN 100%s\n----- three\n", trace.text);
        EXPECT_EQ(0, Lwm2m_GetLastError());
        EXPECT_EQ(10, peek_task_index()) << "neither the trace nor the last result claims a record";
        EXPECT_EQ(2, brant_lwm2m_running_agent_count());
    });
}

TEST(AgentTasks, AnEleventhGetsNoRecordUntilOneIsReset) {
    run([] {
        std::deque<testing_agent::Task> tasks(10);
        for (int index = 0; index < 10; ++index) {
            EXPECT_EQ(index, brant_lwm2m_task_index(tasks[index].handle()));
        }
        Trace trace;
        const std::uint32_t before = free_heap();
        EXPECT_EQ(10, brant_lwm2m_task_index(nullptr));
        EXPECT_EQ(-1, setTaskLwm2mHandle(nullptr, kNetSlot, &trace));
        EXPECT_TRUE(trace.had("setTaskLwm2mHandle Fails to set  for index 1. TaskIdx 10 "));
        EXPECT_EQ(kRunning, getTaskLwm2mRequiredAction(nullptr));
        EXPECT_EQ(kAgentUnset, getTaskLwm2mAgentId(nullptr));
        EXPECT_EQ(nullptr, brant_lwm2m_appconfig_get_client_record());
        EXPECT_EQ(30000, brant_lwm2m_appconfig_get_dm_attempt_timeout());
        EXPECT_EQ(kForBrant, brant_lwm2m_appconfig_get_operator_profile());
        EXPECT_EQ(before, free_heap());

        // The last place is searched like the first.
        auto* machine = reinterpret_cast<StateMachine*>(&trace);
        tasks[9].run([&] {
            brant_lwm2m_task_set_agent(nullptr, kAgentMww);
            brant_lwm2m_set_task_state_machine(machine);
            EXPECT_EQ(nullptr, brant_lwm2m_get_agent_state_machine(kAgentMww)) << "not live";
            become(kAgentMww);
        });
        EXPECT_EQ(machine, brant_lwm2m_get_agent_state_machine(kAgentMww));

        EXPECT_EQ(0, brant_lwm2m_reset_task(tasks[4].handle()));
        EXPECT_EQ(4, brant_lwm2m_task_index(nullptr));
    });
}

TEST(AgentTasks, ATaskThatIsNotLiveActsForItsAgent) {
    run([] {
        brant_lwm2m_utils_mkdirs("lwm2m/");
        testing_agent::Task agent;
        agent.run([] {
            EXPECT_EQ(-1, brant_lwm2m_create_dir(nullptr, true));
            become(kAgentMe2);
            EXPECT_EQ(0, brant_lwm2m_create_dir(nullptr, true));
            brant_lwm2m_appconfig_set_client_info(kClient);
        });
        EXPECT_EQ(0, brant_lwm2m_utils_is_dir("lwm2m/ME2"));
        EXPECT_EQ(nullptr, brant_lwm2m_appconfig_get_client_info());
        brant_lwm2m_task_set_agent(nullptr, kAgentMe2);
        EXPECT_EQ(kClient, brant_lwm2m_appconfig_get_client_info());
        EXPECT_STREQ("lwm2m/ME2/", getTaskLwm2mPersistencePath(nullptr));
        EXPECT_EQ(kAgentMe2, brant_lwm2m_appconfig_get_agent_kind(kClient));
        EXPECT_EQ(kAgentCommon, brant_lwm2m_appconfig_get_agent_kind(nullptr));

        EXPECT_EQ(0, brant_lwm2m_appconfig_remove_client_record()) << "leaves the agent's alone";
        int count = 0;
        const m2mb::Ptr<TarnStaticClient*[]> clients(
            brant_lwm2m_appconfig_get_running_clients(&count));
        ASSERT_EQ(1, count);
        EXPECT_EQ(kClient, clients[0]);
    });
}

TEST(AgentTasks, TheEndOfAClientTerminatesItsObjectsAndFreesAll) {
    run([] {
        static std::string calls;
        constexpr InitFn kFirst = [](TarnStaticClient*, int, int) { calls += "first"; };
        constexpr InitFn kSecond = [](TarnStaticClient*, int, int) { calls += "second"; };
        constexpr TerminateFn kRemove = [](TarnStaticClient* client, int object, int instance) {
            EXPECT_EQ(kClient, client);
            EXPECT_EQ(kClient, brant_lwm2m_appconfig_get_client_info());
            calls += std::to_string(object) + "/" + std::to_string(instance) + " ";
            return 0;
        };
        register_object_remover([](TarnStaticClient* client, TerminateFn terminate, int object) {
            return terminate(client, object, 7);
        });
        const std::uint32_t before = free_heap();
        become(kAgentVzw);
        brant_lwm2m_appconfig_set_client_info(kClient);
        EXPECT_EQ(0, addInitFn(nullptr, kFirst, 3) | addInitFn(nullptr, kSecond, 3));
        EXPECT_EQ(kFirst, brant_lwm2m_get_init_fn(nullptr, 3));
        EXPECT_EQ(nullptr, brant_lwm2m_get_init_fn(nullptr, 4));
        for (const int object : {5, 3, 5}) addTerminateFn(nullptr, kRemove, object);
        setTaskLwm2mNvData(nullptr, "old", 3);
        setTaskLwm2mNvData(nullptr, "item", 4);
        char item[5];
        EXPECT_EQ(-1, getTaskLwm2mNvData(nullptr, item, 4));
        EXPECT_EQ(0, getTaskLwm2mNvData(nullptr, item, 5));
        EXPECT_STREQ("item", item);
        setTaskLwm2mCid(nullptr, 2);
        brant_lwm2m_mark_cid_up(2);

        EXPECT_EQ(0, brant_lwm2m_appconfig_remove_client_record());
        EXPECT_EQ("5/7 3/7 ", calls);
        EXPECT_EQ(before, free_heap());
        EXPECT_EQ(-1, brant_lwm2m_agent_is_running(kAgentVzw));
        EXPECT_EQ(-1, TerminateTask(nullptr));
        EXPECT_EQ(1, getTaskLwm2mCidNotify(nullptr)) << "outlives the reset";
    });
}

TEST(AgentTasks, RefusesWhatIsOutOfRange) {
    run([] {
        Trace trace;
        std::uint8_t value = 0, flag = 0;
        EXPECT_EQ(-1, setTaskLwm2mNetHandleEdrx(nullptr, 12, 5, 1));
        EXPECT_TRUE(trace.had("setTaskLwm2mNetHandleEdrx fails: taskIndex 10 acc_tech 12"));
        EXPECT_EQ(0, setTaskLwm2mNetHandleEdrx(nullptr, 11, 5, 1));
        EXPECT_EQ(-1, setTaskLwm2mNetHandleEdrx(nullptr, 11, 6, 2));
        EXPECT_EQ(0, getTaskLwm2mNetHandleEdrx(nullptr, 11, &value, &flag));
        EXPECT_EQ(std::pair(6, 1), std::pair(+value, +flag));
        EXPECT_EQ(-2, setTaskLwm2mPSMHandleConfParam(nullptr, kPsmEnabled, 2));
        EXPECT_EQ(-1, setTaskLwm2mNetHandleData(nullptr, 11, 0));
        EXPECT_EQ(-1, setTaskLwm2mSmsHandleSca(nullptr, std::string(22, '1').c_str()));
        EXPECT_EQ(0, setTaskLwm2mSmsHandleSca(nullptr, std::string(21, '1').c_str()));
        EXPECT_EQ(-1, setTaskLwm2mCurrentAction(nullptr, 5));
        EXPECT_EQ(nullptr, getTaskLwm2mHandleData(nullptr, 19));
        for (const int cid : {0, 7}) EXPECT_EQ(-1, setTaskLwm2mPdpActivated(nullptr, cid, 1, 0));
        std::uint64_t time = 0;
        EXPECT_EQ(0, setTaskLwm2mPdpActivated(nullptr, 6, 1, 5'000'000'000));
        EXPECT_EQ(0, getTaskLwm2mPdpActivated(nullptr, 6, &flag, &time));
        EXPECT_EQ(5'000'000'000, time);
    });
}

TEST(AgentTrace, CutsALongMessage) {
    run([] {
        static std::size_t length;
        const Trace trace;
        msg::outlets.print = [](const msg::Call&, std::va_list arguments) -> std::uint64_t {
            length = std::strlen(va_arg(arguments, const char*));
            return 0;
        };
        EXPECT_EQ(0, AGENT_TRACE(LOG, "%s", std::string(5000, 'x').c_str()));
        EXPECT_EQ(4095u, length);
    });
}

TEST(AgentTrace, UnsolicitedLinesNeedTheSwitchOrForce) {
    testing_atp::run([](M2MB_ATP_T* parser) {
        brant_lwm2m_task_mutexes_init();
        const auto heard = [](bool force) {
            const int result = brant_lwm2m_utils_debug_urc("LWM2M-X", force);
            const bool has_come = testing_atp::host.talk("").find("LWM2M-X") != std::string::npos;
            EXPECT_EQ(has_come ? 0 : -1, result);
            return has_come;
        };
        EXPECT_FALSE(heard(true));
        EXPECT_EQ(10, peek_task_index());
        become(kAgentBrn);
        setTaskLwm2mHandle(nullptr, kAtpSlot, parser);
        brant_lwm2m_appconfig_get_config()->customization = kForBrant;
        EXPECT_FALSE(heard(false));
        brant_lwm2m_urc_set_forced(true);
        EXPECT_TRUE(heard(false));
        brant_lwm2m_appconfig_get_config()->customization = kForTmo;
        EXPECT_FALSE(heard(false));
        EXPECT_TRUE(heard(true));
    });
}

TEST(AgentQueues, OperatorsShareOneThatRefusesThe26th) {
    run([] {
        const std::uint32_t before = free_heap();
        EXPECT_EQ(-1, brant_lwm2m_primitive_send(kAgentVzw, kInfoInd, nullptr));
        EXPECT_EQ(-1, brant_lwm2m_primitive_queue_init(kAgentCommon));
        EXPECT_EQ(0, brant_lwm2m_primitive_queue_init(1) | brant_lwm2m_primitive_queue_init(3));
        EXPECT_FALSE(brant_lwm2m_primitive_queue_ready(kAgentBrn));
        void* first = m2mb_os_malloc(8);
        EXPECT_EQ(0, brant_lwm2m_primitive_send(kAgentVzw, kNotifyInd, first));
        EXPECT_EQ(0, brant_lwm2m_primitive_send(kAgentVzw, kNotifyInd, nullptr))
            << "takes no place";
        for (int sent = 1; sent < 25; ++sent) {
            EXPECT_EQ(0, brant_lwm2m_primitive_send(kAgentTmo, kInfoInd, m2mb_os_malloc(8)));
        }
        const std::uint32_t ticks = m2mb_os_getSysTicks();
        EXPECT_EQ(-1, brant_lwm2m_primitive_send(kAgentTmo, kEnableReq, nullptr));
        EXPECT_EQ(ticks, m2mb_os_getSysTicks());

        Primitive code;
        void* record;
        EXPECT_EQ(0, brant_lwm2m_primitive_get(kAgentTmo, &code, &record));
        EXPECT_EQ(std::pair(kNotifyInd, first), std::pair(code, record));
        m2mb_os_free(record);
        brant_lwm2m_primitive_queue_deinit(1);
        EXPECT_TRUE(brant_lwm2m_primitive_queue_ready(1));
        brant_lwm2m_primitive_queue_deinit(3);
        EXPECT_FALSE(brant_lwm2m_primitive_queue_ready(1));
        EXPECT_EQ(before, free_heap());
    });
}

TEST(AgentQueues, NewsWaitInTheirOrderWhateverElseDoes) {
    run([] {
        const std::uint32_t before = free_heap();
        const ResourcePath first{9, 0, 0, 0}, second{9, 0, 1, 0};
        EXPECT_EQ(-1, send_news(kAgentBrn, kMonitorInd, first)) << "no queue";
        EXPECT_EQ(0, brant_lwm2m_primitive_queue_init(kAgentBrn));
        while (brant_lwm2m_primitive_send(kAgentBrn, kGetStatReq, nullptr) == 0) continue;
        const struct {
            Primitive code;
            ResourcePath path;
            bool is_known = false;
        } kNews[] = {
            {kMonitorInd, first}, {kInfoInd, second},         {kMonitorInd, second},
            {kInfoInd, second},   {kMonitorInd, first, true},
        };
        for (const auto& one : kNews) EXPECT_EQ(0, send_news(kAgentBrn, one.code, one.path));
        const auto next = [](auto get) {
            Primitive code = kMsgNone;
            void* record = nullptr;
            EXPECT_EQ(0, get(kAgentBrn, &code, &record));
            const m2mb::Ptr<ResourcePath> path(static_cast<ResourcePath*>(record));
            return std::pair(code, path != nullptr ? *path : ResourcePath{});
        };
        EXPECT_EQ(std::pair(kMonitorInd, first), next(brant_lwm2m_news_get));
        for (int sent = 0; sent < 25; ++sent) {
            EXPECT_EQ(kGetStatReq, next(brant_lwm2m_primitive_get).first);
        }
        for (const auto& one : std::span(kNews).subspan(1)) {
            if (!one.is_known) {
                EXPECT_EQ(std::pair(one.code, one.path), next(brant_lwm2m_primitive_get));
            }
        }
        EXPECT_EQ(0, send_news(kAgentBrn, kMonitorInd, first)) << "it has been told since";
        EXPECT_EQ(first, next(brant_lwm2m_primitive_get).second);
        brant_lwm2m_primitive_queue_deinit(kAgentBrn);
        EXPECT_EQ(before, free_heap());
    });
}

TEST(AgentQueues, ASendWakesByItsCode) {
    run([] {
        M2MB_OS_EV_T* events = nullptr;
        ASSERT_EQ(0, brant_lwm2m_utils_os_ev_init(&events));
        become(kAgentAtt);
        setTaskLwm2mHandle(nullptr, kWakeSlot, events);
        brant_lwm2m_primitive_queue_init(kAgentBrn);
        const struct {
            int code;
            const char* name;
            std::uint32_t bits, pause_ms = 0;
        } kCases[] = {
            {1, "ENABLE_REQ", 0x20000, 400},
            {2, "DISABLE_REQ", 0x10000},
            {3, "ENABLE_READ_REQ", 0x20000},
            {5, "GET_STAT_REQ", 0x10000},
            {20, "READ_REQ", 0x10000},
            {28, "GET_TYPE", 0x10000},
            {48, "STS_RES", 0},
            {68, "SRV_INFO_IND", 0},
            {69, "MONITOR_IND", 0x10000},
            {200, "PRIMS_MAX", 0},
        };
        for (const auto& one : kCases) {
            const std::uint64_t start = Lwm2mCore_GetTickCountMs();
            EXPECT_EQ(0, brant_lwm2m_primitive_send(kAgentBrn, Primitive(one.code), nullptr));
            EXPECT_NEAR(one.pause_ms, Lwm2mCore_GetTickCountMs() - start, 20) << one.name;
            brant_lwm2m_ev_set(events, 1);
            std::uint32_t bits = 0;
            EXPECT_EQ(0, brant_lwm2m_ev_wait(events, 0x30001, &bits));
            EXPECT_EQ(one.bits | 1, bits) << one.name;
            EXPECT_STREQ(one.name, brant_lwm2m_primitive_name(one.code));
        }
    });
}

}  // namespace
