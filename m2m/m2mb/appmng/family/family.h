// The manager for customer modules.
#pragma once

void m2mb_appMng_register();  // once, at start
