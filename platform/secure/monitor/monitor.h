// The secure monitor: the firmware's only door to the secure world, which is a process of its own.
//
// The monitor itself answers the convention query, register access, the warm-boot address and the
// boot command. Those never wait. All else goes to the world, one call at a time, with a copy of
// the memory that it names. The world's answer is written only where that call, a call that still
// waits for a listener, or a registration has allowed it. Memory must lie in one region of a pool.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>

#include "platform/secure/protocol/protocol.h"

namespace secure {

// In: the id, the number of arguments in the low four bits, three arguments, and the fourth one or,
// when there are more, the address of the words from the fourth on. Out: three result words.
using Registers = std::array<std::uint32_t, 6>;

// A `Status`. After `kInterrupted` the caller comes again with the registers as they are now; it
// has slept meanwhile. Callers take turns: a call that begins while another one is interrupted
// takes that one for abandoned, unless it is a fast call, which gets `kBusy`.
std::int32_t monitor_call(Registers& registers);

// The two entries of the legacy convention, which only a scripted monitor knows.
std::int32_t legacy_buffer_call(std::uint32_t address);
std::int32_t legacy_register_call(std::uint32_t id, std::uint32_t* out, std::uint32_t first,
                                  std::uint32_t second);

// Starts the secure world, as the first call that needs it would do. It ends with this image, and
// is not started again before the next reset.
void start_world();

std::string store_folder();  // of the world, in the flash folder; empty when there is none
std::string built_folder();  // where the build has put the world and its images

// ---- For tests

struct Call {
    enum Kind { kArmv8, kLegacyBuffer, kLegacyRegister } kind = kArmv8;
    std::uint32_t id = 0;  // of a legacy buffer: service << 10 | command
    std::uint32_t arginfo = 0;
    std::array<std::uint32_t, kMostCallArguments> args{};
    std::span<std::uint8_t> buffer{};  // the whole legacy buffer, for the response too
};
struct Scripted {
    std::int32_t status;
    std::array<std::uint32_t, 3> results{};
};

// Sees every call first. What it does not answer goes its usual way.
void script_monitor(std::function<std::optional<Scripted>(const Call& call)> script);

int world_process();  // its id; 0: it does not run

}  // namespace secure
