// What the main loop does about data calls that have failed, have come up, or are to change.
//
// The entries' states count beside the bits: a wait for something else may have taken a bit.
#include <utility>

#include "dataservices/iot_app/lwm2m/connections/calls.h"
#include "dataservices/iot_app/lwm2m/engine/management.h"
#include "dataservices/iot_app/lwm2m/engine/psm.h"
#include "dataservices/iot_app/lwm2m/engine/registration.h"

IOTAPP_LOG_SOURCE("lwm2mclient");

using namespace lwm2m_client;

namespace {

constexpr std::uint32_t kConnectedBits = LWM2M_PRI_V4_CONNECTED | LWM2M_SEC_V4_CONNECTED |
                                         LWM2M_PRI_V6_CONNECTED | LWM2M_SEC_V6_CONNECTED;
constexpr char kErrorCodePath[] = "/3/0/11", kIpConnectivityFailure[] = "7";

// Each text of IPv4 also names the family.
struct Line {
    const char *ipv6, *ipv4;
};

void log(const Leg& leg, const Line& line) {
    if (leg.is_ipv6()) return LWM2M_LOG(HIGH, line.ipv6, leg.entry().id);
    LWM2M_LOG(HIGH, line.ipv4, leg.family(), leg.entry().id);
}

constexpr Line kDisconnected{
    "Data call associated with IPv6 successfully disconnected for SSID[%d]\n",
    "Data call associated with IPv4/NON_IP (%d) successfully disconnected for SSID[%d]\n"};
constexpr Line kFailed{"Data call associated with IPv6 failed for SSID[%d]\n",
                       "Data call associated with IPv4/NON_IP (%d) failed for SSID[%d]\n"};
constexpr Line kConnected{
    "Data call associated with IPv6 successfully connected for SSID[%d]\n",
    "Data call associated with IPv4/NON_IP (%d) successfully connected for SSID[%d]\n"};
constexpr Line kRetryFailed{
    "Primary IPv6 (class-2) failed to get connected - retry the data call bring-up for SSID[%d]\n",
    "Primary IPv4/NON_IP (%d) failed to get connected - retry the data call bring-up for "
    "SSID[%d]\n"};
constexpr Line kRetryConnected{"Primary IPv6 (class-2) connected for SSID[%d]\n",
                               "Primary IPv4/NON_IP (%d) connected for SSID[%d]\n"};
constexpr Line kOneExhausted{
    "Maximum re-tries reached in bringing-up Dual Primary IPv6... waiting for Primary IPv4 status "
    "for SSID[%d]\n",
    "Maximum re-tries reached bringing Dual Primary IPv4/NON_IP (%d)... waiting for Primary IPv6 "
    "status for SSID[%d]\n"};
constexpr Line kOnlyExhausted{
    "Shutting down LwM2M client as maximum re-tries reached bringing-up Primary IPv6 for "
    "SSID[%d]\n",
    "Shutting down LwM2M client as maximum re-tries reached in bringing-up Primary IPv4/NONIP (%d) "
    "for SSID[%d]\n"};

struct {
    std::uint32_t connected = 0;  // when the last call has come
    // Since when no call has lasted; 0: none was lost yet.
    std::uint32_t unquiet_since = 0;  // until the client was quiet
    std::uint32_t short_since = 0;    // for a minute
} losses;

// Since when there is no network. A call that ends within a minute is none: else the module would
// never sleep where each is ended at once.
std::uint32_t note_loss() {
    constexpr std::uint32_t kTalkSeconds = 30, kHandshakeSeconds = 120, kPatienceSeconds = 300;
    const std::uint32_t now = lwm2m_gettime();
    const auto note = [=](std::uint32_t& since, std::uint32_t lasting_s) {
        if (since == 0 || now >= later(losses.connected, lasting_s)) since = now;
        return since;
    };
    // Without DTLS the client registers over each new call, and a silent server has two minutes for
    // a handshake: in a shorter one it may never be quiet.
    const std::uint32_t quiet_s =
        later(std::max(cfg_info.ack_timeout, kHandshakeSeconds), kTalkSeconds);
    if (now >= later(note(losses.unquiet_since, quiet_s), kPatienceSeconds)) {
        // Where calls still end soon, the next one is lost before that.
        lwm2m_client_data.unsteady_until = later(later(now, quiet_s), quiet_s);
    }
    return note(losses.short_since, kDssLastingSeconds);
}

// Both are false when no family is left.
bool give_up(const Leg& leg) {
    if (!leg.is_dual()) return log(leg, kOnlyExhausted), false;
    if (leg.other().call() != nullptr) {
        end_call(leg.call());  // so that nobody waits for it
        return log(leg, kOneExhausted), true;
    }
    LWM2M_LOG(ERROR,
              leg.is_ipv6() ? "Shutting down LwM2M client as maximum re-tries reached in "
                              "bringing-up Primary IPv4 and IPv6 for SSID[%d]\n"
                            : "Shutting down LwM2M client as maximum re-tries reached in "
                              "bringing-up DUAL-IP Primary IPv4/NON_IP and IPv6 for SSID[%d]\n",
              leg.entry().id);
    return false;
}

bool retry(const Leg& leg) {
    leg.attempt();
    if (!leg.is_primary() || leg.is_spare()) return true;
    const WithoutNetwork waiting(note_loss());
    leg.revive_other();
    return outlast_refusals(leg);
}

// False when the client must end.
bool handle_loss(lwm2m_context* context, const Leg& leg) {
    if (leg.state() != kCallDisconnected && leg.state() != kCallFailed) return true;
    const bool has_failed = std::exchange(leg.state(), kCallIdle) == kCallFailed;
    log(leg, has_failed ? kFailed : kDisconnected);
    if (leg.is_primary() && !leg.is_spare())
        lwm2m_set_resource_text(kErrorCodePath, kIpConnectivityFailure);
    leg.tell_profile(has_failed ? kApnCallFailed : kApnCallDisconnected);
    forget_address(context, leg);
    if (!has_failed || leg.leaves_profile()) return true;
    // Where the factory's APN stands in for a refused one there is always a change.
    if (leg.is_spare() || !transport_detect_profile_change(leg.entry().id)) return retry(leg);
    if (lwm2m_server* server = lwm2m_idlist_find(context->servers, leg.entry().id))
        server->changes |= kApnChanged;
    return true;
}

bool handle_connection(const Leg& leg) {
    if (leg.state() != kCallConnected) return false;
    leg.state() = kCallIdle;
    log(leg, kConnected);
    leg.tell_profile(kApnCallConnected);
    return true;
}

void send_pending_update(lwm2m_context* context, lwm2m_server* server) {
    const std::uint16_t id = server->id;
    if (!server->application_update || !has_address(context, server)) return;
    LWM2M_LOG(HIGH, "Found pending \"register update\" for SSID[%d]\n", id);
    lwm2m_update_registration_for_server(context, server, false);
    if (lwm2m_server* still = lwm2m_idlist_find(context->servers, id))
        still->application_update = false;
}

}  // namespace

