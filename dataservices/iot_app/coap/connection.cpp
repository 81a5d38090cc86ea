/*
 * Turns a connection request into a target that owns all it needs, and makes, uses and remakes the
 * socket and DTLS from it. `connection_create` reads the request and either opens at once or
 * leaves that to the first message. `coap_buffer_send` writes through the open connection, and
 * first has `coap_session_resumption` remake one that has been idle too long. The target outlives
 * a close, so that `open` can run again from it without the caller. The steps share the session's
 * connection and need its mutex held; `coap_reconnect` alone lets it go midway, while callbacks
 * run.
 */
#include "dataservices/iot_app/coap/connection.h"

#include <algorithm>

#include "core/kernel/dxi/places.h"
#include "core/securemsm/random/random.h"
#include "dataservices/iot_app/coap/transaction.h"
#include "dataservices/iot_app/lwm2m/support/support.h"
#include "dataservices/netservice/iface/address.h"
#include "dataservices/netservice/socket/socket.h"
#include "dataservices/netservice/ssl/requests/dxi_ssl.h"

IOTAPP_LOG_SOURCE("connection");

using namespace coap;

namespace {

constexpr dxi_timeval kReceiveTimeout{1, 0};

// The array is returned by value, so `.data()` in a log call is good only until the end of that
// statement. Keep the array in a variable to use the text for longer.
auto address_text(const sock::Endpoint& endpoint) {
    return text_of(endpoint.address.family, endpoint.address.bytes.data());
}

auto port_text(const sock::Endpoint& endpoint) {
    // Room for the five digits of 65535 and the terminator.
    std::array<char, 6> text;
    decimal_text(endpoint.port, text);
    return text;
}

// ---- From a request to a target

std::optional<sock::Endpoint> read_endpoint(sock::Family family, const char* address,
                                            std::uint16_t port) {
    sock::Endpoint endpoint{{family}, port};
    // This `inet_pton` returns 0 on success, unlike the POSIX function of that name, which returns
    // 1.
    if (net::inet_pton(family, address, endpoint.address.bytes.data()) != 0) return {};
    return endpoint;
}

// A null name reads as an empty one. At most `kLongestName` characters are copied and none is a
// terminator: that is the last byte of `name`, which must be zero before the call. A longer name
// makes the whole request fail rather than go on cut short.
bool read_name(const char* given, Credentials::Name& name) {
    const std::string_view text = given != nullptr ? given : "";
    text.copy(name.data(), ssl::kLongestName);
    return text.size() <= ssl::kLongestName;
}

// After this the copied `config.server_name` still points at the caller's bytes. Nothing may
// follow it later: `prepare` sets the pointer afresh, to the bytes kept in `security.server_name`.
bool read_security(const coap_connection_request& request, Security& security) {
    security.no_close_notify = request.no_close_notify == 1;
    ssl_config& config = security.config = *request.security;
    // A null name with a length counts as no name, or the copy below would read from null.
    if (config.server_name == nullptr) config.server_name_length = 0;
    // A name of exactly 255 bytes fits. It then has no terminator, so its length must go with it
    // wherever it is used.
    if (config.server_name_length > security.server_name.size()) return false;
    std::copy_n(config.server_name, config.server_name_length, security.server_name.data());

    const coap_credentials& given = *request.credentials;
    Credentials& names = security.credentials;
    names.mode = request.security_mode;
    return read_name(given.certificate, names.certificate) &&
           read_name(given.ca_list, names.ca_list) &&
           read_name(given.pre_shared_key, names.pre_shared_key) &&
           read_name(given.device_identity, names.device_identity);
}

// `kConnected` only says here that the request could be read; nothing has been opened. A missing
// argument, an unreadable address and unusable security give different results, which the caller
// passes on.
ConnectionResult read_target(const coap_connection_request& request, Target& target) {
    target.family = sock::Family{request.family};
    target.data_call = request.data_call;
    target.resumption_timeout_s = request.resumption_timeout_s;
    target.peer.address.family = target.family;
    // A non-IP connection has no addresses. Its data call takes their place, so 0 is refused for
    // it, while an IP connection may have 0.
    if (target.family == sock::kNonIp) {
        if (request.data_call == 0) return kMissingArgument;
    } else {
        if (request.peer_address == nullptr) return kMissingArgument;
        const auto peer = read_endpoint(target.family, request.peer_address, request.peer_port);
        if (!peer) return kNoSocket;
        target.peer = *peer;
        // The local address is optional. Without one `target.local` stays empty and `bind_socket`
        // leaves the choice to the system.
        if (request.local_address != nullptr) {
            target.local = read_endpoint(target.family, request.local_address, request.local_port);
            if (!target.local) return kNoSocket;
        }
    }
    // Any one of these leaves `target.security` empty, and that alone is what makes `connect` skip
    // DTLS later.
    if (request.security == nullptr || request.credentials == nullptr ||
        request.security_mode == kNoSecurity) {
        return kConnected;
    }
    // `emplace()` zeroes the new object, which gives the names copied by `read_name` their
    // terminators.
    return read_security(request, target.security.emplace()) ? kConnected : kNoDtls;
}

// ---- The socket

int with_address(int (*call)(int, const void*, int), int socket, const sock::Endpoint& endpoint) {
    // Large enough for either family, as the IPv6 form is the longer one. `write_sockaddr` fills
    // the buffer while the arguments are evaluated, so it is ready when `call` begins.
    std::uint8_t address[sizeof(dxi_sockaddr_in6)];
    return call(socket, address, sock::write_sockaddr(endpoint, address));
}

template <typename Value>
bool set_option(int socket, sock::Option name, const Value& value) {
    return dxi_setsockopt(socket, sock::kSocketLevel, name, &value, sizeof value) >= 0;
}

bool bind_socket(int socket, const Target& target) {
    // For non-IP data the handle of the data call ties the socket to its network, as binding to a
    // local address does for IP.
    if (target.family == sock::kNonIp) {
        if (set_option(socket, sock::kNonIpHandle, target.data_call)) return true;
        IOTAPP_LOG(ERROR, "COAP: Set sock failed for NON IP DataCall Handle\n");
        return false;
    }
    if (!target.local || with_address(dxi_bind, socket, *target.local) >= 0) return true;
    IOTAPP_LOG(ERROR, "COAP: Bind failed in create_socket\n");
    if (target.family == sock::kInet6) {
        int error = 0;
        const int result =
            dxi_getsockopt(socket, sock::kSocketLevel, sock::kPendingError, &error, sizeof error);
        IOTAPP_LOG(ERROR, "COAP: dxi_getsockopt(SOL_SOCKET:SO_ERROR) returned %d \n", result);
        IOTAPP_LOG(ERROR, "COAP: errno for failed bind: %d \n", error);
    }
    return false;
}

// Gives a bound socket that the caller must close, or -1 with nothing left open. A session of a
// module gets its socket through `open_for_caller`, one of the firmware through `dxi_socket`.
int create_socket(const Target& target, bool is_for_module) {
    const bool has_ip = target.family != sock::kNonIp;
    if (has_ip) {
        IOTAPP_LOG(HIGH, "COAP: Binding to IP :%s \n ",
                   address_text(target.local.value_or(sock::Endpoint{{target.family}})).data());
    } else {
        IOTAPP_LOG(HIGH, "COAP: Binding to NON-IP Socket with Call Handle: %d\n ",
                   static_cast<int>(target.data_call));
    }
    const sock::Type type = has_ip ? sock::kDatagram : sock::kNonIpData;
    const int socket = is_for_module ? sock::open_for_caller(target.family, type)
                                     : dxi_socket(target.family, type, 0);
    if (socket < 0) {
        IOTAPP_LOG(ERROR, "COAP: Create Socket failed\n");
        return -1;
    }
    // A failure here is only logged, and the socket is used without the timeout.
    if (!set_option(socket, sock::kReceiveTimeout, kReceiveTimeout)) {
        IOTAPP_LOG(ERROR, "COAP: Set sock failed\n");
    }
    if (bind_socket(socket, target)) return socket;
    dxi_socketclose(socket);
    return -1;
}

// Does not close the socket when it fails; `open` does that for both kinds of failure.
ConnectionResult connect(Connection& connection, Target& target, int socket) {
    IOTAPP_LOG(HIGH, "COAP: Created the socket with fd %d\n", socket);
    // Connecting fixes the peer in the socket, so that `send_part` can send without naming an
    // address.
    if (target.family != sock::kNonIp && with_address(dxi_connect, socket, target.peer) < 0) {
        IOTAPP_LOG(ERROR, "COAP: dxi_connect failed closing socket %d\n", socket);
        return kNoSocket;
    }
    if (!target.security || start_dtls(connection, target, socket)) return kConnected;
    sock::note_silence(target.peer.address);
    return kNoDtls;
}

// The task waits for 16 sockets at once, and those of the firmware must be among them.
bool may_connect(const Session& session) {
    // Only sessions of modules are counted and limited; those of the firmware have module 0. With
    // 8 for all modules together, the other 8 of the 16 stay for the firmware. The asking session
    // is not among those counted, since its own connection is not open yet.
    constexpr dxi::Places kOfModules{.of_all = 8};
    std::uint32_t own = 0, of_modules = 0;
    for (Held one = first_record(); one; one = Held(one->next)) {
        if (one->module == 0 || !one->connection.is_open()) continue;
        own += one->module == session.module;
        ++of_modules;
    }
    return session.module == 0 || kOfModules.has_room(own, of_modules);
}

// The session has no open connection.
ConnectionResult open(Session& session, Target target, bool is_resumed) {
    if (target.family != sock::kNonIp) {
        IOTAPP_LOG(HIGH, "COAP : connection_create() to host %s port %d\n",
                   address_text(target.peer).data(), target.peer.port);
    }
    Connection& connection = session.connection;
    // Each new connection starts its message IDs at a random value, as RFC 7252 recommends.
    session.next_message_id = secure_random_u32();
    connection.is_resumed = is_resumed;
    // A refusal for want of room and a socket that could not be made both end as -1, so the caller
    // sees `kNoSocket` for either.
    const int socket = may_connect(session) ? create_socket(target, session.module != 0) : -1;
    if (socket < 0) {
        IOTAPP_LOG(ERROR, "COAP : Socket creation failed\n");
        return kNoSocket;
    }
    // `kConnected` is 0, so the branch is taken for failures only. The connection keeps its
    // earlier target then, and a later attempt can start from that.
    if (const ConnectionResult failure = connect(connection, target, socket)) {
        dxi_socketclose(socket);
        return failure;
    }
    // `target` is a parameter by value for two reasons: callers pass the connection's own target,
    // and `start_dtls` may write a name to match into it. Only a target that has worked is stored.
    connection.target = target;
    connection.is_prepared = false;
    // Set after the handshake, so `is_open()` is never true for a connection that cannot carry
    // messages yet.
    connection.socket = socket;
    connection.last_packet_s = connection.last_heard_s = lwm2m_gettime();
    // The task may be waiting on a set of sockets that lacks this one.
    wake_task();
    return kConnected;
}

// ---- Sending

bool resume(Session& session, CoapSending sending) {
    const auto word = [](const void* address) { return reinterpret_cast<std::uintptr_t>(address); };
    // `sending` only chooses which line is logged; the resumption is the same.
    if (sending == CoapSending::kOnce) {
        LWM2M_LOG(HIGH, "coap_buffer_send: calling coap_session_resumption: contextP:%x conn:%x",
                  word(&session), word(&session.connection));
    } else {
        LWM2M_LOG(HIGH,
                  "coap_buffer_send: calling coap_session_resumption: contextP:%x conn:%x "
                  "transactionList:%x",
                  word(&session), word(&session.connection), word(session.transactions));
    }
    if (coap_session_resumption(session) != kConnected) {
        LWM2M_LOG(ERROR, "coap_resumption failed !!");
        return false;
    }
    LWM2M_LOG(HIGH, "Coap_resumption successful: new_targetSessionH: %x",
              word(&session.connection));
    return true;
}

int send_part(const Connection& connection, std::span<const std::uint8_t> bytes) {
    if (connection.dtls == 0) {
        IOTAPP_LOG(HIGH, "COAP: dxi_sendto()\n");
        // No address is given, since the socket is already connected to its peer.
        return dxi_sendto(connection.socket, bytes.data(), bytes.size(), 0, nullptr, 0);
    }
    const int sent = dxi_Net_SSL_Write(connection.dtls, bytes.data(), bytes.size());
    IOTAPP_LOG(HIGH, "COAP: dxi_Net_SSL_Write returns: %d\n", sent);
    return sent;
}

bool send(const Connection& connection, std::span<const std::uint8_t> bytes) {
    const sock::Endpoint& peer = connection.target->peer;
    IOTAPP_LOG(HIGH, "COAP: Sedning info to port [%d], ip [%u]\n", peer.port, peer.address.four());
    while (!bytes.empty()) {
        const int sent = send_part(connection, bytes);
        // Zero counts as a failure too: `bytes` would not get shorter, and the loop would not end.
        if (sent <= 0) {
            IOTAPP_LOG(ERROR, "COAP: : Failed to send [%d]\n", dxi_errno(connection.socket));
            return false;
        }
        IOTAPP_LOG(HIGH, "COAP: Sent %d bytes to server\n", sent);
        bytes = bytes.subspan(sent);
    }
    return true;
}

// ---- Reconnecting

// False when its callback cannot be given its record.
bool give_up_first_transaction(Session& session) {
    // Filled under the mutex and called after it is released, so that a callback can use the
    // session, even destroy it.
    Callbacks due;
    {
        const Locked locked(session.mutex);
        // An empty list is a success. A callback made for an earlier transaction may have ended
        // the others.
        if (session.transactions == nullptr) return true;
        IOTAPP_LOG(HIGH, "COAP: RECONNECT Calling callbacks before flushing the packets\n");
        if (!end_transaction(session, *session.transactions, due)) {
            IOTAPP_LOG(ERROR, "COAP: RECONNECT Memory Allocation Failed \n");
            return false;
        }
    }
    if (session.module != 0) {
        IOTAPP_LOG(HIGH, "COAP: RECONNECTTransaction callback Called in DAM Mode\n");
    } else {
        IOTAPP_LOG(HIGH, "COAP:RECONNECT Transaction callback Called in Kernel Mode\n");
    }
    due.make(session);
    return true;
}

}  // namespace

