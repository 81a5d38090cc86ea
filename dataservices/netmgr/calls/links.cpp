// The life of a link object: made for a start, asked to stop, freed with its last family.
#include <algorithm>

#include "dataservices/netmgr/calls/exec.h"

namespace netmgr {
namespace {

constexpr dss_end_reason kNotSent{255, 201};

std::uint32_t last_serial;
bool data_format_set;

void free_link(netmgr_link_info* link) {
    close_client(link->nipd, link->id);
    for (Call& call : link->calls) {
        close_client(call.wds, link->id);
        close_dfs_client(call.dfs, link->id);
    }
    link->owner->link = nullptr;
    release(link);
}

bool open_wds(netmgr_link_info& link, Family family) {
    if (open_wds_client(link, link.calls[family])) return true;
    if (family == kIpv6) {
        MSG(kMsgError, "IPv6 PCX WDS client initialization failed for link id[%d]", link.id);
    } else {
        MSG(kMsgError, "IPv4 PCX WDS client initialization failed for link id[%d]", link.id);
    }
    return false;
}

bool open_dfs(netmgr_link_info& link, Family family) {
    if (open_dfs_client(link, link.calls[family])) return true;
    MSG_TEXT(kMsgError, "%s PCX DFS client initialization failed for link id[%d]",
             kFamilyNames[family], link.id);
    return false;
}

bool open_nipd(netmgr_link_info& link) {
    if (!open_nipd_client(link)) {
        MSG(kMsgError, "PCX NIPD client initialization failed for link id[%d]", link.id);
        return false;
    }
    if (register_for_downlink(link)) return true;
    MSG(kMsgError, "NIPD client downlink data indication registration failed for link info[%p]",
        &link);
    return false;
}

bool open_clients(netmgr_link_info& link) {
    if (link.non_ip) return open_wds(link, kNonIp) && open_nipd(link);
    return open_wds(link, kIpv4) && open_wds(link, kIpv6) && open_dfs(link, kIpv4) &&
           open_dfs(link, kIpv6);
}

bool set_data_format_once() {
    data_format_set = data_format_set || set_data_format(kPortNames[0]);
    if (!data_format_set) MSG(kMsgError, "Link data format configuration failed");
    return data_format_set;
}

bool create_link(netmgr_hndl& handle) {
    auto* link = make<netmgr_link_info>();
    if (link == nullptr) {
        MSG(kMsgError, "Link object allocation failed for link id[%d]", 0);
        return false;
    }
    link->owner = &handle;
    link->serial = ++last_serial;
    link->non_ip = handle.is_non_ip();
    handle.link = link;
    if (open_clients(*link) && set_data_format_once()) return true;
    free_link(link);
    return false;
}

std::uint8_t preference_of(const netmgr_hndl& handle) {
    if (handle.is_non_ip()) {
        if (!handle.start.family_present) {
            MSG(kMsgHigh, "IP family not specified, defaulting to Non IP for st_info[%p]", &handle);
        }
        return kDssNonIp;
    }
    if (!handle.start.family_present) {
        MSG(kMsgHigh, "IP family not specified, defaulting to IPv4 for st_info[%p]", &handle);
        return kDssIpv4;
    }
    return handle.start.family == kWdsBothFamilies ? std::uint8_t{kDssDualStack}
                                                   : handle.start.family;
}

void start_family(netmgr_link_info& link, Family family) {
    netmgr_hndl& handle = *link.owner;
    Call& call = link.calls[family];
    handle.reasons[family] = kNoReason;
    wds_start_req request = handle.start;
    request.family_present = 1;
    request.family = kVersions[family];
    if (send_start(link, call, request)) {
        link.call_mode |= 1 << family;
        return;
    }
    handle.reasons[family] = kNotSent;
    MSG_TEXT(kMsgError,
             "Start network interface failed on link info[%p] with code/type [%d/%d] for %s call",
             &link, kNotSent.code, kNotSent.type, kFamilyNames[family]);
}

bool abort_family(netmgr_link_info& link, Family family) {
    Call& call = link.calls[family];
    switch (abort_start(link, call.wds, call.start.id)) {
        case Abort::kTaken:
            call.start = {};
            return end_call(link, family);
        case Abort::kTooLate:
            call.stop_wanted = true;
            return true;
        case Abort::kFailed:
            break;
    }
    return false;
}

}  // namespace

bool start_calls(netmgr_hndl& handle) {
    if (!create_link(handle)) {
        MSG(kMsgError, "Client interface initialization failed");
        return false;
    }
    handle.preference = preference_of(handle);
    for (const Family family : kFamilies) {
        if (handle.covers(family)) start_family(*handle.link, family);
    }
    if (handle.link->call_mode != 0) return true;
    MSG(kMsgError, "Start network interface failed for IP version[%d]", handle.preference);
    free_link(handle.link);
    return false;
}

bool stop_call(netmgr_link_info& link, Family family) {
    Call& call = link.calls[family];
    if (call.ending || call.state == Call::kGoingDown) return true;
    link.owner->reasons[family] = kNoReason;
    if (call.start.pending ? abort_family(link, family) : send_stop(link, call)) return true;
    MSG_TEXT(kMsgError, "Failed to stop %s data call for link info[%p]", kFamilyNames[family],
             &link);
    return false;
}

bool end_call(netmgr_link_info& link, Family family) {
    Call& call = link.calls[family];
    if (call.ending) return true;
    const bool is_last = call.counted && netmgr_link_refs[link.id][family] == 1;
    if (!post(is_last ? new_input(NETMGR_WDS_DISCONNECTED_EV, link, family)
                      : new_message(netmgr_cmd::kLeave, link, call.wds.handle(), 0))) {
        MSG(kMsgError, "Posting disconnected event for link[%d] with handle [%p] failed", link.id,
            call.wds.handle());
        return false;
    }
    if (std::exchange(call.counted, false)) --netmgr_link_refs[link.id][family];
    call.ending = true;
    return true;
}

void forget_call(netmgr_link_info& link, Family family) {
    Call& call = link.calls[family];
    if (call.counted) --netmgr_link_refs[link.id][family];
    call = {.wds = std::move(call.wds),
            .dfs = std::move(call.dfs),
            .start = {},
            .stop = {},
            .result = call.result};
    link.call_mode &= ~(1 << family);
    if (link.call_mode != 0) return;

    MSG(kMsgHigh, "Releasing the link[%d], link_info[%p], as there are no calls associated",
        link.id, &link);
    netmgr_hndl* handle = link.owner;
    if (link.id != kNoLink && netmgr_link_refs[link.id] == std::array<unsigned, 3>{}) {
        note_link_gone(link.id);
    }
    free_link(&link);
    if (!handle->release_pending) return;
    MSG(kMsgHigh, "Freeing up net manager store information[%p] located at[%p], call mode %d",
        reinterpret_cast<void*>(handle->value), handle, 0);
    free_handle(handle);
}

}  // namespace netmgr
