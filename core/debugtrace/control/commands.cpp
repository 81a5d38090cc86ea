// The diagnostic commands of the trace hardware.
#include <algorithm>
#include <array>

#include "core/debugtrace/control/devices.h"
#include "core/debugtrace/tracer/requests.h"
#include "core/services/diag/diagpkt/diagpkt.h"

namespace {

using dbgss::call;
using dbgss::Devices;

template <typename Value, dbgss_result (*kSet)(Value)>
void set(ByteReader& in, ByteWriter& out) {
    out.u8(kSet(sizeof(Value) == 1 ? in.u8() : in.le32()));
}

// A field that cannot be read has the result in its place.
void status(ByteReader&, ByteWriter& out) {
    for (const auto get : {dbgss_control_get_sink, dbgss_control_get_source_state,
                           dbgss_control_get_hw_event_state}) {
        std::uint8_t value;
        const dbgss_result result = get(&value);
        out.u8(result == kDbgssDone ? value : std::uint8_t{result});
    }
}

void set_register(ByteReader& in, ByteWriter& out) {
    const std::uint32_t address = in.le32();
    out.u8(dbgss_hwevent_set_reg(address, in.le32()));
}

// Bytes of the index that are not there count as 0.
void trace_pin(ByteReader& in, ByteWriter& out) {
    std::uint8_t index[4] = {};
    in.copy(index, std::min(in.left(), sizeof index));
    out.u8(dbgss_control_set_trace_gpio(ByteReader(index).le32()));
}

// ---- Cross triggers

struct Name {
    explicit Name(ByteReader& in) {
        in.copy(text, sizeof text);
        text[sizeof text - 1] = '\0';
    }
    char text[64];
};

template <bool kMap>
void map_trigger(ByteReader& in, ByteWriter& out) {
    const Name block(in);
    const bool output = in.u8() != 0;
    const std::uint8_t trigger = in.u8();
    out.u8(dbgss_control_cti_map(block.text, kMap, output, trigger, in.u8()));
}

void reset_triggers(ByteReader& in, ByteWriter& out) {
    out.u8(dbgss_control_cti_reset(Name(in).text));
}

void query_triggers(ByteReader& in, ByteWriter& out) {
    const Name block(in);
    std::array<std::uint32_t, 32> words{};
    std::uint32_t count = 0;
    out.u8(dbgss_control_cti_query(block.text, in.u8(), words, &count));
    out.u8(static_cast<std::uint8_t>(count));
    for (const std::uint32_t word : words) out.be32(word);
}

void set_channel(ByteReader& in, ByteWriter& out) {
    const Name block(in);
    const std::uint8_t channel = in.u8();
    const bool active = in.u8() != 0;
    out.u8(call(kDbgssRefused, &Devices::cti, &CtiInterface::set, block.text, channel, active));
}

// ---- Monitors and aggregators: a kind, a block, a setting and a value. The response repeats the
// first three behind its result.

struct Numbered {
    std::uint8_t number;
    const char* name;
};
constexpr Numbered kMonitors[] = {
    {0, "dbgss"},   {2, "modem_mcmb"}, {3, "nav"},       {6, "swao_mcmb"}, {9, "modem_dsb"},
    {10, "vsense"}, {18, "ddr"},       {21, "swao_dsb"}, {22, "dcc"},      {38, "center"}};
constexpr Numbered kAggregators[] = {{0, "dbgss"}, {1, "modem"}, {4, "nav"}, {5, "swao"}};

enum Kind : std::uint8_t { kEnablePort = 1, kSetDataset = 2, kFirstRead = 3, kLastWrite = 8 };

struct Setting {
    Setting(ByteReader& in, std::span<const Numbered> blocks)
        : kind(in.u8()), block(in.u8()), number(in.u8()) {
        const auto found = std::ranges::find(blocks, block, &Numbered::number);
        if (found != blocks.end()) name = found->name;
    }
    void answer(ByteWriter& out, dbgss_result result) const {
        for (const std::uint8_t byte : {std::uint8_t{result}, kind, block, number}) out.u8(byte);
    }

