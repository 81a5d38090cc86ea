// Requests of customer modules to the module API, and the events that go back to them.
//
// A family is written as family.h shows. This is what lies underneath, and what the few irregular
// families use: a row that the component registers. Before its dispatcher runs, the client, the
// records' sizes and all addresses in the row's table have been checked; the dispatcher works on
// copies of both records, which go back to the module afterwards.
#pragma once

#include <cstdint>
#include <iterator>
#include <span>

#include "core/kernel/dxi/places.h"
#include "m2m/m2mb/rm/records.h"

// ---- Families

struct M2MB_RM_SIZES_T {
    std::uint16_t request, response;  // both 0: no such subfunction
};
inline constexpr std::uint16_t M2MB_RM_LARGEST_RECORD = 64;

template <const auto& requests, std::uint16_t response>
M2MB_RM_SIZES_T m2mb_rm_sizes(std::uint32_t subfunction) {
    if (subfunction >= std::size(requests)) return {0, 0};
    return {requests[subfunction], response};
}

// How many bytes an address is for: a number, or what fields of the request say.
struct M2MB_RM_LENGTH_T {
    std::uint16_t bytes = 0;
    std::uint8_t field = 0;   // offset; 0: none
    std::uint8_t width = 4;   // of the field: 1, 2 or 4 bytes
    std::uint8_t factor = 0;  // offset of 32 bits that the field is multiplied with; 0: none
};
constexpr M2MB_RM_LENGTH_T m2mb_rm_bytes(std::uint16_t bytes) { return {bytes}; }
constexpr M2MB_RM_LENGTH_T m2mb_rm_size_in(std::uint8_t field, std::uint8_t width = 4,
                                           std::uint8_t factor = 0) {
    return {0, field, width, factor};
}

enum M2MB_RM_USE : std::uint8_t {
    M2MB_RM_READ,
    M2MB_RM_WRITE,
    M2MB_RM_TEXT,      // the dispatcher gets a copy, good until it returns
    M2MB_RM_FUNCTION,  // in the module's code
};

// An address in a request. Null is left to the operation. What depends on more than this the
// dispatcher checks itself (`kron_module_may_write` ...) and answers 11.
struct M2MB_RM_POINTER_T {
    std::uint16_t subfunction;
    std::uint8_t offset;
    M2MB_RM_USE use;
    M2MB_RM_LENGTH_T length = {};
};

// In the thread of the calling module. Both records may be null; else they are as large as the row
// says. The answer: 0 when the operation ran, M2MB_REQIND_NOT_SERVED ...
using M2MB_RM_DISPATCHER = std::int32_t (*)(std::uint32_t subfunction, void* request,
                                            void* response, M2MB_RM_CLIENT_T* client);

struct M2MB_RM_FAMILY_T {
    M2MB_RM_SIZES_T (*sizes)(std::uint32_t subfunction);
    std::span<const M2MB_RM_POINTER_T> pointers = {};
    M2MB_RM_DISPATCHER dispatch;
    // Ends the object behind an internal handle that a module has left in the map. May be null.
    void (*release)(std::uint32_t internal) = nullptr;
    // For objects that one task of a module may end while another one uses them. Not for operations
    // that wait.
    bool one_by_one = false;
    bool on_worker = false;
    // See "Events".
    bool can_miss_events = false;
    std::uint32_t counted_events = 0;
};
// The row must live on. Requests to a family without one answer M2MB_REQIND_NOT_SERVED.
void m2mb_rm_register_family(std::uint32_t family, const M2MB_RM_FAMILY_T& row);

// For texts that the table cannot name: a copy from the module layer's heap, or null when there is
// no room or the text is not the calling module's.
char* m2mb_rm_copy_text(const char* of_module);

// ---- Handles: those of the module ("user") and those of the firmware ("internal")

enum M2MB_RM_DIRECTION : std::uint32_t {
    M2MB_RM_TO_USER = 1,
    M2MB_RM_TO_INTERNAL = 2,
};
enum M2MB_RM_KEY : std::uint32_t {
    M2MB_RM_BY_USER = 1,
    M2MB_RM_BY_INTERNAL = 2,
};
// 1; 0: one of them is in the map already, or there is no memory.
int m2mb_rm_handle_add(M2MB_RM_CLIENT_T* client, std::uint32_t family, std::uint32_t internal,
                       std::uint32_t user);
std::uint32_t m2mb_rm_handle_get(M2MB_RM_CLIENT_T* client, std::uint32_t family,
                                 std::uint32_t direction, std::uint32_t handle);  // 0: none
int m2mb_rm_handle_remove(M2MB_RM_CLIENT_T* client, std::uint32_t family, std::uint32_t key,
                          std::uint32_t handle);  // 1 when there was one
// How many internal ones with those bits under the mask the client's module has.
int m2mb_rm_handle_count(const M2MB_RM_CLIENT_T* client, std::uint32_t family, std::uint32_t mask,
                         std::uint32_t bits);

