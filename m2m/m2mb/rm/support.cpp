#include "m2m/m2mb/rm/support.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <utility>

#include "m2m/m2mb/os/making.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_rm", TC_GENERIC);

namespace {

using Client = M2MB_RM_CLIENT_T;
using Context = M2MB_RM_SUPP_CTX_T;
using Message = M2MB_RM_SUPP_MESSAGE_T;
using rm::EventCopy;

constexpr std::uint32_t kMessageWords = sizeof(Message) / sizeof(std::uint32_t);
constexpr std::uint32_t kQueueBytes = 2 * sizeof(Message);
constexpr std::uint32_t kStackSize = 3072;
constexpr std::uint32_t kPriority = 80;
constexpr std::uint32_t kDeletionPriority = 79;
constexpr std::uint8_t kStatic = 3;

struct {
    Context contexts[kStatic];
    M2MB_OS_MTX_T* mutex;  // of the contexts; before any list's
    M2MB_OS_Q_T* over;     // contexts on demand that are to be deleted
    std::uint8_t last_index = kStatic - 1;
    std::uint32_t on_demand;       // contexts that there are
    std::uint32_t most_on_demand;  // and were at a time
    M2MB_RM_LATE_T* late;          // the oldest first
} g;

void send_late_events();

// ---- Contexts

void end(Context& context) {
    if (context.task != nullptr) {
        m2mb_os_taskTerminate(context.task);
        m2mb_os_taskDelete(context.task);
    }
    if (context.queue != nullptr) m2mb_os_q_deinit(context.queue);
}

void release(Context& context) {
    if (context.client != nullptr) rm::let_go(context.client, &Client::events);
    context.client = nullptr;
    if (context.on_demand) {
        Context* over = &context;
        m2mb_os_q_tx(g.over, &over, M2MB_OS_WAIT_FOREVER, 0);
        return;
    }
    rm::Place& place = *context.place;
    {
        const m2mb::Lock lock(g.mutex);
        context.in_use = false;
    }
    rm::give_back(place);
    send_late_events();
}

void support_task(void* argument) {
    auto& context = *static_cast<Context*>(argument);
    for (;;) {
        Message message{};
        m2mb_os_q_rx(context.queue, &message, M2MB_OS_WAIT_FOREVER);
        if (message.function != nullptr) {
            message.function(message.handle, message.event, message.size, message.data,
                             message.client);
        }
        release(context);
    }
}

bool m2mb_rm_supp_ctx_init(Context& context, std::uint8_t index, bool on_demand) {
    context = {};
    context.index = index;
    context.on_demand = on_demand;
    const char* kind = on_demand ? "Dyn" : "";
    std::snprintf(context.queue_name, sizeof context.queue_name, "Qsupp%s%u", kind, index);
    std::snprintf(context.task_name, sizeof context.task_name, "Tsupp%s%u", kind, index);
    context.queue = m2mb::make_queue(context.queue_name, kMessageWords, kQueueBytes);
    if (context.queue != nullptr) {
        context.task =
            m2mb::make_task(context.task_name, kPriority, kStackSize, support_task, &context);
    }
    return context.task != nullptr;
}

// With the mutex held.
Context* make_on_demand() {
    auto context = m2mb::make<Context>();
    if (context == nullptr) return nullptr;
    const std::uint8_t before = g.last_index;
    g.last_index = before == UINT8_MAX ? kStatic : before + 1;
    if (!m2mb_rm_supp_ctx_init(*context, g.last_index, true)) {
        g.last_index = before;
        end(*context);
        return nullptr;
    }
    g.most_on_demand = std::max(g.most_on_demand, ++g.on_demand);
    return context.release();
}

// Null: there is no memory.
Context* m2mb_rm_supp_ctx_alloc() {
    const m2mb::Lock lock(g.mutex);
    Context* free = std::ranges::find(g.contexts, false, &Context::in_use);
    if (free == std::end(g.contexts)) free = make_on_demand();
    if (free != nullptr) free->in_use = true;
    return free;
}

// Takes the place over. False: the message's function does not run.
bool start(const Message& message, rm::Place& place) {
    Context* context = m2mb_rm_supp_ctx_alloc();
    if (context == nullptr) {
        rm::give_back(place);
        return false;
    }
    context->place = &place;
    if (!rm::hold(message.client, &Client::events)) {
        release(*context);
        return false;
    }
    context->client = message.client;
    m2mb_os_q_tx(context->queue, &message, M2MB_OS_WAIT_FOREVER, 0);
    return true;
}

void delete_contexts(void*) {
    for (;;) {
        Context* context = nullptr;
        m2mb_os_q_rx(g.over, &context, M2MB_OS_WAIT_FOREVER);
        rm::Place& place = *context->place;
        end(*context);
        m2mb_os_free(context);
        {
            const m2mb::Lock lock(g.mutex);
            --g.on_demand;
        }
        rm::give_back(place);
        send_late_events();
    }
}

// ---- The second half of an event: on a support task

void indicate(std::uint32_t family, std::uint32_t internal, std::uint32_t event, std::uint32_t size,
              void* data, Client* client, std::uint16_t run = 0) {
    M2MB_RM_IND_T payload{};
    payload.run = run;
    payload.handle = m2mb_rm_handle_get(client, family, M2MB_RM_TO_USER, internal);
    payload.event = static_cast<std::uint8_t>(event);
    payload.data_size = static_cast<std::uint16_t>(size);
    payload.data = data;
    payload.client = reinterpret_cast<std::uint32_t>(client);
    m2mb_rm_ind(family, event, &payload, sizeof payload, nullptr, 0, client);
}

void hand_on(std::uint32_t internal, std::uint32_t event, std::uint32_t size, std::uint32_t copy,
             Client* client) {
    m2mb::Ptr<EventCopy> copied(reinterpret_cast<EventCopy*>(copy));
    indicate(copied->family, internal, event, size, size != 0 ? copied.get() + 1 : nullptr, client,
             copied->run);
    if (copied->is_kept) rm::keep_event(client, internal, copied.release());
}

// ---- The first half: in the service's thread

// With zeros behind the record and its target: a service may tell a number's address and less than
// its size, and a text is ended.
m2mb::Ptr<EventCopy> copy_event(std::uint32_t size, const void* data,
                                const M2MB_RM_TARGET_T* target) {
    constexpr std::uint32_t kZeros = 4;
    const std::uint32_t record_room = (size + 3) / 4 * 4 + kZeros;
    const std::uint32_t target_room = target != nullptr ? target->size + kZeros : 0;
    m2mb::Ptr<EventCopy> copy(
        static_cast<EventCopy*>(m2mb_os_calloc(sizeof(EventCopy) + record_room + target_room)));
    if (copy == nullptr || size == 0) return copy;
    copy->run = target != nullptr ? target->run : 0;
    auto* record = reinterpret_cast<std::uint8_t*>(copy.get() + 1);
    std::memcpy(record, data, size);
    if (target == nullptr) return copy;
    copy->is_kept = true;
    if (target->offset == 0) return copy;
    void* bytes = nullptr;
    std::memcpy(&bytes, record + target->offset, sizeof bytes);
    if (bytes != nullptr) bytes = std::memcpy(record + record_room, bytes, target->size);
    std::memcpy(record + target->offset, &bytes, sizeof bytes);
    return copy;
}

template <typename Defer>
bool send_event(std::uint32_t family, std::uint32_t internal, std::uint32_t event,
                std::uint32_t size, const void* data, void* client, Defer defer,
                const M2MB_RM_TARGET_T* target = nullptr) {
    if (data == nullptr) size = 0;
    m2mb::Ptr<EventCopy> copy = copy_event(size, data, target);
    if (copy == nullptr) return false;
    copy->family = family;
    copy->event = event;
    const Message message{internal,
                          event,
                          size,
                          reinterpret_cast<std::uint32_t>(copy.get()),
                          static_cast<Client*>(client),
                          hand_on};
    if (!defer(message)) return false;
    copy.release();
    return true;
}

// ---- Late events

void hand_on_late(std::uint32_t internal, std::uint32_t event, std::uint32_t run,
                  std::uint32_t family, Client* client) {
    indicate(family, internal, event, 0, nullptr, client, static_cast<std::uint16_t>(run));
}

// The oldest that can go now. False: there is none.
bool send_late_event() {
    for (M2MB_RM_LATE_T** link = &g.late; *link != nullptr; link = &(*link)->next) {
        M2MB_RM_LATE_T& late = **link;
        if (rm::place_of(&late) != nullptr) continue;
        rm::Place* place = rm::try_place(late.owner, rm::Lane::kTimers);
        if (place == nullptr) continue;
        place->late = &late;
        late.waits = false;
        *link = late.next;
        start({late.internal, late.event, late.run, late.family, late.client, hand_on_late},
              *place);
        return true;
    }
    return false;
}

// Waits for nothing but the mutexes.
void send_late_events() {
    while (send_late_event()) {
    }
}

}  // namespace

