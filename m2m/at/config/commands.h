// The commands for the modem's configuration packages.
#pragma once

#include "m2m/at/task/command.h"

namespace at_config {

using at_task::Command;

void prepare_packages(M2MB_ATP_T* parser);  // before the first command

// False: "+CME ERROR: 4".
bool mbnmcfg(const Command& command);
bool mbnmcfg_list(const Command& command);
bool mbnmcfg_test(const Command& command);

}  // namespace at_config
