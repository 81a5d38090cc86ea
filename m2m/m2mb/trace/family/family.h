// The trace for customer modules.
#pragma once

void m2mb_trace_register();  // once, at start