bool coap::has_been_idle(const Connection& connection) {
    // Counting a prepared connection as idle is what makes `coap_buffer_send` open it for the
    // first message. It also comes before the target's time, which may be 0.
    if (connection.is_prepared) return true;
    // 64 bits keep the sum below from wrapping with a very long timeout. Unless the connection is
    // prepared, the caller must know that there is a target.
    const std::int64_t timeout_s = connection.target->resumption_timeout_s;
    // A timeout of 0 means that the connection never counts as idle. With the last packet at 100
    // and a timeout of 30, it is not idle at 130 and is at 131.
    return connection.last_packet_s != 0 && timeout_s != 0 &&
           lwm2m_gettime() > connection.last_packet_s + timeout_s;
}

std::array<char, 46> coap::text_of(std::uint16_t family, const void* address) {
    // The longest text of an IPv6 address has 45 characters, and the terminator makes 46.
    std::array<char, 46> text{};
    net::inet_ntop(family, address, text.data(), text.size());
    return text;
}

void coap::close_connection(Session& session, bool keeps_ssl_object) {
    Connection& connection = session.connection;
    LWM2M_LOG(HIGH, "coap : coap_close_connection()");
    // The socket is marked as closed first, so a second call finds -1 and closes nothing twice.
    // The target is left alone, for a later resumption.
    const int socket = std::exchange(connection.socket, -1);
    connection.is_invalid = false;
    // DTLS ends before the socket is closed, since its closing alert still has to go out through
    // it. This happens even when there is no socket.
    end_dtls(connection, keeps_ssl_object);
    LWM2M_LOG(HIGH, "coap_close_connection : session to delete %x\n", session.id);
    if (socket == -1) return;
    LWM2M_LOG(HIGH, "coap: Closing the socket with fd %d\n", socket);
    dxi_socketclose(socket);
    LWM2M_LOG(HIGH, "coap: Marked the socket as Invalid \n");
}

