// The AT parser for customer modules.
#pragma once

void m2mb_atp_register_family();  // once, at start
