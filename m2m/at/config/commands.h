// Handlers write the lines of their answer; config.cpp gives the final result.
#pragma once

#include "m2m/m2mb/atp/atp.h"

namespace at_config {

struct Command {
    M2MB_ATP_T* parser;
    std::uint16_t instance;
    const M2MB_ATP_PARAM_T& input;

    void say(const char* line) const { m2mb_atp_msgout(parser, instance, line); }
};

void prepare_packages(M2MB_ATP_T* parser);  // before the first command

// False: "+CME ERROR: 4".
bool mbnmcfg(const Command& command);
bool mbnmcfg_list(const Command& command);
bool mbnmcfg_test(const Command& command);

}  // namespace at_config
