// What the files of the multiplexer know of each other.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "core/kernel/timers.h"
#include "core/services/msg/msg.h"
#include "dataservices/tethering/cmux/frames.h"
#include "platform/bytes/ring.h"

namespace ds_mux {

// The bits of a V.24 status octet.
enum V24 : std::uint8_t { kFc = 0x02, kRtc = 0x04, kRtr = 0x08, kIc = 0x40, kDv = 0x80 };

constexpr bool has_port(std::uint32_t dlci) { return dlci >= 1 && dlci <= kDsMuxPorts; }

// ---- cmux.cpp

enum State : std::uint8_t {
    DS_MUX_STATE_IDLE = 1,
    DS_MUX_STATE_CONFIGURED = 2,
    DS_MUX_STATE_RUNNING = 4,
    DS_MUX_STATE_POWER_SAVE = 6,
    DS_MUX_STATE_WAKING = 8,
};
State mux_state();
void ds_mux_set_mux_state(State state);
void ds_muxi_init();

// ---- task.cpp

enum Signal : std::uint8_t {
    kCommandSignal = 2,
    kIdleSignal = 3,
    kEnabledSignal = 4,  // the task is to read the enabled set again
    kReceiveSignal = 5,
    kTransmitSignal = 6,  // to 8, for DLCI 1 to 3
    kDtrSignal = 9,
    kResponseTimerSignal = 10,  // to 12, likewise
    kOfflineSignal = 13,
    kRetrySignal = 15,
};
constexpr Signal signal_of(Signal first, std::uint8_t dlci) { return Signal(first + dlci - 1); }

using SignalHandler = void (*)(Signal signal, std::uint32_t data);
SignalHandler ds_mux_set_sig_handler(Signal signal, SignalHandler handler, std::uint32_t data);
void ds_mux_enable_sig(Signal signal);
void ds_mux_disable_sig(Signal signal);  // and clears it
void set_signal(Signal signal);          // from any context

// Sets a signal once. One that is stopped or started anew leaves no earlier expiry behind.
class Timer {
  public:
    [[nodiscard]] bool hbx_bridge_timer_create(Signal signal);
    void start(std::uint32_t ms);
    void stop();
    void remove();

  private:
    kron_timer_t timer_ = nullptr;
    Signal signal_{};
};

struct Command {
    enum Kind : std::uint8_t { kPortOpened = 1, kPortClosed = 2, kLinesChanged = 3 };
    Kind kind;
    std::uint8_t dlci;
    std::uint8_t lines;  // V24
};
void ds_mux_send_cmd(const Command& command);

// ---- physical.cpp

void create_physical_port();
bool open_physical_port(std::int16_t stream);
void destroy_physical_port();

// Frames that go to the stream as one chain when this object ends: one turn of its driver, where
// short frames would each cost one.
class Burst {
  public:
    Burst() = default;
    Burst(const Burst&) = delete;
    ~Burst();
    ds_mux_result add(dsm_item_type* frame);  // takes it over; it fails without DTR

  private:
    dsm_item_type* chain_ = nullptr;
    dsm_item_type** end_ = &chain_;
};

// Both take the packet over. The second frames it.
ds_mux_result ds_mux_phys_transmit(dsm_item_type* packet);
ds_mux_result transmit_frame(Frame frame, dsm_item_type* information);
void enter_power_save();

// ---- control.cpp

enum MessageType : std::uint8_t {  // as in responses
    kPn = 0x81,
    kPsc = 0x41,
    kCld = 0xC1,
    kTest = 0x21,
    kFcOn = 0xA1,
    kFcOff = 0x61,
    kMsc = 0xE1,
};

ds_mux_result ds_mux_process_ctrl_frames(Frame& frame);

// ---- connections.cpp

enum Layer : std::uint8_t { kPlain = 1, kWithStatus = 2, kWholePackets = 3, kFragments = 4 };

enum FlowMask : std::uint32_t {
    kStoppedAll = 0x01,   // by FCoff
    kStoppedHere = 0x02,  // by the host's FC bit
    kPowerSaving = 0x04,
    kNoDtr = 0x10,
};

struct ds_mux_dlci_conn {
    struct Parameters {
        std::uint8_t frame_type;  // as the configuration's subset
        Layer layer;
        std::uint8_t priority;
        std::uint16_t t1;
        std::uint16_t n1;
        std::uint8_t n2;
        std::uint8_t k;
    };

