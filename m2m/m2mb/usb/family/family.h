// USB serial ports for customer modules.
#pragma once

void m2mb_usb_register();  // once, at start
