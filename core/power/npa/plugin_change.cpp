// Another rule of aggregation for a resource that is in use.
#include "core/power/npa/nodes.h"

using namespace npa;

namespace {

// The old rule lets go of the client before the new one sets it up from the stored `create_value`.
// By then there is no way back, so a refusal is fatal.
void move_client(npa_client* client, const npa_plugin& from, const npa_plugin& to) {
    if (from.destroy != nullptr) from.destroy(client);
    if (to.create != nullptr) to.create(client);
    if (to.create_with_data == nullptr) return;
    const int error = to.create_with_data(client, client->create_value, nullptr);
    if (error != 0) ERR_FATAL("npa_resource.c", __LINE__, client, error, 0);
}

}  // namespace

void npa_change_resource_plugin(const char* name, const npa_plugin* plugin) {
    npa_resource* resource = find_created(name);
    if (resource == nullptr || is_marker(resource))
        ERR_FATAL("npa_resource.c", __LINE__, name, 0, 0);
    const npa_plugin* own = resource->definition->plugin;
    if (plugin == nullptr) plugin = own;
    // The new plugin must take at least the types of the definition's own. Going from 0x8B42 to
    // 0x100 leaves 0x8A42 uncovered, which is fatal.
    if ((own->types & ~plugin->types) != 0) {
        ERR_FATAL("npa_resource.c", __LINE__, own->types, plugin->types, 0);
    }
    // Keeps requests out while some clients are moved and others are not.
    CoreLock lock(resource->node_lock);
    for (npa_client* each = resource->clients; each != nullptr; each = each->following) {
        move_client(each, *resource->plugin, *plugin);
    }
    if (npa_resource_has_attributes(resource, kNpaVector)) adapt_vectors(*resource, plugin);
    resource->plugin = plugin;
}
