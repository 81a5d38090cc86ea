#include "m2m/at/lwm2m/link.h"

#include <algorithm>
#include <cstring>

#include "m2m/lwm2m/base/locks.h"
#include "m2m/m2mb/os/making.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("atlwm2m", TC_LWM2M);

namespace at_lwm2m {
namespace {

constexpr std::uint32_t kNoRecord = 2, kAnswered = 4;  // in the event group

}  // namespace

bool Link::open(std::uint32_t wait_ticks, WatchCallback on_watched_change) {
    wait_ticks_ = wait_ticks;
    on_watched_change_ = on_watched_change;
    if (events_ == nullptr && brant_lwm2m_utils_os_ev_init(&events_) != 0) return false;
    if (m2mb_lwm2m_init(&handle_, atlwm2mINDCallback, this) != m2mb::kDone) return false;
    turn_ = m2mb::make_semaphore("lwm2mAtCmdSem");
    const M2MB_OS_RESULT_E error = m2mb_os_sem_put(turn_);
    if (error != M2MB_OS_SUCCESS) {
        TRACE(ERROR, "SemInit m2mb_os_sem_init creation failed; error %d", int(error));
    }
    return error == M2MB_OS_SUCCESS;
}

// The trace may wait, so it comes last: the asker may have given up meanwhile.
void Link::atlwm2mINDCallback(m2mb_lwm2m_handle*, std::uint32_t event, std::uint16_t size,
                              const void* record, void* link) {
    Link& self = *static_cast<Link*>(link);
    const bool is_awaited = !self.pending_.empty() && event == self.awaited_;
    if (record == nullptr) {
        if (is_awaited) m2mb_os_ev_set(self.events_, kNoRecord, M2MB_OS_EV_SET);
        TRACE(ERROR, "*******ERROR: event (%d) has resp_struct or userdata set to NULL",
              int(event));
        return;
    }
    if (is_awaited) {
        std::memcpy(self.pending_.data(), record,
                    std::min<std::size_t>(size, self.pending_.size()));
        m2mb_os_ev_set(self.events_, kAnswered, M2MB_OS_EV_SET);
    } else if (event == M2MB_LWM2M_MON_INFO_IND && self.on_watched_change_ != nullptr) {
        self.on_watched_change_(*static_cast<const m2mb_lwm2m_uri*>(record));
    }
    TRACE(DEBUG, "%s: event (%d)", __func__, int(event));
    if (is_awaited) TRACE(DEBUG, "result (%d)", *static_cast<const std::uint8_t*>(record));
}

bool Link::begin(M2MB_LWM2M_EVENT event, std::span<std::byte> answer) {
    if (m2mb_os_sem_get(turn_, M2MB_OS_WAIT_FOREVER) != M2MB_OS_SUCCESS) return false;
    if (handle_ == nullptr) m2mb_lwm2m_init(&handle_, atlwm2mINDCallback, this);
    m2mb_os_ev_set(events_, kNoRecord | kAnswered, M2MB_OS_EV_CLEAR);
    awaited_ = event;
    pending_ = answer;
    return true;
}

bool Link::finish(int sent) {
    std::uint32_t flags = 0;
    const bool is_overdue =
        sent == m2mb::kDone &&
        m2mb_os_ev_get(events_, kNoRecord | kAnswered, M2MB_OS_EV_GET_ANY_AND_CLEAR, &flags,
                       wait_ticks_) != M2MB_OS_SUCCESS;
    if (is_overdue) {
        // Or the late answer would reach its buffer, or the next command.
        m2mb_lwm2m_give_up(handle_);
    }
    pending_ = {};
    m2mb_os_sem_put(turn_);
    return !is_overdue && (flags & kAnswered) != 0;
}

}  // namespace at_lwm2m