ConnectionResult connection_create(Session& session, const coap_connection_request& request,
                                   bool waits) {
    Target target{};
    // A request that cannot be read leaves the present connection as it was, still open.
    if (const ConnectionResult failure = read_target(request, target)) return failure;

    // A kept object serves only the credentials that were loaded into it, as they were then.
    const std::optional<Target>& last = session.connection.target;
    const bool keeps = request.is_resumed != 0 && session.connection.ssl_object != 0 &&
                       target.security &&
                       last->security->credentials == target.security->credentials;
    // The name to match comes from the device identity and is written into the target when that is
    // loaded. A kept object skips the loading, so the new target would lack the name unless it
    // were taken over from the last one.
    if (keeps && target.security->credentials.device_identity[0] != '\0') {
        target.security->config.verify = last->security->config.verify;
    }
    // Answers are kept by message ID, and the same ID from another peer means another request.
    if (last && last->peer != target.peer) session.answers.clear();
    if (last) close_connection(session, keeps);
    if (!waits) {
        const ConnectionResult result = open(session, target, request.is_resumed != 0);
        // Only after a success, when there is a socket to send through again.
        if (result == kConnected) repeat_requests(session);
        return result;
    }
    // Nothing is opened here. The first `coap_buffer_send` finds the connection prepared, hence
    // idle, and goes through `resume` to `open`.
    session.next_message_id = secure_random_u32();
    session.connection.target = target;
    session.connection.is_prepared = true;
    return kConnected;
}

