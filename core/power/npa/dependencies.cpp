// How a driver hands its own requests on to the resources that its node depends on.
#include "core/power/npa/processing.h"

using namespace npa;

namespace {

bool type_changed(const npa_client* current, const npa_client* required,
                  const npa_client* suppressible) {
    if (current == nullptr) ERR_FATAL("npa_client.c", __LINE__, 0, 0, 0);
    if ((current->attributes & kNpaTypeChanged) == 0) return false;
    if (required == nullptr || suppressible == nullptr ||
        required->resource != suppressible->resource) {
        ERR_FATAL("npa_client.c", __LINE__, current, required, suppressible);
    }
    return true;
}

npa_client* chosen(const npa_client* current, npa_client* required, npa_client* suppressible) {
    const bool holds_asleep = (current->type & (NPA_CLIENT_REQUIRED | NPA_CLIENT_VECTOR)) != 0;
    npa_client* client = holds_asleep ? required : suppressible;
    if (client == nullptr) ERR_FATAL("npa_client.c", __LINE__, current, 0, 0);
    return client;
}

// One decision of the driver for both votes.
void issue_both(const Vote& first, const Vote& second, bool always) {
    Vote votes[2];
    std::size_t count = 0;
    for (const Vote& vote : {first, second}) {
        vote.client->pending = vote.request;
        if (counts(*vote.client, vote.request, always)) {
            votes[count++] = vote;
        } else {
            skip(*vote.client);
        }
    }
    if (count != 0) {
        npa_resource& resource = *first.client->resource;
        CoreLock lock(resource.node_lock);
        process(resource, {votes, count});
    }
    complete(*first.client);
    complete(*second.client);
}

}  // namespace

void npa_issue_dependency_request(npa_client* current, npa_client* required,
                                  std::uint32_t required_value, npa_client* suppressible,
                                  std::uint32_t suppressible_value) {
    if (type_changed(current, required, suppressible)) {
        log(required->log,
            "npa_issue_dependency_request (cur_client: 0x%08x) (req_dep_client: 0x%08x) "
            "(req_dep_state: %u) (sup_dep_client: 0x%08x) (sup_dep_state: %u) (resource: \"%s\")",
            current, required, required_value, suppressible, suppressible_value,
            required->resource_name);
        return issue_both({required, {required_value}}, {suppressible, {suppressible_value}},
                          false);
    }
    npa_client* client = chosen(current, required, suppressible);
    const std::uint32_t value = client == required ? required_value : suppressible_value;
    log(client->log,
        "npa_issue_dependency_request (cur_client: 0x%08x) (dep_client: 0x%08x) (request: %u) "
        "(resource: \"%s\")",
        current, client, value, client->resource_name);
    client->pending = {value};
    client->issue(client, false);
}

void npa_issue_dependency_vector_request(npa_client* current, npa_client* required,
                                         std::uint32_t required_count,
                                         std::uint32_t* required_vector, npa_client* suppressible,
                                         std::uint32_t suppressible_count,
                                         std::uint32_t* suppressible_vector) {
    const npa_request required_request{required_count, required_vector};
    const npa_request suppressible_request{suppressible_count, suppressible_vector};
    if (type_changed(current, required, suppressible)) {
        log(required->log,
            "npa_issue_dependency_vector_request (cur_client: 0x%08x) (req_dep_client: 0x%08x) "
            "(req_dep_vector: 0x%08x, %u) (sup_dep_client: 0x%08x) (sup_dep_vector: 0x%08x, %u) "
            "(resource: \"%s\")",
            current, required, required_vector, required_count, suppressible, suppressible_vector,
            suppressible_count, required->resource_name);
        return issue_both({required, required_request}, {suppressible, suppressible_request}, true);
    }
    npa_client* client = chosen(current, required, suppressible);
    client->pending = client == required ? required_request : suppressible_request;
    log(client->log,
        "npa_issue_dependency_vector_request (cur_client: 0x%08x) (dep_client: 0x%08x) "
        "(vector: 0x%08x, %u)(resource: \"%s\")",
        current, client, client->pending.vector, client->pending.value, client->resource_name);
    client->issue(client, true);
}
