// Callbacks only post commands; the task does the rest.
#include "dataservices/tethering/hbx_rmnet/hbx_rmnet.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "core/buses/rdm/rdm.h"
#include "core/buses/sio/bit_rates.h"
#include "core/kernel/rcinit/rcinit.h"
#include "core/mproc/pcx/lasting.h"
#include "dataservices/mobileap/manager/manager.h"
#include "dataservices/tethering/commands/commands.h"
#include "dataservices/tethering/hbx_rmnet/endpoints.h"
#include "platform/modem/idl/dpm.h"

namespace hbx_rmnet {
namespace {

constexpr char kChannelName[] = "DATA40_CNTL";
constexpr std::uint32_t kLowBytes = 1024, kHighBytes = 4096, kMostBytes = 8192;
constexpr std::uint32_t kBothWays = 4;  // the stream mode
constexpr std::uint32_t kDpmTimeoutMs = 1000;

enum CommandId : std::uint8_t {
    kDpmIsUp,
    kDtrChanged,
    kPacket,
    kHostTakesMore,
    kHostIsFull,
    kModemTakesMore,
    kModemIsFull,
    kChannelClosed,
};

struct Command {
    CommandId id;
    sio_port_id from = 0;
    dsm_item_type* packet = nullptr;
};

struct Stream {
    std::int16_t id = SIO_NO_STREAM_ID;
    dsm_watermark_type to_send{};
    q_type packets{};

