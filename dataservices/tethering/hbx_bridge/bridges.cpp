// Bridge n joins a host port to the modem's AT channel n.
#include <algorithm>
#include <utility>

#include "core/buses/rdm/rdm.h"
#include "dataservices/tethering/cmux/cmux.h"
#include "dataservices/tethering/hbx_bridge/internal.h"

using namespace hbx;

std::array<hbx_bridge_port, kBridges> hbx::bridges;

namespace {

constexpr int kDone = 0, kFailed = -1;

struct Channel {
    sio_port_id port;
    std::uint32_t index;
};
constexpr Channel kChannels[] = {{1025, 6}, {1035, 7},  {1036, 8},
                                 {1037, 9}, {1038, 10}, {1045, 11}};

bool is_virtual(sio_port_id port) { return port >> 8 == kSioVirtual >> 8; }
bool is_multiplexed(sio_port_id port) { return port >= kSioCmux && port < kSioCmux + kDsMuxPorts; }

// Where the search for a free bridge begins.
std::uint32_t first_bridge_for(sio_port_id port) {
    if (port == kSioUart1) return 0;
    if (port == kSioUsbModem1 || port == kSioUsbModem2) return 1;
    return is_virtual(port) ? port - kSioVirtual : kBridges;
}

std::uint32_t bridge_of(sio_port_id host_port, std::uint32_t first = 0) {  // `kBridges`: none
    while (first < kBridges && bridges[first].host_port != host_port) ++first;
    return std::min(first, kBridges);
}

// The mapper does not wait for virtual ports, and would take the notice for another port's.
void tell_mapper(sio_port_id port, bool is_done) {
    if (is_virtual(port)) return;
    rdm_notify(is_multiplexed(port) ? kRdmCmux : kRdmBridge, is_done ? kDone : kFailed);
}

bool post_for_stream(CommandId id, void* stream) {
    for (std::uint32_t index = 0; index < kBridges; ++index) {
        if (bridges[index].modem.id != reinterpret_cast<std::int32_t>(stream)) continue;
        post(id, index);
        return true;
    }
    return false;
}

void hbx_bridge_dtr_smd_to_hbx_cb(void* stream) {
    if (post_for_stream(kModemDtr, stream)) return;
    MSG_ERROR("hbx_bridge_dtr_smd_to_hbx_cb: Invalid Bridge ID %u", err_word(stream));
}

void hbx_bridge_cd_smd_to_hbx_cb(void* stream) {
    if (post_for_stream(kModemCd, stream)) return;
    MSG_ERROR("hbx_bridge_cd_smd_to_hbx_cb: Invalid Bridge ID %u", err_word(stream));
}

void hbx_bridge_ri_smd_to_hbx_cb(void* stream) {
    if (post_for_stream(kModemRi, stream)) return;
    MSG_ERROR("hbx_bridge_ri_smd_to_hbx_cb: Invalid Bridge ID %u", err_word(stream));
}

bool hbx_bridge_open(hbx_bridge_port& bridge, std::uint32_t index) {
    if (!bridge.host.open(
            {.port_id = bridge.host_port, .rx_func = kReceivers<kFromHost, 0, 1, 2, 3, 4>[index]},
            index, {post_for_queue<kHostTakesMore>, post_for_queue<kHostIsFull>},
            bridge.is_control)) {
        MSG_ERROR(" Physical Stream ID is invalid for Bridge Id %d", index);
        return false;
    }
    if (!bridge.modem.open(
            {.port_id = bridge.smd_port, .rx_func = kReceivers<kFromModem, 0, 1, 2, 3, 4>[index]},
            index, {post_for_queue<kModemTakesMore>, post_for_queue<kModemIsFull>},
            bridge.is_control)) {
        MSG_ERROR(" SMD Stream ID is invalid for Bridge Id %d", index);
        return false;
    }
    watch_host_dtr(index);
    bridge.modem.watch(kSioDtrNotifyExt, hbx_bridge_dtr_smd_to_hbx_cb, bridge.modem.id);
    if (!bridge.is_control) {
        watch_host_rts(index);
        bridge.modem.watch(kSioCdNotify, hbx_bridge_cd_smd_to_hbx_cb, bridge.modem.id);
        bridge.modem.watch(kSioRiNotify, hbx_bridge_ri_smd_to_hbx_cb, bridge.modem.id);
    }
    hbx_bridge_set_flow_ctl(index, Side::kModem, true);
    hbx_bridge_set_flow_ctl(index, Side::kHost, true);
    return true;
}

bool assign(sio_port_id port) {
    if (bridge_of(port) != kBridges) return bridges[bridge_of(port)].host.is_open();
    const std::uint32_t index = bridge_of(0, first_bridge_for(port));
    if (index == kBridges) return false;
    hbx_bridge_port& bridge = bridges[index];
    bridge.host_port = port;
    bridge.smd_port = kSioModemAt[index];
    bridge.is_control = false;
    if (hbx_bridge_open(bridge, index)) return true;

    // The mapper never asks to close what has failed to open.
    bridge.host.close(nullptr);
    hbx_bridge_clear_port(index);
    return false;
}

int report_closed(std::uint32_t) {
    rdm_notify(kRdmBridge, kDone);
    return 0;
}

// Other lines may come before the answer to +CMUX, and it may come in pieces.
bool brings_ok(const dsm_item_type& item) {
    constexpr std::string_view kOk = "OK\r\n";
    static std::size_t seen = 0;
    std::uint8_t byte;
    for (std::uint32_t i = 0; dsm_peek_byte(&item, i, &byte) == 1 && seen < kOk.size(); ++i) {
        seen = byte == kOk[seen] ? seen + 1 : byte == kOk[0];
    }
    if (seen < kOk.size()) return false;
    seen = 0;
    return true;
}

bool hbx_bridge_disconnect_port(std::uint32_t index) {
    if (index >= kBridges || !bridges[index].host.is_open()) return false;
    hbx_bridge_port& bridge = bridges[index];
    if (index == 0) stop_multiplexer();
    if (!is_virtual(bridge.host_port)) bridge.closed = report_closed;
    bridge.saved_stream = SIO_NO_STREAM_ID;
    hbx_bridge_change_dtr(false, bridge.host);
    bridge.host.close(nullptr);
    bridge.modem.close(kReporters<kClose, 0, 1, 2, 3, 4>[index]);
    return true;
}

}  // namespace

