#include "m2m/lwm2m/base/trace.h"

#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "m2m/lwm2m/base/result.h"
#include "m2m/lwm2m/base/shared.h"
#include "m2m/lwm2m/base/tasks.h"
#include "m2m/m2mb/atp/atp.h"
#include "m2m/m2mb/os/making.h"

TRACE_SOURCE("lwm2m_debug", TC_LWM2M);

using namespace lwm2m;

namespace {

constexpr std::size_t kNameWidth = 5;
constexpr std::size_t kPrefixLength = kNameWidth + 1;

struct {
    M2MB_OS_SEM_T* semaphore;
    char line[4096];  // its holder's
} g;

const char* callers_name() {
    const AgentId agent = brant_lwm2m_task_table_init_pending() ? kAgentUnset : peek_agent_id();
    return is_agent(agent) ? brant_lwm2m_agent_name(agent) : "";
}

void compose_line(const char* format, std::va_list arguments) {
    const char* name = callers_name();
    const std::size_t name_length = strnlen(name, kNameWidth);
    std::memset(g.line, '-', kNameWidth);
    std::memcpy(g.line + kNameWidth - name_length, name, name_length);
    g.line[kNameWidth] = ' ';
    std::vsnprintf(g.line + kPrefixLength, sizeof g.line - kPrefixLength, format, arguments);
    char& last = g.line[std::strlen(g.line) - 1];
    if (last == '\n') last = '\0';
}

}  // namespace

int brant_lwm2m_debug_print(const char* source, std::uint32_t line, std::uint32_t trace_class,
                            std::uint32_t level, const char* format, ...) {
    if (m2mb_trace_is_disabled(trace_class)) return 0;
    std::va_list arguments;
    va_start(arguments, format);
    int result;
    M2MB_OS_SEM_T* semaphore = brant_lwm2m_debug_sem_get();
    if (m2mb_os_sem_get(semaphore, M2MB_OS_WAIT_FOREVER) == M2MB_OS_SUCCESS) {
        compose_line(format, arguments);
        result = m2mb_trace_printf(source, line, trace_class, level, "%s", g.line);
        m2mb_os_sem_put(semaphore);
    } else {
        result = m2mb_trace_diag_out(source, line, trace_class, level, format, arguments);
    }
    va_end(arguments);
    return result == m2mb::kDone ? 0 : kFailed;
}

M2MB_OS_SEM_T* brant_lwm2m_debug_sem_get() {
    if (g.semaphore != nullptr) return g.semaphore;
    M2MB_OS_SEM_T* made = m2mb::make_semaphore("lwm2mDebugSem");
    if (g.semaphore != nullptr) {  // another task came between
        m2mb_os_sem_deinit(made);
    } else if (made != nullptr) {
        g.semaphore = made;
        m2mb_os_sem_put(made);
    }
    return g.semaphore;
}

int brant_lwm2m_utils_debug_urc(const char* text, bool force) {
    auto* parser = static_cast<M2MB_ATP_T*>(peek_handle(nullptr, kAtpSlot));
    if (parser == nullptr || text == nullptr) return kFailed;
    if (!force && !brant_lwm2m_urc_get_forced()) {
        AGENT_TRACE(LOG, "URC are not enabled");
        return kFailed;
    }
    const int result = m2mb_atp_unsolicited_broadcast(parser, text, 0);
    if (result == m2mb::kDone) return 0;
    AGENT_TRACE(ERROR, "URC generation fail with error: (%d)", result);
    return kFailed;
}
