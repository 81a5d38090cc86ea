// A profile's counterpart in the modem. A change waits a moment on a timer, so that writes in quick
// succession make one request; the timer hands it to a task that may wait for the modem. Neither
// takes the engine's lock: the list of changes is edited between two kernel calls.
#include <algorithm>
#include <cstring>
#include <utility>

#include "core/buses/dsr/dsr.h"
#include "core/memory/heap.h"
#include "dataservices/iot_app/lwm2m/objects/apn.h"
#include "dataservices/iot_app/pcx/clients.h"
#include "platform/modem/idl/wds.h"
#include "platform/tls/certificates.h"

IOTAPP_LOG_SOURCE("object_apn_connection");

namespace lwm2m_client::apn {
namespace {

constexpr std::uint32_t kDelayMs = 10, kFirstRetryMs = 5000, kLongestRetryMs = 3'600'000;
constexpr std::uint32_t kModemWaitMs = 10'000;
constexpr std::uint32_t kWorkPriority = 2;

struct Change {
    Change* next;
    std::uint16_t id;  // of the instance
    bool is_due;
    std::uint32_t delay_ms;
    timer_type timer;
    wds_profile_request request;
};

struct {
    Change* changes = nullptr;
    dsr_t work = nullptr;
    bool is_sending = false;        // two tasks run such work, and requests must keep their order
    std::uint16_t sent_id = kNoId;  // of the change that the modem has, unless it was cancelled
} g;

std::uint32_t pdp_type_of(const Profile& profile) {
    constexpr wds_pdp_type kByPdnType[] = {kWdsPdpNonIp, kWdsPdpIpv4, kWdsPdpIpv6, kWdsPdpIpv4v6};
    return kByPdnType[profile.pdn_type];
}

// ---- Asking the modem

template <class Request, class Response>
bool ask(std::uint32_t message, const Request& request, Response* response) {
    return pcx_client_send_msg_sync(iotapp_pcx_wds_client(), message, &request, sizeof request,
                                    response, sizeof *response,
                                    iotapp_modem_wait_ms(kModemWaitMs)) == kPcxOk &&
           response->result == 0;
}

// Nothing when the modem does not tell.
std::optional<bool> wds_get_apn_disabled(std::uint32_t pdp_type, const char* apn) {
    if (iotapp_pcx_wds_client() == nullptr) return true;
    wds_profile_by_apn_req request{};
    request.pdp_type = pdp_type;
    request.apn_present = 1;
    std::strcpy(request.apn, apn);
    wds_read_by_apn_resp response{};
    if (!ask(kWdsReadByApn, request, &response)) return std::nullopt;
    return response.apn_disabled_present && response.apn_disabled;
}

bool is_single_family(std::uint32_t type) { return type == kWdsPdpIpv4 || type == kWdsPdpIpv6; }

// A `wds_profile_action`, or -1. Of two profiles with one family each, the second is deleted to
// make room for one with both.
int wds_search_profile_by_apn(std::uint32_t wanted, const char* apn, std::uint32_t* found) {
    const heap::Ptr<wds_list_contexts_resp> list(
        static_cast<wds_list_contexts_resp*>(lwm2m_calloc(1, sizeof(wds_list_contexts_resp))));
    if (iotapp_pcx_wds_client() == nullptr || list == nullptr) return -1;
    wds_list_contexts_req request{};
    request.zero_present = 1;
    if (!ask(kWdsListContexts, request, list.get())) return -1;

    int action = kProfileCreate;
    bool has_single = false;
    for (const wds_context& entry : std::span(list->contexts, list->contexts_count)) {
        if (std::strncmp(entry.apn, apn, sizeof entry.apn) != 0) continue;
        const std::uint32_t type = entry.pdp_type;
        if (type == wanted || (type == kWdsPdpIpv4v6 && is_single_family(wanted))) {
            *found = type;
            return kProfileUpdate;
        }
        if (wanted != kWdsPdpIpv4v6 || !is_single_family(type)) {
            action = kProfileCreate;
        } else if (std::exchange(has_single, true)) {
            wds_profile_request_239(type, apn);
            return kProfileUpdateSingleFamily;
        } else {
            *found = type;
            action = kProfileUpdateSingleFamily;
        }
    }
    return action;
}

// ---- Changes that wait

Change* take(std::uint16_t id) {
    Change* change = nullptr;
    g.changes = lwm2m_idlist_remove(g.changes, id, &change);
    if (change != nullptr) timer_undef(&change->timer);
    return change;
}

void discard(Change* change) {
    if (change != nullptr) tls::wipe(change, sizeof *change);
    lwm2m_free(change);
}

Change* take_due() {
    for (const Change& change : each(g.changes)) {
        if (change.is_due) return take(change.id);
    }
    return nullptr;
}

void start(Change* change);

// The server has been told that its change is made.
void try_later(Change* change) {
    const bool is_obsolete =
        g.sent_id != change->id || lwm2m_idlist_find(g.changes, change->id) != nullptr;
    if (is_obsolete) return discard(change);
    change->delay_ms = std::clamp(change->delay_ms * 2, kFirstRetryMs, kLongestRetryMs);
    start(change);
}

void apn_conn_profile_apply_cb(void*, std::uint32_t) {
    if (std::exchange(g.is_sending, true)) return;
    while (Change* const change = take_due()) {
        g.sent_id = change->id;
        const wds_profile_request* const request = &change->request;
        const int result = request->action == kProfileCreate ? wds_set_profile_params(request)
                                                             : wds_profile_request_238(request);
        LWM2M_LOG(HIGH, "Profile action result %d", result);
        result == 0 ? discard(change) : try_later(change);
    }
    g.is_sending = false;
}

void on_timer(std::uint32_t id) {
    Change* const change = lwm2m_idlist_find(g.changes, id);
    if (change == nullptr) return;
    change->is_due = true;
    dsr_enqueue(g.work, 0);
}

void start(Change* change) {
    const std::uint16_t id = change->id;
    change->is_due = false;
    timer_def_osal(&change->timer, &timer_group, kTimerNotifyFunc1, on_timer, id);
    g.changes = lwm2m_idlist_add(g.changes, change);
    if (timer_try_set_64(&change->timer, change->delay_ms, 0, units::kMilliseconds) != kTimerOk)
        on_timer(id);
}

Change* plan_change(const Profile& profile) {
    const std::uint32_t pdp_type = pdp_type_of(profile);
    std::uint32_t found = pdp_type;
    const int action = wds_search_profile_by_apn(pdp_type, profile.apn, &found);
    LWM2M_LOG(HIGH, " Search profile result %d", action);
    auto* const change =
        action >= 0 ? static_cast<Change*>(lwm2m_calloc(1, sizeof(Change))) : nullptr;
    if (change == nullptr) return nullptr;

    wds_profile_request& request = change->request;
    change->delay_ms = kDelayMs;
    change->id = request.instance = profile.id;
    request.action = static_cast<wds_profile_action>(action);
    request.pdp_type = pdp_type;
    request.matching_pdp_type = found;
    request.single_family = action == kProfileUpdateSingleFamily;
    request.enabled = profile.is_enabled;
    std::strcpy(request.apn, profile.apn);
    request.user_name_present = (profile.written & kApnUserName) != 0;
    if (request.user_name_present) std::strcpy(request.user_name, profile.user_name);
    request.secret_present = (profile.written & kApnSecret) != 0;
    if (request.secret_present) std::strcpy(request.secret, profile.secret);
    request.authentication_present = (profile.written & kApnAuthentication) != 0;
    if (request.authentication_present) request.authentication = modem_authentication(profile);
    return change;
}

}  // namespace

std::uint8_t modem_authentication(const Profile& profile) {
    constexpr std::uint8_t kByType[] = {1, 2, 3, 0};
    return kByType[profile.authentication];
}

bool schedule_modem_change(const Profile& profile) {
    if (g.work == nullptr &&
        !dsr_create(&g.work, apn_conn_profile_apply_cb, nullptr, kWorkPriority, kDsrWorkLoop)) {
        return false;
    }
    // The older change is held back first: it could make the profile that the search has missed.
    Change* const older = take(profile.id);
    Change* const newer = plan_change(profile);
    if (newer != nullptr) discard(older);
    if (Change* const change = newer != nullptr ? newer : older) start(change);
    return newer != nullptr;
}

void cancel_modem_change(const Profile& profile) {
    discard(take(profile.id));
    if (g.sent_id == profile.id) g.sent_id = kNoId;
}

void refresh_enable_status(Profile& profile) {
    if (lwm2m_idlist_find(g.changes, profile.id) != nullptr) return;  // the modem is behind
    const auto is_disabled = wds_get_apn_disabled(pdp_type_of(profile), profile.apn);
    if (is_disabled) profile.is_enabled = !*is_disabled;
}

}  // namespace lwm2m_client::apn
