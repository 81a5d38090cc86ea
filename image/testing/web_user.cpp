// Uses HTTP and MQTT on a test's command. What its callbacks have heard is fetched by AT#HEARD.
#include "dataservices/iot_app/dss/dss.h"
#include "dataservices/netservice/httpc/dxi_httpc.h"
#include "dataservices/netservice/mqtt/dxi_mqtt.h"
#include "dataservices/netservice/socket/dxi_socket.h"
#include "m2m/m2mb/fs/fs.h"
#include "m2m/sdk/library/module.h"
#include "m2m/sdk/library/region.h"
#include "m2m/sdk/samples/commands.h"

namespace {

using sample::Line, sample::read_number, sample::read_text;

// The callbacks append to it, each entry ending in a semicolon, and tell_heard empties it after
// answering, so an answer holds what came since the last one.
Line heard;

bool tell_heard(char**, Line& answer) {
    answer.add("[%s]", heard.text());
    heard = {};
    return true;
}

// True says that the three requests returned 0, the first failure stopping the rest. How the call
// fares comes later through on_event, as in `call 3;`.
bool bring_up(char**, Line&) {
    static dss_handle call;
    const auto on_event = [](dss_handle, void*, dss_event event, dss_payload*) {
        heard.add("call %u;", event);
    };
    return dxi_DSS_Init(0) == 0 && dxi_DSS_Get_Data_Srvc_Hndl(on_event, nullptr, &call) == 0 &&
           dxi_DSS_Start_Data_Call(call) == 0;
}

// ---- HTTP

module::Region<20000> roomy;
module::Region<1000> tight;
httpc_sess session;
// Opened by get and closed by on_response at the end of the answer, so it and the session serve
// one request at a time.
int page;

void on_response(void*, int state, const httpc_response* response) {
    // Twelve characters reach to the end of the status code: `HTTP/1.1 200 OK` is kept as
    // `HTTP/1.1 200`.
    if (response->header != nullptr) heard.add("%.12s;", response->header);
    if (response->length != 0) m2mb_fs_write(page, response->data, response->length);
    // More calls will follow, so the file and the session must stay. With any other state both are
    // given up below.
    if (state == httpc::kMore) return;
    m2mb_fs_close(page);
    heard.add("end %d;", state);
    dxi_Net_HTTPc_Free_sess(session);
}

bool get(char** given, Line&) {  // port, path, whether the pool has room
    std::uint32_t port, has_room;
    char path[64];
    if (!read_number(given[0], port) || !read_text(given[1], path) ||
        !read_number(given[2], has_room))
        return false;
    // Opened before the request goes out, because on_response writes to it, and truncated, so that
    // no tail of a longer page remains.
    page = m2mb_fs_open("/mod/page", M2MB_O_WRONLY | M2MB_O_CREAT | M2MB_O_TRUNC, 0660);
    session = dxi_Net_HTTPc_New_sess(0, 0, on_response, nullptr, 64, 64);
    const int offered =
        has_room ? roomy.offer(session, net::kRegionHttp) : tight.offer(session, net::kRegionHttp);
    return offered == 0 && dxi_Net_HTTPc_Connect(session, "10.0.2.2", port) == 0 &&
           dxi_Net_HTTPc_Request(session, httpc::kGet, path) == 0;
}

// ---- MQTT

mqtt_client* client;
// connect passes `sizeof topics` as the one size that goes with both arrays, so they have to stay
// equally long.
char topics[100], payloads[100];
mqtt_buffers buffers{topics, payloads};

// A message on a/echo/c is published again on `echo` from inside the callback and leaves no entry
// in heard.
void on_message(mqtt_client* from, int reason, const char* topic, std::uint32_t topic_length,
                const char* payload, std::uint32_t length, int qos, std::uint32_t subscriber) {
    if (std::strcmp(topic, "a/echo/c") == 0) {
        dxi_Net_MQTT_Publish(from, "echo", payload, length, 1, 0);
        return;
    }
    heard.add("message %d %d %s %u %s %u %d %u;", from == client, reason, topic, topic_length,
              payload, length, qos, subscriber);
}

void on_subscribed(mqtt_client*, int granted, const char* topic, std::uint32_t length, int qos,
                   std::uint32_t subscriber) {
    heard.add("subscribed %d %s %u %d %u;", granted, topic, length, qos, subscriber);
}

std::uint32_t broker_net = 2;  // of the broker's addresses 10.0.0.2 and 10.0.2.2

bool choose_net(char** given, Line&) { return read_number(given[0], broker_net); }

// Answers the number that dxi_Net_MQTT_Connect returns, even if it is not 0; the `reason` arrives
// later through the callback.
bool connect(char** given, Line& answer) {  // port, password
    std::uint32_t port;
    char password[16];
    if (!read_number(given[0], port) || !read_text(given[1], password)) return false;
    // The client is made once and serves later connects, too.
    if (client == nullptr && dxi_Net_MQTT_New(&client) != 0) return false;
    net_utils_add_shm_region(dxi::to_word(client), net::kRegionMqtt, &buffers, sizeof topics);
    dxi_Net_MQTT_Set_Connect_Callback(
        client, [](mqtt_client*, int reason) { heard.add("reason %d;", reason); });
    dxi_Net_MQTT_Set_Subscribe_Callback(client, on_subscribed);
    dxi_Net_MQTT_Set_Message_Callback(client, on_message);
    mqtt_config config{};
    config.remote.family = sock::kInet;
    config.remote.port = sock::swap16(port);
    config.remote.ipv4 = sock::swap32(0x0A000002 | broker_net << 8);
    std::memcpy(config.client_id, "dev1", config.client_id_length = 4);
    config.user = {"me", 2};
    config.password = {password, std::strlen(password)};
    answer.add("%d", dxi_Net_MQTT_Connect(client, &config));
    return true;
}

bool subscribe(char** given, Line&) {
    char filter[16];
    return read_text(given[0], filter) && dxi_Net_MQTT_Subscribe(client, filter, 1) == 0;
}

// The number is how many arguments the handler reads: get uses given[0] to given[2].
constexpr sample::Command kCommands[] = {
    {"#HEARD", 0, tell_heard}, {"#UP", 0, bring_up},   {"#GET", 3, get},
    {"#BROKER", 2, connect},   {"#SUB", 1, subscribe}, {"#NET", 1, choose_net},
};

}  // namespace

void module_main() { (void)sample::offer(kCommands); }
