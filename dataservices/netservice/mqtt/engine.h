// Connections to brokers. Each has a mutex, held around all work on it but given up for every
// callback; whoever does so holds a `Hold`, and looks at the state again afterwards. The list's
// mutex is held only for the list and for the file of subscriptions, and no connection's inside it.
#pragma once

#include <algorithm>
#include <array>
#include <optional>

#include "dataservices/netservice/client/client.h"
#include "dataservices/netservice/mqtt/dxi_mqtt.h"
#include "dataservices/netservice/mqtt/port.h"
#include "dataservices/netservice/port/port.h"
#include "platform/mqttpacket/mqttpacket.h"

namespace mqtt {

using client::Buffer;
struct Connection;

enum class State : std::uint8_t {
    kDormant,
    kTcpConnecting,
    kTcpConnected,
    kSslConnecting,
    kSslConnected,
    kMqttConnecting,
    kMqttConnected,
    kMqttTerminating,
    kSslTerminating,
    kTcpTerminating,
    kDying,
    kDead,
};
const char* name_of(State state);

// ---- Callbacks

using ConnectCallback = void (*)(Connection* conn, Reason reason);
using PublishCallback = void (*)(Connection* conn, mqttpacket::Type type, int qos,
                                 std::uint16_t id);
// `reason` is `kMessage`, or whether a subscription was granted.
using MessageCallback = void (*)(Connection* conn, int reason, std::string_view topic,
                                 std::string_view payload, int qos, std::uint32_t subscriber);

struct Config {
    std::uint32_t owner = 0;  // a module, or the firmware: only its own clients share a connection
    sock::Endpoint local, remote;
    std::uint32_t local_scope = 0, remote_scope = 0;
    bool non_blocking = false;
    Buffer client_id;
    std::uint16_t keep_alive_s = 0;
    std::uint32_t connect_timeout_s = 0;
    bool clean_session = false;
    Buffer will_topic, will_message;
    std::uint8_t will_qos = 0;
    bool will_retain = false;
    Buffer user, password;
    client::SocketOptions options;
    bool delivers_unmatched = false;
    bool raw_publish = false;
    client::TlsConfig tls;
    CredentialMode credential_mode = kCertificates;
    Buffer ca_list, certificate, psk_table;
    ConnectCallback on_connect = nullptr;
    MessageCallback on_message = nullptr;  // for what nobody has subscribed in this run
};

// ---- Subscriptions

inline constexpr unsigned kMostSubscriptions = 10;

struct Subscriber {
    enum Standing : std::uint32_t { kAdded = 1, kWaiting = 2, kGranted = 3, kRefused = 4 };

    std::uint32_t id = 0;
    MessageCallback callback = nullptr;
    Standing standing = kAdded;
    bool is_owed_notice = false;  // of its standing
};

// The SUBSCRIBE that an entry was sent in. Its entries are a group, and stand together.
struct MQTT_SubRxCB {
    std::uint16_t packet_id = 0;
    std::uint8_t position = 0;  // of the entry's filter in it
};

struct Subscription {
    std::span<Subscriber> subscribers() { return {places.data(), count}; }
    std::span<const Subscriber> subscribers() const { return {places.data(), count}; }

    MQTT_SubRxCB group;
    Buffer filter;
    int requested = 0;
    int granted = kQosAwaited;
    bool is_restored = false;  // from the file; the broker may have forgotten it all the same
    std::array<Subscriber, 2> places;
    unsigned count = 0;
};

// The newest group first.
class Subscriptions {
  public:
    Subscription* begin() { return entries_.data(); }
    Subscription* end() { return begin() + count_; }
    const Subscription* begin() const { return entries_.data(); }
    const Subscription* end() const { return begin() + count_; }
    unsigned size() const { return count_; }

    Subscription* find(std::string_view filter);        // or null
    void insert(unsigned index, Subscription&& entry);  // there must be room
    void erase(Subscription* entry);

  private:
    std::array<Subscription, kMostSubscriptions> entries_;
    unsigned count_ = 0;
};

// ---- What is sent

struct Transmission {
    // What it stays in the queue for, once it has been sent.
    enum Kind : std::uint8_t {
        kAwaitsConnack = 2,
        kAwaitsPuback = 4,
        kAwaitsPubrec = 5,
        kAwaitsPubrel = 6,
        kAwaitsPubcomp = 7,
        kAwaitsSuback = 9,
        kAwaitsUnsuback = 11,
        kAwaitsPingresp = 13,
        kSendAndFree = 15,
    };
    bool is_sent() const { return sent == packet.size(); }
    bool is_partly_sent() const { return sent != 0 && !is_sent(); }
    bool is_of_qos2() const { return kind >= kAwaitsPubrec && kind <= kAwaitsPubcomp; }
    bool begins_qos2() const { return kind == kAwaitsPubrec && sent == 0 && retransmissions == 0; }

