// A server's CoAP connection: its URI, its name, its security and the way back after a change.
#include <array>
#include <charconv>
#include <cstdio>
#include <cstring>

#include "core/kernel/dxi/module_access.h"
#include "core/kernel/start_thread.h"
#include "core/memory/heap.h"
#include "dataservices/iot_app/coap/coap.h"
#include "dataservices/iot_app/lwm2m/connections/calls.h"
#include "dataservices/iot_app/lwm2m/engine/psm.h"
#include "dataservices/iot_app/lwm2m/engine/registration.h"
#include "dataservices/netservice/dns/servers.h"
#include "dataservices/netservice/iface/address.h"

IOTAPP_LOG_SOURCE("lwm2mclient");

using namespace lwm2m_client;

namespace {

constexpr std::size_t kInterfaceNameSize = 15;

using AddressText = char[kLwm2mAddressTextSize];

// ---- Texts

char* new_text(std::string_view text) {
    auto* const copy = static_cast<char*>(lwm2m_calloc(1, text.size() + 1));
    if (copy != nullptr) text.copy(copy, text.size());
    return copy;
}

std::uint16_t port_number(std::string_view text) {  // 0 when it is none
    std::uint16_t port = 0;
    const auto [end, error] = std::from_chars(text.begin(), text.end(), port);
    return error == std::errc{} && end == text.end() ? port : 0;
}

bool split_uri(std::string_view uri, std::string_view* host, std::string_view* port) {
    if (!uri.starts_with("coap://") && !uri.starts_with("coaps://")) return false;
    uri.remove_prefix(uri.find('/') + 2);
    const std::size_t colon = uri.rfind(':');
    if (colon == uri.npos) return false;
    *host = uri.substr(0, colon);
    *port = uri.substr(colon + 1, uri.find('/', colon) - colon - 1);
    if (host->starts_with('[')) {
        if (!host->ends_with(']')) return false;
        *host = host->substr(1, host->size() - 2);
    }
    return !host->empty() && port_number(*port) != 0;
}

bool is_literal(int family, const char* host) {
    std::uint8_t bytes[16];
    return net::inet_pton(family, host, bytes) == 0;
}

// As `lwm2m_server::address` keeps it; never all zeros.
std::array<std::uint8_t, sizeof lwm2m_server::address> binary(std::uint16_t family,
                                                              const char* text) {
    std::array<std::uint8_t, sizeof lwm2m_server::address> address{std::uint8_t(family)};
    if (family != kNonIp) net::inet_pton(family, text, &address[1]);
    return address;
}

// ---- Names

int resolve(const netmgr_addr_info& call, const char* interface, std::uint16_t family,
            const char* host, char* address) {
    const EngineUnlock unlocked;
    const dns::Servers servers(sock::Family{family}, call.primary_dns, call.secondary_dns);
    const char* const version = family == kIpv6 ? "IPv6" : "IPv4";
    LWM2M_LOG(HIGH, "Trying DNS resolve for host[%s] on iface[%s] using %s server\n", host,
              interface, version);
    dxi_ip_address found{family, 0, {}};
    const auto ask = [&] { return dns_resolve(host, &found, interface, servers); };
    int status = ask();
    // In deep coverage an answer takes up to twenty seconds. A module that sleeps would lose it.
    if (status == dns::kTimeout) status = ask();
    if (status != 0) {
        LWM2M_LOG(ERROR, "DNS client resolution using %s server failed with status[%d]\n", version,
                  status);
        return status;
    }
    net::inet_ntop(family, found.address, address, kLwm2mAddressTextSize);
    LWM2M_LOG(HIGH, "LWM2M server URL [%s] resolved to [%s] using %s server\n", host, address,
              version);
    return 0;
}

// ---- Connecting

std::uint8_t on_packet(coap_session_id session, coap_message* message, void* context) {
    if (connection_hooks.on_packet != nullptr)
        return connection_hooks.on_packet(session, message, context);
    coap_message_free(message);
    return 0;
}

security_instance* security_of(lwm2m_context* context, const lwm2m_server& server) {
    const lwm2m_object* const security = lwm2m_idlist_find(context->objects, kSecurityObject);
    return security != nullptr ? security->find<security_instance>(server.security_instance_id)
                               : nullptr;
}

// Any server with a certificate of the authority would do, unless that must also name the host or
// its address.
bool expect_host(const char* host, ssl_verify_policy& verify) {
    if (std::strlen(host) >= sizeof verify.match_name) return false;
    std::strcpy(verify.match_name, host);
    verify.checks_name = 1;
    return true;
}

std::uint32_t life;  // a number for each of the client's

// It works on a copy of the record, which may be gone after each wait. A session that it does not
// hand to the record is destroyed.
class Connecting {
  public:
    Connecting(lwm2m_context* context, const lwm2m_server* server, const char* host,
               const char* port)
        : context_(context), key_(context, server), copy_(*server), host_(host), port_(port) {}
    Connecting(const Connecting&) = delete;
    ~Connecting() { drop_session(); }

