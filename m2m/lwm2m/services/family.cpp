#include "m2m/lwm2m/services/family.h"

#include <utility>

#include "m2m/lwm2m/base/base.h"

TRACE_SOURCE("lwm2m_utils", TC_LWM2M);

namespace lwm2m {
namespace {

// Longer than the module layer waits for the modem, so that a handle has nothing under way then.
constexpr std::uint32_t kAnswerMs = 35'000;
constexpr std::uint8_t kAccepted = 1;
constexpr std::uint8_t kOutOfRange = 255;

int fail(const char* why) {
    AGENT_TRACE(ERROR, "%s", why);
    return kFailed;
}

int open_handle(const ServiceFamily& family, Task task) {
    void** user_data = getTaskLwm2mHandleData(task, family.slot);
    if (user_data == nullptr) return fail(family.failures.no_user_data);
    void* handle = nullptr;
    if (family.open_service(&handle, user_data) != m2mb::kDone) return fail(family.failures.open);
    if (handle == nullptr) return fail(family.failures.no_handle);
    if (setTaskLwm2mHandle(task, family.slot, handle) == 0) return 0;
    family.close_service(handle);
    return fail(family.failures.store_handle);
}

int open_events(const ServiceFamily& family, Task task) {
    M2MB_OS_EV_T* events = nullptr;
    if (brant_lwm2m_utils_os_ev_init(&events) != 0) return fail(family.failures.open_events);
    if (setTaskLwm2mHandle(task, family.events_slot, events) == 0) return 0;
    brant_lwm2m_utils_os_ev_deinit(events);
    return fail(family.failures.store_events);
}

int close_handle(const ServiceFamily& family, Task task) {
    void* handle = getTaskLwm2mHandle(task, family.slot);
    if (handle == nullptr) return 0;
    if (setTaskLwm2mHandle(task, family.slot, nullptr) != 0) {
        return fail(family.failures.clear_handle);
    }
    return family.close_service(handle) == m2mb::kDone ? 0 : fail(family.failures.close);
}

// The slot is cleared first, so that a callback that is still running finds no deleted group.
int close_events(const ServiceFamily& family, Task task) {
    auto* events = static_cast<M2MB_OS_EV_T*>(getTaskLwm2mHandle(task, family.events_slot));
    if (events == nullptr) return 0;
    if (setTaskLwm2mHandle(task, family.events_slot, nullptr) != 0) {
        return fail(family.failures.clear_events);
    }
    return brant_lwm2m_utils_os_ev_deinit(events) == 0 ? 0 : fail(family.failures.close_events);
}

}  // namespace

int ServiceFamily::open(Task task) {
    const ::Lock lock(mutex);
    if (getTaskLwm2mHandle(task, slot) != nullptr) return 0;
    if (open_handle(*this, task) != 0) return kFailed;
    if (open_events(*this, task) == 0) return 0;
    close_handle(*this, task);
    return kFailed;
}

int ServiceFamily::close(Task task) {
    const ::Lock lock(mutex);
    const int closed = close_handle(*this, task);
    return close_events(*this, task) == 0 ? closed : kFailed;
}

void ServiceFamily::answer(Task task, int result) const {
    set_last_result(task, result);
    brant_lwm2m_ev_set(static_cast<M2MB_OS_EV_T*>(peek_handle(task, events_slot)), answered);
}

ServiceUse::ServiceUse(ServiceFamily& family, Task task, const char* caller)
    : family_(family),
      lock_(family.mutex),
      task_(task),
      caller_(caller),
      was_open_(getTaskLwm2mHandle(task, family.slot) != nullptr) {
    if (family.open(task) != 0) return;
    handle_ = getTaskLwm2mHandle(task, family.slot);
    events_ = static_cast<M2MB_OS_EV_T*>(getTaskLwm2mHandle(task, family.events_slot));
}

ServiceUse::~ServiceUse() {
    if (!was_open_ && family_.close(task_) != 0) {
        AGENT_TRACE(ERROR, family_.failures.close_after_request, caller_);
    }
}

// What the service has reported by itself before must not pass for the answer.
bool ServiceUse::prepare(const char* trace) {
    if (handle_ == nullptr) return false;
    if (trace != nullptr) AGENT_TRACE(DEBUG, trace, word(handle_), word(events_));
    return brant_lwm2m_ev_clear(events_, family_.answered) == 0;
}

bool ServiceUse::wait() {
    std::uint32_t bits = 0;
    int result = kFailed;
    if (brant_lwm2m_ev_wait(events_, family_.answered, &bits, kAnswerMs) != 0) {
        renew();
        return false;
    }
    return family_.get_last_result(task_, &result) == 0 && result == 0;
}

// An answer that still came would pass for that of the next request. Without a new handle the old
// one stays: its user may not open another.
void ServiceUse::renew() {
    AGENT_TRACE(ERROR, "%s has got no answer", caller_);
    if (open_handle(family_, task_) != 0) return;
    family_.close_service(std::exchange(handle_, getTaskLwm2mHandle(task_, family_.slot)));
}

int result_of_setting(bool has_error, std::uint8_t response) {
    if (!has_error && response == kAccepted) return 0;
    return response == kOutOfRange ? kBadArgument : kFailed;
}

}  // namespace lwm2m
