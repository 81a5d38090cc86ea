/*
 * Gives modules and firmware clients, which are slots of a fixed table, and ties each to a
 * connection of the engine. Connecting turns the caller's settings into the engine's configuration
 * and keeps a hold on the connection; publishing and subscribing then go through that hold. Events
 * come back through the dispatch functions, which tell each live client on the connection, as
 * several may share one. Firmware is called directly. For modules, connect and publish events are
 * queued, while subscriptions and messages are waited for, because their texts lie in buffers that
 * are used again.
 */
#include "dataservices/netservice/mqtt/service.h"

#include <algorithm>
#include <cstring>

#include "core/kernel/dxi/module_access.h"
#include "core/kernel/module/module.h"
#include "dataservices/netservice/regions/regions.h"

using namespace mqtt;
using client::Copied, client::Source;
using dxi::kFailed, dxi::to_word;

namespace {

// Firmware and modules share these slots; with all five taken, `new_client` fails.
constexpr unsigned kClients = 5;
constexpr std::uint32_t kLongestText = UINT16_MAX;

std::array<mqtt_client, kClients>& clients() {
    // Made at the first use and never freed, so the address of a slot stays good after its client
    // has gone.
    static auto& all = *new std::array<mqtt_client, kClients>;
    return all;
}

// In a callback of a blocking connect, the new connection is there to be used already.
const Hold& connection_of(const mqtt_client& client) {
    return client.next_connection ? client.next_connection : client.connection;
}

// ---- Calling back

template <typename Visit>
void for_each_client_of(const Connection* conn, Visit visit) {
    for (mqtt_client& client : clients()) {
        // The connection alone is not enough: a client destroyed during its connect keeps its
        // slot, and perhaps a connection, until that connect returns.
        if (connection_of(client).get() == conn && is_client(&client)) visit(client);
    }
}

// The module's callable takes five words, and the checks in requests.cpp read them by place: the
// client is word 0, the reason or type word 1, the serial word 4. A change of this order must be
// made there too.
template <typename Callback>
void queue_for_module(const mqtt_client& client, Callback callable, int a, int b = 0, int c = 0) {
    using Call = void (*)(const mqtt_client*, int, int, int, std::uint32_t serial);
    reinterpret_cast<Call>(reinterpret_cast<void (*)()>(callable))(&client, a, b, c, client.serial);
}

void tell_client(mqtt_client& client, Reason reason) {
    if (client.on_connect == nullptr) return;
    client.module != 0 ? queue_for_module(client, client.on_connect, reason)
                       : client.on_connect(&client, reason);
}

void dispatch_connect(Connection* conn, Reason reason) {
    for_each_client_of(conn, [=](mqtt_client& client) { tell_client(client, reason); });
}

void dispatch_publish(Connection* conn, mqttpacket::Type type, int qos, std::uint16_t id) {
    for_each_client_of(conn, [=](mqtt_client& client) {
        if (client.on_publish == nullptr) return;
        client.module != 0 ? queue_for_module(client, client.on_publish, type, qos, id)
                           : client.on_publish(&client, type, qos, id);
    });
}

// Copies into the module's buffer and turns `text` to that copy, so that the callback gets an
// address there. An ending byte follows only if there is room: with a region of 8, a text of 5
// gets one and a text of 8 does not, so the module must go by the length.
bool copy_text(const net_shm_region& region, char* buffer, std::string_view& text) {
    if (kron_copy_to_module(region.module, buffer, region.size, text.data(), text.size()) != 0) {
        return false;
    }
    if (text.size() < region.size)
        kron_copy_to_module(region.module, buffer + text.size(), 1, "", 1);
    text = {buffer, text.size()};
    return true;
}

// The topic that a module's callback is being told by the task, even if its client has been
// destroyed meanwhile. No other text goes into that buffer: it could only be a subscription that a
// blocking connect restores, which is no loss.
const char* told_topic;

// Puts the module's copies in their place, when it has buffers. False when these are of no use.
bool move_into_buffers(const mqtt_client& client, std::string_view& topic,
                       std::string_view& payload) {
    const auto region =
        net_utils_find_shm_region(to_word(&client), net::kRegionMqtt, client.module);
    // Without buffers the views stay as they are, and the callback gets the addresses that the
    // engine passed in.
    if (!region || region->record == nullptr) return true;
    const std::uint32_t size = topic.size() + payload.size();
    // Topic and payload count together: with a region of 100, a topic of 60 and a payload of 50
    // are dropped.
    if (size > region->size) {
        MQTT_LOG(kMsgError, "%s: dropped a message of %u bytes, as the buffers have %u\n", size,
                 region->size);
        return false;
    }
    mqtt_buffers buffers;
    // The addresses are read again from the module for each message. A report on a subscription
    // has no payload, which shows as a null address, and leaves the payload buffer alone.
    return kron_copy_from_module(region->module, &buffers, region->record, sizeof buffers) == 0 &&
           buffers.topic != told_topic && copy_text(*region, buffers.topic, topic) &&
           (payload.data() == nullptr || copy_text(*region, buffers.payload, payload));
}

// Destroying a client resets `awaited` with the rest of its slot. A new client in the same slot is
// therefore not taken for the one that is being called, unless a call to it is under way too.
bool is_still_there(const std::uint32_t (&words)[5]) {
    const auto* client = reinterpret_cast<const mqtt_client*>(words[0]);
    return is_client(client) && client->awaited != nullptr;
}

// A module that keeps its callback must not hold up the connections of others. Its own one ends, so
// that its other threads and the broker hear of it.
bool give_up(Connection& conn) {
    {
        const Locked lock(g_engine.list_mutex);
        const Connection* other = g_engine.first;
        while (other != nullptr && other->config.owner == conn.config.owner) other = other->next;
        // When all connections belong to this module, nobody else is held up, and nothing is
        // ended. The list's mutex is released before the connection's is taken, so that this
        // function never holds both.
        if (other == nullptr) return false;
    }
    MQTT_LOG(kMsgError, "%s: conn %p: its module keeps a callback\n", &conn);
    const Locked lock(conn.mutex);
    // From now on `deliver` passes over this connection, and the receiving loop keeps the packet
    // that was being told.
    conn.is_unheard = true;
    set_dying(conn);
    return true;
}

// Waits for a module's function: the next message would overwrite what it has not read yet.
template <typename Callback, typename... Arguments>
void call_and_wait(Connection& conn, mqtt_client& client, Callback callback, int reason,
                   const char* topic, Arguments... arguments) {
    if (client.module == 0) return callback(&client, reason, topic, arguments...);
    const bool is_task = modules::current() == 0;  // else a blocking connect, in its own thread
    // Set before the call, since `is_still_there` looks at `awaited`, and `told_topic` keeps a
    // blocking connect from writing into the topic that is being read.
    if (is_task) told_topic = client.awaited = topic;
    modules::call(client.module, to_word(callback),
                  {to_word(&client), to_word(reason), to_word(topic), to_word(arguments)...},
                  nullptr, is_still_there, [&] { return give_up(conn); });
    // The client may have been destroyed during the call, but its slot is still there to be
    // written.
    if (is_task) told_topic = client.awaited = nullptr;
}

void deliver(Connection& conn, mqtt_client& client, int reason, std::string_view topic,
             std::string_view payload, int qos, std::uint32_t subscriber) {
    // What nobody hears stays out of the buffers: the module may still be reading a message there.
    const bool is_heard =
        reason == kMessage ? client.on_message != nullptr : client.on_subscribe != nullptr;
    if (!is_heard || conn.is_unheard) return;
    // The client may be destroyed, and its slot given away, while the texts are copied. Another
    // serial shows that, and the callback is then not called.
    const std::uint32_t serial = client.serial;
    if (!move_into_buffers(client, topic, payload) || client.serial != serial) return;
    if (reason != kMessage) {
        return call_and_wait(conn, client, client.on_subscribe, reason, topic.data(), topic.size(),
                             qos, subscriber);
    }
    // Lets the module pass this very address to the decode request during its callback. It is
    // taken after the move into the buffers, so it is the address that the module sees.
    client.lent = payload;
    call_and_wait(conn, client, client.on_message, reason, topic.data(), topic.size(),
                  payload.data(), payload.size(), qos, subscriber);
    client.lent = {};
}

void dispatch_message(Connection* conn, int reason, std::string_view topic,
                      std::string_view payload, int qos, std::uint32_t subscriber) {
    // The texts go to each client by value: `move_into_buffers` turns them to one module's
    // buffers, and the next client must start from the engine's texts again.
    for_each_client_of(conn, [=](mqtt_client& client) {
        deliver(*conn, client, reason, topic, payload, qos, subscriber);
    });
}

// ---- The engine's configuration

sock::Endpoint endpoint_of(const mqtt_address& given, std::uint16_t family) {
    const sock::Address address = family == sock::kInet
                                      ? sock::Address::v4(given.ipv4)
                                      : sock::Address::v6({std::to_array(given.ipv6)});
    // The port comes in network order: 0x5B07 becomes 0x075B, which is 1883. The family is a
    // separate argument because the local address may leave its own at 0.
    return {address, sock::swap16(given.port)};
}

Copied copy(Buffer& to, const mqtt_text& text, Source source) {
    // The length is looked at only when there is data, so a null text with a stray length is not
    // refused here.
    if (text.data != nullptr && text.length > kLongestText) return Copied::kRefused;
    return to.assign(text.data, text.length, source);
}

Copied copy_name(Buffer& to, const char* name, Source source) {
    if (name == nullptr) return Copied::kYes;
    // A module's name is measured with a limit, and no length comes back when that fails, which
    // refuses the name. A null or empty name is no error: the buffer is left as it was.
    const auto length = source == Source::kModule
                            ? dxi_module_text_length(name, ssl::kLongestName + 1)
                            : std::strlen(name);
    return length && *length != 0 ? to.assign(name, *length, source)
           : length               ? Copied::kYes
                                  : Copied::kRefused;
}

Code copy_texts(Config& config, const mqtt_client& client, const mqtt_config& given) {
    const Source source = client.module != 0 ? Source::kModule : Source::kFirmware;
    // A length beyond the field is cut down to it, and `strnlen` ends the id sooner at a zero
    // byte.
    const std::size_t id_length =
        std::min<std::size_t>(given.client_id_length, sizeof given.client_id);
    // All the copies are tried, and the worst result decides. This needs `kYes` to be the least
    // value of `Copied`. The table name comes from the client's own copy, so it is read as
    // firmware's even for a module.
    const Copied worst = std::max({
        config.client_id.assign(given.client_id, ::strnlen(given.client_id, id_length)),
        copy(config.will_topic, given.will_topic, source),
        copy(config.will_message, given.will_message, source),
        copy(config.user, given.user, source),
        copy(config.password, given.password, source),
        config.options.assign(given.options, given.option_count, source),
        config.tls.assign(given.tls, source),
        copy_name(config.ca_list, given.ca_list, source),
        copy_name(config.certificate, given.certificate, source),
        copy_name(config.psk_table, client.psk_table, Source::kFirmware),
    });
    if (worst == Copied::kYes) return kOk;
    return worst == Copied::kRefused ? kBadArgument : kNoMemory;
}

Code make_config(Config& config, const mqtt_client& client, const mqtt_config& given) {
    const std::uint16_t family = given.remote.family;
    // MQTT has two bytes for the keep-alive time, so 65,535 is accepted and 65,536 is not. A local
    // family of 0 leaves the choice open; otherwise it must be the remote one.
    if ((family != sock::kInet && family != sock::kInet6) || given.keep_alive_s > UINT16_MAX ||
        (given.local.family != 0 && given.local.family != family)) {
        return kBadArgument;
    }
    config.owner = client.module;
    config.local = endpoint_of(given.local, family);
    config.local_scope = given.local.scope;
    config.remote = endpoint_of(given.remote, family);
    config.remote_scope = given.remote.scope;
    config.non_blocking = given.non_blocking != 0;
    config.keep_alive_s = given.keep_alive_s;
    config.connect_timeout_s = given.connect_timeout_s;
    config.clean_session = given.clean_session != 0;
    config.will_qos = given.will_qos;
    config.will_retain = given.will_retain != 0;
    config.delivers_unmatched = client.delivers_unmatched;
    config.raw_publish = client.raw_publish;
    config.credential_mode = client.credential_mode;
    // The engine knows connections, not clients, so it gets these functions instead of the
    // client's callbacks. The one for publishing is handed over with each message.
    config.on_connect = dispatch_connect;
    config.on_message = dispatch_message;
    return copy_texts(config, client, given);
}

// ---- A client and its connection

Code connect(mqtt_client& client, const mqtt_config& given, bool& is_shared) {
    Config config;
    if (const Code failed = make_config(config, client, given)) return failed;
    std::optional<Subscriptions> persisted;
    // Must be read before the configuration is moved away in the next statement. With a clean
    // session nothing is loaded.
    if (!config.clean_session) persisted = mqtt_persist_load(config);
    const Code code =
        mqtt_connect(std::move(config), std::move(persisted), client.next_connection, is_shared);
    // A connect that fails leaves the client with the connection that it had before.
    if (code != kOk) return code;
    // The one that it had: after a loss that is the same, which it now uses twice.
    const Hold old = std::exchange(client.connection, std::exchange(client.next_connection, {}));
    // Only now is the old one given up, when the client already points to the new one.
    if (old) mqtt_disconnect(*old);
    return kOk;
}

void release(mqtt_client& client) {
    if (const Hold conn = std::exchange(client.connection, {})) mqtt_disconnect(*conn);
    // The region is found by the client's address and module, so it has to go before the slot is
    // reset. The reset sets the serial to 0, which makes the slot free, and so comes last.
    net_utils_del_shm_region(to_word(&client), net::kRegionMqtt, client.module);
    client = {};
}

template <typename Operation>
int on_connection(const mqtt_client& client, Operation operation) {
    // This hold of its own keeps the connection in being for the whole operation, even if the
    // client disconnects in another thread.
    const Hold conn = connection_of(client);
    return result_of(conn ? operation(*conn) : kWrongState);
}

template <typename Value>
int set(mqtt_client* client, Value mqtt_client::*field, Value value) {
    if (!is_client(client)) return kFailed;
    client->*field = value;
    return 0;
}

}  // namespace

