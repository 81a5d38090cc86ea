// The requests, on their way into an agent's queue.
#include "m2m/lwm2m/api/api.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string_view>

#include "m2m/lwm2m/api/handles.h"
#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/base/factory.h"
#include "m2m/m2mb/os/owned.h"

TRACE_SOURCE("m2mb_lwm2m", TC_LWM2M);

using namespace lwm2m;

// Begins a call: `caller` is what it needs of the handle.
#define ENTER(handle)                                          \
    AGENT_TRACE(DEBUG, "%s@%d: entering", __func__, __LINE__); \
    const auto caller = api::caller_of(handle);                \
    if (!caller) return m2mb::kInvalid

namespace {

constexpr const char* kRequestNames[] = {"READ", "WRITE", "EXEC",  "STS", "SET",
                                         "GET",  "MON",   "NWIST", "TYPE"};
constexpr int kPortfolioObject = 16;
constexpr std::size_t kLongestUrl = 255;

// Their addresses are in the factory file.
constexpr struct DefaultServer {
    std::uint8_t code;
    const char* key;
    bool is_bootstrap_server;
} kDefaultServers[] = {
    {0, "STS_SERVER_0", true},    {10, "STS_SERVER_10", true}, {11, "STS_SERVER_11", false},
    {12, "STS_SERVER_12", false}, {20, "STS_SERVER_20", true},
};

bool runs(int agent) {
    if (brant_lwm2m_agent_is_running(agent) == 0) return true;
    AGENT_TRACE(ERROR, "Agent Id %d is not valid", agent);
    return false;
}

template <typename Record>
int post(int agent, Primitive code, m2mb::Ptr<Record> record) {
    if (record == nullptr) {
        AGENT_TRACE(ERROR, "Error: not enough memory in heap for data management");
        return m2mb::kFailed;
    }
    if (!brant_lwm2m_primitive_queue_ready(agent)) return m2mb::kFailed;
    // The operators' agents share a queue, and another one must not answer.
    if (!runs(agent)) return M2MB_LWM2M_NO_AGENT;
    const Asker asker = record->asker;
    const bool is_recorded = agent == kAgentBrn && api::serve_own_agent(asker);
    if (!api::take_place(asker)) return m2mb::kFailed;

    const bool is_switch = is_recorded && (code == kEnableReq || code == kDisableReq);
    if (is_switch) brant_lwm2m_appconfig_set_sm_cmd_available(false);
    if (brant_lwm2m_primitive_send(agent, code, record.get()) == 0) {
        record.release();
        return m2mb::kDone;
    }
    if (is_switch) brant_lwm2m_appconfig_set_sm_cmd_available(true);
    api::give_place_back(asker);
    return m2mb::kFailed;
}

template <typename Record>
int post_copy(int agent, Primitive code, const Record& record) {
    m2mb::Ptr<Record> copy = m2mb::make<Record>();
    if (copy != nullptr) *copy = record;
    return post(agent, code, std::move(copy));
}

// With `payload` the request gets a copy of that many bytes, and a zero behind them.
int m2mb_lwm2m_send_req(Primitive code, const ResourceRequest& request,
                        const void* payload = nullptr) {
    const std::size_t extra = payload != nullptr ? request.size + 1 : 0;
    m2mb::Ptr<ResourceRequest> record(
        static_cast<ResourceRequest*>(m2mb_os_calloc(sizeof request + extra)));
    if (record != nullptr) {
        *record = request;
        if (payload != nullptr) record->data = std::memcpy(record.get() + 1, payload, request.size);
    }
    const m2mb_lwm2m_uri& uri = request.uri;
    AGENT_TRACE(LOG, "M2MB %s for agent #%d: %d bytes to /%d/%d/%d/%d (%d)",
                kRequestNames[code - kReadReq], request.agent, request.size, uri.object,
                uri.instance, uri.resource, uri.resource_instance, uri.level);
    return post(request.agent, code, std::move(record));
}

// The id of the host device, which only that operator's servers may see.
bool is_hidden(int agent, const m2mb_lwm2m_uri& uri) {
    const bool is_first = uri.level != M2MB_LWM2M_RESOURCE_INSTANCE || uri.resource_instance == 0;
    if (agent != kAgentAtt || uri.object != kPortfolioObject || uri.resource != 0 || !is_first) {
        return false;
    }
    AGENT_TRACE(ERROR, "Agent Id %d is not allowed to read the resource /%d/%d/%d", agent,
                uri.object, uri.instance, uri.resource);
    return true;
}

bool has_url(const M2MB_LWM2M_STS_REQ_T& request) {
    return request.type == M2MB_LWM2M_STS_URL || request.type == M2MB_LWM2M_STS_URL_AND_FLAG;
}

bool is_valid(const M2MB_LWM2M_STS_REQ_T& request) {
    if (has_url(request)) {
        return request.url != nullptr && request.url_size != 0 && request.is_bootstrap_server < 2;
    }
    return request.type == M2MB_LWM2M_STS_DEFAULT_SERVER ||
           request.type == M2MB_LWM2M_STS_FACTORY_RESET;
}

int send_server(const api::Caller& caller, std::string_view url, bool is_bootstrap_server) {
    if (url.size() > kLongestUrl || !(url.starts_with("coap://") || url.starts_with("coaps://"))) {
        AGENT_TRACE(ERROR, "%s@%d: malformed URL", "m2mb_lwm2m_sts", __LINE__);
        return m2mb::kFailed;
    }
    char payload[kLongestUrl + sizeof ",1"];
    const std::uint16_t length = std::snprintf(payload, sizeof payload, "%.*s,%d", int(url.size()),
                                               url.data(), is_bootstrap_server);
    return m2mb_lwm2m_send_req(kStsReq,
                               {caller.asker,
                                {M2MB_LWM2M_RESOURCE, 0, 0, 0, 0},
                                nullptr,
                                length,
                                is_bootstrap_server,
                                caller.target_agent},
                               payload);
}

int send_default_server(const api::Caller& caller, std::uint8_t code) {
    const auto* server = std::ranges::find(kDefaultServers, code, &DefaultServer::code);
    char url[128];
    if (server == std::end(kDefaultServers) || factory_secret(server->key, url, sizeof url) < 0) {
        AGENT_TRACE(ERROR, "%s@%d: server specified not existent", "m2mb_lwm2m_sts", __LINE__);
        return m2mb::kFailed;
    }
    return send_server(caller, url, server->is_bootstrap_server);
}

}  // namespace

