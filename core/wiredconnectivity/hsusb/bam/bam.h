// Data that reaches the host without the processor: from the trace block's BAM (the peer) through
// a pipe of the controller's BAM into an endless transfer of the trace port.
//
//     pipes.cpp    the controller's BAM, the FIFOs and the connections
//     peer.cpp     the trace block's BAM
//     machine.cpp  the state machine that takes the pipes along with the bus
//
// Callers hold the giant lock, but for posting an event. A failure of the controller's BAM is
// fatal. "Uplink" is from the host, through a producer pipe; "downlink" to it, through a consumer
// pipe.
#pragma once

#include <cstdint>

#include "core/mproc/bam/bam.h"
#include "platform/usb/usb.h"

inline constexpr std::uint16_t kHsuModemPort = 513;  // may have a connection, which has no pipes
inline constexpr std::uint16_t kHsuTracePort = 532;
inline constexpr std::uint8_t kHsuNoPipe = 255;

// It belongs to the port's driver, and stays where it is.
struct hsu_bam_connection {
    std::uint16_t port = 0;
    cdc_function* function = nullptr;
    bam_pipe_callback on_event = nullptr;
    void* context = nullptr;
    bool is_in_bam_mode = false;
    bool is_enabled = false;  // the function
    bool is_running = false;  // the endless transfer

    std::uint8_t producer_index = kHsuNoPipe;
    std::uint8_t consumer_index = kHsuNoPipe;
    bam_pipe_handle producer_pipe = nullptr;
    bam_pipe_handle consumer_pipe = nullptr;
    bam_pipe_config config;
    std::uint32_t peer_index = 0;
};

// ---- One connection

int hsu_al_bam_init();                                          // 1; again it changes nothing
int hsu_al_bam_allocate_pipes(hsu_bam_connection* connection);  // 1
void hsu_al_bam_init_pipes_for_ipa_and_bam(hsu_bam_connection* connection);
void hsu_al_bam_pipe_enable(hsu_bam_connection* connection, bool uplink, bool downlink);
void hsu_al_bam_pipe_disable(hsu_bam_connection* connection, bool uplink, bool downlink);
void hsu_al_bam_pipe_disable_and_deinit(hsu_bam_connection* connection);  // the last ends the BAM

// `on_event` hears of data that comes into the empty pipe.
void hsu_al_bam_register_wakeup_event(hsu_bam_connection* connection);
void hsu_al_bam_unregister_wakeup_event(hsu_bam_connection* connection);

// Nothing happens for null.
void hsu_al_bam_dbm_ep_init(const hsu_bam_connection* connection);
void hsu_al_bam_dbm_ep_reset(const hsu_bam_connection* connection);
bool hsu_al_bam_start_endless_transfer(hsu_bam_connection* connection);  // false: suspended
void hsu_al_bam_stop_endless_transfer(hsu_bam_connection* connection);

// ---- All connections

void hsu_al_bam_reset();  // leaves the pipes empty and disabled
void hsu_al_bam_utils_enable_all_pipes(bool uplink, bool downlink);
void hsu_al_bam_utils_disable_all_pipe(bool uplink, bool downlink);
void hsu_al_bam_utils_reset_and_enable(bool uplink, bool downlink);  // both must be set
int hsu_al_bam_utils_are_DL_pipes_empty();  // the trace port never counts as empty
void hsu_al_bam_utils_print_all_pipe();
void hsu_al_bam_utils_peer_all_pipe_enable();
void hsu_al_bam_utils_peer_all_pipe_disable();
void hsu_al_bam_enable_read_write_infinite_dbgss_bam_ep();
// Of the downlink: no connection has an uplink pipe.
void hsu_al_bam_utils_start_all_transfers();
void hsu_al_bam_utils_stop_all_transfers();

// ---- For the trace driver. 0 is success.

// Called when the trace port is first enabled in BAM mode, and must be there by then. It ends in
// the next two.
using hsu_bam_trace_connect = int (*)(const bam_pipe_config* config, std::uint32_t* pipe_index);
void hsu_al_bam_register_trace_connect(hsu_bam_trace_connect connect);

int hsu_al_bam_peer_init();
int hsu_al_bam_peer_pipe_connect(const bam_pipe_config* config, bam_pipe_handle* pipe,
                                 std::uint32_t* pipe_index);
int hsu_al_bam_peer_pipe_enable();  // 1 without a pipe, as the next
int hsu_al_bam_peer_pipe_disable();
int hsu_al_bam_peer_reset();
int hsu_al_bam_peer_deinit();

// ---- The state machine. It runs in the adaptation task.

enum hsu_bam_sm_state : std::uint8_t {
    FLOW_ENABLED_STATE = 1,
    FLOW_DISABLED_FROM_FORCE_SHUTDOWN = 3,
    ENUMERATION_WITH_AP = 5,
    FLOW_DISABLED_FROM_SUSPEND = 7,
    BOOTUP_FLOW_DISABLED = 9,
};

// The upper half is the class.
enum hsu_bam_sm_event : std::uint32_t {
    HSU_HOST_READY_RISE_EVT = 0x1'0001,
    HSU_HOST_READY_FALL_EVT = 0x1'0002,
    HSU_BUS_SUSPEND_EVT = 0x2'0003,
    HSU_BUS_RESUME_EVT = 0x2'0004,
    HSU_BUS_RESET_EVT = 0x2'0005,
    HSU_BUS_CONFIGURED_EVT = 0x2'0006,
    HSU_TIMER_EVT = 0x4'0009,
};

void hsu_no_ecm_bam_sm_init();
void hsu_no_ecm_bam_sm_notify_host_ready(std::uint32_t ready);
void hsu_bam_sm_post_event(std::uint32_t event);  // one that does not fit the state is discarded
void hsu_bam_sm_set_device_ready_cb(void (*callback)(bool is_ready, void* argument),
                                    void* argument);
void hsu_bam_sm_note_connection();  // from now on there are pipes to look after
hsu_bam_sm_state hsu_bam_sm_get_state();
