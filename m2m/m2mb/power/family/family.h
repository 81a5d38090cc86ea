// Power control for customer modules.
#pragma once

void m2mb_power_register();  // once, at start