    // When one family of a dual call fails, the other has its turn.
    bool run() {
        LWM2M_LOG(HIGH, "Creating COAP connection to %s : %s for SSID[%d]\n", host_, port_,
                  copy_.id);
        for (std::uint16_t failed = 0;; failed = copy_.ip_family) {
            if (!prepare()) return false;
            if (copy_.ip_family == failed) break;  // there is no other
            const bool is_resolved = copy_.ip_family == kNonIp || find_peer();
            if (is_resolved && is_alive() && connect_to_either()) return hand_over();
            const apn_cfg* const entry = apn();
            if (entry == nullptr || entry->transport_family != kDualIp || failed != 0) break;
            copy_.ipv6_failed = copy_.ip_family == kIpv6;
            if (copy_.ipv6_failed) {
                LWM2M_LOG(ERROR,
                          is_resolved
                              ? "Creating CoAP connection to %s : %s for SSID[%d] failed.. "
                                "retrying with IPv4 (Dual-IP)\n"
                              : "Resolving host address %s : %s for SSID[%d] using IPv6 server "
                                "failed.. retrying with IPv4 (Dual-IP)\n",
                          host_, port_, copy_.id);
            }
            drop_session();
        }
        LWM2M_LOG(ERROR, "Creating CoAP connection to %s : %s for SSID[%d] failed\n", host_, port_,
                  copy_.id);
        return false;
    }

  private:
    // Another thread may end the client's life, and with it the context and the APNs.
    bool is_alive() const { return life_ == life && context() == context_; }
    apn_cfg* apn() const {
        return is_alive() ? lwm2m_idlist_find(context_->apns, copy_.id) : nullptr;
    }

    bool prepare() {
        if (lwm2m_server_connect_info(context_->apns, &copy_, own_) != 0) {
            LWM2M_LOG(ERROR, "Retrieving IP address associated with SSID [%d] failed\n", copy_.id);
            return false;
        }
        const coap_session_config config{.user_data = context_,
                                         .max_retransmissions = 4,
                                         .ack_timeout_s = 2,
                                         .ack_random_factor = 1.5,
                                         .max_latency_s = 100,
                                         .unused = 60,
                                         .callback = on_packet};
        if (copy_.session != 0 || dxi_Coap_Create_Session(&copy_.session, &config) == coap::kOk)
            return true;
        LWM2M_LOG(ERROR, "CoAP session creation failed\n");
        return false;
    }

    // A server without an address of this family needs the other one, and this one's call may last
    // for weeks. One that is only silent does not: the network would refuse call after call.
    bool find_peer() {
        const int result = lwm2m_get_server_iface(context_->apns, &copy_, host_, peer_);
        apn_cfg* const entry = result == dns::kNoSuchName ? apn() : nullptr;
        if (entry != nullptr) Leg(entry, Family(copy_.ip_family)).revive_other();
        return result == 0;
    }

    // Of a name's addresses, one that has not answered comes behind the others.
    bool connect_to_either() {
        AddressText first;
        std::strcpy(first, peer_);
        if (connect()) return true;
        const bool is_resolved =
            copy_.ip_family != kNonIp && is_alive() && find_peer() && is_alive();
        return is_resolved && std::strcmp(peer_, first) != 0 && connect();
    }