ConnectionResult coap_session_resumption(Session& session) {
    const Connection& connection = session.connection;
    // The session must have a target. The reference stays good through the close below, which does
    // not clear it.
    const Target& target = *connection.target;
    const auto host = address_text(target.peer);
    const auto port = port_text(target.peer);
    LWM2M_LOG(HIGH, "coap_session_resumption: hndl->sslctx %d : conn->ssl%d",
              static_cast<int>(connection.ssl_object), static_cast<int>(connection.dtls));
    LWM2M_LOG(HIGH, "coap_session_resumption: Session Resumption Timeout %d ",
              static_cast<int>(target.resumption_timeout_s));
    LWM2M_LOG(HIGH, "coap_session_resumption: Desitnation host:%s Port:%s", host.data(),
              port.data());
    LWM2M_LOG(HIGH, "coap_session_resumption: Calling close connection");
    // The object is kept, so the credentials need no loading and the handshake can resume the
    // earlier DTLS session.
    close_connection(session, true);
    LWM2M_LOG(HIGH, "coap_session_resumption: Resuming session with Desitnation host:%s Port:%s",
              host.data(), port.data());
    const ConnectionResult result = open(session, target, true);
    LWM2M_LOG(HIGH, "coap_session_resumption: Resumption successful New Session:%d", result);
    return result;
}

