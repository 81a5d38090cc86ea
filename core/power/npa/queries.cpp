/*
 * Reads the state of a resource without issuing a request. Queries by name, event or client are
 * narrowed down to a link or a resource, and the answer comes from the first that knows the
 * identifier: the link's query function, the driver's, then the framework's own fields. A query
 * function passes a question on by returning kNpaQueryUnsupported; any other status is final. A
 * client's own request is the exception, as it is read from the client directly.
 */
#include "core/power/npa/event_record.h"
#include "core/power/npa/names.h"
#include "core/power/npa/query.h"

using namespace npa;

namespace {

std::uint32_t answer(npa_query_result* result, npa_query_type type, std::uint32_t value) {
    result->type = type;
    result->value = value;
    return kNpaQueryOk;
}

std::uint32_t framework_answer(const npa_resource& resource, std::uint32_t id,
                               npa_query_result* result) {
    switch (id) {
        case kNpaActiveState:
            return answer(result, kNpaQueryState, resource.active_state);
        case kNpaActiveMax:
            return answer(result, kNpaQueryState, resource.active_max);
        case kNpaMax:
            return answer(result, kNpaQueryState, resource.definition->max);
        case kNpaDisabled:
            // The flag shares a word with a counter, so it is masked out and turned into 0 or 1.
            return answer(result, kNpaQueryState, (resource.sequence & kNpaSequenceDisabled) != 0);
        case kNpaRequestState:
            return answer(result, kNpaQueryState, resource.request_state);
        case kNpaResourceAttributes:
            return answer(result, kNpaQueryAttributes, resource.definition->attributes);
        case kNpaNodeAttributes:
            return answer(result, kNpaQueryAttributes, resource.node->attributes);
        default:
            answer(result, kNpaQueryPointer, 0);
            return kNpaQueryUnsupported;
    }
}

}  // namespace

std::uint32_t npa_query_resource(npa_resource* resource, std::uint32_t id,
                                 npa_query_result* result) {
    if (resource == nullptr || resource->definition == nullptr) return kNpaQueryUnknown;
    if (is_marker(resource)) return kNpaQueryUnsupported;
    // Comes after the checks of the resource, so a null result still tells an existing resource
    // from an unknown one.
    if (result == nullptr) return kNpaQueryNoResult;
    if (const npa_query_function query = resource->definition->query) {
        // `result` goes in as the caller left it; npa_remote_protocol_query reads its pointer as
        // input.
        const std::uint32_t status = query(resource, id, result);
        if (status != kNpaQueryUnsupported) return status;
    }
    return framework_answer(*resource, id, result);
}

std::uint32_t npa_query_by_link(npa_link* link, std::uint32_t id, npa_query_result* result) {
    // A link in another state counts as unknown, and its resource is not followed.
    if (state_of(link) != NameState::kCreated) return kNpaQueryUnknown;
    const npa_link_query_function query = link->resource->definition->link_query;
    if (query != nullptr && result != nullptr) {
        const std::uint32_t status = query(link, id, result);
        if (status != kNpaQueryUnsupported) return status;
    }
    return npa_query_resource(link->resource, id, result);
}

std::uint32_t npa_query_by_name(const char* name, std::uint32_t id, npa_query_result* result) {
    return npa_query_by_link(find_name(name), id, result);
}

std::uint32_t npa_query_by_client(npa_client* client, std::uint32_t id, npa_query_result* result) {
    if (client == nullptr) return kNpaQueryUnknown;
    // Going through the name gives the link's query function its turn as well.
    if (id != kNpaClientRequest) return npa_query_by_name(client->resource_name, id, result);
    if (result == nullptr) return kNpaQueryNoResult;
    const npa_request& request = client->current();
    if ((client->type & (NPA_CLIENT_VECTOR | NPA_CLIENT_SUPPRESSIBLE_VECTOR)) == 0) {
        return answer(result, kNpaQueryState, request.value);
    }
    result->type = kNpaQueryVector;
    // The request's own pointer, not a copy of the words.
    result->vector = request.vector;
    return kNpaQueryOk;
}

std::uint32_t npa_query_by_event(npa_event* event, std::uint32_t id, npa_query_result* result) {
    return npa_query_resource(event != nullptr ? event->resource : nullptr, id, result);
}
