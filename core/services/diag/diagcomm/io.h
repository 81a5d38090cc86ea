// Ports of the diagnostic service: one record each, whatever lies below. Each of the three channels
// has a side towards the host and one towards the modem; of the host's, only data is in use.
#pragma once

#include <atomic>
#include <cstdint>

#include "core/buses/sio/sio.h"
#include "core/kernel/static_mutex.h"
#include "core/mproc/ipc_router/nsocket.h"
#include "core/services/diag/diagcomm/pools.h"

enum diagcomm_io_type : std::uint8_t { kDiagIoStream = 0, kDiagIoSocket = 2, kDiagIoNone = 255 };
enum diagcomm_channel : std::uint8_t { kDiagData, kDiagControl, kDiagCommand };
enum diagcomm_side : std::uint8_t { kDiagPeripheralSide, kDiagHostSide };

struct diagcomm_socket {
    bool is_server = false;  // answers who wrote last; a client waits for its server at the open
    bool receives = true;
    bool has_no_timeout = false;
    std::uint32_t service = 4097, instance = 2;
    std::uint32_t buffer_size = 16'000;

    int descriptor = -1;
    ipc_socket_address peer{};
    std::uint8_t* buffer = nullptr;
    std::atomic<std::uint32_t> pending = 0;  // bytes of the buffer that nobody has taken
};

struct diagcomm_io_conn {
    diagcomm_io_type type = kDiagIoNone;
    std::atomic<bool> connected = false;  // the far end is there
    // From the tasks of the serial ports and of the sockets. Null ones are skipped.
    void (*on_received)() = nullptr;
    void (*on_connection)() = nullptr;  // `connected` has changed
    void (*on_lost)() = nullptr;        // its socket has failed, and is closed

    StaticMutex mutex;  // keeps a close away from who sends or receives
    std::int16_t stream = SIO_NO_STREAM_ID;
    sio_open_param parameters{};
    sio_open_type record{};
    q_type received_packets, sent_packets;
    dsm_watermark_type received{}, sent{};
    diagcomm_socket socket;

    bool is_open() const { return stream != SIO_NO_STREAM_ID || socket.descriptor >= 0; }
};

inline constexpr int kDiagIoNothing = -1;
inline constexpr int kDiagIoNotSent = -5;

// One of the six, set up as a serial port. The queues' marks are those of the pools.
diagcomm_io_conn& diagcomm_io_get(diagcomm_channel channel, diagcomm_side side);
diagcomm_io_conn& diagcomm_io_init(diagcomm_channel channel, diagcomm_side side,
                                   diagdsm_pool receive, diagdsm_pool transmit);
void diagcomm_io_set_port(diagcomm_io_conn& port, sio_port_id id);

bool diagcomm_io_open(diagcomm_io_conn& port);
// After the open of a serial port: it is connected while the far end drives DTR.
void diagcomm_io_conn_changed(diagcomm_io_conn& port);
void diagcomm_io_close(diagcomm_io_conn& port);
int diagcomm_io_ioctl(diagcomm_io_conn& port, std::uint32_t command, void* parameter);
// Takes the packet over, from any thread. 0, or one of the two results above.
int diagcomm_io_transmit(diagcomm_io_conn& port, dsm_item_type* packet);
dsm_item_type* diagcomm_io_dequeue(diagcomm_io_conn& port);
std::uint32_t diagcomm_io_rx_count(const diagcomm_io_conn& port);  // packets
bool diagcomm_io_status(const diagcomm_io_conn& port);             // it can carry data

// In the diagnostic task: waits until all has left, but not longer than that.
void diagcomm_io_flush_tx(diagcomm_io_conn& port, std::uint32_t timeout_ms);

// ---- For the transports

void diagcomm_io_set_connected(diagcomm_io_conn& port, bool is_there);
void diagcomm_io_notify_rx(diagcomm_io_conn& port);