// Compares addresses and does not read through the given pointer, so it can be asked about a
// client that is gone. A serial of 0 marks a free slot; a destroyed client counts as gone even
// while its connect still runs.
bool mqtt::is_client(const mqtt_client* client) {
    return std::ranges::any_of(clients(), [=](const mqtt_client& one) {
        return &one == client && one.serial != 0 && !one.is_destroyed;
    });
}

// The receiving loop leaves packets unread while this is false, so that messages are not taken in
// with nobody to tell.
bool mqtt::has_listener(const Connection& conn) {
    bool is_heard = false;
    for_each_client_of(&conn, [&](mqtt_client&) { is_heard = true; });
    return is_heard;
}

int mqtt::new_client(mqtt_client** out, std::uint32_t module) {
    static std::uint32_t last_serial;
    const auto slot = std::ranges::find(clients(), 0u, &mqtt_client::serial);
    if (out == nullptr || slot == clients().end() || g_engine.signal == nullptr) return kFailed;
    // Counts from 1 and passes over 0, which means a free slot: 4,294,967,294 is followed by
    // 4,294,967,295, and that by 1.
    slot->serial = last_serial = last_serial % UINT32_MAX + 1;
    slot->module = module;
    *out = &*slot;
    return 0;
}

// Module 0 stands for firmware, whose callbacks are called directly and whose texts are read
// without the checks for modules.
int dxi_Net_MQTT_New(mqtt_client** out) { return new_client(out, 0); }

