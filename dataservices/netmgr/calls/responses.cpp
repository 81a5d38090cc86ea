// The modem's answers to a start and to a stop.
#include <algorithm>

#include "dataservices/netmgr/calls/exec.h"

namespace netmgr {
namespace {

constexpr std::uint16_t kAlreadyActive = 236;

// A refusal with reason code 236 counts as a start, too: a call with the same policy is up then,
// and this link can join it.
bool has_started(const netmgr_link_info& link, const wds_start_resp& response) {
    if (response.result == 0) return true;
    if (response.reason_present && response.reason.code == kAlreadyActive) {
        MSG(kMsgHigh,
            "Call with the same policy(APN + IP) is already active.Treating this as call bring up "
            "success");
        return true;
    }
    MSG(kMsgError, "Async start response PCX error[%d] for link info[%p]", response.error, &link);
    return false;
}

// Mux ids count from 1 and links from 0: mux id 3 gives link 2. A missing one gives -1 and mux id
// 5 gives 4, and both are refused. When the other family has named the link already, the id must
// be the same, as both share one link object.
bool take_link_id(netmgr_link_info& link, const wds_start_resp& response) {
    const int id = response.mux_id_present ? response.mux_id - 1 : kNoLink;
    MSG(kMsgHigh, "MUX ID received in SNI response [%d], Link Id is [%d]", response.mux_id, id);
    if (id < 0 || id >= kLinks || (link.id != kNoLink && link.id != id)) {
        MSG(kMsgError, "Invalid params, link_id[%d]", id);
        return false;
    }
    link.id = id;
    // This comes before join_call makes the family a user: when nobody uses the id yet, the names
    // that an earlier call left on it are taken off first.
    note_link_of_apn(link.owner->apn(), id);
    return true;
}

bool bind(netmgr_link_info& link, Family family) {
    if (family == kNonIp) {
        if (bind_nipd(link)) return true;
        MSG(kMsgError, "Error in NIPD Bind client");
        return false;
    }
    if (bind_dfs(link, link.calls[family], kVersions[family])) return true;
    MSG_TEXT(kMsgError, "Error in DFS %s Bind client", kFamilyNames[family]);
    return false;
}

// The user that has stopped this link's call and waits for its end, or null.
netmgr_link_info* leaving_user(int id, Family family) {
    for (netmgr_link_info* link : users(id, family)) {
        if (link->calls[family].state == Call::kGoingDown) return link;
    }
    return nullptr;
}

// The modem tells each user the addresses. The first one to hear them has the interface configured,
// and all are up with it; a later one is up at once.
bool join_call(netmgr_link_info& link, Family family) {
    // The call has outlived the stop of its last user, so no end is reported.
    netmgr_link_info* leaving = leaving_user(link.id, family);
    // A user in kGoingDown still counts for netmgr_link_refs. It has to give its reference back
    // before the count below, or that would not be 0 and no connect command would be posted.
    if (leaving != nullptr && !end_call(*leaving, family)) return false;
    if (netmgr_link_refs(link.id, family) == 0 &&
        !post(new_input(NETMGR_CALL_CONNECT_CMD, link, family))) {
        MSG_TEXT(kMsgError, "Posting %s call connect command for link failed",
                 kFamilyNames[family]);
        return false;
    }
    // From here the link is one of the users, so the count above has to come first. The loop meets
    // this link, too, but passes it over, as it is not up yet.
    link.calls[family].state = Call::kComingUp;
    for (const netmgr_link_info* first : users(link.id, family)) {
        if (!first->is_up(family)) continue;
        share_call(link, *first, family, false);
        break;
    }
    return true;
}

void start_failed(netmgr_link_info& link, Family family, const wds_start_resp& response) {
    if (family == kNonIp) {
        MSG(kMsgError, "Async start network response failure for NonIP[%d] call on link info[%p]",
            link.calls[kNonIp].result, &link);
    } else {
        MSG(kMsgError,
            "Async start network response failure for IPv4[%d]/IPv6[%d] calls on link info[%p]",
            link.calls[kIpv4].result, link.calls[kIpv6].result, &link);
    }
    // This has to come before forget_call, which may free the link and a released handle with it.
    if (response.reason_present) store_reason(*link.owner, family, response.reason);
    MSG_TEXT(kMsgHigh,
             "Masking %s call information for link id[%p], as there was an async response error",
             kFamilyNames[family], &link);
    forget_call(link, family);
}

// True means that the answer is dealt with, even if it was a refusal; false means that the modem
// agreed but the link id, the bind or the joining failed, so that the call is ended here.
bool start_answered(netmgr_link_info& link, Family family, const wds_start_resp& response) {
    Call& call = link.calls[family];
    if (call.ending) return true;
    call.start = {};
    call.modem_handle = response.handle;
    call.result = has_started(link, response) ? 0 : kModemError;
    if (link.calls[other(family)].start) {
        MSG(kMsgHigh, "Delay calling client callback until both IPv4 and IPv6 callbacks arrive");
    }
    if (call.result != 0) {
        start_failed(link, family, response);
        return true;
    }
    const bool is_bound = take_link_id(link, response) && bind(link, family);
    // This is asked even after a failed bind: the stop already takes the family down, and
    // join_call would overwrite its state with kComingUp.
    if (call.is_going_down()) return true;  // stopped meanwhile
    if (is_bound && join_call(link, family)) return true;
    end_call(link, family);
    return false;
}

// A refused stop, or one for a call that others still use, ends the family here at once. With two
// users the first stop counts 2 and ends, the second counts only itself and waits in kGoingDown
// for the modem's report.
bool stop_answered(netmgr_link_info& link, Family family, const pcx_result_resp& response) {
    Call& call = link.calls[family];
    call.stop = {};
    call.result = response.result == 0 ? 0 : kModemError;
    if (call.result != 0) {
        MSG(kMsgError, "Async stop response PCX error[%d] for link info[%p]", response.error,
            &link);
        MSG(kMsgError,
            "Async stop network response failure for IPv4[%d]/IPv6[%d]/NonIP[%d] calls on link "
            "id[%d]",
            link.calls[kIpv4].result, link.calls[kIpv6].result, link.calls[kNonIp].result, link.id);
        return end_call(link, family);  // and at the modem with its client
    }
    // The modem reports the end of a call only when its last user has stopped it.
    if (!call.is_user() || netmgr_link_refs(link.id, family) > 1) return end_call(link, family);
    if (!post(new_input(NETMGR_CALL_DISCONNECT_CMD, link, family))) {
        MSG(kMsgError, "Unable to post command for disconnect cmd");
        return false;
    }
    call.state = Call::kGoingDown;
    return true;
}

}  // namespace

void store_reason(netmgr_hndl& handle, Family family, const wds_end_reason& reason) {
    constexpr std::uint16_t kKnownTypes[] = {1, 2, 3, 6, 7, 8, 9};
    // Other types, such as 4 or 5, are dropped, and the handle keeps the reason that it had.
    if (std::ranges::count(kKnownTypes, reason.type) == 0) return;
    handle.reasons[family] = {reason.type, reason.code};
    MSG(kMsgHigh, "Set call end reason for IP family[%d] code/type[%d/%d] on handle[%p]", family,
        reason.code, reason.type, &handle);
}

}  // namespace netmgr

int netmgr_pcx_async_ind(netmgr_cmd& command) {
    using namespace netmgr;
    netmgr_link_info& link = *command.link;
    // An answer that fits no family, or neither message, is only logged and counts as success.
    const auto family = family_of(link, command.client);
    if (family && command.message == kWdsStart) {
        return start_answered(link, *family, command.started) ? 0 : -1;
    }
    if (family && command.message == kWdsStop) {
        return stop_answered(link, *family, command.answered) ? 0 : -1;
    }
    MSG(kMsgHigh, "Ignoring async response[%d] received for link_id[%d]", command.message, link.id);
    return 0;
}
