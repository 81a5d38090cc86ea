// Who holds which context, and the data call of each.
//
// There is no lock: the state changes only in plain code, and callbacks may call back. After
// anything that can switch tasks (a callback, a trace, the data service) handles and contexts are
// looked up again.
#include <algorithm>
#include <array>
#include <bitset>
#include <cstring>
#include <utility>

#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/pdp/calls.h"
#include "m2m/m2mb/pdp/pdp.h"
#include "m2m/m2mb/pdp/profiles.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_pdp", TC_PDP);

namespace {

// Users of a context may want one IP family each, so it has places for two calls: one at its cid,
// the other `pdp::kSlots` behind.
constexpr unsigned kPlaces = 2 * pdp::kSlots;

constexpr std::uint8_t cid_of(std::uint8_t place) { return place % pdp::kSlots; }
constexpr std::uint8_t other_place(std::uint8_t place) { return (place + pdp::kSlots) % kPlaces; }

}  // namespace

struct M2MB_PDP_T {
    M2MB_PDP_CALLBACK callback;
    void* user_data;
    M2MB_PDP_T* next;
    M2MB_PDP_T* heir;
    // By place: where it is listed, and which events it has yet to hear.
    std::bitset<kPlaces> holds, owed_up, owed_down;
};

namespace {

using Handle = M2MB_PDP_T;

struct Context {
    std::uint32_t attempt = 0;  // tells one activation from the next; 0: nobody has asked for it
    std::optional<dss_ip_version> version = {};  // none: that of the profile, not known yet
    dss_handle call = 0;
    bool is_active = false;
};

struct {
    std::array<Context, kPlaces> contexts;
    Handle* handles = nullptr;  // the oldest first
    std::uint32_t attempts = 0;
} g;

// ---- Handles

// The place of the first one that `matches`, or the end of the chain.
template <typename Matches>
Handle** place_of(Matches matches) {
    Handle** place = &g.handles;
    while (*place != nullptr && !matches(**place)) place = &(*place)->next;
    return place;
}

Handle** place_of(Handle* handle) {
    return place_of([=](const Handle& one) { return &one == handle; });
}

bool is_live(Handle* handle) { return *place_of(handle) != nullptr; }

unsigned holders(std::uint8_t place) {
    unsigned count = 0;
    for (const Handle* one = g.handles; one != nullptr; one = one->next) count += one->holds[place];
    return count;
}

void tell(Handle& handle, M2MB_PDP_EVENT event, std::uint8_t place) {
    if (handle.callback == nullptr) return;
    handle.callback(&handle, event, cid_of(place), handle.user_data);
}

void tell_all(M2MB_PDP_EVENT event, std::uint8_t place) {
    const auto owed = event == M2MB_PDP_UP ? &Handle::owed_up : &Handle::owed_down;
    while (Handle* next = *place_of([=](const Handle& one) { return (one.*owed).test(place); })) {
        (next->*owed).reset(place);
        tell(*next, event, place);
    }
}

// ---- Contexts

// Both calls of a context; empty records for a wrong cid.
std::array<Context, 2> calls_of(std::uint8_t cid) {
    if (cid >= pdp::kSlots) return {};
    return {g.contexts[cid], g.contexts[other_place(cid)]};
}

void come_up(std::uint8_t place) {
    g.contexts[place].is_active = true;
    for (Handle* one = g.handles; one != nullptr; one = one->next) {
        one->owed_up[place] = one->holds[place];
    }
    tell_all(M2MB_PDP_UP, place);
}

// The place is free before anybody hears of it, so that a callback can activate the context again.
// Who asked for a second family that does not come hears that the context is up: the first one is.
void go_down(std::uint8_t place) {
    const std::uint8_t other = other_place(place);
    const Context ended = std::exchange(g.contexts[place], {});
    const bool is_still_up = !ended.is_active && g.contexts[other].is_active;
    for (Handle* one = g.handles; one != nullptr; one = one->next) {
        if (one->holds[place]) {
            is_still_up && one->holds[other] ? one->owed_up.set(other) : one->owed_down.set(place);
        }
        one->holds[place] = one->owed_up[place] = false;
    }
    if (ended.call != 0) dxi_DSS_Rel_Data_Srvc_Hndl(ended.call);
    tell_all(M2MB_PDP_DOWN, place);
    tell_all(M2MB_PDP_UP, other);
}

void m2mb_pdp_event_cb(dss_handle call, void*, dss_event event, dss_payload*) {
    TRACE(LOG, "%s: event %u", __func__, unsigned(event));
    const std::uint8_t place =
        std::ranges::find(g.contexts, call, &Context::call) - g.contexts.begin();
    if (place == kPlaces) return;
    const bool has_new_address = event == DSS_EVT_NET_IS_CONN || event == DSS_EVT_NET_NEWADDR ||
                                 event == DSS_EVT_NET_RECONFIGURED;
    if (has_new_address && m2mb_pdp_address_hook != nullptr) m2mb_pdp_address_hook(cid_of(place));
    if (event == DSS_EVT_NET_IS_CONN) come_up(place);
    if (event == DSS_EVT_NET_NO_NET || event == DSS_EVT_NET_DELADDR) go_down(place);
}

// ---- Activation

struct Activation {
    std::uint8_t cid;
    pdp::Changes changes;
    std::optional<dss_ip_version> version;  // none: that of the profile, which then stays as it is
    std::optional<std::uint8_t> profile;
    std::uint8_t place = cid;
    std::uint32_t attempt = 0;