int dxi_Net_MQTT_Destroy(mqtt_client* client) {
    if (!is_client(client)) return kFailed;
    client->is_destroyed = true;
    // A connect that is under way still works on the slot, so it is only marked here, and
    // `dxi_Net_MQTT_Connect` releases it at its end.
    if (!client->is_connecting) release(*client);
    return 0;
}

int dxi_Net_MQTT_Connect(mqtt_client* client, const mqtt_config* config) {
    if (!is_client(client) || config == nullptr) return kFailed;
    // Tests and sets the mark at once. A second connect of the same client is refused and leaves
    // the mark to the first, which clears it.
    if (std::exchange(client->is_connecting, true)) return result_of(kWrongState);
    bool is_shared = false;
    const Code code = connect(*client, *config, is_shared);
    client->is_connecting = false;
    const bool is_left = std::exchange(client->is_left, false);
    // What was asked for during a blocking connect is made up for here. Destruction comes first,
    // because it frees the slot and leaves nothing to disconnect.
    if (client->is_destroyed) {
        release(*client);
        return kFailed;
    }
    if (is_left) {
        // Takes effect this time, as `is_connecting` has been cleared above.
        dxi_Net_MQTT_Disconnect(client);
        return kFailed;
    }
    // A client that joins a shared connection gets its `kConnected` here, by itself, so that the
    // others on it are not told again.
    if (is_shared) tell_client(*client, kConnected);
    return result_of(code);
}