    std::uint8_t dlci = 0;
    std::uint32_t flow_mask = 0;
    bool is_connected = false;
    bool has_been_used = false;  // since then: the host has had its UA
    Parameters parameters{};
    std::uint16_t t2 = 0;

    // The module's only command is MSC, so each is kept as its status octet.
    std::optional<std::uint8_t> outstanding;
    std::uint32_t retry_count = 0;
    ByteRing<32> pending;
    Timer response_timer;

    dsm_item_type* reassembly = nullptr;

    // Packets that wait for items to be framed with; `app_field` is their status octet.
    q_type unframed{};
    dsm_item_type* begun = nullptr;  // what is left of the one before them
    std::uint8_t begun_status = 0;
};
using Connection = ds_mux_dlci_conn;

Connection* ds_mux_get_alloc_conn_ptr(std::uint8_t dlci);
Connection* ds_mux_get_dlci_conn_ptr(std::uint8_t dlci);
Connection* find_connection(std::uint8_t dlci);  // without a message when there is none
void ds_mux_update_dlci_params(Connection& connection, const Connection::Parameters& parameters);
void ds_mux_disconnect_dlci(Connection& connection);
void note_use(std::uint8_t dlci);

bool ds_mux_is_dlci0_connected();
Layer ds_mux_get_cl_type(std::uint8_t dlci);

// To enable is to clear bits; a DLCI sends while it has none.
void ds_mux_enable_flow_mask(std::uint8_t dlci, std::uint32_t bits);
void ds_mux_disable_flow_mask(std::uint8_t dlci, std::uint32_t bits);
bool ds_mux_is_flow_enabled(std::uint8_t dlci);

void ds_mux_prepare_and_send_msc_message(std::uint8_t dlci, std::uint8_t lines);
void ds_mux_send_outstanding_msg(Connection& connection, MessageType answered);

// ---- data.cpp

void data_init();
// Takes the packet over.
ds_mux_result ds_mux_io_transmit_data(std::uint8_t dlci, std::uint8_t lines, dsm_item_type* packet);
void ds_mux_io_dlci_tx_sig_hdlr(Signal signal, std::uint32_t dlci);
void receive_data(Frame& frame);

// ---- ports.cpp

void ds_mux_logical_init();
void start_port_assignment();
void stop_port_assignment();
void ds_muxi_cmd_hdlr(const Command& command);

dsm_watermark_type* transmit_queue(std::uint8_t dlci);                       // null while closed
void ds_mux_logical_input_rx_data(std::uint8_t dlci, dsm_item_type** data);  // takes it over
void ds_mux_logical_set_v24_from_host(std::uint8_t dlci, std::uint8_t status);
void forget_host_flow_control();
void ds_mux_logical_notify_conneted_dlci(std::uint8_t dlci);
void ds_mux_logical_notify_disconneted_dlci(std::uint8_t dlci);

// ---- logging.cpp

enum LogCode : std::uint16_t {
    kLogFromHost = 5331,
    kLogToHost = 5332,
    kLogToPort = 5333,
    kLogFromPort = 5334,
};
void log_physical(LogCode code, dsm_item_type* packet);
void log_logical(LogCode code, std::uint8_t dlci, dsm_item_type* packet);

enum LogEvent : std::uint8_t {
    kConnectionAsked = 3,
    kConnected = 4,
    kParametersAsked = 6,
    kStatusReceived = 8,
};
[[gnu::format(printf, 3, 4)]] void ds_mux_logging_log_connection_status(std::uint8_t dlci,
                                                                        LogEvent event,
                                                                        const char* format, ...);

}  // namespace ds_mux
