// The form of the diagnostic commands of subsystem 90.
#pragma once

#include <cstdint>
#include <span>

#include "platform/bytes/bytes.h"

inline constexpr std::uint8_t kDbgssSubsystem = 90;

struct dbgss_command {
    std::uint16_t code;
    std::uint16_t shortest;  // request, with its header
    // `in` and `out` stand behind the header. The response is as long as what is written.
    void (*serve)(ByteReader& in, ByteWriter& out);
};

// The body of a handler: error 21 for a short request, 19 for a command that is not listed.
void* dbgss_serve(std::span<const dbgss_command> commands, const void* request,
                  std::uint16_t length);

void tracer_commands_register();
