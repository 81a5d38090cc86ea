// A connection's beginning and its end.
#include <new>

#include "core/kernel/dxi/waits.h"
#include "core/memory/heap.h"
#include "dataservices/netservice/mqtt/engine.h"
#include "dataservices/netservice/ssl/requests/dxi_ssl.h"

using namespace mqtt;
using enum State;

namespace {

constexpr std::uint16_t kPlainPort = 1883, kSecurePort = 8883;
// Codes 1 to 5 have a `Reason` of their own, in the same order behind `kLost`.
constexpr int kHighestConnackCode = 5;
constexpr std::uint32_t kLookAgainMs = 100;
constexpr std::uint8_t kMostLosses = 3;
constexpr std::uint32_t kKeepAlivesOfSilence = 4;

// Indexed by the number of a `State`, so a new state needs its name at the same place.
constexpr const char* kStateNames[] = {
    "DORMANT",         "TCP_CONNECTING",  "TCP_CONNECTED",  "SSL_CONNECTING",
    "SSL_CONNECTED",   "MQTT_CONNECTING", "MQTT_CONNECTED", "MQTT_TERMINATING",
    "SSL_TERMINATING", "TCP_TERMINATING", "DYING",          "DEAD",
};

// The port decides first: 8883 is secure whatever the version says, and 1883 is plain even with a
// version set. Any other port, say 8884, is secure if the version lies from `kTls10` to `kTls12`.
bool mqtt_is_secure(const Config& config) {
    if (config.remote.port == kSecurePort) return true;
    const std::uint16_t version = config.tls.get().version;
    return config.remote.port != kPlainPort && version >= ssl::kTls10 && version <= ssl::kTls12;
}

// The answer comes from `conn.config`. A socket must therefore be counted out before the
// configuration changes, or the wrong counter goes down.
Statistics::Count& count_of(const Connection& conn) {
    return mqtt_is_secure(conn.config) ? g_engine.statistics.secure : g_engine.statistics.plain;
}

// ---- The list

// Hosted brokers share an address, and only their names tell them apart.
bool may_be_same_broker(const Config& own, const Config& wanted) {
    // A missing name on either side fits any name; two different ones keep the connections apart
    // even at the same address.
    const std::string_view one = own.tls.server_name(), other = wanted.tls.server_name();
    return own.remote == wanted.remote && (one.empty() || other.empty() || one == other);
}

// The local side is compared in one direction: a caller that wants port 0 takes a connection from
// any port, but one that wants port 5000 does not take a connection whose configuration says 0.
bool is_same(const Config& own, const Config& wanted) {
    return own.owner == wanted.owner && may_be_same_broker(own, wanted) &&
           own.client_id.text() == wanted.client_id.text() &&
           (wanted.local.address.any() || own.local.address == wanted.local.address) &&
           (wanted.local.port == 0 || own.local.port == wanted.local.port);
}

// Connections without users are passed over, as they are about to go or have just been made. The
// `Hold` is built before the list is unlocked, so the connection cannot be freed between being
// found and being held.
Hold find_connection(const Config& config) {
    const Locked lock(g_engine.list_mutex);
    Connection* conn = g_engine.first;
    while (conn != nullptr && (conn->users == 0 || !is_same(conn->config, config)))
        conn = conn->next;
    return conn;
}

// The new connection starts with two holds, the caller's and the list's; `unlink` gives the second
// back. An empty `Hold` means that there was no memory or no mutex.
Hold add_connection() {
    void* block = heap::malloc(sizeof(Connection));
    if (block == nullptr) return {};
    const Hold conn(new (block) Connection);
    conn->mutex = mqtt_mutex_create();
    if (conn->mutex == nullptr) return {};
    const Locked lock(g_engine.list_mutex);
    ++conn->holds;
    conn->next = std::exchange(g_engine.first, conn.get());
    return conn;
}

// The connection must be in the list, for the search has no other end. The count goes down without
// freeing anything, so the caller needs a `Hold` of its own; the last one to go frees the memory.
void unlink(Connection& conn) {
    const Locked lock(g_engine.list_mutex);
    Connection** link = &g_engine.first;
    while (*link != &conn) link = &(*link)->next;
    *link = conn.next;
    --conn.holds;
}

// ---- The socket and TLS

void close_stream(Connection& conn) {
    // The count goes down only for an open socket, which matches the increment in `open_socket`.
    // The state set here is passing: `start`, `close_dying` and `destroy` each put their own in
    // its place. The TLS object goes after the stream whose TLS connection was made from it, and
    // is zeroed so that a second call does not free it again.
    if (conn.stream.socket != -1) --count_of(conn).current;
    conn.state = conn.stream.tls != 0 ? kSslTerminating : kTcpTerminating;
    conn.stream.close();
    if (conn.tls_object != 0) dxi_Net_SSL_Obj_Free(std::exchange(conn.tls_object, 0));
}

Code open_socket(Connection& conn) {
    const Config& config = conn.config;
    if (!conn.stream.open(config.remote.address.family)) return kSocketError;
    // Counted right after the opening, so that whichever step fails below, `close_stream` finds a
    // socket that is counted.
    ++count_of(conn).current;
    ++count_of(conn).total;
    const int s = conn.stream.socket;
    std::uint8_t local[sizeof(dxi_sockaddr_in6)];
    if (dxi_bind(s, local, sock::write_sockaddr(config.local, local, config.local_scope)) != 0) {
        return kBindFailed;
    }
    // Who publishes often sends no pings, whose silence would end a dead connection: so TCP ends
    // it. It doubles the wait before each new try: in four keep-alives, one comes after an outage
    // of two, and no broker need bear a longer one. The socket refuses 0, and what is far beyond
    // TCP's own patience.
    const std::uint32_t patience_s = kKeepAlivesOfSilence * config.keep_alive_s;
    // A keep-alive of 60 s gives 240 s. The result is not looked at, so with a keep-alive of 0 the
    // connection goes on with the socket's own setting.
    dxi_setsockopt(s, sock::kSocketLevel, sock::kExpirySeconds, &patience_s, sizeof patience_s);
    for (const auto& option : config.options.entries()) {
        if (option.apply(s) != 0) return kSocketError;
        MQTT_LOG(kMsgLow, "%s: configured socket %lx for %d\n", static_cast<long>(s), option.name);
    }
    // Without `non_blocking` the socket stays blocking until `await_connack` has read the answer.
    return config.non_blocking && conn.stream.set_non_blocking() != 0 ? kSocketError : kOk;
}

bool mqtt_ssl_cert_load(const Connection& conn, ssl::StoreType type, const Buffer& name) {
    // A client may do without a CA list and a certificate, but a login by key cannot do without
    // its table.
    if (!name) return type != ssl::kPskTable;
    if (dxi_Net_SSL_Cert_Load(conn.tls_object, type, name.data()) == ssl::kOk) return true;
    MQTT_LOG(kMsgError, "%s: Unable to load %s\r\n", name.data());
    return false;
}

// In the caller's thread also when the task will shake hands: so a module's connection counts
// against what modules may hold.
Code prepare_tls(Connection& conn) {
    const Config& config = conn.config;
    conn.tls_object = dxi_Net_SSL_Obj_New(ssl::kClient);
    const bool is_loaded =
        config.credential_mode == kPsk
            ? mqtt_ssl_cert_load(conn, ssl::kPskTable, config.psk_table)
            : mqtt_ssl_cert_load(conn, ssl::kCaList, config.ca_list) &&
                  mqtt_ssl_cert_load(conn, ssl::kCertificate, config.certificate);
    // What has been made so far stays in `conn`; the `close_dying` in `mqtt_connect` gives it
    // back.
    if (!is_loaded) return kTlsFailed;
    conn.stream.tls = dxi_Net_SSL_Con_New(conn.tls_object, ssl::kTls);
    // A broker may log the client in by its key's identity, which a resumed session does not tell.
    if (const std::uint32_t lifetime = 0; config.credential_mode == kPsk) {
        dxi_Net_SSL_Set_Extended_Option(conn.stream.tls, ssl::kSessionLifetime, &lifetime,
                                        sizeof lifetime);
    }
    return dxi_Net_SSL_Configure(conn.stream.tls, &config.tls.get()) == ssl::kOk ? kOk : kTlsFailed;
}

// In the background it takes several rounds, and answers `kInProgress` before the last one.
int mqtt_start_ssl_connection(Connection& conn) {
    int result = ssl::kOk;
    // The state remembers that TLS already has the socket: later rounds skip this and only take
    // the next step of the handshake.
    if (conn.state != kSslConnecting) {
        conn.state = kSslConnecting;
        result = dxi_Net_SSL_Fd_Set(conn.stream.tls, conn.stream.socket);
    }
    if (result == ssl::kOk) {
        // A blocking connect may wait in the caller's thread; the task serves other connections
        // too and takes one step at a time.
        result = conn.is_with_caller ? dxi_Net_SSL_Connect(conn.stream.tls)
                                     : dxi_Net_SSL_Connect_Step(conn.stream.tls);
    }
    if (result == ssl::kAccepted) {
        conn.state = kSslConnected;
    } else if (result != ssl::kInProgress &&
               (result > ssl::kBadValidity || result < ssl::kNotTrusted)) {
        MQTT_LOG(kMsgError, "%s: SSL Connection Failed \n");
    }
    return result;
}

// ---- CONNECT and its answer

mqttpacket::Connect mqtt_create_connect_msg(const Config& config) {
    mqttpacket::Connect packet{config.keep_alive_s, config.clean_session, config.client_id.text()};
    // Without a topic there is no will, even if a message, a QoS or the retain flag is set.
    if (config.will_topic.size() != 0) {
        packet.will = {config.will_topic.text(), config.will_message.text(), config.will_qos,
                       config.will_retain};
    }
    if (config.user) packet.user = config.user.text();
    if (config.password) packet.password = config.password.text();
    return packet;
}

// The record waits in `conn.queue` until `mqtt_process_rxmsg_connack` clears it.
Code mqtt_tx_connect(Connection& conn) {
    conn.state = kMqttConnecting;
    const Code code =
        send(conn, mqtt_create_connect_msg(conn.config), Transmission::kAwaitsConnack);
    if (code == kNotEncoded) {
        MQTT_LOG(kMsgError, "%s: failed to create CONNECT message for conn %p\n", &conn);
    }
    return code;
}

// A plain connection counts as accepted at once and sends its CONNECT. A handshake in progress
// also gives `kOk`, so `kOk` does not mean that the CONNECT is out: `conn.state` tells, and the
// next call goes on from there.
Code greet_broker(Connection& conn) {
    const int result = conn.stream.tls != 0 ? mqtt_start_ssl_connection(conn) : ssl::kAccepted;
    if (result == ssl::kInProgress) return kOk;
    return result == ssl::kAccepted ? mqtt_tx_connect(conn) : kTlsFailed;
}

Code await_connack(Connection& conn) {
    // The limit is for a receive on the socket. When it runs out, no whole packet has come and the
    // connect ends with `kNoConnack`, as it does for a packet of another type.
    const dxi_timeval patience{conn.config.connect_timeout_s, 0};
    if (dxi_setsockopt(conn.stream.socket, sock::kSocketLevel, sock::kReceiveTimeout, &patience,
                       sizeof patience) != 0) {
        return kSocketError;
    }
    Buffer packet;
    if (read_packet(conn, packet) != Arrival::kWhole) {
        MQTT_LOG(kMsgError, "%s: mqtt_rd_sock returned %d for conn %p\n", conn.reception.received,
                 &conn);
        return kNoConnack;
    }
    if (mqttpacket::type_of(packet.bytes().front()) != mqttpacket::kConnack) return kNoConnack;
    // The blocking read was for this one answer. From here on the socket is like that of a
    // non-blocking connect.
    if (conn.stream.set_non_blocking() != 0) return kSocketError;
    return mqtt_process_rxmsg_connack(conn, packet.bytes());
}

// What has not been answered goes from one queue to the other, to be sent afresh. A broker that has
// forgotten the session gets the messages all the same, but not the rest of an exchange.
void carry_over(Queue& from, Queue& to, bool is_known = true) {
    bool has_given_up = false;
    for (Transmission *record, *next = from.first(); (record = next) != nullptr;) {
        // Read before `move` links the record into the other queue.
        next = record->next;
        const bool publishes = record->kind == Transmission::kAwaitsPuback ||
                               record->kind == Transmission::kAwaitsPubrec;
        const bool goes_on = record->is_of_qos2() || record->kind == Transmission::kAwaitsUnsuback;
        // An unanswered PUBLISH goes over in any case. The later steps of QoS 2 and an UNSUBSCRIBE
        // make sense only to a broker that knows the session. The rest stays in `from` and is
        // cleared at the end.
        if (!publishes && !(is_known && goes_on)) continue;
        // A record that was not sent had no part in the loss and keeps its count.
        record->losses += record->is_sent();
        // A record that was lost with too many connections is given up, but only the first such:
        // some brokers end each connection for the end of an exchange that they have forgotten, or
        // for a message that they do not take, and read nothing behind it.
        const bool may_be_why = record->kind == Transmission::kAwaitsPubcomp || !is_known;
        // At the fourth loss, 4 > 3, the first such record is left behind. `exchange` then answers
        // true for the next one, which goes over and gets its turn after another loss. In the call
        // from `start`, where the session counts as known, this concerns only records that await a
        // PUBCOMP.
        if (may_be_why && record->losses > kMostLosses && !std::exchange(has_given_up, true))
            continue;
        if (publishes) record->packet.bytes()[0] |= mqttpacket::kDupBit;
        const bool is_done = record->kind == Transmission::kAwaitsPubrel;
        // Here the broker has the next word, its PUBREL. The record goes over as sent in full, so
        // its packet is not repeated; the others start again from their first byte.
        record->sent = is_done ? record->packet.size() : 0;
        record->retransmissions = 0;
        record->end = record->sent_at = 0;
        from.move(record, to);
    }
    from.clear();
}

// For a session that the broker still has: it knows these subscriptions, so they are taken over
// without a new SUBSCRIBE here. One whose answer was outstanding (-1) or was a refusal (128) has
// no QoS to rely on and is reported as `kQosNotRestored`.
void mqtt_persist_restore(Connection& conn, Subscriptions& stored) {
    for (Subscription& entry : stored) {
        entry.is_restored = true;
        if (entry.granted < 0 || entry.granted == kQosRefused) {
            entry.requested = entry.granted = kQosNotRestored;
        }
    }
    std::swap(conn.subscriptions, stored);
    announce(conn, conn.subscriptions);
}

// Unfinished messages return to the queue first, unless the session is clean. Stored subscriptions
// are then taken out of `conn.persisted`, so they are used once. If the broker has the session,
// they become the connection's own. If not, the connection's present list is saved in their place,
// and the stored ones are announced with their subscribers marked as added, without being put into
// `conn.subscriptions` here.
void take_session_up(Connection& conn, bool is_present) {
    if (!conn.config.clean_session) carry_over(conn.unfinished, conn.queue, is_present);
    conn.unfinished.clear();
    std::optional<Subscriptions> stored = std::exchange(conn.persisted, std::nullopt);
    // Brokers of MQTT 3.1 always deny the session, and send what they have kept all the same.
    if (!is_present && !stored) conn.takes_unmatched = false;
    if (stored && is_present) return mqtt_persist_restore(conn, *stored);
    if (stored || conn.config.clean_session) mqtt_persist_save(conn);
    if (!stored) return;
    for (Subscription& entry : *stored) {
        for (Subscriber& one : entry.subscribers()) one.standing = Subscriber::kAdded;
    }
    announce(conn, *stored);
}

Code refuse(Connection& conn, Reason reason, Code code) {
    // Closed before it is told, as `tell` lets go of the mutex: the callback and other threads
    // find a dying connection and not one that looks alive.
    close_dying(conn);
    tell(conn, reason);
    return code;
}

// For a new connection, and for a dying one that starts over.
Code start(Connection& conn, Config&& config, std::optional<Subscriptions>&& persisted) {
    // Two steps must come before the new configuration: `close_stream` counts by the old one, and
    // the queue has to be emptied into `unfinished`, since the CONNACK clears the queue.
    // `take_session_up` brings the messages back once it is known whether the broker has the
    // session.
    close_stream(conn);
    carry_over(conn.queue, conn.unfinished);
    conn.state = kDormant;
    conn.config = std::move(config);
    conn.persisted = std::move(persisted);
    conn.subscriptions = {};
    conn.reception = {};
    conn.unanswered_pings = 0;
    conn.is_unheard = false;
    conn.is_told = false;

    // `kOk` is 0, so the body runs only for a failure. Nothing is cleaned up here; `mqtt_connect`
    // does that for each of these returns.
    if (const Code failed = open_socket(conn)) return failed;
    if (const Code failed = mqtt_is_secure(conn.config) ? prepare_tls(conn) : kOk) return failed;
    const int error = conn.stream.connect(conn.config.remote, conn.config.remote_scope);
    // `kInProgress` is an answer for a non-blocking connect and a failure for a blocking one.
    if (error != 0 && (error != sock::kInProgress || !conn.config.non_blocking)) {
        MQTT_LOG(kMsgError, "%s: dxi_connect() failed for conn %p\n", &conn);
        return kConnectFailed;
    }
    // The non-blocking way ends here even if TCP is already connected; `mqtt_conn_establish` asks
    // the stream again and goes on.
    conn.state = conn.config.non_blocking ? kTcpConnecting : kTcpConnected;
    if (conn.config.non_blocking) return kOk;
    if (const Code failed = greet_broker(conn)) return failed;
    return await_connack(conn);
}

// Another client's connect is under way. False: it has failed, or the caller is to end.
bool await_other_connect(Connection& conn) {
    // The caller holds the mutex, which is free during each pause; otherwise the other connect
    // could not get on. The test relies on the order of the states: all before `kMqttConnected`
    // are on the way up, all behind it on the way down. The end of the wait can be noticed up to
    // 100 ms late.
    while (conn.state < kMqttConnected) {
        const Unlocked unlocked(conn.mutex);
        if (!dxi::pause_ms(kLookAgainMs)) return false;
    }
    return conn.state == kMqttConnected;
}

// No caller waits for this result, so the callback is the one to hear of it, after the stream has
// been closed.
void note_failed_connect(Connection& conn, int error) {
    close_dying(conn);
    counted(kConnectFailed);
    MQTT_LOG(kMsgError, "%s: errno for failed connect: %d for conn %p\n", error, &conn);
    tell(conn, kTcpFailed);
}

}  // namespace

