// TLS and DTLS for customer modules.
#pragma once

void m2mb_ssl_register();  // once, at start
