// Events: their making, their limits and their end. What they are told: actions.cpp.
#include <iterator>

#include "core/kernel/atomics.h"
#include "core/power/npa/actions.h"
#include "core/power/npa/names.h"

using namespace npa;

namespace {

constexpr const char* kTriggerNames[] = {
    "NPA_TRIGGER_RESERVED_EVENT_0", "NPA_TRIGGER_RESERVED_EVENT_1", "NPA_TRIGGER_RESERVED_EVENT_2",
    "NPA_TRIGGER_CHANGE_EVENT",     "NPA_TRIGGER_WATERMARK_EVENT",  "NPA_TRIGGER_THRESHOLD_EVENT",
};

bool is_custom(std::uint32_t type) { return type >= NPA_TRIGGER_CUSTOM; }

void check(const char* name, std::uint32_t type, npa_callback callback) {
    const bool known = is_custom(type) || type <= NPA_TRIGGER_THRESHOLD_EVENT;
    if (name == nullptr || length(name) >= kNameSize || callback == nullptr || !known) {
        ERR_FATAL("npa_event.c", __LINE__, name, type, callback);
    }
}

// Null, and a line in the log, when the resource can have no events.
npa_resource* resource_for(const char* resource_name, const char* event) {
    npa_resource* resource = find_created(resource_name);
    if (resource == nullptr) {
        log(framework.log, "\tFAILED npa_new_event \"%s\": resource \"%s\" does not exist", event,
            resource_name);
        return nullptr;
    }
    if (is_marker(resource)) {
        log(framework.log, " Can't create event \"%s\" against marker resource \"%s\"", event,
            resource_name);
        return nullptr;
    }
    return resource;
}

npa_event* new_waiter(const char* resource_name, const char* name, npa_callback callback,
                      void* context) {
    CoreLock lock(framework.graph_lock);
    npa_link* link = find_name(resource_name);
    if (link != nullptr && state_of(link) != NameState::kCreated) {
        check(name, NPA_TRIGGER_RESERVED_EVENT_0, callback);
        return add_waiter(*link->resource, name, callback, context);
    }
    log(framework.log, "\tFAILED npa_new_event \"%s\": resource \"%s\" does not exist", name,
        resource_name);
    return nullptr;
}

// What the header counts for an event of that type.
std::uint32_t& count_of(npa_event_header& header, std::uint32_t type) {
    if (is_custom(type)) return header.customs;
    if (type == NPA_TRIGGER_RESERVED_EVENT_1) return header.listener_count;
    if (type == NPA_TRIGGER_RESERVED_EVENT_2) return header.has_posted;
    return header.triggers;
}

npa_event*& list_of(npa_event_header& header, std::uint32_t type) {
    return type == NPA_TRIGGER_RESERVED_EVENT_1 ? header.listeners : header.events;
}

// The event is in its list at once, so that it can be found and destroyed, and hears what is posted
// from now on.
npa_event* add_event(npa_resource* resource, const char* name, std::uint32_t type,
                     npa_callback callback, void* context) {
    npa_event* event = make(framework.records, npa_event{});
    event->type = type;
    event->name = name;
    event->resource = resource;
    event->callback = callback;
    event->context = context;
    if (type == NPA_TRIGGER_WATERMARK_EVENT || type == NPA_TRIGGER_THRESHOLD_EVENT) {
        event->type |= kNpaDisarmed;
    }
    event->live = resource == nullptr;
    if (event->live) return event;

    CoreLock lock(framework.event_lock);
    if (resource->events == nullptr) {
        resource->events = make(framework.records, npa_event_header{});
    }
    npa_event_header& header = *resource->events;
    if (type == NPA_TRIGGER_RESERVED_EVENT_2 && header.has_posted != 0) {
        ERR_FATAL("npa_event.c", __LINE__, resource, event, 0);
    }
    kron_atomic_inc(&count_of(header, type));
    link_event(list_of(header, type), event);
    post(begin_event, event);
    return event;
}

void destroy(npa_event* event) {
    const std::uint32_t type = trigger_of(*event);
    if ((event->type & kNpaDestroyed) != 0) ERR_FATAL("npa_event.c", __LINE__, event, 0, 0);
    event->type |= kNpaDestroyed;
    if (event->resource != nullptr) kron_atomic_dec(&count_of(*event->resource->events, type));
    post(end_event, event);
}

const char* resource_name(const npa_event* event) {
    if (event->resource == nullptr) return "";
    const npa_resource_definition* definition = event->resource->definition;
    return definition != nullptr ? definition->name : "";
}

npa_event* matching(npa_event* event, std::uint32_t mask) {
    while (event != nullptr && ((event->type & mask) == 0 || (event->type & kNpaDestroyed) != 0)) {
        event = event->next;
    }
    return event;
}

npa_event* find_listener(npa_resource& resource, npa_callback callback, void* context) {
    npa_event* event = resource.events != nullptr ? resource.events->listeners : nullptr;
    while (event != nullptr && (event->callback != callback || event->context != context ||
                                (event->type & kNpaDestroyed) != 0)) {
        event = event->next;
    }
    return event;
}

}  // namespace

