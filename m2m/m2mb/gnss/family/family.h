// Satellite positions for customer modules.
#pragma once

void m2mb_gnss_register();  // once, at start
