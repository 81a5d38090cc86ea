// Keeps the module within its temperature limits.
//
// The rules are sections (config.h): built in, or from a file. A sensor's thread (sensors.h) tells
// the monitor (monitor.h) when a reading leaves a section's window; the monitor finds the section's
// new level and asks devices (devices.h) for what the rule says. board_sensors.cpp and
// board_devices.cpp list what this board has; remote.h reaches the other processors.
#pragma once

void thermal_task();  // start-up row `thermal`