const char* npa_trigger_type_name(std::uint32_t type) {
    return type < std::size(kTriggerNames) ? kTriggerNames[type] : "unknown event trigger type";
}

npa_event* npa_create_event(const char* resource, const char* name, std::uint32_t type,
                            npa_callback callback, void* context) {
    if (is_custom(type)) return npa_create_custom_event(resource, name, type, callback, context);
    log(framework.log, "npa_create_event (resource: \"%s\") (event: \"%s\") (type: \"%s\")",
        resource, name, npa_trigger_type_name(type));
    if (type == NPA_TRIGGER_RESERVED_EVENT_0) {
        return new_waiter(resource, name, callback, context);
    }
    npa_resource* watched = resource_for(resource, name);
    if (watched == nullptr) return nullptr;
    check(name, type, callback);
    return add_event(watched, name, type, callback, context);
}

npa_event* npa_create_custom_event(const char* resource, const char* name, std::uint32_t mask,
                                   npa_callback callback, void* context) {
    npa_resource* watched = nullptr;
    if (resource != nullptr) {
        watched = resource_for(resource, name);
        if (watched == nullptr) return nullptr;
    }
    check(name, mask, callback);
    npa_event* event = add_event(watched, name, mask, callback, context);
    event->prepared = new_action();
    log(framework.log,
        "npa_create_custom_event (event: 0x%08x) (event_name: \"%s\") (resource: \"%s\")", event,
        name, resource != nullptr ? resource : "");
    return event;
}

void npa_destroy_event_handle(npa_event* event) {
    if (event == nullptr) return;
    log(framework.log, "npa_destroy_event_handle (event: \"%s\") (resource: \"%s\")", event->name,
        resource_name(event));
    const std::uint32_t type = trigger_of(*event);
    if (is_custom(type)) ERR_FATAL("npa_event.c", __LINE__, event, type, 0);
    if (type != NPA_TRIGGER_RESERVED_EVENT_0) return destroy(event);
    CoreLock lock(framework.graph_lock);
    remove_waiter(event);
}

void npa_destroy_custom_event(npa_event* event) {
    if (event == nullptr) return;
    log(framework.log,
        "npa_destroy_custom_event (event: 0x%08x) (event_name: \"%s\") (resource: 0x%08x)", event,
        event->name, event->resource);
    const std::uint32_t type = trigger_of(*event);
    if (!is_custom(type)) ERR_FATAL("npa_event.c", __LINE__, event, type, 0);
    destroy(event);
}

void npa_set_event_watermarks(npa_event* event, std::int32_t high, std::int32_t low) {
    if (event == nullptr || trigger_of(*event) != NPA_TRIGGER_WATERMARK_EVENT) {
        ERR_FATAL("npa_event.c", __LINE__, event, 0, 0);
    }
    post_limits(event, static_cast<std::uint32_t>(low), static_cast<std::uint32_t>(high));
}

void npa_set_event_thresholds(npa_event* event, std::uint32_t low, std::uint32_t high) {
    if (event == nullptr || trigger_of(*event) != NPA_TRIGGER_THRESHOLD_EVENT) {
        ERR_FATAL("npa_event.c", __LINE__, event, 0, 0);
    }
    post_limits(event, low, high);
}

int npa_add_event_listener(const char* resource, npa_callback callback, void* context) {
    const npa_event* event =
        npa_create_event(resource, resource, NPA_TRIGGER_RESERVED_EVENT_1, callback, context);
    return event != nullptr ? 0 : -1;
}

int npa_remove_event_listener(const char* name, npa_callback callback, void* context) {
    npa_resource* resource = find_created(name);
    if (resource == nullptr) return -1;
    npa_event* listener;
    {
        CoreLock lock(framework.event_lock);
        listener = find_listener(*resource, callback, context);
    }
    if (listener == nullptr) return -1;
    npa_destroy_event_handle(listener);
    return 0;
}

npa_event* npa_first_event(npa_resource* resource, std::uint32_t mask) {
    CoreLock lock(framework.event_lock);
    return resource->events != nullptr ? matching(resource->events->events, mask) : nullptr;
}

npa_event* npa_next_event(npa_event* event, std::uint32_t mask) {
    CoreLock lock(framework.event_lock);
    return matching(event->next, mask);
}
