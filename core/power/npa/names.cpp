/*
 * Keeps the list that leads from each name to a record, whether or not a resource stands behind it
 * yet. Waiting for an unknown name or claiming it makes an empty record, on which waiters gather.
 * `link_name` later swaps the finished resource in and parks the old record on `replaced`, which
 * `tell_waiting` empties. The lists of names and listeners are changed under the graph lock, and
 * callbacks are made outside the locked blocks.
 */
#include "core/power/npa/names.h"

#include <vector>

#include "core/memory/heap.h"
#include "core/power/npa/event_record.h"

namespace npa {

npa_node_definition alias_node = {.name = "npa_aliased_node_def"};

namespace {

struct Listener {
    Listener* next;
    npa_callback callback;
    void* context;
};

npa_link* names;
npa_link* replaced;  // names with the record that stood for them; their waiters are not told yet
Listener* listeners;

npa_link* find(const char* name) {
    npa_link* link = names;
    while (link != nullptr && !same_name(link->name, name)) link = link->next;
    return link;
}

void push(npa_link*& list, const char* name, npa_resource* resource) {
    npa_link* link = make(framework.links, npa_link{list, nullptr, name, resource});
    if (list != nullptr) list->previous = link;
    list = link;
}

// Waiting and defining share one record per name, so a node that claims a name others already wait
// for takes over the record with its waiters. The caller holds the graph lock, or two threads
// could add the same name twice.
npa_resource* awaited(const char* name) {
    if (npa_link* link = find(name)) return link->resource;
    npa_resource* resource = make(framework.resources, npa_resource{});
    push(names, name, resource);
    return resource;
}

// Returns the listeners to tell: later ones find the name by themselves.
const Listener* replace_record(const char* name, npa_resource* resource) {
    CoreLock lock(framework.graph_lock);
    npa_link* link = find(name);
    if (state_of(link) == NameState::kCreated) {
        const npa_node_definition* node = link->resource->node;
        log(framework.log, "\tFAILED resource \"%s\" already exists.Defined by node %s", name,
            node != nullptr ? node->name : "");
        ERR_FATAL("npa_graph.c", __LINE__, 0, 0, 0);
    }
    if (link == nullptr) {
        push(names, name, resource);
    } else {
        // The old record still carries the waiters, so it moves to `replaced` whole. The link
        // stays in place, with the name pointer it was first given.
        push(replaced, link->name, link->resource);
        link->resource = resource;
    }
    // Listeners are added at the head and never removed, so the caller can walk on from this
    // snapshot without the lock.
    return listeners;
}

npa_link* take_replaced() {
    CoreLock lock(framework.graph_lock);
    npa_link* link = replaced;
    if (link != nullptr) replaced = link->next;
    return link;
}

}  // namespace

NameState state_of(const npa_link* link) {
    if (link == nullptr) return NameState::kUnknown;
    // A created resource has a node as well, so the definition must be looked at before the node.
    if (link->resource->definition != nullptr) return NameState::kCreated;
    if (link->resource->node == &alias_node) return NameState::kAliasPending;
    return link->resource->node != nullptr ? NameState::kDefined : NameState::kAwaited;
}

npa_link* find_name(const char* name) {
    CoreLock lock(framework.graph_lock);
    return find(name);
}

npa_resource* find_created(const char* name) {
    CoreLock lock(framework.graph_lock);
    npa_link* link = find(name);
    return state_of(link) == NameState::kCreated ? link->resource : nullptr;
}

npa_link* first_name() { return names; }

void remove_name(npa_link* link) {
    CoreLock lock(framework.graph_lock);
    (link->previous != nullptr ? link->previous->next : names) = link->next;
    if (link->next != nullptr) link->next->previous = link->previous;
    core_pool_free(&framework.links, link);
}

npa_resource* claim_name(const char* name, npa_node_definition* node) {
    if (length(name) >= kNameSize) ERR_FATAL("npa_graph.c", __LINE__, name, 0, 0);
    CoreLock lock(framework.graph_lock);
    npa_resource* resource = awaited(name);
    if (resource->definition != nullptr || resource->node != nullptr) return nullptr;
    resource->node = node;
    return resource;
}

void link_name(const char* name, npa_resource* resource) {
    const Listener* listener = replace_record(name, resource);
    for (; listener != nullptr; listener = listener->next) {
        tell(listener->callback, listener->context, name);
    }
}

// Calls may nest. With A and B replaced in that order, B is popped first; if its waiter creates a
// node with C, the inner call tells C and then A, and the outer loop finds the list empty.
void tell_waiting() {
    while (npa_link* link = take_replaced()) {
        npa_resource* old = link->resource;
        while (npa_event* waiter = old->waiters) {
            // Copied before the call, since `remove_waiter` frees it. The loop then starts from
            // the head again, so the callback may itself change the list.
            const npa_event told = *waiter;
            remove_waiter(waiter);
            tell(told.callback, told.context, link->name);
        }
        core_pool_free(&framework.resources, old);
        core_pool_free(&framework.links, link);
    }
}

npa_event* add_waiter(npa_resource& resource, const char* name, npa_callback callback,
                      void* context) {
    npa_event* waiter = make(framework.records, npa_event{});
    waiter->name = name;
    waiter->resource = &resource;
    waiter->callback = callback;
    waiter->context = context;
    link_event(resource.waiters, waiter);
    return waiter;
}

void remove_waiter(npa_event* waiter) {
    unlink_event(waiter->resource->waiters, waiter);
    core_pool_free(&framework.records, waiter);
}

}  // namespace npa

using namespace npa;

void npa_resource_available_cb(const char* name, npa_callback callback, void* context) {
    {
        CoreLock lock(framework.graph_lock);
        npa_resource* resource = awaited(name);
        // Test and queueing need one lock: in between, `link_name` could retire the record and
        // `tell_waiting` free it, and the wait would be lost.
        if (resource->definition == nullptr) {
            add_waiter(*resource, "Resource Available Callback", callback, context);
            return;
        }
    }
    tell(callback, context, name);
}

void npa_listen_for_resources(npa_callback callback, void* context) {
    std::vector<const char*, heap::Allocator<const char*>> existing;
    {
        // Collecting and joining share one lock, so a new listener hears of a name once: from the
        // loop below if it was created before, from `link_name` if after.
        CoreLock lock(framework.graph_lock);
        for (const npa_link* link = names; link != nullptr; link = link->next) {
            if (state_of(link) == NameState::kCreated) existing.push_back(link->name);
        }
        listeners = make(framework.list_nodes, Listener{listeners, callback, context});
    }
    for (const char* name : existing) tell(callback, context, name);
}