// For `rm::Handles` of family.h.
namespace rm {

using dxi::Places;

struct HandleKind {
    M2MB_FAMILY family;
    void (*release)(std::uint32_t internal);
    Places places;
};
bool has_room(const M2MB_RM_CLIENT_T* client, const HandleKind& kind);
// Of all kinds, that the client's module has.
std::uint32_t handles_of_module(const M2MB_RM_CLIENT_T* client);
bool adopt_handle(M2MB_RM_CLIENT_T* client, const HandleKind& kind, std::uint32_t user,
                  std::uint32_t internal);
std::uint32_t find_handle(M2MB_RM_CLIENT_T* client, const HandleKind& kind, std::uint32_t user);
std::uint32_t begin_closing(M2MB_RM_CLIENT_T* client, const HandleKind& kind, std::uint32_t user);
void end_closing(M2MB_RM_CLIENT_T* client, const HandleKind& kind, std::uint32_t user,
                 bool is_closed);

}  // namespace rm

// ---- Events
//
// From a service's callback, in its thread, which never waits for a module. An event that does not
// find its way at once waits in a list, and follows in its order. When a module is so far behind
// that the list is full, its new events are dropped, with a line in the log. For a family whose
// events a module `can_miss` that is sooner. `counted_events`, a bit for each number, bring a
// number of bytes: it is added to one that waits.
//
// `client` is what the service got as user data; it may have ended. No event reaches a handle that
// was opened after it.

// The event reaches the module as an M2MB_RM_IND_T, and the data is copied.
void m2mb_rm_event(std::uint32_t family, std::uint32_t internal, std::uint32_t event,
                   std::uint32_t size, const void* data, void* client);
// The same for a record that the module may use after its callback: the copy stays until the
// object's next event of that number has been delivered, or its handle goes. What the record points
// to is copied with it. False: the event is not sent, since the client has gone or is too far
// behind, or there is no memory.
struct M2MB_RM_TARGET_T {
    std::uint32_t offset;  // of the record's pointer, which may be null; 0: it has none
    std::uint32_t size;
    std::uint16_t run = 0;  // see M2MB_RM_IND_T
};
bool m2mb_rm_kept_event(std::uint32_t family, std::uint32_t internal, std::uint32_t event,
                        std::uint32_t size, const void* data, M2MB_RM_TARGET_T target,
                        void* client);

// For the one event, without data, of an object that may have it very often. It is on its way once
// at a time: what comes meanwhile, or finds no way, is remembered and follows as one event. The
// record belongs to the object.
struct M2MB_RM_LATE_T {
    M2MB_RM_LATE_T* next = nullptr;
    bool waits = false;
    std::uint16_t run = 0;  // the object's to set: see M2MB_RM_IND_T
    std::uint32_t owner, family, internal, event;
    M2MB_RM_CLIENT_T* client;
};
M2MB_RM_LATE_T m2mb_rm_late(std::uint32_t family, std::uint32_t internal, std::uint32_t event,
                            M2MB_RM_CLIENT_T* client);
void m2mb_rm_event_without_wait(M2MB_RM_LATE_T* late);
void m2mb_rm_withdraw(M2MB_RM_LATE_T* late);  // what is remembered is not sent
void m2mb_rm_forget(M2MB_RM_LATE_T* late);    // the same, before its object goes

// For payloads of another layout: `function` runs on a support task with the five words, the last
// of them the client. Of two that wait and say the same only the later one stays.
struct M2MB_RM_SUPP_MESSAGE_T {
    std::uint32_t handle, event, size, data;
    M2MB_RM_CLIENT_T* client;
    void (*function)(std::uint32_t handle, std::uint32_t event, std::uint32_t size,
                     std::uint32_t data, M2MB_RM_CLIENT_T* client);
};
static_assert(sizeof(M2MB_RM_SUPP_MESSAGE_T) == 24);
int m2mb_defer_to_client(const M2MB_RM_SUPP_MESSAGE_T* message);  // 0

// Only there: sends an indication and waits until the module has taken it. The sizes are written
// into the first words of both records.
std::int32_t m2mb_rm_ind(std::uint32_t family, std::uint32_t subfunction, void* request,
                         std::uint32_t request_size, void* response, std::uint32_t response_size,
                         M2MB_RM_CLIENT_T* client);

// ---- The worker, on which families with long operations run, one request at a time

struct M2MB_RM_WORK_T {
    M2MB_RM_CLIENT_T* client;
    std::uint32_t subfunction;
    void* request;
    void* response;
    std::int32_t result;
    M2MB_RM_DISPATCHER function;
};
static_assert(sizeof(M2MB_RM_WORK_T) == 24);
// Both records have M2MB_RM_LARGEST_RECORD bytes, as those have that dispatchers get.
std::int32_t m2mb_worker_call(M2MB_RM_WORK_T* message);  // the function's result

// ---- Start and entry

int m2mb_rm_start();  // 1
void m2mb_rm_markReady();

// The kernel call of a module; `kind` is an M2MB_REQUEST_KIND, and decides what the record is.
std::int32_t m2mb_rm_entry(std::uint32_t kind, std::uint32_t receiver, std::uint32_t record);
std::int32_t m2mb_rm_dispatcher_req_priv(const m2mb_data* record);

int m2mb_rm_isClient(const M2MB_RM_CLIENT_T* client);
