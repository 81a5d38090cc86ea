// A customer module as the modem's SIM card.
#pragma once

void m2mb_sim_register();  // once, at start
