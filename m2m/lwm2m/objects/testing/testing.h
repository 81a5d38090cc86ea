// For tests of objects: the agent of `m2m/lwm2m/testing` with its services open, and the modem.
//
//     testing_agent_objects::run([] {
//         const testing_agent_objects::Agent agent({OBJECT(Device)}, "VZW");
//         EXPECT_EQ("205 Brant", agent.get("/3/0/0"));
//     });
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "core/storage/flash/flash_device.h"
#include "m2m/lwm2m/services/services.h"
#include "m2m/lwm2m/testing/testing.h"
#include "m2m/m2mb/info/testing.h"
#include "m2m/m2mb/pdp/testing.h"

#define OBJECT(name) \
    testing_agent_objects::Steps { Brant_##name##Object_Define, Brant_##name##Object_Start }

namespace testing_agent_objects {

using testing_lwm2m::content;
using testing_lwm2m::put;
using testing_lwm2m::tlv_element;
using testing_lwm2m::tlv_instance;
using testing_lwm2m::tlv_multiple;
using testing_lwm2m::tlv_resource;
using testing_lwm2m::wire;
using testing_m2mb::script;

inline void run(const std::function<void()>& body, std::vector<std::function<void()>> starts = {}) {
    starts.push_back(testing_pdp::start);
    const auto with_factory_record = [&] {
        testing_info::install(testing_info::record(2));
        body();
    };
    testing_lwm2m::run(with_factory_record,
                       {.modem = true, .device = &flash_driver, .starts = starts});
}

inline void sleep_ms(std::uint32_t ms) { m2mb_os_taskSleep(m2mb_os_ms2ticks(ms)); }

template <typename Number>
std::string raw(Number number) {
    return {reinterpret_cast<const char*>(&number), sizeof number};
}

struct Steps {
    void (*define)(TarnStaticClient* client);
    void (*start)(TarnStaticClient* client);
};

// A write that must fail, as the handler sees it.
struct Refusal {
    int resource;
    std::string value;
    int result;
    int resource_instance = 0;
};

// Its files are those of the agent BRN, whatever the operator; the next one finds them.
class Agent : public testing_lwm2m::Agent {
  public:
    explicit Agent(const std::vector<Steps>& objects, const std::string& operator_name = "BRANT",
                   const std::string& settings = "")
        : testing_lwm2m::Agent(prepare(objects, operator_name, settings)) {}
    ~Agent() {
        TerminateTask(nullptr);
        for (const auto close : {brant_lwm2m_utils_gnss_stop, brant_lwm2m_utils_fota_deinit,
                                 brant_lwm2m_utils_ati_deinit, brant_lwm2m_utils_pdp_deinit,
                                 brant_lwm2m_utils_net_deinit, brant_lwm2m_utils_nv_deinit,
                                 brant_lwm2m_utils_info_deinit}) {
            close();
        }
    }

    // As the host reads and writes: one resource instance, in the module's own form.
    std::string value(int object, int instance, int resource, int resource_instance = 0) const {
        const void* data = nullptr;
        std::size_t length = 0;
        if (TarnStaticClient_ReadValue(client, object, instance, resource, resource_instance, &data,
                                       &length) < 0) {
            return "(" + std::to_string(Lwm2m_GetLastError()) + ")";
        }
        return {static_cast<const char*>(data), length};
    }
    int set(int object, int instance, int resource, const std::string& bytes,
            int resource_instance = 0) const {
        TarnStaticClient_WriteValue(client, object, instance, resource, resource_instance,
                                    bytes.data(), bytes.size());
        return Lwm2m_GetLastError();
    }

    int read_whole(const std::string& path) const {
        return ask(lwm2m::Method::kGet, path, lwm2m::kTlv).code;
    }
    // One instance of a multiple resource, from a server.
    std::string write_element(const std::string& instance_path, int resource, int id,
                              const std::string& bytes) const {
        return post(instance_path, tlv_multiple(resource, tlv_element(id, bytes)));
    }

    void expect_refusals(int object, int instance, const std::vector<Refusal>& cases) const {
        for (const auto& [resource, bytes, result, element] : cases) {
            SCOPED_TRACE(testing::Message()
                         << resource << '/' << element << " = " << testing::PrintToString(bytes));
            const std::string before = value(object, instance, resource, element);
            EXPECT_EQ(result, set(object, instance, resource, bytes, element));
            EXPECT_EQ(before, value(object, instance, resource, element));
        }
    }

    // Behind a first read, which may leave what is made only once.
    void expect_reads_take_nothing(const std::string& path, int count) const {
        ASSERT_EQ(205, read_whole(path));
        sleep_ms(100);  // another task gives back what the read has asked it for
        const auto before = testing_pdp::heaps_used();
        for (int i = 0; i < count; ++i) ASSERT_EQ(205, read_whole(path));
        EXPECT_EQ(before, testing_pdp::heaps_used());
    }

    void bring_context_up() const {
        ASSERT_EQ(0, brant_lwm2m_utils_pdp_activate(brant_lwm2m_appconfig_get_config()->apn_class));
        for (int i = 0; i < 1000 && !brant_lwm2m_utils_task_cid_active(); ++i) sleep_ms(100);
        testing_dss::settle();
    }

  private:
    static testing_lwm2m::Options prepare(const std::vector<Steps>& objects,
                                          const std::string& operator_name,
                                          const std::string& settings) {
        using namespace testing_lwm2m;
        put(ini_path_of(lwm2m::kAgentBrn), "[GENERAL]\r\nAGENT_ID=0\r\nOPERATOR=" + operator_name +
                                               "\r\nDTLS_ENABLED=0\r\nAPN_CLASS=1\r\n" + settings);
        put_server(lwm2m::kAgentBrn, 1, 101, kServerPort);
        const auto define = [=](TarnStaticClient* client) {
            for (const auto open : {brant_lwm2m_utils_info_init, brant_lwm2m_utils_nv_init,
                                    brant_lwm2m_utils_net_init, brant_lwm2m_utils_pdp_init}) {
                EXPECT_EQ(0, open());
            }
            for (const Steps& object : objects) object.define(client);
            for (const Steps& object : objects) object.start(client);
        };
        return {.id = lwm2m::kAgentBrn, .define = define};
    }
};

// The payloads of the notifications so far whose address ends in `path`: "1 2".
inline std::string notified(const std::string& path) {
    std::string all;
    for (const auto& one : wire().notified) {
        if (one.uri.ends_with(path)) all += (all.empty() ? "" : " ") + one.payload;
    }
    return all;
}

// Gives the agent a state machine, as far as the objects can tell.
inline void pretend_session() {
    lwm2m::SessionHooks hooks;
    hooks.brant_lwm2m_sm_exists = lwm2m::answers<true>;
    lwm2m::register_session(hooks);
}

// "KIND after DELAY" of the next notice in the queue.
inline std::string next_notice() {
    lwm2m::Primitive code;
    for (void* record; brant_lwm2m_primitive_get(lwm2m::kAgentBrn, &code, &record) == 0;) {
        const m2mb::Ptr<lwm2m::InfoNotice> notice(static_cast<lwm2m::InfoNotice*>(record));
        if (code != lwm2m::kInfoInd) continue;
        return std::to_string(notice->kind) + " after " + std::to_string(notice->value);
    }
    return "(none)";
}

}  // namespace testing_agent_objects
