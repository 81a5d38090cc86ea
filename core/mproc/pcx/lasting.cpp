// The thread that opens and renews lasting clients, and ends requests whose time is over.
#include "core/mproc/pcx/lasting.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "core/kernel/dxi/waits.h"
#include "core/mproc/pcx/framework.h"
#include "core/services/msg/msg.h"

namespace pcx {

// One block with its request and response. It is on its client's list until it is settled or
// dropped; while a request is under way, the answer frees what was dropped.
struct Wish {
    pcx_client* client;
    Insistence what;
    void* response;
    Wish* next = nullptr;
    std::uint64_t due = 0;
    std::uint32_t pause_ms = 0;  // the last one
    bool is_asked = false, is_dropped = false;
};

struct Lasting {
    LastingOwner owner;
    bool is_told_up;
    kron_signal_t state;
    std::uint32_t users;  // the client, and each task that waits for the service
    Wish* wishes;
};

namespace {

constexpr std::uint32_t kFirstPauseMs = 1000, kLongestPauseMs = 30'000;
constexpr std::uint32_t kLeastAnswerMs = 5000;
constexpr std::uint32_t kUp = 1, kEnded = 2;  // bits of a client's state

struct {
    kron_signal_t signal;
    CallbackThread thread;
    std::uint64_t wake = kNever;  // when the thread looks again by itself
} g;

constexpr std::size_t round_up(std::size_t size) { return (size + 7) & ~std::size_t{7}; }

// ---- Wishes. Down to `ask_later` with the mutex held.

void drop(Wish* wish) {
    Wish** at = &wish->client->lasting->wishes;
    while (*at != wish) at = &(*at)->next;
    *at = wish->next;
    wish->is_dropped = true;
    if (!wish->is_asked) heap::free(wish);
}

Wish* find(const pcx_client* client, std::uint32_t message, std::uint32_t key) {
    Wish* wish = client->lasting->wishes;
    while (wish != nullptr && (wish->what.message != message || wish->what.key != key)) {
        wish = wish->next;
    }
    return wish;
}

void drop(pcx_client* client, std::uint32_t message, std::uint32_t key) {
    if (Wish* wish = find(client, message, key)) drop(wish);
}

void append(Wish* wish) {
    Wish** at = &wish->client->lasting->wishes;
    while (*at != nullptr) at = &(*at)->next;
    *at = wish;
}

Wish* next_due(const Lasting& lasting, std::uint64_t now) {
    Wish* wish = lasting.wishes;
    while (wish != nullptr && (wish->is_asked || wish->due > now)) wish = wish->next;
    return wish;
}

void ask_later(Wish* wish) {
    wish->is_asked = false;
    wish->pause_ms = std::clamp(2 * wish->pause_ms, kFirstPauseMs, kLongestPauseMs);
    wish->due = kron_sysclock_get_ticks() + wish->pause_ms * kKronCountsPerMs;
    look_at(wish->due);
}

// Settings that last may overlap: one that is taken late must not undo a newer one.
std::uint64_t time_of_repetition(const Wish* wish) {
    const Wish* each = wish->client->lasting->wishes;
    while (each != wish &&
           (!each->what.lasts || each->due == kNever || each->what.message != wish->what.message)) {
        each = each->next;
    }
    if (each == wish) return kNever;
    return std::max(each->due, kron_sysclock_get_ticks() + kFirstPauseMs * kKronCountsPerMs);
}

// After the end of a request.
void settle(Wish* wish, bool is_done, std::int32_t error) {
    const Lock lock(mutex());
    if (wish->is_dropped) return heap::free(wish);
    if (!is_done) {
        MSG(kMsgHigh, "service %u: message %u is asked again [%d]",
            static_cast<unsigned>(pcx_idl_service_id(wish->client->service)),
            static_cast<unsigned>(wish->what.message), static_cast<int>(error));
        return ask_later(wish);
    }
    wish->is_asked = false;
    if (!wish->what.lasts) return drop(wish);
    wish->due = time_of_repetition(wish);
    look_at(wish->due);
}

void on_answer(pcx_client_handle, std::uint32_t, void* response, std::uint32_t, void* data,
               std::int32_t error) {
    auto* wish = static_cast<Wish*>(data);
    bool is_wanted = false;
    void* owner = nullptr;
    {
        const Lock lock(mutex());
        is_wanted = !wish->is_dropped;
        if (is_wanted) owner = wish->client->lasting->owner.data;
    }
    // The owner may drop the wish there, or end the client with all that it had.
    const bool is_agreed =
        is_wanted && response != nullptr && wish->what.take(wish->what.answered, owner, response);
    settle(wish, is_agreed, error);
}

void ask(Wish* wish) {
    const std::uint32_t limit_ms = std::max(kLeastAnswerMs, wish->pause_ms);
    const Insistence& what = wish->what;
    const std::int32_t error = pcx_client_send_msg_async(
        wish->client, what.message, what.request, what.request_size, wish->response,
        what.response_size, on_answer, wish, nullptr, limit_ms);
    const bool is_hopeless = error == kPcxBadArgument || error == kPcxNotCoded;
    if (error != kPcxOk) settle(wish, is_hopeless, error);
}

void let_go(Lasting* lasting) {
    const Lock lock(mutex());
    if (--lasting->users != 0) return;
    kron_signal_destroy(&lasting->state);
    heap::free(lasting);
}

// ---- The thread

bool find_server(pcx_client* client) {
    ipc::ServerRecord server;
    if (ipc::find_servers(pcx_idl_service_id(client->service), client->lasting->owner.instance,
                          {&server, 1}) == 0) {
        return false;
    }
    client->server = server.address;
    client->gone = false;
    return true;
}

struct Step {
    pcx_client* client = nullptr;
    void (*tell)(void* data) = nullptr;
    void* data = nullptr;
    Wish* wish = nullptr;
};

// With the mutex held. A server that goes is noticed with the mutex, too, so none is missed.
Step next_step(pcx_client* client, std::uint64_t now) {
    Lasting& lasting = *client->lasting;
    const LastingOwner& owner = lasting.owner;
    if (lasting.is_told_up && client->gone) {
        lasting.is_told_up = false;
        kron_signal_clear(&lasting.state, kUp);
        return {client, owner.gone, owner.data, nullptr};
    }
    if (!lasting.is_told_up) {
        if (!find_server(client)) return {};
        lasting.is_told_up = true;
        kron_signal_set(&lasting.state, kUp);
        for (Wish* wish = lasting.wishes; wish != nullptr; wish = wish->next) {
            wish->due = wish->pause_ms = 0;
        }
        return {client, owner.opened, owner.data, nullptr};
    }
    Wish* wish = next_due(lasting, now);
    if (wish == nullptr) return {};
    wish->is_asked = true;
    return {client, nullptr, nullptr, wish};
}

Step next_step() {
    const Lock lock(mutex());
    const std::uint64_t now = kron_sysclock_get_ticks();
    Step step;
    for (pcx_client* client = clients(); client != nullptr && step.client == nullptr;
         client = client->next) {
        if (client->lasting != nullptr) step = next_step(client, now);
    }
    g.thread.client = step.client;
    return step;
}

bool take_step() {
    const Lock running(g.thread.running);
    const Step step = next_step();
    if (step.tell != nullptr) step.tell(step.data);
    if (step.wish != nullptr) ask(step.wish);
    return step.client != nullptr;
}

// When there is something to do next, unless a signal comes before.
std::uint64_t plan() {
    const Lock lock(mutex());
    const std::uint64_t now = kron_sysclock_get_ticks();
    g.wake = kNever;
    for (pcx_client* client = clients(); client != nullptr; client = client->next) {
        g.wake = std::min(g.wake, lose_late_requests(client, now));
        if (client->lasting == nullptr || client->gone) continue;
        for (const Wish* wish = client->lasting->wishes; wish != nullptr; wish = wish->next) {
            if (!wish->is_asked) g.wake = std::min(g.wake, wish->due);
        }
    }
    if (g.wake == kNever) return kKronForever;
    // Less than a tick would not wait at all, and this thread may look once more than it must.
    return std::clamp<std::uint64_t>(g.wake - std::min(now, g.wake), kernel::kCountsPerTick,
                                     kKronForever - 1);
}

void keep_clients(void*) {
    for (;;) {
        while (take_step()) {
        }
        kron_signal_wait_timed(&g.signal, 1, kSignalClear, nullptr, plan());
    }
}

}  // namespace

int start_lasting() {
    kron_signal_init(&g.signal);
    return g.thread.start("pcx_lasting", 48, keep_clients);
}

void look_at(std::uint64_t time) {
    if (time != 0 && time >= g.wake) return;
    g.wake = time;
    kron_signal_set(&g.signal, 1);
}

void drop_wishes(pcx_client* client) {
    if (client->lasting == nullptr) return;
    while (client->lasting->wishes != nullptr) drop(client->lasting->wishes);
}

void end_lasting(pcx_client* client) {
    g.thread.wait_for(client);
    if (client->lasting == nullptr) return;
    kron_signal_set(&client->lasting->state, kEnded);
    let_go(client->lasting);
}

bool is_refused_for_now(std::uint32_t result, std::uint32_t error) {
    constexpr std::uint32_t kForGood[] = {kPcxErrorMalformed, kPcxErrorBadArgument,
                                          kPcxErrorNoSuchMessage, kPcxErrorNotSupported};
    if (error == kPcxErrorNotAllowedNow || error == kPcxErrorNotReady) return true;
    return result != 0 && std::ranges::find(kForGood, error) == std::end(kForGood);
}

// ---- The owner's side

std::int32_t LastingClient::open(pcx_service_object service, const LastingOwner& owner) {
    close();
    if (service == nullptr) return kPcxBadArgument;
    heap::Ptr<Lasting> lasting(static_cast<Lasting*>(heap::calloc(1, sizeof(Lasting))));
    pcx_client* client = lasting != nullptr ? make_client(service) : nullptr;
    if (client == nullptr) return kPcxNoMemory;
    lasting->owner = owner;
    lasting->users = 1;
    kron_signal_init(&lasting->state);
    client->lasting = lasting.release();
    client->gone = true;
    client->indication = owner.indication;
    client->indication_data = owner.data;
    client->port.open(inbox());
    static_cast<Client&>(*this) = Client(client);  // `opened` may run before this returns
    const Lock lock(mutex());
    add_client(client);
    look_at(0);
    return kPcxOk;
}

bool LastingClient::is_up() const {
    const Lock lock(mutex());
    return is_client(handle()) && !handle()->gone;
}

bool LastingClient::wait_until_up(std::uint32_t timeout_ms) const {
    Lasting* lasting = nullptr;
    {
        const Lock lock(mutex());
        if (!is_client(handle())) return false;
        lasting = handle()->lasting;
        ++lasting->users;
    }
    const bool is_there =
        dxi::wait(&lasting->state, kUp | kEnded, timeout_ms * kKronCountsPerMs) == kUp;
    let_go(lasting);
    return is_there;
}

void LastingClient::keep(const Insistence& what) const {
    const std::size_t head = round_up(sizeof(Wish)), request = round_up(what.request_size);
    auto* block = static_cast<std::uint8_t*>(heap::calloc(1, head + request + what.response_size));
    if (block == nullptr) return MSG_ERROR("no memory to insist on a message");
    auto* wish = new (block) Wish{handle(), what, block + head + request};
    if (what.request_size != 0) {
        wish->what.request = std::memcpy(block + head, what.request, what.request_size);
    }
    if (what.is_told) wish->due = kNever;
    const Lock lock(mutex());
    if (!is_client(handle())) return heap::free(block);
    drop(handle(), what.message, what.key);
    append(wish);
    look_at(0);
}

void LastingClient::forget(std::uint32_t message, std::uint32_t key) const {
    const Lock lock(mutex());
    if (is_client(handle())) drop(handle(), message, key);
}

bool LastingClient::insists(std::uint32_t message, std::uint32_t key) const {
    const Lock lock(mutex());
    return is_client(handle()) && find(handle(), message, key) != nullptr;
}

}  // namespace pcx
