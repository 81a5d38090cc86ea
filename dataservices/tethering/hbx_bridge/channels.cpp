// The multiplexer on bridge 0's host port. Channel i joins its port i to the modem's 1035 + i.
#include "core/services/timer/timer.h"
#include "dataservices/tethering/cmux/cmux.h"
#include "dataservices/tethering/hbx_bridge/internal.h"

namespace hbx {

Mux mux = Mux::kOff;

namespace {

constexpr sio_port_id kFirstSmdPort = 1035;
constexpr std::uint32_t kPortBytes = 8192;  // what the host's port can have on its way

struct Channel {
    Stream modem;  // stays open
    Stream host;
    Queue received;
};
std::array<Channel, kDsMuxPorts> channels;

void tell_low(dsm_watermark_type*, void* index) {
    MSG(kMsgLow, "a queue of channel %d is low", err_word(index));
}
void tell_high(dsm_watermark_type*, void* index) {
    MSG(kMsgLow, "a queue of channel %d is high", err_word(index));
}

// What a stalled modem leaves waiting is set aside, so that the other channels and the host's flow
// control go on. Near the queue's limit it is not: then it holds the host's port back, and so a
// host that ignores flow control loses nothing.
void pass_to_modem(dsm_watermark_type*, void* argument) {
    const auto index = reinterpret_cast<std::uint32_t>(argument);
    Stream& modem = channels[index].modem;
    while (dsm_item_type* data = ds_mux_logical_get_rx_item(index + 1)) {
        const std::uint32_t waiting = modem.is_open() ? modem.to_send.bytes() : 0;
        const std::uint32_t length = dsm_length_packet(data);
        if (waiting != 0 && waiting + length + kPortBytes <= hbx_bridge_dne_wm_level) {
            ds_mux_set_aside(&data);
        }
        modem.transmit(data);
    }
}

void hbx_bridge_ds_mux_smd_sio_open(std::uint32_t index) {
    Stream& modem = channels[index].modem;
    if (!modem.is_open() &&
        !modem.open({.port_id = sio_port_id(kFirstSmdPort + index),
                     .rx_func = kReceivers<kChannelFromModem, 0, 1, 2>[index]},
                    index, {post_for_queue<kChannelTakesMore>, post_for_queue<kChannelIsFull>})) {
        MSG_ERROR("the modem's port of channel %d does not open", index);
    }
    hbx_bridge_change_dtr(true, modem);
}

void hbx_bridge_ds_mux_smd_ch_open() {
    for (std::uint32_t i = 0; i < channels.size(); ++i) hbx_bridge_ds_mux_smd_sio_open(i);
}

void hbx_bridge_ds_mux_logical_ch_open() {
    for (std::uint32_t i = 0; i < channels.size(); ++i) hbx_bridge_ds_mux_logical_sio_open(i);
}

void hbx_bridge_ds_mux_logical_ch_close() {
    for (std::uint32_t i = 0; i < channels.size(); ++i) close_logical(i);
}

void hbx_bridge_ds_mux_enter_mux_mode() {
    hbx_bridge_change_dtr(false, bridges[0].modem);
    mux = Mux::kOn;
    hbx_bridge_ds_mux_smd_ch_open();
    hbx_bridge_ds_mux_logical_ch_open();
}

void leave_mux_mode() {
    for (const Channel& channel : channels) hbx_bridge_change_dtr(false, channel.modem);
    hbx_bridge_ds_mux_logical_ch_close();
    hbx_bridge_change_dtr(true, bridges[0].modem);
    watch_host_dtr(0);
    if (hbx_bridge_above.m2m_pcx_at_send_cmd != nullptr) {
        hbx_bridge_above.m2m_pcx_at_send_cmd("cmux_closed_sig", nullptr, 0);
    }
    for (std::uint32_t i = 0; i < channels.size(); ++i) hbx_bridge_ds_mux_sio_close(i);
    mux = Mux::kOff;
}

void hbx_bridge_ds_mux_event_cb(int event, std::uint32_t, void*) {
    if (event == kDsMuxStarted) return hbx_bridge_ds_mux_enter_mux_mode();
    if (event == kDsMuxClosed) return leave_mux_mode();
    MSG_ERROR("hbx_bridge_ds_mux_event_cb unhandled evt %d ", event);
}

void copy_line(std::uint32_t index, Side from, const Line& line) {
    const Channel& channel = channels[index];
    from == Side::kHost ? channel.host.copy_line(line, channel.modem)
                        : channel.modem.copy_line(line, channel.host);
}

// A host that opens a channel again may raise the line in its next frame. The modem must see that
// it was down: it ends a call or a message by that.
void pass_host_dtr(void* index) {
    constexpr std::uint32_t kSeenMs = 10;
    copy_line(reinterpret_cast<std::uint32_t>(index), Side::kHost, kDtr);
    timer_sleep_ms(kSeenMs);
}

}  // namespace

void start_multiplexer() {
    mux = Mux::kOff;
    if (ds_mux_active_init(bridges[0].host.id, {hbx_bridge_ds_mux_event_cb, nullptr}) == kDsMuxOk) {
        return;
    }
    ds_mux_close_down_mux();
    watch_host_dtr(0);
}

void stop_multiplexer() {
    ds_mux_close_down_mux();
    mux = Mux::kOff;
}

// The mapper asks for it, too, and perhaps when the multiplexer has ended already.
bool hbx_bridge_ds_mux_logical_sio_open(std::uint32_t index) {
    if (mux != Mux::kOn) {
        MSG_ERROR("hbx_bridge_ds_mux_info is not initialized ");
        return false;
    }
    auto& [modem, host, received] = channels[index];
    if (host.is_open()) return true;
    if (!host.open({.rx_queue = received.create(index, {tell_low, tell_high, pass_to_modem}),
                    .port_id = sio_port_id(kSioCmux + index)},
                   index, {tell_low, tell_high})) {
        received.destroy();
        return false;
    }
    if (modem.is_open()) {
        modem.watch(kSioDtrNotifyExt, post_for_line<kChannelModemDtr>, index);
        modem.watch(kSioCdNotify, post_for_line<kChannelModemCd>, index);
        modem.watch(kSioRiNotify, post_for_line<kChannelModemRi>, index);
        host.watch(kSioDtrNotifyExt, pass_host_dtr, index);
        host.watch(kSioCdNotify, post_for_line<kChannelHostCd>, index);
        host.watch(kSioRiNotify, post_for_line<kChannelHostRi>, index);
    }
    hbx_bridge_ds_mux_set_flow_ctl(index, Side::kModem, true);
    hbx_bridge_ds_mux_set_flow_ctl(index, Side::kHost, true);
    return true;
}

void close_logical(std::uint32_t index) {
    channels[index].host.close(kReporters<kChannelClosed, 0, 1, 2>[index]);
}

void hbx_bridge_ds_mux_sio_close(std::uint32_t index) {
    Channel& channel = channels[index];
    if (channel.host.is_open()) return;  // again
    channel.host.to_send.destroy();
    channel.received.destroy();
}

void hbx_bridge_ds_mux_sio_forward(std::uint32_t index, dsm_item_type* item) {
    const Stream& host = channels[index].host;
    if (host.is_open()) return sio_transmit(host.id, item);
    MSG(kMsgHigh, "hbx_bridge_ds_mux_sio_forward: stream_id == SIO_NO_STREAM_ID\n ");
    dsm_free_packet(&item);
}

void hbx_bridge_ds_mux_set_flow_ctl(std::uint32_t index, Side side, bool enable) {
    (side == Side::kHost ? channels[index].host : channels[index].modem).set_inbound(enable);
}

void hbx_bridge_ds_mux_sio_set_dtr(std::uint32_t index) { copy_line(index, Side::kModem, kDtr); }
void hbx_bridge_ds_mux_sio_set_cd(std::uint32_t index, Side from) { copy_line(index, from, kCd); }
void hbx_bridge_ds_mux_sio_set_ri(std::uint32_t index, Side from) { copy_line(index, from, kRi); }

}  // namespace hbx