namespace mqtt {

Engine g_engine;

const char* name_of(State state) { return kStateNames[static_cast<int>(state)]; }

Hold::Hold(Connection* conn) : conn_(conn) {
    if (conn_ != nullptr) ++conn_->holds;
}

// The argument is a copy with its own count. After the swap it carries the old connection and
// releases it on return, which also makes assigning a `Hold` to itself harmless.
Hold& Hold::operator=(Hold other) {
    std::swap(conn_, other.conn_);
    return *this;
}

// The mutex goes with the last hold, so whoever has locked it must unlock before dropping a
// `Hold`.
Hold::~Hold() {
    if (conn_ == nullptr || --conn_->holds != 0) return;
    mqtt_mutex_destroy(conn_->mutex);
    conn_->~Connection();
    heap::free(conn_);
}

// Marks and counts a loss once, and leaves the socket open; `close_dying` is the one that closes
// too.
void set_dying(Connection& conn) {
    if (conn.state >= kDying) return;
    MQTT_LOG(kMsgError, "%s: conn %p %s -> DYING\n", &conn, name_of(conn.state));
    ++g_engine.statistics.losses;
    conn.state = kDying;
}

void tell(Connection& conn, Reason reason) {
    if (conn.state == kDead) return;
    // One end is told once: after the first reason other than `kConnected`, later ones are
    // swallowed until `start` clears the flag.
    if (reason != kConnected && std::exchange(conn.is_told, true)) return;
    // Copied while the mutex is held, because another connect may replace the configuration during
    // the callback. For the same reason callers must look at the state again afterwards.
    const ConnectCallback callback = conn.config.on_connect;
    const Unlocked unlocked(conn.mutex);
    callback(&conn, reason);
}

void close_dying(Connection& conn) {
    set_dying(conn);
    close_stream(conn);
    // Set again, as `close_stream` has left a terminating state behind. The first call was needed
    // to log the state it came from.
    conn.state = kDying;
}

// Takes the connection out of use, not out of memory: whoever still has a `Hold` can lock it and
// read `kDead`. A second call does nothing, so it is unlinked once.
void destroy(Connection& conn) {
    if (conn.state == kDead) return;
    conn.users = 0;
    unlink(conn);
    close_stream(conn);
    conn.queue.clear();
    conn.state = kDead;
}

}  // namespace mqtt

