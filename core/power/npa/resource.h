// For drivers: how a power resource is made.
//
// A resource with one driver function, in whole:
//
//     std::uint32_t set_lamp(npa_resource*, npa_client*, std::uint32_t level) {
//         hw::write32(kLamp, level);
//         return level;  // what is set now
//     }
//     npa_resource_definition lamp = {
//         .name = "/lamp", .units = "level", .max = 7, .plugin = &npa_max_plugin};
//     npa_node_definition node = {
//         .name = "/node/lamp", .driver = set_lamp, .resource_count = 1, .resources = &lamp};
//     npa_define_node(&node, nullptr, nullptr, nullptr);
//
// The definitions stay the driver's and must live on. The driver runs with the node's lock held,
// in the thread of the request. Its first call initialises it: `client->type` is
// NPA_CLIENT_RESERVED2 then.
#pragma once

#include <cstdint>

#include "core/debugtools/ulog/ulog.h"
#include "core/power/coreutils/core_mutex.h"
#include "core/power/npa/npa.h"

struct npa_link;
struct npa_resource;
struct npa_query_result;

// Asked first by every query (query.h); 1 leaves the answer to the framework.
using npa_query_function = std::uint32_t (*)(npa_resource* resource, std::uint32_t id,
                                             npa_query_result* result);
using npa_link_query_function = std::uint32_t (*)(npa_link* link, std::uint32_t id,
                                                  npa_query_result* result);

// How requests are aggregated. `update` returns the new request state; the client's new request is
// `client->next()`, the one that it replaces `client->current()`.
struct npa_plugin {
    std::uint32_t (*update)(npa_resource* resource, npa_client* client);
    std::uint32_t types;  // of client, that it supports
    void (*create)(npa_client* client) = nullptr;
    void (*destroy)(npa_client* client) = nullptr;
    // In place of `create`, not beside it. Not 0: the client is refused.
    int (*create_with_data)(npa_client* client, std::uint32_t value, void* pointer) = nullptr;
    void (*cancel)(npa_client* client) = nullptr;
};

extern const npa_plugin npa_binary_plugin;  // the maximum while anybody asks for something
extern const npa_plugin npa_min_plugin;     // 0 counts as no request
extern const npa_plugin npa_max_plugin;
extern const npa_plugin npa_sum_plugin;
extern const npa_plugin npa_identity_vector_plugin;  // the last request, as it is
extern const npa_plugin npa_always_max_plugin;
extern const npa_plugin npa_no_change_plugin;  // impulses only
extern const npa_plugin npa_or_plugin;
extern const npa_plugin npa_and_plugin;

// ---- Definitions

enum npa_resource_attribute : std::uint32_t {
    kNpaAlwaysCallDriver = 0x1,
    kNpaSingleClient = 0x2,         // at most one client of each type
    kNpaVector = 0x4,               // the state is a vector of `max` words
    kNpaRemote = 0x10,              // forwards its requests to another processor
    kNpaSeparateAggregates = 0x80,  // set by the framework
    kNpaForceDriver = 0x200,        // the next request reaches the driver, changed or not
    kNpaTypeChange = 0x800,         // clients may turn from required to suppressible and back
    kNpaDriverEvents = 0x1000,      // custom events around each driver call (events.h)
    kNpaImpulseForces = 0x2000,     // an impulse always reaches the driver
};

struct npa_resource_definition {
    const char* name = nullptr;
    const char* units = nullptr;
    std::uint32_t max = 0;  // `kNpaNoLimit`, or the length of a vector
    const npa_plugin* plugin = nullptr;
    std::uint32_t attributes = 0;
    void* data = nullptr;  // the driver's
    npa_query_function query = nullptr;
    npa_link_query_function link_query = nullptr;
    npa_resource* handle = nullptr;  // filled in when the node is created
};
static_assert(sizeof(npa_resource_definition) == 36);

inline constexpr std::uint32_t kNpaNoClient = 0x7FFFFFFF;  // only wait for the resource

struct npa_node_dependency {
    const char* name = nullptr;
    std::uint32_t client_type = kNpaNoClient;
    npa_client* handle = nullptr;  // filled in when the node is created
};
static_assert(sizeof(npa_node_dependency) == 12);

// The state that is set now.
using npa_driver = std::uint32_t (*)(npa_resource* resource, npa_client* client,
                                     std::uint32_t state);

inline constexpr std::uint32_t kNpaNodeNoLock = 0x1;

struct npa_node_definition {
    const char* name = nullptr;
    npa_driver driver = nullptr;
    std::uint32_t attributes = 0;
    void* data = nullptr;  // the driver's
    std::uint32_t dependency_count = 0;
    npa_node_dependency* dependencies = nullptr;
    std::uint32_t resource_count = 0;
    npa_resource_definition* resources = nullptr;
};
static_assert(sizeof(npa_node_definition) == 32);

// A driver for resources whose state somebody else reads: sets what is asked for.
std::uint32_t npa_take_state(npa_resource* resource, npa_client* client, std::uint32_t state);

// Creates the node as soon as all its dependencies exist, then calls back with (context, 0, node
// name, length). `initial` has a state for each resource; null: 0.
void npa_define_node(npa_node_definition* node, const std::uint32_t* initial, npa_callback callback,
                     void* context);

