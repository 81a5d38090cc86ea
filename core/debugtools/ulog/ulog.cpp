/*
 * Keeps named logs in a linked list and stores each record as raw words. Writing only copies those
 * words into the log's ring; ulog_read() formats them later, one record at a time. Changes to the
 * list and the rings are made under an interrupt lock, while memory is allocated and freed outside
 * it. A log keeps nothing until ULogFront_CreateLog() has given it a buffer.
 */
#include "core/debugtools/ulog/ulog.h"

#include <array>
#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "core/debugtools/ulog/ring.h"
#include "core/kernel/threads.h"
#include "core/memory/heap.h"
#include "platform/kernel/kernel.h"

struct ulog {
    ulog* next;
    // Points into the log's own block, right behind the struct.
    const char* name;
    const char* header;
    bool enabled;
    WordRing records;
};

namespace {

// A record: its length in words, the time stamp, the format and the arguments.
constexpr std::uint32_t kFixedWords = 4;
// ulog_read() passes exactly this many words to snprintf, so the two must change together.
constexpr std::uint32_t kMostArguments = 10;
using Record = std::array<std::uint32_t, kFixedWords + kMostArguments>;

ulog* logs;

// Callers hold the interrupt lock.
ulog* find(const char* name) {
    ulog* log = logs;
    while (log != nullptr && std::strcmp(log->name, name) != 0) log = log->next;
    return log;
}

// The log with that name, made when there is none; null without memory.
ulog* find_or_make(const char* name) {
    if (ulog* known = ulog_find(name)) return known;

    const std::size_t name_size = std::strlen(name) + 1;
    void* block = heap::calloc(1, sizeof(ulog) + name_size);
    if (block == nullptr) return nullptr;
    char* kept_name = static_cast<char*>(block) + sizeof(ulog);
    std::memcpy(kept_name, name, name_size);
    auto* log = new (block) ulog{nullptr, kept_name, "", false, {}};

    ulog* made_meanwhile;  // by another thread, while this one waited for the heap
    {
        const kernel::InterruptLock lock;
        // Searched again, because the lock was not held during the allocation; otherwise one name
        // could get two logs.
        made_meanwhile = find(name);
        if (made_meanwhile == nullptr) {
            log->next = logs;
            return logs = log;
        }
    }
    heap::free(block);
    return made_meanwhile;
}

}  // namespace

ULogHandle ulog_find(const char* name) {
    kernel::InterruptLock lock;
    return find(name);
}

int ULogFront_CreateLog(ULogHandle* log, const char* name, std::uint32_t bytes, std::uint32_t,
                        std::uint32_t) {
    if (log == nullptr || name == nullptr) return kULogFailure;
    *log = find_or_make(name);
    if (*log == nullptr) return kULogFailure;
    // An existing buffer stays, whatever size is asked for now.
    if (bytes < 4 || (*log)->records.has_buffer()) return kULogOk;

    // Rounded down to whole words: 63 bytes give 60, or 15 words.
    heap::Ptr<std::uint32_t> words(static_cast<std::uint32_t*>(heap::malloc(bytes / 4 * 4)));
    if (words == nullptr) return kULogFailure;
    // Declared after words, so on the early return the lock is released first and the unused
    // buffer is freed outside it.
    kernel::InterruptLock lock;
    if ((*log)->records.has_buffer()) return kULogOk;  // from another thread, meanwhile
    (*log)->records.use({words.release(), bytes / 4});
    (*log)->enabled = true;
    return kULogOk;
}

int ULogCore_Enable(ULogHandle log) {
    if (log == nullptr || !log->records.has_buffer()) return kULogFailure;
    log->enabled = true;
    return kULogOk;
}

int ULogFront_Printf(ULogHandle log, std::uint32_t words, const char* format, ...) {
    if (log == nullptr || !log->enabled || words > kMostArguments) return kULogFailure;

    const std::uint64_t now = kron_sysclock_get_ticks();
    // The length counts the fixed words too: one argument makes 5.
    Record record = {kFixedWords + words, static_cast<std::uint32_t>(now),
                     static_cast<std::uint32_t>(now >> 32),
                     reinterpret_cast<std::uintptr_t>(format)};
    std::va_list arguments;
    va_start(arguments, format);
    for (std::uint32_t i = 0; i < words; ++i) {
        record[kFixedWords + i] = va_arg(arguments, std::uint32_t);
    }
    va_end(arguments);

    // The stamp was taken before the lock, so a record from an interrupt in between may stand
    // ahead of this one with a later stamp.
    kernel::InterruptLock lock;
    return log->records.append({record.data(), record[0]}) ? kULogOk : kULogFailure;
}

int ulog_header(ULogHandle log, const char* text) {
    if (log == nullptr || text == nullptr) return kULogFailure;
    log->header = text;
    return kULogOk;
}

void ulog_read(ULogHandle log, void (*line)(void* context, std::uint64_t stamp, const char* text),
               void* context) {
    if (*log->header != '\0') line(context, 0, log->header);
    std::uint32_t position = 0;
    for (;;) {
        // Zeroed, so the arguments that a shorter record does not have are passed as 0.
        Record record{};
        {
            // Held for the copy alone. Formatting and the callback run without it, and records
            // pushed out meanwhile are skipped.
            kernel::InterruptLock lock;
            if (!log->records.read(position, record)) return;
        }
        // On this processor the words of the record lie on the stack as the arguments did.
        char text[256];
        const auto* format = reinterpret_cast<const char*>(record[3]);
        const std::uint32_t* a = &record[kFixedWords];
        std::snprintf(text, sizeof text, format, a[0], a[1], a[2], a[3], a[4], a[5], a[6], a[7],
                      a[8], a[9]);
        line(context, std::uint64_t{record[2]} << 32 | record[1], text);
    }
}