ConnectionResult coap_reconnect(Session& session, const char* local_address,
                                std::uint32_t resumption_timeout_s) {
    // Counted once, before any callback. With three open, at most three are given up, and a
    // callback that starts a new transaction each time cannot keep the loop going for ever.
    unsigned open_transactions;
    {
        const Locked locked(session.mutex);
        if (!session.connection.target) return kMissingArgument;
        // Closed before the callbacks run, so none of them can send through the old local address.
        close_connection(session, true);
        open_transactions = lwm2m_idlist_count(session.transactions);
    }
    while (open_transactions-- != 0) {
        if (!give_up_first_transaction(session)) return kMissingArgument;
    }

    // A callback may have destroyed the session, or connected it.
    const Locked locked(session.mutex);
    if (session.is_destroyed) return kMissingArgument;
    if (session.connection.is_open()) close_connection(session, true);
    Target& target = *session.connection.target;
    target.resumption_timeout_s = resumption_timeout_s;
    if (target.family != sock::kNonIp) {
        // Port 0 lets the system choose a free one.
        const auto local = read_endpoint(target.family, local_address, 0);
        if (!local) return kNoSocket;
        target.local = local;
    }
    IOTAPP_LOG(HIGH, "COAP : Reconnecting to %s : %s mode %d", address_text(target.peer).data(),
               port_text(target.peer).data(),
               target.security ? target.security->credentials.mode : +kNoSecurity);
    return open(session, target, true);
}

Result coap_buffer_send(Session& session, std::span<const std::uint8_t> bytes,
                        CoapSending sending) {
    Connection& connection = session.connection;
    const unsigned long length = bytes.size();
    if (!connection.target) {
        IOTAPP_LOG(ERROR, "COAP: failed sending %lu bytes, missing connection\r\n", length);
        return kNotSent;
    }
    IOTAPP_LOG(HIGH, "COAP: Is Resumption Enabled for Client %d ", connection.is_resumed);
    if (sending != CoapSending::kRetransmission && has_been_idle(connection) &&
        !resume(session, sending)) {
        return kResumptionFailed;
    }
    // Noted before the attempt, so the idle time starts again whether or not the bytes get out.
    connection.last_packet_s = lwm2m_gettime();
    // A connection that was closed, but has not been idle for long enough to be remade above, ends
    // as `kNotSent`.
    if (connection.is_open() && send(connection, bytes)) return kOk;
    IOTAPP_LOG(ERROR, "COAP: failed sending %lu bytes\r\n", length);
    return kNotSent;
}
