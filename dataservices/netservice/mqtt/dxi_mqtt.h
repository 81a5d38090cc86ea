// MQTT 3.1.1 as the firmware's services and customers' modules use it: five clients, each with one
// connection to a broker. m2m/sdk/samples/publish.cpp shows the calls.
//
// The calls run in the caller's task. They answer 0, an `mqtt::result_of` a code, or -1 for a null
// pointer or a client that is not the caller's. What a broker sends is read every 500 ms. Nothing
// connects again by itself: after `kLost`, connect once more or disconnect.
#pragma once

#include <cstdint>

#include "core/kernel/dxi/ids.h"
#include "dataservices/netservice/client/socket_option.h"
#include "dataservices/netservice/ssl/ssl.h"

enum : std::uint32_t {
    kDxiMqttNew = dxi::kMqttIds.first,
    kDxiMqttDestroy,
    kDxiMqttConnect,
    kDxiMqttDisconnect,
    kDxiMqttPublish,
    kDxiMqttSubscribe,
    kDxiMqttUnsubscribe,
    kDxiMqttSetConnectCallback,
    kDxiMqttSetSubscribeCallback,
    kDxiMqttSetMessageCallback,
    kDxiMqttSetPublishCallback,
    kDxiMqttPublishGetId,
    kDxiMqttAllowUnsubscribed = kDxiMqttPublishGetId + 2,
    kDxiMqttSetOption,
    kDxiMqttDecodePublish = dxi::kMoreMqttIds.first,
};
static_assert(kDxiMqttSetOption == 66301);

namespace mqtt {

enum Code : std::uint8_t {
    kOk = 0,
    kNoMemory = 1,     // or too much waits for the broker
    kBadArgument = 2,  // or more than ten subscriptions
    kWrongState = 3,
    kBadConnack = 5,
    kNotEncoded = 6,
    kConnectRefused = 7,
    kStillUsed = 9,
    kSocketError = 17,
    kBindFailed = 18,
    kConnectFailed = 19,
    kTlsFailed = 20,
    kNotSubscribed = 22,
    kNoConnack = 24,
    kSubscriptionRefused = 25,  // here, not by the broker
};
constexpr int result_of(Code code) { return code == kOk ? 0 : -code - 20024; }

enum Reason : int {
    kConnected = 0,
    kTcpFailed = 1,
    kMessage = 2,  // only for the message callback
    kLost = 3,
    kVersionRefused = 4,
    kIdRejected = 5,
    kServerUnavailable = 6,
    kBadLogin = 7,
    kNotAuthorised = 8,
};

// What the publish callback hears of.
enum Acknowledgement : int { kPuback = 4, kPubrec = 5, kPubcomp = 7 };

// They count from the next connect on.
enum Option : int {
    kCredentialMode = 0,  // a byte: `CredentialMode`
    kPskTableName = 1,    // a text
    kRawPublish = 2,      // a word; not 0: a message's payload is the whole packet
};
enum CredentialMode : std::uint8_t { kPsk = 1, kCertificates = 2 };

// In the place of a granted QoS.
inline constexpr int kQosAwaited = -1, kQosNotRestored = -2, kQosRefused = 128;

}  // namespace mqtt

struct mqtt_client;

struct mqtt_address {
    std::uint16_t family;  // 2 or 3; a local address may leave it 0
    std::uint16_t port;    // in network order, as the addresses
    union {
        std::uint32_t ipv4;
        std::uint32_t flow;
    };
    std::uint8_t ipv6[16];
    std::uint32_t scope;
    std::uint8_t unused[8];
};

struct mqtt_text {
    const void* data;  // null: there is none
    std::uint32_t length;
};

