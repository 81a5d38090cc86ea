// What the worker of the event queue does: events are told, and leave their lists, one thing after
// the other.
#pragma once

#include "core/power/npa/event_record.h"

struct npa_action {
    void (*run)(npa_action& action);
    union {
        npa_event* event;
        npa_resource* resource;
    };
    std::uint32_t words[4];
};
static_assert(sizeof(npa_action) == 24);

namespace npa {

int run_action(void* item);  // the handler of the event queue

npa_action* new_action();
void post(void (*run)(npa_action&), npa_event* event);

void begin_event(npa_action& action);  // the event hears what is posted from now on
void end_event(npa_action& action);    // and its record is given back

// Limits count from their turn in the queue on, with the state and headroom of now.
void post_limits(npa_event* event, std::uint32_t low, std::uint32_t high);

// Under the node lock.
void post_state_change(npa_resource& resource, std::uint32_t old_state, std::int32_t old_headroom);

inline std::uint32_t trigger_of(const npa_event& event) {
    return event.type & ~(kNpaDisarmed | kNpaDestroyed);
}

}  // namespace npa
