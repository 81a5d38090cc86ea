// The debug agent sets the trace up at the start from a script, and writes what it did to
// "/debugagent/agent_log.txt". docs/trace.md has the language.
//
//     reader.cpp        the sources of lines, and the run
//     parser.cpp        a line's words, and tables of keywords
//     instructions.cpp  what the keywords do
//     subsystems.cpp    ... on this processor, or through the modem's trace-control service
#pragma once

#include <cstdint>

inline constexpr char kDebugAgentScript[] = "/debugagent/agent_cfg_def.txt";

enum debug_agent_source : std::uint8_t {
    kDebugAgentBuiltIn = 1,  // includes the next one
    kDebugAgentDefaultFile = 2,
    kDebugAgentOtherFile = 3,
};

struct debug_agent_result {
    std::uint16_t place;  // the last line in 12 bits, above them the depth of its source
    std::uint8_t reader;
    std::uint8_t parser;
};

// 0, or the code of the reader or else of the parser. One run at a time.
int debug_agent_run(std::uint8_t source, debug_agent_result* result);

void debugagentconfiginit();   // start-up row of that name
void dbgss_pcx_ctrl_client();  // likewise; does not wait for the modem
