// The secure world: the program `vaultos`, which answers what the monitor passes on.
//
//   calls.cpp         a function for each call
//   sessions.cpp      calls that run an application have a stack of their own, so that they can
//                     wait for a listener while others are answered
//   invocations.cpp   handles, and arguments out of and into the firmware's buffer
//   environment.cpp   the world's own objects: root, opener, loader, controller, credentials
//   applications.cpp  loading, and the border that lets one invocation at a time into each
//   log.cpp           the ring that the firmware reads
#pragma once

#include <string>

#include "platform/secure/protocol/link.h"

namespace world {

struct State {
    std::string store;  // the folder; empty: nothing is kept, and nothing trusted
    std::uint64_t counter = 0;
    std::vector<secure::Output> outputs;  // go with the next answer
};
State& state();

bool is_trusted(const std::string& digest);

secure::Answer serve(const secure::Request& request);

// ---- The log

bool log_register(std::uint32_t address, std::uint32_t size);
void log_text(const char* text);
void log_flush();  // into the outputs, if there is something new

// ---- Invocations

// Runs in a session. The results; the buffer goes back to `address` with them.
secure::Results invoke(std::uint32_t address, secure::Bytes buffer);

}  // namespace world
