// The resource "/protocol/rpm/rpm" and its driver, which sends what remote resources are set to.
#include <algorithm>

#include "core/power/npa/remote.h"
#include "core/power/rpm/board.h"
#include "core/power/rpm/rpm.h"

namespace {

std::uint32_t post(std::uint32_t set, const rpm_remote& remote, std::uint32_t value) {
    return rpm_post_pairs(set, remote.type, remote.id, kvp_word(remote.key, value));
}

// A set that asks for the same as the active one need not ask.
std::uint32_t post_if_different(std::uint32_t set, const rpm_remote& remote, std::uint32_t value,
                                std::uint32_t active) {
    if (value != active) return post(set, remote, value);
    return rpm_post_request(set, remote.type, remote.id, nullptr);
}

std::uint32_t send_state(npa_resource* resource, npa_client* client, std::uint32_t state) {
    const auto* remote = static_cast<const rpm_remote*>(resource->definition->data);
    if (remote == nullptr) return state;  // the protocol itself

    std::uint32_t semi_active = std::min(resource->semi_active, resource->active_max);
    std::uint32_t asleep = std::min(resource->required, resource->active_max);
    if (client->type == NPA_CLIENT_RESERVED2) {
        if (state == 0) return state;  // nobody asks for anything yet
        semi_active = asleep = state;
    }
    const bool next = (client->attributes & kNpaNextActiveSet) != 0;
    const std::uint32_t messages[] = {
        post(next ? kRpmNextActiveSet : kRpmActiveSet, *remote, state),
        post_if_different(kRpmSemiActiveSet, *remote, semi_active, state),
        post_if_different(kRpmSleepSet, *remote, asleep, state),
    };
    if ((client->attributes & kNpaFireAndForget) != 0) return state;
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

void rpm_init() {
    npa_define_node(&node, nullptr, nullptr, nullptr);
    npa_define_marker("/init/rpm");
    rpm_define_board();
}