namespace hbx {

void hbx_bridge_sio_open(sio_port_id port) {
    const bool is_open =
        is_multiplexed(port) ? hbx_bridge_ds_mux_logical_sio_open(port - kSioCmux) : assign(port);
    tell_mapper(port, is_open);
    if (!is_open || port != kSioUart1) return;
    hbx_bridge_sio_save_stream(port);
    if (hbx_bridge_above.m2m_pcx_at_open != nullptr) hbx_bridge_above.m2m_pcx_at_open();
}

void hbx_bridge_sio_close(sio_port_id port) {
    if (is_multiplexed(port)) close_logical(port - kSioCmux);
    if (!hbx_bridge_disconnect_port(bridge_of(port))) tell_mapper(port, true);
}

int hbx_bridge_clear_port(std::uint32_t index) {
    hbx_bridge_port& bridge = bridges[index];
    bridge.host.to_send.destroy();
    bridge.modem.to_send.destroy();
    const auto closed = std::exchange(bridge, {}).closed;
    return closed != nullptr ? closed(index) : -1;
}

void hbx_bridge_sio_forward(std::uint32_t index, Side from, dsm_item_type* item) {
    if (index == 0 && mux == Mux::kOn) {
        return from == Side::kHost ? ds_mux_update_phys_rx_wmk(item) : dsm_free_packet(&item);
    }
    hbx_bridge_port& bridge = bridges[index];
    const bool is_last_text =
        index == 0 && from == Side::kModem && mux == Mux::kRequested && brings_ok(*item);
    (from == Side::kHost ? bridge.modem : bridge.host).transmit(item, bridge.is_control);
    if (is_last_text) start_multiplexer();
}

void hbx_bridge_set_flow_ctl(std::uint32_t index, Side side, bool enable) {
    (side == Side::kHost ? bridges[index].host : bridges[index].modem).set_inbound(enable);
}

void hbx_bridge_sio_set_dtr(std::uint32_t index, Side from) {
    const hbx_bridge_port& bridge = bridges[index];
    const bool is_uart = bridge.host_port == kSioUart1 || bridge.host_port == kSioUart2;
    const Line& line = is_uart ? kUartDtr : kDtr;
    from == Side::kHost ? bridge.host.copy_line(line, bridge.modem)
                        : bridge.modem.copy_line(line, bridge.host);
}

void hbx_bridge_sio_set_cd(std::uint32_t index) {
    bridges[index].modem.copy_line(kCd, bridges[index].host);
}

void hbx_bridge_sio_set_ri(std::uint32_t index) {
    bridges[index].modem.copy_line(kRi, bridges[index].host);
}

// A USB port does not report a line that is on already.
void watch_host_dtr(std::uint32_t index) {
    bridges[index].host.watch(kSioDtrNotify, post_for_line<kHostDtr>, index);
    hbx_bridge_sio_set_dtr(index, Side::kHost);
}

}  // namespace hbx

void hbx_bridge_sio_find_port(sio_port_id port, std::int16_t** stream) {
    const std::uint32_t index = port != 0 ? bridge_of(port) : kBridges;
    *stream = index != kBridges ? &bridges[index].host.id : nullptr;
}

void hbx_bridge_sio_save_stream(sio_port_id port) {
    const std::uint32_t index = bridge_of(port);
    if (index != kBridges) bridges[index].saved_stream = bridges[index].host.id;
}

std::uint32_t hbx_bridge_app_smd_to_idx(sio_port_id smd_port) {
    const auto* channel = std::ranges::find(kChannels, smd_port, &Channel::port);
    if (channel != std::end(kChannels)) return channel->index;
    MSG_ERROR("Incorrect app SMD port id: %d", smd_port);
    return 0;
}

sio_port_id hbx_bridge_idx_to_modem_smd(std::uint32_t index) {
    const auto* channel = std::ranges::find(kChannels, index, &Channel::index);
    if (channel != std::end(kChannels)) return channel->port;
    MSG_ERROR("Incorrect modem SMD port id: %d", index);
    return 0;
}
