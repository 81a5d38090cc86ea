// What the IP stack calls upward.
#pragma once

// Before the start-up groups.
void net_hooks_install();
