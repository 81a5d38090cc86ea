// Host faults of firmware threads as fatal errors.
#pragma once

// From now on an invalid access of a thread, guard page included, stores its registers in the crash
// record and ends in `err_fatal`. Under the sanitisers nothing changes: their report says more.
void kron_catch_faults();