int dxi_Net_MQTT_Disconnect(mqtt_client* client) {
    if (!is_client(client)) return kFailed;
    if (client->is_connecting) {
        client->is_left = true;
        return 0;
    }
    // The client lets go before the engine is called, so events of the disconnect no longer find
    // it, and a second call fails.
    const Hold conn = std::exchange(client->connection, {});
    if (!conn) return kFailed;
    const Code code = mqtt_disconnect(*conn);
    // Others may still use the connection; for this client that is a success.
    return code == kStillUsed ? 0 : result_of(code);
}

int dxi_Net_MQTT_Publish(mqtt_client* client, const char* topic, const void* payload,
                         std::uint32_t length, std::uint32_t qos, std::uint32_t retain) {
    return dxi_Net_MQTT_Publish_Get_Msg_Id(client, topic, payload, length, qos, retain, nullptr);
}

int dxi_Net_MQTT_Publish_Get_Msg_Id(mqtt_client* client, const char* topic, const void* payload,
                                    std::uint32_t length, std::uint32_t qos, std::uint32_t retain,
                                    std::uint16_t* id) {
    // An empty message needs an address too: null is refused even with a length of 0.
    if (!is_client(client) || topic == nullptr || payload == nullptr)
        return result_of(kBadArgument);
    return on_connection(*client, [=](Connection& conn) {
        if (*topic == '\0') return kBadArgument;
        // Takes the id when the caller does not want it, as the engine writes one in either case.
        std::uint16_t unused;
        return mqtt_publish2(conn, topic, {static_cast<const char*>(payload), length}, qos,
                             retain != 0, dispatch_publish, id != nullptr ? *id : unused);
    });
}

