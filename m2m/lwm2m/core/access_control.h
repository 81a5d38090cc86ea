// The Access Control object: what each server may do with an object's instance.
#pragma once

#include <cstdint>

#include "m2m/lwm2m/base/agent.h"
#include "m2m/lwm2m/base/list.h"

namespace lwm2m {

namespace access_control {
enum Resource : int {
    kObject = 0,
    kInstance = 1,
    kRights = 2,  // one instance for each short server id
    kOwner = 3,
};
}  // namespace access_control

// Bits
inline constexpr int kMayRead = 1;  // also observe, discover and set attributes
inline constexpr int kMayWrite = 2;
inline constexpr int kMayExecute = 4;
inline constexpr int kMayDelete = 8;
inline constexpr int kMayCreate = 16;
inline constexpr int kInstanceRights = kMayRead | kMayWrite | kMayExecute | kMayDelete;

inline constexpr int kAnyServer = 0;  // the entry for servers without one of their own

struct AccessRecord : ListHead {
    std::int32_t object = 0;
    std::int32_t object_instance = 0;  // 0xFFFF: the object itself, and creating in it
    ListHead entries;
    std::int32_t owner = 0;
    int instance = 0;  // its own
};

}  // namespace lwm2m

void Lwm2mACL_Define(Lwm2mCoreContext* context);

// `kOk` or `kUnauthorized`. An agent's only server may do everything.
int Lwm2mACL_CheckAccess(const Lwm2mCoreContext* context, int short_server_id, int operation,
                         int object, int instance);
// Whether the server may have made this record: not for what another server's record guards, since
// all records of an instance count.
bool Lwm2mACL_MayAddRecord(const Lwm2mCoreContext* context, int short_server_id,
                           int record_instance);

// Whether the host, or a customer module, may still make an instance that needs a record. The last
// records are for what servers create.
bool Lwm2mACL_HasRoomForHost(const Lwm2mCoreContext* context);

// Gives the server these rights. Where the instance has no record yet it gets one, which the server
// owns. Answers the record's instance, or -1.
int Lwm2mACL_CreateInstance(Lwm2mCoreContext* context, int object, int instance, int rights,
                            int short_server_id);
int Lwm2mACL_WriteInstance(Lwm2mCoreContext* context, int record_instance, int object, int instance,
                           int rights, int short_server_id, int owner);                // 0 or -1
int Lwm2mACL_FindInstance(const Lwm2mCoreContext* context, int object, int instance);  // or -1
int Lwm2mACL_OwnerOf(const Lwm2mCoreContext* context, int record_instance);            // or -1
// `kDeleted`; `kInternalError` when the instance has no record.
int Lwm2mACL_RemoveInstance(Lwm2mCoreContext* context, int object, int instance);

// Answers `kDeleted`, or `kInternalError` for another object. Instance -1 is all.
int BrantACL_ObjectDeleteHandler(Lwm2mCoreContext* context, int object, int instance,
                                 int resource = -1, int resource_instance = -1);
void Lwm2mACL_ObjectDeleteHandler(Lwm2mCoreContext* context);  // deletes all instances
