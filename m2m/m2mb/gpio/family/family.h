// Pins for customer modules. The requests are those of m2m/m2mb/device/records.h.
#pragma once

void m2mb_gpio_register();  // once, at start
