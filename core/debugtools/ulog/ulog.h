// Driver logs: named ring buffers in RAM. A record costs a few words; its text is made when the log
// is read.
#pragma once

#include <cstdint>

using ULogHandle = struct ulog*;

inline constexpr int kULogOk = 0;
inline constexpr int kULogFailure = -1;

// Creates the log or connects to the one with that name. A log with a buffer starts enabled; one
// made with 0 bytes keeps nothing until a later call brings its buffer.
int ULogFront_CreateLog(ULogHandle* log, const char* name, std::uint32_t bytes, std::uint32_t flags,
                        std::uint32_t lock_type);
int ULogCore_Enable(ULogHandle log);  // fails without a buffer

// Appends a time-stamped record; callable from interrupts. `words` counts the arguments in 32-bit
// words, at most 10: a 64-bit one takes two. Format and text arguments are kept by address, so
// they must live on.
int ULogFront_Printf(ULogHandle log, std::uint32_t words, const char* format, ...);

// The same with the words counted.
template <typename... Arguments>
int ulog_print(ULogHandle log, const char* format, Arguments... arguments) {
    constexpr std::uint32_t words = (((sizeof(Arguments) + 3) / 4) + ... + 0);
    return ULogFront_Printf(log, words, format, arguments...);
}

// The line with which readers find the kind of log; kept beside the ring. It must live on.
int ulog_header(ULogHandle log, const char* text);

// Hands over the header, then every record that is still there, oldest first.
void ulog_read(ULogHandle log, void (*line)(void* context, std::uint64_t stamp, const char* text),
               void* context);
ULogHandle ulog_find(const char* name);  // null when there is none
