// What comes in. The functions that take a packet answer false when it ends the connection.
#include <algorithm>

#include "core/kernel/module/module.h"
#include "core/memory/reserve.h"
#include "dataservices/netservice/mqtt/engine.h"
#include "platform/bytes/crc.h"

using namespace mqtt;
using enum Transmission::Kind;
using mqttpacket::Ack, mqttpacket::In;
using Status = client::Stream::Status;

namespace {

constexpr std::uint32_t kLargestPacket = 256 * 1024;
// A broker, or a module that takes its time for each message, must not keep the task from the
// others.
constexpr unsigned kMostPacketsInARound = 256;
// The time is looked at between packets, so a turn can last longer by the handling of one packet.
constexpr std::uint64_t kLongestTurn = net::ticks_of_ms(1000);
constexpr unsigned kMostExchanges = 100;  // brokers have some 20 messages of QoS 2 under way

// ---- Reading

Arrival mqtt_rd_sock(Connection& conn, std::span<std::uint8_t> room) {
    // `kWhole` here says only that bytes have moved, not that the room is full. That is why the
    // callers compare `rx.received` with what they need and read again.
    const auto got = conn.stream.read(room.data(), room.size());
    Reception& rx = conn.reception;
    rx.received += got.count;
    if (got.count != 0) conn.last_read = net::long_ticks();
    // The rest of a packet must arrive before a PINGRESP can, so the bytes of an unfinished one
    // excuse its delay. `rx.size` is set only after the header, hence header bytes do not count
    // here.
    if (got.count != 0 && rx.received < rx.size) conn.excuse_pingresp();
    if (got.status == Status::kMoved) return Arrival::kWhole;
    if (got.status == Status::kWouldBlock) return Arrival::kNotYet;
    MQTT_LOG(kMsgError, "%s: dxi_Net_SSL_Read()/dxi_recv() error: [ %d ] \n", got.error);
    return Arrival::kFailed;
}

// Takes one byte at a time, so that nothing of the body is read before its buffer exists. What has
// been read stays in `conn.reception`, and a call after `kNotYet` goes on from there. The first
// byte is the type, so the length starts with the second: 0x30 0xC1 0x02 gives 65 + 2 * 128 = 321,
// and with the three header bytes a size of 324.
Arrival read_header(Connection& conn) {
    Reception& rx = conn.reception;
    auto progress = mqttpacket::Length::kMore;
    while (progress == mqttpacket::Length::kMore) {
        const auto byte = std::span(rx.header).subspan(rx.received, 1);
        if (const Arrival got = mqtt_rd_sock(conn, byte); got != Arrival::kWhole) return got;
        if (rx.received > 1) progress = rx.length.add(byte.front());
    }
    rx.size = rx.received + rx.length.value;
    // A PUBLISH over the limit gets room for its beginning alone, which `drop_publish` needs for
    // the answer. Another type of that length ends the connection. The allocation is the last
    // condition, so nothing is taken from the heap for a packet that is refused.
    const bool is_too_large = rx.length.value > kLargestPacket;
    const std::uint32_t room = is_too_large ? heap::kSmall : rx.size;
    if (progress == mqttpacket::Length::kMalformed ||
        (is_too_large && mqttpacket::type_of(rx.header.front()) != mqttpacket::kPublish) ||
        (room > heap::kSmall && !heap::spares_reserve(room)) || !rx.packet.allocate(room)) {
        return Arrival::kFailed;
    }
    std::copy_n(rx.header.begin(), rx.received, rx.packet.bytes().begin());
    return Arrival::kWhole;
}

// ---- Acknowledgements

// False when nothing waits for it.
bool remove_record(Connection& conn, Transmission::Kind kind, std::uint16_t id) {
    Transmission* record = conn.queue.find(kind, id);
    if (record == nullptr) {
        // This search serves the log alone: it names the id of the first record of that kind, if
        // there is one.
        const auto is_alike = [=](const Transmission& one) { return one.kind == kind; };
        if (const Transmission* other = conn.queue.find_if(is_alike)) {
            MQTT_LOG(kMsgHigh, "%s: mismatched packet ids (expected %u, rcvd %u)\n", other->id, id);
        }
        MQTT_LOG(kMsgError, "%s: No match found for pkd_id=%d\n", id);
        ++g_engine.statistics.unmatched_acknowledgements;
        return false;
    }
    if (record->is_partly_sent()) {
        // With its new kind the record is no longer found by this search, so a second
        // acknowledgement of the same id counts as unmatched.
        record->kind = kSendAndFree;  // a repetition that has begun must be finished
    } else {
        conn.queue.erase(record);
    }
    return true;
}

// The kind decides what becomes of the record: `kSendAndFree` for the last word of an exchange, or
// one of the awaiting kinds when the broker must still reply. False means that the answer could
// not be sent or queued, which ends the connection.
bool acknowledge(Connection& conn, mqttpacket::Type type, std::uint16_t id,
                 Transmission::Kind kind) {
    return counted(send(conn, Ack{type, id}, kind, id)) == kOk;
}

// Needs the mutex held exactly once. The callback is read before the mutex is given up, and the
// mutex is taken again on return. Meanwhile the queue may change, so a caller must not keep a
// pointer to a record across this call.
void tell_publisher(Connection& conn, const Ack& ack, int qos) {
    const PublishCallback callback = conn.on_publish;
    const Unlocked unlocked(conn.mutex);
    if (callback != nullptr) callback(&conn, ack.type, qos, ack.id);
}

bool process_qos2_step(Connection& conn, const Ack& ack) {
    if (ack.type == mqttpacket::kPubrel) {
        // The result does not matter: a broker that has missed the PUBCOMP sends its PUBREL again,
        // and needs the answer though the record is gone.
        remove_record(conn, kAwaitsPubrel, ack.id);
        return acknowledge(conn, mqttpacket::kPubcomp, ack.id, kSendAndFree);
    }
    const bool is_pubrec = ack.type == mqttpacket::kPubrec;
    // For a message that was sent with QoS 2, PUBREC replaces the wait with one for PUBCOMP, and
    // the publisher is told at both steps. An acknowledgement that matches nothing is passed over
    // without ending the connection.
    if (!remove_record(conn, is_pubrec ? kAwaitsPubrec : kAwaitsPubcomp, ack.id)) return true;
    if (is_pubrec && !acknowledge(conn, mqttpacket::kPubrel, ack.id, kAwaitsPubcomp)) return false;
    tell_publisher(conn, ack, 2);
    return true;
}

bool process_ack(Connection& conn, In packet) {
    Ack ack;
    if (!mqttpacket::decode(packet, ack)) return false;
    if (ack.type == mqttpacket::kPuback) {
        // Some brokers take a message of QoS 2 as one of QoS 1.
        const bool is_lowered = conn.queue.find(kAwaitsPubrec, ack.id) != nullptr;
        // The PUBACK then ends the whole exchange, and the publisher is told of QoS 1 although it
        // asked for 2.
        const auto kind = is_lowered ? kAwaitsPubrec : kAwaitsPuback;
        if (remove_record(conn, kind, ack.id)) tell_publisher(conn, ack, 1);
        return true;
    }
    if (ack.type != mqttpacket::kUnsuback) return process_qos2_step(conn, ack);
    remove_record(conn, kAwaitsUnsuback, ack.id);
    return true;
}

// ---- The other packets

// Some brokers leave exchanges without an end. Their ids come again, for other messages.
void forget_oldest_exchange(Connection& conn) {
    Transmission* oldest = nullptr;
    unsigned count = 0;
    for (Transmission* one = conn.queue.first(); one != nullptr; one = one->next) {
        // Only records that are completely sent are counted, as erasing one that is partly sent
        // would cut a packet short in the stream. The first in the queue is taken for the oldest.
        // With 100 of them it goes, which leaves 99 before the new one is added.
        if (one->kind == kAwaitsPubrel && one->is_sent() && ++count == 1) oldest = one;
    }
    if (count >= kMostExchanges) conn.queue.erase(oldest);
}

bool answer_publish(Connection& conn, int qos, std::uint16_t id) {
    if (qos == 0) return true;
    // A repetition of QoS 2 gets its PUBREC again, but that record is freed once sent: the first
    // one still waits for the PUBREL, and a second with the same id would be left over.
    const bool ends = qos == 1 || conn.queue.find(kAwaitsPubrel, id) != nullptr;
    if (!ends) forget_oldest_exchange(conn);
    return acknowledge(conn, qos == 1 ? mqttpacket::kPuback : mqttpacket::kPubrec, id,
                       ends ? kSendAndFree : kAwaitsPubrel);
}

// Of QoS 2, once it has been answered. False for a repetition, which differs only in its first
// byte. The id does not tell: a broker that has forgotten the exchange, as one that was set back to
// its last backup, may give it to another message.
bool note_message(Connection& conn, std::uint16_t id, In packet) {
    // The first byte holds the DUP flag, which a repetition sets, so it stays out of the sum.
    const In rest = packet.subspan(1);
    const auto sum = ReflectedCrc<std::uint32_t, 0xEDB88320>::run(~0u, rest.data(), rest.size());
    // Stores the new sum and compares it with the one before in one step. The record must exist,
    // so `answer_publish` has to come first.
    return std::exchange(conn.queue.find(kAwaitsPubrel, id)->message, sum) != sum;
}

// Without an answer, the broker would begin each connection with it, and come to no other message.
bool drop_publish(Connection& conn, const Buffer& beginning) {
    ByteReader in(beginning.bytes());
    // The shift binds before the mask: 0x34 >> 1 is 0x1A, and & 3 leaves QoS 2.
    const int qos = in.u8() >> 1 & 3;
    mqttpacket::Length length;
    while (length.add(in.u8()) == length.kMore) continue;
    in.skip(in.be16());
    MQTT_LOG(kMsgError, "%s: dropped a message of %u bytes\n", length.value);
    const std::uint16_t id = qos != 0 ? in.be16() : 0;
    // If the topic and id reach past the part that was kept, there is no id to answer with, and
    // the connection ends.
    return in.ok() && qos <= mqttpacket::kHighestQos && answer_publish(conn, qos, id);
}

bool mqtt_process_rxmsg_publish(Connection& conn, const Buffer& packet) {
    mqttpacket::Publish message;
    if (!mqttpacket::decode(packet.bytes(), message)) return false;
    if (message.qos > mqttpacket::kHighestQos) {
        MQTT_LOG(kMsgError, "%s: invalid QOS %d\n", message.qos);
        return false;
    }
    if (message.qos != 0 && message.id == 0) {
        MQTT_LOG(kMsgError, "%s: for qos > 0, the msg id should be non-zero\n");
        return false;
    }
    MSG(kMsgLow, "\n dup = %d, retain = %d ", message.dup, message.retain);
    if (!answer_publish(conn, message.qos, message.id)) return false;
    const bool is_new = message.qos != 2 || note_message(conn, message.id, packet.bytes());
    if (is_new) mqtt_deliver_publish(conn, message, packet.text());
    return true;
}

bool mqtt_process_rxmsg_suback(Connection& conn, In packet) {
    mqttpacket::Suback suback;
    if (!mqttpacket::decode(packet, suback)) return false;
    const Transmission* asked = conn.queue.find(kAwaitsSuback, suback.id);
    // Each code belongs to the filter at the same place in the request, so a different count
    // cannot be matched up. `asked` must not be used after `remove_record`, which may erase it.
    if (asked != nullptr && asked->filters != suback.codes.size()) return false;
    if (!remove_record(conn, kAwaitsSuback, suback.id) || !note_suback(conn, suback)) {
        MQTT_LOG(kMsgError, "%s: failed to find MQTT_SubRxCB for pkt id %u\n", suback.id);
        return true;
    }
    if (!conn.config.clean_session) mqtt_persist_save(conn);
    announce(conn, conn.subscriptions);
    return true;
}

bool dispatch(Connection& conn, const Buffer& packet) {
    using namespace mqttpacket;
    const Type type = type_of(packet.bytes().front());
    if (type < kConnack || type > kPingresp) return true;
    // Both sides are truth values: a CONNACK is accepted only while connecting, and the other
    // types only when not.
    if ((type == kConnack) != (conn.state == State::kMqttConnecting)) return false;
    switch (type) {
        case kConnack:
            counted(mqtt_process_rxmsg_connack(conn, packet.bytes()));
            return true;  // it has told of a refusal itself
        case kPublish:
            return mqtt_process_rxmsg_publish(conn, packet);
        case kSuback:
            return mqtt_process_rxmsg_suback(conn, packet.bytes());
        case kPingresp:
            // A PINGRESP carries no id, so its record goes by 0.
            remove_record(conn, kAwaitsPingresp, 0);
            conn.unanswered_pings = 0;
            return true;
        default:
            return process_ack(conn, packet.bytes());
    }
}

}  // namespace

