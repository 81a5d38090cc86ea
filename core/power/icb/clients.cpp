/*
 * Turns lists of routes into clients of "/icb/arbiter" and passes on what they ask for. Creation
 * hands over the length in words and the routes as user data; `create_data` checks them and hangs
 * one block on the client. Issuing writes the requests into that block, sends it as the vector and
 * returns the status kept there.
 */
#include <algorithm>

#include "core/memory/heap.h"
#include "core/power/icb/arbiter.h"

using namespace icb;

namespace {

ClientData* data_of(const npa_client* client) {
    return static_cast<ClientData*>(client->plugin_data);
}

// `words` and `routes` as `icbarb_create_client` hands them on. Not 0: refused.
int create_data(npa_client* client, std::uint32_t words, void* routes) {
    // The length arrives in words, so a vector that is not a whole number of elements is refused
    // along with an empty one.
    const std::uint32_t count = words / kElementWords;
    if (routes == nullptr || count == 0 || words % kElementWords != 0) return kIcbInvalid;
    const std::span wanted(static_cast<const icb_route*>(routes), count);
    if (std::any_of(wanted.begin(), wanted.end(),
                    [](const icb_route& route) { return find_route(route) == nullptr; })) {
        return kIcbInvalid;
    }
    // One zeroed block holds the client data, then `count` elements, then `count` shares, so the
    // single free in `destroy` releases everything. It is taken only after the routes are checked,
    // so a refusal has nothing to give back.
    auto* data = static_cast<ClientData*>(
        heap::calloc(1, sizeof(ClientData) + count * (sizeof(Element) + sizeof(Share))));
    if (data == nullptr) return kIcbInvalid;
    data->count = count;
    data->elements = reinterpret_cast<Element*>(data + 1);
    data->shares = reinterpret_cast<Share*>(data->elements + count);
    for (std::uint32_t i = 0; i < count; ++i) {
        data->elements[i].route = wanted[i];
        data->shares[i].route = find_route(wanted[i]);
    }
    client->plugin_data = data;
    return 0;
}

npa_client* create(const char* name, const icb_route* routes, std::uint32_t count,
                   std::uint32_t type) {
    constexpr std::uint32_t kMostRoutes = 0xFFFF;
    if (routes == nullptr || count == 0 || count > kMostRoutes) return nullptr;
    return npa_create_sync_client("/icb/arbiter", name, type, count * kElementWords,
                                  const_cast<icb_route*>(routes));
}

}  // namespace

constinit const npa_plugin icb::plugin = {
    .update = [](npa_resource*, npa_client* client) { return client->next().value; },
    .types = NPA_CLIENT_VECTOR | NPA_CLIENT_SUPPRESSIBLE_VECTOR | NPA_CLIENT_SUPPRESSIBLE2_VECTOR,
    .destroy = [](npa_client* client) { heap::free(client->plugin_data); },
    .create_with_data = create_data,
};

npa_client* icbarb_create_client(const char* name, const icb_route* routes, std::uint32_t count) {
    return create(name, routes, count, NPA_CLIENT_VECTOR);
}

npa_client* icbarb_create_suppressible_client(const char* name, const icb_route* routes,
                                              std::uint32_t count) {
    return create(name, routes, count, NPA_CLIENT_SUPPRESSIBLE_VECTOR);
}

int icbarb_issue_request(npa_client* client, const icb_request* requests, std::uint32_t count) {
    if (client == nullptr || requests == nullptr || client->plugin_data == nullptr) {
        return kIcbInvalid;
    }
    ClientData& data = *data_of(client);
    if (count != data.count) return kIcbWrongCount;
    // Only the request part is replaced; the routes stay as creation set them. As the count has to
    // match exactly, no request of an earlier issue is left over.
    for (std::uint32_t i = 0; i < count; ++i) data.elements[i].request = requests[i];
    // The vector is the client's own block, not the caller's array.
    npa_issue_vector_request(client, count * kElementWords,
                             reinterpret_cast<std::uint32_t*>(data.elements));
    return data.status;
}

void icbarb_complete_request(npa_client* client) { npa_complete_request(client); }

void icbarb_destroy_client(npa_client* client) { npa_destroy_client(client); }
