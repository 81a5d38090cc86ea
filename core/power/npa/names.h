// The names of the graph. Each leads to a record; what that holds tells the state of the name.
#pragma once

#include "core/power/npa/framework.h"

struct npa_link {
    npa_link* next;
    npa_link* previous;
    const char* name;
    npa_resource* resource;
};
static_assert(sizeof(npa_link) == 16);

namespace npa {

enum class NameState {
    kUnknown,
    kAwaited,       // somebody waits for it; nobody has defined it
    kDefined,       // its node waits for dependencies
    kAliasPending,  // it will be another name of a resource that does not exist yet
    kCreated,
};
NameState state_of(const npa_link* link);  // null: unknown

npa_link* find_name(const char* name);         // null when unknown
npa_resource* find_created(const char* name);  // null when not created
inline bool is_created(const char* name) { return find_created(name) != nullptr; }
npa_link* first_name();  // the newest
void remove_name(npa_link* link);

// The record that stands for the name until it is created, with `node` in it. Null when somebody
// has defined the name already.
npa_resource* claim_name(const char* name, npa_node_definition* node);
extern npa_node_definition alias_node;  // as `node`: the name will be an alias

// The name is created now. Those who wait for it are told by `tell_waiting`.
void link_name(const char* name, npa_resource* resource);
void tell_waiting();

// A wait on a name that is not created, by a callback and its context.
npa_event* add_waiter(npa_resource& awaited, const char* event, npa_callback callback,
                      void* context);
void remove_waiter(npa_event* waiter);

// A name that can be waited for only.
bool is_marker(const npa_resource* resource);

}  // namespace npa