Code mqtt_connect(Config&& config, std::optional<Subscriptions>&& persisted, Hold& place,
                  bool& is_shared) {
    ++g_engine.statistics.connect_attempts;
    is_shared = false;
    // A clean session has nothing to restore, so stored subscriptions contradict it.
    if (config.clean_session && persisted) return counted(kBadArgument);
    Hold conn = find_connection(config);
    if (conn) MQTT_LOG(kMsgHigh, "%s: Connection already exists\n");
    if (!conn) conn = add_connection();
    if (!conn) return counted(kNoMemory);

    // Declared after `conn`, so it is unlocked before that `Hold` goes, which may be the last and
    // destroy the mutex.
    const Locked lock(conn->mutex);
    // The connection has ended while this call waited for it, or another connect is in its
    // callbacks.
    if ((conn->users == 0 && conn->state != kDormant) || conn->is_with_caller) {
        return counted(kWrongState);
    }
    // Counted before any wait or callback, during which the mutex is free: a disconnect by another
    // client then does not bring the users to 0 and destroy the connection.
    ++conn->users;
    if (conn->state != kDormant && conn->state != kDying) {
        // The connection is up or on its way. A non-blocking caller joins at once, and `is_shared`
        // stays false if it is not yet connected. A blocking one waits, and gives its use back if
        // that fails.
        if (!config.non_blocking && !await_other_connect(*conn)) {
            if (--conn->users == 0) destroy(*conn);
            return counted(kNoConnack);
        }
        is_shared = conn->state == kMqttConnected;
        place = conn;
        return kOk;
    }
    // Filled in before `start`, whose callbacks may already use the client's connection.
    place = conn;
    // While this is set, other connects to it get `kWrongState`, the TLS handshake may block, and
    // a CONNACK that cannot be decoded is answered by a code instead of the callback.
    conn->is_with_caller = true;
    const Code code = start(*conn, std::move(config), std::move(persisted));
    conn->is_with_caller = false;
    if (code == kOk) {
        mqtt_sig_post(g_engine.signal);
        return kOk;
    }
    place = {};
    close_dying(*conn);
    // The caller learns of the failure from the code, so the callback is not to report the same
    // end later. If other clients still use the connection, it stays in the list as dying, and a
    // new connect can start it over.
    conn->is_told = true;
    if (--conn->users == 0) destroy(*conn);
    return counted(code);
}

