/*
 * Carries news from resources to events through one queue. The posting functions fill an action
 * with a handler and up to four words and send it; `run_action` then calls the handler on the
 * worker. An event's beginning, its limits, what it is told and its end all take their turn there,
 * so their order is that of posting. `npa_dispatch_custom_events` is the exception: it calls back
 * directly from its caller and protects the records it visits by counting holds.
 */
#include "core/power/npa/actions.h"

#include <utility>

#include "core/memory/heap.h"

using namespace npa;

namespace {

// Pointers travel in the 32-bit words of an action. This needs pointers of 4 bytes, which the
// asserted size of `npa_action` implies.
std::uint32_t word(const void* pointer) { return reinterpret_cast<std::uintptr_t>(pointer); }
void* pointer(std::uint32_t word) { return reinterpret_cast<void*>(std::uintptr_t{word}); }

void send(npa_action* action) {
    const int result = core_object_queue_post(framework.events, action);
    if (result != 0) ERR_FATAL("npa_event.c", __LINE__, action, result, 0);
}

// The callbacks are called only from here. An event hears nothing before `begin_event` has made it
// live, nor once it is marked destroyed, even while its record is still in a list.
void deliver(const npa_event& event, std::uint32_t type, void* payload, std::uint32_t size) {
    if (!event.live || (event.type & kNpaDestroyed) != 0) return;
    event.callback(event.context, type, payload, size);
}

// Only the worker takes events out of their lists, so it needs no lock to go through them.
void tell_listeners(npa_event* about) {
    for (npa_event* each = about->resource->events->listeners; each != nullptr; each = each->next) {
        deliver(*each, kNpaEventListChanged, about, sizeof *about);
    }
}

// Relies on the change, watermark and threshold triggers being neighbours in their enumeration.
bool listeners_care(const npa_event& event) {
    const std::uint32_t trigger = trigger_of(event);
    return event.resource != nullptr && trigger >= NPA_TRIGGER_CHANGE_EVENT &&
           trigger <= NPA_TRIGGER_THRESHOLD_EVENT;
}

// ---- Which of the events of a change are told

constexpr std::uint32_t kNothing = 0;

struct Change {
    std::uint32_t old_state, state;
    std::int32_t old_headroom, headroom;
};

// Tells a crossing, not a position. With a high mark of 10, headroom going from 8 to 10 is told
// and from 10 to 12 is not; with a low mark of 3, going from 5 to 3 is told. Headroom is compared
// as signed because it can be negative.
std::uint32_t crossed_watermark(const npa_event& event, const Change& change) {
    const auto low = static_cast<std::int32_t>(event.low);
    const auto high = static_cast<std::int32_t>(event.high);
    if (change.old_headroom < high && high <= change.headroom) return kNpaEventHighWatermark;
    if (change.headroom <= low && low < change.old_headroom) return kNpaEventLowWatermark;
    return kNothing;
}

// Both limits belong to the range. With 10 and 20, going from 20 to 21 is above, from 25 to 20 is
// between, and from 15 to 20 is nothing. A jump over the whole range, from 5 to 25, is told as
// above only, because the two outer cases are tested first.
std::uint32_t crossed_threshold(const npa_event& event, const Change& change) {
    const auto inside = [&](std::uint32_t state) {
        return event.low <= state && state <= event.high;
    };
    if (change.state < event.low && event.low <= change.old_state) return kNpaEventBelowThresholds;
    if (change.old_state <= event.high && event.high < change.state) {
        return kNpaEventAboveThresholds;
    }
    if (inside(change.state) && !inside(change.old_state)) return kNpaEventBetweenThresholds;
    return kNothing;
}

std::uint32_t told(const npa_event& event, const Change& change) {
    // The raw type is compared, not `trigger_of`, so that disarmed events fall through to the
    // default.
    switch (event.type) {  // a disarmed event has a bit more
        case NPA_TRIGGER_CHANGE_EVENT:
            return change.state != change.old_state ? kNpaEventChanged : kNothing;
        case NPA_TRIGGER_WATERMARK_EVENT:
            return crossed_watermark(event, change);
        case NPA_TRIGGER_THRESHOLD_EVENT:
            return crossed_threshold(event, change);
        default:
            return kNothing;
    }
}

void tell_change(npa_action& action) {
    const npa_resource& resource = *action.resource;
    // The order of the words is the one `post_state_change` fills in.
    const Change change{action.words[0], action.words[1],
                        static_cast<std::int32_t>(action.words[2]),
                        static_cast<std::int32_t>(action.words[3])};
    for (npa_event* event = resource.events->events; event != nullptr; event = event->next) {
        const std::uint32_t type = told(*event, change);
        npa_event_state payload{resource.definition->name, change.state, change.headroom};
        if (type != kNothing) deliver(*event, type, &payload, sizeof payload);
    }
}

// ---- Limits

std::uint32_t first_verdict(const npa_event& event, std::uint32_t state, std::int32_t headroom) {
    // New limits are judged by where things stand, as there is no old value to cross from. A
    // headroom exactly on a mark yields nothing here, while a threshold event gets a verdict in
    // each case.
    if (trigger_of(event) == NPA_TRIGGER_WATERMARK_EVENT) {
        if (headroom < static_cast<std::int32_t>(event.low)) return kNpaEventLowWatermark;
        return headroom > static_cast<std::int32_t>(event.high) ? kNpaEventHighWatermark : kNothing;
    }
    if (state < event.low) return kNpaEventBelowThresholds;
    return state > event.high ? kNpaEventAboveThresholds : kNpaEventBetweenThresholds;
}

// Watermarks are compared as signed: a low mark of 0xFFFFFFFF is -1 and in order below a high mark
// of 5. For thresholds the same pair is out of order.
bool in_order(const npa_event& event) {
    if (trigger_of(event) == NPA_TRIGGER_THRESHOLD_EVENT) return event.low <= event.high;
    return static_cast<std::int32_t>(event.low) <= static_cast<std::int32_t>(event.high);
}

void set_limits(npa_action& action) {
    npa_event& event = *action.event;
    event.low = action.words[0];
    event.high = action.words[1];
    // Disarmed first, so limits that are out of order leave the event without news of changes
    // until a sound pair arrives.
    event.type |= kNpaDisarmed;
    if (!in_order(event)) return;
    event.type &= ~kNpaDisarmed;
    const auto headroom = static_cast<std::int32_t>(action.words[3]);
    npa_event_state payload{event.resource->definition->name, action.words[2], headroom};
    const std::uint32_t type = first_verdict(event, action.words[2], headroom);
    if (type != kNothing) deliver(event, type, &payload, sizeof payload);
    tell_listeners(&event);
}

// ---- What is posted to events

void tell_posted(npa_action& action) {
    const bool has_value = action.words[0] != 0;
    deliver(*action.event, kNpaEventPosted, has_value ? &action.words[1] : nullptr,
            has_value ? sizeof(std::uint32_t) : 0);
}

void tell_custom(const npa_event& event, std::uint32_t type, void* payload) {
    if ((event.type & type) != 0) deliver(event, type, payload, sizeof payload);
}

void tell_custom_event(npa_action& action) {
    tell_custom(*action.event, action.words[0], pointer(action.words[1]));
}

void tell_prepared_event(npa_action& action) {
    // Refilled here, on the worker and before the callback, so the next prepared post finds an
    // action and need not allocate one.
    if (action.event->prepared == nullptr) action.event->prepared = new_action();
    tell_custom_event(action);
}

void tell_custom_events(npa_action& action) {
    // The resource may have no event header yet; `npa_post_custom_events` does not look before
    // posting.
    npa_event* event =
        action.resource->events != nullptr ? action.resource->events->events : nullptr;
    for (; event != nullptr; event = event->next) {
        tell_custom(*event, action.words[0], pointer(action.words[1]));
    }
}

// The next event that takes the type, held; the one before is let go. One that is destroyed is
// never held anew: its end is posted whenever the last hold goes.
npa_event* hold_next(npa_resource& resource, npa_event* before, std::uint32_t type) {
    // The lock covers only the step to the next event, not the callback. The hold on `before`
    // keeps its record in the list meanwhile, so its `next` can still be followed.
    CoreLock lock(framework.event_lock);
    npa_event* event = before != nullptr ? before->next : resource.events->events;
    while (event != nullptr && ((event->type & type) == 0 || (event->type & kNpaDestroyed) != 0)) {
        event = event->next;
    }
    if (event != nullptr) ++event->holds;
    // The end was put off while the event was held; the last hold to go posts it again.
    if (before != nullptr && --before->holds == 0 && before->leaving) post(end_event, before);
    return event;
}

}  // namespace

