// What the servers observe, the attributes that they set, and when a notification is due.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "m2m/lwm2m/base/list.h"
#include "m2m/lwm2m/core/endpoints.h"
#include "m2m/lwm2m/model/definitions.h"

namespace lwm2m {

enum AttributeId : int {
    kMinPeriod = 0,
    kMaxPeriod = 1,
    kGreaterThan = 2,
    kLessThan = 3,
    kStep = 4,
    kCancel = 5,
    kAttributeCount = 6,
};

struct AttributeCharacteristics {
    AttributeId id;
    const char* name;
    const char* key;  // in queries and links
    ResourceType type;
};

struct AttributeValues {
    double value[kAttributeCount] = {};  // whole seconds, or a single-precision number
    bool is_set[kAttributeCount] = {};
};

// What one server has set on one path.
struct Attributes : ListHead {
    AttributeValues values;
    int short_server_id = 0;
    Path path;
};

struct Notification {
    Address peer;
    Path path;
    int content_format;
    std::span<const std::uint8_t> token;
    int sequence;
    bool is_confirmable;
};
enum class NotifyResult : std::uint8_t {
    kSent,
    kNotSent,  // it stays due
    kNotRead,  // likewise, but for a while nobody asks for the values again
    kSentEnd,  // the server has been told that no more will come
};
using NotifyCallback = NotifyResult (*)(Lwm2mCoreContext* context, const Notification& notification,
                                        void* callback_context);

}  // namespace lwm2m

// ---- Attributes

const lwm2m::AttributeCharacteristics* Lwm2mAttributes_FindByKey(std::string_view key);
const lwm2m::AttributeCharacteristics* Lwm2mAttributes_FindById(int id);

ListHead* Lwm2mAttributes_NewStore();  // null: no memory
void Lwm2mAttributes_FreeStore(ListHead* store);
// An empty record is made where there is none. Null: no memory.
lwm2m::Attributes* Lwm2mAttributes_Get(ListHead* store, int short_server_id,
                                       const lwm2m::Path& path);
// What is set on the path; with `inherit`, each from the deepest level that sets it.
lwm2m::AttributeValues Lwm2mAttributes_Collect(const ListHead* store, int short_server_id,
                                               const lwm2m::Path& path, bool inherit);
void Lwm2mAttributes_RemovePath(ListHead* store, const lwm2m::Path& path);  // with all below it
void Lwm2mAttributes_RemoveAll(ListHead* store);

// ---- Observations: one for each peer and path. 0 or -1.

// Answers the number of the first value, or -1. `callback_context` is null, or a block of the heap
// that is freed with the observation.
int Lwm2m_AddObserver(Lwm2mCoreContext* context, const lwm2m::Address& peer,
                      std::span<const std::uint8_t> token, const lwm2m::Path& path,
                      int content_format, lwm2m::NotifyCallback callback, void* callback_context);
int Lwm2m_CancelObserve(Lwm2mCoreContext* context, const lwm2m::Address& peer,
                        const lwm2m::Path& path);
int Lwm2m_SetObserveMid(Lwm2mCoreContext* context, const lwm2m::Address& peer,
                        const lwm2m::Path& path, int message_id);
// The peer has answered that notification with a reset. Its server gets an update.
int Lwm2m_ResetObserveByMid(Lwm2mCoreContext* context, const lwm2m::Address& peer, int message_id);
// Whether the peer is a server with a registration, and has answered an update that was to come
// first. Else it may not know our address, and would refuse a notification, and with it the
// observation.
bool Lwm2m_MayNotify(Lwm2mCoreContext* context, const lwm2m::Address& peer);
// The peer has not answered that notification at all. Its server gets an update, and with the
// answer to that, or to a registration, it is told again.
void Lwm2m_LoseNotification(Lwm2mCoreContext* context, int message_id);
void Lwm2m_TellLostAgain(Lwm2mCoreContext* context, int short_server_id);
// A server has another address now.
void Lwm2m_MoveObservers(Lwm2mCoreContext* context, const lwm2m::Address& from,
                         const lwm2m::Address& to);
void Lwm2m_RemoveObserversOfPath(Lwm2mCoreContext* context,
                                 const lwm2m::Path& path);  // and of all below it
void Lwm2m_RemoveAllObservers(Lwm2mCoreContext* context);

// Reads the path's values, and marks those who observe it or a level above if they differ. With
// `is_activation` the values are only remembered. 0, or 3 for a null context.
int Lwm2m_MarkObserversChanged(Lwm2mCoreContext* context, int object, int instance, int resource,
                               bool is_activation);
// The same for every observation's own path, but for objects that `is_skipped` names.
void Lwm2mCore_MarkAllChanged(Lwm2mCoreContext* context,
                              bool (*is_skipped)(Lwm2mCoreContext* context, int object));
// After the path has got other attributes: they also count for numbers that the former ones have
// held back, as these may never change again.
void Lwm2m_WeighHeldBack(Lwm2mCoreContext* context, const lwm2m::Path& path);

// These two are for any task. Another than the agent's own never waits in them: its mark is noted,
// and carried out by the agent's next pass.
void Lwm2mCore_MarkChanged(Lwm2mCoreContext* context, const lwm2m::Path& path);
bool Lwm2mCore_IsObserved(const Lwm2mCoreContext* context, const lwm2m::Path& path);

// Sends what is due.
void Lwm2m_ObserverProcess(Lwm2mCoreContext* context);
// The callback of the observations that requests make.
lwm2m::NotifyResult Lwm2mCore_SendNotify(Lwm2mCoreContext* context,
                                         const lwm2m::Notification& notification,
                                         void* callback_context);
