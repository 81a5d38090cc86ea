// The host log: what an engineer sees of the firmware before any diagnostic tool is connected.
#pragma once

#include <string>

// Writes one line, a newline added. Takes no lock and may be called from anywhere, interrupts and
// the fatal path included.
[[gnu::format(printf, 1, 2)]] void log_line(const char* format, ...);

// Lines go to the file instead of standard error from now on. When it has 4 MB, it is renamed to
// "PATH.old" in that one's place, and a new one begun: whoever can cause lines cannot fill the
// disk.
void log_to_file(const char* path);

// For tests: lines are kept in `lines` (null: no longer) as well as written.
void log_capture(std::string* lines);