bool lwm2m_datacall_event(lwm2m_context* context, std::uint32_t bits) {
    for (apn_cfg& entry : each(context->apns)) {
        if (!handle_loss(context, Leg(&entry, kIpv6)) || !handle_loss(context, Leg(&entry, kIpv4)))
            return false;
    }

    if ((bits & LWM2M_NO_SERVICE_IND) != 0 && !has_service()) {
        if (const std::uint32_t request = await_service()) {
            LWM2M_LOG(HIGH, "Got restart/request, exit\n");
            raise(request);
            return true;
        }
        LWM2M_LOG(HIGH, "Network service is available, proceeding...\n");
    }

    bool has_connected = (bits & kConnectedBits) != 0;
    for (apn_cfg& entry : each(context->apns)) {
        has_connected |= handle_connection(Leg(&entry, kIpv4));
        has_connected |= handle_connection(Leg(&entry, kIpv6));
    }
    if (has_connected) lwm2m_reconnect_servers(context);

    for_each_server(context->servers,
                    [=](lwm2m_server* server) { send_pending_update(context, server); });
    return true;
}

bool lwm2m_client::outlast_refusals(const Leg& leg) {
    for (;;) {
        const auto [one, outcome] = leg.is_dual() ? await({leg, leg.other()}) : await({leg});
        switch (outcome) {
            case Leg::Outcome::kConnected:
                losses.connected = lwm2m_gettime();
                one.revive_other();
                return log(one, kRetryConnected), true;
            case Leg::Outcome::kExhausted:
                if (!give_up(one)) return false;
                break;
            case Leg::Outcome::kFailed:
                log(one, kRetryFailed);
                one.tell_profile(kApnCallFailed);
                forget_address(context(), one);  // both may have been lost
                if (one.leaves_profile()) return true;
                one.attempt();
                break;
            case Leg::Outcome::kCalledOff:
                return true;
            case Leg::Outcome::kAttached:
                break;
        }
    }
}

void lwm2m_client::forget_address(lwm2m_context* context, const Leg& leg) {
    const apn_cfg& entry = leg.entry();
    lwm2m_server* const server = lwm2m_idlist_find(
        entry.is_bootstrap ? context->bootstrap_servers : context->servers, entry.id);
    if (server == nullptr || server->ip_family != leg.family()) return;
    std::ranges::fill(server->address, 0);
    if (!leg.is_primary()) prv_closeServerSession(server);  // the next call may never come
}