Code mqtt_disconnect(Connection& conn) {
    const Locked lock(conn.mutex);
    // The other clients go on with the connection, and nothing is sent.
    if (--conn.users != 0) return kStillUsed;
    // Behind a close, the broker's next acknowledgement would end the connection with all that is
    // still in the socket.
    const bool has_waiting = conn.is_alive() && conn.stream.waiting() != 0;
    if (conn.is_alive()) counted(send(conn, mqttpacket::kDisconnect, Transmission::kSendAndFree));
    // Asked again, because the sending may have failed. With data on its way the connection lives
    // on as `kMqttTerminating`; with nothing left it is destroyed at once.
    if (conn.is_alive() && (has_waiting || conn.queue.has_unsent())) {
        conn.state = kMqttTerminating;
        conn.last_write = net::long_ticks();
    } else {
        destroy(conn);
    }
    return kOk;
}

// The non-blocking way, called again for each step: TCP first, then as many rounds of TLS as it
// takes, then the CONNECT. While TCP is in progress it returns with the state unchanged. During
// the handshake the state is `kSslConnecting`, so the TCP part is skipped.
void mqtt_conn_establish(Connection& conn) {
    if (conn.state == kTcpConnecting) {
        const int error = conn.stream.connect(conn.config.remote, conn.config.remote_scope);
        if (error == sock::kInProgress) return;
        if (error != 0) return note_failed_connect(conn, error);
        conn.state = kTcpConnected;
        conn.last_write = net::long_ticks();
    }
    if (counted(greet_broker(conn)) != kOk) set_dying(conn);
}

