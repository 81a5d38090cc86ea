// The resource "/protocol/rpm/rpm" and its driver, which sends what remote resources are set to.
#include <algorithm>
#include <new>
#include <span>

#include "core/debugtools/err.h"
#include "core/memory/heap.h"
#include "core/power/coreutils/core_mutex.h"
#include "core/power/npa/remote.h"
#include "core/power/rpm/board.h"
#include "core/power/rpm/rpm.h"

namespace {

// ---- All that remote resources ask of one thing there: a request replaces the one before, also
// when that was about another key.

enum Need { kAwake, kSemiActive, kAsleep, kNeeds };

// One type and id, with the last values of its keys for each need. They are kept because a message
// must repeat the keys that didn't change.
struct Thing {
    static constexpr std::size_t kMostKeys = 4;
    struct Pair {
        std::uint32_t key;
        std::uint32_t values[kNeeds];
    };

    // A new key starts with zeros for all needs. A fifth key is fatal, since dropping one would
    // silently take it out of later requests.
    Pair* find(std::uint32_t key) {
        Pair* known =
            std::find_if(pairs, pairs + count, [=](const Pair& one) { return one.key == key; });
        if (known != pairs + count) return known;
        if (count == kMostKeys) ERR_FATAL("rpm", __LINE__, type, id, key);
        pairs[count] = {key, {}};
        return &pairs[count++];
    }

    Thing* next;
    std::uint32_t type, id;
    std::size_t count;
    Pair pairs[kMostKeys];
};

core_mutex* lock;
Thing* things;

// Things are added at the head and never freed, so a reference stays good. Callers hold `lock`, or
// two threads could add the same thing twice.
Thing& find_thing(std::uint32_t type, std::uint32_t id) {
    for (Thing* known = things; known != nullptr; known = known->next) {
        if (known->type == type && known->id == id) return *known;
    }
    void* block = heap::malloc(sizeof(Thing));
    if (block == nullptr) ERR_FATAL("rpm", __LINE__, type, id, 0);
    things = new (block) Thing{things, type, id, 0, {}};
    return *things;
}

std::uint32_t post(std::uint32_t set, const Thing& thing, Need need) {
    // Room for the fullest thing: 4 pairs of 12 bytes, 48 in all.
    std::uint8_t bytes[Thing::kMostKeys * sizeof kvp_word(0, 0)];
    std::uint8_t* end = bytes;
    for (const Thing::Pair& pair : std::span(thing.pairs, thing.count)) {
        end = std::ranges::copy(kvp_word(pair.key, pair.values[need]), end).out;
    }
    return rpm_post_pairs(set, thing.type, thing.id, {bytes, end});
}

// A set that asks for the same as the active one need not ask.
std::uint32_t post_if_different(std::uint32_t set, const Thing& thing, Need need) {
    // One differing key is enough to send them all, as the message replaces the set's whole
    // request. When none differs, the null request withdraws an older one, or returns 0 if there
    // was none.
    const bool differs = std::any_of(
        thing.pairs, thing.pairs + thing.count,
        [=](const Thing::Pair& pair) { return pair.values[need] != pair.values[kAwake]; });
    return differs ? post(set, thing, need) : rpm_post_request(set, thing.type, thing.id, nullptr);
}

// ---- The driver

std::uint32_t send_state(npa_resource* resource, npa_client* client, std::uint32_t state) {
    const auto* remote = static_cast<const rpm_remote*>(resource->definition->data);
    if (remote == nullptr) return state;  // the protocol itself

    // Neither may exceed what is allowed while awake. With 256 asked for in all but only 128
    // required, the active set gets 256 and the sleep set 128.
    std::uint32_t semi_active = std::min(resource->semi_active, resource->active_max);
    std::uint32_t asleep = std::min(resource->required, resource->active_max);
    if (client->type == NPA_CLIENT_RESERVED2) {
        if (state == 0) return state;  // nobody asks for anything yet
        // With all three alike, only the active set or the next one gets a request.
        semi_active = asleep = state;
    }
    const bool next = (client->attributes & kNpaNextActiveSet) != 0;
    std::uint32_t messages[kNeeds];
    {
        // Held from the change of the table to the last post, so that another thread's newer
        // values can't be overtaken by these. `rpm_post_pairs` takes its own lock inside this one.
        const CoreLock guard(lock);
        Thing& thing = find_thing(remote->type, remote->id);
        Thing::Pair& own = *thing.find(remote->key);
        own = {remote->key, {state, semi_active, asleep}};
        messages[kAwake] = post(next ? kRpmNextActiveSet : kRpmActiveSet, thing, kAwake);
        messages[kSemiActive] = post_if_different(kRpmSemiActiveSet, thing, kSemiActive);
        messages[kAsleep] = post_if_different(kRpmSleepSet, thing, kAsleep);
    }
    if ((client->attributes & kNpaFireAndForget) != 0) return state;
    // Waits after `lock` is released, so others can post meanwhile. A message that wasn't sent has
    // number 0 and costs no wait.
    for (const std::uint32_t message : messages) rpm_barrier(message);
    return state;
}

npa_resource_definition protocol = {.name = kRpmProtocol,
                                    .units = "n/a",
                                    .max = kNpaNoLimit,
                                    .plugin = &npa_no_change_plugin,
                                    .query = npa_remote_protocol_query};
npa_node_definition node = {
    .name = kRpmProtocol, .driver = send_state, .resource_count = 1, .resources = &protocol};

}  // namespace

// Needs `rpm_transport_init()` first, as posting takes the lock made there. The lock here must
// also exist before the board's resources, whose first requests can reach the driver.
void rpm_init() {
    lock = core_mutex_create(kCoreMutexPlain, 0);
    npa_define_node(&node, nullptr, nullptr, nullptr);
    npa_define_marker("/init/rpm");
    rpm_define_board();
}
