// Ports of the diagnostic service: one record each, whatever lies below.
#pragma once

#include <atomic>
#include <cstdint>

#include "core/buses/sio/sio.h"
#include "core/services/diag/diagcomm/pools.h"

enum diagcomm_io_type : std::uint8_t { kDiagIoStream = 0, kDiagIoNone = 255 };

struct diagcomm_io_conn {
    diagcomm_io_type type = kDiagIoNone;
    std::atomic<bool> connected = false;  // the far end is there
    std::int16_t stream = SIO_NO_STREAM_ID;
    sio_open_param parameters{};
    sio_open_type record{};
    q_type received_packets, sent_packets;
    dsm_watermark_type received{}, sent{};

    bool is_open() const { return stream != SIO_NO_STREAM_ID; }
};

inline constexpr int kDiagIoNotSent = -5;

// The queues' marks are those of the pools.
void diagcomm_io_init(diagcomm_io_conn& port, diagdsm_pool receive, diagdsm_pool transmit);
bool diagcomm_io_open(diagcomm_io_conn& port);
void diagcomm_io_close(diagcomm_io_conn& port);
int diagcomm_io_ioctl(diagcomm_io_conn& port, std::uint32_t command, void* parameter);
// Takes the packet over. 0, or kDiagIoNotSent.
int diagcomm_io_transmit(diagcomm_io_conn& port, dsm_item_type* packet);
dsm_item_type* diagcomm_io_dequeue(diagcomm_io_conn& port);
std::uint32_t diagcomm_io_rx_count(const diagcomm_io_conn& port);  // packets
bool diagcomm_io_status(const diagcomm_io_conn& port);             // it can carry data

// In the diagnostic task: waits until all has left, but not longer than that.
void diagcomm_io_flush_tx(diagcomm_io_conn& port, std::uint32_t timeout_ms);
