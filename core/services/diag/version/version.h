// Announces the version command of subsystem 99. Another processor answers it.
#pragma once

void version_diagpkt_init();  // start-up row `version_diagpkt`