namespace rm {

bool start_support() {
    g.mutex = m2mb::make_mutex("rmSuppMtx");
    const bool has_places = start_places();
    g.over = m2mb::make_queue("rmSuppQDelete", 1, 5 * sizeof(Context*));
    const M2MB_OS_TASK_T* deletion =
        m2mb::make_task("rmSuppDelete", kDeletionPriority, 2048, delete_contexts, nullptr);
    for (std::uint8_t i = 0; i < kStatic; ++i) {
        // One that cannot be made is never handed out.
        if (!m2mb_rm_supp_ctx_init(g.contexts[i], i, false)) g.contexts[i].in_use = true;
    }
    return g.mutex != nullptr && has_places && g.over != nullptr && deletion != nullptr;
}

std::uint32_t most_on_demand() { return g.most_on_demand; }

}  // namespace rm

bool m2mb_rm_defer(const M2MB_RM_SUPP_MESSAGE_T& message) {
    rm::Place* place = rm::wait_for_place(message.client);
    if (place != nullptr) return start(message, *place);
    TRACE(ERROR, "event %u is dropped: its client has ended, or takes none",
          unsigned(message.event));
    return false;
}

int m2mb_defer_to_client(const M2MB_RM_SUPP_MESSAGE_T* message) {
    if (message != nullptr) m2mb_rm_defer(*message);
    return 0;
}

