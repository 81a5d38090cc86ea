// Fatal errors: how firmware code reports a state that cannot be. And the log of the others.
#pragma once

#include <cstdint>
#include <type_traits>

// One constant record a fatal site.
struct [[gnu::packed]] err_fatal_rec {
    std::uint16_t line;
    const char* format;  // up to three %d
    const char* file;    // without directory
};
static_assert(sizeof(err_fatal_rec) == 10);

inline constexpr char kErrFatalFormat[] = "Error Fatal, parameters: %d %d %d";

// Stores the crash record, writes one line to the host log and resets. From `err_init` on, who is
// in `err_notices` and the crash callbacks are told first. Callable from any thread or interrupt,
// at any time.
[[noreturn]] void err_fatal(const err_fatal_rec& site, std::uint32_t p1, std::uint32_t p2,
                            std::uint32_t p3);

// A number or an address as a parameter of `err_fatal`.
template <typename T>
std::uint32_t err_word(T value) {
    if constexpr (std::is_pointer_v<T>) {
        return reinterpret_cast<std::uintptr_t>(value);
    } else {
        return static_cast<std::uint32_t>(value);
    }
}

// `ERR_FATAL("queue", 120, q, 0, 0);` where the site's line is fixed, else with __LINE__.
#define ERR_FATAL(file, line, p1, p2, p3)                                           \
    do {                                                                            \
        static constexpr err_fatal_rec fatal_site{static_cast<std::uint16_t>(line), \
                                                  kErrFatalFormat, file};           \
        err_fatal(fatal_site, err_word(p1), err_word(p2), err_word(p3));            \
    } while (false)

// Called at a fatal error with interrupts masked; must not wait. 1, or 0 when all ten are taken.
using err_crash_cb = void (*)();
int err_crash_cb_register(err_crash_cb callback);

// Who is told of a fatal error, in this order. `image/` fills the places; an empty one is skipped.
// Interrupts are masked, and the failed thread may hold any lock.
struct err_notices_type {
    void (*trace)(const err_fatal_rec& site, const std::uint32_t* parameters);
    void (*secure_world)();
    void (*modem_interrupt)();
    void (*shared_log)(const char* thread, std::uint32_t id, const char* file, std::uint16_t line);
    void (*modem_word)();
    bool (*modem_is_ready)();                      // asked for up to two seconds
    void (*download_cookie)(std::uint32_t value);  // unless the action leaves it as it is
};
extern err_notices_type err_notices;

// Whose time stamp the crash record shows; none until the time service has started.
void err_set_clock(std::uint64_t (*now)());

// The error log counts errors that are not fatal by file and line. Callable from interrupts.

struct err_log_entry {
    std::uint8_t id = 0;
    std::uint8_t count = 0;  // 0: empty; stays at 255
    char name[8] = {};       // without extension, not terminated when all 8 are used
    std::uint16_t line = 0;
    std::uint16_t fatal = 0;
};
static_assert(sizeof(err_log_entry) == 14);

struct err_log_counts {
    std::uint32_t logged;  // entries ever made
    std::uint32_t lost;    // errors that found no entry or a full count
};

void err_log_init();
void err_log_enable();
void err_log_disable();
void err_log_put(std::uint16_t line, const char* file);  // does nothing until ready and enabled
// True when it is stored and was counted at most 20 times.
bool err_log_put_entry(std::uint16_t line, const char* file, bool fatal);
int err_log_get_entry(std::uint8_t index, err_log_entry* out);  // 0, or 1: there is none
int err_log_clear(std::uint8_t index);                          // 255: all. 0, or 1 when refused
err_log_counts err_log_get_counts();
