// Between the sources of this component: the clients, and who else knows of them.
#pragma once

#include <cstdint>

#include "m2m/m2mb/list/list.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/rm/rm.h"

struct M2MB_RM_PAIR_T {
    std::uint32_t one, other;
};

namespace rm {

// An event on its way. Its data follows, and what that points to.
struct Event {
    Event* next;  // in the list that it is in
    // Without a function the event goes as an M2MB_RM_IND_T. With one, the family is M2MB_FAMILIES.
    M2MB_RM_SUPP_MESSAGE_T message;
    std::uint32_t family;
    std::uint32_t owner;   // see Place
    std::uint32_t handle;  // the number of the handle that it is for; 0: there was none yet
    std::uint32_t room;    // bytes, with all that follows
    std::uint16_t run;
    bool is_kept;

    void* data() { return message.size != 0 ? this + 1 : nullptr; }
};

struct Handle {
    Handle* older;
    const HandleKind* kind;  // null: the family's row releases it
    std::uint32_t user, internal;
    std::uint32_t number;  // never used again, unlike both addresses
    std::uint8_t family;
    bool is_closing = false;
    Event* kept = nullptr;  // one of each event
};

// Until the next one of that number, or the handle's end.
void keep_event(m2mb::Ptr<Event> event);
// The events that an object has sent during its init are its new handle's, and not those of a later
// one at the same address.
void claim_waiting(M2MB_RM_CLIENT_T& client, std::uint32_t family, std::uint32_t internal);
// The number of the client's handle for that object; 0: there is none. In M2MB_FAMILIES, of any
// family: the object is known by its address.
std::uint32_t handle_number(M2MB_RM_CLIENT_T* client, std::uint32_t family, std::uint32_t internal);

// With the mutex, when the module's handle has ended: no event that waits in the module's own queue
// reaches the next one of that name.
void withdraw_posted(const M2MB_RM_CLIENT_T& client, std::uint32_t family, std::uint32_t handle);

}  // namespace rm

struct M2MB_RM_CLIENT_T {
    struct Family {
        M2MB_LIST_T* askers;  // when the client provides the family: {client, its id there}
        std::uint32_t receiver;
    };
    Family families[M2MB_FAMILIES];
    rm::Handle* handles;  // of all families, the newest first
    std::uint32_t module;
    // How many of each work for the client. When it has ended, the last one frees it.
    std::uint32_t requests;
    std::uint32_t events;
    bool ended;
};

namespace rm {

// Before anything else here.
bool start_clients();

// Guards the clients, their handles and their providers. Nobody waits while holding it.
extern M2MB_OS_MTX_T* clients_mutex;
// Held by requests to families that are served one by one.
extern M2MB_OS_MTX_T* requests_mutex;

const M2MB_RM_FAMILY_T* row(std::uint32_t family);  // null: none

// ---- Sets of pairs, under the mutex. One is made with its first pair and destroyed with its last.

bool add_pair(M2MB_LIST_T** pairs, M2MB_RM_PAIR_T pair);
using Word = std::uint32_t M2MB_RM_PAIR_T::*;
const M2MB_RM_PAIR_T* find_pair(const M2MB_LIST_T* pairs, Word word, std::uint32_t value);
bool remove_pair(M2MB_LIST_T** pairs, Word word, std::uint32_t value);

// ---- Holding a client

// Both answer false when it is none, or has ended.
bool is_live(const M2MB_RM_CLIENT_T* client);  // under the mutex
bool hold(M2MB_RM_CLIENT_T* client, std::uint32_t M2MB_RM_CLIENT_T::*count);
void let_go(M2MB_RM_CLIENT_T* client, std::uint32_t M2MB_RM_CLIENT_T::*count);

// How many handles of a kind a module has, and how many all modules have. With the mutex held.
struct Held {
    std::uint32_t by_module, by_all;
};
Held count_handles(std::uint32_t module, const HandleKind& kind);
std::uint32_t count_handles(std::uint32_t module);  // of all kinds

// ---- Providers

// A request of `caller` to the family that `provider` provides, or the provider's own answer. The
// payloads lie in the firmware's memory.
std::int32_t forward(m2mb_data record, M2MB_RM_CLIENT_T* caller, M2MB_RM_CLIENT_T* provider);

// Whether the module may use that memory, seen from any thread. A client of the firmware may.
bool may_use(std::uint32_t module, const void* address, std::uint32_t size, bool writes);

}  // namespace rm

// ---- Names that logs and other services know

M2MB_RM_CLIENT_T* _m2mb_rm_clientRegister(std::uint32_t client, std::uint32_t key);  // 1: refused
void m2mb_rm_handle_destroyAll(M2MB_RM_CLIENT_T& client);  // and releases their objects
int m2mb_rm_clientAdd(M2MB_RM_CLIENT_T* client);
int _m2mb_rm_familyProviderAdd(std::uint32_t family, M2MB_RM_CLIENT_T* client);
M2MB_RM_CLIENT_T* _m2mb_rm_familyProvider(std::uint32_t family);  // null: the firmware itself

// To the client `record.target`: waits until it has taken the record, and copies what it has made
// of the payloads back. They begin with their sizes.
std::int32_t _m2mb_rm_indSend(const m2mb_data& record);
