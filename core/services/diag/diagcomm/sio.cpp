#include <array>
#include <utility>

#include "core/buses/rdm/rdm.h"
#include "core/services/diag/diagbuf/diagbuf.h"
#include "core/services/diag/diagcomm/diagcomm.h"
#include "core/services/diag/diagcomm/io.h"
#include "core/services/diag/event/event.h"
#include "core/services/diag/signals/diag_signals.h"
#include "core/services/msg/msg.h"
#include "platform/bytes/bytes.h"

namespace {

constexpr std::uint32_t kDrainMs = 400;
constexpr std::uint16_t kDropEvent = 2618;
constexpr std::uint8_t kHostPort = 2;
constexpr std::uint8_t kFrameEnd = 0x7E;

// The host is held off below the first mark until the second one is reached.
constexpr std::uint32_t kFlowOffLevel = 10, kFlowOffItems = 3;
constexpr std::uint32_t kFlowOnLevel = 6, kFlowOnItems = 5;

diagcomm_io_conn host;

class HostPort final : public diagbuf_port {
  public:
    bool connected() const override { return diagcomm_io_status(host); }
    std::uint32_t session() const override { return session_; }

    std::span<std::uint8_t> buffer(diagbuf_lane kind) override {
        Lane& lane = lanes_[kind];
        if (lane.session != session_) begin(lane);
        dsm_item_type* item = flows_ ? dsm_new_buffer(&pool()) : nullptr;
        if (flow_stopped_.exchange(false)) diagcomm_report_drops(0, kHostPort);
        if (item == nullptr) {
            if (drops_[kind] != UINT32_MAX) ++drops_[kind];
            return {};
        }
        if (lane.last != nullptr) lane.last->used = lane.last->size;
        (lane.last != nullptr ? lane.last->pkt_ptr : lane.first) = item;
        lane.last = item;
        return {item->data_ptr, item->size};
    }

    void send(diagbuf_lane kind, std::size_t used) override {
        Lane& lane = lanes_[kind];
        if (lane.session != session_) return begin(lane);
        if (lane.first == nullptr) return;
        lane.last->used = static_cast<std::uint16_t>(used);
        lane.last = nullptr;
        diagcomm_io_transmit(host, std::exchange(lane.first, nullptr));
    }

    // From the tasks of the serial ports and of whoever frees an item, as the next one.
    void diagcomm_io_set_connected(bool is_there) {
        if (host.connected.exchange(is_there) == is_there) return;
        ++session_;
        diag_signal(kDiagPortEvent);
    }
    void flow(bool on) {
        if (flows_.exchange(on) == on) return;
        if (on) {
            diag_signal(kDiagFlowOn);
        } else {
            flow_stopped_ = true;
        }
    }

    void drop_unsent() {
        for (Lane& lane : lanes_) begin(lane);
    }
    std::uint32_t drops(diagbuf_lane kind) const { return drops_[kind]; }
    void reset_counts() { drops_ = {}; }

    static dsm_pool_mgmt_type& pool() { return diagdsm_get(kDiagdsmHostTransmit); }

  private:
    // The packets under construction.
    struct Lane {
        dsm_item_type* first = nullptr;
        dsm_item_type* last = nullptr;
        std::uint32_t session = 0;
    };
    void begin(Lane& lane) {
        dsm_free_packet(&lane.first);
        lane.last = nullptr;
        lane.session = session_;
    }

    std::array<Lane, kDiagbufLanes> lanes_;
    std::array<std::uint32_t, kDiagbufLanes> drops_{};
    std::atomic<std::uint32_t> session_ = 1;
    std::atomic<bool> flows_ = true;
    std::atomic<bool> flow_stopped_ = false;  // and nobody has been told
};
HostPort port;

void read_dtr(void*) {
    std::uint8_t on = 0;
    port.diagcomm_io_set_connected(diagcomm_io_ioctl(host, kSioDtrGet, &on) == 0 && on != 0);
    MSG(kMsgMedium, "port type %u, connected %u, told by thread 0x%x", host.type,
        unsigned{host.connected}, err_word(kron_thread_get_id()));
}

void close() {
    port.diagcomm_io_set_connected(false);
    diagcomm_io_close(host);
    port.drop_unsent();
}

void diagcomm_io_notify_rx(dsm_item_type* packet) {
    dsm_enqueue(&host.received, &packet);
    diag_rx_notify();
}

void diagcomm_io_set_open_params(sio_open_type& record) {
    record.stream_mode = 3;
    record.rx_bitrate = record.tx_bitrate = 17;
    record.tail_char_used = 1;
    record.tail_char = kFrameEnd;
    record.tx_flow = record.rx_flow = 1;
    record.rx_func = diagcomm_io_notify_rx;
}

void diagcomm_io_conn_changed() {
    sio_line_callback callback{read_dtr, nullptr};
    diagcomm_io_ioctl(host, kSioDtrNotify, &callback);
    read_dtr(nullptr);
}

void watch_pool() {
    dsm_pool_mgmt_type* pool = &HostPort::pool();
    dsm_reg_mem_event_level(pool, kFlowOffLevel, kFlowOffItems);
    dsm_reg_mem_event_level(pool, kFlowOnLevel, kFlowOnItems);
    dsm_reg_mem_event_cb(pool, kFlowOffLevel, false,
                         [](dsm_pool_mgmt_type*, std::int8_t, std::uint32_t) { port.flow(false); });
    dsm_reg_mem_event_cb(pool, kFlowOnLevel, true,
                         [](dsm_pool_mgmt_type*, std::int8_t, std::uint32_t) { port.flow(true); });
}

}  // namespace

void diagcomm_sio_init() {
    diagdsm_init();
    diagcomm_io_init(host, kDiagdsmHostReceive, kDiagdsmHostTransmit);
    diagcomm_io_set_open_params(host.record);
    watch_pool();
    diagbuf_set_port(&port);
}

bool diagcomm_sio_open(sio_port_id id) {
    close();
    host.record.port_id = id;
    if (!diagcomm_io_open(host)) {
        MSG(kMsgHigh, "port 0x%04X cannot be opened", id);
        rdm_notify(kRdmDiag, -1);
        return false;
    }
    diagcomm_io_conn_changed();
    rdm_notify(kRdmDiag, 0);
    return true;
}

void diagcomm_sio_close() {
    if (diagcomm_io_status(host)) diagcomm_io_flush_tx(host, kDrainMs);
    close();
    rdm_notify(kRdmDiag, 0);
}

bool diagcomm_sio_conn_changed() {
    if (diagcomm_io_status(host)) return true;
    port.drop_unsent();
    if (host.is_open()) dsm_empty_queue(&host.sent);
    return false;
}

dsm_item_type* diagcomm_sio_get_rx() { return diagcomm_io_dequeue(host); }

std::uint32_t diagcomm_sio_drop_count(diagbuf_lane lane) { return port.drops(lane); }
void diagcomm_sio_reset_counts() { port.reset_counts(); }

void diagcomm_report_drops(std::uint8_t percentage, std::uint8_t port_kind) {
    const diagbuf_counts_type ring = diagbuf_counts();
    std::uint8_t payload[36];
    ByteWriter out(payload);
    for (const std::uint32_t count :
         {ring.log_failures, ring.log_allocations, ring.msg_failures, ring.msg_allocations,
          port.drops(kDiagbufRing), port.drops(kDiagbufResponses), std::uint32_t{0}}) {
        out.le32(count);
    }
    out.u8(percentage);
    out.u8(1);
    out.fill(0, 5);
    out.u8(port_kind);
    event_report_payload(kDropEvent, sizeof payload, payload);
}
