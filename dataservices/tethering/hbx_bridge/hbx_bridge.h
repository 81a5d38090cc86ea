// The serial bridge joins host ports (a UART, a USB modem port, a virtual serial device) to the
// modem's AT channels, as the device mapper asks: data, flow control and lines.
//
//     task.cpp         the start, and the commands by which every callback reaches the one task
//     bridges.cpp      the five bridges: opening, forwarding, closing
//     streams.cpp      a stream with its queue; lines from one stream to another
//     channels.cpp     the multiplexer on bridge 0, and its three channels
//     at_commands.cpp  +CMUX and +IPR, which the modem hands over
//     peripheral.cpp   the host's RTS
#pragma once

#include <cstdint>

#include "core/buses/sio/sio.h"

// What lies above this layer. Set before the start; null ones are skipped.
struct hbx_bridge_hooks {
    std::uint8_t (*ico_get_hw_variant)();
    int (*fota_stat_boot_check)();
    bool (*m2m_pcx_at_open)();
    int (*m2m_pcx_at_send_cmd)(const char* line, char* answer, std::uint32_t size);
};
extern hbx_bridge_hooks hbx_bridge_above;

void hbx_bridge();                    // start-up row
[[noreturn]] void hbx_bridge_task();  // start-up row

// `*stream` gets the address of the host stream's id; null when the port is not bridged.
void hbx_bridge_sio_find_port(sio_port_id port, std::int16_t** stream);
// From now on +IPR reads and sets the rate of this port.
void hbx_bridge_sio_save_stream(sio_port_id port);

// Between the modem's channels and the numbers, 6 to 11, by which its services name them. 0: none.
std::uint32_t hbx_bridge_app_smd_to_idx(sio_port_id smd_port);
sio_port_id hbx_bridge_idx_to_modem_smd(std::uint32_t index);
