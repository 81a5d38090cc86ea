// Start-up, handles, and the start and stop of their calls.
#include <algorithm>
#include <cstring>

#include "core/kernel/dxi/module_access.h"
#include "core/kernel/dxi/places.h"
#include "dataservices/netmgr/calls/exec.h"
#include "dataservices/netservice/port/hooks.h"

using namespace netmgr;

namespace {

// The first part that fails ends the start-up. initialised then stays false, and with_handle
// refuses the clients' operations.
bool start_parts() {
    if (netmgr_dpm_init() != 0) {
        MSG(kMsgError, "Failed to initialize the DPM module!");
        return false;
    }
    if (netmgr_pcx_init() != 0) {
        MSG(kMsgError, "Failed to initialize the net manager PCX module!");
        return false;
    }
    if (netmgr_exec_init() != 0) {
        MSG(kMsgError, "Failed to initialize the net manager executive control module!");
        return false;
    }
    return true;
}

bool is_taken(dss_handle value) {
    return std::ranges::any_of(netmgr_store_table, [=](const netmgr_hndl* handle) {
        return handle != nullptr && handle->value == value;
    });
}

// A released handle counts until its call has ended.
bool has_room_for(std::uint32_t module) {
    constexpr dxi::Places kOfModules{.most = 12, .of_all = kNetmgrHandles - kNetmgrKeptForFirmware};
    const auto module_of = [](const netmgr_hndl* handle) { return handle ? handle->module : 0; };
    return kOfModules.has_room_for(module, netmgr_store_table, module_of);
}

bool may_start(const netmgr_hndl& handle) {
    const wds_start_req& start = handle.start;
    if (start.mo_exception_present && handle.exception == kDssNonIpException &&
        start.extended_technology_present && start.extended_technology != kWdsNonIpTechnology) {
        MSG(kMsgError, "Invalid MO exception Non-IP data configuration for netmgr_hndl[%p]",
            &handle);
        return false;
    }
    if (handle.is_non_ip() && netmgr_nipd_is_match_link_up(&handle)) {
        MSG(kMsgError, "Match NIPD link already up, no further NIPD call allowed");
        return false;
    }
    return true;
}

void drop_waiting_start(netmgr_hndl& handle) {
    // next is null before the link object is closed, which happens at the end of this scope;
    // without a waiting start nothing is freed.
    const LinkOwner dropped(std::exchange(handle.next, nullptr));
}

// Whether a start has nothing to do. A call that is about to end does not count: a new one follows.
bool is_in_use(const netmgr_hndl& handle) {
    // IPv4 going down while IPv6 is up is still in use; with both going down it is not, unless a
    // start already waits in next.
    return handle.next != nullptr ||
           (handle.link != nullptr && std::ranges::any_of(kFamilies, [&](Family family) {
                return handle.link->is_called(family) &&
                       !handle.link->calls[family].is_going_down();
            }));
}

// A release cannot fail: a family that the modem cannot be asked to stop, or has not answered
// about, is ended here, and at the modem when its client goes.
void let_go(netmgr_hndl& handle) {
    // The waiting start goes first, or it would be sent when the last family is down.
    drop_waiting_start(handle);
    netmgr_link_info* link = handle.link;
    if (link == nullptr) return free_handle(&handle);
    // From now on find_handle passes the handle over, and the end of its last family frees it.
    handle.release_pending = true;
    for (const Family family : kFamilies) {
        if (!link->is_called(family)) continue;
        if (link->calls[family].stop || !stop_call(*link, family)) end_call(*link, family);
    }
}

}  // namespace

// After a failed start-up this may be called again; after a good one it only logs, without calling
// ready.
void netmgr_dss(kron_dxi_handler requests, void (*ready)()) {
    if (initialised) return MSG(kMsgHigh, "Net manager module is already initialized");
    kron_dxi_register(dxi::kDataCallIds, requests);
    initialised = start_parts();
    ready();
}

