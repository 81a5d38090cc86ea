// What goes out: the queue, retransmissions, the keep-alive, and publishing.
#include <algorithm>
#include <climits>
#include <functional>
#include <new>

#include "core/memory/heap.h"
#include "core/memory/reserve.h"
#include "dataservices/netservice/mqtt/engine.h"
#include "dataservices/netservice/port/hooks.h"

using namespace mqtt;
using Status = client::Stream::Status;

namespace {

constexpr std::uint32_t kMostQueuedBytes = 256 * 1024;  // with their records
// For what is no publish, however much the last publish has taken.
constexpr std::uint32_t kKeptForOthers = 32 * 1024, kAnswersToAPacket = 1024;
constexpr std::uint64_t kRetransmitTicks = net::ticks_of_ms(5000);
constexpr unsigned kMostRetransmissions = 3;
constexpr unsigned kMostUnansweredPings = 2;
constexpr std::uint64_t kAwakeTicks = net::ticks_of_ms(5000);  // of the radio, behind a message
// Beyond 20 unfinished ones, a common broker acknowledges messages of QoS 2 and drops them.
constexpr unsigned kMostOfQos2 = 10;

std::uint32_t weight_of(const Transmission& record) { return sizeof record + record.packet.size(); }

bool is_publish(const Transmission& record) {
    return mqttpacket::type_of(record.packet.bytes().front()) == mqttpacket::kPublish;
}

// False when the rest has to wait, or the connection has died of it. A socket that has taken a part
// may take more at once.
bool mqtt_wr_sock(Connection& conn, Transmission& record) {
    while (!record.is_sent()) {
        const auto rest = record.packet.bytes().subspan(record.sent);
        const auto written = conn.stream.write(rest.data(), rest.size());
        if (written.status == Status::kFailed) {
            MQTT_LOG(kMsgError, "%s: dxi_Net_SSL_Write()/dxi_send() error %d", written.error);
            MQTT_LOG(kMsgError, "%s: conn %p fatal error on socket\n", &conn);
            set_dying(conn);
        }
        if (written.status != Status::kMoved) return false;
        conn.last_write = net::long_ticks();
        conn.written += written.count;
        record.sent += written.count;
    }
    record.end = conn.written;
    record.sent_at = conn.last_write;
    g_engine.statistics.sent.count(record.packet.bytes());
    return true;
}

// How many may begin. A client that has left hears no acknowledgements, so nothing waits for them.
unsigned places_of_qos2(const Connection& conn) {
    if (conn.users == 0) return UINT_MAX;
    unsigned unfinished = 0;
    for (const Transmission* one = conn.queue.first(); one != nullptr; one = one->next) {
        const bool publishes = one->kind != Transmission::kAwaitsPubrel && one->is_of_qos2();
        const bool is_given_up = one->retransmissions == kMostRetransmissions;
        unfinished += publishes && !one->begins_qos2() && !is_given_up;
    }
    return kMostOfQos2 - std::min(unfinished, kMostOfQos2);
}

void flush(Connection& conn) {
    const auto finish = [&](Transmission* record) {
        if (!mqtt_wr_sock(conn, *record)) return false;
        if (record->kind == Transmission::kSendAndFree) conn.queue.erase(record);
        return true;
    };
    // A packet that has begun to leave goes first, also before an older one that is due again.
    Transmission* record = conn.queue.find_if(std::mem_fn(&Transmission::is_partly_sent));
    if (record != nullptr && !finish(record)) return;
    unsigned places = places_of_qos2(conn);
    for (Transmission* next = conn.queue.first(); (record = next) != nullptr;) {
        next = record->next;
        if (record->begins_qos2()) {
            if (places == 0) continue;
            --places;
        }
        if (!record->is_sent() && !finish(record)) return;
    }
}

void renew_if_due(Transmission& record, std::uint64_t now) {
    using enum Transmission::Kind;
    const bool has_payload = record.kind == kAwaitsPuback || record.kind == kAwaitsPubrec;
    if ((!has_payload && record.kind != kAwaitsPubcomp) || !record.is_sent()) return;
    if (record.retransmissions == kMostRetransmissions || now - record.sent_at < kRetransmitTicks)
        return;
    if (has_payload) record.packet.bytes()[0] |= mqttpacket::kDupBit;
    record.sent = 0;
    ++record.retransmissions;
    ++g_engine.statistics.retransmissions;
    MSG(kMsgHigh, "Re-transmit Publish buf %p with qos %d count %d \n", record.packet.data(),
        record.is_of_qos2() ? 2 : 1, record.retransmissions);
}

void mqtt_ping_server(Connection& conn) {
    const std::uint64_t period = std::uint64_t{conn.config.keep_alive_s} * net::kTicksPerSecond;
    if (period == 0) return;
    const std::uint64_t now = net::long_ticks();
    const std::uint64_t quiet = now - conn.last_write;
    // What is still on its way out over a slow link cannot have been answered.
    const bool is_ignored = now - conn.last_read >= period && conn.stream.waiting() == 0;
    // Then it is asked right behind a message, since a ping of its own would wake the radio again.
    if (quiet < period && !(is_ignored && quiet < kAwakeTicks)) return;
    if (conn.has_unread) conn.excuse_pingresp();
    if (conn.unanswered_pings == kMostUnansweredPings) {
        MQTT_LOG(kMsgError,
                 "%s: reached PINGRESP failure threshold; conn %p MQTT_CONNECTED -> DYING\n",
                 &conn);
        return set_dying(conn);
    }
    const bool is_first = conn.unanswered_pings++ == 0;
    // Also when the socket takes nothing: the period is used.
    conn.last_write = conn.last_read = now;
    counted(send(conn, mqttpacket::kPingreq,
                 is_first ? Transmission::kAwaitsPingresp : Transmission::kSendAndFree));
}

}  // namespace