    Transmission* next = nullptr;
    Kind kind = kSendAndFree;
    std::uint16_t id = 0;
    std::uint8_t filters = 0;   // of a SUBSCRIBE
    std::uint32_t message = 0;  // of a PUBREC: the sum of the message that it answers
    Buffer packet;
    std::uint32_t sent = 0;
    std::uint16_t retransmissions = 0;
    std::uint8_t losses = 0;    // connections that have ended without its answer
    std::uint64_t end = 0;      // among all that the connection has written
    std::uint64_t sent_at = 0;  // the whole of it; by the stack's clock, as all times here
};

// The oldest first.
class Queue {
  public:
    Queue() = default;
    Queue(const Queue&) = delete;
    ~Queue() { clear(); }

    Transmission* first() const { return first_; }
    template <typename Matches>
    Transmission* find_if(Matches matches) const {
        Transmission* record = first_;
        while (record != nullptr && !matches(*record)) record = record->next;
        return record;
    }
    Transmission* find(Transmission::Kind kind, std::uint16_t id) const;

    // False: no memory, or too much waits. Publishes leave room for what the broker must hear all
    // the same.
    [[nodiscard]] bool append(Transmission&& record);
    bool has_unsent() const;
    bool is_stuffed() const;  // also answers must wait until some of it has been sent
    void erase(Transmission* record);
    void move(Transmission* record, Queue& to);  // to its end, whatever waits there
    void clear();

  private:
    bool has_room_for_others(std::uint32_t size) const;
    void link(Transmission* record);
    void unlink(Transmission* record);

    Transmission* first_ = nullptr;
    std::uint32_t bytes_ = 0, others_ = 0;  // all, and those that are no publishes
};

// ---- Connections

// A packet that is arriving.
struct Reception {
    std::array<std::uint8_t, 5> header{};
    mqttpacket::Length length;
    Buffer packet;  // once its length is known; the beginning of a message that is too large
    std::uint32_t size = 0;  // of the whole
    std::uint32_t received = 0;
};

struct Connection {
    bool is_alive() const {
        return state == State::kMqttConnecting || state == State::kMqttConnected;
    }
    // The answer to a ping has to wait behind what the broker has sent before.
    void excuse_pingresp() { unanswered_pings = std::min(unanswered_pings, 1u); }

    Connection* next = nullptr;
    unsigned holds = 0;  // keep its memory; the list has one
    unsigned users = 0;  // connects that have not been answered by a disconnect
    kron_mutex_t* mutex = nullptr;
    State state = State::kDormant;
    bool is_told = false;         // its callback knows that it is dying
    bool is_with_caller = false;  // a blocking connect runs: the task leaves it alone
    bool is_unheard = false;      // its module has kept a callback for too long
    Buffer unheard;               // the packet that this callback still looks at

    Config config;
    PublishCallback on_publish = nullptr;
    client::Stream stream;
    ssl_obj_hndl tls_object = 0;

    Queue queue;
    std::uint16_t last_packet_id = 0;
    Queue unfinished;  // of the connection that was lost, until the broker says if it knows it
    Reception reception;
    Subscriptions subscriptions;
    std::optional<Subscriptions> persisted;  // from the file, until the CONNACK
    // What matches no subscription is for its client all the same. A broker sends only what the
    // session has subscribed, and that may have been done at another address of the broker's, or by
    // the client's predecessor. Ends when the client unsubscribes, or begins a session of its own.
    bool takes_unmatched = true;
    bool has_unread = false;  // a part of what has come is left for the next round
    unsigned unanswered_pings = 0;
    std::uint64_t written = 0;     // bytes
    std::uint64_t last_write = 0;  // or the beginning of a wait for the broker
    std::uint64_t last_read = 0;   // or the last ping
};

class Hold {
  public:
    Hold(Connection* conn = nullptr);
    Hold(const Hold& other) : Hold(other.conn_) {}
    Hold& operator=(Hold other);
    ~Hold();

    Connection* get() const { return conn_; }
    Connection& operator*() const { return *conn_; }
    Connection* operator->() const { return conn_; }
    explicit operator bool() const { return conn_ != nullptr; }