    // Another task may deactivate the context while this one waits.
    bool is_wanted() const { return g.contexts[place].attempt == attempt; }
    // One family is enough for who wants both.
    bool is_served_by(const Context& context) const {
        const auto has_both = [](const auto& one) {
            return one.value_or(kDssDualStack) == kDssDualStack;
        };
        return context.attempt != 0 &&
               (has_both(version) || has_both(context.version) || version == context.version);
    }
};

// Of the call that serves it, or a free one.
std::uint8_t place_for(const Activation& activation) {
    const std::uint8_t first = activation.cid, second = other_place(first);
    for (const std::uint8_t place : {first, second}) {
        if (activation.is_served_by(g.contexts[place])) return place;
    }
    return g.contexts[first].attempt == 0 ? first : second;
}

constexpr std::pair<wds_pdp_type, dss_ip_version> kTypes[] = {
    {kWdsPdpIpv4, kDssIpv4}, {kWdsPdpIpv6, kDssIpv6}, {kWdsPdpIpv4v6, kDssDualStack}};

Activation activation_of(std::uint8_t cid, const char* apn, const char* user, const char* password,
                         std::uint8_t ip_type, std::optional<std::uint8_t> profile) {
    const auto [type, version] = kTypes[ip_type < std::size(kTypes) ? ip_type : 0];
    const auto given = [](const char* text) { return text != nullptr && *text ? text : nullptr; };
    const pdp::Changes changes = {
        .apn = given(apn), .user = given(user), .password = given(password), .added_type = type};
    return {cid, changes, version, profile};
}

// False when the modem has not told the type. Without a context, or with another type, it may take
// what the network offers.
bool take_version(Activation& activation) {
    wds_context entry{.pdp_type = kWdsPdpIpv4v6, .apn = {}};
    const int error = _m2mb_cid2APNIP(activation.cid, &entry);
    if (error != 0 && error != pdp::kNoSuchContext) return false;
    const auto* row =
        std::ranges::find(kTypes, entry.pdp_type, [](const auto& one) { return one.first; });
    activation.version = row != std::end(kTypes) ? row->second : kDssDualStack;
    return true;
}

// The profile may lack what the caller gives: the modem can refuse the write, or miss it. Without
// an APN the modem would take that of context 1, so a context whose APN it has not told is named.
bool set_parameters(dss_handle call, const Activation& activation) {
    const pdp::Changes& given = activation.changes;
    wds_context entry{};
    bool names_profile = activation.profile.has_value();
    if (given.apn == nullptr && !names_profile) {
        const int error = _m2mb_cid2APNIP(activation.cid, &entry);
        names_profile = error != 0 && error != pdp::kNoSuchContext;
    }
    const char* apn = given.apn != nullptr ? given.apn : entry.apn;
    TRACE(LOG, "cid %d is activated with APN %s", activation.cid, apn);
    pdp::set_number(call, kDssTechnology, kDssAnyTechnology);
    pdp::set_text(call, kDssApn, apn);
    if (given.user != nullptr) pdp::set_text(call, kDssUserName, given.user);
    if (given.password != nullptr) pdp::set_text(call, kDssPassword, given.password);
    pdp::set_number(call, kDssIpVersion, *activation.version);
    return !names_profile || pdp::set_number(call, kDssProfile, activation.cid);
}

// From here on the slot owns the handle. False when the context is no longer wanted.
bool _m2mb_pdp_set_cid2dss(const Activation& activation, dss_handle call) {
    if (activation.is_wanted()) {
        g.contexts[activation.place].version = activation.version;
        g.contexts[activation.place].call = call;
        return true;
    }
    dxi_DSS_Rel_Data_Srvc_Hndl(call);
    return false;
}

bool start_call(Activation activation) {
    if (!activation.version) {
        if (!take_version(activation)) return false;
    } else {
        _m2mb_pdp_setProfileSetting(activation.profile.value_or(activation.cid),
                                    activation.changes);
    }
    _m2mb_init_dss();
    dss_handle call = 0;
    return dxi_DSS_Get_Data_Srvc_Hndl(m2mb_pdp_event_cb, nullptr, &call) == kDssOk &&
           _m2mb_pdp_set_cid2dss(activation, call) && set_parameters(call, activation) &&
           dxi_DSS_Start_Data_Call(call) == kDssOk;
}

int activate(Handle* handle, Activation activation) {
    const std::uint8_t cid = activation.cid;
    if (!is_live(handle) || cid == 0 || cid >= pdp::kSlots || !activation.changes.fit()) {
        TRACE(ERROR, "cid %d cannot be activated: bad argument", cid);
        return m2mb::kFailed;
    }
    const std::uint8_t place = activation.place = place_for(activation);
    Context& context = g.contexts[place];
    handle->holds.set(place);
    if (context.attempt != 0) {
        handle->owed_up.reset(place);
        if (context.is_active) tell(*handle, M2MB_PDP_UP, place);
        return m2mb::kDone;
    }
    context.attempt = activation.attempt = ++g.attempts;
    context.version = activation.version;
    if (start_call(activation)) return m2mb::kDone;

    // The caller learns it from the result, those who have joined meanwhile from their event.
    if (activation.is_wanted()) {
        if (is_live(handle)) handle->holds.reset(place);
        go_down(place);
    }
    TRACE(ERROR, "the call of cid %d has not started", cid);
    return m2mb::kFailed;
}

// ---- Deactivation

void leave(Handle& handle, std::uint8_t place) {
    const bool was_listed = handle.holds[place];
    handle.holds[place] = handle.owed_up[place] = false;
    tell(handle, M2MB_PDP_DOWN, place);
    if (was_listed) {
        TRACE(DEBUG, "PDP dequeuing %p ", static_cast<void*>(&handle));
    } else {
        TRACE(WARNING, "the handle does not hold cid %d", cid_of(place));
    }
}

void deactivate(Handle& handle, std::uint8_t place) {
    const bool is_holder = handle.holds[place];
    if (holders(place) > is_holder) {
        if (is_holder || g.contexts[place].is_active) leave(handle, place);
    } else if (g.contexts[place].attempt != 0) {
        go_down(place);
    }
}

// ---- Addresses

std::optional<netmgr_addr_info> addresses_of(std::uint8_t cid, std::uint8_t version) {
    if (version != M2MB_PDP_IPV4 && version != M2MB_PDP_IPV6) {
        TRACE(ERROR, " unknown pdpIPver:%d ", version);
        return std::nullopt;
    }
    netmgr_addr_info record{};
    const dss_ip_version family = version == M2MB_PDP_IPV4 ? kDssIpv4 : kDssIpv6;
    for (const Context& one : calls_of(cid)) {
        if (dxi_DSS_Get_IP_Addr_per_family(one.call, &record, family) == kDssOk) return record;
    }
    return std::nullopt;
}

void give(const dss_address& address, std::uint8_t version, void* out) {
    const dss_address given = address.valid ? address : dss_address{};
    std::memcpy(out, given.bytes, version == M2MB_PDP_IPV4 ? 4 : sizeof given.bytes);
}

}  // namespace

