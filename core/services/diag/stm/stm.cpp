#include "core/services/diag/stm/stm.h"

#include <algorithm>

#include "core/debugtrace/tracer/tracer.h"
#include "core/services/diag/diagbuf/diagbuf.h"
#include "core/services/diag/diagpkt/diagpkt.h"
#include "core/services/diag/event/event.h"
#include "core/services/diag/signals/diag_signals.h"
#include "core/services/msg/msg.h"
#include "core/services/time/time.h"
#include "platform/bytes/bytes.h"

namespace {

constexpr std::uint8_t kOption = 1;
constexpr std::uint8_t kEventCommand = 96;
constexpr unsigned kLengthPlace = 13;

// All writers share it, also interrupts. It is there once the path is supported.
tracer_client* client = nullptr;
std::uint32_t failed_writes = 0;  // for a debugger

bool is_supported() {
    return client != nullptr || tracer_register_client(&client, kTracerEntityDiag, kOption) == 0;
}

void write_packet(const diagbuf_packet& packet) {
    if (!tracer_write_data(*client, kOption, packet.pieces())) ++failed_writes;
}

// A report of this event alone.
void write_event(std::uint16_t id, std::span<const std::uint8_t> payload,
                 const std::uint32_t* prefix) {
    const unsigned length_code = std::min<unsigned>(payload.size(), 3);
    diagbuf_packet packet;
    ByteWriter out(packet.scratch());
    if (prefix != nullptr) diagbuf_write_wrapper(out, *prefix);
    out.u8(kEventCommand);
    out.le16(static_cast<std::uint16_t>(2 + 8 + (length_code == 3) + payload.size()));
    out.le16(static_cast<std::uint16_t>(id | length_code << kLengthPlace));
    out.le64(time_get_ts());
    if (length_code == 3) out.u8(static_cast<std::uint8_t>(payload.size()));
    packet.add(out.written().data(), out.size());
    packet.add(payload.data(), payload.size());
    write_packet(packet);
}

void* switch_command(const void* request, std::uint16_t length) {
    ByteReader in(request, length);
    const auto header = in.bytes(4);
    const std::uint8_t state = in.u8();
    if (!in.ok()) return diagpkt_err_rsp(kDiagBadLength, request, length);
    const std::uint8_t result = diag_stm_enable(state);
    void* response = diagpkt_alloc(kDiagSubsystem, 5);
    if (response == nullptr) return nullptr;
    ByteWriter out(response, 5);
    out.bytes(header);
    out.u8(result);
    return response;
}

constexpr diagpkt_user_tbl_entry kRows[] = {{525, 525, switch_command}};
constexpr diagpkt_master_tbl kTable = {.subsys_id = 18, .count = 1, .table = kRows};

}  // namespace

void diag_stm_init() { diagpkt_tbl_reg(&kTable); }

std::uint8_t diag_stm_enable(std::uint8_t state) {
    if (!is_supported()) {
        MSG(kMsgHigh, "there is no hardware trace");
        return 0;
    }
    if (state > 1) {
        MSG(kMsgHigh, "the hardware trace has no state %u", state);
        return diag_stm_is_enabled();
    }
    diagbuf_trace_outlet = state == 1 ? write_packet : nullptr;
    event_trace_outlet = state == 1 ? write_event : nullptr;
    diag_request_drain();  // what is in the ring goes the new way
    return state;
}

bool diag_stm_is_enabled() { return diagbuf_trace_outlet != nullptr; }
