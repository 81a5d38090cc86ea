/*
 * Carries a client's request to the driver. A request that changes nothing is marked as skipped;
 * another gets the next sequence number, passes through the resource's plugin and, for a scalar
 * resource, reaches the driver only if something it must know has changed. Each client has two
 * request slots, and flipping `index` makes the next request the current one. Updates run under
 * the node lock, completion and its callback after it. Asynchronous requests can take the same
 * path from a queue, as copies.
 */
#include "core/power/npa/processing.h"

#include <algorithm>
#include <utility>

#include "core/kernel/atomics.h"
#include "core/memory/heap.h"
#include "core/power/coreutils/time_stamp.h"
#include "core/power/npa/events.h"
#include "core/power/npa/nodes.h"

namespace npa {
namespace {

// The aggregates as the driver may see them.
struct Clipped {
    std::uint32_t required, suppressible, suppressible2, semi_active;

    // Changes above the cap disappear: with an `active_max` of 800, `required` going from 900 to
    // 1000 is 800 both times.
    explicit Clipped(const npa_resource& resource)
        : required(std::min(resource.required, resource.active_max)),
          suppressible(std::min(resource.suppressible, resource.active_max)),
          suppressible2(std::min(resource.suppressible2, resource.active_max)),
          semi_active(std::min(resource.semi_active, resource.active_max)) {}
};

// An equal state is not enough to stay silent. If REQUIRED falls from 500 to 300 while
// SUPPRESSIBLE holds 500, a maximum rule still gives 500, but the driver is called because
// `required` has changed.
bool driver_must_know(const npa_resource& resource, std::uint32_t state, const Clipped& before) {
    constexpr std::uint32_t kForced = kNpaAlwaysCallDriver | kNpaForceDriver;
    const Clipped now(resource);
    const std::uint32_t flags = resource.internal->flags;
    return npa_resource_has_attributes(&resource, kForced) || state != resource.active_state ||
           now.required != before.required || now.semi_active != before.semi_active ||
           ((flags & kNpaSuppressibleDependencies) != 0 &&
            now.suppressible != before.suppressible) ||
           ((flags & kNpaSuppressible2Dependencies) != 0 &&
            now.suppressible2 != before.suppressible2);
}

std::uint32_t call_driver(npa_resource& resource, npa_client* client, std::uint32_t state) {
    const bool events = npa_resource_has_attributes(&resource, kNpaDriverEvents);
    const std::uint32_t before = resource.active_state;
    npa_driver_event event{resource.definition->name, before, state, 0};
    if (events) npa_dispatch_custom_events(&resource, kNpaPreChange, &event);
    const std::uint32_t set = resource.node->driver(&resource, client, state);
    event.to = set;
    if (events) npa_dispatch_custom_events(&resource, kNpaPostChange, &event);
    return set;
}

void take(npa_resource& resource, const Vote& vote) {
    vote.client->next() = vote.request;
    resource.request_state = resource.plugin->update(&resource, vote.client);
}

void settle(const npa_resource& resource, npa_client& client) {
    client.index ^= 1;
    client.sequence = resource.sequence;
}

// Needs at least one vote. Those before the last are settled at once, so the next aggregation
// counts them as current, and the driver is called at most once, for the last client.
std::uint32_t apply(npa_resource& resource, std::span<const Vote> votes) {
    npa_client* client = votes.back().client;
    if (client->type == NPA_CLIENT_IMPULSE &&
        npa_resource_has_attributes(&resource, kNpaImpulseForces)) {
        npa_resource_set_attributes(&resource, kNpaForceDriver);
    }
    const Clipped before(resource);
    for (const Vote& vote : votes.first(votes.size() - 1)) {
        take(resource, vote);
        settle(resource, *vote.client);
    }
    take(resource, votes.back());
    // The driver of two votes hands on both aggregates, as after a change of type.
    if (votes.size() > 1) client->attributes |= kNpaTypeChanged;

    if (npa_resource_has_attributes(&resource, kNpaVector)) {
        return resource.node->driver(&resource, client, resource.request_state);
    }
    const std::uint32_t state = std::min(resource.request_state, resource.active_max);
    if (!driver_must_know(resource, state, before)) return resource.active_state;
    const std::uint32_t set = call_driver(resource, client, state);
    npa_resource_clear_attributes(&resource, kNpaForceDriver);
    return set;
}

void finish(npa_resource& resource, const Vote& vote) {
    npa_client& client = *vote.client;
    // The plugin may have put the resource's maximum in place of "no limit".
    if (client.pending.value == vote.request.value) client.pending = client.current();
    // The hardware may not have been waited for. So the resource's next scalar update must reach
    // the driver, and `fresh` lets this client's next waiting request through even at the same
    // value.
    if ((client.attributes & kNpaFireAndForget) != 0) {
        npa_resource_set_attributes(&resource, kNpaForceDriver);
        client.fresh = true;
    }
    client.attributes = 0;
}

// 0 is left to clients that have never asked: their votes don't count yet.
void advance(std::uint32_t& sequence) {
    sequence += kNpaSequenceStep;
    // Smaller than one step only when the addition has wrapped round; the second step moves it off
    // 0.
    if (sequence < kNpaSequenceStep) sequence += kNpaSequenceStep;
}

// A request of an asynchronous client, under the node lock: the one before it is through.
void serve(npa_client& client, const npa_request& request, std::uint32_t attributes, bool always) {
    client.attributes = attributes;
    // Compared here and not when posting: with 100 current and 200 and 100 posted, the second
    // would have looked unchanged and been dropped, leaving 200.
    if (!counts(client, request, always)) return skip(client);
    const Vote vote{&client, request};
    process(*client.resource, {&vote, 1});
}

struct PostedRequest {
    npa_client* client;
    npa_request request;
    std::uint32_t attributes;
    bool always;
};

}  // namespace

// Uses up `fresh`, so ask once per request. Another fire-and-forget request for the same value
// does not count and leaves `fresh` for a later one that waits.
bool counts(npa_client& client, const npa_request& request, bool always) {
    const bool changed = always || request.value != client.current().value;
    const bool unconfirmed = client.sequence != 0 && (client.attributes & kNpaFireAndForget) != 0;
    if (!client.fresh || unconfirmed) return changed;
    client.fresh = false;
    return true;
}

void skip(npa_client& client) {
    client.sequence |= kNpaSequenceSkipped;
    client.attributes = 0;
}

// The caller holds the node lock. The sequence moves first because `settle` copies it into the
// clients; `finish` comes last because it clears the attributes, which the driver may still read.
void process(npa_resource& resource, std::span<const Vote> votes) {
    const std::uint64_t start = core_time_stamp();
    advance(resource.sequence);
    const std::uint32_t state = apply(resource, votes);
    npa_internal& internal = *resource.internal;
    internal.longest_update = std::max(internal.longest_update, core_time_stamp() - start);
    ++internal.updates;

    assign_state(resource, state);
    settle(resource, *votes.back().client);
    for (const Vote& vote : votes) finish(resource, vote);
}

// Called for skipped requests too, so a callback comes even when the driver was not asked. The
// callers have released the node lock by then, so the callback does not hold up the node.
void complete(npa_client& client) {
    const npa_resource& resource = *client.resource;
    if (npa_resource_has_attributes(&resource, kNpaVector)) {
        log(client.log,
            "\trequest processed (client: 0x%08x) (sequence: 0x%08x) state_vector: ", &client,
            client.sequence);
        log_vector(client.log, resource.state_vector, resource.definition->max);
    } else {
        log(client.log,
            "\trequest processed (client: 0x%08x) (sequence: 0x%08x) (request state: %d) "
            "(active state: %d)",
            &client, client.sequence, resource.request_state, resource.active_state);
    }
    const npa_async* async = client.async;
    if (async != nullptr && async->callback != nullptr) {
        async->callback(async->context, 0, &client, sizeof(npa_client*));
    }
}

void issue_now(npa_client* client, bool always) {
    if (counts(*client, client->pending, always)) {
        CoreLock lock(client->resource->node_lock);
        const Vote vote{client, client->pending};
        process(*client->resource, {&vote, 1});
    } else {
        skip(*client);
    }
    complete(*client);
}

void issue_last(npa_client* client, bool always) {
    const std::uint32_t attributes = std::exchange(client->async->attributes, 0);
    {
        CoreLock lock(client->resource->node_lock);
        serve(*client, client->pending, attributes, always);
    }
    complete(*client);
}

void issue_later(npa_client* client, bool always) {
    auto* posted = static_cast<PostedRequest*>(heap::malloc(sizeof(PostedRequest)));
    if (posted == nullptr) ERR_FATAL("npa_client.c", __LINE__, client, 0, 0);
    *posted = {client, client->pending, std::exchange(client->async->attributes, 0), always};
    // Counted before posting, because the worker may run the request at once and its decrement
    // must find it in the count.
    kron_atomic_inc(&client->async->posted);
    const int result = core_object_queue_post(framework.requests, posted);
    if (result != 0) ERR_FATAL("npa_client.c", __LINE__, client, result, 0);
}

int run_posted_request(void* item) {
    const auto& posted = *static_cast<const PostedRequest*>(item);
    npa_client& client = *posted.client;
    npa_async& async = *client.async;
    {
        CoreLock lock(client.resource->node_lock);
        if (!async.destroyed) serve(client, posted.request, posted.attributes, posted.always);
    }
    if (!async.destroyed) complete(client);
    // If three requests are posted and the client is destroyed during the first, the other two are
    // passed over and the third brings the count to 0 and releases the client. Nothing may touch
    // the client after that.
    if (kron_atomic_dec_return(&async.posted) == 0 && async.destroyed) release_client(&client);
    return 0;
}

}  // namespace npa
