// Events that wait for a place.
#include <algorithm>
#include <cstring>
#include <utility>

#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/rm/support.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_rm", TC_GENERIC);

namespace rm {
namespace {

using Message = M2MB_RM_SUPP_MESSAGE_T;

// For the events of one module: those that it can miss, and all.
constexpr std::uint32_t kMostBytesToMiss = 8 * 1024;
constexpr std::uint32_t kMostBytes = 2 * kMostBytesToMiss;

struct {
    M2MB_OS_MTX_T* mutex;  // of all here; before that of the clients
    Event* events;         // the oldest first
    M2MB_RM_LATE_T* late;  // likewise
} g;

// ---- Into the list

// Whether they tell the same of the same object.
bool are_alike(const Event& one, const Event& other) {
    const Message& a = one.message;
    const Message& b = other.message;
    return a.client == b.client && a.function == b.function && one.family == other.family &&
           a.handle == b.handle && one.handle == other.handle && a.event == b.event;
}

const M2MB_RM_FAMILY_T* row_of(const Event& event) {
    return event.family != M2MB_FAMILIES ? row(event.family) : nullptr;
}

bool is_counted(const Event& event) {
    const M2MB_RM_FAMILY_T* row = row_of(event);
    const std::uint32_t number = event.message.event;
    return row != nullptr && event.message.size != 0 && number < 32 &&
           (row->counted_events >> number & 1) != 0;
}

bool can_be_missed(const Event& event) {
    const M2MB_RM_FAMILY_T* row = row_of(event);
    return row != nullptr && row->can_miss_events;
}

// The numbers have 32 bits, whatever the events' sizes say.
void add_count(Event& to, const Event& event) {
    std::uint32_t sum, more;
    std::memcpy(&sum, &to + 1, sizeof sum);
    std::memcpy(&more, &event + 1, sizeof more);
    sum += more;
    std::memcpy(&to + 1, &sum, sizeof sum);
}

// False: too many wait.
bool add(m2mb::Ptr<Event> event) {
    std::uint32_t bytes = 0;
    Event** link = &g.events;
    while (Event* old = *link) {
        const bool is_alike = are_alike(*old, *event);
        if (is_alike && is_counted(*event)) {
            add_count(*old, *event);
            return true;
        }
        // Of two that say the same the later one counts.
        if (is_alike && event->family == M2MB_FAMILIES &&
            old->message.size == event->message.size) {
            *link = old->next;
            m2mb_os_free(old);
            continue;
        }
        if (old->owner == event->owner) bytes += old->room;
        link = &old->next;
    }
    const std::uint32_t most = can_be_missed(*event) ? kMostBytesToMiss : kMostBytes;
    if (bytes != 0 && bytes + event->room > most) return false;
    *link = event.release();
    return true;
}

// ---- Out of it: on a support task

void deliver(std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t address,
             M2MB_RM_CLIENT_T* client) {
    m2mb::Ptr<Event> event(reinterpret_cast<Event*>(address));
    const Message& message = event->message;
    if (event->handle != 0 &&
        event->handle != handle_number(client, event->family, message.handle)) {
        return;  // the address is another object's by now
    }
    if (message.function != nullptr) {
        message.function(message.handle, message.event, message.size, message.data, client);
        return;
    }
    indicate(event->family, message.handle, message.event, message.size, event->data(), client,
             event->run);
    if (event->is_kept) keep_event(std::move(event));
}

// Each gives true when it has sent one.

bool send_event() {
    for (Event** link = &g.events; Event* event = *link; link = &event->next) {
        Place* place = try_place(event->owner, Lane::kEvents);
        if (place == nullptr) continue;
        *link = event->next;
        const Message message{
            0, 0, 0, reinterpret_cast<std::uint32_t>(event), event->message.client, deliver};
        const Start started = start(message, *place);
        if (started == Start::kNoClient) m2mb_os_free(event);
        if (started != Start::kNoMemory) return true;
        *link = event;
        return false;
    }
    return false;
}

void indicate_late(std::uint32_t internal, std::uint32_t event, std::uint32_t run,
                   std::uint32_t family, M2MB_RM_CLIENT_T* client) {
    indicate(family, internal, event, 0, nullptr, client, static_cast<std::uint16_t>(run));
}

bool send_late_event() {
    for (M2MB_RM_LATE_T** link = &g.late; M2MB_RM_LATE_T* late = *link; link = &late->next) {
        if (place_of(late) != nullptr) continue;
        Place* place = try_place(late->owner, Lane::kTimers);
        if (place == nullptr) continue;
        place->late = late;
        *link = late->next;
        late->waits = false;
        const Message message{late->internal, late->event,  late->run,
                              late->family,   late->client, indicate_late};
        if (start(message, *place) != Start::kNoMemory) return true;
        *link = late;
        late->waits = true;
        return false;
    }
    return false;
}

bool send_one() {
    const m2mb::Lock lock(g.mutex);
    return send_event() || send_late_event();
}

}  // namespace

bool start_waiting() {
    g.mutex = m2mb::make_mutex("rmSuppMtx");
    return g.mutex != nullptr;
}

bool send(m2mb::Ptr<Event> event) {
    {
        const m2mb::Lock lock(g.mutex);
        const Message message = event->message;
        const std::uint32_t family = event->family;
        event->owner = owner_of(message.client);
        if (event->owner == 0) return false;
        event->handle = handle_number(message.client, event->family, message.handle);
        if (!add(std::move(event))) {
            TRACE(ERROR, "event %u of family %u is dropped: its module is too slow",
                  unsigned(message.event), unsigned(family));
            return false;
        }
    }
    send_waiting();
    return true;
}

void send_waiting() {
    while (send_one()) {
    }
}

void claim_waiting(M2MB_RM_CLIENT_T& client, std::uint32_t family, std::uint32_t internal) {
    const m2mb::Lock lock(g.mutex);
    const std::uint32_t number = handle_number(&client, family, internal);
    for (Event* event = g.events; event != nullptr; event = event->next) {
        const bool is_its_own = event->message.client == &client &&
                                event->message.handle == internal &&
                                (event->family == family || event->family == M2MB_FAMILIES);
        if (is_its_own && event->handle == 0) event->handle = number;
    }
}

void drop_waiting(const M2MB_RM_CLIENT_T& client) {
    const m2mb::Lock lock(g.mutex);
    for (Event** link = &g.events; Event* event = *link;) {
        if (event->message.client != &client) {
            link = &event->next;
            continue;
        }
        *link = event->next;
        m2mb_os_free(event);
    }
}

}  // namespace rm

