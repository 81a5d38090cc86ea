// Events wait until the command that caused them has run, and reach their clients with no lock
// held.
#include <cstring>

#include "core/kernel/module/module.h"
#include "core/kernel/static_mutex.h"
#include "core/kernel/time_counts.h"
#include "dataservices/netmgr/calls/state.h"
#include "dataservices/netservice/regions/regions.h"

namespace netmgr {
namespace {

constexpr int kNoCallback = -3;
constexpr int kBadEvent = -4;
// A callback may be waiting for the very thread that releases its handle.
constexpr std::uint64_t kCallbackWaitMs = 2000;

struct Event {
    dss_handle handle;
    int link;
    dss_event event;
    dss_payload payload;
};

struct {
    // A command has at most two for each handle: an end, and a start behind it that fails.
    std::array<Event, 2 * kNetmgrHandles> waiting;
    unsigned count;
    StaticMutex calling;  // held while the callback of `called` runs
    dss_handle called;
} g;

struct Receiver {
    dss_callback callback;
    void* user_data;
};

// Nothing between this look-up and the call lets another thread run, so no callback begins after
// its handle's release.
bool call(const Event& event, const Receiver& receiver, dss_payload* payload) {
    Lock calling(g.calling);
    if (find_handle(event.handle) == nullptr) return false;
    g.called = event.handle;
    receiver.callback(event.handle, receiver.user_data, event.event, payload);
    g.called = 0;
    return true;
}

// The copies are the module's once its callback is on the way.
int call_with_copy(const Event& event, const Receiver& receiver, const net_shm_region& region) {
    void* data = nullptr;
    void* payload = nullptr;
    int result = net::kRegionOk;
    if (event.payload.data != nullptr) {
        result = net::region_allocate(region, event.payload.length, &data, event.payload.data);
    }
    if (result == net::kRegionOk) {
        const dss_payload copy{static_cast<std::uint8_t*>(data), event.payload.length};
        result = net::region_allocate(region, sizeof copy, &payload, &copy);
    }
    if (result == net::kRegionOk && call(event, receiver, static_cast<dss_payload*>(payload))) {
        return 0;
    }
    net::region_release(region, payload);
    net::region_release(region, data);
    return result;
}

std::optional<Receiver> receiver_of(const Event& event) {
    Locked locked;
    const netmgr_hndl* handle = find_handle(event.handle);
    if (handle == nullptr) return std::nullopt;
    const dss_client_rec& client = *handle->client;
    if (event.payload.data != nullptr && client.nipd_callback != nullptr) {
        return Receiver{client.nipd_callback, client.nipd_user_data};
    }
    return Receiver{client.callback, client.user_data};
}

int dss_netctrl(Event& event) {
    const auto receiver = receiver_of(event);
    if (!receiver || event.event < DSS_EVT_NET_IS_CONN || event.event > DSS_EVT_NIPD_DL_DATA_E) {
        return kBadEvent;
    }
    if (receiver->callback == nullptr) return kNoCallback;
    MSG(kMsgHigh, "DSS netctrl received event[%d] for link[%d]", event.event, event.link);

    const std::uint32_t module = kron_module_of_callable(err_word(receiver->callback));
    if (module == 0) {
        call(event, *receiver, &event.payload);
    } else if (const auto region =
                   net_utils_find_shm_region(event.handle, net::kRegionDataCall, module)) {
        return call_with_copy(event, *receiver, *region);
    } else {
        call(event, *receiver, nullptr);  // it runs later, when the payload is gone
    }
    return 0;
}

}  // namespace

void queue_event(const netmgr_hndl& handle, dss_event event, dss_payload data) {
    const int link = handle.link != nullptr ? handle.link->id : kNoLink;
    g.waiting[g.count++] = {handle.value, link, event, data};
}

void deliver_events() {
    for (Event& event : std::span(g.waiting).first(std::exchange(g.count, 0))) {
        const Owner<std::uint8_t> data(event.payload.data);
        if (const int result = dss_netctrl(event); result != 0) {
            MSG(kMsgHigh, "Event[%d] for link[%d] not delivered[%d]", event.event, event.link,
                result);
        }
    }
}

void wait_for_callback(dss_handle handle) {
    if (g.called != handle) return;
    kron_mutex_t& calling = g.calling;
    if (kron_pimutex_lock_timed(&calling, kCallbackWaitMs * kKronCountsPerMs) == 0) {
        kron_pimutex_unlock(&calling);
    }
}

}  // namespace netmgr