// `alias` means the same resource as soon as that exists; called back with the alias.
void npa_alias_resource(const char* resource, const char* alias, npa_callback callback,
                        void* context);

// A name that can be waited for, and nothing else.
void npa_define_marker(const char* name);
void npa_define_marker_with_attributes(const char* name, std::uint32_t attributes);  // 8, or fatal

// For code that comes and goes. `npa_enable_node` copies the definition at its first call. While
// the node is disabled, requests wait: the thread that disables it must enable it again.
void npa_enable_node(const npa_node_definition* node, const std::uint32_t* initial);
void npa_disable_node(const npa_node_definition* node);

// The end of everything: destroys all resources with their clients and events. Nobody may use the
// framework meanwhile, and no event may be on its way. A name that is not created is fatal.
void npa_destroy_graph();

// Calls back for every created name, those that exist already at once: (context, 0, name, length).
void npa_listen_for_resources(npa_callback callback, void* context);

// Aggregates by another rule from now on; null: by the definition's own.
void npa_change_resource_plugin(const char* resource, const npa_plugin* plugin);

// ---- Inside drivers

struct npa_request {
    std::uint32_t value = 0;  // the state, or the number of words
    std::uint32_t* vector = nullptr;
};

struct npa_client {
    npa_client* previous;  // of the same resource; the newest comes first
    npa_client* following;
    const char* name;
    const char* resource_name;
    npa_resource* resource;
    void* plugin_data;
    std::uint32_t type;
    npa_request work[2];
    npa_request pending;  // the last request issued, perhaps not processed yet
    std::uint16_t index;  // of the current work slot
    std::uint16_t fresh;  // the next request is processed even if it changes nothing
    std::uint32_t sequence;
    struct npa_async* async;
    ULogHandle log;
    std::uint32_t attributes;  // of the request under way
    void (*issue)(npa_client* client, bool always);
    std::uint32_t create_value;  // as the creation gave it

    npa_request& current() { return work[index]; }
    npa_request& next() { return work[index ^ 1]; }
};
static_assert(sizeof(npa_client) == 80);

inline constexpr std::uint32_t kNpaTypeChanged = 0x4;  // request attribute: the type is new
inline constexpr std::uint32_t kNpaCompletion = 0x10;  // request attribute

struct npa_resource {
    npa_resource_definition* definition;
    npa_node_definition* node;
    std::uint32_t index;  // within the node
    npa_client* clients;
    union {
        struct npa_event_header* events;  // of a created resource
        struct npa_event* waiters;        // of a name that does not exist yet
    };
    const npa_plugin* plugin;
    std::uint32_t request_state;  // what the plugin computed
    std::uint32_t active_state;   // what the driver set

    // Aggregates by client type; a plugin of one's own may use them as it likes.
    std::uint32_t required;
    std::uint32_t suppressible;
    std::uint32_t suppressible2;
    std::uint32_t semi_active;  // required and suppressible together
    std::uint32_t counts[3];

    std::uint32_t* state_vector;
    std::uint32_t* required_vector;
    std::uint32_t* suppressible_vector;
    std::uint32_t* suppressible2_vector;
    std::uint32_t* semi_active_vector;

    std::uint32_t active_max;      // lowered by limits
    std::int32_t active_headroom;  // request state minus active max
    core_mutex* node_lock;
    core_mutex* event_lock;
    struct npa_internal* internal;
    std::uint32_t sequence;
    ULogHandle log;
};

// Takes the lock that requests on the resource take.
void npa_resource_lock(npa_resource* resource);
int npa_resource_trylock(npa_resource* resource);  // 0 when taken
void npa_resource_unlock(npa_resource* resource);

// For a state that changes without a request. Above the active maximum it is fatal.
void npa_assign_resource_state(npa_resource* resource, std::uint32_t state);

inline std::uint32_t npa_resource_attributes(const npa_resource* resource) {
    return resource->definition->attributes;
}
inline bool npa_resource_has_attributes(const npa_resource* resource, std::uint32_t bits) {
    return (resource->definition->attributes & bits) != 0;
}
inline void npa_resource_set_attributes(npa_resource* resource, std::uint32_t bits) {
    resource->definition->attributes |= bits;
}
inline void npa_resource_clear_attributes(npa_resource* resource, std::uint32_t bits) {
    resource->definition->attributes &= ~bits;
}

// Forward a request to the two clients that the node has on a resource it depends on: a required
// request through the one, any other through the other. `current` is the driver's client.
void npa_issue_dependency_request(npa_client* current, npa_client* required,
                                  std::uint32_t required_value, npa_client* suppressible,
                                  std::uint32_t suppressible_value);
void npa_issue_dependency_vector_request(npa_client* current, npa_client* required,
                                         std::uint32_t required_count,
                                         std::uint32_t* required_vector, npa_client* suppressible,
                                         std::uint32_t suppressible_count,
                                         std::uint32_t* suppressible_vector);

// ---- Logs

// Moves the resource with that name, and the clients that log where it does, to another log; a name
// that ends in "/..." stands for all that begin so. -1 for a bad argument.
int npa_log_by_handle(ULogHandle log, const char* name);
