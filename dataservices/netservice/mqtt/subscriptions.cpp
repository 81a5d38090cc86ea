// What is subscribed, and who gets a message.
#include <algorithm>

#include "dataservices/netservice/mqtt/engine.h"

using namespace mqtt;
using Filters = std::span<const std::string_view>;

namespace {

// The id alone tells subscribers apart, not the callback. The pointer leads into the entry and is
// good only until its places change or the entry moves.
Subscriber* find_subscriber(Subscription& entry, std::uint32_t id) {
    const auto all = entry.subscribers();
    const auto found = std::ranges::find(all, id, &Subscriber::id);
    return found != all.end() ? &*found : nullptr;
}

// A subscriber that is there already keeps its place: it would get every message twice. It also
// gets them while the broker answers.
void add_subscriber(Subscription& entry, Subscriber subscriber) {
    // There is no check for a free place here: mqtt_chk_subscription has already refused a
    // newcomer to a full entry.
    Subscriber* place = find_subscriber(entry, subscriber.id);
    if (place != nullptr && place->standing == Subscriber::kGranted)
        subscriber.standing = Subscriber::kGranted;
    *(place != nullptr ? place : &entry.places[entry.count++]) = subscriber;
}

// Refusing fails the whole call, joining uses what the broker has already granted, and subscribing
// needs a SUBSCRIBE.
enum class Way { kRefuse, kJoin, kSubscribe };

// Decides for one filter and changes nothing. The order counts: a pending or refused entry holds a
// marker in place of a granted QoS, so both are sorted out before the QoS is compared.
Way mqtt_chk_subscription(Subscription* entry, int qos, std::uint32_t subscriber) {
    if (entry == nullptr) return Way::kSubscribe;
    const bool is_there = find_subscriber(*entry, subscriber) != nullptr;
    const bool is_refused = entry->granted == kQosRefused;  // the broker may have learnt of a right
    if (is_there && entry->requested == qos && !entry->is_restored && !is_refused) {
        MQTT_LOG(kMsgError, "%s: rejected duplicate subscription by same subscriber\n");
        return Way::kRefuse;
    }
    // Until the SUBACK is there, nobody knows whether the granted QoS will do for this caller, so
    // even another subscriber has to try again later.
    if (entry->granted == kQosAwaited) {
        MQTT_LOG(
            kMsgError,
            "%s: rejected duplicate subscription because initial subscription is in progress\n");
        return Way::kRefuse;
    }
    // Only a newcomer needs a place; one that is there already can ask for another QoS in a full
    // entry.
    if (!is_there && entry->count == entry->places.size()) {
        MQTT_LOG(kMsgError,
                 "%s: rejected duplicate subscription due to a lack of available slot in table\n");
        return Way::kRefuse;
    }
    // Behind a lost CONNACK, a broker that has forgotten the session resumes a new one.
    if (entry->is_restored) return Way::kSubscribe;
    // With QoS 1 granted, a request for 0 or 1 joins and one for 2 goes to the broker again. A
    // refusal is left out because its code in a SUBACK, 0x80, would pass for a very high QoS.
    if (entry->granted >= qos && !is_refused) {
        MQTT_LOG(kMsgLow, "%s: added duplicate subscription at slot %d\n", entry->count);
        return Way::kJoin;
    }
    MQTT_LOG(kMsgHigh,
             "%s: duplicate subscritpion and granted_qos %d less than the requested_qos %d",
             entry->granted, qos);
    return Way::kSubscribe;
}

// The entries that a SUBSCRIBE is needed for. Nothing changes before that has gone out.
Code plan_group(Connection& conn, Filters filters, mqttpacket::In qos, std::uint32_t subscriber,
                Subscriptions& group) {
    // Counts the table as it will be. An entry that is subscribed anew replaces its old one and
    // adds nothing.
    unsigned total = conn.subscriptions.size();
    for (std::size_t i = 0; i < filters.size(); ++i) {
        if (filters[i].empty() || qos[i] > mqttpacket::kHighestQos) return kBadArgument;
        Subscription* old = conn.subscriptions.find(filters[i]);
        const Way way = mqtt_chk_subscription(old, qos[i], subscriber);
        // One bad filter fails the call for all of them. The group is the caller's local, so what
        // was planned so far just goes away.
        if (way == Way::kRefuse || group.find(filters[i]) != nullptr) return kSubscriptionRefused;
        if (way == Way::kJoin) continue;
        if (old == nullptr && ++total > kMostSubscriptions) return kBadArgument;
        Subscription entry;
        if (entry.filter.assign(filters[i].data(), filters[i].size()) != client::Copied::kYes) {
            return kNoMemory;
        }
        entry.requested = qos[i];
        // The place in the SUBSCRIBE, by which note_suback later picks this filter's code out of
        // the answer.
        entry.group.position = group.size();
        group.insert(group.size(), std::move(entry));
    }
    return kOk;
}

// All entries of the group share one packet id. The filters are only views of the entries' texts,
// so the group has to stay as it is until the packet is sent. After a failure the connection's
// table is untouched.
Code send_group(Connection& conn, Subscriptions& group) {
    const std::uint16_t id = next_packet_id(conn);
    std::string_view filters[kMostSubscriptions];
    std::uint8_t qos[kMostSubscriptions];
    for (Subscription& entry : group) {
        entry.group.packet_id = id;
        filters[entry.group.position] = entry.filter.text();
        qos[entry.group.position] = entry.requested;
    }
    const mqttpacket::Subscribe packet{id, {filters, group.size()}, {qos, group.size()}};
    const Code code = send(conn, packet, Transmission::kAwaitsSuback, id, group.size());
    if (code == kNotEncoded) MQTT_LOG(kMsgError, "%s: failed to create SUBSCRIBE\n");
    return code;
}

// An entry that is subscribed anew hands its subscribers on.
void commit_group(Connection& conn, Subscriptions& group) {
    // Positions rise from 0, so the group ends up at the front in the order of the call. With A
    // and B in the table and a group of C and B: C goes to 0, giving C A B; the old B is erased
    // and the new one put at 1, giving C B A.
    for (Subscription& entry : group) {
        if (Subscription* old = conn.subscriptions.find(entry.filter.text())) {
            for (const Subscriber& one : old->subscribers()) {
                add_subscriber(entry, one);
            }
            // Erased before the new one goes in, as the limit in plan_group counted the two as
            // one. The subscribers have been copied by then.
            conn.subscriptions.erase(old);
        }
        conn.subscriptions.insert(entry.group.position, std::move(entry));
    }
}

// One notice that is owed. False when there is none.
bool announce_next(Connection& conn, Subscriptions& entries) {
    // Stops after a single notice, because the callback runs without the lock and may change the
    // table under these loops. The caller starts again from the front.
    for (Subscription& entry : entries) {
        for (Subscriber& one : entry.subscribers()) {
            if (!one.is_owed_notice) continue;
            Buffer filter;  // the callback may unsubscribe
            if (filter.assign(entry.filter.data(), entry.filter.size()) != client::Copied::kYes) {
                // The notice is still owed, so a later round of the task can try again.
                return false;
            }
            // Cleared while the lock is still held, so that nobody else can give the same notice
            // during the callback.
            one.is_owed_notice = false;
            const Subscriber told = one;
            const int qos = entry.granted;
            const Unlocked unlocked(conn.mutex);
            told.callback(&conn, told.standing == Subscriber::kGranted, filter.text(), {}, qos,
                          told.id);
            return true;
        }
    }
    return false;
}

// Leaves the slash in the text: "a/b" gives "a" and keeps "/b", while "a" keeps nothing. So the
// matcher can tell a last level from one that is followed by an empty one.
std::string_view take_level(std::string_view& text) {
    const std::string_view level = text.substr(0, text.find('/'));
    text.remove_prefix(level.size());
    return level;
}

}  // namespace

