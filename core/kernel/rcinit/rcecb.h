// Callbacks by name, run in the signaller's thread: "initgroups", "termgroups".
#pragma once

using rcecb_callback = void (*)(void* context);

// False when memory runs out. Callbacks run in the order of their registration.
bool rcecb_register(const char* name, rcecb_callback callback, void* context);
void rcecb_run(const char* name);