  private:
    Connection* conn_;
};

// For a debugger or a dump.
struct Statistics {
    struct Count {
        std::uint32_t current, total;
    };
    struct Traffic {
        std::uint32_t by_type[16], publish_by_qos[4], by_header_size[6];
        void count(mqttpacket::In packet);
    };

    std::uint32_t connect_attempts;
    Count plain, secure;
    Traffic sent, received;
    std::uint32_t retransmissions, unmatched_acknowledgements, losses;
    std::uint32_t errors[kSubscriptionRefused + 1];  // by their codes
};

struct Engine {
    kron_signal_t* signal;
    kron_mutex_t* list_mutex;
    Connection* first;
    Statistics statistics;
};
extern Engine g_engine;

inline Code counted(Code code) {
    if (code != kOk) ++g_engine.statistics.errors[code];
    return code;
}

// Not while its client connects to another broker: what came then would be lost. It waits, for the
// client if that connect fails, else at the broker.
bool has_listener(const Connection& conn);

// ---- Between the engine's sources, with the connection locked

void set_dying(Connection& conn);
// Also gives its socket and TLS back, before anybody hears of the end: a module has few, and needs
// them for the broker's next address. All else waits for the next connect.
void close_dying(Connection& conn);
void tell(Connection& conn, Reason reason);
void destroy(Connection& conn);

std::uint16_t next_packet_id(Connection& conn);
Code enqueue(Connection& conn, Transmission&& record);  // and sends what can be sent
// With an `id` also for acknowledgements, whose own is not read from the packet.
template <typename Packet>
Code send(Connection& conn, const Packet& packet, Transmission::Kind kind, std::uint16_t id = 0,
          std::uint8_t filters = 0) {
    Transmission record{.kind = kind, .id = id, .filters = filters, .packet = {}};
    const int size = mqttpacket::encode({}, packet);
    if (size <= 0) return kNotEncoded;
    if (!record.packet.allocate(size)) return kNoMemory;
    mqttpacket::encode(record.packet.bytes(), packet);
    return enqueue(conn, std::move(record));
}

enum class Arrival { kWhole, kTooLarge, kPart, kNotYet, kFailed };
Arrival read_packet(Connection& conn, Buffer& packet);  // `kPart`: more may be there

void announce(Connection& conn, Subscriptions& entries);               // the notices that are owed
bool note_suback(Connection& conn, const mqttpacket::Suback& suback);  // false: no such group

}  // namespace mqtt

void mqtt_conn_establish(mqtt::Connection& conn);
mqtt::Code mqtt_process_rxmsg_connack(mqtt::Connection& conn, mqttpacket::In packet);
// False: it leaves the rest for the next round, though the broker may have answered all in it.
bool mqtt_process_conn_rx(mqtt::Connection& conn);
void mqtt_process_conn_tx(mqtt::Connection& conn);
void mqtt_deliver_publish(mqtt::Connection& conn, const mqttpacket::Publish& message,
                          std::string_view packet);
bool mqtt_topic_match(std::string_view filter, std::string_view topic);
// False: there is no room in the file.
bool mqtt_persist_save(const mqtt::Connection& conn);
bool mqtt_persist_reserve(const mqtt::Connection& conn);  // the next one will succeed

// ---- For the service, without a lock

// `place` gets the connection before any callback runs, and keeps it when the connect succeeds.
// `is_shared`: it was there and connected already, and no callback has run.
mqtt::Code mqtt_connect(mqtt::Config&& config, std::optional<mqtt::Subscriptions>&& persisted,
                        mqtt::Hold& place, bool& is_shared);
mqtt::Code mqtt_disconnect(mqtt::Connection& conn);
mqtt::Code mqtt_publish2(mqtt::Connection& conn, std::string_view topic, std::string_view payload,
                         std::uint32_t qos, bool retain, mqtt::PublishCallback callback,
                         std::uint16_t& id);
mqtt::Code mqtt_subscribe2(mqtt::Connection& conn, std::span<const std::string_view> filters,
                           mqttpacket::In qos, mqtt::MessageCallback callback,
                           std::uint32_t subscriber);
mqtt::Code mqtt_unsubscribe2(mqtt::Connection& conn, std::span<const std::string_view> filters,
                             std::uint32_t subscriber);
// Nothing when the file has no record for its id. Groups that are damaged are left out.
std::optional<mqtt::Subscriptions> mqtt_persist_load(const mqtt::Config& config);
void mqtt_engine_run();
