#include <cstdio>
#include <cstring>
#include <utility>

#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/client/client.h"
#include "m2m/lwm2m/client/dynamic.h"
#include "m2m/lwm2m/client/host.h"
#include "m2m/lwm2m/session/machine.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/os/system.h"

TRACE_SOURCE("lwm2m_state_machine", TC_LWM2M);

using namespace lwm2m;

// Traces, and is the result of a request that was refused.
#define REFUSED(text) \
    (AGENT_TRACE(ERROR, "%s@%d: " text, __func__, __LINE__), M2MB_LWM2M_NOT_ALLOWED)

namespace {

constexpr int kNoSuchAgent = 254, kNotReset = 255;
static_assert(host::kMonitoredLimit < M2MB_LWM2M_MON_ENTRIES);

bool names_resource(const m2mb_lwm2m_uri& uri) {
    return uri.level == M2MB_LWM2M_RESOURCE || uri.level == M2MB_LWM2M_RESOURCE_INSTANCE;
}

ResourcePath path_of(const m2mb_lwm2m_uri& uri) {
    return {uri.object, uri.instance, uri.resource,
            uri.level == M2MB_LWM2M_RESOURCE_INSTANCE ? uri.resource_instance : std::uint16_t{0}};
}

m2mb_lwm2m_uri without_level(m2mb_lwm2m_uri uri) {
    uri.level = 0;
    return uri;
}

M2MB_LWM2M_RESULT done_if(bool success) { return success ? M2MB_LWM2M_DONE : M2MB_LWM2M_FAILED; }

// One request. Each function fills in what its answer has beyond the path, and gives the result.
class Serving {
  public:
    Serving(const StateMachine& machine, const ResourceRequest& request)
        : machine_(machine), request_(request), at_{machine.agent, path_of(request.uri)} {}

    M2MB_LWM2M_RESULT read(M2MB_LWM2M_READ_RES_T& out) const {
        out.buffer = request_.data;
        if (!names_resource(request_.uri)) return REFUSED("parameter not valid");
        const void* value = nullptr;
        std::size_t length = 0;
        ResourceType type = kInvalidType;
        if (brant_lwm2m_obj_if_read(&at_, &value, &length, &type) != host::kDone) {
            return M2MB_LWM2M_FAILED;
        }
        if (!fill_buffer(request_, value, length)) return M2MB_LWM2M_REJECTED;
        out.length = length;
        out.type = type;
        return M2MB_LWM2M_DONE;
    }

    M2MB_LWM2M_RESULT write(M2MB_LWM2M_WRITE_RES_T& out) const {
        out.data = request_.data;
        out.length = request_.size;
        if (!names_resource(request_.uri)) return M2MB_LWM2M_INVALID_PARAMETER;
        out.has_reached_object = 1;
        return done_if(brant_lwm2m_obj_if_write(&at_, request_.data, request_.size, nullptr) ==
                       host::kDone);
    }

    M2MB_LWM2M_RESULT execute(M2MB_LWM2M_EXEC_RES_T&) const {
        if (!names_resource(request_.uri)) return M2MB_LWM2M_INVALID_PARAMETER;
        return done_if(brant_lwm2m_obj_if_exec(&at_) == host::kDone);
    }

    M2MB_LWM2M_RESULT get_type(M2MB_LWM2M_GET_TYPE_RES_T& out) const {
        if (!names_resource(request_.uri)) return M2MB_LWM2M_INVALID_PARAMETER;
        ResourceType type = kInvalidType;
        if (brant_lwm2m_get_type(machine_.client, &at_.path, &type) != host::kDone) {
            return M2MB_LWM2M_FAILED;
        }
        const std::uint16_t wide = out.type = type;
        return fill_buffer(request_, &wide, sizeof wide) ? M2MB_LWM2M_DONE : M2MB_LWM2M_REJECTED;
    }

