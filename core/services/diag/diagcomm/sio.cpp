#include <array>
#include <utility>

#include "core/buses/rdm/rdm.h"
#include "core/debugtrace/writers/writers.h"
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

// The host is held off below the first mark until the second one is reached.
constexpr std::uint32_t kFlowOffLevel = 10, kFlowOffItems = 3;
constexpr std::uint32_t kFlowOnLevel = 6, kFlowOnItems = 5;

// The modem's data leaves so many items to the firmware's own, and goes on at the next mark.
constexpr std::uint32_t kOwnItems = 7;
constexpr std::uint32_t kForwardLevel = 3, kForwardItems = 9;

diagcomm_io_conn& host = diagcomm_io_get(kDiagData, kDiagHostSide);

class HostPort final : public diagbuf_port {
  public:
    bool connected() const override { return diagcomm_io_status(host); }
    std::uint32_t session() const override { return session_; }

    std::span<std::uint8_t> buffer(diagbuf_lane kind) override {
        Lane& lane = lanes_[kind];
        if (lane.session != session_) begin(lane);
        if (kind == kDiagbufForwarded && pool().free_count <= kOwnItems) return {};
        if (lane.first == nullptr) lane.framing = diagbuf_get_framing();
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
        // The host has changed its framing meanwhile, and would not find the packets' ends.
        if (lane.framing != diagbuf_get_framing()) return begin(lane);
        lane.last->used = static_cast<std::uint16_t>(used);
        lane.last = nullptr;
        diagcomm_io_transmit(host, std::exchange(lane.first, nullptr));
    }

    // From the tasks of the serial ports and of whoever frees an item, as the next one.
    void connection_changed() {
        if (host.connected && !std::exchange(had_host_, true)) tracer_swevent(kTracerDiagConnected);
        ++session_;
        diag_signal(kDiagPortEvent);
        diag_fwd_signal(kDiagFwdHost);
    }
    void flow(bool on) {
        if (flows_.exchange(on) == on) return;
        if (on) {
            diag_signal(kDiagFlowOn);
            diag_fwd_signal(kDiagFwdFlow);
        } else {
            flow_stopped_ = true;
        }
    }

    void drop_unsent() {
        for (Lane& lane : std::span(lanes_).first(kDiagbufForwarded)) begin(lane);
    }
    void drop_forwarded() {
        for (Lane& lane : std::span(lanes_).subspan(kDiagbufForwarded)) {
            if (lane.session != session_) begin(lane);
        }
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
        diagbuf_framing framing = diagbuf_framing::kHdlc;
    };
    void begin(Lane& lane) {
        dsm_free_packet(&lane.first);
        lane.last = nullptr;
        lane.session = session_;
    }

    std::array<Lane, kDiagbufLanes> lanes_;
    std::array<std::uint32_t, kDiagbufLanes> drops_{};
    std::atomic<std::uint32_t> session_ = 1;
    bool had_host_ = false;
    std::atomic<bool> flows_ = true;
    std::atomic<bool> flow_stopped_ = false;  // and nobody has been told
};
HostPort port;

void close() {
    diagcomm_io_close(host);
    port.drop_unsent();
}

void watch_pool() {
    dsm_pool_mgmt_type* pool = &HostPort::pool();
    dsm_reg_mem_event_level(pool, kFlowOffLevel, kFlowOffItems);
    dsm_reg_mem_event_level(pool, kFlowOnLevel, kFlowOnItems);
    dsm_reg_mem_event_cb(pool, kFlowOffLevel, false,
                         [](dsm_pool_mgmt_type*, std::int8_t, std::uint32_t) { port.flow(false); });
    dsm_reg_mem_event_cb(pool, kFlowOnLevel, true,
                         [](dsm_pool_mgmt_type*, std::int8_t, std::uint32_t) { port.flow(true); });
    dsm_reg_mem_event_level(pool, kForwardLevel, kForwardItems);
    dsm_reg_mem_event_cb(
        pool, kForwardLevel, true,
        [](dsm_pool_mgmt_type*, std::int8_t, std::uint32_t) { diag_fwd_signal(kDiagFwdFlow); });
}

}  // namespace

void diagcomm_sio_init() {
    diagdsm_init();
    diagcomm_io_init(kDiagData, kDiagHostSide, kDiagdsmHostReceive, kDiagdsmHostTransmit);
    host.on_received = diag_rx_notify;
    host.on_connection = [] { port.connection_changed(); };
    host.on_lost = [] { diag_signal(kDiagLinksClose); };
    watch_pool();
    diagbuf_set_port(&port);
}

bool diagcomm_sio_open(sio_port_id id) {
    close();
    diagcomm_io_set_port(host, id);
    if (!diagcomm_io_open(host)) {
        MSG(kMsgHigh, "port 0x%04X cannot be opened", id);
        rdm_notify(kRdmDiag, -1);
        return false;
    }
    diagcomm_io_conn_changed(host);
    rdm_notify(kRdmDiag, 0);
    return true;
}

bool diagcomm_udp_open() {
    close();
    host.type = kDiagIoSocket;
    host.socket.is_server = true;
    return diagcomm_io_open(host);
}

void diagcomm_sio_close() {
    if (diagcomm_io_status(host)) diagcomm_io_flush_tx(host, kDrainMs);
    close();
    if (host.type == kDiagIoStream) rdm_notify(kRdmDiag, 0);
}

bool diagcomm_sio_conn_changed() {
    if (host.is_open()) dsm_empty_queue(&host.sent);
    if (diagcomm_io_status(host)) return true;
    port.drop_unsent();
    diagcomm_io_flush_tx(host, kDrainMs);  // what its driver has taken is not for the next one
    return false;
}

void diagcomm_sio_drop_forwarded() { port.drop_forwarded(); }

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