M2MB_RM_LATE_T m2mb_rm_late(std::uint32_t family, std::uint32_t internal, std::uint32_t event,
                            M2MB_RM_CLIENT_T* client) {
    return {.owner = rm::owner_of(client),
            .family = family,
            .internal = internal,
            .event = event,
            .client = client};
}

void m2mb_rm_event_without_wait(M2MB_RM_LATE_T* late) {
    if (late->owner == 0 || late->waits) return;
    {
        const m2mb::Lock lock(rm::g.mutex);
        if (std::exchange(late->waits, true)) return;
        late->next = nullptr;
        M2MB_RM_LATE_T** end = &rm::g.late;
        while (*end != nullptr) end = &(*end)->next;
        *end = late;
    }
    rm::send_waiting();
}

void m2mb_rm_withdraw(M2MB_RM_LATE_T* late) {
    const m2mb::Lock lock(rm::g.mutex);
    M2MB_RM_LATE_T** link = &rm::g.late;
    while (*link != nullptr && *link != late) link = &(*link)->next;
    if (*link != nullptr) *link = late->next;
    late->waits = false;
}

void m2mb_rm_forget(M2MB_RM_LATE_T* late) {
    m2mb_rm_withdraw(late);
    if (rm::Place* place = rm::place_of(late)) place->late = nullptr;
}