    M2MB_LWM2M_RESULT set(M2MB_LWM2M_SET_RES_T& out) const {
        out = {0, request_.data, request_.size, request_.uri};
        if (!machine_.is_enabled()) return M2MB_LWM2M_NOT_ALLOWED;
        if (!names_resource(request_.uri)) return M2MB_LWM2M_INVALID_PARAMETER;
        const bool is_stored = brant_lwm2m_set_custom(&at_.path, request_.data, request_.size) == 0;
        return is_stored ? M2MB_LWM2M_DONE : M2MB_LWM2M_NOT_ALLOWED;
    }

    M2MB_LWM2M_RESULT get(M2MB_LWM2M_GET_RES_T& out) const {
        out.buffer = request_.data;
        if (!machine_.is_enabled()) return M2MB_LWM2M_NOT_ALLOWED;
        if (!names_resource(request_.uri)) return M2MB_LWM2M_INVALID_PARAMETER;
        if (request_.data == nullptr) return REFUSED("invalid input buffer");
        const void* value = nullptr;
        std::size_t length = 0;
        const int found = brant_lwm2m_get_custom(&at_.path, &value, &length);
        if (found == kFailed || !fill_buffer(request_, value, length))
            return M2MB_LWM2M_NOT_ALLOWED;
        out.length = length;
        return M2MB_LWM2M_DONE;
    }

    M2MB_LWM2M_RESULT monitor(M2MB_LWM2M_MON_RES_T& out) const {
        M2MB_LWM2M_MON_REQ_T wish;
        if (!machine_.is_enabled() || !take_payload(wish)) return M2MB_LWM2M_NOT_ALLOWED;
        AGENT_TRACE(DEBUG, "lAction (%d), lMode (%d)", wish.action, wish.mode);
        out.mode = wish.mode;
        const auto watcher = watcher_of(request_.asker);
        if (!watcher) return REFUSED("nobody waits for it any more");
        if (wish.mode == M2MB_LWM2M_MON_LIST) return list_monitored(watcher->module, out);
        if (wish.mode != M2MB_LWM2M_MON_SET) return REFUSED("Not valid Mode value");
        // Object 0 would end the list.
        if (at_.path.object == 0 ||
            brant_lwm2m_obj_if_set_monitor(&at_.path, wish.action, *watcher) != 0) {
            return REFUSED("brant_lwm2m_monitor failed!");
        }
        if (!watcher_of(request_.asker)) brant_lwm2m_forget_watcher(*watcher);  // closed meanwhile
        return M2MB_LWM2M_DONE;
    }

    M2MB_LWM2M_RESULT new_instance(M2MB_LWM2M_NEW_INST_RES_T&) const {
        std::uint16_t agent;
        if (!machine_.is_enabled() || !take_payload(agent)) return M2MB_LWM2M_NOT_ALLOWED;
        if (agent != machine_.agent) {
            return REFUSED("mismatch between current agent and required agent");
        }
        // From now on each start loads the instance, also when the host cannot delete it any more.
        if (os::heap_free() < os::kHeapReserve) return REFUSED("no room for another instance");
        if (Brant_DynamicObject_CreateInstance(machine_.client, at_.path.object,
                                               at_.path.instance) != 0) {
            return REFUSED("brant_lwm2m_create_instance failed!");
        }
        return M2MB_LWM2M_DONE;
    }

    M2MB_LWM2M_RESULT switch_server(M2MB_LWM2M_STS_RES_T&) const {
        if (request_.uri.level == kFactoryResetLevel) {
            return done_if(brant_lwm2m_sts_factory_reset(machine_.agent) == 0);
        }
        return done_if(!TarnStaticClient_ParseBootstrapUrlList(
            machine_.client, static_cast<const char*>(request_.data), request_.size));
    }

