/*
 * Turns a node definition into live resources. Defining claims the resource names, then a
 * `NodeWait` walks the dependencies and parks itself on one that is missing, or on the node's own
 * first resource while that is disabled. When nothing holds it back, the clients for the
 * dependencies are made, and the resources are built, initialised through the driver and only then
 * put under their names. Until then the claimed records carry the initial states, so claiming must
 * come before creation and linking after it.
 */
#include "core/power/npa/nodes.h"

#include "core/power/npa/event_record.h"

using namespace npa;

namespace {

constexpr std::uint32_t kSuppressibleTypes =
    NPA_CLIENT_SUPPRESSIBLE | NPA_CLIENT_SUPPRESSIBLE_VECTOR;
constexpr std::uint32_t kSuppressible2Types =
    NPA_CLIENT_SUPPRESSIBLE2 | NPA_CLIENT_SUPPRESSIBLE2_VECTOR;

struct NodeWait {
    npa_node_definition* node;
    std::uint32_t next;  // dependency
    npa_callback callback;
    void* context;
};
// Waits share `framework.records` with the waiters on names, so they have to fit into one record.
static_assert(sizeof(NodeWait) <= kRecordSize);

void define_resource(npa_node_definition* node, const npa_resource_definition& definition,
                     std::uint32_t initial) {
    log(framework.log, "\tdefine resource (name: \"%s\") (units: \"%s\") (initial state: %d)",
        definition.name, definition.units, initial);
    npa_resource* resource = claim_name(definition.name, node);
    if (resource == nullptr) {
        log(framework.log, "\tFAILED resource %s already defined", definition.name);
        ERR_FATAL("npa_resource.c", __LINE__, definition.name, 0, 0);
    }
    resource->request_state = initial;
}

void create_dependency_clients(npa_node_definition& node) {
    for (std::uint32_t i = 0; i < node.dependency_count; ++i) {
        npa_node_dependency& dependency = node.dependencies[i];
        if (dependency.client_type == kNpaNoClient) continue;
        dependency.handle =
            npa_create_sync_client(dependency.name, node.name, dependency.client_type, 0, nullptr);
        if (dependency.handle == nullptr) ERR_FATAL("npa_graph.c", __LINE__, &node, i, 0);
    }
}

// A dependency of type 0x800 sets only kNpaSuppressibleDependencies, one of type 0x8000 only
// kNpaSuppressible2Dependencies. `driver_must_know` later compares the matching aggregates because
// of these flags.
std::uint32_t internal_flags(const npa_node_definition& node, const npa_plugin& plugin) {
    std::uint32_t flags = 0;
    if ((plugin.types & kSuppressible2Types) != 0) flags |= kNpaSuppressible2Clients;
    // A dependency that is only waited for has all bits: the driver may make clients there itself.
    for (std::uint32_t i = 0; i < node.dependency_count; ++i) {
        const std::uint32_t type = node.dependencies[i].client_type;
        if ((type & kSuppressibleTypes) != 0) flags |= kNpaSuppressibleDependencies;
        if ((type & kSuppressible2Types) != 0) flags |= kNpaSuppressible2Dependencies;
    }
    return flags;
}

void make_resource(npa_node_definition& node, std::uint32_t index, core_mutex* node_lock) {
    npa_resource_definition& definition = node.resources[index];
    const npa_plugin* plugin = definition.plugin;
    if (plugin == nullptr || (plugin->create != nullptr && plugin->create_with_data != nullptr)) {
        ERR_FATAL("npa_resource.c", __LINE__, &definition, plugin, 0);
    }
    npa_resource* resource = make(framework.resources, npa_resource{});
    resource->definition = &definition;
    resource->node = &node;
    resource->index = index;
    resource->plugin = plugin;
    // The name still leads to the claimed record, where `define_resource` has left the initial
    // state. After `link_name` it would lead to the new resource instead.
    resource->request_state = find_name(definition.name)->resource->request_state;
    resource->active_max = definition.max;
    resource->node_lock = node_lock;
    resource->event_lock = framework.event_lock;
    resource->internal = make(framework.internals, npa_internal{internal_flags(node, *plugin)});
    resource->log = framework.log;
    if ((plugin->types & kSuppressibleTypes) != 0) definition.attributes |= kNpaSeparateAggregates;
    if ((definition.attributes & kNpaVector) != 0) {
        make_vectors(*resource);
        definition.attributes |= kNpaAlwaysCallDriver;
        definition.attributes &= ~kNpaForceDriver;
    }
    definition.handle = resource;
}

// Each loop ends before the next begins: a driver's first call may need the dependency clients or
// the handles of its other resources, and no name may lead to a resource before all of the node's
// resources are initialised.
void create_node(npa_node_definition* node, npa_callback callback, void* context) {
    log(framework.log, "npa_create_node (node: 0x%08x) (node_name: \"%s\")", node, node->name);
    core_mutex* lock = core_mutex_create(node->attributes & kNpaNodeNoLock, 0);
    create_dependency_clients(*node);
    for (std::uint32_t i = 0; i < node->resource_count; ++i) make_resource(*node, i, lock);
    for (std::uint32_t i = 0; i < node->resource_count; ++i) {
        npa_resource& resource = *node->resources[i].handle;
        const std::uint32_t initial = resource.request_state;
        initialise(resource, initial);
        log(framework.log,
            "\tcreated resource (resource_name: \"%s\") (resource: 0x%08x) (initial state: %d) "
            "(active state: %d)",
            node->resources[i].name, &resource, initial, resource.active_state);
        resource.request_state = 0;
    }
    for (std::uint32_t i = 0; i < node->resource_count; ++i) {
        link_name(node->resources[i].name, node->resources[i].handle);
    }
    // The definer comes first: who waits for the resource may use it at once.
    tell(callback, context, node->name);
    log(framework.log, "\tend npa_create_node (node: 0x%08x) (node_name: \"%s\")", node,
        node->name);
    tell_waiting();
}

// Serves as its own callback until nothing is missing. With dependencies A, B, C and only B
// missing, it passes A, queues on B with `next` already at 2, and resumes at C when B is told.
void create_when_ready(void* context, std::uint32_t, void*, std::uint32_t) {
    auto* wait = static_cast<NodeWait*>(context);
    npa_node_definition* node = wait->node;
    while (wait->next < node->dependency_count) {
        const char* name = node->dependencies[wait->next++].name;
        if (is_created(name)) continue;
        log(framework.log, "\tnode waiting on resource (node: \"%s\") (resource: \"%s\")",
            node->name, name);
        return npa_resource_available_cb(name, create_when_ready, wait);
    }
    {
        // The flag is tested and the waiter added under the lock that `create_disabled_node` takes
        // too, so that never sees a half-made wait. `find_name` takes the graph lock again, so one
        // thread must be able to hold it twice.
        CoreLock lock(framework.graph_lock);
        npa_link* first = find_name(node->resources[0].name);
        if (state_of(first) != NameState::kDefined) ERR_FATAL("npa_graph.c", __LINE__, node, 0, 0);
        if ((first->resource->sequence & kNpaSequenceDisabled) != 0) {
            add_waiter(*first->resource, node->name, create_when_ready, wait);
            return;
        }
    }
    // Copied because the callback and its context are still needed after the wait has gone back to
    // the pool.
    const NodeWait done = *wait;
    core_pool_free(&framework.records, wait);
    create_node(node, done.callback, done.context);
}

// Other nodes may wait for its resources too.
bool is_own_wait(const npa_event& waiter, const npa_node_definition* node) {
    // The callback is compared first because only then is the context known to be a `NodeWait`.
    return waiter.callback == create_when_ready &&
           static_cast<const NodeWait*>(waiter.context)->node == node;
}

}  // namespace