void (*m2mb_pdp_address_hook)(std::uint8_t cid);

int m2mb_pdp_init(Handle** out, M2MB_PDP_CALLBACK callback, void* user_data) {
    if (out == nullptr) return m2mb::kFailed;
    Handle* handle = *out = m2mb::make<Handle>().release();
    if (handle == nullptr) return m2mb::kFailed;
    handle->callback = callback;
    handle->user_data = user_data;
    *place_of(handle) = handle;
    return m2mb::kDone;
}

int m2mb_pdp_deinit(Handle* handle) {
    if (!is_live(handle)) return m2mb::kFailed;
    if (is_live(handle->heir)) handle->heir->holds |= handle->holds;
    *place_of(handle) = handle->next;
    m2mb_os_free(handle);
    return m2mb::kDone;
}

int m2mb_pdp_activate(Handle* handle, std::uint8_t cid, const char* apn, const char* user,
                      const char* password, std::uint8_t ip_type) {
    return activate(handle, activation_of(cid, apn, user, password, ip_type, std::nullopt));
}

int m2mb_pdp_activateProfile(Handle* handle, std::uint8_t cid, const char* apn, const char* user,
                             const char* password, std::uint8_t ip_type, std::uint8_t profile) {
    return activate(handle, activation_of(cid, apn, user, password, ip_type, profile));
}

