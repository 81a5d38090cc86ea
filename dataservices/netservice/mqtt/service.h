// The five clients. They need no lock: a call reads what it needs of one before it can wait.
#pragma once

#include "dataservices/netservice/mqtt/engine.h"

struct mqtt_client {
    std::uint32_t serial = 0;  // of this use of the slot; 0: it is free
    std::uint32_t module = 0;  // 0: the firmware's

    mqtt::Hold connection;
    mqtt::Hold next_connection;  // while it is connecting
    bool is_connecting = false;
    bool is_destroyed = false;  // meanwhile: the connect frees the slot
    bool is_left = false;       // meanwhile: the connect disconnects

    bool delivers_unmatched = false;
    bool raw_publish = false;
    mqtt::CredentialMode credential_mode = mqtt::kCertificates;
    char psk_table[ssl::kLongestName + 1] = "";

    // A module's first two queue the call, and take its serial as a fifth word; its other two are
    // addresses in its code.
    mqtt_connect_callback on_connect = nullptr;
    mqtt_publish_callback on_publish = nullptr;
    mqtt_subscribe_callback on_subscribe = nullptr;
    mqtt_message_callback on_message = nullptr;
    std::string_view lent;          // the payload that its message callback is looking at
    const char* awaited = nullptr;  // the topic that a module's callback is being told
};

namespace mqtt {

bool is_client(const mqtt_client* client);
int new_client(mqtt_client** out, std::uint32_t module);

}  // namespace mqtt