// Reached from `await_connack` in a blocking connect, otherwise in the background, where `refuse`
// has to close and tell because no caller gets the code.
Code mqtt_process_rxmsg_connack(Connection& conn, mqttpacket::In packet) {
    conn.queue.clear();  // of its CONNECT
    mqttpacket::Connack connack;
    if (!mqttpacket::decode(packet, connack)) {
        return conn.is_with_caller ? kBadConnack : refuse(conn, kLost, kBadConnack);
    }
    MQTT_LOG(kMsgHigh, "%s: session present %u connack_rc %u\n", connack.session_present,
             connack.code);
    if (connack.code != 0) {
        // Code 5 gives 3 + 5 = 8, `kNotAuthorised`; an unknown code such as 9 gives plain `kLost`.
        const int reason = kLost + (connack.code <= kHighestConnackCode ? connack.code : 0);
        return refuse(conn, Reason{reason}, kConnectRefused);
    }
    MQTT_LOG(kMsgHigh, "%s : CONNACK recevied\n");
    conn.state = kMqttConnected;
    // Before the callback hears `kConnected`, so that carried-over messages are queued ahead of
    // what it may publish. The state is tested again because the connection may have ended
    // meanwhile.
    take_session_up(conn, connack.session_present);
    if (conn.state == kMqttConnected) tell(conn, kConnected);
    return kOk;
}
