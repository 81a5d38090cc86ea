// The tracer's diagnostic commands.
#include <algorithm>
#include <iterator>

#include "core/debugtrace/tracer/board.h"
#include "core/debugtrace/tracer/requests.h"
#include "core/debugtrace/tracer/tracer.h"
#include "core/services/diag/diagpkt/diagpkt.h"

namespace {

constexpr std::size_t kHeader = 4;
constexpr std::size_t kLongestResponse = 134;
constexpr std::uint8_t kNotSupported = 3;
constexpr std::uint32_t kMostTestEvents = 100'000;

template <std::size_t kBits>
void write_mask(ByteWriter& out, const std::bitset<kBits>& mask) {
    for (std::size_t first = 0; first < kBits; first += 8) {
        std::uint8_t byte = 0;
        for (unsigned bit = 0; bit < 8; ++bit) byte |= mask[first + bit] << bit;
        out.u8(byte);
    }
}

std::uint8_t up_or_not() { return tracer_state.is_up ? kTracerDone : kTracerNotUp; }

void status(ByteReader&, ByteWriter& out) {
    const tracer_state_type& state = tracer_state;
    out.u8(tracer_output_is_on() | dbgss_clock_is_held(dbgss_clock_holder::kTracer) << 1 |
           state.has_ports << 2 | state.is_up << 3 | state.has_time << 4);
    out.u8(state.is_up ? state.entities.count() : 0);
    out.le16(state.is_up ? state.events.count() : 0);
}

void set_entity(ByteReader& in, ByteWriter& out) {
    const bool on = in.u8() != 0;
    out.u8(tracer_set_entity(in.u8(), on));
}

void set_event(ByteReader& in, ByteWriter& out) {
    const bool on = in.u8() != 0;
    out.u8(tracer_set_swevent(in.le32(), on));
}

void limits(ByteReader&, ByteWriter& out) {
    out.u8(up_or_not());
    out.fill(0, 3);
    out.le32(kTracerEvents - 1);
    out.le32(tracer_timer_khz());
}

void event_mask(ByteReader&, ByteWriter& out) {
    out.u8(up_or_not());
    out.u8(kTracerEvents);
    write_mask(out, tracer_state.events);
    out.fill(0, 16);
}

void not_supported(ByteReader&, ByteWriter& out) { out.u8(kNotSupported); }

// Each carries its number in the run.
void test_events(ByteReader& in, ByteWriter& out) {
    const std::uint8_t id = in.u8();
    const std::uint32_t count = std::min(in.le32(), kMostTestEvents);
    std::uint32_t written = 0;
    for (std::uint32_t i = 0; i < count; ++i) written += tracer_swevent_data(id, {i});
    out.u8(written != count);
    out.u8(id);
    out.le32(written);
}

void test_data(ByteReader& in, ByteWriter& out) {
    tracer_client* client;
    if (tracer_register_client(&client, in.u8(), 0) != 0) return out.u8(1);
    const std::span<const std::uint8_t> pieces[] = {in.rest()};
    out.u8(!tracer_write_data(*client, 0, pieces));
    tracer_unregister_client(client);
}

constexpr dbgss_command kCommands[] = {
    {0x105, 4, status},
    {0x106, 5, [](ByteReader& in, ByteWriter& out) { out.u8(tracer_set_output(in.u8() != 0)); }},
    {0x107, 4, [](ByteReader&, ByteWriter& out) { write_mask(out, tracer_state.entities); }},
    {0x108, 6, set_entity},
    {0x109, 4, limits},
    {0x10A, 4, event_mask},
    {0x10B, 9, set_event},
    {0x10C, 5, [](ByteReader& in, ByteWriter& out) { out.u8(tracer_set_time_stamps(in.u8())); }},
    {0x10D, 4, not_supported},
    {0x10E, 4, not_supported},
    {0x10F, 4, not_supported},
    {0x130, 8, [](ByteReader& in, ByteWriter& out) { out.u8(!tracer_swevent(in.le32())); }},
    {0x1FE, 9, test_events},
    {0x1FF, 5, test_data},
};

void* serve(const void* request, std::uint16_t length) {
    return dbgss_serve(kCommands, request, length);
}

constexpr diagpkt_user_tbl_entry kRows[] = {
    {0x105, 0x10F, serve}, {0x130, 0x130, serve}, {0x1FE, 0x1FF, serve}};
diagpkt_master_tbl table{
    .subsys_id = kDbgssSubsystem, .count = std::size(kRows), .proc_id = kDiagNone, .table = kRows};

}  // namespace

void* dbgss_serve(std::span<const dbgss_command> commands, const void* request,
                  std::uint16_t length) {
    const auto command =
        std::ranges::find(commands, diagpkt_subsys_get_cmd_code(request), &dbgss_command::code);
    if (command == commands.end()) return diagpkt_err_rsp(kDiagBadCommand, request, length);
    if (length < command->shortest) return diagpkt_err_rsp(kDiagBadLength, request, length);

    void* response = diagpkt_alloc(kDiagSubsystem, kLongestResponse);
    if (response == nullptr) return nullptr;
    ByteReader in(request, length);
    ByteWriter out(response, kLongestResponse);
    out.bytes(in.bytes(kHeader));
    command->serve(in, out);
    diagpkt_shorten(response, out.size());
    return response;
}

void tracer_commands_register() { diagpkt_tbl_reg_dflt(&table); }