// All that it points to is copied.
struct mqtt_config {
    mqtt_address local, remote;
    std::uint8_t non_blocking;  // 1: the connect returns at once, and its callback tells the rest
    char client_id[128];
    std::uint32_t client_id_length;
    std::uint32_t keep_alive_s;
    std::uint32_t clean_session;  // else its subscriptions are kept, also over a restart
    mqtt_text will_topic, will_message;
    std::uint8_t will_retain, will_qos;
    mqtt_text user, password;
    std::uint32_t connect_timeout_s;  // for the answer to a blocking connect; 0: none
    std::uint32_t option_count;
    const net_socket_option* options;
    // Port 8883 always has TLS and 1883 never; any other when this names a version of TLS.
    ssl_config tls;
    const char* ca_list;  // names of stored credentials; without the first, any broker is trusted
    const char* certificate;
};
static_assert(sizeof(mqtt_config) == 368);

// A module that registers this as the region `net::kRegionMqtt` of a client (regions/regions.h)
// gets copies in these buffers, each as long as the region's size. What has a topic and a payload
// that are together longer than that is dropped. Without it, the callbacks get the firmware's own
// pointers.
struct mqtt_buffers {
    char* topic;
    char* payload;
};

// The firmware's run in the task "mqtt", or in a blocking connect, without a lock; a module's in
// its callback thread. Texts are good until they return, and need not end with a zero. The task
// waits for the last two: they may publish, but not wait for another callback.
using mqtt_connect_callback = void (*)(mqtt_client* client, int reason);
using mqtt_publish_callback = void (*)(mqtt_client* client, int packet_type, int qos,
                                       std::uint32_t id);
using mqtt_subscribe_callback = void (*)(mqtt_client* client, int granted, const char* topic,
                                         std::uint32_t topic_length, int qos,
                                         std::uint32_t subscriber);
using mqtt_message_callback = void (*)(mqtt_client* client, int reason, const char* topic,
                                       std::uint32_t topic_length, const char* payload,
                                       std::uint32_t payload_length, int qos,
                                       std::uint32_t subscriber);

struct mqtt_publish_fields {
    std::uint32_t dup, qos, retain, id;
    mqtt_text payload;
    std::uint32_t remaining_length;
};
static_assert(sizeof(mqtt_publish_fields) == 28);

int dxi_Net_MQTT_New(mqtt_client** out);
int dxi_Net_MQTT_Destroy(mqtt_client* client);  // disconnects it first

// Clients of one owner with the same addresses and id share a connection, and all it receives,
// unless they name different servers for TLS.
int dxi_Net_MQTT_Connect(mqtt_client* client, const mqtt_config* config);
int dxi_Net_MQTT_Disconnect(mqtt_client* client);

// These two answer `kBadArgument` for a null pointer. With QoS 0 the id is 0.
int dxi_Net_MQTT_Publish(mqtt_client* client, const char* topic, const void* payload,
                         std::uint32_t length, std::uint32_t qos, std::uint32_t retain);
int dxi_Net_MQTT_Publish_Get_Msg_Id(mqtt_client* client, const char* topic, const void* payload,
                                    std::uint32_t length, std::uint32_t qos, std::uint32_t retain,
                                    std::uint16_t* id);
int dxi_Net_MQTT_Subscribe(mqtt_client* client, const char* topic, std::uint32_t qos);
int dxi_Net_MQTT_Unsubscribe(mqtt_client* client, const char* topic);

int dxi_Net_MQTT_Set_Connect_Callback(mqtt_client* client, mqtt_connect_callback callback);
int dxi_Net_MQTT_Set_Subscribe_Callback(mqtt_client* client, mqtt_subscribe_callback callback);
int dxi_Net_MQTT_Set_Message_Callback(mqtt_client* client, mqtt_message_callback callback);
int dxi_Net_MQTT_Set_Publish_Callback(mqtt_client* client, mqtt_publish_callback callback);

// From the next connect on, a client with any subscription also gets messages that match none.
int dxi_Net_MQTT_Allow_Unsubscribed_Publish(mqtt_client* client);
int dxi_Net_MQTT_Set_Extended_Config_Option(mqtt_client* client, int option, const void* value);
// For `kRawPublish`. Topic and payload point into the packet.
int dxi_Net_MQTT_Decode_Publish(mqtt_client* client, const void* packet, std::uint32_t length,
                                mqtt_text* topic, mqtt_publish_fields* fields);
