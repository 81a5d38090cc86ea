#include "core/services/diag/diagcomm/socket.h"

#include <algorithm>
#include <array>
#include <utility>

#include "core/debugtools/err.h"
#include "core/services/diag/heaps/diag_heaps.h"
#include "core/services/diag/osal/osal.h"
#include "core/services/msg/msg.h"

namespace {

constexpr int kForever = -1;
constexpr int kSliceMs = 65'535;
constexpr int kPollMs = 100;
constexpr std::uint32_t kTimeoutMs = 5000;
constexpr std::uint32_t kBackOffMs = 10;
constexpr std::uint32_t kBackOffSignal = 0x100000;

std::array<diagcomm_io_conn*, 6> table;  // a port keeps its place
std::atomic<std::size_t> table_count = 0;
osal_thread thread;
timer_type back_off_timer;

// Closed with its owner, unless it is given up.
struct Socket {
    int descriptor = nsocket(kFamilyIpc, kSocketDatagram);
    ~Socket() {
        if (descriptor >= 0) nclose(descriptor);
    }
    bool set(int level, int option, std::uint32_t value) const {
        return nsetsockopt(descriptor, level, option, &value, sizeof value) == 0;
    }
};

bool wait_for_server(const diagcomm_socket& wanted, int left_ms, ipc_socket_address* address) {
    const Socket notices;
    if (nsetsockopt(notices.descriptor, kRouterLevel, kRouterControl, nullptr, 0) != 0 ||
        !notices.set(kRouterLevel, kRouterControlService, wanted.service)) {
        MSG_ERROR("no socket to wait for service %u", wanted.service);
        return false;
    }
    while (ngetaddrinfo(wanted.service, wanted.instance, address) <= 0) {
        const int slice = left_ms == kForever ? kSliceMs : std::min(left_ms, kSliceMs);
        ipc_poll_entry entry{notices.descriptor, 0};
        const int ready = slice == 0 ? -1 : npoll(&entry, 1, slice);
        if (ready < 0) {
            MSG_ERROR("service %u has not come, %d ms left", wanted.service, left_ms);
            return false;
        }
        if (ready == 0 && left_ms != kForever) left_ms -= slice;
        std::uint8_t notice[20];
        while (nrecv(notices.descriptor, notice, sizeof notice, kReceiveNoWait) > 0) continue;
    }
    MSG(kMsgHigh, "service %u is at node %u, port %u", wanted.service, address->node,
        address->port);
    return true;
}

// ---- The thread

// The socket's result, or 1 when somebody has closed it meanwhile.
int read(diagcomm_io_conn& port) {
    const Lock lock(port.mutex);
    diagcomm_socket& socket = port.socket;
    if (socket.descriptor < 0) return 1;
    std::uint32_t length = sizeof socket.peer;
    const int result = nrecvfrom(socket.descriptor, socket.buffer, socket.buffer_size,
                                 kReceiveNoWait, &socket.peer, &length);
    if (result > 0) socket.pending = result;
    return result;
}

void serve(diagcomm_io_conn& port) {
    if (port.socket.pending != 0) {
        osal_timed_wait(&thread, kBackOffSignal, &back_off_timer, kBackOffMs);
        osal_reset_sigs(&thread, kBackOffSignal);
        return;
    }
    const int result = read(port);
    if (result > 0) return diagcomm_io_notify_rx(port);
    if (result < 0) MSG_ERROR("the socket of service %u has failed", port.socket.service);
    diagcomm_io_close(port);
    if (port.on_lost != nullptr) port.on_lost();
}

void receive_once() {
    std::array<ipc_poll_entry, table.size()> entries;
    std::array<diagcomm_io_conn*, table.size()> ports;
    std::uint32_t count = 0;
    for (diagcomm_io_conn* port : std::span(table).first(table_count)) {
        if (port->socket.descriptor < 0 || !port->socket.receives) continue;
        entries[count] = {port->socket.descriptor, 0};
        ports[count++] = port;
    }
    const bool has_failed = npoll(entries.data(), count, kPollMs) < 0;
    for (std::uint32_t i = 0; i < count; ++i) {
        // The one that has failed fails alone, too.
        if (has_failed ? npoll(&entries[i], 1, 0) != 0 : entries[i].ready != 0) serve(*ports[i]);
    }
}

void diagcomm_udp_rx_start() {
    const osal_thread_params parameters{
        .stack_size = 4096,
        .entry =
            [](void*) {
                osal_wait_start_sig(&thread);
                if (osal_def_timer(&back_off_timer, &thread, kBackOffSignal) != 0) {
                    ERR_FATAL("diag", __LINE__, 0, 0, 0);
                }
                for (;;) receive_once();
            },
        .argument = nullptr,
        .name = "diagcomm_udp",
        .priority = 5,
        .task_name = "diagcomm_udp",
        .reserved = {},
    };
    if (osal_create_thread(&thread, &parameters) != 0) ERR_FATAL("diag", __LINE__, 0, 0, 0);
}

void diagcomm_socket_start(const diagcomm_io_conn& port) {
    static bool is_started = false;
    if (port.socket.receives && !std::exchange(is_started, true)) diagcomm_udp_rx_start();
}

bool join(const Socket& made, const diagcomm_socket& socket) {
    if (!socket.has_no_timeout && !made.set(kSocketLevel, kSocketReceiveTimeout, kTimeoutMs)) {
        return false;
    }
    if (!socket.is_server) return nconnect(made.descriptor, &socket.peer, sizeof socket.peer) == 0;
    const ipc_socket_address name{kFamilyIpc, kIpcService, socket.service, socket.instance, 0,
                                  0,          {}};
    return nbind(made.descriptor, &name, sizeof name) == 0;
}

}  // namespace

int diagcomm_socket_open(diagcomm_io_conn& port) {
    const bool has_place = std::ranges::count(table, &port) != 0;
    if (!has_place && table_count == table.size()) {
        MSG_ERROR("no place for a seventh socket");
        return kDiagSocketNoPlace;
    }
    diagcomm_socket& socket = port.socket;
    if (!socket.is_server && !wait_for_server(socket, kForever, &socket.peer))
        return kDiagIoNotSent;
    Socket made;
    if (made.descriptor < 0 || !join(made, socket)) return kDiagIoNotSent;
    if (socket.buffer == nullptr && socket.receives) {
        socket.buffer = static_cast<std::uint8_t*>(diag_aux_malloc(socket.buffer_size));
        if (socket.buffer == nullptr) return kDiagIoNotSent;
    }

    socket.descriptor = std::exchange(made.descriptor, -1);
    diagcomm_io_set_connected(port, true);
    if (!has_place) {
        table[table_count] = &port;
        ++table_count;
    }
    diagcomm_socket_start(port);
    return 0;
}

bool diagcomm_socket_probe(const diagcomm_io_conn& port) {
    ipc_socket_address address;
    return wait_for_server(port.socket, kTimeoutMs, &address);
}

int diagcomm_io_udp_send(diagcomm_io_conn& port, const void* data, std::uint32_t length) {
    const diagcomm_socket& socket = port.socket;
    if (!socket.is_server) return nsend(socket.descriptor, data, length, 0);
    return nsendto(socket.descriptor, data, length, 0, &socket.peer, sizeof socket.peer);
}

void diagcomm_socket_close(diagcomm_io_conn& port) {
    if (port.socket.descriptor >= 0) nclose(std::exchange(port.socket.descriptor, -1));
    port.socket.pending = 0;
}
