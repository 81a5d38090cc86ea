// DLCI 1 to 3 as serial ports, and as devices of the mapper.
#include <algorithm>
#include <cstdio>
#include <utility>

#include "core/buses/rdm/rdm.h"
#include "dataservices/tethering/cmux/internal.h"

using namespace ds_mux;

namespace {

constexpr std::uint8_t kUnregistered = 255;
constexpr std::uint8_t kMostRetries = 10;
constexpr std::uint32_t kRetryDelayMs = 100;
constexpr int kAssigned = 0, kMapperBusy = 1;

// What the host's bit means for the port's user, and the commands that serve it.
struct Line {
    V24 bit;
    sio_command on, off, get, notify, quiet;
};
constexpr Line kLines[] = {
    {kRtc, kSioDtrOn, kSioDtrOff, kSioDtrGet, kSioDtrNotifyExt, kSioDtrQuietExt},
    {kDv, kSioCdOn, kSioCdOff, kSioCdGet, kSioCdNotify, kSioCdQuiet},
    {kIc, kSioRiOn, kSioRiOff, kSioRiGet, kSioRiNotify, kSioRiQuiet},
};

struct Port {
    enum State : std::uint8_t { kClosed, kAsked, kGiven, kOpen };

    State state = kClosed;
    std::uint8_t dlci = kUnregistered;
    std::uint32_t device = 0;
    std::uint8_t retries = 0;
    bool asks_again = false;
    dsm_watermark_type* received = nullptr;
    dsm_watermark_type* to_send = nullptr;
    std::uint8_t local = kFc;  // V24, as the next
    std::uint8_t host = 0;
    sio_line_callback callbacks[std::size(kLines)]{};
};
std::array<Port, kDsMuxPorts> ports;
Timer retry_timer;

Port& port_of(std::uint8_t dlci) { return ports[dlci - 1]; }

Port* find(sio_port_id id) {
    const std::uint32_t index = id - kSioCmux;
    return index < ports.size() && ports[index].dlci != kUnregistered ? &ports[index] : nullptr;
}

// ---- The mapper. Its user may open a port before it has answered.

void set_assignment(Port& port, Port::State state) {
    if (port.state != Port::kOpen) port.state = state;
}

void ds_mux_logical_rdm_assign_port_cb(int status, std::uint32_t, std::uint32_t device) {
    if (!ds_mux_phys_is_open()) return;
    Port& port = ports[device - kRdmCmux1];
    if (status != kMapperBusy || port.retries == kMostRetries) {
        return set_assignment(port, status == kAssigned ? Port::kGiven : Port::kClosed);
    }
    ++port.retries;
    port.asks_again = true;
    retry_timer.start(kRetryDelayMs);
}

void ask_mapper(Port& port) {
    set_assignment(port, Port::kAsked);
    if (rdm_assign_port_ext(kRdmCmux, port.device, ds_mux_logical_rdm_assign_port_cb) == 0) {
        set_assignment(port, Port::kClosed);
    }
}

void ds_mux_logical_rdm_oprt_timer_cb(Signal, std::uint32_t) {
    for (Port& port : ports) {
        if (std::exchange(port.asks_again, false)) ask_mapper(port);
    }
}

// ---- Lines

void ds_mux_logical_relay_v24_sig(const Port& port) {
    ds_mux_send_cmd({Command::kLinesChanged, port.dlci, port.local});
}

void set_local(Port& port, V24 bit, bool on) {
    const std::uint8_t now = on ? port.local | bit : port.local & ~bit;
    if (std::exchange(port.local, now) != now) ds_mux_logical_relay_v24_sig(port);
}

void set_host(Port& port, std::uint8_t now) {
    const std::uint8_t changed = std::exchange(port.host, now) ^ now;
    for (std::size_t i = 0; i < std::size(kLines); ++i) {
        const auto [function, argument] = port.callbacks[i];
        if ((changed & kLines[i].bit) != 0 && function != nullptr) function(argument);
    }
}

int line_command(Port& port, std::uint32_t command, void* parameter) {
    for (std::size_t i = 0; i < std::size(kLines); ++i) {
        const Line& line = kLines[i];
        if (command == line.on || command == line.off) {
            set_local(port, line.bit, command == line.on);
        } else if (command == line.quiet) {
            port.callbacks[i] = {};
        } else if (command == line.get && parameter != nullptr) {
            *static_cast<std::uint8_t*>(parameter) = (port.host & line.bit) != 0;
        } else if (command == line.notify && parameter != nullptr) {
            const auto& given = port.callbacks[i] = *static_cast<sio_line_callback*>(parameter);
            if (line.bit != kRtc) return 0;
            MSG(kMsgLow, "ds_mux_ioctl ENABLE DTR EVT EXT cb 0x%x data 0x%x ",
                reinterpret_cast<std::uint32_t>(given.function), err_word(given.argument));
        } else {
            continue;
        }
        return 0;
    }
    return -1;
}

// ---- The driver. The framework calls it for open ports only.

void take_queues(Port& port, const sio_open_type& record) {
    port.received = record.rx_queue;
    port.to_send = record.tx_queue;
}

int ds_mux_logical_drv_sio_open(sio_open_type* record) {
    Port* port = find(record->port_id);
    if (port == nullptr) {
        MSG_ERROR("ds_mux_logical_drv_sio_open index is invalid  index %d  ",
                  record->port_id - kSioCmux);
        return kDsMuxNoRecord;
    }
    if (port->state == Port::kOpen) return kDsMuxFailed;
    take_queues(*port, *record);
    port->state = Port::kOpen;
    port->local |= kFc;
    ds_mux_send_cmd({Command::kPortOpened, port->dlci, 0});
    return 0;
}

void ds_mux_logical_drv_sio_close(sio_port_id id, sio_done_callback done) {
    Port& port = *find(id);
    port.state = Port::kClosed;
    port.local = kFc;
    take_queues(port, {});
    std::ranges::fill(port.callbacks, sio_line_callback{});
    ds_mux_send_cmd({Command::kPortClosed, port.dlci, 0});
    if (done != nullptr) done();
}

int ds_mux_logical_drv_sio_ioctl(sio_port_id id, std::uint32_t command, void* parameter) {
    Port& port = *find(id);
    MSG(kMsgLow, " ds_mux_logical_drv_sio_ioctl stream id %d  port id %d  cmd %d", port.dlci, id,
        command);
    if (command == kSioInboundFlowOn || command == kSioInboundFlowOff) {
        set_local(port, kFc, command == kSioInboundFlowOff);
    } else if (command == kSioModeChange && parameter != nullptr) {
        take_queues(port, *static_cast<const sio_open_type*>(parameter));
    } else {
        return line_command(port, command, parameter);
    }
    return 0;
}

void ds_mux_logical_drv_sio_transmit(sio_port_id id, dsm_item_type* packet) {
    const Port& port = *find(id);
    const std::uint32_t length = dsm_length_packet(packet);
    if (port.to_send != nullptr && length != 0) {
        log_logical(kLogFromPort, port.dlci, packet);
        if (ds_mux_io_transmit_data(port.dlci, port.local, packet) == kDsMuxOk) return;
    } else {
        dsm_free_packet(&packet);
    }
    MSG_ERROR(" ds_mux_logical_drv_sio_transmit couldn't transmit index %d  tx ptr %x  len  %d",
              port.dlci - 1, err_word(port.to_send), length);
}

ds_mux_result ds_mux_logicali_driver_init(int (*register_driver)(const sio_driver_ops*)) {
    if (register_driver == nullptr) {
        MSG_ERROR("ds_mux_logicali_driver_init: NULL register driver call back ");
        return kDsMuxFailed;
    }
    for (std::uint8_t i = 0; i < kDsMuxPorts; ++i) {
        const sio_driver_ops driver{.open = ds_mux_logical_drv_sio_open,
                                    .close = ds_mux_logical_drv_sio_close,
                                    .ioctl = ds_mux_logical_drv_sio_ioctl,
                                    .transmit = ds_mux_logical_drv_sio_transmit,
                                    .control_open = ds_mux_logical_drv_sio_open,
                                    .control_close = ds_mux_logical_drv_sio_close,
                                    .control_ioctl = ds_mux_logical_drv_sio_ioctl,
                                    .control_transmit = ds_mux_logical_drv_sio_transmit,
                                    .port_id = sio_port_id(kSioCmux + i)};
        rdm_device_type device{ports[i].device, "", driver.port_id};
        std::snprintf(device.name, sizeof device.name, "RDM_MUX_DEV_%d", i);
        if (register_driver(&driver) != 0) {
            ports[i].dlci = i + 1;
            if (rdm_register_device(&device) != 0) continue;
        }
        MSG_ERROR(" Error in registering the device:%d", device.id);
    }
    return kDsMuxOk;
}

}  // namespace