// ---- The session

int m2mb_lwm2m_enable(m2mb_lwm2m_handle* handle, const M2MB_LWM2M_ENABLE_REQ_T* request) {
    ENTER(handle);
    if (request == nullptr) return m2mb::kInvalid;
    const auto [settings, action] = *request;
    if (action == M2MB_LWM2M_READ_ENABLE) {
        AGENT_TRACE(LOG, "M2MB ENABLE READ cmd for agent #%d", caller->agent);
        return post_copy(caller->agent, kEnableReadReq, EnableRequest{caller->asker, {}});
    }
    if (action != M2MB_LWM2M_ENABLE) return m2mb::kInvalid;
    AGENT_TRACE(LOG,
                "M2MB ENABLE for agent #%d: apnclass=%d guardRequestEventSecs=%d "
                "guardReleaseEventSecs=%d mode=%d",
                caller->agent, settings.apn_class, settings.guard_request_seconds,
                settings.guard_release_seconds, settings.ack_mode);
    return post_copy(caller->agent, kEnableReq, EnableRequest{caller->asker, settings});
}

int m2mb_lwm2m_disable(m2mb_lwm2m_handle* handle) {
    ENTER(handle);
    AGENT_TRACE(LOG, "M2MB DISABLE for agent #%d", caller->agent);
    return post_copy(caller->agent, kDisableReq, ShortRequest{caller->asker, caller->agent});
}

int m2mb_lwm2m_ack(m2mb_lwm2m_handle* handle, const M2MB_LWM2M_ACK_REQ_T* request) {
    ENTER(handle);
    if (request == nullptr) return m2mb::kInvalid;
    const std::uint8_t action = request->action;
    if (action != M2MB_LWM2M_ACKNOWLEDGE) {
        AGENT_TRACE(ERROR, "%s@%d: received ack with invalid value (%d)", __func__, __LINE__,
                    action);
        return m2mb::kInvalid;
    }
    AGENT_TRACE(LOG, "M2MB ACK for agent #%d: action=%d", caller->agent, action);
    return post_copy(caller->agent, kAckReq, ShortRequest{caller->asker, action});
}

int m2mb_lwm2m_get_stat(m2mb_lwm2m_handle* handle) {
    ENTER(handle);
    AGENT_TRACE(LOG, "M2MB GET STAT (%d)", caller->agent);
    return post_copy(caller->agent, kGetStatReq, ShortRequest{caller->asker, caller->agent});
}

// ---- Resources

int m2mb_lwm2m_read(m2mb_lwm2m_handle* handle, const m2mb_lwm2m_uri* uri, void* buffer,
                    std::uint16_t size) {
    ENTER(handle);
    if (uri == nullptr || buffer == nullptr || size == 0) return M2MB_LWM2M_BAD_ARGUMENT;
    const ResourceRequest request{caller->asker, *uri, buffer, size, 0, caller->target_agent};
    if (!runs(request.agent) || is_hidden(request.agent, request.uri)) return M2MB_LWM2M_NO_AGENT;
    return m2mb_lwm2m_send_req(kReadReq, request);
}

