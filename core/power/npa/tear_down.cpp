#include <algorithm>
#include <utility>

#include "core/memory/heap.h"
#include "core/power/npa/event_record.h"
#include "core/power/npa/nodes.h"

using namespace npa;

namespace {

void free_list(npa_event* event) {
    while (event != nullptr) {
        npa_event* next = event->next;
        heap::free(event->prepared);
        core_pool_free(&framework.records, event);
        event = next;
    }
}

// Of all resources, before the first goes: nobody is told how it ends.
void free_events() {
    for (const npa_link* link = first_name(); link != nullptr; link = link->next) {
        if (state_of(link) != NameState::kCreated) continue;
        npa_event_header* header = std::exchange(link->resource->events, nullptr);
        if (header == nullptr) continue;
        free_list(header->events);
        free_list(header->listeners);
        core_pool_free(&framework.records, header);
    }
}

void destroy_resource(npa_resource& resource) {
    while (resource.clients != nullptr) npa_destroy_client(resource.clients);
    if (npa_resource_has_attributes(&resource, kNpaVector)) free_vectors(resource);

    const npa_node_definition& node = *resource.node;
    resource.definition->handle = nullptr;
    const bool last = std::all_of(
        node.resources, node.resources + node.resource_count,
        [](const npa_resource_definition& definition) { return definition.handle == nullptr; });
    if (last) core_mutex_destroy(resource.node_lock);
    core_pool_free(&framework.internals, resource.internal);
    core_pool_free(&framework.resources, &resource);
}

bool depends_on(const npa_node_definition& node, const npa_resource& resource) {
    return std::any_of(node.dependencies, node.dependencies + node.dependency_count,
                       [&](const npa_node_dependency& dependency) {
                           return find_created(dependency.name) == &resource;
                       });
}

bool is_needed(const npa_resource& resource) {
    for (const npa_link* link = first_name(); link != nullptr; link = link->next) {
        if (state_of(link) != NameState::kCreated) continue;
        if (depends_on(*link->resource->node, resource)) return true;
    }
    return false;
}

// A resource that no other depends on; null when all are gone.
npa_resource* next_to_go() {
    for (const npa_link* link = first_name(); link != nullptr; link = link->next) {
        const bool created = state_of(link) == NameState::kCreated;
        if (created && !is_marker(link->resource) && !is_needed(*link->resource)) {
            return link->resource;
        }
    }
    return nullptr;
}

template <typename Chosen>
void remove_names(Chosen chosen) {
    for (npa_link* link = first_name(); link != nullptr;) {
        npa_link* next = link->next;
        if (state_of(link) == NameState::kCreated && chosen(link->resource)) remove_name(link);
        link = next;
    }
}

}  // namespace

void npa_destroy_graph() {
    free_events();
    while (npa_resource* resource = next_to_go()) {
        remove_names([=](const npa_resource* named) { return named == resource; });
        destroy_resource(*resource);
    }
    remove_names(is_marker);
    if (const npa_link* left = first_name()) ERR_FATAL("npa_graph.c", __LINE__, left->name, 0, 0);
}