    bool connect() {
        security_instance* const security = security_of(context_, copy_);
        if (security == nullptr) return false;
        apn_cfg* const entry = apn();
        if (entry == nullptr) return false;
        const Leg leg(entry, Family(copy_.ip_family));
        coap_connection_request request{};
        request.security_mode = security->mode;
        request.data_call = iot_dss_get_dss_handle(leg.call());
        request.local_address = own_;
        request.peer_address = peer_;
        request.peer_port = port_number(port_);
        request.family = copy_.ip_family;
        // Without DTLS there is no session to resume, and a new port would be a stranger's.
        is_secure_ = security->mode != coap::kNoSecurity;
        request.resumption_timeout_s = is_secure_ ? cfg_info.session_timeout : 0;
        request.no_close_notify = !cfg_info.enable_dtls_close_notify;

        int status;
        if (!is_secure_) {
            status = create(request);
            LWM2M_LOG(HIGH, "CoAP connection without security status[%d] for SSID[%d]\n", status,
                      copy_.id);
        } else {
            status = create_secure(request, security);
        }
        note_activity();
        return status == coap::kOk;
    }

    int create_secure(coap_connection_request request, security_instance* security) const {
        LWM2M_LOG(HIGH, "Configuring SSL with security mode[%d] for SSID[%d]\n", security->mode,
                  copy_.id);
        ssl_config config;
        lwm2m_credential_names names;
        if (lwm2m_read_security_files(security, &config, &names, copy_.id) != 0 ||
            (names.ca_list[0] != '\0' && !expect_host(host_, config.verify))) {
            LWM2M_LOG(ERROR, "Configuring SSL failed for SSID[%d]\n", copy_.id);
            return coap::kSecurityFailed;
        }
        const coap_credentials credentials{names.certificate, names.ca_list, names.pre_shared_key,
                                           names.server_certificate};
        request.security = &config;
        request.credentials = &credentials;
        const int status = create(request);
        LWM2M_LOG(HIGH, "CoAP connection with security status[%d] for SSID[%d]\n", status,
                  copy_.id);
        return status;
    }

    // A module that was asleep often starts for somebody else, or only to look at a value. A
    // handshake costs more than most messages.
    bool may_have_nothing_to_say() const {
        return lwm2m_client_data.has_slept && is_secure_ && !copy_.has_connected &&
               is_registered(copy_) && !cfg_info.reg_update_on_reconnect;
    }

    int create(const coap_connection_request& request) const {
        const EngineUnlock unlocked;
        return may_have_nothing_to_say() ? coap_prepare_connection(copy_.session, &request)
                                         : dxi_Coap_Create_Connection(copy_.session, &request);
    }

    bool hand_over() {
        AddressText own;
        lwm2m_server* const server = is_alive() ? key_.find(context_) : nullptr;
        if (server == nullptr || server->security_instance_id != copy_.security_instance_id ||
            (server->session != 0 && server->session != copy_.session) ||
            !coap_session_exists(copy_.session) ||
            lwm2m_server_connect_info(context_->apns, &copy_, own) != 0 ||
            std::strcmp(own, own_) != 0) {
            return false;
        }
        LWM2M_LOG(HIGH, "Created CoAP connection to %s : %s for SSID[%d] successfully\n", host_,
                  port_, copy_.id);
        server->session = std::exchange(copy_.session, 0);
        server->ip_family = copy_.ip_family;
        server->ipv6_failed = copy_.ipv6_failed;
        server->bootstrap_if_registration_fails = copy_.bootstrap_if_registration_fails;
        std::ranges::copy(binary(copy_.ip_family, own_), server->address);
        announce(server);
        return true;
    }

