// The AT interface for customer modules.
#pragma once

void m2mb_ati_register();  // once, at start
