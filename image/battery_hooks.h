#pragma once

// Lets the device information read the battery.
void battery_hooks_install();