    bool is_open() const { return id != SIO_NO_STREAM_ID; }
};

struct {
    tethering::CommandQueue<Command> commands;
    Stream host, modem;
    bool follows_dtr = false;
    bool channel_is_open = false;  // until its close is over
    Endpoints endpoints;
    bool modem_is_full = false;
    int dropped = 0;  // for that reason
} g;
pcx::LastingClient& dpm = *new pcx::LastingClient;

// ---- The streams

template <CommandId kId, typename... Ignored>
void post(Ignored...) {
    g.commands.post({kId});
}

// No host can stop the system by using up the memory.
void on_host_packet(dsm_item_type* packet) {
    if (g.modem_is_full) {
        MSG(kMsgHigh, "UL Flow control detected, drop packet num %d", ++g.dropped);
    } else if (g.commands.try_post({kPacket, kSioUsbControl, packet})) {
        return;
    }
    dsm_free_packet(&packet);
}

void on_modem_packet(dsm_item_type* packet) {
    g.commands.post({kPacket, kSioModemControl, packet});
}

bool hbx_sio_open(sio_port_id port) {
    const bool is_host = port == kSioUsbControl;
    Stream& stream = is_host ? g.host : g.modem;
    dsm_watermark_type& queue = stream.to_send = {};
    dsm_queue_init(&queue, kMostBytes, &stream.packets);
    queue.low = kLowBytes;
    queue.high = kHighBytes;
    if (is_host) {
        queue.low_water = post<kHostTakesMore>;
        queue.high_water = post<kHostIsFull>;
    } else {
        queue.low_water = post<kModemTakesMore>;
        queue.high_water = post<kModemIsFull>;
    }
    sio_open_type record = {.stream_mode = kBothWays,
                            .tx_queue = &queue,
                            .rx_bitrate = kSioBitRateBest,
                            .tx_bitrate = kSioBitRateBest,
                            .port_id = port,
                            .rx_func = is_host ? on_host_packet : on_modem_packet};
    stream.id = is_host ? sio_control_open(&record) : sio_open(&record);
    if (!stream.is_open()) {
        MSG(kMsgHigh, "Stream id %d is invalid for port %d ", stream.id, port);
        dsm_queue_destroy(&queue);
        return false;
    }
    is_host ? MSG(kMsgHigh, "hbx_sio_open:Peripheral(USB) SIO stream Id %d ", stream.id)
            : MSG(kMsgHigh, "hbx_sio_open:SMD SIO stream Id %d ", stream.id);
    return true;
}

bool open_host_port(sio_port_id port) {
    if (port != kSioUsbControl) {
        MSG_ERROR("Invalid port id %d", port);
        return false;
    }
    if (g.host.is_open()) return true;  // the mapper's close leaves it open
    if (!hbx_sio_open(port)) return false;
    g.follows_dtr = !mobap_register_ecm_port(g.host.id);
    if (g.follows_dtr) {
        sio_line_callback notice = {post<kDtrChanged>, nullptr};
        sio_control_ioctl(g.host.id, kSioDtrNotify, &notice);
    } else {
        MSG(kMsgHigh, "hbx_sio_open:USB Mode is Standard ECM ");
    }
    return true;
}

// ---- The modem's port mapper

template <typename Request>
Request naming_the_ports() {
    Request request{};
    request.control_present = request.control_count = 1;
    std::strcpy(request.control[0].name, kChannelName);
    request.control[0].endpoint = g.endpoints.peripheral;
    request.data_present = request.data_count = 1;
    request.data[0] = g.endpoints.peripheral;
    return request;
}

// 0, the framework's failure, or the modem's error.
template <typename Request>
int ask_dpm(dpm_message_id message) {
    pcx_result_resp response{};
    const int result = dpm.ask(message, naming_the_ports<Request>(), &response, kDpmTimeoutMs);
    return result != kPcxOk || response.result == 0 ? result : std::max<int>(response.error, 1);
}

// ---- The channel

bool open_channel() {
    MSG(kMsgHigh, "Peripheral DTR High signal");
    if (!dpm.is_up()) {
        MSG(kMsgHigh, "DPM Client Handle not initialized yet to open DATA40_CNTL");
        return false;
    }
    sio_endpoint endpoint{};
    sio_control_ioctl(g.host.id, kSioEndpointGet, &endpoint);
    g.endpoints.peripheral = {endpoint.type, endpoint.id};
    MSG_TEXT(kMsgHigh, "Sending to modem  SMD channel %s, Peripheral type %d, peripheral id %d",
             kChannelName, endpoint.type, static_cast<int>(endpoint.id));
    if (const int error = ask_dpm<dpm_open_req>(kDpmOpenPorts)) {
        MSG_ERROR("the modem did not open its port: %d", error);
        return false;
    }
    MSG(kMsgHigh, "DPM port opened");
    if (!hbx_sio_open(kSioModemControl)) return false;
    sio_ioctl(g.modem.id, kSioDtrOn, nullptr);
    return g.channel_is_open = true;
}

void close_channel() {
    MSG(kMsgHigh, "Peripheral DTR Low signal");
    dpm.forget(kDpmOpenPorts);
    const int error = ask_dpm<dpm_close_req>(kDpmClosePorts);
    error == 0 ? MSG(kMsgHigh, "DPM port closed")
               : MSG_ERROR("Cannot close port %d : %d", kSioModemControl, error);
    sio_ioctl(g.modem.id, kSioDtrOff, nullptr);
    sio_close(std::exchange(g.modem.id, SIO_NO_STREAM_ID), post<kChannelClosed>);
}

void follow_dtr() {
    if (!g.follows_dtr) return;
    std::uint8_t dtr = 0;
    sio_control_ioctl(g.host.id, kSioDtrGet, &dtr);
    if (dtr != 0 && !g.channel_is_open) open_channel();
    if (dtr == 0 && g.modem.is_open()) close_channel();
}

void on_channel_closed() {
    g.channel_is_open = g.modem_is_full = false;
    dsm_queue_destroy(&g.modem.to_send);
    follow_dtr();  // it may have risen meanwhile
}

// ---- The packets. False: it stays the caller's.

bool has_data(const dsm_item_type* packet) {
    if (packet == nullptr) {
        MSG_ERROR("DSM pointer is NULL when sending packet to modem ");
    } else if (packet->data_ptr == nullptr) {
        MSG_ERROR("Invalid DSM Data Pointer Packet ");
    }
    return packet != nullptr && packet->data_ptr != nullptr;
}

bool send_to_modem(dsm_item_type* packet) {
    if (!g.channel_is_open) MSG(kMsgHigh, "DTR is not set. Setting it now ");
    if (g.channel_is_open ? !g.modem.is_open() : !open_channel()) {
        MSG_ERROR("Unable to Open SMD SIO Channel - Drop Packet");
        return false;
    }
    if (!translate_for_modem(packet, g.endpoints)) {
        MSG_ERROR("Error in sending PCXMUX packet to modem, free DSM item");
        return false;
    }
    MSG(kMsgLow, "Sent Packet to modem size %d ", static_cast<int>(dsm_length_packet(packet)));
    sio_transmit(g.modem.id, packet);
    return true;
}

bool send_to_host(dsm_item_type* packet) {
    if (!translate_for_host(packet, g.endpoints)) {
        MSG_ERROR("Error in sending PCXMUX packet to peripheral, free DSM item");
        return false;
    }
    MSG(kMsgLow, "Sent Packet to Peripheral of size %d ",
        static_cast<int>(dsm_length_packet(packet)));
    sio_control_transmit(g.host.id, packet);
    return true;
}

void relay(sio_port_id from, dsm_item_type* packet) {
    const auto send = from == kSioUsbControl ? send_to_modem : send_to_host;
    if (!has_data(packet) || !send(packet)) dsm_free_packet(&packet);
}

void run(const Command& command) {
    switch (command.id) {
        case kDpmIsUp:
            if (!g.modem.is_open()) return follow_dtr();
            // A service that has restarted does not know the channel any more.
            return dpm.insist(kDpmOpenPorts, naming_the_ports<dpm_open_req>());
        case kDtrChanged:
            return follow_dtr();
        case kPacket:
            return relay(command.from, command.packet);
        case kHostTakesMore:
            return void(sio_ioctl(g.modem.id, kSioInboundFlowOn, nullptr));
        case kHostIsFull:
            return void(sio_ioctl(g.modem.id, kSioInboundFlowOff, nullptr));
        case kModemTakesMore:
        case kModemIsFull:
            g.modem_is_full = command.id == kModemIsFull && g.modem.is_open();
            return;
        case kChannelClosed:
            return on_channel_closed();
    }
    MSG_ERROR("Command ID Range check failed");
}

}  // namespace
}  // namespace hbx_rmnet

void hbx_task_init() {
    using namespace hbx_rmnet;
    g.commands.init();
    rdm_register_open_func(kRdmRmnet, [](sio_port_id port, std::uint32_t) {
        rdm_notify(kRdmRmnet, open_host_port(port) ? 0 : -1);
    });
    rdm_set_compatible(kRdmRmnet, kRdmUsbControl);
    rdm_register_close_func(kRdmRmnet,
                            [](sio_port_id, std::uint32_t) { rdm_notify(kRdmRmnet, 0); });
}

void hbx_task_entry() {
    rcinit_task_ready();
    if (hbx_rmnet::dpm.open(kDpmService, {.opened = hbx_rmnet::post<hbx_rmnet::kDpmIsUp>}) !=
        kPcxOk) {
        MSG_ERROR("no client of the DPM service");
    }
    hbx_rmnet::g.commands.serve(hbx_rmnet::run);
}
