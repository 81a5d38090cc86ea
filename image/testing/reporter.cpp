// Publishes each position of the module to the topic "positions", by MQTT over TLS and over one
// connection, which it makes again when it is lost. The broker is the computer's, at the port in
// /mod/broker.port, and known by the authority in /mod/broker.pem. A position comes every second,
// or as many seconds apart as /mod/interval says.
#include "dataservices/location/dxi/dxi_location.h"
#include "dataservices/netservice/mqtt/dxi_mqtt.h"
#include "m2m/m2mb/fs/fs.h"
#include "m2m/m2mb/os/making.h"
#include "m2m/m2mb/pdp/pdp.h"
#include "m2m/m2mb/socket/socket.h"
#include "m2m/m2mb/ssl/ssl.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/sdk/library/format.h"
#include "m2m/sdk/library/module.h"
#include "m2m/sdk/samples/commands.h"

// Carries positions from the location callback through a queue to one task, which takes them in
// order and keeps each until the broker has acknowledged it. The context, the connection and the
// acknowledgement all wake that task by the one semaphore, events, so whoever waits on it looks at
// the state afterwards and does not trust the wake itself. module_main() makes the queue and the
// semaphores first, since the callbacks use them, and starts tracking last.
TRACE_SOURCE("reporter", TC_M2M_USER);

