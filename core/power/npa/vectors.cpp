// The words of a vector resource: aggregates by client type, some of which are the same memory.
#include <algorithm>

#include "core/memory/heap.h"
#include "core/power/npa/nodes.h"

using namespace npa;

namespace {

std::uint32_t* words(const npa_resource& resource, const std::uint32_t* from = nullptr) {
    const std::uint32_t count = resource.definition->max;
    auto* vector = static_cast<std::uint32_t*>(heap::calloc(count, sizeof(std::uint32_t)));
    if (vector == nullptr) ERR_FATAL("npa_resource.c", __LINE__, &resource, count, 0);
    if (from != nullptr) std::copy_n(from, count, vector);
    return vector;
}

void release(std::uint32_t*& vector) {
    heap::free(vector);
    vector = nullptr;
}

// Frees what is not the required vector under another name.
void release_states(npa_resource& resource) {
    std::uint32_t* state = resource.state_vector;
    std::uint32_t* semi_active = resource.semi_active_vector;
    if (semi_active != resource.required_vector && semi_active != state) heap::free(semi_active);
    if (state != resource.required_vector) heap::free(state);
    resource.state_vector = resource.semi_active_vector = nullptr;
}

bool depends_by(const npa_node_definition& node, std::uint32_t type) {
    return std::any_of(node.dependencies, node.dependencies + node.dependency_count,
                       [=](const npa_node_dependency& dependency) {
                           return (dependency.client_type & type) != 0;
                       });
}

void make_identity_vectors(npa_resource& resource) {
    if (resource.required_vector == nullptr) resource.required_vector = words(resource);
    if (resource.suppressible_vector == nullptr) resource.suppressible_vector = words(resource);
    if (resource.suppressible2_vector == nullptr) resource.suppressible2_vector = words(resource);
    resource.state_vector = resource.semi_active_vector = resource.required_vector;
}

}  // namespace

void npa::make_vectors(npa_resource& resource) {
    if (resource.plugin == &npa_identity_vector_plugin) return make_identity_vectors(resource);

    resource.state_vector = words(resource);
    resource.required_vector = resource.semi_active_vector = resource.state_vector;
    if (npa_resource_has_attributes(&resource, kNpaSeparateAggregates)) {
        resource.required_vector = words(resource);
        if (depends_by(*resource.node, NPA_CLIENT_SUPPRESSIBLE_VECTOR)) {
            resource.suppressible_vector = words(resource);
        }
    }
    if ((resource.plugin->types & NPA_CLIENT_SUPPRESSIBLE2_VECTOR) != 0) {
        resource.semi_active_vector = words(resource);
        resource.suppressible2_vector = words(resource);
    }
}

void npa::free_vectors(npa_resource& resource) {
    release_states(resource);
    release(resource.required_vector);
    release(resource.suppressible_vector);
    release(resource.suppressible2_vector);
}

void npa::adapt_vectors(npa_resource& resource, const npa_plugin* plugin) {
    const bool was_identity = resource.plugin == &npa_identity_vector_plugin;
    const bool is_identity = plugin == &npa_identity_vector_plugin;
    if (was_identity == is_identity) return;
    if (was_identity) {
        resource.state_vector = words(resource, resource.required_vector);
        resource.semi_active_vector = (plugin->types & NPA_CLIENT_SUPPRESSIBLE2_VECTOR) != 0
                                          ? words(resource, resource.required_vector)
                                          : resource.state_vector;
        release(resource.suppressible_vector);
        release(resource.suppressible2_vector);
        return;
    }
    release_states(resource);
    make_identity_vectors(resource);
}