namespace mqtt {

// Compares the text itself, not what it matches: "a/+" and "a/b" are two entries. The pointer
// doesn't survive an insert or erase, which move entries about.
Subscription* Subscriptions::find(std::string_view filter) {
    Subscription* found = std::ranges::find_if(
        *this, [=](const Subscription& one) { return one.filter.text() == filter; });
    return found != end() ? found : nullptr;
}

// Appends, then turns the last entry into its place: X at 1 in A B C goes from A B C X to A X B C.
// The caller sees to it that there is room and that the index is not beyond the end.
void Subscriptions::insert(unsigned index, Subscription&& entry) {
    entries_[count_++] = std::move(entry);
    std::rotate(begin() + index, end() - 1, end());
}

// The others keep their order, and the freed last place is reset so that it holds no old filter or
// subscribers.
void Subscriptions::erase(Subscription* entry) {
    std::rotate(entry, entry + 1, end());
    entries_[--count_] = {};
}

// The state is looked at before each notice, since the callback before it may have ended the
// connection. It comes to an end because each notice given clears its mark.
void announce(Connection& conn, Subscriptions& entries) {
    while (conn.state == State::kMqttConnected && announce_next(conn, entries)) continue;
}

// Only entries that still wait are compared, so an old one whose packet id has come round again is
// left alone. False means that none was waiting for this answer, as when all its filters were
// unsubscribed meanwhile.
bool note_suback(Connection& conn, const mqttpacket::Suback& suback) {
    bool is_found = false;
    for (Subscription& entry : conn.subscriptions) {
        if (entry.granted != kQosAwaited || entry.group.packet_id != suback.id) continue;
        is_found = true;
        entry.granted = suback.codes[entry.group.position];
        const bool is_granted = entry.granted != kQosRefused;
        if (is_granted) MQTT_LOG(kMsgHigh, "%s: Subscription granted\n");
        if (!is_granted) MQTT_LOG(kMsgError, "%s : Subscription rejected\n");
        for (Subscriber& one : entry.subscribers()) {
            one.standing = is_granted ? Subscriber::kGranted : Subscriber::kRefused;
            // Only marked here, for announce to tell later: a callback at this point could change
            // the entries that the loop is going through. Subscribers taken over from an older
            // entry are told again too.
            one.is_owed_notice = true;
        }
    }
    return is_found;
}

}  // namespace mqtt

