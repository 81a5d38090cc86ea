// The cellular network's state for customer modules.
#pragma once

void m2mb_net_register();  // once, at start