void m2mb_rm_event(std::uint32_t family, std::uint32_t internal, std::uint32_t event,
                   std::uint32_t size, const void* data, void* client) {
    send_event(family, internal, event, size, data, client, m2mb_rm_defer);
}

bool m2mb_rm_kept_event(std::uint32_t family, std::uint32_t internal, std::uint32_t event,
                        std::uint32_t size, const void* data, M2MB_RM_TARGET_T target,
                        void* client) {
    return send_event(family, internal, event, size, data, client, m2mb_rm_defer, &target);
}

bool m2mb_rm_try_event(std::uint32_t family, std::uint32_t internal, std::uint32_t event,
                       std::uint32_t size, const void* data, void* client,
                       const M2MB_RM_TARGET_T* target) {
    bool has_room = true;
    const auto defer = [&](const Message& message) {
        const std::uint32_t owner = rm::owner_of(message.client);
        rm::Place* place = owner != 0 ? rm::try_place(owner, rm::Lane::kEvents) : nullptr;
        has_room = owner == 0 || place != nullptr;
        return place != nullptr && start(message, *place);
    };
    send_event(family, internal, event, size, data, client, defer, target);
    return has_room;
}

M2MB_RM_LATE_T m2mb_rm_late(std::uint32_t family, std::uint32_t internal, std::uint32_t event,
                            M2MB_RM_CLIENT_T* client) {
    return {.owner = rm::owner_of(client),
            .family = family,
            .internal = internal,
            .event = event,
            .client = client};
}

void m2mb_rm_event_without_wait(M2MB_RM_LATE_T* late) {
    if (late->owner == 0 || std::exchange(late->waits, true)) return;
    late->next = nullptr;
    M2MB_RM_LATE_T** end = &g.late;
    while (*end != nullptr) end = &(*end)->next;
    *end = late;
    send_late_events();
}

void m2mb_rm_withdraw(M2MB_RM_LATE_T* late) {
    M2MB_RM_LATE_T** link = &g.late;
    while (*link != nullptr && *link != late) link = &(*link)->next;
    if (*link != nullptr) *link = late->next;
    late->waits = false;
}

void m2mb_rm_forget(M2MB_RM_LATE_T* late) {
    m2mb_rm_withdraw(late);
    if (rm::Place* place = rm::place_of(late)) place->late = nullptr;
}

std::int32_t m2mb_rm_ind(std::uint32_t family, std::uint32_t subfunction, void* request,
                         std::uint32_t request_size, void* response, std::uint32_t response_size,
                         M2MB_RM_CLIENT_T* client) {
    constexpr std::uint32_t kIndication = 3;
    TRACE(LOG, "m2mb_rm_ind");
    if (client == nullptr) {
        TRACE(ERROR, "id_receiver is NULL");
        return M2MB_REQIND_NO_CLIENT;
    }
    const auto set_size = [](void* record, std::uint32_t size) {
        if (record != nullptr)
            *static_cast<std::uint16_t*>(record) = static_cast<std::uint16_t>(size);
    };
    set_size(request, request_size);
    set_size(response, response_size);
    m2mb_data record{};
    record.size = sizeof record;
    record.client = kIndication;
    record.target = reinterpret_cast<std::uint32_t>(client);
    record.family = static_cast<std::uint16_t>(family);
    record.subfunction = static_cast<std::uint16_t>(subfunction);
    record.request = request;
    record.response = response;
    if (client->families[family].receiver == 0) return M2MB_REQIND_NO_CLIENT;
    return _m2mb_rm_indSend(record);
}
