// Names that can be waited for, and nothing else: two records stand for all of them.
#include "core/power/npa/names.h"

using namespace npa;

namespace {

// A marker has no state, so an update for a client on one ends here.
std::uint32_t forbidden(npa_resource*, npa_client* client) {
    ERR_FATAL("npa_resource.c", __LINE__, client, 0, 0);
}

constexpr npa_plugin kForbidden = {.update = forbidden, .types = 0};
// The one attribute value accepted from callers; it selects the second record.
constexpr std::uint32_t kSecondKind = 8;

npa_resource_definition definitions[] = {
    {.name = "marker", .units = "n/a", .plugin = &kForbidden},
    {.name = "marker", .units = "n/a", .plugin = &kForbidden, .attributes = kSecondKind},
};
// Its address is what identifies a marker, so no other resource may use this node.
npa_node_definition node = {.name = "marker", .resource_count = 2, .resources = definitions};

// Everything not set here stays zero, the lock and the log included.
npa_resource marker(std::uint32_t index) {
    npa_resource resource{};
    resource.definition = &definitions[index];
    resource.node = &node;
    resource.index = index;
    resource.plugin = &kForbidden;
    return resource;
}
npa_resource markers[] = {marker(0), marker(1)};

void define(const char* name, npa_resource& record) {
    // `length` stops counting at 64, so 63 characters are the longest name allowed.
    if (length(name) >= kNameSize) ERR_FATAL("npa_graph.c", __LINE__, name, 0, 0);
    // Linked before the waiting are told, so that they find the name.
    link_name(name, &record);
    tell_waiting();
}

}  // namespace

bool npa::is_marker(const npa_resource* resource) { return resource->node == &node; }

void npa_define_marker(const char* name) { define(name, markers[0]); }

void npa_define_marker_with_attributes(const char* name, std::uint32_t attributes) {
    if (attributes != kSecondKind) ERR_FATAL("npa_graph.c", __LINE__, attributes, 0, 0);
    define(name, markers[1]);
}
