// What a client holds: its own handles, and the firmware's objects behind them.
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/os/system.h"
#include "m2m/m2mb/rm/clients.h"

namespace {

using Client = M2MB_RM_CLIENT_T;
using rm::Handle;
using rm::HandleKind;

struct FreeHandle {
    void operator()(Handle* handle) const {
        while (rm::Event* event = handle->kept) {
            handle->kept = event->next;
            m2mb_os_free(event);
        }
        m2mb_os_free(handle);
    }
};
using HandlePtr = std::unique_ptr<Handle, FreeHandle>;

// With the mutex held. The place of the first one that `matches`, or the end of the list.
template <typename Matches>
Handle** place_of(Client& client, std::uint32_t family, Matches matches) {
    Handle** place = &client.handles;
    while (*place != nullptr && !((*place)->family == family && matches(**place))) {
        place = &(*place)->older;
    }
    return place;
}

Handle** by_user(Client& client, std::uint32_t family, std::uint32_t user) {
    return place_of(client, family, [=](const Handle& one) { return one.user == user; });
}

Handle** by_internal(Client& client, std::uint32_t family, std::uint32_t internal) {
    return place_of(client, family, [=](const Handle& one) { return one.internal == internal; });
}

// Null for one that is being closed, too.
Handle* usable(Client& client, const HandleKind& kind, std::uint32_t user) {
    Handle* handle = *by_user(client, kind.family, user);
    return handle != nullptr && handle->kind == &kind && !handle->is_closing ? handle : nullptr;
}

HandlePtr take_out(Handle** place) {
    Handle* handle = *place;
    if (handle != nullptr) *place = handle->older;
    return HandlePtr(handle);
}

bool add(Client& client, std::uint32_t family, const HandleKind* kind, std::uint32_t user,
         std::uint32_t internal) {
    if (*by_user(client, family, user) != nullptr) return false;
    if (!os::module_may_keep(rm::count_handles(client.module))) return false;
    auto handle = m2mb::make<Handle>();
    if (handle == nullptr) return false;
    static std::uint32_t last_number;
    if (++last_number == 0) ++last_number;
    *handle = {.older = client.handles,
               .kind = kind,
               .user = user,
               .internal = internal,
               .number = last_number,
               .family = static_cast<std::uint8_t>(family)};
    client.handles = handle.release();
    return true;
}

// With the mutex held.
bool may_have_more(const Client& client, const HandleKind& kind) {
    const rm::Held held = rm::count_handles(client.module, kind);
    return kind.places.has_room(held.by_module, held.by_all);
}

HandlePtr take_newest(Client& client) {
    const m2mb::Lock lock(rm::clients_mutex);
    return take_out(&client.handles);
}

}  // namespace

// They are taken out one by one: to release one may need a while, and other locks.
void m2mb_rm_handle_destroyAll(Client& client) {
    while (const HandlePtr handle = take_newest(client)) {
        const M2MB_RM_FAMILY_T* row = rm::row(handle->family);
        if (handle->kind != nullptr) {
            handle->kind->release(handle->internal);
        } else if (row != nullptr && row->release != nullptr) {
            row->release(handle->internal);
        }
    }
}

int m2mb_rm_handle_add(Client* client, std::uint32_t family, std::uint32_t internal,
                       std::uint32_t user) {
    const m2mb::Lock lock(rm::clients_mutex);
    return *by_internal(*client, family, internal) == nullptr &&
           add(*client, family, nullptr, user, internal);
}

std::uint32_t m2mb_rm_handle_get(Client* client, std::uint32_t family, std::uint32_t direction,
                                 std::uint32_t handle) {
    const m2mb::Lock lock(rm::clients_mutex);
    if (direction == M2MB_RM_TO_INTERNAL) {
        const Handle* found = *by_user(*client, family, handle);
        return found != nullptr ? found->internal : 0;
    }
    if (direction != M2MB_RM_TO_USER) return 0;
    const Handle* found = *by_internal(*client, family, handle);
    return found != nullptr ? found->user : 0;
}

int m2mb_rm_handle_remove(Client* client, std::uint32_t family, std::uint32_t key,
                          std::uint32_t handle) {
    const m2mb::Lock lock(rm::clients_mutex);
    if (key == M2MB_RM_BY_USER) return take_out(by_user(*client, family, handle)) != nullptr;
    return key == M2MB_RM_BY_INTERNAL && take_out(by_internal(*client, family, handle)) != nullptr;
}

namespace rm {

void keep_event(m2mb::Ptr<Event> event) {
    const m2mb::Lock lock(clients_mutex);
    const M2MB_RM_SUPP_MESSAGE_T& message = event->message;
    Handle* handle = *by_internal(*message.client, event->family, message.handle);
    if (handle == nullptr) return;
    Event** place = &handle->kept;
    while (*place != nullptr && (*place)->message.event != message.event) place = &(*place)->next;
    const m2mb::Ptr<Event> replaced(*place);
    event->next = replaced != nullptr ? replaced->next : nullptr;
    *place = event.release();
}

std::uint32_t handle_number(Client* client, std::uint32_t family, std::uint32_t internal) {
    const m2mb::Lock lock(clients_mutex);
    const Handle* handle = is_live(client) ? client->handles : nullptr;
    while (handle != nullptr && !(handle->internal == internal &&
                                  (family == M2MB_FAMILIES || handle->family == family))) {
        handle = handle->older;
    }
    return handle != nullptr ? handle->number : 0;
}

bool adopt_handle(Client* client, const HandleKind& kind, std::uint32_t user,
                  std::uint32_t internal) {
    {
        const m2mb::Lock lock(clients_mutex);
        // Another task of the module may have closed one at this address and not yet forgotten it.
        take_out(place_of(*client, kind.family, [&](const Handle& one) {
            return one.kind == &kind && one.internal == internal;
        }));
        if (!may_have_more(*client, kind) || !add(*client, kind.family, &kind, user, internal)) {
            return false;
        }
    }
    claim_waiting(*client, kind.family, internal);
    return true;
}

bool has_room(const Client* client, const HandleKind& kind) {
    const m2mb::Lock lock(clients_mutex);
    return may_have_more(*client, kind);
}

std::uint32_t handles_of_module(const Client* client) {
    const m2mb::Lock lock(clients_mutex);
    return count_handles(client->module);
}

std::uint32_t find_handle(Client* client, const HandleKind& kind, std::uint32_t user) {
    const m2mb::Lock lock(clients_mutex);
    const Handle* handle = usable(*client, kind, user);
    return handle != nullptr ? handle->internal : 0;
}

std::uint32_t begin_closing(Client* client, const HandleKind& kind, std::uint32_t user) {
    const m2mb::Lock lock(clients_mutex);
    Handle* handle = usable(*client, kind, user);
    if (handle == nullptr) return 0;
    handle->is_closing = true;
    return handle->internal;
}

void end_closing(Client* client, const HandleKind& kind, std::uint32_t user, bool is_closed) {
    const m2mb::Lock lock(clients_mutex);
    if (is_closed) withdraw_posted(*client, kind.family, user);
    Handle** place = by_user(*client, kind.family, user);
    if (*place == nullptr || !(*place)->is_closing) return;
    (*place)->is_closing = false;
    if (is_closed) take_out(place);
}

}  // namespace rm
