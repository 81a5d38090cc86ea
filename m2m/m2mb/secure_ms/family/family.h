// Secure storage and its crypto buffers for customer modules.
#pragma once

// Each once, at start.
void m2mb_secure_ms_register();
void m2mb_secure_ms_crypto_register();