    const std::uint8_t kind, block, number;
    const char* name = nullptr;
};

// From 3 on, a pair of kinds reads and writes each bank of settings.
bool is_read(std::uint8_t kind) { return kind >= kFirstRead && kind < kLastWrite && kind % 2 == 1; }

std::size_t shortest_request(std::uint8_t kind) {
    if (kind == kSetDataset) return 11;
    return kind > kFirstRead && kind <= kLastWrite && !is_read(kind) ? 16 : 10;
}

dbgss_result enable_port(const char* monitor) {
    return call(kDbgssRefused, &Devices::tpda, &TpdaInterface::set_port, monitor, true);
}

dbgss_result serve_monitor(const Setting& setting, ByteReader& in, std::uint32_t* value) {
    const char* name = setting.name;
    if (name == nullptr || setting.kind == 0 || setting.kind > kLastWrite) return kDbgssNoSuch;
    if (setting.kind == kEnablePort) return enable_port(name);
    if (setting.kind == kSetDataset) {
        const bool on = in.u8() != 0;
        const dbgss_result result = call(kDbgssRefused, &Devices::tpdm, &TpdmInterface::set_dataset,
                                         name, setting.number, on);
        return result == kDbgssDone && on ? enable_port(name) : result;
    }
    const std::uint8_t bank = (setting.kind - kFirstRead) / 2;
    if (is_read(setting.kind)) {
        return call(kDbgssRefused, &Devices::tpdm, &TpdmInterface::get, name, bank, setting.number,
                    value);
    }
    return call(kDbgssRefused, &Devices::tpdm, &TpdmInterface::set, name, bank, setting.number,
                in.le32());
}

void monitor(ByteReader& in, ByteWriter& out) {
    const Setting setting(in, kMonitors);
    std::uint32_t value = 0;
    setting.answer(out, serve_monitor(setting, in, &value));
    is_read(setting.kind) ? out.le32(value) : out.u8(0);
}

void aggregator(ByteReader& in, ByteWriter& out) {
    const Setting setting(in, kAggregators);
    const bool is_known = setting.kind == 1 && setting.name != nullptr;
    setting.answer(out, is_known ? call(kDbgssRefused, &Devices::tpda, &TpdaInterface::set,
                                        setting.name, setting.number, in.le32())
                                 : kDbgssNoSuch);
    out.u8(0);
}

// ---- The table

constexpr std::uint16_t kMonitorCommand = 0x146;

constexpr dbgss_command kCommands[] = {
    {0x100, 4, status},
    {0x101, 5, set<std::uint8_t, dbgss_control_set_sink>},
    {0x102, 5, set<bool, dbgss_control_set_etm>},
    {0x103, 5, set<bool, dbgss_control_set_source>},
    {0x104, 5, set<bool, dbgss_control_set_hw_events>},
    {0x131, 12, set_register},
    {0x132, 8, set<std::uint32_t, dbgss_control_set_timestamp_freq>},
    {0x133, 8, set<std::uint32_t, dbgss_control_set_timestamp>},
    {0x134, 71, map_trigger<true>},
    {0x135, 71, map_trigger<false>},
    {0x136, 68, reset_triggers},
    {0x137, 69, query_triggers},
    {0x138, 70, set_channel},
    {0x139, 5, trace_pin},
    {kMonitorCommand, 10, monitor},
    {0x147, 16, aggregator},
};

void* serve(const void* request, std::uint16_t length) {
    ByteReader in(request, length);
    in.skip(2);
    if (in.le16() == kMonitorCommand && length < shortest_request(in.u8())) {
        return diagpkt_err_rsp(kDiagBadLength, request, length);
    }
    return dbgss_serve(kCommands, request, length);
}

constexpr diagpkt_user_tbl_entry kSinkRows[] = {{0x100, 0x104, serve}};
constexpr diagpkt_user_tbl_entry kBlockRows[] = {{0x131, 0x147, serve}};
diagpkt_master_tbl tables[] = {
    {.subsys_id = kDbgssSubsystem, .count = 1, .proc_id = kDiagNone, .table = kSinkRows},
    {.subsys_id = kDbgssSubsystem, .count = 1, .proc_id = kDiagNone, .table = kBlockRows},
};

}  // namespace

void dbgss::commands_register() {
    for (diagpkt_master_tbl& table : tables) diagpkt_tbl_reg_dflt(&table);
}