int m2mb_pdp_deactivate(Handle* handle, std::uint8_t cid) {
    TRACE(LOG, "%s: cid %d", __func__, cid);
    if (!is_live(handle)) return m2mb::kFailed;
    if (cid >= pdp::kSlots) return m2mb::kDone;
    const bool is_in_second = !handle->holds[cid] && handle->holds[other_place(cid)];
    const std::uint8_t place = is_in_second ? other_place(cid) : cid, other = other_place(place);
    handle->holds[other] = handle->owed_up[other] = false;
    if (is_live(handle->heir)) handle->heir->holds[place] = handle->heir->holds[other] = false;
    deactivate(*handle, place);
    if (holders(other) == 0 && g.contexts[other].attempt != 0) go_down(other);
    return m2mb::kDone;
}

int m2mb_pdp_get_status(Handle*, std::uint8_t cid, std::uint8_t* is_active) {
    if (is_active == nullptr) return m2mb::kFailed;
    *is_active = std::ranges::any_of(calls_of(cid), &Context::is_active);
    return m2mb::kDone;
}

int m2mb_pdp_get_my_ip(Handle*, std::uint8_t cid, std::uint8_t version, void* address) {
    const auto record = addresses_of(cid, version);
    if (address == nullptr || !record || !record->interface.valid) return m2mb::kFailed;
    give(record->interface, version, address);
    return m2mb::kDone;
}

int m2mb_pdp_get_DNS(Handle*, std::uint8_t cid, std::uint8_t version, void* primary,
                     void* secondary) {
    const auto record = addresses_of(cid, version);
    if (primary == nullptr || secondary == nullptr || !record) return m2mb::kFailed;
    if (!record->primary_dns.valid && !record->secondary_dns.valid) return m2mb::kFailed;
    give(record->primary_dns, version, primary);
    give(record->secondary_dns, version, secondary);
    return m2mb::kDone;
}

void m2mb_pdp_set_heir(Handle* handle, Handle* heir) { handle->heir = heir; }

void m2mb_pdp_release(Handle* handle) {
    for (std::uint8_t place = 0; place < kPlaces; ++place) {
        if (is_live(handle) && handle->holds[place]) m2mb_pdp_deactivate(handle, cid_of(place));
    }
    m2mb_pdp_deinit(handle);
}

int m2mb_pdp_activate_as_is(Handle* handle, std::uint8_t cid) {
    return activate(handle, {cid, {}, std::nullopt, std::nullopt});
}

bool m2mb_pdp_has_ipv6_alone(std::uint8_t cid) {
    const auto has = [=](M2MB_PDP_IP_TYPE version) {
        const auto record = addresses_of(cid, version);
        return record && record->interface.valid;
    };
    return !has(M2MB_PDP_IPV4) && has(M2MB_PDP_IPV6);
}

int m2mb_pdp_get_iface_name(std::uint8_t cid, char* buffer, int length) {
    int result = kDssFailed;
    for (const Context& one : calls_of(cid)) {
        result = dxi_DSS_Get_Device_Name(one.call, buffer, length);
        if (result == kDssOk) break;
    }
    return result;
}

int m2mb_pdp_get_traffic(std::uint8_t cid, std::uint64_t* sent, std::uint64_t* received) {
    *sent = *received = 0;
    _m2mb_init_dss();
    wds_context entry{};
    dss_handle asking = 0;
    if (_m2mb_cid2APNIP(cid, &entry) != 0 ||
        dxi_DSS_Get_Data_Srvc_Hndl([](auto...) {}, nullptr, &asking) != kDssOk) {
        return m2mb::kFailed;
    }
    dss_statistics counts{};
    const bool is_told = pdp::set_text(asking, kDssApn, entry.apn) &&
                         pdp::set_number(asking, kDssIpVersion, kDssDualStack) &&
                         dxi_DSS_Get_Pkt_Stats(asking, &counts) == kDssOk;
    dxi_DSS_Rel_Data_Srvc_Hndl(asking);
    *sent = counts.bytes_sent;
    *received = counts.bytes_received;
    return m2mb::done_if(is_told);
}
