// The life of a link object: made for a start, asked to stop, freed with its last family.
#include <algorithm>

#include "dataservices/netmgr/calls/asking.h"

namespace netmgr {
namespace {

constexpr dss_end_reason kNotSent{255, 201};

constexpr std::uint32_t kStartSeconds = 120;
// The modem tells of no end when it has told another user of the call, or keeps the call for a
// client of which we know nothing.
constexpr std::uint32_t kEndSeconds = 10;
constexpr std::uint32_t kFirstPauseSeconds = 30, kLongestPauseSeconds = 3600;

std::uint32_t last_serial;

void close_clients(Call& call, int link) {
    close_client(call.wds, link);
    close_dfs_client(call.dfs, link);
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
    if (open_dfs_client(link, link.calls[family], kModemWaitMs)) return true;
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

bool lacks(const netmgr_link_info& link, Family family) {
    return link.owner->covers(family) && !link.is_called(family) && link.is_called(other(family)) &&
           !link.calls[other(family)].is_going_down();
}

// The network may refuse one family for a moment, as a busy cell does, or end it alone.
void call_again_later(netmgr_link_info& link, Family family) {
    if (!lacks(link, family) || link.owner->reasons[family].is_never_offered()) return;
    Call& call = link.calls[family];
    call.pause_s = std::clamp(2 * call.pause_s, kFirstPauseSeconds, kLongestPauseSeconds);
    limit(call, call.pause_s);
}

void start_family(netmgr_link_info& link, Family family) {
    netmgr_hndl& handle = *link.owner;
    Call& call = link.calls[family];
    handle.reasons[family] = kNoReason;
    wds_start_req request = handle.start;
    request.family_present = 1;
    request.family = kVersions[family];
    if (send_start(link, call, request)) {
        call.state = Call::kStarting;
        return limit(call, kStartSeconds);
    }
    handle.reasons[family] = kNotSent;
    MSG_TEXT(kMsgError,
             "Start network interface failed on link info[%p] with code/type [%d/%d] for %s call",
             &link, kNotSent.code, kNotSent.type, kFamilyNames[family]);
}

// A client hears "no network" once, when its handle can be started again. Of a family that has not
// come up it hears nothing while the second one may.
void tell_end(const netmgr_link_info& link, Family family) {
    const Call& second = link.calls[other(family)];
    if (!link.is_called(other(family))) {
        queue_event(*link.owner, DSS_EVT_NET_NO_NET);
    } else if (link.calls[family].was_up() && second.was_up()) {
        queue_event(*link.owner, DSS_EVT_NET_DELADDR);
    } else if (link.calls[family].was_up() && !second.is_going_down()) {
        queue_event(*link.owner, DSS_EVT_NET_NO_NET);
    }
}

// No family is called any more; the last one `was_up`.
void end_link(netmgr_link_info& link, bool was_up) {
    MSG(kMsgHigh, "Releasing the link[%d], link_info[%p], as there are no calls associated",
        link.id, &link);
    netmgr_hndl* handle = link.owner;
    if (link.id != kNoLink && !has_users(link.id)) {
        if (was_up && !link.was_cut) give_up_first_place(link.id);
        note_link_gone(link.id);
    }
    handle->link = nullptr;
    free_link(&link);
    if (LinkOwner next{std::exchange(handle->next, nullptr)}) {
        if (!start_calls(*handle, std::move(next))) queue_event(*handle, DSS_EVT_NET_NO_NET);
        return;
    }
    if (!handle->release_pending) return;
    MSG(kMsgHigh, "Freeing up net manager store information[%p] located at[%p], call mode %d",
        reinterpret_cast<void*>(handle->value), handle, 0);
    free_handle(handle);
}

}  // namespace

void free_link(netmgr_link_info* link) {
    close_client(link->nipd, link->id);
    for (Call& call : link->calls) close_clients(call, link->id);
    release(link);
}

LinkOwner open_link(bool non_ip) {
    LinkOwner link(make<netmgr_link_info>());
    if (link == nullptr) {
        MSG(kMsgError, "Link object allocation failed for link id[%d]", 0);
        return nullptr;
    }
    link->serial = ++last_serial;
    link->non_ip = non_ip;
    if (await_ports(kModemWaitMs) && open_clients(*link)) return link;
    MSG(kMsgError, "Client interface initialization failed");
    return nullptr;
}

bool start_calls(netmgr_hndl& handle, LinkOwner link) {
    link->owner = &handle;
    if (handle.link != nullptr) {
        MSG(kMsgHigh, "The start of netmgr_hndl[%p] waits for the end of link id[%d]", &handle,
            handle.link->id);
        handle.next = link.release();
        return true;
    }
    handle.link = link.get();
    handle.preference = preference_of(handle);
    for (const Family family : kFamilies) {
        if (handle.covers(family)) start_family(*link, family);
    }
    if (link->call_mode() != 0) {
        for (const Family family : kIpFamilies) call_again_later(*link, family);
        static_cast<void>(link.release());
        return true;
    }
    MSG(kMsgError, "Start network interface failed for IP version[%d]", handle.preference);
    handle.link = nullptr;
    return false;
}

void call_again(netmgr_link_info& link, Family family) {
    Call& call = link.calls[family];
    call.due = 0;
    // Before the other one is up, its start would last longer than the limit.
    if (!link.is_up(other(family))) return call_again_later(link, family);
    if (!lacks(link, family)) return;
    bool is_open = false;
    {
        Unlocked unlocked;
        is_open = open_wds(link, family) && open_dfs_client(link, call, 1);
    }
    if (is_open && lacks(link, family) && link.is_up(other(family))) start_family(link, family);
    if (link.is_called(family)) return;
    close_clients(call, link.id);
    call_again_later(link, family);
}

void join_family(int link, Family family) {
    for (netmgr_link_info* one : links()) {
        if (one->id == link && lacks(*one, family)) limit(one->calls[family], 0);
    }
}

bool stop_call(netmgr_link_info& link, Family family) {
    Call& call = link.calls[family];
    call.stopped = true;
    if (call.is_going_down()) return true;
    link.owner->reasons[family] = kNoReason;
    if (call.start) {
        // Its client's end takes the call back, should the answer be on the way.
        abort_start(link, call);
        return end_call(link, family);
    }
    if (send_stop(link, call)) {
        limit(call, kEndSeconds);
        return true;
    }
    MSG_TEXT(kMsgError, "Failed to stop %s data call for link info[%p]", kFamilyNames[family],
             &link);
    return false;
}

bool end_call(netmgr_link_info& link, Family family) {
    Call& call = link.calls[family];
    if (call.ending) return true;
    const bool is_last = call.is_user() && netmgr_link_refs(link.id, family) == 1;
    if (!post(is_last ? new_input(NETMGR_WDS_DISCONNECTED_EV, link, family)
                      : new_message(netmgr_cmd::kLeave, link, call.wds.handle(), 0))) {
        MSG(kMsgError, "Posting disconnected event for link[%d] with handle [%p] failed", link.id,
            call.wds.handle());
        return false;
    }
    call.ending = true;
    return true;
}

void forget_call(netmgr_link_info& link, Family family) {
    tell_end(link, family);
    Call& call = link.calls[family];
    close_clients(call, link.id);
    const Call old = std::exchange(call, {});
    call.result = old.result;
    if (!old.was_up()) call.pause_s = old.pause_s;
    if (!old.stopped) call_again_later(link, family);
    if (old.was_up() && !old.stopped) {
        link.was_cut = true;
        if (family != kNonIp) order_calls(link.id);
    }
    watch_limits();
    if (link.call_mode() == 0) end_link(link, old.was_up());
}

}  // namespace netmgr
