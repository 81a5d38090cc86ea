// The port between the host's tool and the diagnostic service. For the diagnostic task.
#pragma once

#include <cstdint>

#include "core/buses/sio/sio.h"
#include "core/services/diag/diagbuf/encoder.h"

// Makes the port known to the encoders. No stream is open yet.
void diagcomm_sio_init();

// Tells the device mapper the outcome. A stream that is open is closed first.
bool diagcomm_sio_open(sio_port_id port);
// In its place: the server of service 4097, instance 2, of the message router.
bool diagcomm_udp_open();
// Waits up to 400 ms for what is on its way, and tells the device mapper.
void diagcomm_sio_close();

// The host came or went: frees what nobody reads any more. Returns whether it is there.
bool diagcomm_sio_conn_changed();

// For the forwarding task: frees its buffers that were meant for a host that has gone.
void diagcomm_sio_drop_forwarded();

// Received bytes, or null. The caller frees them.
dsm_item_type* diagcomm_sio_get_rx();

// Packets of each kind that met an empty pool.
std::uint32_t diagcomm_sio_drop_count(diagbuf_lane lane);
void diagcomm_sio_reset_counts();

// Event 2618: how much was lost so far. `percentage` is that of the output ring.
void diagcomm_report_drops(std::uint8_t percentage, std::uint8_t port_kind);
