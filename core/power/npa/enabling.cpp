// Nodes whose code comes and goes. The framework keeps a copy of the definition; while the code is
// away the node's lock is held, so that requests wait for it.
#include "core/memory/heap.h"
#include "core/power/npa/nodes.h"
#include "core/power/npa/query.h"

using namespace npa;

namespace {

constexpr std::uint32_t kCopy = 0x2;  // node attribute

template <typename T>
T* allocate(std::uint32_t count) {
    auto* memory = static_cast<T*>(heap::calloc(count, sizeof(T)));
    if (memory == nullptr) ERR_FATAL("npa.c", __LINE__, count, sizeof(T), 0);
    return memory;
}

const char* copy_text(const char* text) {
    const std::size_t size = std::strlen(text) + 1;
    return static_cast<const char*>(std::memcpy(allocate<char>(size), text, size));
}

npa_node_definition* copy_node(const npa_node_definition& from) {
    npa_node_definition* node = new (allocate<npa_node_definition>(1)) npa_node_definition(from);
    node->name = copy_text(from.name);
    node->attributes |= kCopy;
    node->dependencies = nullptr;
    if (from.dependency_count != 0) {
        node->dependencies = allocate<npa_node_dependency>(from.dependency_count);
    }
    for (std::uint32_t i = 0; i < from.dependency_count; ++i) {
        node->dependencies[i] = from.dependencies[i];
        node->dependencies[i].name = copy_text(from.dependencies[i].name);
    }
    node->resources = allocate<npa_resource_definition>(from.resource_count);
    for (std::uint32_t i = 0; i < from.resource_count; ++i) {
        node->resources[i] = from.resources[i];
        node->resources[i].name = copy_text(from.resources[i].name);
        node->resources[i].units = copy_text(from.resources[i].units);
    }
    return node;
}

bool same_node(const npa_node_definition& a, const npa_node_definition& b) {
    if (!same_name(a.name, b.name) || ((a.attributes ^ b.attributes) & ~kCopy) != 0 ||
        a.dependency_count != b.dependency_count || a.resource_count != b.resource_count) {
        return false;
    }
    for (std::uint32_t i = 0; i < a.dependency_count; ++i) {
        if (!same_name(a.dependencies[i].name, b.dependencies[i].name)) return false;
    }
    for (std::uint32_t i = 0; i < a.resource_count; ++i) {
        if (!same_name(a.resources[i].name, b.resources[i].name)) return false;
    }
    return true;
}

// The copy that was made when the node was enabled for the first time.
npa_node_definition& registered(const npa_node_definition& node, const npa_link* first) {
    npa_node_definition* known = first != nullptr ? first->resource->node : nullptr;
    if (known == nullptr || (known->attributes & kCopy) == 0 ||
        (known->attributes & kNpaNodeNoLock) != 0 || !same_node(*known, node)) {
        ERR_FATAL("npa.c", __LINE__, &node, known, 0);
    }
    return *known;
}

std::uint32_t unsupported(npa_resource*, std::uint32_t, npa_query_result*) {
    return kNpaQueryUnsupported;
}

void take_code(npa_node_definition& known, const npa_node_definition& from) {
    known.driver = from.driver;
    known.data = from.data;
    for (std::uint32_t i = 0; i < known.resource_count; ++i) {
        known.resources[i].plugin = from.resources[i].plugin;
        known.resources[i].data = from.resources[i].data;
        known.resources[i].query = from.resources[i].query;
    }
}

// While it waits for its dependencies the marks are in the records of the names.
void mark_disabled(const npa_node_definition& node, bool disabled) {
    for (std::uint32_t i = 0; i < node.resource_count; ++i) {
        std::uint32_t& sequence = find_name(node.resources[i].name)->resource->sequence;
        sequence = disabled ? sequence | kNpaSequenceDisabled : sequence & ~kNpaSequenceDisabled;
    }
}

void resume(npa_node_definition& node, const std::uint32_t* initial) {
    for (std::uint32_t i = 0; i < node.resource_count; ++i) {
        npa_resource& resource = *node.resources[i].handle;
        resource.plugin = resource.definition->plugin;
        std::uint32_t state = std::min(resource.request_state, resource.active_max);
        if (resource.clients == nullptr) state = initial != nullptr ? initial[i] : 0;
        initialise(resource, state);
        log(framework.log, "\tenable resource (resource: \"%s\")", node.resources[i].name);
    }
}

void enable_known_node(const npa_node_definition& node, const npa_link* first,
                       const std::uint32_t* initial) {
    log(framework.log, "npa_enable_instantiated_node (node: \"%s\")", node.name);
    npa_node_definition& known = registered(node, first);
    if ((first->resource->sequence & kNpaSequenceDisabled) == 0) {
        log(framework.log, "\tWARNING - enabling node that is not disabled");
        return;
    }
    take_code(known, node);
    mark_disabled(known, false);
    if (state_of(first) != NameState::kCreated) {
        create_disabled_node(&known);
        return;
    }
    resume(known, initial);
    core_mutex_unlock(first->resource->node_lock);
}

}  // namespace

void npa_enable_node(const npa_node_definition* node, const std::uint32_t* initial) {
    const npa_link* first = find_name(node->resources[0].name);
    if (first != nullptr && first->resource->node != nullptr) {
        enable_known_node(*node, first, initial);
    } else {
        log(framework.log, "npa_enable_node - initial construction (node: \"%s\")", node->name);
        if ((node->attributes & kNpaNodeNoLock) != 0) ERR_FATAL("npa.c", __LINE__, node, 0, 0);
        npa_define_node(copy_node(*node), initial, nullptr, nullptr);
    }
    log(framework.log, "\tend npa_enable_node (node: \"%s\")", node->name);
}

void npa_disable_node(const npa_node_definition* node) {
    log(framework.log, "npa_disable_node (node: \"%s\")", node->name);
    const npa_link* first = find_name(node->resources[0].name);
    npa_node_definition& known = registered(*node, first);
    const bool created = state_of(first) == NameState::kCreated;
    if (created) core_mutex_lock(first->resource->node_lock);
    for (std::uint32_t i = 0; i < known.resource_count; ++i) {
        if (created) {
            if (known.resources[i].query != nullptr) ERR_FATAL("npa.c", __LINE__, node, i, 0);
            known.resources[i].query = unsupported;
        }
        log(framework.log, "\tdisable resource (resource: \"%s\")", known.resources[i].name);
    }
    mark_disabled(known, true);
    log(framework.log, "\tend npa_disable_node (node: \"%s\")", node->name);
}