// Goes level by level. For "a/+/#" and "a/b", "a" equals "a", "+" takes "b", and then the topic is
// used up with "/#" left, which matches, as "#" includes the level above it.
bool mqtt_topic_match(std::string_view filter, std::string_view topic) {
    while (filter != "#") {
        const std::string_view wanted = take_level(filter), given = take_level(topic);
        // A "#" at the end has already ended the loop, so one that turns up here has more behind
        // it, as in "a/#/b", and matches nothing.
        if (wanted == "#" || (wanted != "+" && wanted != given)) return false;
        // The two are equal here only when both are used up. "a" doesn't match "a/b", because "/b"
        // is left over.
        if (filter.empty() || topic.empty()) return filter == topic || filter == "/#";
        filter.remove_prefix(1);
        topic.remove_prefix(1);
    }
    return true;
}

void mqtt_deliver_publish(Connection& conn, const mqttpacket::Publish& message,
                          std::string_view packet) {
    // Copies, since the callbacks run without the lock and may subscribe or unsubscribe. The
    // receiver of unmatched messages needs no extra place, as it is added only when there is no
    // other.
    Subscriber receivers[2 * kMostSubscriptions];
    unsigned count = 0;
    // A broker may send a message before it answers the SUBSCRIBE.
    for (const Subscription& entry : conn.subscriptions) {
        if (!mqtt_topic_match(entry.filter.text(), message.topic)) continue;
        // A subscriber with two filters that match, such as "a/#" and "a/b", is called once for
        // each.
        for (const Subscriber& one : entry.subscribers()) {
            if (one.standing != Subscriber::kRefused) receivers[count++] = one;
        }
    }
    const bool takes_unmatched =
        conn.takes_unmatched || (conn.config.delivers_unmatched && conn.subscriptions.size() != 0);
    if (count == 0 && takes_unmatched) receivers[count++] = {.callback = conn.config.on_message};
    const std::string_view payload = conn.config.raw_publish ? packet : message.payload;
    const Unlocked unlocked(conn.mutex);
    for (const Subscriber& one : std::span(receivers, count)) {
        one.callback(&conn, kMessage, message.topic, payload, message.qos, one.id);
    }
}

