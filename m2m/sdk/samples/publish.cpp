// An application that publishes a text by MQTT. When "/mod/ca.pem" is there at its start, it speaks
// TLS 1.2, and the broker's certificate must be of these authorities, valid, and name the host.
//
//     AT#PUBLISH="broker.test",1883,"a/b","hello",1       host, port, topic, text, QoS
//     OK
#include "dataservices/netservice/mqtt/dxi_mqtt.h"
#include "m2m/m2mb/fs/fs.h"
#include "m2m/m2mb/info/info.h"
#include "m2m/m2mb/os/making.h"
#include "m2m/m2mb/pdp/pdp.h"
#include "m2m/m2mb/socket/socket.h"
#include "m2m/m2mb/ssl/ssl.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/sdk/library/module.h"
#include "m2m/sdk/samples/commands.h"

TRACE_SOURCE("publish", TC_M2M_USER);

namespace {

using sample::parser;

constexpr std::uint8_t kCid = 1;
constexpr char kAuthorities[] = "publish";  // their name in the store
constexpr std::uint32_t kWaitSeconds = 30, kTicksPerSecond = 100;

struct Job {
    char host[sizeof(ssl_verify_policy::match_name)];
    std::uint32_t port;
    char topic[128], text[256];
    std::uint32_t qos;
};

M2MB_INFO_T* info;
M2MB_PDP_T* pdp;
M2MB_OS_Q_T* commands;  // the AT instances that have one waiting
M2MB_OS_SEM_T* context_events;
M2MB_OS_SEM_T* broker_events;  // the last acknowledgement, or the loss of the connection
bool is_acknowledged;
bool uses_tls;
char buffer[16384];

void forget(M2MB_OS_SEM_T* events) {
    while (m2mb_os_sem_get(events, M2MB_OS_NO_WAIT) == M2MB_OS_SUCCESS) continue;
}

void await(M2MB_OS_SEM_T* events) { m2mb_os_sem_get(events, kWaitSeconds * kTicksPerSecond); }

// ---- Events

void on_context(M2MB_PDP_T*, std::uint32_t, std::uint8_t, void*) {
    m2mb_os_sem_put(context_events);
}

void on_connection(mqtt_client*, int reason) {
    if (reason != mqtt::kConnected) m2mb_os_sem_put(broker_events);
}

void on_acknowledgement(mqtt_client*, int packet_type, int, std::uint32_t) {
    if (packet_type == mqtt::kPubrec) return;  // QoS 2 is only half done
    is_acknowledged = true;
    m2mb_os_sem_put(broker_events);
}

// ---- The steps

// Gives the address that the module has there: with it the connection leaves by this context, also
// where others have data calls.
bool bring_up(mqtt_address& own) {
    forget(context_events);
    // Also when it is up: it would go down with the module that has activated it. A network that
    // gives only IPv6 refuses IPv4 (see docs/network-families.md).
    if (m2mb_pdp_activate(pdp, kCid, nullptr, nullptr, nullptr, M2MB_PDP_IPV4) != m2mb::kDone) {
        return false;
    }
    await(context_events);
    own.family = sock::kInet;
    return m2mb_pdp_get_my_ip(pdp, kCid, M2MB_PDP_IPV4, &own.ipv4) == m2mb::kDone;
}

bool resolve(const Job& job, mqtt_address& broker) {
    M2MB_SOCKET_HOSTENT_T entry, *found = nullptr;
    int error = 0;
    if (m2mb_socket_bsd_get_host_by_name_2_r_cid(job.host, M2MB_SOCKET_INET, &entry, buffer,
                                                 sizeof buffer, &found, &error, kCid) != 0) {
        return false;
    }
    broker.family = sock::kInet;
    broker.port = m2mb_socket_bsd_htons(job.port);
    std::memcpy(&broker.ipv4, found->addresses[0], sizeof broker.ipv4);
    return true;
}

bool connect(mqtt_client* client, const Job& job, mqtt_config& config) {
    // Each device needs its own client id: the broker ends the connection of a namesake.
    const char* imei = nullptr;
    if (m2mb_info_get(info, M2MB_INFO_IMEI, &imei) != m2mb::kDone) return false;
    config.client_id_length = std::strlen(imei);
    std::memcpy(config.client_id, imei, config.client_id_length);
    config.clean_session = 1;
    config.keep_alive_s = 2 * kWaitSeconds;
    config.connect_timeout_s = kWaitSeconds;
    if (uses_tls) {
        config.tls.version = ssl::kTls12;
        config.tls.verify = {.checks_name = 1,
                             .checks_time = ssl::kTimeMayBeUnset,  // or it may never connect
                             .sends_alert = 1,
                             .match_name = {}};
        std::memcpy(config.tls.verify.match_name, job.host, sizeof job.host);
        config.tls.server_name = job.host;  // brokers that share an address go by it
        config.tls.server_name_length = std::strlen(job.host);
        config.ca_list = kAuthorities;
    }
    return dxi_Net_MQTT_Set_Connect_Callback(client, on_connection) == 0 &&
           dxi_Net_MQTT_Set_Publish_Callback(client, on_acknowledgement) == 0 &&
           dxi_Net_MQTT_Connect(client, &config) == 0;
}

bool publish(mqtt_client* client, const Job& job) {
    forget(broker_events);
    is_acknowledged = job.qos == 0;
    if (dxi_Net_MQTT_Publish(client, job.topic, job.text, std::strlen(job.text), job.qos, 0) != 0) {
        return false;
    }
    if (job.qos != 0) await(broker_events);
    return dxi_Net_MQTT_Disconnect(client) == 0 && is_acknowledged;
}

// The name of the step that has failed, or null.
const char* carry_out(const Job& job) {
    mqtt_config config{};
    mqtt_client* client = nullptr;
    if (!bring_up(config.local)) return "context";
    if (!resolve(job, config.remote)) return "resolve";
    if (dxi_Net_MQTT_New(&client) != 0) return "connect";
    const char* failed = !connect(client, job, config) ? "connect"
                         : !publish(client, job)       ? "publish"
                                                       : nullptr;
    dxi_Net_MQTT_Destroy(client);
    return failed;
}

// ---- The command

bool read_job(std::uint32_t instance, Job& job) {
    using sample::read_number, sample::read_text;
    M2MB_ATP_PARAM_T* input = nullptr;
    if (m2mb_atp_get_input_data(parser, instance, &input) != m2mb::kDone) return false;
    char** given = input->parameters;
    return input->type == M2MB_ATP_SET && input->count == 5 && read_text(given[0], job.host) &&
           read_number(given[1], job.port) && job.port <= UINT16_MAX &&
           read_text(given[2], job.topic) && read_text(given[3], job.text) &&
           read_number(given[4], job.qos) && job.qos <= 2;
}

bool run(std::uint32_t instance) {
    Job job{};
    if (!read_job(instance, job)) return false;
    const char* failed = carry_out(job);
    if (failed == nullptr) return true;
    m2mb_atp_msgout(parser, instance, sample::Line().add("#PUBLISH: failed at %s", failed).text());
    return false;
}

// Commands and the broker's events reach a module in one task, which therefore must not wait.
void work(void*) {
    for (std::uint32_t instance;;) {
        if (m2mb_os_q_rx(commands, &instance, M2MB_OS_WAIT_FOREVER) != M2MB_OS_SUCCESS) return;
        m2mb_atp_release(parser, instance, run(instance) ? M2MB_ATP_OK : M2MB_ATP_ERROR, 0);
    }
}

void on_command(M2MB_ATP_T*, std::uint32_t event, std::uint32_t, const void* data, void*) {
    if (event != M2MB_ATP_COMMAND) return;
    const std::uint32_t instance = *static_cast<const std::uint16_t*>(data);
    if (m2mb_os_q_tx(commands, &instance, M2MB_OS_NO_WAIT, 0) != M2MB_OS_SUCCESS) {
        m2mb_atp_release(parser, instance, M2MB_ATP_ERROR, 0);
    }
}

// A file that is of no use leaves the store without authorities, and every connect then fails.
void take_authorities() {
    const int file = m2mb_fs_open("/mod/ca.pem", M2MB_O_RDONLY);
    uses_tls = file >= 0;
    if (!uses_tls) return;
    const int size = m2mb_fs_read(file, buffer, sizeof buffer);
    m2mb_fs_close(file);
    const M2MB_SSL_BYTES_T certificates{buffer, static_cast<std::uint32_t>(size)};
    if (size <= 0 || size == sizeof buffer ||
        m2mb_ssl_cert_store(M2MB_SSL_CA_LIST, {.ca_list = {1, {&certificates}}}, kAuthorities) !=
            0) {
        TRACE(ERROR, "/mod/ca.pem is of no use");
        m2mb_ssl_cert_delete(M2MB_SSL_CA_LIST, kAuthorities);
    }
}

}  // namespace

void module_main() {
    constexpr std::uint32_t kPriority = 210, kStackSize = 8192, kInstances = 5;
    take_authorities();
    commands = m2mb::make_queue("commands", 1, kInstances * sizeof(std::uint32_t));
    context_events = m2mb::make_semaphore("context");
    broker_events = m2mb::make_semaphore("broker");
    const bool is_ready =
        commands != nullptr && context_events != nullptr && broker_events != nullptr &&
        m2mb_info_init(&info) == m2mb::kDone &&
        m2mb_pdp_init(&pdp, on_context, nullptr) == m2mb::kDone &&
        m2mb::make_task("publish", kPriority, kStackSize, work, nullptr) != nullptr &&
        m2mb_atp_init(&parser, nullptr, nullptr) == m2mb::kDone &&
        m2mb_atp_register(parser, "#PUBLISH", 0, on_command, nullptr) == m2mb::kDone;
    if (!is_ready) TRACE(ERROR, "no command #PUBLISH");
}
