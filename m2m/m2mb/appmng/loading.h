// From an image to a running module and back. In the manager's task, without its lock: a module
// that is stopped may wait for the manager.
#pragma once

#include <cstdint>

#include "platform/modules/modules.h"

// Starts the module again when there is one, else loads the image first. `*module` is null when
// that fails. 0, or 1.
std::uint32_t app_mng_start(const char* name, modules::Instance** module);
std::uint32_t app_mng_stop(const char* name, modules::Instance* module);
void app_mng_unload(modules::Instance* module);  // null is ignored
