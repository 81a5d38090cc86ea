#include "m2m/m2mb/rm/support.h"

#include <algorithm>
#include <cstdio>

#include "m2m/m2mb/os/making.h"

namespace {

using Client = M2MB_RM_CLIENT_T;
using Context = M2MB_RM_SUPP_CTX_T;
using Message = M2MB_RM_SUPP_MESSAGE_T;

constexpr std::uint32_t kMessageWords = sizeof(Message) / sizeof(std::uint32_t);
constexpr std::uint32_t kQueueBytes = 2 * sizeof(Message);
constexpr std::uint32_t kStackSize = 3072;
constexpr std::uint32_t kPriority = 80;
constexpr std::uint32_t kDeletionPriority = 79;
constexpr std::uint8_t kStatic = 3;

struct {
    Context contexts[kStatic];
    Context* coming;    // whose events have not gone to their modules, the oldest first
    M2MB_OS_Q_T* over;  // contexts on demand that are to be deleted
    std::uint8_t last_index = kStatic - 1;
    std::uint32_t on_demand;       // contexts that there are
    std::uint32_t most_on_demand;  // and were at a time
} g;

void end(Context& context) {
    if (context.task != nullptr) {
        m2mb_os_taskTerminate(context.task);
        m2mb_os_taskDelete(context.task);
    }
    if (context.queue != nullptr) m2mb_os_q_deinit(context.queue);
}

// The one context that has begun for the module and lane; the others of theirs have not.
Context* first_for(const rm::Place& place) {
    Context* one = g.coming;
    while (one != nullptr &&
           !(one->place->owner == place.owner && one->place->lane == place.lane)) {
        one = one->next;
    }
    return one;
}

void begin(Context& context) {
    m2mb_os_q_tx(context.queue, &context.message, M2MB_OS_WAIT_FOREVER, 0);
}

// A context on demand is deleted, and its place comes free later. There is room for all of them in
// the queue: the task that deletes them may be the caller.
void put_back(Context& context) {
    context.client = nullptr;
    if (context.on_demand) {
        Context* over = &context;
        m2mb_os_q_tx(g.over, &over, M2MB_OS_WAIT_FOREVER, 0);
        return;
    }
    rm::Place& place = *context.place;
    context.in_use = false;
    rm::give_back(place);
}

void support_task(void* argument) {
    auto& context = *static_cast<Context*>(argument);
    for (;;) {
        Message message{};
        m2mb_os_q_rx(context.queue, &message, M2MB_OS_WAIT_FOREVER);
        message.function(message.handle, message.event, message.size, message.data, message.client);
        rm::let_next_begin();  // also when this one has not gone to the module
        rm::let_go(context.client, &Client::events);
        const bool on_demand = context.on_demand;
        put_back(context);
        if (!on_demand) rm::send_waiting();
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
    Context* free = std::ranges::find(g.contexts, false, &Context::in_use);
    if (free == std::end(g.contexts)) free = make_on_demand();
    if (free != nullptr) free->in_use = true;
    return free;
}

void delete_contexts(void*) {
    for (;;) {
        Context* context = nullptr;
        m2mb_os_q_rx(g.over, &context, M2MB_OS_WAIT_FOREVER);
        rm::Place& place = *context->place;
        end(*context);
        m2mb_os_free(context);
        --g.on_demand;
        rm::give_back(place);
        rm::send_waiting();
    }
}

}  // namespace

namespace rm {

bool start_support() {
    g.over = m2mb::make_queue("rmSuppQDelete", 1, kPlaces * sizeof(Context*));
    const M2MB_OS_TASK_T* deletion =
        m2mb::make_task("rmSuppDelete", kDeletionPriority, 2048, delete_contexts, nullptr);
    for (std::uint8_t i = 0; i < kStatic; ++i) {
        // A context that cannot be made is never handed out.
        if (!m2mb_rm_supp_ctx_init(g.contexts[i], i, false)) g.contexts[i].in_use = true;
    }
    return g.over != nullptr && deletion != nullptr;
}

std::uint32_t most_on_demand() { return g.most_on_demand; }

Start start(const Message& message, Place& place) {
    Context* context = m2mb_rm_supp_ctx_alloc();
    if (context == nullptr) {
        give_back(place);
        return Start::kNoMemory;
    }
    context->place = &place;
    if (!hold(message.client, &Client::events)) {
        put_back(*context);
        return Start::kNoClient;
    }
    context->client = message.client;
    context->message = message;
    context->next = nullptr;
    const bool is_first = first_for(place) == nullptr;
    Context** end = &g.coming;
    while (*end != nullptr) end = &(*end)->next;
    *end = context;
    if (is_first) begin(*context);
    return Start::kDone;
}

void let_next_begin() {
    const M2MB_OS_TASK_T* self = m2mb_os_taskSelf();
    Context** link = &g.coming;
    while (*link != nullptr && (*link)->task != self) link = &(*link)->next;
    const Context* gone = *link;
    if (gone == nullptr) return;
    *link = gone->next;
    if (Context* next = first_for(*gone->place)) begin(*next);
}

}  // namespace rm
