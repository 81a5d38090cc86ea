#include "m2m/lwm2m/api/handles.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "core/kernel/dxi/places.h"
#include "core/kernel/module/serving.h"
#include "m2m/lwm2m/base/base.h"
#include "m2m/m2mb/os/owned.h"

TRACE_SOURCE("m2mb_lwm2m", TC_LWM2M);

using namespace lwm2m;

struct m2mb_lwm2m_handle : ListHead, api::Caller {
    M2MB_LWM2M_CALLBACK callback;
    void* user_data;
    BufferCheck may_write;  // null in the firmware
    std::uint32_t module;
};

namespace {

using Handle = m2mb_lwm2m_handle;

constexpr int kTargetAgents = 4;

// The requests of customer modules that are under way; the rest of a queue is the firmware's.
constexpr dxi::Places kModuleRequests = {.most = 12, .of_all = 16, .for_newcomers = 2};
struct Place {
    Asker asker = Asker::kNobody;
    std::uint32_t module = 0;
};

struct {
    ListHead handles;  // the newest first, so by falling `asker`
    std::uint32_t opened = 0;
    std::array<Place, kModuleRequests.of_all> places;
} g;

template <typename Test>
Handle* find_if(Test is_it) {
    return find_entry<Handle>(g.handles, is_it);
}
Handle* find(const Handle* handle) {
    return find_if([&](const Handle& one) { return &one == handle; });
}
Handle* find(Asker asker) {
    return find_if([&](const Handle& one) { return one.asker == asker; });
}

Place* find_place(Asker asker) {
    const auto found = std::ranges::find(g.places, asker, &Place::asker);
    return found != g.places.end() ? &*found : nullptr;
}

Watcher as_watcher(const Handle& handle) {
    return {static_cast<std::uint32_t>(handle.asker), handle.module};
}

Asker next_asker(bool for_module) { return Asker{++g.opened << 1 | (for_module ? kModuleBit : 0)}; }

bool is_agents_task(Task task) {
    return peek_task_index(task) != kTaskRecords && getTaskLwm2mCurrentAction(task) != kNoAction;
}

}  // namespace

int m2mb_lwm2m_init(Handle** out, M2MB_LWM2M_CALLBACK callback, void* user_data) {
    return open_for_module(out, callback, user_data, nullptr);
}

int m2mb_lwm2m_deinit(Handle* handle) {
    AGENT_TRACE(DEBUG, "%s@%d: entering", __func__, __LINE__);
    if (handle == nullptr) return m2mb::kInvalid;
    if (find(handle) == nullptr) return m2mb::kFailed;
    const Watcher watcher = as_watcher(*handle);
    ListHead_Remove(handle);
    m2mb_os_free(handle);
    brant_lwm2m_forget_watcher(watcher);
    return m2mb::kDone;
}

int m2mb_lwm2m_give_up(Handle* handle) {
    if (find(handle) == nullptr) return m2mb::kInvalid;
    const Watcher before = as_watcher(*handle);
    ListHead_Remove(handle);
    handle->asker = next_asker(is_module(handle->asker));
    ListHead_InsertAfter(handle, &g.handles);
    brant_lwm2m_replace_watcher(before, as_watcher(*handle));
    return m2mb::kDone;
}

int m2mb_lwm2m_change_agent_id(Handle* handle, std::uint8_t agent) {
    AGENT_TRACE(DEBUG, "%s@%d: entering", __func__, __LINE__);
    if (find(handle) == nullptr) return m2mb::kInvalid;
    handle->agent = agent;
    return m2mb::kDone;
}

int m2mb_lwm2m_agent_config(Handle* handle, std::uint8_t agent) {
    AGENT_TRACE(DEBUG, "%s@%d: entering for agent id %d", __func__, __LINE__, agent);
    if (find(handle) == nullptr || agent >= kTargetAgents) {
        AGENT_TRACE(ERROR, "%s@%d: invalid parameter", __func__, __LINE__);
        return m2mb::kInvalid;
    }
    handle->target_agent = agent;
    return m2mb::kDone;
}

namespace lwm2m {

std::optional<Watcher> watcher_of(Asker asker) {
    const Handle* handle = find(asker);
    return handle != nullptr ? std::optional(as_watcher(*handle)) : std::nullopt;
}

bool answer(Asker asker, M2MB_LWM2M_EVENT event, const void* record, std::uint16_t size) {
    api::give_place_back(asker);
    Handle* handle = find(asker);
    if (handle == nullptr) return false;
    handle->callback(handle, event, size, record, handle->user_data);
    return true;
}

void broadcast(M2MB_LWM2M_EVENT event, const void* record, std::uint16_t size) {
    AGENT_TRACE(LOG, "LWM2M Async Event: %d. Forward to %d handles", event,
                ListHead_Count(&g.handles));
    // Any handle may be closed during a callback.
    Asker last{UINT32_MAX};
    while (Handle* handle = find_if([&](const Handle& one) { return one.asker < last; })) {
        last = handle->asker;
        handle->callback(handle, event, size, record, handle->user_data);
    }
}

bool fill_buffer(const ResourceRequest& request, const void* value, std::size_t length) {
    const Handle* handle = find(request.asker);
    if (handle == nullptr || length > request.size) return false;
    if (length == 0) return true;
    if (handle->may_write != nullptr &&
        !handle->may_write(handle->user_data, request.data, length)) {
        return false;
    }
    std::memcpy(request.data, value, length);
    return true;
}

int open_for_module(Handle** out, M2MB_LWM2M_CALLBACK callback, void* user_data,
                    BufferCheck may_write) {
    AGENT_TRACE(DEBUG, "%s@%d: entering", "m2mb_lwm2m_init", __LINE__);
    if (out == nullptr || callback == nullptr) return m2mb::kInvalid;
    Handle* handle = *out = m2mb::make<Handle>().release();
    if (handle == nullptr) {
        AGENT_TRACE(ERROR, "%s@%d: not enough memory in heap for data management",
                    "m2mb_lwm2m_init", __LINE__);
        return m2mb::kFailed;
    }
    handle->asker = next_asker(may_write != nullptr);
    handle->callback = callback;
    handle->user_data = user_data;
    handle->may_write = may_write;
    handle->module = kron_served_module();
    ListHead_InsertAfter(handle, &g.handles);
    AGENT_TRACE(DEBUG, "%s@%d: plClient is %lX", "m2mb_lwm2m_init", __LINE__, 0UL + word(handle));
    return m2mb::kDone;
}

std::optional<api::Caller> api::caller_of(const Handle* handle) {
    if (find(handle) == nullptr) return std::nullopt;
    return *handle;
}

bool api::serve_own_agent(Asker asker) {
    const Task self = brant_lwm2m_task_self();
    if (is_module(asker)) return false;
    return is_agents_task(self) || brant_lwm2m_task_set_agent(self, kAgentBrn) == 0;
}

bool api::take_place(Asker asker) {
    if (!is_module(asker)) return true;
    const Handle* handle = find(asker);
    Place* place = find_place(Asker::kNobody);
    if (handle == nullptr || place == nullptr ||
        !kModuleRequests.has_room_for(handle->module, g.places, &Place::module)) {
        return false;
    }
    *place = {asker, handle->module};
    return true;
}

void api::give_place_back(Asker asker) {
    if (!is_module(asker)) return;
    if (Place* place = find_place(asker)) *place = {};
}

}  // namespace lwm2m
