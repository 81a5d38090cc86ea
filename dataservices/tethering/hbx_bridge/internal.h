// What the files of the bridge know of each other. But for `post` and its sisters, all of it runs
// in the bridge's task.
#pragma once

#include <array>
#include <cstdint>
#include <iterator>

#include "core/services/msg/msg.h"
#include "dataservices/tethering/hbx_bridge/hbx_bridge.h"

namespace hbx {

inline constexpr std::uint32_t kBridges = std::size(kSioModemAt);

// ---- task.cpp

enum CommandId : std::uint8_t {
    kOpen,
    kClose,  // without a port: the streams of that bridge have closed
    kFromModem,
    kFromHost,
    kModemDtr,
    kHostDtr,
    kModemCd,
    kModemRi,
    kModemTakesMore,
    kModemIsFull,
    kHostTakesMore,
    kHostIsFull,
    kAtCommand,
    kAtAnswered,
    kChannelFromModem,
    kChannelTakesMore,
    kChannelIsFull,
    kChannelModemDtr,
    kChannelModemCd,
    kChannelModemRi,
    kChannelHostCd,
    kChannelHostRi,
    kChannelClosed,
    kAtServiceUp,
    kRtsOff,
    kRtsOn,
};

struct hbx_bridge_cmd {
    q_link_type link{};
    CommandId id;
    std::uint32_t index = 0;  // of a bridge or a channel, or a parameter
    sio_port_id port = 0;
    dsm_item_type* item = nullptr;
};

// Without memory for the command: false; the system stops; the data is freed.
[[nodiscard]] bool try_post(const hbx_bridge_cmd& command);
void post(CommandId id, std::uint32_t index, sio_port_id port = 0);
void post_data(CommandId id, std::uint32_t index, dsm_item_type* item);

// For callbacks that take no argument of their own: one for each index.
template <CommandId Id, std::uint32_t... Index>
inline constexpr sio_receive_callback kReceivers[] = {
    [](dsm_item_type* item) { post_data(Id, Index, item); }...};
template <CommandId Id, std::uint32_t... Index>
inline constexpr sio_done_callback kReporters[] = {[] { post(Id, Index); }...};

template <CommandId Id>
void post_for_line(void* index) {
    post(Id, reinterpret_cast<std::uint32_t>(index));
}
template <CommandId Id>
void post_for_queue(dsm_watermark_type*, void* index) {
    post_for_line<Id>(index);
}

extern std::uint32_t hbx_bridge_dne_wm_level;  // bytes that a queue holds at most

// ---- streams.cpp

class Queue {
  public:
    struct Calls {
        dsm_watermark_callback low = nullptr, high = nullptr, non_empty = nullptr;
    };

    dsm_watermark_type* create(std::uint32_t index, const Calls& calls, bool for_control = false);
    void destroy();  // if it exists
    std::uint32_t bytes() { return dsm_queue_cnt(&marks_); }

  private:
    dsm_watermark_type marks_{};
    q_type packets_{};
};

struct Line {
    sio_command get, on, off;
};
inline constexpr Line kDtr{kSioDtrGet, kSioDtrOn, kSioDtrOff};
inline constexpr Line kUartDtr{kSioDtrGetNow, kSioDtrOn, kSioDtrOff};
inline constexpr Line kCd{kSioCdGet, kSioCdOn, kSioCdOff};
inline constexpr Line kRi{kSioRiGet, kSioRiOn, kSioRiOff};

// The calls on one that is not open do nothing.
struct Stream {
    bool is_open() const { return id != SIO_NO_STREAM_ID; }
    // `record` names the port and where received data goes. The queue is created here.
    bool open(sio_open_type record, std::uint32_t index, const Queue::Calls& calls,
              bool is_control = false);
    void close(sio_done_callback done);  // the queue is destroyed by whoever is told

    void transmit(dsm_item_type* chain, bool is_control = false);  // takes it over
    void command(sio_command command) const;
    void watch(sio_command notify, void (*changed)(void* argument), std::uint32_t argument) const;
    void set_inbound(bool on) const { command(on ? kSioInboundFlowOn : kSioInboundFlowOff); }
    void copy_line(const Line& line, const Stream& to) const;

    std::int16_t id = SIO_NO_STREAM_ID;
    Queue to_send;
};

void hbx_bridge_change_dtr(bool on, const Stream& stream);

// ---- bridges.cpp

enum class Side { kHost, kModem };

struct hbx_bridge_port {
    sio_port_id smd_port = 0;
    Stream modem;
    sio_port_id host_port = 0;  // 0: free. It is set until both streams have closed.
    Stream host;
    bool is_control = false;
    int (*closed)(std::uint32_t index) = nullptr;
    std::int16_t saved_stream = SIO_NO_STREAM_ID;
    std::uint16_t pending_rate = 0;  // a code of bit_rates.h
};
extern std::array<hbx_bridge_port, kBridges> bridges;

void hbx_bridge_sio_open(sio_port_id port);
void hbx_bridge_sio_close(sio_port_id port);
int hbx_bridge_clear_port(std::uint32_t index);
void hbx_bridge_sio_forward(std::uint32_t index, Side from, dsm_item_type* item);
void hbx_bridge_set_flow_ctl(std::uint32_t index, Side side, bool enable);
void hbx_bridge_sio_set_dtr(std::uint32_t index, Side from);
void hbx_bridge_sio_set_cd(std::uint32_t index);
void hbx_bridge_sio_set_ri(std::uint32_t index);
void watch_host_dtr(std::uint32_t index);

// ---- channels.cpp

enum class Mux { kOff, kRequested, kOn };
extern Mux mux;

void start_multiplexer();
void stop_multiplexer();

bool hbx_bridge_ds_mux_logical_sio_open(std::uint32_t index);
void close_logical(std::uint32_t index);
void hbx_bridge_ds_mux_sio_close(std::uint32_t index);
void hbx_bridge_ds_mux_sio_forward(std::uint32_t index, dsm_item_type* item);
void hbx_bridge_ds_mux_set_flow_ctl(std::uint32_t index, Side side, bool enable);
void hbx_bridge_ds_mux_sio_set_dtr(std::uint32_t index);
void hbx_bridge_ds_mux_sio_set_cd(std::uint32_t index, Side from);
void hbx_bridge_ds_mux_sio_set_ri(std::uint32_t index, Side from);

// ---- at_commands.cpp

void await_at_service();
void register_at_commands();
void hbx_bridge_process_at_cmds(std::uint32_t which);
void hbx_bridge_post_process_at_cmd(std::uint32_t step);

// ---- peripheral.cpp

void start_peripheral_thread();
void watch_host_rts(std::uint32_t index);

}  // namespace hbx