// The client lives on the stack for this one call, so the driver must not keep its address. The
// state stands both in `pending` and in the next request, so the driver may read either.
void npa::initialise(npa_resource& resource, std::uint32_t state) {
    npa_client client{};
    client.name = resource.node->name;
    client.resource_name = resource.definition->name;
    client.resource = &resource;
    client.type = NPA_CLIENT_RESERVED2;
    client.pending.value = client.next().value = state;
    client.log = resource.log;
    assign_state(resource, resource.node->driver(&resource, &client, state));
}

// The node must have been defined, which puts its first name into the graph. kNpaSequenceDisabled
// must be cleared on that record beforehand: `create_when_ready` tests it again and would only
// queue the wait once more.
bool npa::create_disabled_node(npa_node_definition* node) {
    NodeWait* wait = nullptr;
    {
        CoreLock lock(framework.graph_lock);
        npa_event* waiter = find_name(node->resources[0].name)->resource->waiters;
        while (waiter != nullptr && !is_own_wait(*waiter, node)) waiter = waiter->next;
        if (waiter == nullptr) return false;
        wait = static_cast<NodeWait*>(waiter->context);
        remove_waiter(waiter);
    }
    create_when_ready(wait, 0, nullptr, 0);
    return true;
}

// Names are claimed before a dependency is looked at, so a second definition of one is fatal at
// once, even while the first node still waits. Creation may be over on return or come later from a
// callback, so `node` and its arrays must live on; `initial` is copied, and null means 0 for each
// resource.
void npa_define_node(npa_node_definition* node, const std::uint32_t* initial, npa_callback callback,
                     void* context) {
    const std::uint32_t name_length = node->name == nullptr ? 0 : length(node->name);
    if (name_length == 0 || name_length >= kNameSize || node->resource_count == 0 ||
        node->resources == nullptr) {
        ERR_FATAL("npa_graph.c", __LINE__, node, name_length, node->resource_count);
    }
    for (std::uint32_t i = 0; i < node->resource_count; ++i) {
        define_resource(node, node->resources[i], initial != nullptr ? initial[i] : 0);
    }
    NodeWait* wait = make(framework.records, NodeWait{node, 0, callback, context});
    create_when_ready(wait, 0, nullptr, 0);
}