Code mqtt_subscribe2(Connection& conn, Filters filters, mqttpacket::In qos,
                     MessageCallback callback, std::uint32_t subscriber) {
    // The upper limit also protects the arrays in send_group, which have room for just that many.
    if (filters.size() != qos.size() || filters.size() > kMostSubscriptions) {
        return counted(kBadArgument);
    }
    const Locked lock(conn.mutex);
    if (conn.state != State::kMqttConnected) {
        MQTT_LOG(kMsgError, "%s: rejected attempt to subscribe in state %d[%s]\n",
                 static_cast<int>(conn.state), name_of(conn.state));
        return counted(kWrongState);
    }
    // Plan, reserve, send and only then commit: whatever fails before the commit leaves the table
    // as it was.
    Subscriptions group;
    if (const Code failed = plan_group(conn, filters, qos, subscriber, group))
        return counted(failed);
    // The broker would keep what a full disk forgets.
    if (group.size() != 0 && !conn.config.clean_session && !mqtt_persist_reserve(conn)) {
        return counted(kNoMemory);
    }
    if (const Code failed = group.size() != 0 ? send_group(conn, group) : kOk)
        return counted(failed);
    const unsigned before = conn.subscriptions.size();
    commit_group(conn, group);
    for (const std::string_view filter : filters) {
        // Can't be null: each filter was either joined, so it was there, or has just been
        // committed.
        Subscription& entry = *conn.subscriptions.find(filter);
        // Nobody will answer a caller who joins, as no SUBSCRIBE went out for it. It is owed its
        // notice at once, and the task gives it in a later round.
        const bool joins = entry.granted != kQosAwaited;
        add_subscriber(entry, {subscriber, callback,
                               joins ? Subscriber::kGranted : Subscriber::kWaiting, joins});
    }
    // Stored before the answer: that may be lost, while the broker keeps messages for a new filter.
    const bool is_news = group.size() == 0 || conn.subscriptions.size() != before;
    if (is_news && !conn.config.clean_session) mqtt_persist_save(conn);
    // Says that the request is on its way, not that the broker has granted it; the callback learns
    // that.
    return kOk;
}

Code mqtt_unsubscribe2(Connection& conn, Filters filters, std::uint32_t subscriber) {
    if (filters.size() > kMostSubscriptions) return counted(kBadArgument);
    const Locked lock(conn.mutex);
    if (conn.state != State::kMqttConnected) {
        MQTT_LOG(kMsgError, "%s: rejected to unsubscribe in state %d[%s]\n",
                 static_cast<int>(conn.state), name_of(conn.state));
        return counted(kWrongState);
    }
    std::string_view emptied[kMostSubscriptions];
    unsigned count = 0;
    // By reference, as the number in the log is worked out from the filter's address. This first
    // pass only checks, so that one unknown filter fails the call before anything is sent or
    // removed.
    for (const std::string_view& filter : filters) {
        Subscription* entry = conn.subscriptions.find(filter);
        if (entry == nullptr || find_subscriber(*entry, subscriber) == nullptr) {
            MQTT_LOG(
                kMsgError,
                "%s: couldn't find subscription for topic filter #%d; rejected to unsubscribe\n",
                &filter - filters.data());
            return counted(kNotSubscribed);
        }
        // The broker is told only when the last subscriber leaves; until then the others still
        // need the messages.
        if (entry->count == 1) emptied[count++] = filter;
    }
    if (count != 0) {
        const mqttpacket::Unsubscribe packet{next_packet_id(conn), {emptied, count}};
        const Code failed = send(conn, packet, Transmission::kAwaitsUnsuback, packet.id);
        if (failed != kOk) return counted(failed);
        conn.takes_unmatched = false;
    }
    for (const std::string_view filter : filters) {
        // Looked up afresh each time, because an erase moves the entries behind it.
        Subscription* entry = conn.subscriptions.find(filter);
        Subscriber* place = entry != nullptr ? find_subscriber(*entry, subscriber) : nullptr;
        if (place == nullptr) {
            MQTT_LOG(kMsgHigh, "%s: could not find matching subscription\n");  // named twice
            continue;
        }
        *place = entry->places[--entry->count];
        // The last subscriber has been moved into the gap, so the used places stay together at the
        // front. An entry without subscribers must not stay, or a later call would join it
        // although the broker has been told to stop.
        if (entry->count == 0) conn.subscriptions.erase(entry);
    }
    // A disconnect may leave no time for the answer. A filter that is still in the file would then
    // count as subscribed at the next connect, and be refused.
    if (!conn.config.clean_session) mqtt_persist_save(conn);
    return kOk;
}