    // How a server that has registered the client learns its new address. Over DTLS, after a new
    // call: from an update before the next notification, which some servers would refuse, and with
    // it the observation. Without DTLS it knows the client by its address alone, so after a new
    // call the client registers again, unless an update is due anyway. After a start, which may
    // only be a short one, an update before the first notification will do.
    void announce(lwm2m_server* server) const {
        const bool is_start = !std::exchange(server->has_connected, true);
        server->knows_old_address =
            may_know_client(*server) && (!is_secure_ || !is_start) && copy_.ip_family != kNonIp;
        if (!is_registered(*server)) return;
        const bool is_update_due = (server->changes & kUpdateNeeded) != 0;
        if (!is_secure_ && !is_start && !is_update_due && !is_carrier_mode()) {
            server->trigger_registration = true;
            return raise(LWM2M_STEP_IND);
        }
        apn_cfg* const entry = apn();
        const bool is_needed = entry != nullptr && std::exchange(entry->update_needed, false);
        if (!is_needed && !cfg_info.reg_update_on_reconnect) return;
        LWM2M_LOG(HIGH, "Sending the register update for SSID[%d]\n", server->id);
        registration_update(context_, server->id, false);
    }

    void drop_session() {
        const coap_session_id session = std::exchange(copy_.session, 0);
        if (session == 0) return;
        lwm2m_server* const server = is_alive() ? key_.find(context_) : nullptr;
        if (server != nullptr && server->session == session) return prv_closeServerSession(server);
        dxi_Coap_Destroy_Session(session);
    }

    lwm2m_context* const context_;
    const ServerKey key_;
    lwm2m_server copy_;
    const char *const host_, *const port_;
    bool is_secure_ = false;
    const std::uint32_t life_ = life;
    AddressText own_ = "", peer_ = "";
};

// ---- In a thread of its own

constexpr std::uint16_t kPriority = 180;  // as the client's
constexpr std::uint32_t kStackSize = 16384;

struct Background {
    lwm2m_context* context;
    void* key;
    std::uint32_t its_life;
};

// A name may have to be looked up, and a silent server is given two minutes for its handshake.
// While there is only one server, nobody else waits, and the caller's thread will do. But that of a
// customer module may not use the client's keys.
bool needs_own_thread(lwm2m_context* context, const lwm2m_server* server) {
    const security_instance* const security =
        server != nullptr && context != nullptr ? security_of(context, *server) : nullptr;
    return security != nullptr && !security->is_bootstrap && security->mode != coap::kNoSecurity &&
           (lwm2m_server_count(context) > 1 || dxi_calling_module() != 0);
}

// Shakes hands anew after a long silence. Meanwhile the record lacks its session, for which its
// users would wait.
template <class Find>
bool resume(Find find) {
    lwm2m_server* server = find();
    const coap_session_id session = std::exchange(server->session, 0);
    int result;
    {
        const EngineUnlock unlocked;
        result = coap_shake_hands(session);
    }
    note_activity();  // what it was made for is still due
    server = find();
    if (result != coap::kOk && server != nullptr) change_family(*server);
    if (result != coap::kOk || server == nullptr || server->session != 0)
        return dxi_Coap_Destroy_Session(session), false;
    server->session = session;
    return true;
}

void connect_in_background(void* argument) {
    const heap::Ptr<Background> work(static_cast<Background*>(argument));
    const EngineLock lock;
    const ServerKey key(work->key);
    const auto find = [&] {
        return work->its_life == life && context() == work->context ? key.find(context()) : nullptr;
    };
    lwm2m_server* server = find();
    if (server == nullptr) return;
    const bool is_known = server->is_connected();
    const bool is_connected =
        is_known ? resume(find) : lwm2m_connect_server(server, context()) != 0;
    server = find();
    if (server == nullptr) return;
    server->linking = !is_connected ? Linking::kFailed : is_known ? Linking::kIdle : Linking::kDone;
    raise(LWM2M_STEP_IND);
    // Nobody has looked after a session that the record lacked.
    if (is_known && is_connected) lwm2m_reconnect_server(context(), server);
}

// ---- Connecting again

// Null, with the reason in the log, when the server cannot be connected again.
apn_cfg* apn_to_reconnect(lwm2m_context* context, const lwm2m_server& server) {
    apn_cfg* const apn = lwm2m_idlist_find(context->apns, server.id);
    if (apn != nullptr && apn->is_bootstrap) return apn;  // which has no Server instance
    lwm2m_object* const instances = lwm2m_idlist_find(context->objects, kServerObject);
    const char* const missing = apn == nullptr         ? "APN info"
                                : instances == nullptr ? "Server instance list"
                                : find_server_instance(instances, server.id) == nullptr
                                    ? "Server instance"
                                    : nullptr;
    if (missing == nullptr) return apn;
    LWM2M_LOG(ERROR,
              "%s not found resulting in failure to re-connect short ID [%d] with the server",
              missing, server.id);
    return nullptr;
}

// Whether a server that was silent may be heard over the data call that has just come.
bool is_another_chance(const lwm2m_context& context, const lwm2m_server& server) {
    // Where each call ends before a handshake has failed, the module would never sleep.
    if (may_sleep(context) && is_network_unsteady()) return false;
    // The first one after a sleep is no news.
    return server.has_connected || !lwm2m_client_data.has_slept;
}

// Whether the last call has ended in the middle of a bootstrap. A server that was silent does not
// count where the module may sleep: asked again over each call, it would keep it awake for ever.
bool was_cut_off(const lwm2m_context& context, const lwm2m_server& server) {
    constexpr std::uint32_t kQuietSeconds = 60;
    const bool is_silent = lwm2m_gettime() >= later(server.acknowledgement_time, kQuietSeconds);
    return server.status == STATE_BS_PENDING && !(is_silent && may_sleep(context));
}

void connect_again(lwm2m_context* context, lwm2m_server* server, apn_cfg& apn) {
    const bool has_ip = server->ip_family != kNonIp;
    const ServerKey key(context, server);
    dxi_Coap_Close_Connection(server->session);
    server = key.find(context);
    if (server == nullptr) return;
    // What was on its way has failed by the end of the last call alone. A bootstrap server's writes
    // still go to the old address, so it is asked again.
    if (is_another_chance(*context, *server)) {
        retry_at_once(*server);
        if (was_cut_off(*context, *server)) server->status = STATE_BS_HOLD_OFF;
    }
    const bool is_connected = lwm2m_connect_server(server, context) != 0;
    server = key.find(context);
    if (!is_connected) {
        if (server != nullptr) prv_closeServerSession(server);
        return LWM2M_LOG(ERROR, "CoAP re-connect failed for SSID[%d]\n", apn.id);
    }
    apn.profile_changed = false;
    LWM2M_LOG(HIGH,
              has_ip ? "Profile/Address change for SSID[%d] changed, re-connecting to server "
                       "successful\n"
                     : "Profile change for SSID[%d] changed, re-connecting to server successful\n",
              server->id);
    LWM2M_LOG(HIGH, "CoAP re-connect success for SSID[%d]\n", server->id);
}

}  // namespace