namespace mqtt {

Transmission* Queue::find(Transmission::Kind kind, std::uint16_t id) const {
    return find_if([=](const Transmission& one) { return one.kind == kind && one.id == id; });
}

bool Queue::append(Transmission&& record) {
    const bool publishes = is_publish(record);
    if (publishes ? bytes_ >= kMostQueuedBytes : !has_room_for_others(0)) return false;
    // The first few messages may take some of what is kept: a greedy module silences no other.
    const bool is_data = publishes && bytes_ >= heap::kSmall;
    void* block = is_data ? heap::malloc_data(sizeof record) : heap::malloc(sizeof record);
    if (block == nullptr) return false;
    link(new (block) Transmission(std::move(record)));
    return true;
}

void Queue::link(Transmission* record) {
    bytes_ += weight_of(*record);
    if (!is_publish(*record)) others_ += weight_of(*record);
    Transmission** end = &first_;
    while (*end != nullptr) end = &(*end)->next;
    *end = record;
    record->next = nullptr;
}

void Queue::unlink(Transmission* record) {
    Transmission** link = &first_;
    while (*link != record) link = &(*link)->next;
    *link = record->next;
    bytes_ -= weight_of(*record);
    if (!is_publish(*record)) others_ -= weight_of(*record);
}

bool Queue::is_stuffed() const {
    // A message that has not begun may wait for what there is to read.
    const auto leaves = [](const Transmission& one) {
        return !one.is_sent() && !one.begins_qos2();
    };
    return !has_room_for_others(kAnswersToAPacket) && find_if(leaves) != nullptr;
}

bool Queue::has_unsent() const { return find_if(std::not_fn(&Transmission::is_sent)) != nullptr; }

bool Queue::has_room_for_others(std::uint32_t size) const {
    return others_ + size < kKeptForOthers || bytes_ + size < kMostQueuedBytes + kKeptForOthers;
}

void Queue::move(Transmission* record, Queue& to) {
    unlink(record);
    to.link(record);
}

void Queue::erase(Transmission* record) {
    unlink(record);
    record->~Transmission();
    heap::free(record);
}

void Queue::clear() {
    while (first_ != nullptr) erase(first_);
}

void Statistics::Traffic::count(mqttpacket::In packet) {
    ByteReader in(packet);
    const std::uint8_t first = in.u8();
    ++by_type[mqttpacket::type_of(first)];
    if (mqttpacket::type_of(first) == mqttpacket::kPublish) ++publish_by_qos[first >> 1 & 3];
    mqttpacket::Length length;
    while (length.add(in.u8()) == length.kMore) continue;
    ++by_header_size[1 + length.bytes];
}

// Counted from a drawn number, so that none comes back soon: a late second acknowledgement would
// end the exchange of another message.
std::uint16_t next_packet_id(Connection& conn) {
    std::uint16_t& id = conn.last_packet_id;
    const auto has_it = [&](const Transmission& one) { return one.id == id; };
    if (id == 0) id = static_cast<std::uint16_t>(net::random_word());
    do ++id;
    while (id == 0 || conn.queue.find_if(has_it) != nullptr);
    return id;
}

Code enqueue(Connection& conn, Transmission&& record) {
    using enum Transmission::Kind;
    const auto [kind, id] = std::pair(record.kind, record.id);
    // When the connection dies of such a step, the next one repeats it. All else is undone.
    const bool is_step = kind == kAwaitsPubrel || kind == kAwaitsPubcomp;
    // What is refused for want of memory must not have left.
    const bool may_leave_first = is_step || kind == kSendAndFree;
    if (may_leave_first && conn.queue.first() == nullptr && mqtt_wr_sock(conn, record) &&
        kind == kSendAndFree) {
        return kOk;
    }
    if (conn.state == State::kDying && !is_step) return kSocketError;
    const bool has_begun = record.sent != 0;
    if (!conn.queue.append(std::move(record))) {
        if (has_begun) set_dying(conn);
        return kNoMemory;
    }
    if (conn.state != State::kDying) flush(conn);
    if (conn.state != State::kDying || is_step) return kOk;
    if (Transmission* unsent = conn.queue.find(kind, id)) conn.queue.erase(unsent);
    return kSocketError;
}

}  // namespace mqtt