int m2mb_lwm2m_write(m2mb_lwm2m_handle* handle, const m2mb_lwm2m_uri* uri, const void* data,
                     std::uint16_t size) {
    ENTER(handle);
    if (uri == nullptr || data == nullptr) return M2MB_LWM2M_BAD_ARGUMENT;
    if (!runs(caller->target_agent)) return M2MB_LWM2M_NO_AGENT;
    return m2mb_lwm2m_send_req(kWriteReq,
                               {caller->asker, *uri, nullptr, size, 0, caller->target_agent}, data);
}

int m2mb_lwm2m_exec(m2mb_lwm2m_handle* handle, const m2mb_lwm2m_uri* uri) {
    ENTER(handle);
    if (uri == nullptr) return M2MB_LWM2M_BAD_ARGUMENT;
    if (!runs(caller->target_agent)) return M2MB_LWM2M_NO_AGENT;
    return m2mb_lwm2m_send_req(kExecReq,
                               {caller->asker, *uri, nullptr, 0, 0, caller->target_agent});
}

int m2mb_lwm2m_get_resource_type(m2mb_lwm2m_handle* handle, const m2mb_lwm2m_uri* uri,
                                 std::uint16_t* type) {
    ENTER(handle);
    if (uri == nullptr || type == nullptr) return M2MB_LWM2M_BAD_ARGUMENT;
    if (brant_lwm2m_agent_is_running(caller->target_agent) != 0) {
        AGENT_TRACE(ERROR, "Agent Id is not valid");
        return M2MB_LWM2M_NO_AGENT;
    }
    return m2mb_lwm2m_send_req(kGetTypeReq,
                               {caller->asker, *uri, type, sizeof *type, 0, caller->target_agent});
}

int m2mb_lwm2m_set(m2mb_lwm2m_handle* handle, const m2mb_lwm2m_uri* uri, const void* data,
                   std::uint16_t size) {
    ENTER(handle);
    if (uri == nullptr || data == nullptr || size == 0) return M2MB_LWM2M_BAD_ARGUMENT;
    return m2mb_lwm2m_send_req(kSetReq, {caller->asker, *uri, nullptr, size, 0, caller->agent},
                               data);
}

int m2mb_lwm2m_get(m2mb_lwm2m_handle* handle, const m2mb_lwm2m_uri* uri, void* buffer,
                   std::uint16_t size) {
    ENTER(handle);
    if (uri == nullptr || buffer == nullptr || size == 0) return M2MB_LWM2M_BAD_ARGUMENT;
    return m2mb_lwm2m_send_req(kGetReq, {caller->asker, *uri, buffer, size, 0, caller->agent});
}

int m2mb_lwm2m_mon(m2mb_lwm2m_handle* handle, const m2mb_lwm2m_uri* uri,
                   const M2MB_LWM2M_MON_REQ_T* request) {
    ENTER(handle);
    if (uri == nullptr || request == nullptr) return M2MB_LWM2M_BAD_ARGUMENT;
    return m2mb_lwm2m_send_req(
        kMonReq, {caller->asker, *uri, nullptr, sizeof *request, 0, caller->agent}, request);
}

int m2mb_lwm2m_newinst(m2mb_lwm2m_handle* handle, const m2mb_lwm2m_uri* uri,
                       const std::uint16_t* agent) {
    ENTER(handle);
    if (uri == nullptr || agent == nullptr) return M2MB_LWM2M_BAD_ARGUMENT;
    return m2mb_lwm2m_send_req(
        kNewInstReq, {caller->asker, *uri, nullptr, sizeof *agent, 0, caller->target_agent}, agent);
}

int m2mb_lwm2m_sts(m2mb_lwm2m_handle* handle, const M2MB_LWM2M_STS_REQ_T* request) {
    ENTER(handle);
    if (request == nullptr) return M2MB_LWM2M_BAD_ARGUMENT;
    const std::uint8_t agent = caller->target_agent;
    if (brant_lwm2m_agent_is_running(agent) != 0) {
        AGENT_TRACE(ERROR, "Agent Id is not valid");
        return M2MB_LWM2M_NO_AGENT;
    }
    if (!brant_lwm2m_primitive_queue_ready(agent)) {
        AGENT_TRACE(ERROR, "agent (%d) not ready for processing requests", agent);
        return m2mb::kFailed;
    }
    if (!is_valid(*request)) {
        AGENT_TRACE(ERROR, "%s@%d: invalid params", __func__, __LINE__);
        return M2MB_LWM2M_BAD_ARGUMENT;
    }
    AGENT_TRACE(LOG, "M2MB STS for agent (%d)", agent);
    if (has_url(*request)) {
        return send_server(*caller, {request->url, strnlen(request->url, request->url_size)},
                           request->is_bootstrap_server);
    }
    if (request->type == M2MB_LWM2M_STS_DEFAULT_SERVER) {
        return send_default_server(*caller, request->default_server);
    }
    return m2mb_lwm2m_send_req(
        kStsReq, {caller->asker, {kFactoryResetLevel, 0, 0, 0, 0}, nullptr, 0, 0, agent});
}