void lwm2m_client::end_connecting() { ++life; }

int lwm2m_connect_server(lwm2m_server* server, lwm2m_context* context) {
    if (server == nullptr || context == nullptr) {
        LWM2M_LOG(ERROR, "Invalid input parameters - server_info[0x%x], context[0x%x]\n",
                  word(server), word(context));
        return 0;
    }
    if (lwm2m_idlist_find(context->apns, server->id) == nullptr)
        return LWM2M_LOG(ERROR, "APN configuration is not valid\n"), 0;
    char *host, *port;
    if (lwm2m_parse_server_uri(lwm2m_idlist_find(context->objects, kSecurityObject),
                               server->security_instance_id, &host, &port) != 0) {
        LWM2M_LOG(ERROR, "Parsing the URI information for SSID [%d] failed\n", server->id);
        return 0;
    }
    const heap::Ptr<char> owned_host(host), owned_port(port);
    return Connecting(context, server, host, port).run() ? 1 : 0;
}

int lwm2m_begin_connection(lwm2m_server* server, lwm2m_context* context) {
    if (server != nullptr && server->linking == Linking::kUnderWay) return 0;
    if (!needs_own_thread(context, server)) {
        const bool is_connected = server != nullptr && server->is_connected();
        return is_connected ? 1 : lwm2m_connect_server(server, context);
    }
    heap::Ptr<Background> work(static_cast<Background*>(lwm2m_malloc(sizeof(Background))));
    if (work == nullptr) return 0;
    *work = {context, ServerKey(context, server).user_data(), life};
    kron_thread_t thread;
    server->linking = Linking::kUnderWay;
    server->linking_since = lwm2m_gettime();
    server->has_new_call = false;
    if (start_thread(&thread, "LWM2M_CONNECT", kPriority, kStackSize, connect_in_background,
                     work.get()) == 0) {
        work.release();
    } else {
        server->linking = Linking::kFailed;
    }
    return 0;
}

