#include <algorithm>
#include <array>

#include "core/buses/sio/bit_rates.h"
#include "core/buses/sio/ports.h"
#include "core/kernel/signals.h"
#include "core/kernel/threads.h"
#include "core/kernel/time_counts.h"
#include "platform/kernel/kernel.h"

namespace sio {
namespace {

using State = Port::State;

std::array<Port, kPorts> ports;  // one bit of `released` each

constexpr std::uint32_t kChanged = 1;
// A look for room that is in vain doubles the pause before the next: a host that stays away must
// not keep the module from sleeping.
constexpr std::uint64_t kFirstPause = kernel::kCountsPerTick, kLongestPause = 128 * kFirstPause;
kron_signal_t changed;
kron_signal_t released;
kron_thread_t server = nullptr;

struct Range {
    sio_port_id first;
    std::uint16_t count;
    Wire* (*wire_of)(sio_port_id port);
};
std::array<Range, 8> ranges;
std::size_t range_count = 0;

Wire* wire_of(sio_port_id port) {
    for (std::size_t i = 0; i < range_count; ++i) {
        const Range& range = ranges[i];
        if (port >= range.first && port - range.first < range.count) return range.wire_of(port);
    }
    return nullptr;
}

static_assert(kPorts <= 32);
std::uint32_t bit_of(const Port& port) { return 1U << (&port - ports.data()); }

Port* find(sio_port_id id) {
    for (Port& port : ports) {
        if (port.state == State::kOpen && port.record.port_id == id) return &port;
    }
    return nullptr;
}

// Null when the port is in use, up to the end of its close, or too many are.
Port* take(const sio_open_type& record) {
    const kernel::InterruptLock lock;
    Port* free = nullptr;
    for (Port& port : ports) {
        if (port.state == State::kFree) {
            free = &port;
        } else if (port.record.port_id == record.port_id) {
            return nullptr;
        }
    }
    if (free != nullptr) {
        *free = {.state = State::kTaken, .session = free->session + 1, .record = record};
    }
    return free;
}

dsm_pool_mgmt_type* pool_of(const Port& port, const sio_open_type& record) {
    const sio_open_param* param = record.open_param;
    if (param != nullptr && param->rx_pool != nullptr) return param->rx_pool;
    return receive_pool(&port - ports.data());
}

// A wire that has no rate or flow control refuses them.
void apply_settings(Wire& wire, sio_open_type record) {
    sio_flow_control flow{record.tx_flow, record.rx_flow};
    wire.ioctl(kSioFlowControlSet, &flow);
    if (record.rx_bitrate != kSioBitRateBest) wire.ioctl(kSioBitRateSet, &record.rx_bitrate);
}

int open(sio_open_type* record) {
    if (record->tx_queue == nullptr) return -1;
    Wire* wire = wire_of(record->port_id);
    if (wire == nullptr) return -1;
    Port* port = take(*record);
    if (port == nullptr) return -1;
    if (!wire->attach()) {
        port->state = State::kFree;
        return -1;
    }
    apply_settings(*wire, *record);
    port->pool = pool_of(*port, *record);
    port->wire = wire;
    port->state = State::kOpen;
    byte_ports_changed();
    return 0;
}

// What still waits is dropped. From here on the queues are the owner's again.
void release(Port& port) {
    dsm_free_packet(&port.sending);
    dsm_empty_queue(port.record.tx_queue);
    port.wire->detach();
    if (port.flushed != nullptr) port.flushed();
    const sio_done_callback closed = port.closed;
    port.state = State::kFree;  // the callback may open it again
    if (closed != nullptr) closed();
}

void close(sio_port_id id, sio_done_callback done) {
    Port* port = find(id);
    if (port == nullptr) {
        if (done != nullptr) done();
        return;
    }
    port->closed = done;
    if (kron_thread_get_id() == server) return release(*port);  // in a callback of the port

    const std::uint32_t session = port->session;
    kron_signal_clear(&released, bit_of(*port));
    port->state = State::kClosing;
    byte_ports_changed();
    // By now its place may be free, and even somebody else's, who waits for the same bit.
    const bool is_closing = port->state == State::kClosing && port->session == session;
    if (done == nullptr && is_closing) kron_signal_wait(&released, bit_of(*port), kSignalClear);
}

int ioctl(sio_port_id id, std::uint32_t command, void* parameter) {
    Port* port = find(id);
    if (port != nullptr) return port_ioctl(*port, command, parameter);
    // The driver's own calls may have it: the wire knows what can be set then.
    Wire* wire = wire_of(id);
    return wire == nullptr ? -1 : wire->ioctl(command, parameter);
}

void transmit(sio_port_id id, dsm_item_type* packet) {
    const Port* port = find(id);
    if (port == nullptr) return dsm_free_packet(&packet);
    dsm_enqueue(port->record.tx_queue, &packet);
    byte_ports_changed();
}

void flush(sio_port_id id, sio_done_callback done) {
    Port* port = find(id);
    if (port == nullptr) {
        if (done != nullptr) done();
        return;
    }
    port->flushed = done;
    byte_ports_changed();
}

Rest serve(Port& port) {
    if (port.state == State::kOpen) return port_serve(port);
    if (port.state == State::kClosing) {
        const bool awaited = port.closed == nullptr;
        release(port);
        if (awaited) kron_signal_set(&released, bit_of(port));
    }
    return Rest::kNothing;
}

}  // namespace

int register_byte_ports(sio_port_id first, std::uint16_t count,
                        Wire* (*wire_of_port)(sio_port_id port)) {
    const kernel::InterruptLock until_noted;  // a user may open a port as soon as it is registered
    if (range_count == ranges.size()) return 0;
    const sio_driver_ops driver = {
        .open = open,
        .close = close,
        .ioctl = ioctl,
        .transmit = transmit,
        .flush_tx = flush,
        .port_id = first,
        .port_count = count,
    };
    if (sio_register_driver(&driver) == 0) return 0;
    ranges[range_count++] = {first, count, wire_of_port};
    return 1;
}

void byte_ports_changed() { kron_signal_set(&changed, kChanged); }

void byte_ports_init() {
    kron_signal_init(&changed);
    kron_signal_init(&released);
    receive_pools_init();
}

void serve_byte_ports() {
    server = kron_thread_get_id();
    for (std::uint64_t pause = kFirstPause;;) {
        Rest rest = Rest::kNothing;
        for (Port& port : ports) rest = std::max(rest, serve(port));
        if (rest != Rest::kStuck) pause = kFirstPause;
        if (rest == Rest::kMore) continue;
        const std::uint64_t wait = rest == Rest::kNothing ? kKronForever : pause;
        const bool has_news =
            kron_signal_wait_timed(&changed, kChanged, kSignalClear, nullptr, wait) == 0;
        if (!has_news) pause = std::min(2 * pause, kLongestPause);
    }
}

}  // namespace sio
