/*
 * Keeps named records one behind another in a 4096-byte area of shared memory. Finding and
 * allocating both pass through locked, which prepares the area on first use and then holds the
 * local mutex and the shared lock while find walks from record to record by size. The first record
 * belongs to the lock itself. Records are never removed, and callers use the returned pointers
 * after both locks are released.
 */
#include "core/systemdrivers/context/context.h"

#include <algorithm>
#include <cstring>

#include "core/kernel/mutexes.h"
#include "core/mproc/smem/smem.h"
#include "core/systemdrivers/context/lock.h"
#include "core/systemdrivers/dal/dal.h"
#include "platform/log/log.h"

namespace {

constexpr std::uint32_t kItem = 404;
constexpr std::uint32_t kItemSize = 8192;
constexpr std::uint32_t kAreaSize = 4096;
constexpr std::uint32_t kGrain = 16;  // of a record's size
constexpr std::uint32_t kNameLength = 11;
constexpr char kFirstRecord[] = "dalspinlock";

struct Context {
    bool mutex_exists;
    bool ready;
    kron_mutex_t mutex;
    std::uint8_t* area;
    SharedLock lock;
};
Context context;

DalGlbCtxtRecord& record_at(std::uint32_t offset) {
    return *reinterpret_cast<DalGlbCtxtRecord*>(context.area + offset);
}

bool has_name(const DalGlbCtxtRecord& record, const char* name) {
    return std::strncmp(record.name, name, kNameLength) == 0;
}

void write_record(DalGlbCtxtRecord& record, std::uint32_t size, const char* name,
                  std::uint32_t lock) {
    DalGlbCtxtRecord header = {.size = size, .name = {}, .lock = lock, .rest = {}};
    // Up to 12 characters are stored, so a long name has no closing NUL; comparisons stop at 11.
    std::memcpy(header.name, name, std::min(std::strlen(name), sizeof header.name));
    record = header;
}

// The item may start anywhere; its first word then says where the area begins.
std::uint8_t* area_in(std::uint8_t* item) {
    // The distance to the next 4096-byte boundary: an item at 0x80001010 gives 0xFF0. It is at
    // most 4095, which is why the item is twice as large as the area.
    const std::uint32_t offset = -reinterpret_cast<std::uintptr_t>(item) & (kAreaSize - 1);
    if (offset != 0) std::memcpy(item, &offset, sizeof offset);
    return item + offset;
}

int prepare() {
    auto* item = static_cast<std::uint8_t*>(smem_get_addr(kItem, kItemSize));
    if (item == nullptr) return kDalFailure;
    context.area = area_in(item);
    context.lock.choose(&record_at(0).lock);
    if (!context.lock.take()) {
        log_line("dal_context_init: the shared records stay locked");
        return kDalFailure;
    }
    if (!has_name(record_at(0), kFirstRecord)) {
        // The first record is left out because its lock word is held at this moment. For the same
        // reason the new header is written with lock 1, which the release then clears.
        std::memset(context.area + sizeof(DalGlbCtxtRecord), 0,
                    kAreaSize - sizeof(DalGlbCtxtRecord));
        write_record(record_at(0), sizeof(DalGlbCtxtRecord), kFirstRecord, 1);
    }
    context.lock.release();
    context.ready = true;
    return kDalOk;
}

struct Walk {
    DalGlbCtxtRecord* found;
    std::uint32_t end;  // behind the last record
    bool is_whole;      // no damaged record stopped it
};

// Other processors write records too: a size that cannot be right ends the walk.
Walk find(const char* name) {
    std::uint32_t offset = 0;
    while (offset < kAreaSize) {
        DalGlbCtxtRecord& record = record_at(offset);
        // Read once, so that the checks and the step use the same value even if another processor
        // writes meanwhile.
        const std::uint32_t size = const_cast<volatile std::uint32_t&>(record.size);
        if (size == 0) break;
        if (size % kGrain != 0 || size > kAreaSize - offset) return {nullptr, offset, false};
        if (has_name(record, name)) return {&record, offset, true};
        offset += size;
    }
    return {nullptr, offset, true};
}

// Runs `action` with this processor's and the shared lock held.
template <typename Action>
int locked(Action action) {
    if (const int result = dal_context_init(); result != kDalOk) return result;
    Lock lock(context.mutex);
    if (!context.lock.take()) return kDalFailure;
    const int result = action();
    context.lock.release();
    return result;
}

}  // namespace

int dal_context_init() {
    // Remembered apart from ready: a failed prepare is tried again at the next call, but the mutex
    // must not be initialised twice.
    if (!context.mutex_exists) {
        kron_pimutex_init(&context.mutex);
        context.mutex_exists = true;
    }
    Lock lock(context.mutex);
    return context.ready ? kDalOk : prepare();
}

int dal_context_find(const char* name, DalGlbCtxtRecord** record) {
    return locked([&] {
        *record = find(name).found;
        return *record != nullptr ? kDalOk : kDalFailure;
    });
}

int dal_context_allocate(const char* name, std::uint32_t size, DalGlbCtxtRecord** record) {
    *record = nullptr;
    // Also keeps the rounding below from wrapping around.
    if (size > kAreaSize) return kDalFailure;
    const std::uint32_t whole =
        std::max<std::uint32_t>((size + kGrain - 1) & ~(kGrain - 1), sizeof(DalGlbCtxtRecord));
    return locked([&] {
        const Walk walk = find(name);
        *record = walk.found;
        // An existing record is returned with the size it has, whatever size was asked for.
        if (walk.found != nullptr) return kDalOk;
        if (!walk.is_whole || whole > kAreaSize - walk.end) return kDalFailure;
        *record = &record_at(walk.end);
        // Only the header is written. The zeroed word behind the last record, read as a size, ends
        // later walks.
        write_record(**record, whole, name, 0);
        return kDalOk;
    });
}