// Can be called again after `kNotYet` or `kPart`, as all progress is in `conn.reception`. A buffer
// in `rx.packet` shows that the header is done. The caller gets the packet, and the reception is
// reset for the next one, only at the end.
Arrival mqtt::read_packet(Connection& conn, Buffer& packet) {
    Reception& rx = conn.reception;
    Arrival got = rx.packet ? Arrival::kWhole : read_header(conn);
    while (got == Arrival::kWhole && rx.received < rx.packet.size()) {
        got = mqtt_rd_sock(conn, rx.packet.bytes().subspan(rx.received));
    }
    if (got == Arrival::kWhole && rx.received < rx.size) {
        // The tail of a message that is too large is read into this scratch space and lost, at
        // most 1024 bytes a call. `kPart` lets the caller look at its limits in between; as each
        // call counts as one of its 256 packets, a round drops at most 256 KiB.
        std::uint8_t dropped[1024];
        const std::size_t rest = rx.size - rx.received;
        got = mqtt_rd_sock(conn, {dropped, std::min(rest, sizeof dropped)});
        if (got == Arrival::kWhole)
            got = rx.received < rx.size ? Arrival::kPart : Arrival::kTooLarge;
    }
    if (got != Arrival::kWhole && got != Arrival::kTooLarge) return got;
    packet = std::exchange(rx, {}).packet;
    g_engine.statistics.received.count(packet.bytes());
    return got;
}

