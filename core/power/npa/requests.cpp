// The requests that callers make. Each puts the new value into the client and issues it.
#include <algorithm>
#include <utility>

#include "core/power/npa/processing.h"

using namespace npa;

namespace {

constexpr std::uint32_t kVectorTypes =
    NPA_CLIENT_VECTOR | NPA_CLIENT_SUPPRESSIBLE_VECTOR | NPA_CLIENT_SUPPRESSIBLE2_VECTOR;

// Completes the function name in the log: a client of type NPA_CLIENT_REQUIRED gives
// "npa_issue_required_request".
const char* kind_of(const npa_client* client) {
    switch (client->type) {
        case NPA_CLIENT_REQUIRED:
        case NPA_CLIENT_VECTOR:
            return "required";
        case NPA_CLIENT_SUPPRESSIBLE:
        case NPA_CLIENT_SUPPRESSIBLE_VECTOR:
            return "suppressible";
        case NPA_CLIENT_SUPPRESSIBLE2:
        case NPA_CLIENT_SUPPRESSIBLE2_VECTOR:
            return "suppressible2";
        default:
            return "custom";
    }
}

// Has to run before the logging, which already reads the client's name.
void check(const npa_client* client) {
    if (client == nullptr) ERR_FATAL("npa_client.c", __LINE__, 0, 0, 0);
}

// An asynchronous client gathers the attributes of its next request apart from
// `client->attributes`. The reference lets callers add to whichever word applies.
std::uint32_t& attributes_of(npa_client* client) {
    return client->async != nullptr ? client->async->attributes : client->attributes;
}

// The function in `client->issue` is not given the request, so it must be in `pending` before the
// call.
void issue(npa_client* client, const npa_request& request, bool always) {
    client->pending = request;
    client->issue(client, always);
}

// For the requests without a value. `format` has the client, its name, the resource and the
// attributes.
void log_request(const npa_client* client, const char* format, std::uint32_t attributes) {
    log(client->log, format, client, client->name, client->resource_name, attributes);
}

// The smallest limit that any client asks for. Limits of 0 are none.
std::uint32_t smallest_limit(const npa_resource& resource) {
    // With no limit set, the maximum of the definition stands.
    std::uint32_t smallest = resource.definition->max;
    for (const npa_client* each = resource.clients; each != nullptr; each = each->following) {
        // The pending value is read, so a limit just stored by `limit` counts already.
        const std::uint32_t limit = each->pending.value;
        if (each->type == NPA_CLIENT_LIMIT_MAX && limit != 0) smallest = std::min(smallest, limit);
    }
    return smallest;
}

void limit(npa_client* client, std::uint32_t max) {
    npa_resource& resource = *client->resource;
    {
        CoreLock lock(resource.node_lock);
        // Swapped under the node lock, because smallest_limit reads the pending values of other
        // clients too.
        const std::uint32_t before = std::exchange(client->pending.value, max);
        // A tighter limit applies at once, without a look at the others.
        if (max != 0 && max < resource.active_max) {
            resource.active_max = max;
        } else if (resource.active_max == before) {
            // Needed only if this client's old limit was the active one. With limits 60 and 80,
            // raising 60 to 70 gives 70, and dropping it to 0 gives 80. Raising 80 to 90 instead
            // leaves 60 in force and skips the walk.
            resource.active_max = smallest_limit(resource);
        }
    }
    // Issued after the lock is released, since `complete` must run without it.
    client->issue(client, false);
}

void withdraw(npa_client* client) {
    // Set before issuing, so that this very request carries it.
    attributes_of(client) |= kNpaCompletion;
    if (client->type == NPA_CLIENT_LIMIT_MAX) return limit(client, 0);
    issue(client, {}, false);
}

}  // namespace

void npa_set_request_attribute(npa_client* client, std::uint32_t attributes) {
    check(client);
    // Adds to what is already set and clears nothing.
    attributes_of(client) |= attributes;
}

void npa_issue_scalar_request(npa_client* client, std::uint32_t value) {
    check(client);
    log(client->log,
        "npa_issue_%s_request (client: 0x%08x) (client_name: \"%s\") (request: %u) "
        "(resource_name: \"%s\") (request_attr: 0x%08x)",
        kind_of(client), client, client->name, value, client->resource_name, attributes_of(client));
    issue(client, {value}, false);
}

void npa_issue_scalar_request_unconditional(npa_client* client, std::uint32_t value) {
    check(client);
    log(client->log,
        "npa_issue_%s_request_unconditional (client: 0x%08x) (client_name: \"%s\") (request: %u) "
        "(resource_name: \"%s\") (request_attr: 0x%08x)",
        kind_of(client), client, client->name, value, client->resource_name, attributes_of(client));
    issue(client, {value}, true);
}

