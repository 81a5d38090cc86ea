#include "core/services/diag/diagcomm/io.h"

#include <initializer_list>
#include <utility>

#include "core/debugtools/err.h"
#include "core/services/diag/diagcomm/socket.h"
#include "core/services/diag/signals/diag_signals.h"
#include "core/services/msg/msg.h"

namespace {

constexpr std::uint8_t kFrameEnd = 0x7E;

diagcomm_io_conn ports[3][2];  // by channel and side

template <diagcomm_channel kChannel, diagcomm_side kSide>
void receive(dsm_item_type* packet) {
    dsm_enqueue(&ports[kChannel][kSide].received, &packet);
    diagcomm_io_notify_rx(ports[kChannel][kSide]);
}
constexpr sio_receive_callback kReceivers[3][2] = {
    {receive<kDiagData, kDiagPeripheralSide>, receive<kDiagData, kDiagHostSide>},
    {receive<kDiagControl, kDiagPeripheralSide>, receive<kDiagControl, kDiagHostSide>},
    {receive<kDiagCommand, kDiagPeripheralSide>, receive<kDiagCommand, kDiagHostSide>},
};

void diagcomm_io_set_open_params(sio_open_type& record, diagcomm_side side) {
    const bool is_host = side == kDiagHostSide;
    record.stream_mode = 3;
    record.rx_bitrate = record.tx_bitrate = 17;
    record.tail_char_used = is_host;
    record.tail_char = is_host ? kFrameEnd : 0;
    record.tx_flow = 1;
    record.rx_flow = is_host ? 1 : 4;
}

// A USB port that holds data answers kSioDtrGet also without a host; others know only that.
bool has_host(diagcomm_io_conn& port) {
    std::uint8_t on = 0;
    if (diagcomm_io_ioctl(port, kSioDtrGetNow, &on) != 0) diagcomm_io_ioctl(port, kSioDtrGet, &on);
    return on != 0;
}

void read_dtr(void* argument) {
    auto& port = *static_cast<diagcomm_io_conn*>(argument);
    diagcomm_io_set_connected(port, has_host(port));
    MSG(kMsgMedium, "port type %u, connected %u, told by thread 0x%x", port.type,
        unsigned{port.connected}, err_word(kron_thread_get_id()));
}

// An item a datagram.
int send_datagrams(diagcomm_io_conn& port, dsm_item_type* packet) {
    int result = 0;
    for (; packet != nullptr; packet = dsm_free_buffer(packet)) {
        if (packet->used == 0 || result != 0) continue;
        if (diagcomm_io_udp_send(port, packet->data_ptr, packet->used) < 0) result = kDiagIoNotSent;
    }
    return result;
}

dsm_item_type* take_datagram(diagcomm_io_conn& port) {
    dsm_item_type* packet = nullptr;
    const Lock lock(port.mutex);
    const std::uint32_t length = port.socket.pending.exchange(0);
    if (length != 0) {
        dsm_pushdown_tail_ext(&packet, port.socket.buffer, length, port.parameters.rx_pool);
    }
    return packet;
}

}  // namespace

diagcomm_io_conn& diagcomm_io_get(diagcomm_channel channel, diagcomm_side side) {
    return ports[channel][side];
}

diagcomm_io_conn& diagcomm_io_init(diagcomm_channel channel, diagcomm_side side,
                                   diagdsm_pool receive, diagdsm_pool transmit) {
    diagcomm_io_conn& port = ports[channel][side];
    dsm_queue_init(&port.received, diagdsm_bytes(receive), &port.received_packets);
    dsm_queue_init(&port.sent, diagdsm_bytes(transmit), &port.sent_packets);
    port.parameters.rx_pool = &diagdsm_get(receive);
    port.record.rx_queue = &port.received;
    port.record.tx_queue = &port.sent;
    port.record.rx_func = kReceivers[channel][side];
    port.record.open_param = &port.parameters;
    diagcomm_io_set_open_params(port.record, side);
    port.type = kDiagIoStream;
    return port;
}

void diagcomm_io_set_port(diagcomm_io_conn& port, sio_port_id id) { port.record.port_id = id; }

bool diagcomm_io_open(diagcomm_io_conn& port) {
    if (port.type == kDiagIoSocket) return diagcomm_socket_open(port) == 0;
    if (port.type != kDiagIoStream || port.record.port_id == 0) return false;
    port.stream = sio_open(&port.record);
    if (!port.is_open()) return false;
    for (const std::uint32_t command : {kSioInboundFlowOn, kSioCdOn, kSioDtrOn, kSioRiOff}) {
        diagcomm_io_ioctl(port, command, nullptr);
    }
    return true;
}

void diagcomm_io_conn_changed(diagcomm_io_conn& port) {
    if (port.type != kDiagIoStream) return;
    sio_line_callback callback{read_dtr, &port};
    diagcomm_io_ioctl(port, kSioDtrNotify, &callback);
    read_dtr(&port);
}

void diagcomm_io_close(diagcomm_io_conn& port) {
    diagcomm_io_set_connected(port, false);
    std::int16_t stream;
    {
        const Lock lock(port.mutex);
        diagcomm_socket_close(port);
        stream = std::exchange(port.stream, SIO_NO_STREAM_ID);
    }
    if (stream == SIO_NO_STREAM_ID) return;
    sio_close(stream, nullptr);
    dsm_empty_queue(&port.received);
    dsm_empty_queue(&port.sent);
}

int diagcomm_io_ioctl(diagcomm_io_conn& port, std::uint32_t command, void* parameter) {
    return port.stream != SIO_NO_STREAM_ID ? sio_ioctl(port.stream, command, parameter) : -1;
}

int diagcomm_io_transmit(diagcomm_io_conn& port, dsm_item_type* packet) {
    if (packet == nullptr) return kDiagIoNothing;
    const Lock lock(port.mutex);
    if (!diagcomm_io_status(port)) {
        dsm_free_packet(&packet);
        return kDiagIoNotSent;
    }
    if (port.type == kDiagIoSocket) return send_datagrams(port, packet);
    sio_transmit(port.stream, packet);
    return 0;
}

dsm_item_type* diagcomm_io_dequeue(diagcomm_io_conn& port) {
    return port.type == kDiagIoSocket ? take_datagram(port) : dsm_dequeue(&port.received);
}

std::uint32_t diagcomm_io_rx_count(const diagcomm_io_conn& port) {
    if (port.type == kDiagIoSocket) return port.socket.pending != 0;
    return port.received.queue == nullptr ? 0 : q_cnt(port.received.queue);
}

bool diagcomm_io_status(const diagcomm_io_conn& port) { return port.is_open() && port.connected; }

void diagcomm_io_flush_tx(diagcomm_io_conn& port, std::uint32_t timeout_ms) {
    if (port.stream == SIO_NO_STREAM_ID) return;
    osal_reset_sigs(&diag_thread, kDiagFlushed);
    sio_flush_tx(port.stream, [] { diag_signal(kDiagFlushed); });
    diag_timed_wait(timeout_ms, kDiagFlushed);
}

void diagcomm_io_set_connected(diagcomm_io_conn& port, bool is_there) {
    if (port.connected.exchange(is_there) == is_there) return;
    if (port.on_connection != nullptr) port.on_connection();
}

void diagcomm_io_notify_rx(diagcomm_io_conn& port) {
    if (port.on_received != nullptr) port.on_received();
}
