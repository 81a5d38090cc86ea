// A whole agent for tests, without a network: requests go into the core's callback, and what it
// would send is recorded.
//
//     testing_lwm2m::run([] {
//         testing_lwm2m::provision(lwm2m::kAgentAtt);
//         testing_lwm2m::Agent agent({.id = lwm2m::kAgentAtt});
//         EXPECT_EQ("205 200", agent.get("/1/1/1"));
//     });
//
// Who has a transport of its own registers it before making the agent.
#pragma once

#include <gtest/gtest.h>

#include <cstdio>
#include <functional>
#include <string>
#include <vector>

#include "m2m/lwm2m/base/factory.h"
#include "m2m/lwm2m/base/testing.h"
#include "m2m/lwm2m/client/client.h"
#include "m2m/lwm2m/client/host.h"
#include "m2m/lwm2m/push/push.h"

namespace testing_lwm2m {

using testing_agent::content;
using testing_agent::put;

inline constexpr int kServerPort = 5683;  // of server 101
inline constexpr std::uint32_t kTurnMs = 500;

// ---- The transport

inline lwm2m::Address peer_at(int port) {
    return lwm2m::Address::of_ipv4({10, 0, 2, 2}, static_cast<std::uint16_t>(port), false);
}

struct Notified {
    std::uint64_t at_ms;
    std::string uri, token, payload;
    int format, sequence, message_id;
    bool is_confirmable;
};

struct Wire {
    std::vector<Notified> notified;  // by all agents
    bool is_down = false;
};
inline Wire& wire() {
    static auto& the_wire = *new Wire;
    return the_wire;
}

// It resolves "coap://10.0.2.2:PORT", and nothing else.
inline lwm2m::TransportHooks recording_transport() {
    lwm2m::TransportHooks hooks;
    hooks.coap_Init = [](const char*, int, bool) {
        return reinterpret_cast<lwm2m::CoapLayer*>(&wire());
    };
    hooks.coap_ResolveUriAddress = [](const char* uri, lwm2m::Address* out) {
        int port = 0;
        if (std::sscanf(uri, "%*[coaps]://10.0.2.2:%d", &port) != 1) return false;
        *out = peer_at(port);
        return true;
    };
    hooks.Lwm2mCore_FormatUriOfAddress = [](char* out, std::size_t size, const lwm2m::Address* to) {
        std::snprintf(out, size, "coap://10.0.2.2:%d", to->host_port());
    };
    hooks.coap_SendNotify = [](const char* uri, std::span<const std::uint8_t> token, int format,
                               std::span<const std::uint8_t> payload, int sequence,
                               bool is_confirmable) {
        if (wire().is_down) return 0;
        const int message_id = 1 + wire().notified.size();
        wire().notified.push_back({Lwm2mCore_GetTickCountMs(),
                                   uri,
                                   {token.begin(), token.end()},
                                   {payload.begin(), payload.end()},
                                   format,
                                   sequence,
                                   message_id,
                                   is_confirmable});
        return message_id;
    };
    return hooks;
}

// ---- Files

inline std::string directory_of(lwm2m::AgentId id) {
    return std::string("lwm2m/") + brant_lwm2m_agent_name(id) + '/';
}

inline std::string ini_path_of(lwm2m::AgentId id) {
    return directory_of(id) + "lwm2m_" + brant_lwm2m_agent_name(id) + ".ini";
}

// Adds an instance ("3_0") to DEF/, or replaces its file.
inline void put_default(lwm2m::AgentId id, const std::string& name, const std::string& lines) {
    const std::string tree = directory_of(id) + "DEF/", list = content(tree + "object_list");
    if (content(tree + name) == "(none)") {
        put(tree + "object_list", (list == "(none)" ? "" : list) + name + "\r\n");
    }
    put(tree + name, lines);
}

// An account without security at 10.0.2.2, and its server: lifetime 200, binding U.
inline void put_server(lwm2m::AgentId id, int instance, int short_server_id, int port) {
    const std::string server = std::to_string(short_server_id), at = std::to_string(instance);
    put_default(id, "0_" + at,
                "0_0=coap://10.0.2.2:" + std::to_string(port) +
                    "\r\n1_0=0\r\n2_0=3\r\n10_0=" + server + "\r\n");
    put_default(id, "1_" + at, "0_0=" + server + "\r\n1_0=200\r\n7_0=U\r\n");
}

// The agent's INI file: no DTLS, the operator of its name (BRANT for BRN), and then `settings`.
inline void put_settings(lwm2m::AgentId id, const std::string& settings = "") {
    put(ini_path_of(id), "[GENERAL]\r\nAGENT_ID=" + std::to_string(id) + "\r\nOPERATOR=" +
                             (id == lwm2m::kAgentBrn ? "BRANT" : brant_lwm2m_agent_name(id)) +
                             "\r\nDTLS_ENABLED=0\r\n" + settings);
}

// Both, with server 101 as instance 1.
inline void provision(lwm2m::AgentId id, const std::string& settings = "") {
    put_settings(id, settings);
    put_server(id, 1, 101, kServerPort);
}

// ---- Running

// What the start of the agents does, and `body` in a task of the module layer.
inline void run_in_task(const std::function<void()>& body) {
    brant_lwm2m_utils_set_root_mode(true);
    lwm2m::register_transport(recording_transport());
    if (content(lwm2m::kFactoryFile) == "(none)") {
        put(lwm2m::kFactoryFile, "[LWM2M]\nSTORAGE_CIPHER=AAD0123456789abcdefVECTOR6789unused\n");
    }
    testing_agent::Task().run(body);
}

// On a new flash folder, in virtual time. Once a process.
inline void run(const std::function<void()>& body, const testing_m2mb::Ground& ground = {}) {
    testing_agent::run([&] { run_in_task(body); }, ground);
}

// The same on the folder that is set, for the lives of `testing_flash::Folder::start`.
inline void live(const std::function<void()>& body) {
    testing_kernel::run([&] {
        testing_os::start();
        brant_lwm2m_task_mutexes_init();
        run_in_task(body);
    });
}

// ---- The agent

struct Options {
    lwm2m::AgentId id = lwm2m::kAgentAtt;
    // Defines further objects and makes their first instances; their files are loaded behind it.
    std::function<void(TarnStaticClient*)> define = {};
    // Unless it has to bootstrap, it starts bootstrapped and registered with all its servers.
    bool is_registered = true;
    // Between the start of the client and the loading of its tree.
    std::function<void(TarnStaticClient*)> before_loading = {};
};

struct Answer {
    int code;
    int format;
    std::string payload;

