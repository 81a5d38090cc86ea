// Cryptography for customer modules.
#pragma once

void m2mb_crypto_register();  // once, at start
