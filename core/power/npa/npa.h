// Power resources by name: whoever needs a level of something shared (a clock rate, a rail, a
// latency) votes for it, and the resource's driver applies the aggregate of all votes.
//
//     npa_client* vote =
//         npa_create_sync_client("/clk/cpu", "my task", NPA_CLIENT_REQUIRED, 0, nullptr);
//     npa_issue_scalar_request(vote, 800'000);
//     npa_complete_request(vote);
//
// How resources are made: resource.h. Being told about changes: events.h. Reading: query.h.
//
// Names of resources and clients have at most 63 characters. They are kept by address and named in
// the "NPA Log" later, so they must live on. Misuse (null clients, wrong types) is fatal.
#pragma once

#include <cstdint>

struct npa_client;

// One bit each.
enum npa_client_type : std::uint32_t {
    NPA_CLIENT_RESERVED1 = 0x1,
    NPA_CLIENT_RESERVED2 = 0x2,  // the framework's own, which initialises resources
    NPA_CLIENT_CUSTOM1 = 0x4,
    NPA_CLIENT_CUSTOM2 = 0x8,
    NPA_CLIENT_CUSTOM3 = 0x10,
    NPA_CLIENT_CUSTOM4 = 0x20,
    NPA_CLIENT_REQUIRED = 0x40,  // holds also while the processor sleeps
    NPA_CLIENT_ISOCHRONOUS = 0x80,
    NPA_CLIENT_IMPULSE = 0x100,  // has no value: makes the driver look again
    NPA_CLIENT_LIMIT_MAX = 0x200,
    NPA_CLIENT_VECTOR = 0x400,
    NPA_CLIENT_SUPPRESSIBLE = 0x800,  // holds while the processor runs
    NPA_CLIENT_SUPPRESSIBLE_VECTOR = 0x1000,
    NPA_CLIENT_CUSTOM5 = 0x2000,
    NPA_CLIENT_CUSTOM6 = 0x4000,
    NPA_CLIENT_SUPPRESSIBLE2 = 0x8000,
    NPA_CLIENT_SUPPRESSIBLE2_VECTOR = 0x10000,
};

// The name of the type, or null.
const char* npa_client_type_name(std::uint32_t type);

// What all callbacks of the framework look like. `size` counts the bytes behind `data`, or the
// elements where a line says so.
using npa_callback = void (*)(void* context, std::uint32_t event, void* data, std::uint32_t size);

// ---- Waiting for resources that may not exist yet

// Calls back with (context, 0, name, length), at once when the resource exists.
void npa_resource_available_cb(const char* name, npa_callback callback, void* context);
// The same when all of them exist, with (context, 0, names, count). The array must live until then.
void npa_resources_available(const char* const* names, std::uint32_t count, npa_callback callback,
                             void* context);

// ---- Clients

// Null, and a "FAILED" line in the log, when the resource does not exist or refuses the client.
// `value` and `pointer` are for the few resources that ask for them, else 0 and null.
npa_client* npa_create_sync_client(const char* resource, const char* client, std::uint32_t type,
                                   std::uint32_t value, void* pointer);

// Its requests return at once and run in a worker, in their order; after each `callback`, if there
// is one, gets (context, 0, client, 4).
npa_client* npa_create_async_client(const char* resource, const char* client, std::uint32_t type,
                                    npa_callback callback, void* context, std::uint32_t value,
                                    void* pointer);

// Withdraws the vote first. Null is ignored.
void npa_destroy_client(npa_client* client);

// ---- Requests. They return when the driver has applied them. Asking again for the same value
// costs next to nothing.

inline constexpr std::uint32_t kNpaNoLimit = 0xFFFFFFFF;  // as a request: the resource's maximum

void npa_issue_scalar_request(npa_client* client, std::uint32_t value);
void npa_issue_scalar_request_unconditional(npa_client* client, std::uint32_t value);
// Adds to the value asked for; the sum stays within 32 bits.
void npa_modify_request(npa_client* client, std::int32_t delta);
void npa_issue_impulse_request(npa_client* client);
// The words stay the caller's and must stand until the client's next request is through.
void npa_issue_vector_request(npa_client* client, std::uint32_t count, std::uint32_t* vector);
// For a LIMIT_MAX client: caps what the driver is asked for. 0 lifts the cap.
void npa_issue_limit_max_request(npa_client* client, std::uint32_t max);
// Issues what the caller has put into `client->pending` (resource.h).
void npa_issue_internal_request(npa_client* client);

void npa_complete_request(npa_client* client);  // withdraws the vote
void npa_cancel_request(npa_client* client);    // the same, and tells the resource's plugin

// For the client's next request only.
inline constexpr std::uint32_t kNpaFireAndForget = 0x1;  // need not wait for the hardware
inline constexpr std::uint32_t kNpaNextActiveSet = 0x2;  // holds from the next wake-up on
void npa_set_request_attribute(npa_client* client, std::uint32_t attributes);

// Between REQUIRED and SUPPRESSIBLE, or their vector twins, where the resource allows it.
void npa_set_client_type_required(npa_client* client);
void npa_set_client_type_suppressible(npa_client* client);

// ---- Start-up

void npa_init();        // start-up entry `npa`
void npa_timer_init();  // start-up entry `timer_post_init`: defines the marker "/init/timer"

// Whether somebody votes on "/npa/in_stm".
bool npa_in_stm();
