// Raw IP for customer modules.
#pragma once

void m2mb_ipraw_register();  // once, at start
