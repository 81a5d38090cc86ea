// The rules by which requests become the state that the driver is asked for.
//
// Each update goes through all clients of the resource, which are few: so a changed type, a lifted
// limit or another plugin needs no care of its own.
#include <algorithm>

#include "core/power/npa/framework.h"

using namespace npa;

namespace {

constexpr std::uint32_t kAggregatedTypes = NPA_CLIENT_SUPPRESSIBLE2 | NPA_CLIENT_SUPPRESSIBLE |
                                           NPA_CLIENT_LIMIT_MAX | NPA_CLIENT_IMPULSE |
                                           NPA_CLIENT_REQUIRED | NPA_CLIENT_RESERVED2;
static_assert(kAggregatedTypes == 0x8B42);

using Rule = std::uint32_t (*)(std::uint32_t aggregate, std::uint32_t request);

std::uint32_t larger(std::uint32_t a, std::uint32_t b) { return std::max(a, b); }
// 0 stands for no request, not for the smallest one: 0 and 5 give 5, while 3 and 5 give 3.
std::uint32_t smaller_of_set(std::uint32_t a, std::uint32_t b) {
    return a == 0 || b == 0 ? a | b : std::min(a, b);
}
// `~a` is the room left above `a`. For a = 0xFFFFFFF0 it is 0xF, so b = 0xF still fits and b =
// 0x10 stops at 0xFFFFFFFF.
std::uint32_t sum(std::uint32_t a, std::uint32_t b) { return b > ~a ? 0xFFFFFFFF : a + b; }
std::uint32_t any_bit(std::uint32_t a, std::uint32_t b) { return a | b; }
std::uint32_t both(std::uint32_t a, std::uint32_t b) { return a != 0 && b != 0; }

std::uint32_t* aggregate_of(npa_resource& resource, std::uint32_t type) {
    switch (type) {
        case NPA_CLIENT_REQUIRED:
            return &resource.required;
        case NPA_CLIENT_SUPPRESSIBLE:
            return &resource.suppressible;
        case NPA_CLIENT_SUPPRESSIBLE2:
            return &resource.suppressible2;
        default:
            return nullptr;
    }
}

// Aggregates by type; `client` counts with its new request, others from their first one on.
void aggregate(npa_resource& resource, npa_client* client, Rule rule, std::uint32_t start) {
    std::uint32_t& request = client->next().value;
    // The maximum replaces the marker in the client's own slot, so later updates count it too. In
    // a sum the marker itself would swamp all other votes.
    if (request == kNpaNoLimit) request = resource.definition->max;

    resource.required = resource.suppressible = resource.suppressible2 = start;
    for (npa_client* each = resource.clients; each != nullptr; each = each->following) {
        std::uint32_t* total = aggregate_of(resource, each->type);
        // Sequence 0 means that the client has never asked. The one asking now is let through even
        // so, since `settle` gives it a sequence only after the update.
        if (total == nullptr || (each != client && each->sequence == 0)) continue;
        *total = rule(*total, each == client ? each->next().value : each->current().value);
    }
}

// REQUIRED and SUPPRESSIBLE merge into `semi_active`, then SUPPRESSIBLE2 joins for the result.
// With the larger-value rule, 300, 200 and 500 give a `semi_active` of 300 and a result of 500.
// With the smaller-value rule, 300, 0 and 200 give 300 and then 200.
template <Rule rule>
std::uint32_t combine(npa_resource* resource, npa_client* client) {
    aggregate(*resource, client, rule, 0);
    resource->semi_active = rule(resource->required, resource->suppressible);
    return rule(resource->semi_active, resource->suppressible2);
}

// The totals start at 1, which is neutral for `both`, so a type without clients does not pull the
// result down to 0.
std::uint32_t update_and(npa_resource* resource, npa_client* client) {
    aggregate(*resource, client, both, 1);
    resource->semi_active = both(resource->required, resource->suppressible);
    const bool all = npa_resource_has_attributes(resource, kNpaVector);
    return all ? both(resource->semi_active, resource->suppressible2) : resource->semi_active;
}

std::uint32_t count_set(std::uint32_t count, std::uint32_t request) {
    return count + (request != 0);
}

std::uint32_t update_binary(npa_resource* resource, npa_client* client) {
    aggregate(*resource, client, count_set, 0);
    std::uint32_t* totals[] = {&resource->required, &resource->suppressible,
                               &resource->suppressible2};
    for (int i = 0; i < 3; ++i) {
        // The count of nonzero requests is saved before the total is overwritten. Two REQUIRED
        // clients asking for 1 and 7 with an `active_max` of 1 leave counts[0] at 2 and `required`
        // at 1.
        resource->counts[i] = *totals[i];
        *totals[i] = *totals[i] != 0 ? resource->active_max : 0;
    }
    resource->semi_active = std::max(resource->required, resource->suppressible);
    return std::max(resource->semi_active, resource->suppressible2);
}

// Looks at no request, so even a withdrawn vote leaves the result at `active_max`.
std::uint32_t update_always_max(npa_resource* resource, npa_client*) {
    return resource->required = resource->suppressible = resource->suppressible2 =
               resource->semi_active = resource->active_max;
}

// Returns the value that `take` then stores again, so an impulse leaves the request state as it
// was.
std::uint32_t keep_state(npa_resource* resource, npa_client*) { return resource->request_state; }

std::uint32_t* vector_of(npa_resource& resource, std::uint32_t type) {
    switch (type) {
        case NPA_CLIENT_VECTOR:
            return resource.required_vector;
        case NPA_CLIENT_SUPPRESSIBLE_VECTOR:
            return resource.suppressible_vector;
        case NPA_CLIENT_SUPPRESSIBLE2_VECTOR:
            return resource.suppressible2_vector;
        default:
            return nullptr;
    }
}

// For a vector resource `max` is the number of words. With a maximum of 4 and a request of 2,
// words 0 and 1 are copied and words 2 and 3 zeroed. A null vector zeroes them all.
void take_vector(npa_resource& resource, npa_client& client, std::uint32_t* words) {
    const npa_request& request = client.next();
    const std::uint32_t length = resource.definition->max;
    if (request.value > length) ERR_FATAL("npa_client.c", __LINE__, &client, request.value, length);
    const std::uint32_t used = request.vector != nullptr ? request.value : 0;
    std::copy_n(request.vector, used, words);
    std::fill(words + used, words + length, 0);

    // After a change of type the client's earlier words still stand in the vector of its former
    // type and would go on counting there.
    if ((client.attributes & kNpaTypeChanged) == 0) return;
    std::uint32_t* left =
        vector_of(resource, client.type == NPA_CLIENT_VECTOR ? NPA_CLIENT_SUPPRESSIBLE_VECTOR
                                                             : NPA_CLIENT_VECTOR);
    std::fill_n(left, length, 0);
}

// The latest request wins; other clients are not consulted. An impulse or a limit brings no state
// of its own, so the request state stays.
std::uint32_t update_identity(npa_resource* resource, npa_client* client) {
    constexpr std::uint32_t kWithoutValue = NPA_CLIENT_IMPULSE | NPA_CLIENT_LIMIT_MAX;
    if ((client->type & kWithoutValue) != 0) return resource->request_state;
    const std::uint32_t request = client->next().value;
    if (std::uint32_t* words = vector_of(*resource, client->type)) {
        take_vector(*resource, *client, words);
    } else if (std::uint32_t* total = aggregate_of(*resource, client->type)) {
        *total = request;
        resource->semi_active = request;
    }
    return request;
}

}  // namespace

// Constant initialisation puts the plugins in place before dynamic initialisers run, so those may
// already refer to them.
constinit const npa_plugin npa_binary_plugin = {update_binary, kAggregatedTypes};
constinit const npa_plugin npa_min_plugin = {combine<smaller_of_set>, kAggregatedTypes};
constinit const npa_plugin npa_max_plugin = {combine<larger>, kAggregatedTypes};
constinit const npa_plugin npa_sum_plugin = {combine<sum>, kAggregatedTypes};
constinit const npa_plugin npa_identity_vector_plugin = {update_identity, 0xFFFFFFFF};
constinit const npa_plugin npa_always_max_plugin = {update_always_max, kAggregatedTypes};
constinit const npa_plugin npa_no_change_plugin = {keep_state, NPA_CLIENT_IMPULSE};
constinit const npa_plugin npa_or_plugin = {combine<any_bit>, kAggregatedTypes};
constinit const npa_plugin npa_and_plugin = {update_and, kAggregatedTypes};