namespace ds_mux {

void ds_mux_logical_init() {
    for (std::uint32_t i = 0; i < ports.size(); ++i) ports[i].device = kRdmCmux1 + i;
    ds_mux_set_sig_handler(kRetrySignal, ds_mux_logical_rdm_oprt_timer_cb, 0);
}

void start_port_assignment() {
    if (!retry_timer.hbx_bridge_timer_create(kRetrySignal)) return;
    ds_mux_enable_sig(kRetrySignal);
    for (Port& port : ports) {
        port.retries = 0;
        rdm_set_compatible(kRdmCmux, port.device);
        ask_mapper(port);
    }
}

void stop_port_assignment() {
    retry_timer.remove();
    ds_mux_disable_sig(kRetrySignal);
    for (Port& port : ports) {
        port.asks_again = false;
        set_assignment(port, Port::kClosed);
    }
}

void ds_muxi_cmd_hdlr(const Command& command) {
    switch (command.kind) {
        case Command::kPortOpened:
            return MSG(kMsgMedium, "the port of DLCI %d is open", command.dlci);
        case Command::kPortClosed:
            return ds_mux_prepare_and_send_msc_message(command.dlci, kFc);
        case Command::kLinesChanged:
            return ds_mux_prepare_and_send_msc_message(command.dlci, command.lines | kRtr);
    }
}

dsm_watermark_type* transmit_queue(std::uint8_t dlci) { return port_of(dlci).to_send; }

void ds_mux_logical_input_rx_data(std::uint8_t dlci, dsm_item_type** data) {
    const Port& port = port_of(dlci);
    if (port.state != Port::kOpen || port.received == nullptr) {
        MSG_ERROR("ds_mux_logical_input_rx_data input failed rx queue %x port status %d",
                  err_word(port.received), port.state);
    } else if (dsm_length_packet(*data) != 0) {
        log_logical(kLogToPort, dlci, *data);
        dsm_enqueue(port.received, data);
    }
    dsm_free_packet(data);
}

void ds_mux_logical_set_v24_from_host(std::uint8_t dlci, std::uint8_t status) {
    if (!has_port(dlci) || (status & kLastOctet) == 0) return;
    Port& port = port_of(dlci);
    if (((port.host ^ status) & kFc) != 0) {
        (status & kFc) != 0 ? ds_mux_disable_flow_mask(dlci, kStoppedHere)
                            : ds_mux_enable_flow_mask(dlci, kStoppedHere);
    }
    set_host(port, status);
}

// So that the host's next FC is a change again.
void forget_host_flow_control() {
    for (Port& port : ports) port.host &= ~kFc;
}

void ds_mux_logical_notify_conneted_dlci(std::uint8_t dlci) {
    const Port& port = port_of(dlci);
    if ((port.local & (kDv | kRtc)) != 0 || (port.local & kFc) == 0) {
        ds_mux_logical_relay_v24_sig(port);
    }
}

void ds_mux_logical_notify_disconneted_dlci(std::uint8_t dlci) {
    Port& port = port_of(dlci);
    if (port.to_send != nullptr) dsm_empty_queue(port.to_send);
    set_host(port, 0);
}

}  // namespace ds_mux

ds_mux_result ds_mux_ext_sio_init(int (*register_driver)(const sio_driver_ops* driver)) {
    MSG(kMsgMedium, "ds_mux_ext_sio_init(): ");
    return ds_mux_logicali_driver_init(register_driver);
}

dsm_item_type* ds_mux_logical_get_rx_item(std::uint8_t dlci) {
    if (!has_port(dlci) || port_of(dlci).received == nullptr) return nullptr;
    return dsm_dequeue(port_of(dlci).received);
}
