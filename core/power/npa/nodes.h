// Creating nodes.
#pragma once

#include "core/power/npa/names.h"

namespace npa {

// The resource's part of a creation: the driver's first call, or the one after an absence.
void initialise(npa_resource& resource, std::uint32_t state);

// The state that the driver has set; tells the events.
void assign_state(npa_resource& resource, std::uint32_t state);

// Creates the node that waits only because it is disabled. False when it waits for something else.
bool create_disabled_node(npa_node_definition* node);

// The words of a vector resource.
void make_vectors(npa_resource& resource);
void free_vectors(npa_resource& resource);
void adapt_vectors(npa_resource& resource, const npa_plugin* plugin);

}  // namespace npa
