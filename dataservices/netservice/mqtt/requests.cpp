// The MQTT requests of customer modules.
#include "core/kernel/dxi/block.h"
#include "core/kernel/module/module.h"
#include "dataservices/netservice/mqtt/mqtt.h"
#include "dataservices/netservice/mqtt/service.h"

namespace mqtt {
namespace {

using dxi::kFailed;

// MQTT gives the length of a topic in two bytes.
constexpr std::uint32_t kLongestTopic = UINT16_MAX;

constexpr dxi::Owned kModuleClients{
    [](std::uint32_t client) { dxi_Net_MQTT_Destroy(reinterpret_cast<mqtt_client*>(client)); }};

// The owner is the module that makes the call, not something it can pass. Its callbacks and texts
// are later handled by this value.
int make_client(mqtt_client** out) { return new_client(out, dxi_calling_module()); }

// ---- Callbacks

bool is_for_this_client(const std::uint32_t (&words)[5]) {
    // The words are the arguments of `queue_for_module` in their order: client, three values,
    // serial. The address is checked before it is read. A slot that has been given to a new client
    // has another serial, so what was queued for the old one is not told to it.
    const auto* client = reinterpret_cast<const mqtt_client*>(words[0]);
    return is_client(client) && client->serial == words[4];
}

// A module that has disconnected meanwhile would take itself for connected.
bool is_still_true(const std::uint32_t (&words)[5]) {
    if (!is_for_this_client(words)) return false;
    const auto* client = reinterpret_cast<const mqtt_client*>(words[0]);
    // Only `kConnected` can become untrue. `next_connection` counts too, because a blocking
    // connect calls back before it has moved the new connection into place.
    return words[1] != std::uint32_t{kConnected} || client->connection || client->next_connection;
}

// For callbacks that are queued and not waited for. What the client stores is a callable bound to
// `kIsWanted`, not the module's own address; `queue_for_module` calls it like a function.
template <auto kSet, auto kIsWanted, typename Callback>
int set_queued(mqtt_client* client, Callback function) {
    const std::uint32_t callable =
        kron_module_callable({dxi::to_word(function), 0, nullptr, nullptr, kIsWanted});
    return callable != 0 ? kSet(client, reinterpret_cast<Callback>(callable)) : kFailed;
}

// For callbacks that the task waits for. The module's own address is stored, since `modules::call`
// takes it, so it must lie in the module's code.
template <auto kSet, typename Callback>
int set_awaited(mqtt_client* client, Callback function) {
    return kron_addr_in_module_code(dxi::to_word(function)) ? kSet(client, function) : kFailed;
}

// ---- Requests with pointers that a row cannot check

int set_option(mqtt_client* client, int option, const char* value) {
    char copy[sizeof client->psk_table] = {};
    const bool is_copied =
        option == kPskTableName
            ? dxi_copy_text_from_module(copy, sizeof copy, value)
            : kron_copy_from_user(copy, sizeof copy, value, option == kRawPublish ? 4 : 1) == 0;
    return is_copied ? dxi_Net_MQTT_Set_Extended_Config_Option(client, option, copy) : kFailed;
}

// The packet is the module's own, or the one that its message callback has been given.
int decode(mqtt_client* client, const char* packet, std::uint32_t length, mqtt_text* topic,
           mqtt_publish_fields* fields) {
    // A lent packet must begin exactly where the message did, but may be given shorter. Outside a
    // callback `lent` is empty, so only a null packet of length 0 matches, and the decoder refuses
    // that.
    const bool is_lent = packet == client->lent.data() && length <= client->lent.size();
    if (!is_lent && !dxi_module_may_read(packet, length)) return kFailed;
    return dxi_Net_MQTT_Decode_Publish(client, packet, length, topic, fields);
}

// ---- The blocks

// The payload is copied twice, and its length is the module's to say.
std::int32_t fits_in_the_heap(std::uint32_t length) {
    constexpr std::uint32_t kLargestPayload = 256 * 1024;
    // 262,144 bytes still pass; 262,145 give the result for `kNoMemory`.
    return length <= kLargestPayload ? 0 : result_of(kNoMemory);
}

using namespace dxi::arguments;
constexpr dxi::Argument kClient = own(kModuleClients);
constexpr dxi::Argument kTopic = text(kLongestTopic);
// The 3 is the place of the length, counted from 0: client, topic, payload, length. A row that
// uses this must keep that order.
constexpr dxi::Argument kPayload = reads(3).copied();
constexpr dxi::Argument kLength = value.checked(fits_in_the_heap);
constexpr dxi::Argument kChecked = opaque;  // by the function itself

// Connect and publish callbacks go through `set_queued`, subscribe and message callbacks through
// `set_awaited`. The split must agree with how service.cpp calls them: the first kind through a
// callable, the second by address.
constexpr dxi::Row kRows[] = {
    dxi::row<make_client>(kDxiMqttNew, opens(kModuleClients)),
    dxi::row<dxi_Net_MQTT_Destroy>(kDxiMqttDestroy, closes(kModuleClients)),
    dxi::row<dxi_Net_MQTT_Connect>(kDxiMqttConnect, kClient, in),
    dxi::row<dxi_Net_MQTT_Disconnect>(kDxiMqttDisconnect, kClient),
    dxi::row<dxi_Net_MQTT_Publish>(kDxiMqttPublish, kClient, kTopic, kPayload, kLength, value,
                                   value)
        .or_else(result_of(kBadArgument)),
    dxi::row<dxi_Net_MQTT_Subscribe>(kDxiMqttSubscribe, kClient, kTopic, value),
    dxi::row<dxi_Net_MQTT_Unsubscribe>(kDxiMqttUnsubscribe, kClient, kTopic),
    dxi::row<set_queued<dxi_Net_MQTT_Set_Connect_Callback, is_still_true, mqtt_connect_callback>>(
        kDxiMqttSetConnectCallback, kClient, kChecked),
    dxi::row<set_awaited<dxi_Net_MQTT_Set_Subscribe_Callback, mqtt_subscribe_callback>>(
        kDxiMqttSetSubscribeCallback, kClient, kChecked),
    dxi::row<set_awaited<dxi_Net_MQTT_Set_Message_Callback, mqtt_message_callback>>(
        kDxiMqttSetMessageCallback, kClient, kChecked),
    dxi::row<
        set_queued<dxi_Net_MQTT_Set_Publish_Callback, is_for_this_client, mqtt_publish_callback>>(
        kDxiMqttSetPublishCallback, kClient, kChecked),
    dxi::row<dxi_Net_MQTT_Publish_Get_Msg_Id>(kDxiMqttPublishGetId, kClient, kTopic, kPayload,
                                              kLength, value, value, out.or_null())
        .or_else(result_of(kBadArgument)),
    dxi::row<dxi_Net_MQTT_Allow_Unsubscribed_Publish>(kDxiMqttAllowUnsubscribed, kClient),
    dxi::row<set_option>(kDxiMqttSetOption, kClient, value, kChecked),
    dxi::row<decode>(kDxiMqttDecodePublish, kClient, kChecked, value, out, out),
};
constexpr dxi::Block kBlock{.rows = kRows};

}  // namespace
}  // namespace mqtt

const kron_dxi_handler mqtt_dxi_dispatch = dxi::handler<mqtt::kBlock>;
