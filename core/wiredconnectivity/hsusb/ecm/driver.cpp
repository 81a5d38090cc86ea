#include <algorithm>

#include "core/wiredconnectivity/hsusb/bus/bus.h"
#include "core/wiredconnectivity/hsusb/ecm/instance.h"
#include "core/wiredconnectivity/hsusb/os/records.h"

using namespace hsu;
using namespace hsu::ecm;

namespace {

constexpr sio_port_id kPorts[] = {775, 776, 777, 781, 782, 785, 786, 787, 790, 792, 793};
constexpr sio_port_id kPortWithoutFlow = 790;
constexpr std::uint32_t kModemChannel = 8;
constexpr sio_endpoint kEndpoint = {5, 8};

enum OpenResult { kOpened, kBadRecord, kNoInstance, kNotStarted };
enum : std::uint32_t { kReadyEvent = 31, kNotReadyEvent = 32 };

// ---- The way to the modem

void hsu_al_ecm_dmux_event_cb(bam_dmux_handle, void*, std::uint32_t event) {
    const GiantLock lock;
    if (event == kBamDmuxRoom) enable_inbound_flow();
    if (event != kBamDmuxFlowOn) return;
    g.takes_frames = true;
    hsu_al_ecm_setup_read();
}

bool open_modem_channel() {
    constexpr auto kSent = [](bam_dmux_handle, void* buffer) {
        hsu_al_ecm_rx_buffer_release(buffer);
    };
    constexpr auto kReceived = [](bam_dmux_handle, void*, void* descriptor, void* data,
                                  std::uint32_t length) {
        hsu_al_ecm_tx_data(descriptor, data, length);
    };
    return g.modem != nullptr || bam_dmux_open(kModemChannel, &g, 0, hsu_al_ecm_dmux_event_cb,
                                               kSent, kReceived, &g.modem) == kBamDmuxOk;
}

// ---- Opening and closing

void hsu_al_ecm_open_data() {
    if (!g.is_local() && !open_modem_channel()) {
        return HSU_LOG(kFailures, "%s, Dmux can not be opened");
    }
    g.state = State::kConfigured;
    start_receiving();
}

bool is_sound(const sio_open_type& record) {
    return record.stream_id != SIO_NO_STREAM_ID && record.tx_queue != nullptr &&
           (record.rx_queue != nullptr || record.rx_func != nullptr) &&
           record.stream_mode == kHsuEcmStreamMode && record.rx_bitrate == kHsuEcmBitRate &&
           record.tx_bitrate == kHsuEcmBitRate && record.tail_char_used == 0 &&
           record.tx_flow == 0 && record.rx_flow == 0;
}

int hsu_al_ecm_open(sio_open_type*) { return kOpened; }

int hsu_al_ecm_control_open(sio_open_type* record) {
    if (!stack_is_started()) return kNotStarted;
    if (record == nullptr || !is_sound(*record)) return kBadRecord;
    {
        const GiantLock lock;
        const bool comes_back = g.state == State::kHalfOpen && g.port == record->port_id &&
                                g.control.stream_id == SIO_NO_STREAM_ID;
        if (!comes_back && g.state != State::kInitialised) return kNoInstance;
        g.control = *record;
        g.port = record->port_id;
        g.state = State::kHalfOpen;
        hsu_al_ecm_open_data();
    }
    if (g.is_local()) hsu_os_bus_network_port_opened(kPrimaryCore);
    return kOpened;
}

void close_one_half() {
    HSU_ASSERT(g.state == State::kHalfOpen || g.is_configured());
    g.state = g.is_configured() ? State::kHalfOpen : State::kInitialised;
    if (g.state == State::kInitialised) g.port = 0;
    stop_receiving();
    hand_back_waiting_frames();
}

void hsu_al_ecm_close(sio_port_id, sio_done_callback done) {
    const GiantLock lock;
    close_one_half();
    if (done != nullptr) done();
}

void hsu_al_ecm_control_close(sio_port_id, sio_done_callback done) {
    const GiantLock lock;
    drop_responses();
    if (g.control.rx_queue != nullptr) dsm_empty_queue(g.control.rx_queue);
    g.control = {};
    g.dtr_changed = {};
    g.filter_changed = {};
    close_one_half();
    if (done != nullptr) done();
}

void hsu_al_ecm_transmit(sio_port_id, dsm_item_type* packet) { dsm_free_packet(&packet); }

void hsu_al_ecm_flush_tx(sio_port_id, sio_done_callback) { HSU_ASSERT(false); }

// ---- Commands

template <typename T>
T& as(void* parameter) {
    HSU_ASSERT(parameter != nullptr);
    return *static_cast<T*>(parameter);
}

bool report_dte_ready() {
    const bool is_ready =
        (g.capabilities & kReadyWhenEnabled) != 0 ? g.is_enabled : g.host_is_ready;
    count_event(is_ready ? kReadyEvent : kNotReadyEvent);
    is_ready ? ECM_LOG("%s, high_dte_ready, ctx_ptr 0x%08X", &g)
             : ECM_LOG("%s, low_dte_ready, ctx_ptr 0x%08X", &g);
    return is_ready;
}

void serve_in_local_mode(std::uint32_t command, void* parameter) {
    switch (command) {
        case kSioNetworkConnected:
            cdc_ecm_notify_connection(g.function, as<std::uint8_t>(parameter) != 0);
            return;
        case kSioNetworkSpeed: {
            const std::uint32_t* rates = &as<std::uint32_t>(parameter);
            return notify_speed({rates[0], rates[1]});
        }
        case kSioHostMacGet:
            std::ranges::copy(g.mac, &as<char>(parameter));
            return;
    }
}

int hsu_al_ecm_ioctl(sio_port_id port, std::uint32_t command, void* parameter) {
    if (!stack_is_started()) return -1;
    const GiantLock lock;
    if (g.port != port) return -1;  // it is not open
    switch (command) {
        case kSioDtrNotify:
        case kSioDtrNotifyExt:
            g.dtr_changed = as<sio_line_callback>(parameter);
            tell_dtr();
            break;
        case kSioDtrQuiet:
        case kSioDtrQuietExt:
            g.dtr_changed = {};
            break;
        case kSioInboundFlowOn:
            if (port != kPortWithoutFlow) enable_inbound_flow();
            break;
        case kSioDtrGet:
            as<std::uint8_t>(parameter) = report_dte_ready();
            break;
        case kSioFlowControlSet:
            HSU_ASSERT(as<sio_flow_control>(parameter).tx == 0 &&
                       as<sio_flow_control>(parameter).rx == 0);
            break;
        case kSioFlowControlGet:
            as<sio_flow_control>(parameter) = {};
            break;
        case kSioPacketFilterNotify:
            g.filter_changed = as<sio_filter_callback>(parameter);
            break;
        case kSioIsEcmGet:
            as<std::uint8_t>(parameter) = g.is_local();
            break;
        case kSioEndpointGet:
            as<sio_endpoint>(parameter) = kEndpoint;
            break;
        default:
            if (g.is_local()) serve_in_local_mode(command, parameter);
    }
    return 0;
}

void hsu_al_ecm_iniche_tx(void* data, void* packet, std::uint32_t length) {
    // In modem mode the stack has its interface all the same, and nobody is there.
    if (!stack_is_started() || !g.is_local()) return g.local_release(packet);
    hsu_al_ecm_tx_data(packet, data, length);
}

void hsu_al_ecm_iniche_rx_done(void* frame) { hsu_al_ecm_rx_buffer_release(frame); }

}  // namespace