int npa::run_action(void* item) {
    auto* action = static_cast<npa_action*>(item);
    action->run(*action);
    return 0;
}

// Never null, so callers do not check; the action comes zeroed.
npa_action* npa::new_action() {
    auto* action = static_cast<npa_action*>(heap::calloc(1, sizeof(npa_action)));
    if (action == nullptr) ERR_FATAL("npa_event.c", __LINE__, 0, 0, 0);
    return action;
}

void npa::post(void (*run)(npa_action&), npa_event* event) {
    npa_action* action = new_action();
    action->run = run;
    action->event = event;
    send(action);
}

void npa::begin_event(npa_action& action) {
    npa_event* event = action.event;
    event->live = true;
    // Watermark and threshold events are not announced here but by `set_limits`, once their limits
    // are in order.
    if (trigger_of(*event) == NPA_TRIGGER_CHANGE_EVENT) tell_listeners(event);
    if (trigger_of(*event) != NPA_TRIGGER_RESERVED_EVENT_1) return;
    // A new listener first hears of the events that are already live.
    for (npa_event* each = event->resource->events->events; each != nullptr; each = each->next) {
        if (each->live) deliver(*event, kNpaEventListChanged, each, sizeof *each);
    }
}

// Can run twice for one event. If a dispatch still holds the record, the first run only sets
// `leaving`, and the last hold posts the second, which unlinks and frees it. `leaving` also keeps
// the listeners from being told twice.
void npa::end_event(npa_action& action) {
    npa_event* event = action.event;
    if (!event->leaving && listeners_care(*event)) tell_listeners(event);
    if (event->resource != nullptr) {
        CoreLock lock(framework.event_lock);
        event->leaving = event->holds != 0;
        if (event->leaving) return;
        npa_event_header& header = *event->resource->events;
        const bool listens = trigger_of(*event) == NPA_TRIGGER_RESERVED_EVENT_1;
        unlink_event(listens ? header.listeners : header.events, event);
    }
    heap::free(event->prepared);
    core_pool_free(&framework.records, event);
}

