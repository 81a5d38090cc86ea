#include "m2m/lwm2m/services/urc.h"

#include <cstdio>

#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/client/client.h"

TRACE_SOURCE("brant_lwm2m_utils", TC_LWM2M);

using namespace lwm2m;

namespace {

constexpr std::size_t kLineSize = 320;

bool is_in_agent_task() {
    if (peek_task_index() != kTaskRecords) return true;
    AGENT_TRACE(ERROR, "impossible to get task handler for URC sending purposes");
    return false;
}

int send(const char* line) {
    if (brant_lwm2m_utils_debug_urc(line, false) != 0) {
        AGENT_TRACE(ERROR, "brant_lwm2m_utils_debug_urc unsuccessful");
    }
    return 0;
}

}  // namespace

int brant_lwm2m_utils_urc(const char* text) {
    if (text == nullptr || !is_in_agent_task()) return kFailed;
    if (!is_agent(peek_agent_id())) {
        AGENT_TRACE(ERROR, "task preamble not valid");
        return kFailed;
    }
    char line[kLineSize];
    std::snprintf(line, sizeof line, "LWM2M-%s:\"%s\"", brant_lwm2m_task_agent_name(nullptr), text);
    return send(line);
}

int brant_lwm2m_utils_urc_srv(const char* text, int short_server_id) {
    if (!is_in_agent_task()) return kFailed;
    const Lwm2mCoreContext* core =
        TarnStaticClient_GetCore(brant_lwm2m_appconfig_get_client_info());
    if (text == nullptr || !is_agent(peek_agent_id()) || core == nullptr) {
        AGENT_TRACE(ERROR, "invalid params");
        return kFailed;
    }
    char uri[kUriSize] = "";
    Lwm2m_GetServerURI(core, short_server_id, uri, sizeof uri);
    char line[kLineSize];
    std::snprintf(line, sizeof line, "LWM2M-%s:\"%s\",SSID=%d,\"%s\"",
                  brant_lwm2m_task_agent_name(nullptr), text, short_server_id, uri);
    return send(line);
}
