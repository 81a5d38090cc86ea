// The module's and the SIM's identity for customer modules.
#pragma once

void m2mb_info_register();  // once, at start