void hsu_al_ecm_register() {
    for (const sio_port_id port : kPorts) {
        const sio_driver_ops driver = {.open = hsu_al_ecm_open,
                                       .close = hsu_al_ecm_close,
                                       .ioctl = hsu_al_ecm_ioctl,
                                       .transmit = hsu_al_ecm_transmit,
                                       .flush_tx = hsu_al_ecm_flush_tx,
                                       .control_open = hsu_al_ecm_control_open,
                                       .control_close = hsu_al_ecm_control_close,
                                       .control_ioctl = hsu_al_ecm_ioctl,
                                       .control_transmit = hsu_al_ecm_control_transmit,
                                       .port_id = port};
        sio_register_driver(&driver);
    }
}

bool hsu_al_ecm_is_configured() { return g.is_configured(); }

int hsu_al_ecm_usb_iNiche_cb_reg(void (*receive)(void* frame, std::uint32_t length),
                                 void (**receive_done)(void* frame),
                                 void (**transmit)(void* data, void* packet, std::uint32_t length),
                                 void (*release)(void* packet)) {
    HSU_ASSERT(receive && receive_done && transmit && release);
    g.local_receive = receive;
    g.local_release = release;
    *receive_done = hsu_al_ecm_iniche_rx_done;
    *transmit = hsu_al_ecm_iniche_tx;
    return 1;
}

const hsu_ecm_statistics& hsu_al_ecm_statistics() { return g.statistics; }
