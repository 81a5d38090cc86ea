#include "m2m/fota/autofwswitch/autofwswitch.h"

#include <cstdio>
#include <string_view>

#include "m2m/m2mb/list/list.h"
#include "m2m/m2mb/modem_at/modem_at.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_autofwswitch.c", TC_NIPD);

struct M2MB_AUTOFWSWITCH_T {
    M2MB_AUTOFWSWITCH_CALLBACK callback;
    void* user_data;
};

namespace {

M2MB_LIST_T* g_handles;

}  // namespace

int m2mb_autofwswitch_init(M2MB_AUTOFWSWITCH_T** out, M2MB_AUTOFWSWITCH_CALLBACK callback,
                           void* user_data) {
    if (out == nullptr) return m2mb::kInvalid;
    TRACE(LOG, "m2mb_autofwswitch_init starts\n");
    *out = nullptr;
    auto handle = m2mb::make<M2MB_AUTOFWSWITCH_T>();
    if (handle == nullptr || !m2m_pcx_at_clnt()) return m2mb::kFailed;
    *handle = {callback, user_data};
    if (m2mb_AddHandleIntoList(&g_handles, nullptr, handle.get()) != 1) return m2mb::kFailed;
    *out = handle.release();
    return m2mb::kDone;
}

int m2mb_autofwswitch_deinit(M2MB_AUTOFWSWITCH_T* handle) {
    const int index = m2mb_getIndexHandleList(g_handles, handle);
    return m2mb::done_if(index >= 0 && m2mb_DeleteHandleFromList(g_handles, index) >= 0);
}

int m2mb_autofwswitch_set(M2MB_AUTOFWSWITCH_T*, std::uint32_t value) {
    TRACE(LOG, "m2mb_autofwswitch_set starts\n");
    if (value > 1) return m2mb::kFailed;
    char line[32], answer[32] = "";
    std::snprintf(line, sizeof line, "at#autofwswitch=%d", int(value));
    return m2mb::done_if(m2m_pcx_at_send_cmd(line, answer, sizeof answer) == 0 &&
                         std::string_view(answer, sizeof answer).starts_with("OK"));
}
