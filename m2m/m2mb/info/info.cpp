#include "m2m/m2mb/info/info.h"

#include <cstdio>
#include <iterator>

#include "m2m/m2mb/info/items.h"
#include "m2m/m2mb/list/handles.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_info", TC_INFO);

struct M2MB_INFO_T {
    info::Clients clients;
    std::uint16_t result_size;
    m2mb::Ptr<char[]> result;  // in the heap, which customer modules may read
    std::uint32_t users = 1;   // the list, and each task that waits for an item
};

namespace {

using namespace info;

// By M2MB_INFO_ITEM.
constexpr bool (*kItems[])(Clients& clients, Text& out) = {
    getSerialNum, getFwVersion,
    getSwVersion, getManufacturer,
    getModel,     getHwRev,
    getMSISDN,    getIMSI,
    getSVN,       getVqlRev,
    getSmsSent,   getTidAndType,
    getICCID,     getSerialNumFactory,
};

m2mb::HandleList<M2MB_INFO_T> g_handles;

bool open(m2mb::ModemClient& client, M2MB_PCX_KIND kind, const char* opened, const char* failed) {
    if (!client.open(kind)) {
        TRACE(ERROR, "%s", failed);
        return false;
    }
    TRACE(LOG, "%s", opened);
    return true;
}

// Until there is a SIM service only the SIM's items fail.
bool open(Clients& clients) {
    if (!open(clients.device, M2MB_PCX_DMS, "m2mb_pcx_client INFO initialized.",
              "Error: INFO not initialized.")) {
        return false;
    }
    if (clients.sim.open_early(M2MB_PCX_UIM)) {
        TRACE(LOG, "m2mb_pcx_client INFO UIM initialized.");
    } else {
        TRACE(ERROR, "Error: INFO UIM not initialized.");
    }
    return open(clients.nv, M2MB_PCX_M2M, "m2mb_pcx_client INFO NV initialized.",
                "Error: INFO NV not initialized.");
}

bool enter(M2MB_INFO_T* handle) {
    const Lock lock(g_handles.mutex);
    return g_handles.add(handle);
}

bool hold(M2MB_INFO_T* handle) {
    const Lock lock(g_handles.mutex);
    if (!g_handles.has(handle)) return false;
    ++handle->users;
    return true;
}

void let_go(M2MB_INFO_T* handle) {
    if (--handle->users != 0) return;
    std::destroy_at(handle);
    m2mb_os_free(handle);
}

// False: the handle was closed meanwhile, or there is no memory.
bool keep(M2MB_INFO_T& handle, std::string_view text, const char** out) {
    const Lock lock(g_handles.mutex);
    if (!g_handles.has(&handle)) return false;
    if (text.size() >= handle.result_size) {
        handle.result.reset(static_cast<char*>(m2mb_os_malloc(text.size() + 1)));
        handle.result_size = handle.result != nullptr ? text.size() + 1 : 0;
        if (handle.result == nullptr) return false;
    }
    handle.result[text.copy(handle.result.get(), text.size())] = '\0';
    *out = handle.result.get();
    return true;
}

}  // namespace

int m2mb_info_init(M2MB_INFO_T** out) {
    if (out == nullptr) return m2mb::kFailed;
    *out = nullptr;
    M2MB_INFO_T* handle = m2mb::make<M2MB_INFO_T>().release();
    if (handle == nullptr) return m2mb::kFailed;
    if (!open(handle->clients) || !enter(handle)) {
        let_go(handle);
        return m2mb::kFailed;
    }
    *out = handle;
    return m2mb::kDone;
}

int m2mb_info_deinit(M2MB_INFO_T* handle) {
    if (const Lock lock(g_handles.mutex); !g_handles.remove(handle)) {
        TRACE(ERROR, "%s@%d: can't delete handle from list", __func__, __LINE__);
        return m2mb::kFailed;
    }
    let_go(handle);
    return m2mb::kDone;
}

int m2mb_info_get(M2MB_INFO_T* handle, std::uint32_t item, const char** out) {
    if (out == nullptr || item >= std::size(kItems) || !hold(handle)) return m2mb::kFailed;
    Text text;
    const bool is_read = kItems[item](handle->clients, text) && keep(*handle, text.view(), out);
    let_go(handle);
    return m2mb::done_if(is_read);
}

int m2mb_info_get_tid(char (&out)[36]) {
    M2MB_INFO_T* info = nullptr;
    if (m2mb_info_init(&info) != m2mb::kDone) return m2mb::kFailed;
    const char* text = nullptr;
    const int result = m2mb_info_get(info, M2MB_INFO_TERMINAL_ID, &text);
    if (result == m2mb::kDone) std::snprintf(out, sizeof out, "%s", text);
    m2mb_info_deinit(info);
    return result;
}