void npa_modify_request(npa_client* client, std::int32_t delta) {
    check(client);
    log(client->log,
        "npa_modify_request (client: 0x%08x) (client_name: \"%s\") (delta: %d) "
        "(resource_name: \"%s\") (request_attr: 0x%08x)",
        client, client->name, delta, client->resource_name, attributes_of(client));
    // Starts from the pending value, not the one in force, so changes posted in a row add up. The
    // sum is taken in 64 bits: 5 - 7 gives -2, which is clamped to 0, where 32 bits would wrap.
    const std::int64_t wanted = std::int64_t{client->pending.value} + delta;
    issue(client, {static_cast<std::uint32_t>(std::clamp<std::int64_t>(wanted, 0, 0xFFFFFFFF))},
          false);
}

void npa_issue_impulse_request(npa_client* client) {
    check(client);
    log_request(client,
                "npa_issue_impulse_request (client: 0x%08x) (client_name: \"%s\") "
                "(resource_name: \"%s\") (request_attr: 0x%08x)",
                attributes_of(client));
    // The old value goes out again, with `always` set so that it gets past the client although
    // nothing changed.
    issue(client, client->pending, true);
}

void npa_issue_internal_request(npa_client* client) {
    check(client);
    log_request(client,
                "npa_issue_internal_request (client: 0x%08x) (client_name: \"%s\") "
                "(resource_name: \"%s\") (request_attr: 0x%08x)",
                attributes_of(client));
    issue(client, client->pending, true);
}

void npa_issue_vector_request(npa_client* client, std::uint32_t count, std::uint32_t* vector) {
    check(client);
    if (vector == nullptr || (client->type & kVectorTypes) == 0) {
        ERR_FATAL("npa_client.c", __LINE__, client, vector, client->type);
    }
    // Without logged elements the line ends with the address; otherwise it stays open for
    // log_vector to add the words.
    if (logged_elements == 0) {
        log(client->log,
            "npa_issue_%s_vector_request (client: 0x%08x) (client_name: \"%s\") "
            "(resource_name: \"%s\") (request_attr: 0x%08x) (num_elems: %d) (vector: 0x%08x)",
            kind_of(client), client, client->name, client->resource_name, attributes_of(client),
            count, vector);
    } else {
        log(client->log,
            "npa_issue_%s_vector_request (client: 0x%08x) (client_name: \"%s\") "
            "(resource_name: \"%s\") (request_attr: 0x%08x) (num_elems: %d) vector: ",
            kind_of(client), client, client->name, client->resource_name, attributes_of(client),
            count);
        log_vector(client->log, vector, count);
    }
    // The count travels as the value. `pending` keeps the caller's pointer, so the same array with
    // new words looks like the same request; `always` gets it through.
    issue(client, {count, vector}, true);
}

void npa_issue_limit_max_request(npa_client* client, std::uint32_t max) {
    check(client);
    // smallest_limit skips other types, so a limit from one of them would be lost at the next
    // walk.
    if (client->type != NPA_CLIENT_LIMIT_MAX) {
        ERR_FATAL("npa_client.c", __LINE__, client, client->type, 0);
    }
    log(client->log,
        "npa_issue_limit_max_request (client: 0x%08x) (client_name: \"%s\") (max: %d) "
        "(resource_name: \"%s\") (active_max: %d)",
        client, client->name, max, client->resource_name, client->resource->active_max);
    limit(client, max);
}

void npa_complete_request(npa_client* client) {
    check(client);
    // withdraw sets kNpaCompletion only after this line is logged, so it is added here.
    log_request(client,
                "npa_complete_request (client: 0x%08x) (client_name: \"%s\") "
                "(resource_name: \"%s\") (request_attr: 0x%08x)",
                attributes_of(client) | kNpaCompletion);
    withdraw(client);
}

void npa_cancel_request(npa_client* client) {
    check(client);
    log_request(client,
                "npa_cancel_request (client: 0x%08x) (client_name: \"%s\") "
                "(resource_name: \"%s\") (request_attr: 0x%08x)",
                attributes_of(client) | kNpaCompletion);
    withdraw(client);
    CoreLock lock(client->resource->node_lock);
    // Read under the lock, because npa_change_resource_plugin can replace it.
    const npa_plugin& plugin = *client->resource->plugin;
    if (plugin.cancel != nullptr) plugin.cancel(client);
}
