// The task "mqtt", and one round of it.
#include "core/kernel/time_counts.h"
#include "dataservices/netservice/mqtt/engine.h"
#include "dataservices/netservice/mqtt/mqtt.h"
#include "dataservices/netservice/start/start.h"

using namespace mqtt;

namespace {

constexpr std::uint32_t kPriority = 50;
constexpr std::uint32_t kStackPollMs = 10;
constexpr std::uint32_t kRoundPauseMs = 500;
constexpr int kSelectMs = 3000;
constexpr std::int32_t kLockPatience = 10 * kKronCountsPerMs;
constexpr std::uint32_t kGreetingPatienceS = 60;
// For a broker that takes nothing more while the last packets wait. Behind a gap of two minutes,
// TCP may need another one until it tries again.
constexpr std::uint64_t kLongestTermination = net::ticks_of_ms(300'000);

struct Sets {
    dxi_fdset read, write, exceptions;
};

void mqtt_process_conn_err(Connection& conn) {
    int error = 0;
    const int result = dxi_getsockopt(conn.stream.socket, sock::kSocketLevel, sock::kPendingError,
                                      &error, sizeof error);
    MQTT_LOG(kMsgHigh, "%s: dxi_getsockopt(): returned %d (sock_err %d) for conn %p\n", result,
             error, &conn);
    if (error != 0 && error != sock::kWouldBlock && error != sock::kInProgress) set_dying(conn);
}

bool has_terminated(const Connection& conn) {
    if (conn.users != 0 || conn.state < State::kMqttTerminating) return false;
    return conn.state == State::kDying ||
           (!conn.queue.has_unsent() && conn.stream.waiting() == 0) ||
           net::long_ticks() - conn.last_write >= kLongestTermination;
}

// A broker that has taken a connect in the background, and does not go on with it.
bool is_unanswered(const Connection& conn) {
    const std::uint32_t given = conn.config.connect_timeout_s;
    const std::uint32_t patience =
        conn.state == State::kMqttConnecting && given != 0 ? given : kGreetingPatienceS;
    return conn.state >= State::kSslConnecting && conn.state <= State::kMqttConnecting &&
           net::long_ticks() - conn.last_write >= patience * net::kTicksPerSecond;
}

// Every step may call back, after which the connection may have ended or be a caller's.
void serve(Connection& conn, const Sets& ready) {
    const auto is_in = [&](const dxi_fdset& set) {
        return !conn.is_with_caller && conn.state < State::kDying &&
               dxi_fd_isset(conn.stream.socket, &set) == 1;
    };
    if (conn.is_with_caller || conn.state == State::kDormant) return;
    if (conn.state < State::kMqttConnecting) {
        mqtt_conn_establish(conn);
    } else {
        announce(conn, conn.subscriptions);
        conn.has_unread = is_in(ready.read) && !mqtt_process_conn_rx(conn);
        // Also when the socket is full: that is when the keep-alive has to notice a dead broker.
        if (!conn.is_with_caller) mqtt_process_conn_tx(conn);
        if (is_in(ready.exceptions) && !is_in(ready.read)) mqtt_process_conn_err(conn);
    }
    if (conn.is_with_caller) return;
    if (has_terminated(conn)) destroy(conn);
    if (is_unanswered(conn)) set_dying(conn);
    if (conn.state == State::kDying) close_dying(conn);
    if (conn.state == State::kDying && has_listener(conn)) tell(conn, kLost);
}

}  // namespace

void mqtt_engine_run() {
    Hold served[sock::kSetSize];  // more than there are clients
    unsigned count = 0;
    Sets sets{};
    {
        const Locked lock(g_engine.list_mutex);
        for (Connection* conn = g_engine.first; conn && count < std::size(served);
             conn = conn->next) {
            served[count++] = conn;
            if (conn->is_with_caller || conn->state == State::kDying) continue;
            for (dxi_fdset* set : {&sets.read, &sets.write, &sets.exceptions}) {
                dxi_fd_set(conn->stream.socket, set);
            }
        }
    }
    if (sets.read.count != 0) dxi_select(&sets.read, &sets.write, &sets.exceptions, kSelectMs);
    for (const Hold& conn : std::span(served, count)) {
        if (mqtt_mutex_lock_timed(conn->mutex, kLockPatience) != 0) continue;
        serve(*conn, sets);
        mqtt_mutex_unlock_plain(conn->mutex);
    }
}

int mqtt_init() {
    g_engine.signal = mqtt_sig_create();
    if (g_engine.signal == nullptr) return -1;
    g_engine.list_mutex = mqtt_mutex_create();
    if (g_engine.list_mutex != nullptr) return 0;
    mqtt_sig_destroy(std::exchange(g_engine.signal, nullptr));
    return -1;
}

void mqtt_task(void (*ready)()) {
    // Before it is ready, so that the first module finds them.
    kron_dxi_register(dxi::kMqttIds, mqtt_dxi_dispatch);
    kron_dxi_register(dxi::kMoreMqttIds, mqtt_dxi_dispatch);
    ready();
    mqtt_sig_wait_work(g_engine.signal, kForever);
    while (!net::is_up()) net_sleep_ms(kStackPollMs);
    kron_thread_set_priority(mqtt_task_self(), kPriority);
    for (;;) {
        while (g_engine.first == nullptr) mqtt_sig_wait_work(g_engine.signal, kForever);
        mqtt_engine_run();
        net_sleep_ms(kRoundPauseMs);
    }
}
