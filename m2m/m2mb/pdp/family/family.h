// Packet data contexts for customer modules.
#pragma once

void m2mb_pdp_register();  // once, at start
