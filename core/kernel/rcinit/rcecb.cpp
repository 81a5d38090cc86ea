/*
 * Keeps callbacks in one linked list in the order of their registration and runs those whose name
 * matches exactly, case included. Registering appends under the mutex; a run takes the mutex just
 * to step to the next match.
 */
#include "core/kernel/rcinit/rcecb.h"

#include <cstring>

#include "core/kernel/rcinit/named.h"
#include "core/kernel/static_mutex.h"

namespace {

struct Registration {
    const char* name;
    rcecb_callback callback;
    void* context;
    Registration* next;
};

StaticMutex registry_mutex;
Registration* first = nullptr;
// The link that the next registration is written to: `first` while the list is empty, then the
// last one's `next`.
Registration** end = &first;

// The next one of that name from `link` on; registrations are never taken back.
Registration* next_of(Registration* const* link, const char* name) {
    Lock lock(registry_mutex);
    Registration* registration = *link;
    while (registration != nullptr && std::strcmp(registration->name, name) != 0) {
        registration = registration->next;
    }
    return registration;
}

}  // namespace

bool rcecb_register(const char* name, rcecb_callback callback, void* context) {
    auto* registration = make_named<Registration>(name);
    if (registration == nullptr) return false;
    registration->callback = callback;
    registration->context = context;

    Lock lock(registry_mutex);
    *end = registration;
    end = &registration->next;
    return true;
}

void rcecb_run(const char* name) {
    Registration* registration = next_of(&first, name);
    while (registration != nullptr) {
        // The mutex is free here, so a callback may register others; one added under the same name
        // still runs in this pass.
        registration->callback(registration->context);
        registration = next_of(&registration->next, name);
    }
}
