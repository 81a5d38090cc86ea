// Copies what the secure world writes into its log ring to diagnostics, a message for each line.
#pragma once

#include "core/securemsm/support/scm_buffer.h"

// By the driver that has registered the ring with the secure world. It lives for good.
void trix_log_set_ring(const scm_buffer* ring);

int trix_log_driver_init();  // start-up row `trix_log_driver`: 0 or -1
