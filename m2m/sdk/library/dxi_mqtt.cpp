// The MQTT client.
#include "dataservices/netservice/mqtt/dxi_mqtt.h"

#include "m2m/sdk/library/module.h"

using module::request;

int dxi_Net_MQTT_New(mqtt_client** out) { return request(kDxiMqttNew, out); }

int dxi_Net_MQTT_Destroy(mqtt_client* client) { return request(kDxiMqttDestroy, client); }

int dxi_Net_MQTT_Connect(mqtt_client* client, const mqtt_config* config) {
    return request(kDxiMqttConnect, client, config);
}

int dxi_Net_MQTT_Disconnect(mqtt_client* client) { return request(kDxiMqttDisconnect, client); }

int dxi_Net_MQTT_Publish(mqtt_client* client, const char* topic, const void* payload,
                         std::uint32_t length, std::uint32_t qos, std::uint32_t retain) {
    return request(kDxiMqttPublish, client, topic, payload, length, qos, retain);
}

int dxi_Net_MQTT_Publish_Get_Msg_Id(mqtt_client* client, const char* topic, const void* payload,
                                    std::uint32_t length, std::uint32_t qos, std::uint32_t retain,
                                    std::uint16_t* id) {
    return request(kDxiMqttPublishGetId, client, topic, payload, length, qos, retain, id);
}

int dxi_Net_MQTT_Subscribe(mqtt_client* client, const char* topic, std::uint32_t qos) {
    return request(kDxiMqttSubscribe, client, topic, qos);
}

int dxi_Net_MQTT_Unsubscribe(mqtt_client* client, const char* topic) {
    return request(kDxiMqttUnsubscribe, client, topic);
}

int dxi_Net_MQTT_Set_Connect_Callback(mqtt_client* client, mqtt_connect_callback callback) {
    return request(kDxiMqttSetConnectCallback, client, callback);
}

int dxi_Net_MQTT_Set_Subscribe_Callback(mqtt_client* client, mqtt_subscribe_callback callback) {
    return request(kDxiMqttSetSubscribeCallback, client, callback);
}

int dxi_Net_MQTT_Set_Message_Callback(mqtt_client* client, mqtt_message_callback callback) {
    return request(kDxiMqttSetMessageCallback, client, callback);
}

int dxi_Net_MQTT_Set_Publish_Callback(mqtt_client* client, mqtt_publish_callback callback) {
    return request(kDxiMqttSetPublishCallback, client, callback);
}

int dxi_Net_MQTT_Allow_Unsubscribed_Publish(mqtt_client* client) {
    return request(kDxiMqttAllowUnsubscribed, client);
}

int dxi_Net_MQTT_Set_Extended_Config_Option(mqtt_client* client, int option, const void* value) {
    return request(kDxiMqttSetOption, client, option, value);
}

int dxi_Net_MQTT_Decode_Publish(mqtt_client* client, const void* packet, std::uint32_t length,
                                mqtt_text* topic, mqtt_publish_fields* fields) {
    return request(kDxiMqttDecodePublish, client, packet, length, topic, fields);
}
