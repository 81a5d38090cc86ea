#include "platform/secure/world/sessions.h"

#include <algorithm>
#include <map>
#include <optional>
#include <utility>

#include "platform/kernel/context.h"
#include "platform/secure/protocol/protocol.h"
#include "platform/secure/world/world.h"

namespace world {
namespace {

using secure::Results;

constexpr Results kRefusal{secure::kRefused};

struct Session {
    std::uint32_t id = 0;
    std::function<Results()> body;
    kernel::HostStack stack;
    kernel::Context context;
    bool ended = false;
    Results results{};                                    // at its end, or what it waits for
    std::optional<std::span<const std::uint8_t>> answer;  // of the listener
};

struct Buffer {
    std::uint32_t address, size;
};

kernel::Context g_outside;
std::map<std::uint32_t, Session> g_sessions;
Session* g_running;
std::map<std::uint32_t, Buffer> g_listeners;
std::map<std::uint32_t, Session*> g_asking;  // by listener; it may have gone meanwhile

void session_main() {
    Session& session = *g_running;
    session.results = session.body();
    session.body = nullptr;  // what it holds may be the last reference to an application
    session.ended = true;
    kernel::context_leave(session.stack, g_outside);
}

Results run(Session& session) {
    g_running = &session;
    kernel::context_switch(g_outside, session.context);
    g_running = nullptr;
    const Results results = session.results;
    if (session.ended) g_sessions.erase(std::uint32_t{session.id});
    return results;
}

void wait(const Results& what_for) {
    g_running->results = what_for;
    kernel::context_switch(g_running->context, g_outside);
}

void block_on(std::uint32_t listener) { wait({secure::kBlocked, g_running->id, listener}); }

}  // namespace

Results session_start(std::function<Results()> body) {
    const kernel::HostStack stack = kernel::stack_take(0);
    if (!stack) return kRefusal;
    static std::uint32_t last_id;
    do {
        ++last_id;
    } while (last_id == 0 || g_sessions.contains(last_id));
    Session& session = g_sessions[last_id];
    session.id = last_id;
    session.body = std::move(body);
    session.stack = stack;
    kernel::context_make(session.context, stack, session_main);
    return run(session);
}

Results session_continue(std::uint32_t session) {
    const auto found = g_sessions.find(session);
    if (found == g_sessions.end() || found->second.results[0] != secure::kBlocked) return kRefusal;
    return run(found->second);
}

Results listener_answered(std::uint32_t listener, bool done, std::span<const std::uint8_t> buffer) {
    const auto asking = g_asking.extract(listener);
    if (!asking) return kRefusal;
    Session& session = *asking.mapped();
    session.answer = done ? std::optional(buffer) : std::nullopt;
    return run(session);
}

bool listener_register(std::uint32_t listener, std::uint32_t address, std::uint32_t size) {
    return g_listeners.emplace(listener, Buffer{address, size}).second;
}

bool listener_deregister(std::uint32_t listener) { return g_listeners.erase(listener) != 0; }

std::uint32_t session_id() { return g_running->id; }

void wait_behind(std::uint32_t session) { block_on(g_sessions.at(session).results[2]); }

// Whether the listener exists is the firmware's to say.
bool ask_listener(std::uint32_t listener, std::span<const std::uint8_t> request,
                  std::span<std::uint8_t> response) {
    while (g_asking.contains(listener)) block_on(listener);
    if (const auto found = g_listeners.find(listener); found != g_listeners.end()) {
        const Buffer& buffer = found->second;
        if (std::max(request.size(), response.size()) > buffer.size) return false;
        secure::Bytes whole(buffer.size);  // nothing of an earlier request stays in it
        std::ranges::copy(request, whole.begin());
        state().outputs.push_back({buffer.address, std::move(whole)});
    }
    g_asking[listener] = g_running;
    wait({secure::kNeedsListener, secure::kListenerId, listener});

    const auto& answer = g_running->answer;
    if (!answer || answer->size() < response.size()) return false;
    std::ranges::copy(answer->first(response.size()), response.begin());
    return true;
}

}  // namespace world
