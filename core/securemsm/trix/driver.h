// What the invoke driver needs of the Vault driver.
#pragma once

#include "core/securemsm/scm/scm.h"

// `complete` gets an invocation that has come back waiting on a listener, and returns when its last
// result words stand in the descriptor.
void trix_set_listener_processing(int (*complete)(scm_desc* desc));