    template <typename Answer>
    void respond(M2MB_LWM2M_EVENT event, M2MB_LWM2M_RESULT (Serving::*serve)(Answer&) const) const {
        Answer out;
        std::memset(&out, 0, sizeof out);  // the padding reaches customer modules, too
        if constexpr (requires { out.uri; }) out.uri = without_level(request_.uri);
        out.result = (this->*serve)(out);
        if (answer(request_.asker, event, out)) return;
        if constexpr (requires { out.list; }) m2mb_os_free(out.list);
    }

  private:
    template <typename Payload>
    bool take_payload(Payload& out) const {
        if (request_.size != sizeof out) {
            AGENT_TRACE(ERROR, "payload size does not match: found (%d) and expected (%d)",
                        request_.size, int{sizeof out});
            return false;
        }
        std::memcpy(&out, request_.data, sizeof out);
        return true;
    }

    M2MB_LWM2M_RESULT list_monitored(std::uint32_t module, M2MB_LWM2M_MON_RES_T& out) const {
        ResourcePath objects[host::kMonitoredLimit];
        const int count = brant_lwm2m_get_monitor_list(objects, module);
        if (count < 0) return REFUSED("brant_lwm2m_monitor failed!");
        out.list = static_cast<m2mb_lwm2m_uri*>(
            m2mb_os_calloc(M2MB_LWM2M_MON_ENTRIES * sizeof(m2mb_lwm2m_uri)));
        if (out.list == nullptr) return REFUSED("not enough heap space");
        for (int index = 0; index < count; ++index) out.list[index].object = objects[index].object;
        return M2MB_LWM2M_DONE;
    }

    const StateMachine& machine_;
    const ResourceRequest& request_;
    const host::Request at_;
};

}  // namespace

void lwm2m::serve_resource_request(StateMachine& machine, Primitive code,
                                   ResourceRequest* request) {
    const Serving serving(machine, *request);
    switch (code) {
        case kReadReq:
            serving.respond(M2MB_LWM2M_READ_RES, &Serving::read);
            break;
        case kWriteReq:
            serving.respond(M2MB_LWM2M_WRITE_RES, &Serving::write);
            std::swap(request, machine.last_write);
            break;
        case kExecReq:
            serving.respond(M2MB_LWM2M_EXEC_RES, &Serving::execute);
            break;
        case kStsReq:
            serving.respond(M2MB_LWM2M_STS_RES, &Serving::switch_server);
            break;
        case kSetReq:
            serving.respond(M2MB_LWM2M_SET_RES, &Serving::set);
            std::swap(request, machine.last_set);
            break;
        case kGetReq:
            serving.respond(M2MB_LWM2M_GET_RES, &Serving::get);
            break;
        case kMonReq:
            serving.respond(M2MB_LWM2M_MON_RES, &Serving::monitor);
            break;
        case kNewInstReq:
            serving.respond(M2MB_LWM2M_NEW_INST_RES, &Serving::new_instance);
            break;
        default:
            serving.respond(M2MB_LWM2M_GET_TYPE_RES, &Serving::get_type);
    }
    m2mb_os_free(request);
}

int brant_lwm2m_sts_factory_reset(int agent) {
    AGENT_TRACE(LOG, "resetting the STS condition to factory setting");
    if (!is_agent(agent)) {
        AGENT_TRACE(ERROR, "invalid agent specified");
        return kNoSuchAgent;
    }
    brant_lwm2m_task_set_agent(nullptr, agent);
    const char* directory = getTaskLwm2mPersistencePath(nullptr);
    if (directory == nullptr || directory[0] == '\0') {
        AGENT_TRACE(ERROR, "invalid end point handler");
        return kNotReset;
    }
    char path[kPathSize];
    std::snprintf(path, sizeof path, "%s%s", directory, kStatusFile);
    if (brant_lwm2m_utils_file_exists(path) != 0) {
        AGENT_TRACE(LOG, "file not existent");
        return 0;
    }
    if (brant_lwm2m_utils_files_removeFileFromEfs(path) == 0) return 0;
    AGENT_TRACE(ERROR, "%s@%d: could not erase the file", __func__, __LINE__);
    return kNotReset;
}
