// Against a real broker.
#include "dataservices/netservice/mqtt/dxi_mqtt.h"
#include "dataservices/netservice/mqtt/mqtt.h"
#include "dataservices/netservice/ssl/requests/testing.h"
#include "platform/testing/server.h"

namespace {

TEST(MqttBroker, LogsAClientInByItsKeyEachTime) {
    // The server fills in the names in braces. The hint makes the listener take keys instead of
    // certificates, and the identity in the key file serves as the user name.
    const testing_host::Server broker(
        {"mosquitto -c {folder}/conf",
         {{"conf",
           "user {user}\nlistener {port} 127.0.0.1\npsk_hint any\npsk_file {folder}/keys\n"
           "use_identity_as_username true\n"},
          {"keys", "dev7:00112233445566778899aabbccddeeff\n"}}});
    const auto serve = [&] {
        testing_net::open_link();
        // The same key as the broker's, but in capitals, so the login needs hex digits of either
        // case to be read alike.
        testing_ssl::store_psk("keys", "dev7:00112233445566778899AABBCCDDEEFF");
        // Must come before a client is made, which fails while the engine has no signal.
        ASSERT_EQ(mqtt_init(), 0);
        testing_kernel::spawn("mqtt", 50, [] { mqtt_task([] {}); });
        mqtt_client* client = nullptr;
        ASSERT_EQ(dxi_Net_MQTT_New(&client), 0);
        constexpr std::uint8_t kMode = mqtt::kPsk;
        dxi_Net_MQTT_Set_Extended_Config_Option(client, mqtt::kCredentialMode, &kMode);
        dxi_Net_MQTT_Set_Extended_Config_Option(client, mqtt::kPskTableName, "keys");
        mqtt_config config{};
        config.remote.family = sock::kInet;
        config.remote.port = sock::swap16(broker.port());
        config.remote.ipv4 = testing_net::kGateway;
        config.clean_session = 1;
        config.tls.version = ssl::kTls12;
        // The second round uses the same client and settings, so its key must still be there after
        // a disconnect.
        for (int i = 0; i < 2; ++i) {
            EXPECT_EQ(dxi_Net_MQTT_Connect(client, &config), 0);
            EXPECT_EQ(dxi_Net_MQTT_Disconnect(client), 0);
        }
    };
    testing_ssl::run(serve, hw::ClockMode::kHost);
}

}  // namespace
