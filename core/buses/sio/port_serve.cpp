/*
 * Does the serving task's work at one port: reports line changes, moves a limited number of pieces
 * each way and then reports a finished flush. Both directions copy through the one buffer `piece`,
 * which only this task may use. Callbacks can close the port or open it anew, so its session is
 * compared before work goes on. The result tells the task's loop whether to return at once, after
 * a pause, or on news only.
 */
#include <algorithm>
#include <array>

#include "core/buses/sio/ports.h"

#include "core/services/msg/msg.h"

namespace sio {
namespace {

constexpr std::uint32_t kItemSize = 1024;
constexpr std::uint32_t kItems = 8;
constexpr std::uint32_t kItemsToGoOn = kItems / 2;
constexpr std::uint32_t kGoOnLevel = 0;
constexpr std::uint32_t kPoolId = 0x53494F;

struct Pool {
    dsm_pool_mgmt_type pool;
    alignas(64) std::array<std::uint8_t, kItems*(kItemSize + 68) + 12> area;
};
std::array<Pool, kPorts> pools;

// What is on its way between a wire and a packet.
std::array<std::uint8_t, 8192> piece;
// At most 8 * 8192 = 65536 bytes each way, then the other ports have their turn.
constexpr int kPiecesInTurn = 8;

void report_lines(Port& port) {
    const std::uint32_t session = port.session;
    const std::uint8_t now = port.wire->lines();
    const std::uint8_t changed = now ^ port.lines;
    // Noted before the callbacks run, so that a change during one of them is found in the next
    // turn. With 5 (DTR and CD) known and 1 now, `changed` is 4 and only CD is reported.
    port.lines = now;

    constexpr struct {
        Line line;
        sio_line_callback Port::*callback;
    } kReports[] = {{kDtr, &Port::dtr}, {kCd, &Port::cd}, {kRi, &Port::ri}};
    for (const auto& report : kReports) {
        const sio_line_callback callback = port.*report.callback;
        if ((changed & report.line) == 0 || callback.function == nullptr) continue;
        callback.function(callback.argument);
        if (!port.is_open(session)) return;
    }
    if ((changed & kRts) != 0 && port.rts.function != nullptr) {
        port.rts.function((now & kRts) != 0);
    }
}

Rest receive_piece(Port& port) {
    Wire& wire = *port.wire;
    const std::size_t free = std::size_t{port.pool->free_count} * port.pool->item_size;
    const std::size_t room = std::min<std::size_t>(free, sio_receive_room(port.record));
    // Asks for one byte even without room, to tell a stuck port from an idle one. Room for 100
    // bytes asks for 100, room for 20000 for 8192.
    const std::size_t wanted = std::clamp<std::size_t>(room, 1, piece.size());
    const std::size_t count =
        wire.peek(wire.keeps_packets() ? std::span(piece) : std::span(piece).first(wanted));
    if (count == 0) return Rest::kNothing;
    // Nothing has been dropped yet, so the wire still holds the bytes for a later try.
    if (count > room) return Rest::kStuck;

    dsm_item_type* packet = nullptr;
    const std::uint32_t taken =
        dsm_pushdown_tail_ext(&packet, piece.data(), static_cast<std::uint32_t>(count), port.pool);
    // Part of a packet is of no use and is freed, while the wire keeps the whole; a byte stream
    // goes on with what fitted.
    if (taken == 0 || (taken < count && wire.keeps_packets())) {
        dsm_free_packet(&packet);
        return Rest::kStuck;
    }
    // Before the delivery, whose callback may close the port.
    wire.drop(taken);
    sio_deliver(port.record, packet);
    return Rest::kMore;
}

Rest send_piece(Port& port) {
    Wire& wire = *port.wire;
    // The rest of a partly written packet goes before the queue.
    if (port.sending == nullptr) port.sending = dsm_dequeue(port.record.tx_queue);
    if (port.sending == nullptr) return Rest::kNothing;

    std::uint32_t offset = 0;
    std::uint32_t count = piece.size();
    dsm_seek_extract(&port.sending, &offset, piece.data(), &count);
    if (wire.keeps_packets() && count < dsm_length_packet(port.sending)) {
        MSG_ERROR("packet of %u bytes for port 0x%04X dropped, too long",
                  unsigned(dsm_length_packet(port.sending)), port.record.port_id);
        dsm_free_packet(&port.sending);
        return Rest::kMore;
    }
    const std::size_t taken = wire.write(std::span(piece).first(count));
    // An empty packet passes this line and is freed below, as nothing taken equals its length.
    if (taken == 0 && count != 0) return Rest::kNothing;  // the wire tells when it has room
    if (taken == dsm_length_packet(port.sending)) {
        dsm_free_packet(&port.sending);
    } else {
        // Of 10000 bytes in a byte stream at most 8192 go at once; the other 1808 stay in
        // `sending`.
        dsm_pullup_ext(&port.sending, nullptr, static_cast<std::uint32_t>(taken));
    }
    return Rest::kMore;
}

void report_flushed(Port& port) {
    if (port.flushed == nullptr || port.sending != nullptr) return;
    if (!dsm_is_wm_empty(port.record.tx_queue)) return;
    const sio_done_callback flushed = port.flushed;
    // Cleared first: the callback may ask for another flush, which must not be lost.
    port.flushed = nullptr;
    flushed();
}

}  // namespace

dsm_pool_mgmt_type* receive_pool(std::size_t port) { return &pools[port].pool; }

void receive_pools_init() {
    for (auto& [pool, area] : pools) {
        dsm_init_pool(&pool, area.data(), area.size(), kItemSize, 0, kPoolId);
        dsm_reg_mem_event_level(&pool, kGoOnLevel, kItemsToGoOn);
        // Wakes the task, so that a port stuck for want of items need not wait out its pause. A
        // pool brought by the client gets no such event here.
        dsm_reg_mem_event_cb(
            &pool, kGoOnLevel, true,
            [](dsm_pool_mgmt_type*, std::int8_t, std::uint32_t) { byte_ports_changed(); });
    }
}

// The callbacks may close the port, and what its stream brought is gone with it.
Rest port_serve(Port& port) {
    const std::uint32_t session = port.session;
    report_lines(port);

    Rest received = Rest::kMore;
    // Stuck at the first piece leaves 1 here and stays stuck; two pieces moved and then stuck
    // leave 3, which counts as progress and keeps the pause short.
    int tries = 0;
    for (; tries < kPiecesInTurn && received == Rest::kMore; ++tries) {
        if (!port.is_open(session)) return Rest::kMore;
        received = port.inbound ? receive_piece(port) : Rest::kNothing;
    }
    if (received == Rest::kStuck && tries > 1) received = Rest::kMore;  // some has moved
    Rest sent = Rest::kMore;
    for (int i = 0; i < kPiecesInTurn && sent == Rest::kMore; ++i) {
        if (!port.is_open(session)) return Rest::kMore;
        sent = send_piece(port);
    }
    // Also reached when the wire is full, so report_flushed looks for itself whether anything
    // still waits.
    if (sent == Rest::kNothing) report_flushed(port);
    return sent == Rest::kMore ? Rest::kMore : received;
}

}  // namespace sio