int dxi_Net_MQTT_Subscribe(mqtt_client* client, const char* topic, std::uint32_t qos) {
    if (!is_client(client) || topic == nullptr) return kFailed;
    // Checked before it is narrowed to a byte, where 256 would turn into 0.
    if (qos > mqttpacket::kHighestQos) return result_of(kBadArgument);
    const std::string_view filters[] = {topic};
    const std::uint8_t wanted[] = {static_cast<std::uint8_t>(qos)};
    return on_connection(*client, [&](Connection& conn) {
        return mqtt_subscribe2(conn, filters, wanted, dispatch_message, 0);
    });
}

int dxi_Net_MQTT_Unsubscribe(mqtt_client* client, const char* topic) {
    if (!is_client(client) || topic == nullptr) return kFailed;
    const std::string_view filters[] = {topic};
    return on_connection(*client,
                         [&](Connection& conn) { return mqtt_unsubscribe2(conn, filters, 0); });
}

// For a module's client this must be the callable that `set_queued` has made, since `tell_client`
// calls it with the serial added.
int dxi_Net_MQTT_Set_Connect_Callback(mqtt_client* client, mqtt_connect_callback callback) {
    return set(client, &mqtt_client::on_connect, callback);
}

int dxi_Net_MQTT_Set_Subscribe_Callback(mqtt_client* client, mqtt_subscribe_callback callback) {
    return set(client, &mqtt_client::on_subscribe, callback);
}

