#include "m2m/m2mb/gnss/family/backlog.h"

#include <cstring>

#include "core/kernel/static_mutex.h"
#include "dataservices/location/task/list.h"
#include "dataservices/location/task/timer.h"
#include "m2m/m2mb/rm/rm.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_gnss", TC_GNSS);

namespace gnss {
namespace {

constexpr std::size_t kMostOfAModule = 32;
constexpr std::uint32_t kRetryMs = 20;

struct Event {
    const M2MB_GNSS_T* handle;
    void* client;
    std::uint32_t number, size;
    std::uint8_t data[300];
};

class Backlog final : public LocTimer {
  public:
    void add(const Event& event) {
        {
            const Lock lock(mutex_);
            const std::size_t waiting =
                events_.count([&](const Event& one) { return one.client == event.client; });
            if (waiting == 0 && send(event)) return;
            if (waiting == kMostOfAModule || !events_.add(event)) {
                TRACE(ERROR, "event %u is dropped: its module is too slow", unsigned(event.number));
            }
        }
        start(kRetryMs);  // without the mutex, which the timer's callback takes
    }

    void drop(const M2MB_GNSS_T* handle) {
        const Lock lock(mutex_);
        events_.erase_if([=](const Event& one) { return one.handle == handle; });
    }

  private:
    static bool send(const Event& event) {
        return m2mb_rm_try_event(M2MB_FAMILY_GNSS, reinterpret_cast<std::uint32_t>(event.handle),
                                 event.number, event.size, event.data, event.client);
    }

    void timeOutCallback() override {
        const Lock lock(mutex_);
        for (Event* event = events_.begin(); event != events_.end();) {
            const bool is_next = events_.find([=](const Event& one) {
                return one.client == event->client;
            }) == event;
            is_next&& send(*event) ? events_.erase(event) : void(++event);
        }
        if (!events_.empty()) return;
        events_ = {};
        stop();
    }

    StaticMutex mutex_;
    loc::List<Event> events_;
};

StaticMutex g_making;
Backlog* g_backlog;  // from the first event on, for ever

}  // namespace

void forward(M2MB_GNSS_T* handle, std::uint32_t number, std::uint32_t size, const void* data,
             void* client) {
    if (const Lock lock(g_making); g_backlog == nullptr && (g_backlog = new Backlog) == nullptr)
        return;
    Event event{handle, client, number, std::min<std::uint32_t>(size, sizeof event.data), {}};
    std::memcpy(event.data, data, event.size);
    g_backlog->add(event);
}

void drop_backlog(const M2MB_GNSS_T* handle) {
    if (g_backlog != nullptr) g_backlog->drop(handle);
}

}  // namespace gnss
