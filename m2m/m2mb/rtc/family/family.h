// The clock for customer modules.
#pragma once

void m2mb_rtc_register();  // once, at start