    // "205 200", or "404"
    std::string text() const {
        return std::to_string(code) + (payload.empty() ? "" : ' ' + payload);
    }
};

// The calling task is this agent while it lives, and is the only one to use it. Making another
// behind it is a restart, except that the white list keeps what it has in memory.
class Agent {
  public:
    explicit Agent(const Options& options = {}) : id_(options.id) {
        testing_agent::become(id_, ini_path_of(id_).c_str());
        brant_lwm2m_create_dir(nullptr, true);
        brant_lwm2m_primitive_queue_init(id_);
        int descriptor = -1;
        brant_lwm2m_sms_push_open(&descriptor);
        lwm2m::set_task_push_descriptor(descriptor);
        start_client();
        if (options.before_loading) options.before_loading(client);
        load(options);
        if (options.is_registered && !TarnStaticClient_isBootstrapRequired(client)) {
            count_as_registered();
        }
    }
    ~Agent() {
        TerminateTask(nullptr);
        TarnStaticClient_Release(&client);
        brant_lwm2m_sms_push_close(lwm2m::task_push_descriptor());
        brant_lwm2m_primitive_queue_deinit(id_);
        brant_lwm2m_appconfig_remove_client_record();
    }
    Agent(const Agent&) = delete;
    Agent& operator=(const Agent&) = delete;

    Lwm2mCoreContext* core() const { return client->core; }
    std::string file(const std::string& name) const { return content(directory_of(id_) + name); }

    void count_as_registered() const {
        Lwm2mCore_SetBootstrapStatus(core(), lwm2m::kBootstrapped);
        Lwm2mCore_UpdateAllServers(core(), Lwm2mRegistrationState::kRegistered);
    }

    // One turn of the agent's loop, without its sleep.
    void pass() const {
        TarnStaticClient_CheckSrvBootstrapStatus(client);
        TarnStaticClient_Run(client);
    }
    // Sleeps and passes, until the time is over.
    void run_for(std::uint32_t ms) const {
        const std::uint64_t end = Lwm2mCore_GetTickCountMs() + ms;
        while (Lwm2mCore_GetTickCountMs() < end) {
            m2mb_os_taskSleep(m2mb_os_ms2ticks(kTurnMs));
            pass();
        }
    }