// Returns true when there is nothing more to do for now, or the connection is not to be read.
// False means that a limit was reached or the owner cannot take more, so data may still be
// waiting.
bool mqtt_process_conn_rx(Connection& conn) {
    const std::uint64_t end = net::long_ticks() + kLongestTurn;
    for (unsigned i = 0; i < kMostPacketsInARound && net::long_ticks() < end; ++i) {
        // Looked at anew for each packet, since callbacks run without the mutex and may have
        // changed the connection.
        if (!conn.is_alive() || conn.is_with_caller || conn.queue.is_stuffed()) return true;
        // An owner that is behind would lose callbacks: after an outage, a broker acknowledges
        // thousands at once. But the broker's greeting cannot wait for that.
        const bool is_greeted = conn.state == State::kMqttConnected;
        if (is_greeted && (!has_listener(conn) || modules::is_behind(conn.config.owner)))
            return false;
        Buffer packet;
        const Arrival got = read_packet(conn, packet);
        if (got == Arrival::kNotYet) return true;
        if (got == Arrival::kPart) continue;
        const auto take = got == Arrival::kTooLarge ? drop_publish : dispatch;
        if (got == Arrival::kFailed || !take(conn, packet)) {
            set_dying(conn);
            return true;
        }
        // `give_up` sets the flag while the packet is being delivered. The connection then keeps
        // the packet, which would otherwise be freed at the end of this pass.
        if (conn.is_unheard) conn.unheard = std::move(packet);
    }
    return false;
}
