// Events as the framework keeps them.
#pragma once

#include "core/power/npa/events.h"
#include "core/power/npa/framework.h"

struct npa_event {
    npa_event* previous;
    npa_event* next;
    std::uint32_t type;  // the trigger or the custom mask, and the two bits below
    const char* name;
    npa_resource* resource;
    std::uint32_t low;
    std::uint32_t high;
    npa_callback callback;
    void* context;
    struct npa_action* prepared;  // of a custom event
    // Deliveries in a requester's thread, which hold the event where it is.
    std::uint16_t holds;
    bool live;     // it hears what was posted after its creation
    bool leaving;  // to be unlinked when nobody holds it
};
static_assert(sizeof(npa_event) == npa::kRecordSize);

inline constexpr std::uint32_t kNpaDisarmed = 1u << 30;
inline constexpr std::uint32_t kNpaDestroyed = 1u << 31;

struct npa_event_header {
    npa_event* events;     // triggers and custom events
    npa_event* listeners;  // of type 1
    std::uint32_t triggers;
    std::uint32_t listener_count;
    std::uint32_t has_posted;  // an event of type 2 exists
    std::uint32_t customs;
};
static_assert(sizeof(npa_event_header) == 24);

namespace npa {

void link_event(npa_event*& list, npa_event* event);
void unlink_event(npa_event*& list, npa_event* event);

}  // namespace npa
