// Where the time services keep the time bases over a restart.
#pragma once

// Before the start-up groups run.
void time_files_install();