void npa::post_limits(npa_event* event, std::uint32_t low, std::uint32_t high) {
    npa_action* action = new_action();
    // Held across both reading the state and sending. State changes are posted under the same
    // lock, so each one is either already in these values or comes after them in the queue; none
    // is missed or counted twice.
    CoreLock lock(event->resource->node_lock);
    *action = {set_limits,
               {event},
               {low, high, event->resource->active_state,
                static_cast<std::uint32_t>(event->resource->active_headroom)}};
    send(action);
}

void npa::post_state_change(npa_resource& resource, std::uint32_t old_state,
                            std::int32_t old_headroom) {
    // Spares the allocation when no event could be interested.
    if (resource.events == nullptr || resource.events->triggers == 0) return;
    npa_action* action = new_action();
    action->run = tell_change;
    action->resource = &resource;
    action->words[0] = old_state;
    action->words[1] = resource.active_state;
    action->words[2] = static_cast<std::uint32_t>(old_headroom);
    action->words[3] = static_cast<std::uint32_t>(resource.active_headroom);
    send(action);
}

// New events go in front, so `previous` is not set and must already be null: `unlink_event` takes
// a null there to mean the head of the list.
void npa::link_event(npa_event*& list, npa_event* event) {
    event->next = list;
    if (list != nullptr) list->previous = event;
    list = event;
}

void npa::unlink_event(npa_event*& list, npa_event* event) {
    (event->previous != nullptr ? event->previous->next : list) = event->next;
    if (event->next != nullptr) event->next->previous = event->previous;
}

void npa_post_event(npa_event* event, bool has_value, std::uint32_t value) {
    if (event == nullptr || trigger_of(*event) != NPA_TRIGGER_RESERVED_EVENT_2) {
        ERR_FATAL("npa_event.c", __LINE__, event, 0, 0);
    }
    npa_action* action = new_action();
    *action = {tell_posted, {event}, {has_value, value}};
    send(action);
}

void npa_post_custom_event(npa_event* event, std::uint32_t type, void* payload) {
    npa_action* action = new_action();
    *action = {tell_custom_event, {event}, {type, word(payload)}};
    send(action);
}

void npa_post_prepared_event(npa_event* event, std::uint32_t type, void* payload) {
    // Taken out at once, so a second post before the worker has refilled it gets an action of its
    // own.
    npa_action* action = std::exchange(event->prepared, nullptr);
    if (action == nullptr) action = new_action();
    *action = {tell_prepared_event, {event}, {type, word(payload)}};
    send(action);
}

void npa_post_custom_events(npa_resource* resource, std::uint32_t type, void* payload) {
    npa_action* action = new_action();
    action->run = tell_custom_events;
    action->resource = resource;
    action->words[0] = type;
    action->words[1] = word(payload);
    send(action);
}

void npa_dispatch_custom_events(npa_resource* resource, std::uint32_t type, void* payload) {
    log(resource->log, "npa_dispatch_custom_events (resource: \"%s\") (event_type: 0x%08x)",
        resource->definition->name, type);
    if (resource->events == nullptr || resource->events->customs == 0) return;
    // The callbacks have run by the time this returns, in contrast to the posting functions. Each
    // step holds the next event before letting go of the last.
    npa_event* event = hold_next(*resource, nullptr, type);
    while (event != nullptr) {
        deliver(*event, type, payload, sizeof payload);
        event = hold_next(*resource, event, type);
    }
}
