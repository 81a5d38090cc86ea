// Local names for resources of another processor. Requests go through a protocol, a resource such
// as "/protocol/rpm/rpm", whose driver sends them.
#pragma once

#include "core/power/npa/query.h"

struct npa_remote_definition {
    const char* local_name = nullptr;
    const char* remote_name = nullptr;
    const char* protocol = nullptr;
    const npa_plugin* plugin = nullptr;
    npa_driver driver = nullptr;  // one of the two below, or null
    const char* units = nullptr;
    std::uint32_t max = kNpaNoLimit;
    std::uint32_t attributes = 0;
    void* data = nullptr;            // what the protocol wants to know
    npa_resource* handle = nullptr;  // filled in when the resource is created
};

// These only tell how the resource aggregates; the protocol's driver takes their place.
std::uint32_t npa_remote_pass_through(npa_resource*, npa_client*, std::uint32_t state);
std::uint32_t npa_remote_vector(npa_resource*, npa_client*, std::uint32_t state);

// Defined as soon as the protocol exists; then calls back with (context, 0, local name, length).
void npa_remote_define_resource_cb(npa_remote_definition* definition, std::uint32_t initial,
                                   npa_callback callback, void* context);

// The query function of a protocol resource: defines the node that the framework hands in.
std::uint32_t npa_remote_protocol_query(npa_resource* protocol, std::uint32_t id,
                                        npa_query_result* result);
