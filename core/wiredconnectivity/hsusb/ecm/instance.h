// The one instance of the network function. All of it is touched under the giant lock.
#pragma once

#include <array>
#include <optional>
#include <span>

#include "core/buses/sio/sio.h"
#include "core/mproc/bam_dmux/bam_dmux.h"
#include "core/wiredconnectivity/hsusb/config/config.h"
#include "core/wiredconnectivity/hsusb/ecm/ecm.h"
#include "core/wiredconnectivity/hsusb/log/log.h"
#include "core/wiredconnectivity/hsusb/os/os.h"

// The arguments are evaluated even while the log is not made, since HSU_LOG ends in a plain
// function call. transmit.cpp counts inside them.
#define ECM_LOG(...) HSU_LOG(kNetwork0, __VA_ARGS__)

namespace hsu::ecm {

enum class State : std::uint8_t { kFree, kInitialised, kHalfOpen, kConfigured };

// Bits that can be combined. The last name is 0x100 | 0x200 | 0x1000 = 0x1300.
enum Capability : std::uint32_t {
    kLocal = 0x100,
    kWithoutDtr = 0x200,
    kWithoutControl = 0x1000,
    kReadyWhenEnabled = kLocal | kWithoutDtr | kWithoutControl,
};

struct Speed {
    std::uint32_t upstream, downstream;
};

struct Instance {
    cdc_function* function = nullptr;
    State state = State::kFree;
    std::uint32_t capabilities = 0;
    std::array<char, 13> mac{};
    bool is_enabled = false;
    bool host_is_ready = false;
    bool ignores_dtr_drop = false;  // a disable then keeps what waits to be sent
    // Cleared when the modem has no room for a frame; set by enable_inbound_flow, or by
    // start_receiving for a local instance. While it is false, frames that arrive are dropped.
    bool takes_frames = false;      // from the host

    sio_port_id port = 0;
    sio_open_type control;
    sio_line_callback dtr_changed{};
    sio_filter_callback filter_changed{};

    bam_dmux_handle modem = nullptr;
    // Called before the forwarding code takes the giant lock. The buffer stays taken until it
    // comes back through hsu_al_ecm_rx_buffer_release, and no new batch is read while one is
    // missing.
    void (*local_receive)(void* frame, std::uint32_t length) = nullptr;
    // Gets the packet pointer of a frame that was sent or dropped, not the pointer to its data.
    void (*local_release)(void* packet) = nullptr;

    hsu_ecm_statistics statistics{};

    bool is_local() const { return (capabilities & kLocal) != 0; }
    bool is_configured() const { return state == State::kConfigured; }
};
extern Instance g;

// ---- function.cpp

void tell_dtr();
void notify_speed(const Speed& speed);

// ---- receive.cpp

void init_receiving();
void start_receiving();
void stop_receiving();  // the buffers are freed when the last one is back
void hsu_al_ecm_setup_read();
void enable_inbound_flow();
// The span must hold at least one completion, because the status of the last one is looked at
// first.
void hsu_al_ecm_rx_done(std::span<const cdc_completion> reads);
void hsu_al_ecm_rx_buffer_release(void* buffer);

// ---- transmit.cpp

void init_transmitting();
void hsu_al_ecm_tx_data(void* packet, void* data, std::uint32_t length);
void hsu_al_ecm_tx_done(std::span<const cdc_completion> writes);
void send_waiting_frames();
void hand_back_waiting_frames();

// ---- control.cpp

void init_control();
int hsu_al_ecm_encap_command_cb(std::span<const std::uint8_t> command);
void hsu_al_ecm_control_transmit(sio_port_id port, dsm_item_type* packet);
void hsu_al_ecm_encap_resp_comp_cb(int status);
void schedule_responses();
void drop_responses();

}  // namespace hsu::ecm
