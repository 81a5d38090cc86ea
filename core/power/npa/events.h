// Being called when a resource changes. The callbacks run in a worker, one at a time, in the order
// of the changes; a new event may miss the change that is made right after its creation.
#pragma once

#include <cstdint>

#include "core/power/npa/resource.h"

struct npa_event;

enum npa_trigger_type : std::uint32_t {
    NPA_TRIGGER_RESERVED_EVENT_0 = 0,  // waits for a name
    NPA_TRIGGER_RESERVED_EVENT_1 = 1,  // is told about other events of the resource
    NPA_TRIGGER_RESERVED_EVENT_2 = 2,  // gets what is posted to it; one a resource
    NPA_TRIGGER_CHANGE_EVENT = 3,
    NPA_TRIGGER_WATERMARK_EVENT = 4,  // of the headroom; silent until its marks are set
    NPA_TRIGGER_THRESHOLD_EVENT = 5,  // of the state; likewise
    NPA_TRIGGER_CUSTOM = 16,          // from here on a mask of custom events
};
const char* npa_trigger_type_name(std::uint32_t type);

// What a callback is told: (context, one of these or a custom event, payload, its size).
enum npa_event_type : std::uint32_t {
    kNpaEventListChanged = 1,  // payload: the npa_event created or destroyed
    kNpaEventPosted = 2,       // payload: the word posted, or null
    kNpaEventHighWatermark = 3,
    kNpaEventLowWatermark = 4,
    kNpaEventChanged = 5,
    kNpaEventBelowThresholds = 6,
    kNpaEventBetweenThresholds = 7,
    kNpaEventAboveThresholds = 8,
};
struct npa_event_state {  // payload of 3 to 8
    const char* resource_name;
    std::uint32_t state;
    std::int32_t headroom;  // request state minus active max
};
static_assert(sizeof(npa_event_state) == 12);

// Custom events around each driver call of a resource with the attribute `kNpaDriverEvents`; they
// are delivered in the requester's thread with the resource locked.
inline constexpr std::uint32_t kNpaPreChange = 0x100;
inline constexpr std::uint32_t kNpaPostChange = 0x200;
struct npa_driver_event {
    const char* resource_name;
    std::uint32_t from;
    std::uint32_t to;
    std::uint32_t reserved;
};

// Null when the resource does not exist or is a marker. `type`: a trigger, or a custom mask.
npa_event* npa_create_event(const char* resource, const char* event, std::uint32_t type,
                            npa_callback callback, void* context);
// Without a resource (null) it gets only what is posted to itself.
npa_event* npa_create_custom_event(const char* resource, const char* event, std::uint32_t mask,
                                   npa_callback callback, void* context);
// Nothing further is delivered. Callable from the event's own callback; null is ignored.
void npa_destroy_event_handle(npa_event* event);  // trigger events
void npa_destroy_custom_event(npa_event* event);

// Limits with high below low silence the event.
void npa_set_event_watermarks(npa_event* event, std::int32_t high, std::int32_t low);
void npa_set_event_thresholds(npa_event* event, std::uint32_t low, std::uint32_t high);

void npa_post_event(npa_event* event, bool has_value, std::uint32_t value);
// The payload is handed on by address.
void npa_post_custom_event(npa_event* event, std::uint32_t type, void* payload);
void npa_post_custom_events(npa_resource* resource, std::uint32_t type, void* payload);
// Posts the record that the custom event keeps ready, as long as it is there.
void npa_post_prepared_event(npa_event* event, std::uint32_t type, void* payload);
// In the caller's thread, before it returns.
void npa_dispatch_custom_events(npa_resource* resource, std::uint32_t type, void* payload);

// Told about every event that others create or destroy on the resource. 0, or -1: no resource.
int npa_add_event_listener(const char* resource, npa_callback callback, void* context);
int npa_remove_event_listener(const char* resource, npa_callback callback, void* context);

// Events whose type shares a bit with the mask; null after the last.
npa_event* npa_first_event(npa_resource* resource, std::uint32_t mask);
npa_event* npa_next_event(npa_event* event, std::uint32_t mask);
