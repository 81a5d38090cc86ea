#include "core/services/diag/diagcomm/io.h"

#include <initializer_list>

#include "core/services/diag/signals/diag_signals.h"

void diagcomm_io_init(diagcomm_io_conn& port, diagdsm_pool receive, diagdsm_pool transmit) {
    dsm_queue_init(&port.received, diagdsm_bytes(receive), &port.received_packets);
    dsm_queue_init(&port.sent, diagdsm_bytes(transmit), &port.sent_packets);
    port.parameters.rx_pool = &diagdsm_get(receive);
    port.record.rx_queue = &port.received;
    port.record.tx_queue = &port.sent;
    port.record.open_param = &port.parameters;
    port.type = kDiagIoStream;
}

bool diagcomm_io_open(diagcomm_io_conn& port) {
    if (port.type != kDiagIoStream || port.record.port_id == 0) return false;
    port.stream = sio_open(&port.record);
    if (!port.is_open()) return false;
    for (const std::uint32_t command : {kSioInboundFlowOn, kSioCdOn, kSioDtrOn, kSioRiOff}) {
        diagcomm_io_ioctl(port, command, nullptr);
    }
    return true;
}

void diagcomm_io_close(diagcomm_io_conn& port) {
    port.connected = false;
    if (!port.is_open()) return;
    sio_close(port.stream, nullptr);
    port.stream = SIO_NO_STREAM_ID;
    dsm_empty_queue(&port.received);
    dsm_empty_queue(&port.sent);
}

int diagcomm_io_ioctl(diagcomm_io_conn& port, std::uint32_t command, void* parameter) {
    return port.is_open() ? sio_ioctl(port.stream, command, parameter) : -1;
}

int diagcomm_io_transmit(diagcomm_io_conn& port, dsm_item_type* packet) {
    if (!diagcomm_io_status(port)) {
        dsm_free_packet(&packet);
        return kDiagIoNotSent;
    }
    sio_transmit(port.stream, packet);
    return 0;
}

dsm_item_type* diagcomm_io_dequeue(diagcomm_io_conn& port) { return dsm_dequeue(&port.received); }

std::uint32_t diagcomm_io_rx_count(const diagcomm_io_conn& port) {
    return port.received.queue == nullptr ? 0 : q_cnt(port.received.queue);
}

bool diagcomm_io_status(const diagcomm_io_conn& port) { return port.is_open() && port.connected; }

void diagcomm_io_flush_tx(diagcomm_io_conn& port, std::uint32_t timeout_ms) {
    if (!port.is_open()) return;
    osal_reset_sigs(&diag_thread, kDiagFlushed);
    sio_flush_tx(port.stream, [] { diag_signal(kDiagFlushed); });
    diag_timed_wait(timeout_ms, kDiagFlushed);
}