    // From the peer at `port`. `uri` is the path and the query.
    Answer ask(lwm2m::Method method, std::string_view uri, int format = lwm2m::kNoFormat,
               std::string_view payload = "") const {
        const auto bytes = [](std::string_view text) {
            return std::span(reinterpret_cast<const std::uint8_t*>(text.data()), text.size());
        };
        const std::string_view path = uri.substr(0, uri.find('?')), query = uri.substr(path.size());
        std::vector<std::uint8_t> buffer(lwm2m::kAnswerSize);
        lwm2m::Response response{.buffer = buffer};
        Lwm2mCore_HandleCoapRequest(
            {method, core(), peer_at(port), path, query.empty() ? "?" : query, bytes(token), format,
             bytes(payload)},
            &response);
        return {response.code,
                response.content_format,
                {buffer.begin(), buffer.begin() + response.length}};
    }

    // These answer with `Answer::text`.
    std::string get(std::string_view uri, int format = lwm2m::kPlainText) const {
        return ask(lwm2m::Method::kGet, uri, format).text();
    }
    std::string discover(std::string_view uri) const { return get(uri, lwm2m::kLinkFormat); }
    std::string observe(std::string_view uri, int format = lwm2m::kPlainText) const {
        return ask(lwm2m::Method::kObserve, uri, format).text();
    }
    std::string write(std::string_view uri, std::string_view payload = "",
                      int format = lwm2m::kPlainText) const {
        return ask(lwm2m::Method::kPut, uri, format, payload).text();
    }
    std::string post(std::string_view uri, std::string_view payload = "",
                     int format = lwm2m::kTlv) const {
        return ask(lwm2m::Method::kPost, uri, format, payload).text();
    }
    std::string remove(std::string_view uri) const {
        return ask(lwm2m::Method::kDelete, uri).text();
    }

    TarnStaticClient* client = nullptr;
    int port = kServerPort;
    std::string token = "tk";

  private:
    void start_client() {
        client = TarnStaticClient_Create();
        ASSERT_NE(nullptr, client);
        lwm2m::ServerInformation* bootstrap = brant_lwm2m_appconfig_get_bootstrap_info();
        const char* directory = getTaskLwm2mPersistencePath(nullptr);
        TarnStaticClient_SetEndpoint(client, "module");
        TarnStaticClient_SetWorkingDir(client, directory);
        TarnStaticClient_CheckWorkingDir(client, bootstrap);
        TarnStaticClient_SetBsUri(client, bootstrap->uri);
        TarnStaticClient_SetListenAddress(client, "0.0.0.0", brant_lwm2m_appconfig_get_coap_port());
        ASSERT_EQ(0, TarnStaticClient_SetApplicationContext(client, nullptr));
        TarnStaticClient_UseWorkingDir(client, directory);
    }

    void load(const Options& options) const {
        ListHead later;
        if (!TarnStaticClient_isBootstrapRequired(client)) {
            Lwm2mCore_CheckDirectoryStructure(core(), TarnStaticClient_GetWorkingDir(client),
                                              &later);
            TarnStaticClient_WriteToFileEnable(client, true);
        }
        if (options.define) options.define(client);
        for (lwm2m::ScanEntry& entry : lwm2m::entries<lwm2m::ScanEntry>(later)) {
            TarnStaticClient_LoadValuesFile(client, entry.path);
            m2mb_os_free(&entry);
        }
        brant_lwm2m_obj_if_restore_values(lwm2m::kAgentCommon, client);
        brant_lwm2m_obj_if_restore_values(id_, client);
    }

    lwm2m::AgentId id_;
};

// ---- Payloads

// One TLV element of up to 255 bytes.
inline std::string tlv(int kind, int id, const std::string& value) {
    return std::string{char(kind << 6 | 0x28), char(id >> 8), char(id), char(value.size())} + value;
}
inline std::string tlv_instance(int id, const std::string& resources) {
    return tlv(0, id, resources);
}
inline std::string tlv_element(int id, const std::string& value) { return tlv(1, id, value); }
inline std::string tlv_multiple(int id, const std::string& elements) {
    return tlv(2, id, elements);
}
inline std::string tlv_resource(int id, const std::string& value) { return tlv(3, id, value); }
inline std::string tlv_number(std::int64_t number) {
    std::string bytes;
    for (int shift = 56; shift >= 0; shift -= 8) bytes += char(number >> shift);
    return bytes;
}
inline std::string tlv_resource(int id, std::int64_t number) {
    return tlv_resource(id, tlv_number(number));
}

}  // namespace testing_lwm2m
