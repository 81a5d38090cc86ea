// Fatal errors: how firmware code reports a state that cannot be.
#pragma once

#include <cstdint>

// One constant record a fatal site.
struct [[gnu::packed]] err_fatal_rec {
    std::uint16_t line;
    const char* format;  // up to three %d
    const char* file;    // without directory
};
static_assert(sizeof(err_fatal_rec) == 10);

inline constexpr char kErrFatalFormat[] = "Error Fatal, parameters: %d %d %d";

// Stores the crash record and resets. Callable from any thread or interrupt, at any time.
[[noreturn]] void err_fatal(const err_fatal_rec& site, std::uint32_t p1, std::uint32_t p2,
                            std::uint32_t p3);

// `ERR_FATAL("queue", 120, q, 0, 0);` where the site's line is fixed, else with __LINE__.
#define ERR_FATAL(file, line, p1, p2, p3)                                              \
    do {                                                                               \
        static constexpr err_fatal_rec site{static_cast<std::uint16_t>(line),          \
                                            kErrFatalFormat, file};                    \
        err_fatal(site, static_cast<std::uint32_t>(p1), static_cast<std::uint32_t>(p2), \
                  static_cast<std::uint32_t>(p3));                                     \
    } while (false)

// Called at a fatal error with interrupts masked; must not wait. 1, or 0 when all ten are taken.
using err_crash_cb = void (*)();
int err_crash_cb_register(err_crash_cb callback);