void lwm2m_reconnect_servers(lwm2m_context* context) {
    const auto reconnect = [=](lwm2m_server* server) { lwm2m_reconnect_server(context, server); };
    if (context->state != STATE_READY) for_each_server(context->bootstrap_servers, reconnect);
    for_each_server(context->servers, reconnect);
}

void lwm2m_reconnect_server(lwm2m_context* context, lwm2m_server* server) {
    AddressText own;
    if (is_another_chance(*context, *server)) {
        repeat_update_at_once(*server);
        retry_at_once(*server);
        server->has_new_call = true;
    }
    if (!server->is_connected() || lwm2m_server_connect_info(context->apns, server, own) != 0)
        return;
    apn_cfg* const apn = apn_to_reconnect(context, *server);
    if (apn == nullptr) return;
    const bool has_moved = server->ip_family != kNonIp &&
                           !std::ranges::equal(binary(server->ip_family, own), server->address);
    if (!apn->profile_changed && !has_moved) return;

    if (needs_own_thread(context, server)) {
        apn->profile_changed = false;
        prv_closeServerSession(server);
        return raise(LWM2M_STEP_IND);  // which connects it
    }

    connect_again(context, server, *apn);
}

int lwm2m_parse_server_uri(lwm2m_object* security, std::uint16_t instance_id, char** host,
                           char** port) {
    *host = *port = nullptr;
    const heap::Ptr<char> uri(get_server_uri(security, instance_id));
    std::string_view host_text, port_text;
    if (!uri || !split_uri(uri.get(), &host_text, &port_text)) return 1;
    heap::Ptr<char> new_host(new_text(host_text)), new_port(new_text(port_text));
    if (!new_host || !new_port) return 1;
    *host = new_host.release();
    *port = new_port.release();
    return 0;
}

int lwm2m_get_server_iface(apn_cfg* apns, const lwm2m_server* server, const char* host,
                           char* address) {
    if (apns == nullptr || server == nullptr || host == nullptr || address == nullptr) {
        LWM2M_LOG(ERROR,
                  "Invalid parameters - apn_cfg[0x%x], server_info[0x%x], host[0x%x], "
                  "res_host[0x%x]",
                  word(apns), word(server), word(host), word(address));
        return -1;
    }
    const std::uint16_t id = server->id, family = server->ip_family;
    apn_cfg* const apn = lwm2m_idlist_find(apns, id);
    if (apn == nullptr) {
        LWM2M_LOG(ERROR, "Cannot find the APN configuration associated with SSID[0x%x]", id);
        return -1;
    }
    if (apn->transport_family == kNonIp) {
        LWM2M_LOG(ERROR, "Non-IP family doesn't need any hostname resolution for SSID[0x%x]", id);
        return -1;
    }

    iot_dss_call* const call = Leg(apn, Family(family)).call();
    std::uint32_t count = 0;
    const heap::Ptr<netmgr_addr_info> records(iot_dss_get_ip_addrs(call, &count));
    if (!records || count == 0) {
        LWM2M_LOG(ERROR,
                  "Fetching IP address information failed for call handle[0x%x] associated with "
                  "SSID[%d]\n",
                  word(call), id);
        return -1;
    }
    char interface[kInterfaceNameSize] = "";
    if (iot_dss_get_device_name(call, interface, sizeof interface) != 0) {
        LWM2M_LOG(ERROR,
                  "Fetching iface name failed for call handle[0x%x] associated with SSID[%d]\n",
                  word(call), id);
        return -1;
    }
    LWM2M_LOG(HIGH, "iface name[%s] is associated with call handle[0x%x] and SSID[%d]\n", interface,
              word(call), id);
    if (!is_literal(family, host)) return resolve(*records, interface, family, host, address);
    std::snprintf(address, kLwm2mAddressTextSize, "%s", host);
    return 0;
}
