#include "core/wiredconnectivity/hsusb/os/records.h"

#include <algorithm>
#include <iterator>

#include "core/kernel/time_counts.h"
#include "core/memory/heap.h"
#include "core/services/timetick/system_timer.h"
#include "core/wiredconnectivity/hsusb/config/config.h"
#include "core/wiredconnectivity/hsusb/log/log.h"
#include "core/wiredconnectivity/hsusb/os/memory.h"
#include "core/wiredconnectivity/hsusb/os/os.h"

namespace hsu {
namespace {

constexpr std::size_t kMostCaptured = 128;
constexpr std::uint32_t kNoCoreRecord = 1 << 2;

// What each value of `dun_log_enabled` captures.
enum : std::uint8_t { kTx = 1, kRx = 2, kNetwork0 = 4, kNetwork1 = 8 };
constexpr std::uint8_t kSwitches[] = {0,   kTx | kRx,       kNetwork0 | kNetwork1, kRx,
                                      kTx, kRx | kNetwork0, kTx | kNetwork1,       0xF};

struct Health {
    std::uint32_t count;
    std::uint32_t next;  // in `times`
    std::uint64_t last;
    std::uint64_t unused;
    std::array<std::uint64_t, 8> times;
};
static_assert(sizeof(Health) == 88);

struct Records {
    std::array<Capture, 64> captures;
    std::uint32_t next_capture;
    std::array<Health, 64> health;
    struct {
        std::uint64_t time;
        std::uint8_t event;
        std::uint32_t value;
    } event;
    struct alignas(8) {
        std::uint64_t time;
        std::uint16_t event;
        std::uint32_t value, thread;
    } thread_event;
    struct {
        std::uint64_t time;
        std::uint32_t first, second;
        std::uint16_t event;
        std::uint32_t thread;
    } core_event;
    struct {
        std::uint64_t time;
        std::uint32_t value, ms;
    } interval;
    struct {
        std::uint64_t time;
        std::uint32_t first, second;
    } pair;
    std::uint64_t started_at, started_at_ms;  // to convert the others
};

Records* records = nullptr;
DalDeviceHandle* timer = nullptr;
std::uint8_t switches = 0;
std::array<std::uint8_t, 5> markers;

std::uint64_t now() {
    std::uint64_t count = 0;
    dal_call(timer, &SystemTimerInterface::get_count, &count);
    return count;
}

template <typename Store>
void store(Store how) {
    if (records == nullptr) return;
    const kernel::InterruptLock lock;
    how(*records, now());
}

}  // namespace

void start_records() {
    HSU_ASSERT(DalSys_DeviceAttachByName("SystemTimer", &timer) == kDalOk);
    void* memory;
    std::uint32_t physical;
    HSU_ASSERT(usb_alloc_memory(sizeof(Records), &memory, &physical) != 0);
    records = static_cast<Records*>(memory);
    records->started_at = records->interval.time = now();
    records->started_at_ms = hsu_os_time_ms();
    const auto choice = static_cast<std::uint8_t>(nv(Nv::kDunLogEnabled));
    switches = choice < std::size(kSwitches) ? kSwitches[choice] : 0;
}

void count_event(std::uint32_t event) {
    HSU_ASSERT(event >= 1 && event <= 64);
    store([=](Records& all, std::uint64_t time) {
        Health& health = all.health[event - 1];
        ++health.count;
        health.last = health.times[health.next] = time;
        health.next = (health.next + 1) % health.times.size();
    });
}

std::uint32_t event_count(std::uint32_t event) {
    HSU_ASSERT(event >= 1 && event <= 64);
    return records != nullptr ? records->health[event - 1].count : 0;
}

void record_event(std::uint8_t event, std::uint32_t value) {
    store([=](Records& all, std::uint64_t time) { all.event = {time, event, value}; });
}

void record_thread_event(std::uint16_t event, std::uint32_t value) {
    store([=](Records& all, std::uint64_t time) {
        all.thread_event = {time, event, value, hsu_os_current_task()};
    });
}

void record_core_event(std::uint16_t event, std::uint32_t first, std::uint32_t second) {
    if ((nv(Nv::kAggressiveEp0ErrorCapturing) & kNoCoreRecord) != 0) return;
    store([=](Records& all, std::uint64_t time) {
        all.core_event = {time, first, second, event, hsu_os_current_task()};
    });
}

void record_interval(std::uint32_t value) {
    store([=](Records& all, std::uint64_t time) {
        const auto ms = static_cast<std::uint32_t>((time - all.interval.time) / kKronCountsPerMs);
        all.interval = {time, value, ms};
    });
}

void record_pair(std::uint32_t first, std::uint32_t second) {
    store([=](Records& all, std::uint64_t time) { all.pair = {time, first, second}; });
}

InContext::InContext(Context context) : context_(context) {
    markers[static_cast<std::size_t>(context_)] = 1;
}
InContext::~InContext() { markers[static_cast<std::size_t>(context_)] = 0; }

std::array<std::uint8_t, 5> context_markers() { return markers; }

// A packet that comes while memory is short is recorded without its bytes.
void capture_modem_data(Direction direction, std::span<const std::uint8_t> data) {
    if ((switches & (direction == Direction::kTransmit ? kTx : kRx)) == 0) return;
    data = data.first(std::min(data.size(), kMostCaptured));
    auto* copy = static_cast<std::uint8_t*>(heap::malloc(data.size()));
    if (copy != nullptr) std::ranges::copy(data, copy);
    heap::Ptr<std::uint8_t> replaced;
    store([&](Records& all, std::uint64_t time) {
        Capture& entry = all.captures[all.next_capture++ % all.captures.size()];
        replaced.reset(entry.data);
        entry = {time, direction, copy != nullptr ? data.size() : 0, copy, 0};
    });
}

std::span<const Capture> captures() { return records->captures; }

bool captures_network(unsigned which) { return (switches & kNetwork0 << which) != 0; }

}  // namespace hsu
