// UARTs for customer modules.
#pragma once

void m2mb_uart_register();  // once, at start
