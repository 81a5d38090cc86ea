// For the start of the time services.
#pragma once

// When the bases serve.
void ages_start();
