/*
 * Reads and writes 8-byte offsets through the file functions in `time_outlet`, which are null
 * until a file service fills them in. A setter that must not wait for files leaves its value in
 * `queue` and calls `items_wait`; `time_write_items`, called later from a task that may block,
 * writes what waits.
 */
#include "core/services/time/items.h"

#include <cstdio>
#include <cstring>

#include "core/services/msg/msg.h"
#include "platform/bytes/bytes.h"
#include "platform/log/log.h"

time_outlets time_outlet;

namespace {

constexpr std::uint32_t kItemSize = 8;

struct Path {
    explicit Path(const char* name) {
        std::snprintf(text, sizeof text, "/nvm/alpha/item_file/time/%s", name);
    }
    // The directory takes 26 characters and a queued name at most 15, so 42 bytes with the final
    // zero fit.
    char text[48];
};

struct Waiting {
    bool waits;
    char name[16];
    std::int64_t value;
};
Waiting queue[kTimeBases];

}  // namespace

bool item_read(const char* name, std::int64_t* offset) {
    if (time_outlet.get_file == nullptr) return false;
    const Path path(name);
    std::uint8_t bytes[kItemSize];
    const int result = time_outlet.get_file(path.text, bytes, sizeof bytes);
    if (result != 0) {
        MSG_TEXT(kMsgHigh, "%s cannot be read: %d", path.text, result);
        return false;
    }
    *offset = static_cast<std::int64_t>(ByteReader(bytes, sizeof bytes).le64());
    return true;
}

bool item_write(const char* name, std::int64_t offset) {
    const Path path(name);
    if (time_outlet.put_file == nullptr) {
        log_line("time: no file service for %s", path.text);
        return false;
    }
    std::uint8_t bytes[kItemSize];
    ByteWriter(bytes, sizeof bytes).le64(static_cast<std::uint64_t>(offset));
    const int result = time_outlet.put_file(path.text, bytes, sizeof bytes);
    if (result != 0) MSG_TEXT(kMsgError, "%s cannot be written: %d", path.text, result);
    return result == 0;
}

void item_queue(std::uint32_t place, const char* name, std::int64_t value) {
    Waiting& item = queue[place];
    std::snprintf(item.name, sizeof item.name, "%s", name);
    item.value = value;
    item.waits = true;
    if (time_outlet.items_wait != nullptr) time_outlet.items_wait();
}

void time_write_items() {
    for (Waiting& item : queue) {
        if (!item.waits) continue;
        // Cleared before the write, so a value queued meanwhile raises the flag again and goes out
        // with the next call. A write that fails is not tried again.
        item.waits = false;
        item_write(item.name, item.value);
    }
}
