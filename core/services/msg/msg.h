// Debug messages: a constant record a site and up to nine words. Texts are put together by the
// host's tool, never here, so a message costs next to nothing.
//
//     MSG(kMsgHigh, "%u bytes for port 0x%04X", length, port);
//     MSG_ERROR("no memory for %u bytes", length);  // counts in the error log, too
//
// Any thread and any interrupt may send. Before the message service has started, and while the
// host's masks refuse a message, it only reaches the trace buffer.
#pragma once

#include <cstdarg>
#include <cstdint>
#include <span>
#include <type_traits>

#include "core/debugtools/err.h"

enum : std::uint32_t { kMsgLow = 1, kMsgMedium = 2, kMsgHigh = 4, kMsgError = 8, kMsgFatal = 16 };

struct msg_const_rec {
    std::uint16_t line;
    std::uint16_t ss_id;    // the subsystem whose mask lets it through
    std::uint32_t ss_mask;  // the level
    const char* fmt;
    const char* file;
};
static_assert(sizeof(msg_const_rec) == 16);

// A hash of the format has one of its low two bits set. Else the word is the address of
// "file:format".
union msg_text {
    const char* address;
    std::uint32_t hash;
};

struct msg_hash_rec {
    std::uint16_t line;
    std::uint16_t ss_id;
    std::uint32_t ss_mask;
    msg_text text;
};
static_assert(sizeof(msg_hash_rec) == 12);

struct msg_err_hash_rec {
    msg_hash_rec site;
    const char* file;
};
static_assert(sizeof(msg_err_hash_rec) == 16);

inline constexpr unsigned kMsgArguments = 9;

// ---- For message sites

// Subsystem of a source file's messages; a file may hide it by a constant of its own.
inline constexpr std::uint16_t kMsgSubsystem = 0;

[[gnu::format(printf, 1, 2)]] inline void msg_check_format(const char*, ...) {}

// A call without result, so that `return MSG(...);` can end a function.
#define MSG_SITE(level, format, send, ...)                                            \
    [&] {                                                                             \
        if (false) msg_check_format(format __VA_OPT__(, ) __VA_ARGS__);               \
        alignas(4) static constexpr char msg_text_[] = __FILE_NAME__ ":" format;      \
        static constexpr msg_err_hash_rec msg_site_{                                  \
            {__LINE__, kMsgSubsystem, level, {.address = msg_text_}}, __FILE_NAME__}; \
        send(msg_site_ __VA_OPT__(, ) __VA_ARGS__);                                   \
    }()
#define MSG(level, format, ...) MSG_SITE(level, format, msg::send_site __VA_OPT__(, ) __VA_ARGS__)
#define MSG_ERROR(format, ...) \
    MSG_SITE(kMsgError, format, msg::send_error_site __VA_OPT__(, ) __VA_ARGS__)
// For arguments that are no 32-bit words, such as texts: this one is put together here.
#define MSG_TEXT(level, format, ...)                                                     \
    [&] {                                                                                \
        if (false) msg_check_format(format __VA_OPT__(, ) __VA_ARGS__);                  \
        static constexpr msg_const_rec msg_site_{__LINE__, kMsgSubsystem, level, format, \
                                                 __FILE_NAME__};                         \
        msg_sprintf(&msg_site_ __VA_OPT__(, ) __VA_ARGS__);                              \
    }()

// ---- Records with their texts

void msg_send(const msg_const_rec* site);
void msg_send_1(const msg_const_rec* site, std::uint32_t a);
void msg_send_2(const msg_const_rec* site, std::uint32_t a, std::uint32_t b);
void msg_send_3(const msg_const_rec* site, std::uint32_t a, std::uint32_t b, std::uint32_t c);
void msg_send_var(const msg_const_rec* site, std::uint32_t count, ...);  // words; nine are kept
void msg_send_nargs(const msg_const_rec* site, std::uint32_t count, const std::uint32_t* words);
void msg_send_ts(const msg_const_rec* site, std::uint64_t time);

// Version 1 puts the parameter in front of the packet; without one, nothing is sent.
void msg_send_ext(const msg_const_rec* site, std::uint32_t version, const std::uint32_t* parameter);
void msg_send_1_ext(const msg_const_rec* site, std::uint32_t a, std::uint32_t version,
                    const std::uint32_t* parameter);
void msg_send_2_ext(const msg_const_rec* site, std::uint32_t a, std::uint32_t b,
                    std::uint32_t version, const std::uint32_t* parameter);
void msg_send_3_ext(const msg_const_rec* site, std::uint32_t a, std::uint32_t b, std::uint32_t c,
                    std::uint32_t version, const std::uint32_t* parameter);
void msg_send_var_ext(const msg_const_rec* site, std::uint32_t version,
                      const std::uint32_t* parameter, std::uint32_t count, ...);
void msg_send_ts_ext(const msg_const_rec* site, std::uint64_t time, std::uint32_t version,
                     const std::uint32_t* parameter);

