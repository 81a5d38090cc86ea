// The drivers of the image.
#pragma once

// Before the start-up groups run.
void device_table_install();