void mqtt_process_conn_tx(Connection& conn) {
    if (conn.state == State::kMqttConnected) mqtt_ping_server(conn);
    if (conn.state == State::kMqttConnected) {
        const std::uint64_t now = net::long_ticks();
        const std::uint32_t waiting = conn.stream.waiting();
        for (Transmission* one = conn.queue.first(); one != nullptr; one = one->next) {
            // On a slow link it is long on its way out of the socket. What has not been read may
            // acknowledge it.
            if (conn.has_unread || conn.written - one->end < waiting) one->sent_at = now;
            renew_if_due(*one, now);
        }
    }
    if (conn.is_alive() || conn.state == State::kMqttTerminating) flush(conn);
}

Code mqtt_publish2(Connection& conn, std::string_view topic, std::string_view payload,
                   std::uint32_t qos, bool retain, PublishCallback callback, std::uint16_t& id) {
    constexpr Transmission::Kind kKinds[] = {
        Transmission::kSendAndFree, Transmission::kAwaitsPuback, Transmission::kAwaitsPubrec};
    const Locked lock(conn.mutex);
    if (conn.state != State::kMqttConnected) {
        MQTT_LOG(kMsgError, "%s: rejected to publish in state %d[%s]\n",
                 static_cast<int>(conn.state), name_of(conn.state));
        return counted(kWrongState);
    }
    if (qos > mqttpacket::kHighestQos) return counted(kBadArgument);
    conn.on_publish = callback;
    id = qos != 0 ? next_packet_id(conn) : 0;
    MQTT_LOG(kMsgLow, "%s: Publish buf %p payload len %d and qos=%d\n", payload.data(),
             payload.size(), qos);
    const mqttpacket::Publish packet{false,  static_cast<std::uint8_t>(qos), retain, id, topic,
                                     payload};
    const Code code = send(conn, packet, kKinds[qos], id);
    if (code == kNotEncoded) MQTT_LOG(kMsgError, "%s: failed to create PUBLISH\n");
    return counted(code);
}