int dxi_Net_MQTT_Set_Message_Callback(mqtt_client* client, mqtt_message_callback callback) {
    return set(client, &mqtt_client::on_message, callback);
}

int dxi_Net_MQTT_Set_Publish_Callback(mqtt_client* client, mqtt_publish_callback callback) {
    return set(client, &mqtt_client::on_publish, callback);
}

// Read when a configuration is made, so it counts from the next connect and does not change a
// connection that exists.
int dxi_Net_MQTT_Allow_Unsubscribed_Publish(mqtt_client* client) {
    return set(client, &mqtt_client::delivers_unmatched, true);
}

// The type behind `value` depends on the option: one byte for the mode, four bytes with the lowest
// first for raw messages, otherwise an ended text. Like the other settings, these are taken up by
// the next connect.
int dxi_Net_MQTT_Set_Extended_Config_Option(mqtt_client* client, int option, const void* value) {
    if (!is_client(client) || value == nullptr) return kFailed;
    if (option == kCredentialMode) {
        const CredentialMode mode{*static_cast<const std::uint8_t*>(value)};
        if (mode != kPsk && mode != kCertificates) return kFailed;
        return set(client, &mqtt_client::credential_mode, mode);
    }
    if (option == kRawPublish) {
        return set(client, &mqtt_client::raw_publish, ByteReader(value, 4).le32() != 0);
    }
    const auto* name = static_cast<const char*>(value);
    // Refuses unknown options as well as names that are too long, so the copy below has a bounded
    // length.
    if (option != kPskTableName || std::strlen(name) > ssl::kLongestName) return kFailed;
    std::strcpy(client->psk_table, name);
    return 0;
}

// The client plays no part in the decoding. The topic and payload given back point into the packet
// and last only as long as it does.
int dxi_Net_MQTT_Decode_Publish(mqtt_client*, const void* packet, std::uint32_t length,
                                mqtt_text* topic, mqtt_publish_fields* fields) {
    const mqttpacket::In bytes(static_cast<const std::uint8_t*>(packet), length);
    mqttpacket::Publish message;
    if (!packet || !topic || !fields || !mqttpacket::decode(bytes, message)) return kFailed;
    // The topic comes after its two length bytes, so this is the size of the fixed header. In a
    // packet of 9 bytes with the topic at 4, it is 2, and the last field becomes 7, the length
    // that the header itself states.
    const std::uint32_t header = message.topic.data() - static_cast<const char*>(packet) - 2;
    *topic = {message.topic.data(), message.topic.size()};
    *fields = {message.dup,
               message.qos,
               message.retain,
               message.id,
               {message.payload.data(), message.payload.size()},
               length - header};
    return 0;
}
