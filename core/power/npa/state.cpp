// What a resource is set to, and the lock that guards it.
#include "core/power/npa/actions.h"
#include "core/power/npa/nodes.h"

using namespace npa;

void npa::assign_state(npa_resource& resource, std::uint32_t state) {
    const std::uint32_t old_state = resource.active_state;
    const std::int32_t old_headroom = resource.active_headroom;
    resource.active_state = state;
    resource.active_headroom =
        static_cast<std::int32_t>(resource.request_state - resource.active_max);
    if (state != old_state || resource.active_headroom != old_headroom) {
        post_state_change(resource, old_state, old_headroom);
    }
}

void npa_assign_resource_state(npa_resource* resource, std::uint32_t state) {
    log(resource->log, "npa_assign_resource_state (resource: \"%s\") (new state: %d)",
        resource->definition->name, state);
    CoreLock lock(resource->node_lock);
    if (!npa_resource_has_attributes(resource, kNpaVector) && state > resource->active_max) {
        ERR_FATAL("npa_resource.c", __LINE__, resource, state, resource->active_max);
    }
    assign_state(*resource, state);
}

void npa_resource_lock(npa_resource* resource) {
    core_mutex_lock(resource->node_lock);
    log(resource->log, "npa_resource_lock (resource: \"%s\") (sequence: 0x%08x)",
        resource->definition->name, resource->sequence);
}

int npa_resource_trylock(npa_resource* resource) {
    const int result = core_mutex_try_lock(resource->node_lock);
    log(resource->log, "npa_resource_trylock (resource: \"%s\") (result: %d)",
        resource->definition->name, result);
    return result;
}

void npa_resource_unlock(npa_resource* resource) {
    log(resource->log, "npa_resource_unlock (resource: \"%s\")", resource->definition->name);
    core_mutex_unlock(resource->node_lock);
}

std::uint32_t npa_take_state(npa_resource*, npa_client*, std::uint32_t state) { return state; }
