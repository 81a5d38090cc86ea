#include <algorithm>
#include <iterator>
#include <string_view>

#include "core/debugtools/err.h"
#include "platform/kernel/kernel.h"

namespace {

constexpr std::uint8_t kAll = 255;
constexpr std::uint8_t kFullCount = 255;
constexpr std::uint8_t kOftenCount = 20;

struct {
    err_log_entry entries[20];
    bool ready;
    err_log_counts counts;
} log;
bool enabled = false;  // by the file system, also before the log is ready

// Errors are logged from interrupts too, where no mutex can be had: interrupts are masked instead.
using LogLock = kernel::InterruptLock;

void set_name(char (&name)[8], std::string_view file) {
    const std::size_t folder = file.find_last_of("/\\");
    if (folder != file.npos) file.remove_prefix(folder + 1);
    file = file.substr(0, std::min(file.find('.'), sizeof name));
    std::fill(std::begin(name), std::end(name), '\0');
    std::copy(file.begin(), file.end(), name);
}

err_log_entry* find_entry(const err_log_entry& wanted) {
    const auto matches = [&](const err_log_entry& entry) {
        return entry.count != 0 && entry.line == wanted.line &&
               std::equal(std::begin(entry.name), std::end(entry.name), wanted.name);
    };
    const auto found = std::find_if(std::begin(log.entries), std::end(log.entries), matches);
    return found == std::end(log.entries) ? nullptr : found;
}

// An empty entry; a fatal error may also take the place of another that was not.
err_log_entry* room_for(const err_log_entry& added) {
    for (err_log_entry& entry : log.entries) {
        if (entry.count == 0) return &entry;
    }
    for (err_log_entry& entry : log.entries) {
        if (added.fatal != 0 && entry.fatal == 0) return &entry;
    }
    return nullptr;
}

void clear(err_log_entry& entry) { entry = {.id = entry.id}; }

}  // namespace

void err_log_init() {
    const LogLock lock;
    log = {};
    for (std::uint8_t id = 0; err_log_entry & entry : log.entries) entry.id = id++;
    log.ready = true;
}

void err_log_enable() { enabled = true; }
void err_log_disable() { enabled = false; }

void err_log_put(std::uint16_t line, const char* file) {
    if (log.ready && enabled) err_log_put_entry(line, file, false);
}

bool err_log_put_entry(std::uint16_t line, const char* file, bool fatal) {
    err_log_entry error{.count = 1, .line = line, .fatal = fatal};
    set_name(error.name, file);

    const LogLock lock;
    err_log_entry* same = find_entry(error);
    if (same != nullptr && same->count < kFullCount) {
        ++same->count;
        return same->count <= kOftenCount;
    }
    err_log_entry* entry = same != nullptr ? nullptr : room_for(error);
    if (entry == nullptr) {
        if (log.counts.lost != UINT32_MAX) ++log.counts.lost;
        return false;
    }
    error.id = entry->id;
    *entry = error;
    ++log.counts.logged;
    return true;
}

int err_log_get_entry(std::uint8_t index, err_log_entry* out) {
    if (!log.ready || index >= std::size(log.entries)) return 1;
    const LogLock lock;
    *out = log.entries[index];
    return 0;
}

int err_log_clear(std::uint8_t index) {
    if (!log.ready || !enabled) return 1;
    const LogLock lock;
    if (index == kAll) {
        for (err_log_entry& entry : log.entries) clear(entry);
        return 0;
    }
    if (index >= std::size(log.entries)) return 1;
    clear(log.entries[index]);
    return 0;
}

err_log_counts err_log_get_counts() { return log.counts; }