// The text is put together here: for arguments that are no numbers.
void msg_sprintf(const msg_const_rec* site, ...);
void msg_sprintf_va(const msg_const_rec* site, std::va_list arguments);
void msg_sprintf_ext(const msg_const_rec* site, std::uint32_t version,
                     const std::uint32_t* parameter, ...);
void msg_sprintf_nargs(const msg_const_rec* site, std::uint32_t count, const std::uint32_t* words);

// ---- Records with the hash of their text, or its address. The forms with `hashed` don't look at
// the text word to tell which.

void msg_hash_send(const msg_hash_rec* site);
void msg_hash_send_1(const msg_hash_rec* site, std::uint32_t a);
void msg_hash_send_2(const msg_hash_rec* site, std::uint32_t a, std::uint32_t b);
void msg_hash_send_3(const msg_hash_rec* site, std::uint32_t a, std::uint32_t b, std::uint32_t c);
void msg_hash_send_var(const msg_hash_rec* site, std::uint32_t count, ...);

void msg_hash_send_f(const msg_hash_rec* site, bool hashed);
void msg_hash_send_1_f(const msg_hash_rec* site, bool hashed, std::uint32_t a);
void msg_hash_send_2_f(const msg_hash_rec* site, bool hashed, std::uint32_t a, std::uint32_t b);
void msg_hash_send_3_f(const msg_hash_rec* site, bool hashed, std::uint32_t a, std::uint32_t b,
                       std::uint32_t c);

void msg_hashed_send(const msg_hash_rec* site);
void msg_hashed_send_1(const msg_hash_rec* site, std::uint32_t a);
void msg_hashed_send_2(const msg_hash_rec* site, std::uint32_t a, std::uint32_t b);
void msg_hashed_send_3(const msg_hash_rec* site, std::uint32_t a, std::uint32_t b, std::uint32_t c);
void msg_hashed_send_var(const msg_hash_rec* site, std::uint32_t count, ...);

// ---- The same with an entry in the error log

void msg_err_send(const msg_const_rec* site);
void msg_err_send_1(const msg_const_rec* site, std::uint32_t a);
void msg_err_send_2(const msg_const_rec* site, std::uint32_t a, std::uint32_t b);
void msg_err_send_3(const msg_const_rec* site, std::uint32_t a, std::uint32_t b, std::uint32_t c);
void msg_err_hash_send(const msg_err_hash_rec* site);
void msg_err_hash_send_1(const msg_err_hash_rec* site, std::uint32_t a);
void msg_err_hash_send_2(const msg_err_hash_rec* site, std::uint32_t a, std::uint32_t b);
void msg_err_hash_send_3(const msg_err_hash_rec* site, std::uint32_t a, std::uint32_t b,
                         std::uint32_t c);
void msg_err_hashed_send(const msg_err_hash_rec* site);
void msg_err_hashed_send_1(const msg_err_hash_rec* site, std::uint32_t a);
void msg_err_hashed_send_2(const msg_err_hash_rec* site, std::uint32_t a, std::uint32_t b);
void msg_err_hashed_send_3(const msg_err_hash_rec* site, std::uint32_t a, std::uint32_t b,
                           std::uint32_t c);

// For the fatal path: into the trace buffer and nowhere else.
void msg_trace_only_3(const msg_const_rec* site, std::uint32_t a, std::uint32_t b, std::uint32_t c);

// ---- Where messages go. Each place is filled by the component that serves it.

namespace msg {

enum class Kind : std::uint32_t { kConst = 0, kHashed = 1, kText = 2 };

struct Call {
    Kind kind;
    const void* site;  // a msg_const_rec or a msg_hash_rec; both begin alike
    std::span<const std::uint32_t> words;
    const std::uint64_t* time = nullptr;  // the caller's own
    std::uint32_t version = 0;
    const std::uint32_t* parameter = nullptr;
};

struct Outlets {
    // Queue the message for the host and return its time stamp, 0 when it does not go there.
    std::uint64_t (*send)(const Call& call);
    std::uint64_t (*print)(const Call& call, std::va_list arguments);
    // The trace buffer. `time` is that of the queued message, or null.
    void (*trace)(const void* site, const std::uint32_t* words, std::uint32_t count,
                  const std::uint64_t* time, std::uint32_t kind);
    bool (*is_wanted)(std::uint16_t subsystem, std::uint32_t level);  // by the host's masks
};
extern Outlets outlets;

// For a site whose arguments cost more to make than a message to send.
inline bool is_wanted(std::uint16_t subsystem, std::uint32_t level) {
    return outlets.is_wanted != nullptr ? outlets.is_wanted(subsystem, level)
                                        : outlets.print != nullptr;
}

void send(const Call& call);

template <typename... Arguments>
void send_site(const msg_err_hash_rec& site, Arguments... arguments) {
    static_assert(sizeof...(arguments) <= kMsgArguments);
    const std::uint32_t words[] = {err_word(arguments)..., 0};
    send({Kind::kText, &site.site, {words, sizeof...(arguments)}});
}
template <typename... Arguments>
void send_error_site(const msg_err_hash_rec& site, Arguments... arguments) {
    send_site(site, arguments...);
    err_log_put(site.site.line, site.file);
}

}  // namespace msg