int netmgr_service_get_data_srvc_hndl(netmgr_handle_request* request) {
    if (!initialised) {
        MSG(kMsgError, "Net manager module is not initialized yet");
        return -1;
    }
    if (request == nullptr || request->client == nullptr) return -1;
    // The source may keep it waiting: without the lock.
    const dss_handle value = net::draw_handle(is_taken);
    if (value == 0) {
        MSG(kMsgError, "No random number for a new handle");
        return -1;
    }
    const std::uint32_t module = dxi_calling_module();
    Locked locked;
    const auto slot = std::ranges::find(netmgr_store_table, nullptr);
    // The value was drawn without the lock, and another request may have taken it or the last slot
    // since, so both are tested under the lock that also covers filling the slot.
    if (slot == netmgr_store_table.end() || is_taken(value) || !has_room_for(module)) {
        MSG(kMsgError, "Couldn't find a free store table slot.");
        return -1;
    }
    auto* handle = make<netmgr_hndl>();
    if (handle == nullptr) {
        MSG(kMsgError, "Net manager store object allocation failed.");
        return -1;
    }
    handle->value = request->handle = request->client->handle = value;
    // The record belongs to the handle from here on, and free_handle releases it; after a failure
    // above it is left alone.
    handle->client = request->client;
    handle->module = module;
    *slot = handle;
    return 0;
}

int netmgr_service_rel_data_srvc_hndl(dss_handle value) {
    const int result = with_handle(value, [](netmgr_hndl& handle) {
        let_go(handle);
        return 0;
    });
    // The lock is free again here, as wait_for_callback needs. A second release finds no handle
    // and does not wait.
    if (result == 0) wait_for_callback(value);
    return result;
}

// The handle is read under the lock, the link is opened and the profile read without it, and the
// calls are started under it again. What the first step found may have changed by the third, which
// therefore tests it anew.
int netmgr_service_start_data_call(dss_handle value) {
    bool in_use = false, non_ip = false, names_profile = false;
    std::uint16_t index = 0;
    const int result = with_handle(value, [&](const netmgr_hndl& handle) {
        in_use = is_in_use(handle);
        non_ip = handle.is_non_ip();
        names_profile = handle.start.profile_present && handle.start.apn[0] == '\0';
        index = handle.start.profile;
        if (!in_use) return may_start(handle) ? 0 : -1;
        MSG(kMsgHigh, "Link id[%d] already attached the netmgr_hndl[%p], call in progress",
            handle.link->id, &handle);
        return 0;
    });
    if (result != 0 || in_use) return result;
    // Others must not wait while a service of the modem is missing.
    LinkOwner link = open_link(non_ip);
    wds_read_profile_resp profile{};
    if (link != nullptr && names_profile) {
        query_profile(link->calls[non_ip ? kNonIp : kIpv4].wds, index, &profile);
    }
    return with_handle(value, [&](netmgr_hndl& handle) {
        // Another start may have come first; this one then succeeds without sending anything.
        if (is_in_use(handle)) return 0;
        // apn() falls back on this, and take_link_id notes the link under it, so it is set before
        // the calls start.
        if (profile.apn_present) std::strcpy(handle.profile_apn, profile.apn);
        // The clients were opened for one kind of call, so they do not fit when the handle has
        // changed between IP and non-IP. start_calls comes last, as it takes the link over.
        if (link == nullptr || handle.is_non_ip() != non_ip || !may_start(handle) ||
            !start_calls(handle, std::move(link))) {
            MSG(kMsgError, "Call bring up failed for netmgr_hndl[%p]", &handle);
            return -1;
        }
        MSG(kMsgHigh, "Call bring up success for netmgr_hndl[%p]", &handle);
        return 0;
    });
}

int netmgr_service_stop_data_call(dss_handle value) {
    return with_handle(value, [](netmgr_hndl& handle) {
        if (!is_attached(handle)) return -1;
        drop_waiting_start(handle);
        int result = 0;
        for (const Family family : kFamilies) {
            // A failure does not keep the other families from being stopped, but makes the whole
            // result -1.
            if (handle.link->is_called(family) && !stop_call(*handle.link, family)) result = -1;
        }
        return result;
    });
}

// The client's record holds the callback, so it lasts from call to call until the handle is freed;
// registering again replaces it.
int netmgr_nipd_register_callback(dss_handle value, dss_callback callback, void* user_data) {
    return with_handle(value, [=](netmgr_hndl& handle) {
        handle.client->nipd_callback = callback;
        handle.client->nipd_user_data = user_data;
        MSG(kMsgHigh, "Register NIPD callback success");
        return 0;
    });
}
