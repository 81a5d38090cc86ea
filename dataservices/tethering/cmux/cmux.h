// The serial bridge's multiplexer: the basic option of 3GPP TS 27.010 on a stream to the host, with
// three channels that are the serial ports 0x0901 to 0x0903. The module only responds.
//
//     cmux.cpp         configuration, start and end
//     task.cpp         signals and commands, which a task of the user's serves
//     physical.cpp     the host's octets enter and leave here; power saving
//     frames.cpp       octets to frames and back
//     control.cpp      frames that connect and disconnect, and the messages on channel 0
//     connections.cpp  a channel's record, its flow control and its own commands
//     data.cpp         user data in the four convergence layers
//     ports.cpp        the channels as serial ports
//
// Everything runs in that one task, also the calls on the three ports. Other contexts only set its
// signals.
#pragma once

#include <cstdint>

#include "core/buses/sio/sio.h"
#include "core/kernel/signals.h"

enum ds_mux_result : int {
    kDsMuxOk = 0,
    kDsMuxFailed = 1,
    kDsMuxNoRecord = 2,
    kDsMuxBadParameter = 3,
    kDsMuxWrongState = 4,
    kDsMuxFlowControlled = 5,
    kDsMuxClosedDown = 6,
};

inline constexpr std::uint8_t kDsMuxPorts = 3;  // port i carries DLCI i + 1

// ---- Configuration. A field counts when its setter has stored it; else it has this default.

struct ds_mux_config {
    std::uint16_t mask = 0;
    std::uint8_t operating_mode = 0;
    std::uint8_t subset = 0;  // frames for data: 0 UIH, 1 UI, 2 I, which cannot be sent
    std::uint8_t port_speed = 1;
    std::uint16_t frame_size_N1 = 31;
    std::uint16_t response_timer_T1 = 10;  // in 10 ms, as T2
    std::uint8_t re_transmissions_N2 = 3;
    std::uint16_t response_timer_T2 = 30;
    std::uint32_t wake_up_timer_T3 = 10;
    std::uint8_t window_size_k = 2;
};

ds_mux_result ds_mux_set_oprt_mode(std::uint32_t mode, ds_mux_config* config);    // 0
ds_mux_result ds_mux_set_subset(std::uint32_t subset, ds_mux_config* config);     // 0 to 2
ds_mux_result ds_mux_set_port_speed(std::uint32_t speed, ds_mux_config* config);  // 1 to 6
ds_mux_result ds_mux_set_N1(std::uint32_t size, ds_mux_config* config);           // 1 to 32768
ds_mux_result ds_mux_set_T1(std::uint32_t time, ds_mux_config* config);           // 1 to 255
ds_mux_result ds_mux_set_N2(std::uint32_t count, ds_mux_config* config);          // 0 to 100
ds_mux_result ds_mux_set_T2(std::uint32_t time, ds_mux_config* config);           // 2 to 255
ds_mux_result ds_mux_set_T3(std::uint32_t time, ds_mux_config* config);           // 1 to 255
ds_mux_result ds_mux_set_K(std::uint32_t size, ds_mux_config* config);            // 1 to 7

const ds_mux_config* ds_mux_get_cmux_params();  // null while idle

// ---- The task

void ds_mux_powerup();    // before the task starts
void ds_mux_task_init();  // in the task
// Registers the three ports by that function, and their devices with the mapper.
ds_mux_result ds_mux_ext_sio_init(int (*register_driver)(const sio_driver_ops* driver));

// The task waits on this object for the enabled signals. Bit 0 is left to its owner.
kron_signal_t& ds_mux_signal();
std::uint32_t ds_mux_enabled_signals();
// Clears each of these that is still set, the lowest first, and runs its handler.
void ds_mux_handle_signals(std::uint32_t signals);

// ---- Idle, configured, running, idle

enum ds_mux_event : int { kDsMuxStarted = 2, kDsMuxStartFailed = 3, kDsMuxClosed = 5 };

struct ds_mux_client {
    void (*callback)(int event, std::uint32_t unused, void* user_data);
    void* user_data;
};

[[nodiscard]] ds_mux_result ds_mux_passive_init(const ds_mux_config* config);
// Replaces the stream's DTR callback. The stream stays the caller's, who passes on what it
// receives.
[[nodiscard]] ds_mux_result ds_mux_active_init(std::int16_t stream, const ds_mux_client& client);
// As the host can ask for; from any state.
void ds_mux_close_down_mux();

// ---- Data

void ds_mux_update_phys_rx_wmk(dsm_item_type* from_host);  // takes it over
dsm_watermark_type* ds_mux_phy_get_rx_wmk();               // null while idle
bool ds_mux_phys_is_open();

dsm_item_type* ds_mux_logical_get_rx_item(std::uint8_t dlci);  // null when none waits

// Received data lies in the few items of the host's port, which reads nothing while all are in use,
// not even the frame that would end a wait. This moves data that has to wait out of them, if there
// is room.
void ds_mux_set_aside(dsm_item_type** packet);
