// Virtual serial devices: what the module's AT parser writes into device n comes out of SIO port
// 0x1C00 + n, which the serial bridge joins to the modem's AT channel n, and back.
//
// Any task may call; devices are 0 to 4.
#pragma once

#include <cstdint>

#include "core/buses/sio/sio.h"

inline constexpr std::uint32_t kVsdDevices = 5;

// Towards the modem. The number of bytes taken.
std::uint32_t m2m_vsd_rx_usr_data(std::uint32_t device, const void* buffer, std::uint32_t length);
std::uint32_t m2m_vsd_get_pool_free_size(std::uint32_t device);  // bytes that would be taken now

// From the modem. The number of bytes copied, 0 when none wait.
std::uint32_t m2m_vsd_tx_usr_data(std::uint32_t device, void* buffer, std::uint32_t maximum);
// The same, and they still wait.
std::uint32_t m2m_vsd_peek_usr_data(std::uint32_t device, void* buffer, std::uint32_t maximum);

// Called in the task of the ports with the device number whenever more output waits. 0 on failure,
// as for the next two.
using m2m_vsd_tx_callback = void (*)(std::uint32_t device);
int m2m_vsd_register_tx_cb(std::uint32_t device, m2m_vsd_tx_callback callback);

// Names the port that the device's user sits at: a UART, 0x0101 or 0x0102, whose bit rate is then
// changed through the device's own port, or 0x0201 or 0x021B.
int m2m_vsd_link_phy_dev(std::uint32_t device, sio_port_id port, void* handle);
int m2m_vsd_set_flowctrl(std::uint32_t device, std::uint32_t enable);
// Whether a host's program is there: the modem ends its data mode when it goes. On until told.
void m2m_vsd_set_dtr(std::uint32_t device, bool on);

// Between a device and the index, 6 to 11, by which the modem's AT service names the channel that
// the device is bridged to. Without a bridge: 0 and the index 0, or false.
int m2m_vsd_vsd2smd(std::uint32_t device, std::uint32_t* index);
bool m2m_vsd_smd2vsd(std::uint32_t index, std::uint32_t* device);

// The serial bridge's part, which lies above this layer.
struct m2m_vsd_bridge {
    void (*find_port)(sio_port_id port, std::int16_t** stream);  // null: not bridged
    void (*save_stream)(sio_port_id port);
    std::uint32_t (*smd_to_index)(sio_port_id smd_port);
    sio_port_id (*index_to_smd)(std::uint32_t index);
};
void m2m_vsd_connect_bridge(const m2m_vsd_bridge& bridge);

void m2m_vsd_init();  // registers the ports
