// Handlers write the lines of their answer; config.cpp gives the final result.
#pragma once

#include "m2m/at/task/atptask.h"

namespace at_config {

struct Command {
    M2MB_ATP_T* parser;
    std::uint16_t instance;
    const M2MB_ATP_PARAM_T& input;

    bool say(const char* line) const { return atptask_say(instance, line); }
};

void prepare_packages(M2MB_ATP_T* parser);  // before the first command

// False: "+CME ERROR: 4".
bool mbnmcfg(const Command& command);
bool mbnmcfg_list(const Command& command);
bool mbnmcfg_test(const Command& command);

}  // namespace at_config