namespace {

constexpr std::uint8_t kCid = 1;
constexpr std::uint32_t kTicksPerSecond = 100, kWaitTicks = 20 * kTicksPerSecond;
constexpr char kAuthorities[] = "reporter";

struct Position {
    std::int32_t latitude, longitude;  // in 1/1000 of a degree
};

M2MB_OS_Q_T* positions;
M2MB_OS_SEM_T* events;     // the broker's acknowledgement, or the end of something
M2MB_OS_SEM_T* responses;  // to the start of tracking
dxi_loc_error response;
M2MB_PDP_T* pdp;
mqtt_client* client;
std::uint32_t port, interval_s = 1;
bool is_connected, is_acknowledged;
alignas(8) std::uint8_t report[256];

// Returns in the same way after an event and after 20 seconds without one (2000 ticks at 100 a
// second), so callers must check what has become true.
void await_event() { m2mb_os_sem_get(events, kWaitTicks); }

// Events left over from an earlier step would end the next wait at once, so they are drained
// before the step that is to be waited for.
void forget_events() {
    while (m2mb_os_sem_get(events, M2MB_OS_NO_WAIT) == M2MB_OS_SUCCESS) continue;
}

// ---- Callbacks

void on_position(const dxi_loc_fix* fix) {
    const Position position{static_cast<std::int32_t>(fix->latitude * 1000 + 0.5),
                            static_cast<std::int32_t>(fix->longitude * 1000 + 0.5)};
    m2mb_os_q_tx(positions, &position, M2MB_OS_NO_WAIT, 0);  // when it is full, this one is lost
}

void on_context(M2MB_PDP_T*, std::uint32_t, std::uint8_t, void*) { m2mb_os_sem_put(events); }

void on_connection(mqtt_client*, int reason) {
    TRACE(LOG, "connection: %d", reason);
    // connect() has set the flag already, so only an end matters here. It also wakes publish(),
    // which then need not wait out its 20 seconds.
    if (reason == mqtt::kConnected) return;
    is_connected = false;
    m2mb_os_sem_put(events);
}

void on_acknowledgement(mqtt_client*, int, int, std::uint32_t) {
    // Set before the semaphore is put, so that publish() finds it when it wakes.
    is_acknowledged = true;
    m2mb_os_sem_put(events);
}

// ---- The work

bool is_up() {
    std::uint8_t is_active = 0;
    return m2mb_pdp_get_status(pdp, kCid, &is_active) == m2mb::kDone && is_active;
}

bool bring_up() {
    if (is_up()) return true;
    forget_events();
    if (m2mb_pdp_activate(pdp, kCid, nullptr, nullptr, nullptr, M2MB_PDP_IPV4) == m2mb::kDone) {
        await_event();
    }
    // The status is asked again because the wait may have timed out or been ended by another
    // event.
    return is_up();
}

bool connect() {
    constexpr char kHost[] = "10.0.0.2", kClientId[] = "reporter";
    if (is_connected) return true;
    if (!bring_up()) return false;
    dxi_Net_MQTT_Disconnect(client);  // what is left of the last one
    mqtt_config config{};
    config.remote.family = sock::kInet;
    config.remote.port = m2mb_socket_bsd_htons(port);
    config.remote.ipv4 = sock::swap32(0x0A000002);
    // The length is set within the call and leaves out the terminating zero: 8 for this name.
    std::memcpy(config.client_id, kClientId, config.client_id_length = sizeof kClientId - 1);
    config.clean_session = 1;
    config.keep_alive_s = 10;
    config.connect_timeout_s = 20;
    config.tls.version = ssl::kTls12;
    config.tls.verify = {.checks_name = 1, .checks_time = 1, .sends_alert = 1, .match_name = {}};
    // The name the certificate must bear is the address as text, here with its terminating zero.
    // It must agree with the number in remote.ipv4.
    std::memcpy(config.tls.verify.match_name, kHost, sizeof kHost);
    config.ca_list = kAuthorities;
    is_connected = true;  // its loss may be told before the call returns
    const int result = dxi_Net_MQTT_Connect(client, &config);
    if (result != 0) is_connected = false;
    TRACE(LOG, "connect: %d", result);
    return is_connected;
}

// True only if the broker has acknowledged the text. Old events and the old flag are cleared
// before the sending, since the acknowledgement may come before the call returns.
bool publish(const char* text) {
    constexpr std::uint32_t kAtLeastOnce = 1;
    forget_events();
    is_acknowledged = false;
    const int result =
        dxi_Net_MQTT_Publish(client, "positions", text, std::strlen(text), kAtLeastOnce, 0);
    if (result == 0) await_event();
    if (!is_acknowledged) TRACE(LOG, "not acknowledged: %d", result);
    return is_acknowledged;
}

void work(void*) {
    for (Position position;;) {
        if (m2mb_os_q_rx(positions, &position, M2MB_OS_WAIT_FOREVER) != M2MB_OS_SUCCESS) return;
        // Enough for two numbers of up to 11 characters, a space and the terminating zero, 24 in
        // all.
        char text[40];
        module::print(text, sizeof text, "%d %d", position.latitude, position.longitude);
        // The same position is tried until it is acknowledged, so it may reach the broker twice if
        // only the acknowledgement was lost. Meanwhile new ones gather in the queue.
        while (!connect() || !publish(text)) {
            // Without this, connect() would return at once and keep a connection on which
            // publishing has just failed.
            is_connected = false;
            m2mb_os_taskSleep(kTicksPerSecond);
        }
    }
}

// Returns the number of bytes read. A file that is missing, unreadable or empty gives 0.
std::uint32_t read_file(const char* path, char* buffer, std::uint32_t size) {
    const int file = m2mb_fs_open(path, M2MB_O_RDONLY);
    const int count = file < 0 ? 0 : m2mb_fs_read(file, buffer, size);
    if (file >= 0) m2mb_fs_close(file);
    return count > 0 ? count : 0;
}

bool read_settings() {
    static char buffer[4096];
    // At most 9 bytes are read, so the terminating zero lands at index 9 or before.
    buffer[read_file("/mod/broker.port", buffer, 9)] = '\0';
    if (!sample::read_number(buffer, port)) return false;
    buffer[read_file("/mod/interval", buffer, 9)] = '\0';
    // No interval leaves interval_s at 1; one that is not a number fails the start.
    if (buffer[0] != '\0' && !sample::read_number(buffer, interval_s)) return false;
    const M2MB_SSL_BYTES_T certificate{buffer, read_file("/mod/broker.pem", buffer, sizeof buffer)};
    return m2mb_ssl_cert_store(M2MB_SSL_CA_LIST, {.ca_list = {1, {&certificate}}}, kAuthorities) ==
           0;
}

void on_response(dxi_loc_error error, std::uint32_t) {
    response = error;
    m2mb_os_sem_put(responses);
}

bool track() {
    static const dxi_loc_callbacks callbacks{
        .capabilities = [](std::uint32_t) {},
        .response = on_response,
        .collective_response = [](std::uint32_t, const std::uint8_t*, const std::uint32_t*) {},
        .tracking = on_position};
    const dxi_loc_track_options options{.min_interval_ms = interval_s * 1000};
    std::uint32_t locations = 0, session = 0;
    if (dxi_Loc_Init(&locations, &callbacks) != DXI_LOCATION_ERROR_SUCCESS ||
        dxi_Loc_Set_User_Buffer(locations, report, sizeof report) != DXI_LOCATION_ERROR_SUCCESS) {
        return false;
    }
    for (;; m2mb_os_taskSleep(kTicksPerSecond)) {  // the modem may refuse for now
        if (dxi_Loc_Start_Tracking(locations, &options, &session) != DXI_LOCATION_ERROR_SUCCESS)
            return false;
        // A successful call only means that the request was taken. The modem's verdict comes
        // through on_response(), which stores it before it puts the semaphore.
        m2mb_os_sem_get(responses, M2MB_OS_WAIT_FOREVER);
        if (response == DXI_LOCATION_ERROR_SUCCESS) return true;
    }
}

}  // namespace

void module_main() {
    constexpr std::uint32_t kPriority = 210, kStackSize = 8192, kPositions = 8;
    // The message size is in words of four bytes, so a Position is 2; the queue's own size is in
    // bytes, 64 for eight positions.
    positions = m2mb::make_queue("positions", sizeof(Position) / 4, kPositions * sizeof(Position));
    events = m2mb::make_semaphore("events");
    responses = m2mb::make_semaphore("responses");
    // The order matters: the settings come before the task that connects with them, and the
    // client's callbacks before any connection. The first failure skips the rest.
    const bool is_ready =
        positions != nullptr && events != nullptr && responses != nullptr && read_settings() &&
        m2mb_pdp_init(&pdp, on_context, nullptr) == m2mb::kDone && dxi_Net_MQTT_New(&client) == 0 &&
        dxi_Net_MQTT_Set_Connect_Callback(client, on_connection) == 0 &&
        dxi_Net_MQTT_Set_Publish_Callback(client, on_acknowledgement) == 0 &&
        m2mb::make_task("report", kPriority, kStackSize, work, nullptr) && track();
    if (!is_ready) TRACE(ERROR, "cannot report");
}
