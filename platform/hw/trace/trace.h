// The trace hardware. Software writes records to stimulus ports; while the source is on they reach
// the memory controller, which keeps them or passes them on as its mode says. The other blocks keep
// what is written to them. records.h has the form of a record.
//
// Callers mask interrupts for `write`, and for what they change in the controller.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string_view>

namespace hw::trace {

// ---- The source and its stimulus ports

struct Source {
    bool is_fused_off = false;  // for tests: the chip was sold without it
    bool enabled = false;
    bool hardware_events = false;
    std::uint32_t stamp_period = 0;
    std::uint32_t stamp = 0;
};
extern Source source;

inline constexpr unsigned kPorts = 6;
extern std::uint8_t failing_ports;  // for tests: a bit a port
extern std::uint8_t taken_ports;

struct Head {
    bool is_event;
    bool has_time;
    std::uint8_t port;
    std::uint8_t number;  // of the event or the entity
    std::uint8_t option;
};
using Pieces = std::span<const std::span<const std::uint8_t>>;
// False when the record went nowhere.
bool write(const Head& head, Pieces payload);

// ---- The memory controller

enum Mode : std::uint8_t {
    kInternal = 0,  // these two write over the oldest bytes
    kRam = 1,
    kPins = 2,       // to the trace connector, where this board has no probe
    kUsbPipe = 3,    // through the RAM buffer into pipe 0 of the trace block's engine
    kStreaming = 4,  // into the RAM buffer, for software to take out
    kCardPins = 6,   // as kPins
};

struct Ring {
    std::span<std::uint8_t> memory;
    std::uint32_t write_at = 0;
    bool has_wrapped = false;
};

struct Controller {
    Mode mode = kInternal;
    bool enabled = false;
    Ring internal;
    Ring ram;
    // In the two modes that write over nothing: what has not been taken out, and its limit.
    std::uint32_t unread = 0;
    std::uint32_t threshold = UINT32_MAX;
    std::uint32_t records = 0;
    std::uint32_t lost = 0;  // records that found no room
};
extern Controller controller;
inline constexpr std::uint32_t kInternalSize = 4096;

void flush();  // passes on what waits for the USB pipe, as far as that has room

// Kept over a reset: room for a crash dump, then the RAM buffer.
inline constexpr std::uint32_t kDumpSize = 0x16000;
inline constexpr std::uint32_t kRamBufferSize = 0x100000;
std::span<std::uint8_t> kept_region();

// ---- Blocks that keep their settings. Null: there is none of that name or address.

bool* funnel_port(std::string_view name);

inline constexpr std::uint32_t kEventBlock = 0x06038000;
inline constexpr std::uint32_t kEventBlockSize = 0x200;
struct EventBlock {
    bool enabled = false;
    std::array<std::uint32_t, kEventBlockSize / 4> registers{};
};
extern EventBlock event_block;

// Cross triggers: for each input and output a word with a bit a channel.
struct Triggers {
    static constexpr unsigned kChannels = 4;
    std::array<std::uint32_t, 8> inputs{}, outputs{};
    std::uint32_t active = 0;
};
Triggers* triggers(std::string_view name);

struct Aggregator {
    std::uint32_t ports = 0;  // a bit a monitor
    std::array<std::uint32_t, 8> settings{};
};
Aggregator* aggregator(std::string_view name);

struct Monitor {
    std::string_view name;
    std::string_view aggregator;
    std::uint8_t port;
    std::uint32_t datasets = 0;  // a bit each
    std::array<std::array<std::uint32_t, 16>, 3> settings{};
};
Monitor* monitor(std::string_view name);

}  // namespace hw::trace
