// Register, Update and De-register, and their answers.
#include "m2m/lwm2m/server/requests.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "m2m/lwm2m/client/client.h"
#include "m2m/lwm2m/coap/coap.h"
#include "m2m/lwm2m/services/services.h"
#include "platform/bytes/bytes.h"
#include "platform/hw/entropy.h"

TRACE_SOURCE("lwm2m_registration", TC_LWM2M);

namespace lwm2m {
namespace {

constexpr std::size_t kLinksSize = 1024 + 1;
constexpr std::int32_t kFallbackLifetimeS = 60;

constexpr int kVzwRepository = 1000;
enum SkipRepository : std::uint8_t { kSkipRetries = 1, kSkipAlways = 2 };  // SKIP_VZW_REPO

constexpr struct VzwServer {
    int short_server_id, instance;
} kVzwServers[] = {{101, 2}, {102, 1}, {kVzwRepository, 3}};

bool is_skipped(const Server& server, SkipRepository how) {
    return is_for(kForVzw) && server.short_server_id == kVzwRepository &&
           brant_lwm2m_appconfig_get_config()->skip_vzw_repo == how;
}

bool is_agent_ending() {
    const Action required = getTaskLwm2mRequiredAction(nullptr);
    return required == kTerminate || required == kClientDestroyed;
}

// For good or for a while, or is about to. It may not have had a request for that, when it had not
// answered the first Register yet.
bool is_left(const Server& server) {
    return server.state == State::kNotRegistered || server.state == State::kDeregister ||
           server.state == State::kDeregistering || server.is_disabled();
}

// Null, with a trace, when a bootstrap has taken it away.
Server* answered_server(Lwm2mCoreContext* context, int short_server_id, const char* handler) {
    Server* server = Lwm2mServer_Find(context, short_server_id);
    if (server == nullptr) AGENT_TRACE(ERROR, "%s failed. INVALID ARGS", handler);
    return server;
}

void post_deregistered(const Server& server) {
    if (!session().brant_lwm2m_sm_exists()) return;
    const auto id = static_cast<std::uint16_t>(server.short_server_id);
    send_copy(peek_agent_id(), kDeregisteredInd, ServerNotice{kDeregisteredEvent, id});
}

// Empty when it is not to be told, or there is none now.
std::string subscriber_number() {
    const Config* config = brant_lwm2m_appconfig_get_config();
    char number[sizeof Server::number];
    const bool is_known = config != nullptr && config->sms_in_reg == 1 &&
                          brant_lwm2m_utils_get_msisdn(number, sizeof number, false) == 0;
    return is_known ? number : "";
}

// Whether the server does not know the number yet, since another SIM is in.
bool take_new_number(Server& server) {
    const std::string number = subscriber_number();
    if (number.empty() || number == server.number) return false;
    std::strcpy(server.number, number.c_str());
    server.update_content |= kUpdateNumber;
    return true;
}

// ---- Answers

// A fleet that has got its power or its network back together would go on to update together. So
// the time to the next update begins up to a twentieth of the lifetime before this one, by a draw.
void note_registered(Lwm2mCoreContext* context, Server& server) {
    const std::uint32_t drawn = ByteReader(hw::random_bytes(4)).le32();
    server.last_registration_ms = Lwm2mCore_GetTickCountMs();
    server.last_attempt_ms -= drawn % (std::uint64_t{1000} * std::max(server.lifetime, 1) / 20);
    Lwm2m_TellLostAgain(context, server.short_server_id);
}

void take_registration(Lwm2mCoreContext* context, Server& server, std::string_view location) {
    brant_lwm2m_utils_copy_n(server.location, location.data(), location.size());
    AGENT_TRACE(LOG, "Registration Response %s %d\n", server.location, kCreated);
    if (const Account* account = Lwm2mSecurity_FindAccount(context, server.short_server_id)) {
        AGENT_TRACE(LOG, "Registered with %s\n",
                    transport().Lwm2mCore_FormatAddressText(&account->address));
    }
    server.last_attempt_ms = Lwm2mCore_GetTickCountMs();
    note_registered(context, server);
    take_new_number(server);  // the request may have waited for the network
    server.is_update_required = server.update_content != 0;  // since the request has left
    enter(server, State::kRegistered);
    brant_lwm2m_utils_fota_success_remove(is_for(kForBrant) ? kOwnUpdate : kCarrierUpdate);
    if (session().brant_lwm2m_send_srv_info(&server, kRegisteredEvent) != 0) {
        AGENT_TRACE(ERROR, "Error Sending registered SRV-Info");
    }
    tell_host("REGISTERED", server);
    set_registration_field(context, server, true);
}

void HandleRegisterResponse(Lwm2mCoreContext* context, int short_server_id,
                            const CoapAnswer& answer) {
    Server* server = answered_server(context, short_server_id, __func__);
    if (server == nullptr || is_agent_ending() || is_left(*server)) return;
    if (getTaskLwm2mAgentId(nullptr) == kAgentBrn &&
        (!session().brant_lwm2m_sm_may_run() || session().brant_lwm2m_sm_dereg_pending())) {
        return;
    }
    // With a location that is cut, every update would go to the wrong place.
    const bool fits =
        answer.path.size() < sizeof server->location && answer.path.find('\0') == answer.path.npos;
    if (answer.code == kCreated && fits) return take_registration(context, *server, answer.path);

    AGENT_TRACE(ERROR, "Registration Failed! %d\n", answer.code);
    enter_retry(*server, answer.code != 0);
    tell_host("REG_FAILURE", *server);
    if (is_skipped(*server, kSkipRetries)) {
        AGENT_TRACE(LOG, "SKIP Registration RETRIES to REPO server (forever)");
        server->state = State::kNotRegistered;
    }
    set_registration_field(context, *server, false);
}

void HandleRegisterUpdateResponse(Lwm2mCoreContext* context, int short_server_id,
                                  const CoapAnswer& answer) {
    AGENT_TRACE(LOG, "Registration Update Response %s %d\n", std::string(answer.path).c_str(),
                answer.code);
    Server* server = answered_server(context, short_server_id, __func__);
    if (server == nullptr || is_agent_ending() || is_left(*server)) return;
    if (answer.code == 0) return;  // the state's own time-outs repeat it
    if (answer.code != kChanged) {
        AGENT_TRACE(ERROR, "Registration Update Failed!\n");
        // A server that forgets what is over has not failed. Behind a pause the network, which has
        // been away for so long, may be gone again.
        const bool is_over = server->lifetime_left_ms(Lwm2mCore_GetTickCountMs()) < 0;
        if (answer.code == kNotFound && is_over) return enter(*server, State::kRegister);
        return enter_retry(*server, true);
    }
    // What has changed since this update left is for the next one.
    if (!server->is_update_required) server->update_content = 0;
    note_registered(context, *server);
    server->is_update_required |= take_new_number(*server);
    enter(*server, State::kRegistered);
}

void HandleDeregisterResponse(Lwm2mCoreContext* context, int short_server_id,
                              const CoapAnswer& answer) {
    Server* server = answered_server(context, short_server_id, __func__);
    if (server == nullptr) return;
    const bool is_suspending = server->state == State::kSuspending;
    if (answer.code == kDeleted) {
        server->is_event_announced = false;
        AGENT_TRACE(LOG, "%s", is_suspending ? "Suspended" : "Deregistered");
        tell_host(is_suspending ? "SUSPENDED" : "DEREGISTERED", *server);
        set_registration_field(context, *server, false);
    } else {
        AGENT_TRACE(ERROR, "Deregister error %d. \n", answer.code);
    }

    if (server->state == State::kNotRegistered || server->state == State::kSuspended) return;
    if (!is_left(*server)) return;  // it is to be registered again
    if (is_suspending) {
        server->state = State::kSuspended;
        session().brant_lwm2m_send_srv_info(server, kSuspendedEvent);
        return;
    }
    enter(*server, State::kNotRegistered);
    if (answer.code != kDeleted) tell_host("DEREGISTERED", *server);
    post_deregistered(*server);
}

// ---- Requests

std::string uri_of(const Lwm2mCoreContext* context, const Server& server) {
    char uri[kUriSize] = "";
    Lwm2m_GetServerURI(context, server.short_server_id, uri, sizeof uri);
    return uri;
}

std::string object_links(const Lwm2mCoreContext* context) {
    char links[kLinksSize] = "";
    Lwm2mCore_GetObjectLinks(context, nullptr, links, sizeof links, true);
    return links;
}

std::string binding_part(const Lwm2mCoreContext* context, const Server& server) {
    char binding[sizeof server.binding];
    if (Lwm2mServer_GetBinding(context, server.short_server_id, binding, sizeof binding) < 0)
        return "";
    return std::string("&b=") + binding;
}

std::string register_query(const Lwm2mCoreContext* context, Server& server) {
    std::string query = std::string("?ep=") + context->endpoint_name;
    if (server.lifetime > 0) query += "&lt=" + std::to_string(server.lifetime);
    query += binding_part(context, server) + "&lwm2m=1.0";
    const std::string number = subscriber_number();
    std::strcpy(server.number, number.c_str());
    if (!number.empty()) query += "&sms=" + number;
    return query;
}

std::string update_query(const Lwm2mCoreContext* context, Server& server) {
    std::string query;
    take_new_number(server);
    if ((server.update_content & kUpdateLifetime) != 0) {
        query = "&lt=" + std::to_string(server.lifetime > 0 ? server.lifetime : kFallbackLifetimeS);
    }
    if ((server.update_content & kUpdateBinding) != 0) query += binding_part(context, server);
    if ((server.update_content & kUpdateNumber) != 0) query += std::string("&sms=") + server.number;
    if (!query.empty()) query.front() = '?';
    return query;
}

void send(const Server& server, Method method, const std::string& uri, AnswerCallback callback,
          const std::string* links = nullptr) {
    CoapRequest request{.method = method,
                        .uri = uri,
                        .callback = callback,
                        .short_server_id = server.short_server_id};
    if (links != nullptr) {
        request.content_format = kLinkFormat;
        request.payload = {reinterpret_cast<const std::uint8_t*>(links->data()), links->size()};
    }
    coap_CancelRequests(server.short_server_id);
    coap_SendRequest(request);
}

// An SMS is for whom the server cannot reach otherwise. Several may come in a row, and the later
// ones find a session that has just served.
bool is_woken_from_silence(const Server& server) {
    constexpr std::uint64_t kShortestSilenceMs = 30'000;
    return server.last_wake_up_ms > server.last_registration_ms + kShortestSilenceMs;
}

}  // namespace

void send_register(Lwm2mCoreContext* context, Server& server) {
    const int id = server.short_server_id;
    server.update_content = 0;
    if (is_skipped(server, kSkipAlways)) {
        AGENT_TRACE(LOG, "SKIP Registration to REPO server (forever)");
        return enter(server, State::kNotRegistered);
    }
    if (!IsNetworkAddressRevolved(context, id)) {
        if (id != 0) {
            AGENT_TRACE(WARNING, "Registration: network address not yet resolved. %d (%d)", id,
                        context->status);
        }
        return enter_retry(server);
    }
    const std::string server_uri = uri_of(context, server);
    if (server_uri.empty()) {
        AGENT_TRACE(ERROR, "Registration: Server URI is not specified.");
        return enter(server, State::kRegisterFailed);
    }
    const std::string uri = server_uri + "/rd" + register_query(context, server);
    const std::string links = object_links(context);
    coap_CloseSessionByUri(server_uri.c_str());
    AGENT_TRACE(LOG, "Register: POST %s\n", uri.c_str());
    AGENT_TRACE(DEBUG, "Registration: POST[%d] %s %s.", id, uri.c_str(), links.c_str());
    send(server, Method::kPost, uri, HandleRegisterResponse, &links);
    server.state = State::kRegistering;
    tell_host("REGISTERING", server);
}

void send_update(Lwm2mCoreContext* context, Server& server) {
    const bool is_full = (server.update_content & kUpdateObjects) != 0;
    AGENT_TRACE(DEBUG, "Server %d will%s send full update.\n", server.short_server_id,
                is_full ? "" : " not");
    const std::string links = is_full ? object_links(context) : "";
    const std::string server_uri = uri_of(context, server);
    const std::string uri = server_uri + server.location + update_query(context, server);
    // A server that has moved is not there, and one that has restarted cannot read the old session.
    const bool is_repeated = server.state == State::kUpdateRetry;
    if (is_repeated) IsNetworkAddressRevolved(context, server.short_server_id);
    server.is_session_doubtful |= is_repeated || is_woken_from_silence(server);
    if (server.is_session_doubtful) coap_CloseSessionByUri(server_uri.c_str());
    AGENT_TRACE(LOG, "Registration Update: PUT %s %s\n", uri.c_str(), links.c_str());
    send(server, Method::kPost, uri, HandleRegisterUpdateResponse, is_full ? &links : nullptr);
}

void send_deregister(Lwm2mCoreContext* context, Server& server) {
    if (server.location[0] == '\0') {
        AGENT_TRACE(LOG, "Deregistered for Location value.\n");
        return enter(server, State::kNotRegistered);
    }
    const std::string server_uri = uri_of(context, server), uri = server_uri + server.location;
    AGENT_TRACE(LOG, "Deregister from %s\n", server_uri.c_str());
    AGENT_TRACE(LOG, "Deregister: DELETE %s\n", uri.c_str());
    send(server, Method::kDelete, uri, HandleDeregisterResponse);
    server.state = server.state == State::kSuspend ? State::kSuspending : State::kDeregistering;
}

void enter_retry(Server& server, bool has_refused) {
    enter(server, State::kRegisterFailedRetry);
    server.has_refused = has_refused;
    if (has_refused) server.last_attempt_ms = Lwm2mCore_GetTickCountMs();
    AGENT_TRACE(WARNING, "******* Change status to RegisterFailedRetry. Attempts %d *******",
                server.attempts);
}

void tell_host(const char* text, const Server& server) {
    brant_lwm2m_utils_urc_srv(text, server.short_server_id);
}

void set_registration_field(Lwm2mCoreContext* context, const Server& server, bool is_registered) {
    const VzwServer* row =
        std::ranges::find(kVzwServers, server.short_server_id, &VzwServer::short_server_id);
    if (!is_for(kForVzw) || row == std::end(kVzwServers)) return;
    AGENT_TRACE(LOG, "Updating VZW register field /1/%d/30000-0 to %d", row->instance,
                is_registered);
    TarnStaticClient_updateVZWRegistrationField(context->client, row->instance, is_registered);
}

}  // namespace lwm2m
