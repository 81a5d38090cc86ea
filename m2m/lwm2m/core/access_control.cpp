/*
 * Keeps access records in the context's access_records list and decides from them whether a server
 * may perform an operation. A record ties an object and instance to an owner and to a list of
 * entries, which hold the rights of single servers as bits. Lwm2mACL_Define gives the handlers to
 * the core and has to come before records are created. The functions that create, write and remove
 * a record by its object and instance go through the core instead of changing the list themselves.
 * Lwm2mACL_CheckAccess asks first whether rights matter at all, then for ownership, then for the
 * entries.
 */
#include "m2m/lwm2m/core/access_control.h"

#include <bit>

#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/core/context.h"
#include "m2m/lwm2m/core/fields.h"
#include "m2m/lwm2m/core/operations.h"
#include "m2m/lwm2m/core/servers.h"
#include "m2m/m2mb/os/owned.h"

TRACE_SOURCE("lwm2m_acl_object", TC_LWM2M);

using namespace lwm2m;

namespace {

constexpr int kMostRecords = 100, kMostEntries = 100;
constexpr int kEntriesMeanwhile = 2 * kMostEntries;  // the new ones come before the old ones go
// The host stops at 80 records, so that 20 are left for the servers.
constexpr int kServersShare = 20;                    // of the records
constexpr int kTestedObject = 16;  // the only other one that ACL_TEST_ACTIVE guards

struct Entry : ListHead {
    int short_server_id = 0;
    std::int32_t rights = 0;
};

struct Row {
    int id;
    const char* name;
    int maximum, minimum;
    Operations operations;
};
// The rights can have many instances, and the number of an instance is the short id of the server
// it is for. The other resources have exactly one.
constexpr Row kResources[] = {
    {access_control::kObject, "ObjectID", 1, 1, kRead},
    {access_control::kInstance, "ObjectInstanceID", 1, 1, kRead},
    {access_control::kRights, "ACL", kMostEntries, 0, kReadWrite},
    {access_control::kOwner, "AccessControlOwner", 1, 1, kReadWrite},
};

AccessRecord* find_record(const Lwm2mCoreContext* context, int instance) {
    return find_entry<AccessRecord>(context->access_records, [&](const AccessRecord& record) {
        return record.instance == instance;
    });
}

Entry* find_own_entry(const AccessRecord& record, int short_server_id) {
    return find_entry<Entry>(record.entries, [&](const Entry& entry) {
        return entry.short_server_id == short_server_id;
    });
}

// Its own, or the one for those without.
const Entry* find_entry_for(const AccessRecord& record, int short_server_id) {
    // An own entry replaces the common one and does not add to it: with 5 in common and 1 of its
    // own, a server has 1.
    const Entry* entry = find_own_entry(record, short_server_id);
    return entry != nullptr ? entry : find_own_entry(record, kAnyServer);
}

// Of one server, or of all with -1.
void remove_entries(AccessRecord* record, int short_server_id) {
    for (Entry& entry : entries<Entry>(record->entries)) {
        if (short_server_id >= 0 && entry.short_server_id != short_server_id) continue;
        ListHead_Remove(&entry);
        m2mb_os_free(&entry);
    }
}

void remove_record(Lwm2mCoreContext* context, AccessRecord* record) {
    AGENT_TRACE(DEBUG, "Calling ObjectStore_Delete for %d/%d", kAccessControlObject,
                record->instance);
    forget_path(context, {kAccessControlObject, record->instance});
    // The entries hang on the record's list, so they have to go before the record itself.
    remove_entries(record, -1);
    ListHead_Remove(record);
    m2mb_os_free(record);
}

// ---- Handlers

int create_instance(Lwm2mCoreContext* context, int, int instance) {
    // A number already in use is a success and changes nothing, even when the list is full, so an
    // existing record can be written again by the same steps as a new one.
    if (find_record(context, instance) != nullptr) return instance;
    if (ListHead_Count(&context->access_records) >= kMostRecords) {
        AGENT_TRACE(ERROR, "Failed to add acl info. MAX INSTANCES reached. InstanceID %d.",
                    instance);
        return kFailed;
    }
    AccessRecord* record = m2mb::make<AccessRecord>().release();
    if (record == nullptr) {
        AGENT_TRACE(ERROR, "Failed to allocate memory for acl object. InstanceID %d.", instance);
        return kFailed;
    }
    record->instance = instance;
    ListHead_AddTail(record, &context->access_records);
    Lwm2mServer_RequestUpdate(context, kNoServer, kUpdateObjects);
    return instance;
}

// Points into the record or, for the rights, into the entry of the server with the id
// resource_instance. It is null for a server without an entry and for other resources, and lasts
// only until the record or entry is removed.
std::int32_t* field_of(AccessRecord* record, int resource, int resource_instance) {
    switch (resource) {
        case access_control::kObject:
            return &record->object;
        case access_control::kInstance:
            return &record->object_instance;
        case access_control::kOwner:
            return &record->owner;
    }
    Entry* entry = find_own_entry(*record, resource_instance);
    return resource == access_control::kRights && entry != nullptr ? &entry->rights : nullptr;
}

int read_handler(Lwm2mCoreContext* context, int, int instance, int resource, int resource_instance,
                 const void** value, std::size_t* length) {
    AccessRecord* record = find_record(context, instance);
    const std::int32_t* field =
        record != nullptr ? field_of(record, resource, resource_instance) : nullptr;
    return hand_out(field != nullptr ? bytes_of(*field) : Bytes{}, value, length);
}

int set_rights(AccessRecord* record, int short_server_id, Bytes value) {
    std::uint8_t rights = 0;
    // Checked before an entry is made, so a bad value leaves no empty entry behind.
    if (set_byte(&rights, value) < 0) return kFailed;
    Entry* entry = find_own_entry(*record, short_server_id);
    if (entry == nullptr) {
        if (ListHead_Count(&record->entries) >= kEntriesMeanwhile) return kFailed;
        entry = m2mb::make<Entry>().release();
        if (entry == nullptr) return kFailed;
        entry->short_server_id = short_server_id;
        ListHead_AddTail(entry, &record->entries);
    }
    entry->rights = rights;
    return sizeof rights;
}

int Lwm2mACL_WriteHandler(Lwm2mCoreContext* context, int object, int instance, int resource,
                          int resource_instance, const void* value, std::size_t length,
                          bool* changed) {
    AccessRecord* record = find_record(context, instance);
    if (record == nullptr) return kFailed;
    if (resource > access_control::kOwner) {
        AGENT_TRACE(ERROR, "Unhandled write to resource %d", resource);
        return kFailed;
    }
    const int taken = resource == access_control::kRights
                          ? set_rights(record, resource_instance, bytes_of(value, length))
                          : set_word(field_of(record, resource, 0), bytes_of(value, length));
    // Past this point a written right has its entry, so the trace can read it back through
    // field_of.
    if (taken < 0) return taken;
    AGENT_TRACE(DEBUG, "ACL write: /%d/%d/%d/%d=%d.", object, instance, resource, resource_instance,
                *field_of(record, resource, resource_instance));
    return report_taken(taken, changed);
}

// ---- Checks

bool needs_no_right(const Lwm2mCoreContext* context, int operation, int object) {
    // With both switches off, the records have no say. In test mode they guard just object 16 and
    // the access control object. Of the latter only write and delete are restricted, in either
    // mode. With a single server nothing is restricted.
    const bool is_test = brant_lwm2m_appconfig_get_acl_test_active();
    if (!is_test && !brant_lwm2m_appconfig_get_acl_active()) return true;
    if (object == kAccessControlObject) {
        if (operation != kMayWrite && operation != kMayDelete) return true;
    } else if (is_test && object != kTestedObject) {
        return true;
    }
    return Lwm2mCore_GetServerCount(context) == 1;
}

// Counts bits, so 5 gives 2 and 8 gives 1. The common entry counts where the server has none of
// its own.
int count_rights(const AccessRecord& record, int short_server_id) {
    const Entry* entry = find_entry_for(record, short_server_id);
    const bool has_any = entry != nullptr && is_server_id(short_server_id);
    return has_any ? std::popcount<unsigned>(entry->rights) : 0;
}

// What a server has owned whose account has gone is for the one with the most rights there: of
// several the one with the lowest id, and where none has any, all of them.
bool owns(const Lwm2mCoreContext* context, int short_server_id, const AccessRecord& record) {
    if (record.owner == short_server_id) return true;
    // An owner whose account still exists shares the record with nobody, and one that is not a
    // server leaves nothing to inherit.
    if (!is_server_id(record.owner) || Lwm2mServer_Find(context, record.owner) != nullptr)
        return false;
    // Servers 101, 102 and 103 with the rights 1, 5 and 3 count 1, 2 and 2 bits. 102 has more than
    // 101 and a lower id than 103, so it alone owns the record. With no rights anywhere, no server
    // finds a rival and this is true for all.
    const int rights = count_rights(record, short_server_id);
    return find_entry<Server>(context->servers, [&](const Server& other) {
               const int others = count_rights(record, other.short_server_id);
               const bool comes_first = others != 0 && other.short_server_id < short_server_id;
               return others > rights || (others == rights && comes_first);
           }) == nullptr;
}

// The access control object is guarded by ownership alone; the rights in a record's entries
// concern the object it names. Here instance is the number of the record.
int check_owner(const Lwm2mCoreContext* context, int short_server_id, int operation, int instance) {
    const AccessRecord* record = find_record(context, instance);
    if (record == nullptr) {
        AGENT_TRACE(LOG, "Operation %d on ACLOBject. No info detected.", operation);
        return kUnauthorized;
    }
    if (owns(context, short_server_id, *record)) return kOk;
    AGENT_TRACE(LOG, "Operation %d on ACLOBject. SSID %d is not the owner [%d].", operation,
                short_server_id, record->owner);
    return kUnauthorized;
}

}  // namespace

void Lwm2mACL_Define(Lwm2mCoreContext* context) {
    constexpr ObjectHandlers kObject{BrantACL_ObjectDeleteHandler, create_instance};
    constexpr ResourceHandlers kResource{Lwm2mACL_WriteHandler, read_handler, nullptr,
                                         accept_resource};
    Lwm2mCore_DefineObject(context, "LWM2MAccessControl", kAccessControlObject, kAnyNumber, 0,
                           &kObject);
    for (const Row& row : kResources) {
        Lwm2mCore_DefineResource(context, row.name, kAccessControlObject, row.id, kInteger,
                                 row.maximum, row.minimum, row.operations, &kResource);
    }
}

int Lwm2mACL_CheckAccess(const Lwm2mCoreContext* context, int short_server_id, int operation,
                         int object, int instance) {
    if (context == nullptr) return kUnauthorized;
    if (needs_no_right(context, operation, object)) return kOk;
    if (object == kAccessControlObject) {
        return check_owner(context, short_server_id, operation, instance);
    }
    // Creating concerns no existing instance, so the record for the object as a whole, with kNoId,
    // decides.
    if ((operation & kMayCreate) != 0 || instance < 0) instance = kNoId;

    // Refused until a record allows it. If several records name the same path, the last one with a
    // say decides; one that the server neither owns nor has an entry for changes nothing.
    int result = kUnauthorized;
    for (const AccessRecord& record : entries<AccessRecord>(context->access_records)) {
        if (record.object != object || record.object_instance != instance) continue;
        const Entry* entry = find_entry_for(record, short_server_id);
        if (owns(context, short_server_id, record)) {
            result = kOk;
        } else if (entry != nullptr) {
            // One common bit is enough: 5 allows 4, but not 2.
            result = (entry->rights & operation) != 0 ? kOk : kUnauthorized;
        } else {
            AGENT_TRACE(LOG, "Operation %d on Object %d. No ACL info found.", operation, object);
        }
    }
    return result;
}

// The record must already have its object and instance. It is turned down beside another for the
// same path that the server does not own, as the server could otherwise give itself rights there
// by a second record.
bool Lwm2mACL_MayAddRecord(const Lwm2mCoreContext* context, int short_server_id,
                           int record_instance) {
    const AccessRecord* added = find_record(context, record_instance);
    if (added == nullptr || needs_no_right(context, kMayWrite, kAccessControlObject)) return true;
    return find_entry<AccessRecord>(context->access_records, [&](const AccessRecord& record) {
               return &record != added && record.object == added->object &&
                      record.object_instance == added->object_instance &&
                      !owns(context, short_server_id, record);
           }) == nullptr;
}

bool Lwm2mACL_HasRoomForHost(const Lwm2mCoreContext* context) {
    return context != nullptr &&
           ListHead_Count(&context->access_records) < kMostRecords - kServersShare;
}

// An existing record keeps its owner, and only the entry of short_server_id is added or changed; a
// new one belongs to that server.
int Lwm2mACL_CreateInstance(Lwm2mCoreContext* context, int object, int instance, int rights,
                            int short_server_id) {
    if (context == nullptr) return kFailed;
    const int known = Lwm2mACL_FindInstance(context, object, instance);
    const int id = known >= 0 ? known : Lwm2mCore_FreeInstanceId(context, kAccessControlObject, 1);
    const int owner = known >= 0 ? find_record(context, known)->owner : short_server_id;
    if (Lwm2mACL_WriteInstance(context, id, object, instance, rights, short_server_id, owner) ==
        0) {
        return id;
    }
    // Only a record that was not there before is taken back. The id must not be negative, since
    // BrantACL_ObjectDeleteHandler takes that for all records.
    if (known < 0 && id >= 0) {
        Lwm2mCore_Delete(context, kInternal, kAccessControlObject, id, -1, -1, true);
    }
    return kFailed;
}

int Lwm2mACL_WriteInstance(Lwm2mCoreContext* context, int record_instance, int object, int instance,
                           int rights, int short_server_id, int owner) {
    const auto write = [&](int resource, std::int32_t value, int resource_instance = 0) {
        return Lwm2mCore_WriteResourceValue(context, kAccessControlObject, record_instance,
                                            resource, resource_instance, &value, sizeof value) == 0;
    };
    // The order counts: the record must exist before it can be written, and the first failure
    // stops the rest. What has been written by then stays, so the caller has to clear up. The
    // rights go to the resource instance with the server's id.
    const bool is_written =
        Lwm2mCore_CreateObjectInstance(context, kAccessControlObject, record_instance) >= 0 &&
        write(access_control::kObject, object) && write(access_control::kInstance, instance) &&
        write(access_control::kOwner, owner) &&
        write(access_control::kRights, rights, short_server_id);
    return is_written ? 0 : kFailed;
}

int Lwm2mACL_FindInstance(const Lwm2mCoreContext* context, int object, int instance) {
    if (context == nullptr) return -1;
    const auto* found = find_entry<AccessRecord>(context->access_records, [&](const auto& record) {
        return record.object == object && record.object_instance == instance;
    });
    return found != nullptr ? found->instance : -1;
}

int Lwm2mACL_OwnerOf(const Lwm2mCoreContext* context, int record_instance) {
    const AccessRecord* record = find_record(context, record_instance);
    return record != nullptr ? record->owner : -1;
}

int Lwm2mACL_RemoveInstance(Lwm2mCoreContext* context, int object, int instance) {
    const int id = Lwm2mACL_FindInstance(context, object, instance);
    if (id < 0) return kInternalError;
    return Lwm2mCore_Delete(context, kInternal, kAccessControlObject, id, -1, -1, true);
}

// Negative numbers widen the deletion: without a resource the whole record goes, without an
// instance all of them. For the rights, resource_instance names the server, or all entries if
// negative. A record that does not exist counts as deleted.
int BrantACL_ObjectDeleteHandler(Lwm2mCoreContext* context, int object, int instance, int resource,
                                 int resource_instance) {
    if (context == nullptr || object != kAccessControlObject) {
        AGENT_TRACE(ERROR, "BrantACL_ObjectDeleteHandler Invalid OIR: %d/%d/%d", object, instance,
                    resource);
        return kInternalError;
    }
    if (instance < 0) Lwm2mACL_ObjectDeleteHandler(context);
    AccessRecord* record = find_record(context, instance);
    if (record == nullptr) return kDeleted;
    // The record is gone after this. The next line does not touch it, as a negative resource is
    // not kRights.
    if (resource < 0) remove_record(context, record);
    if (resource == access_control::kRights) remove_entries(record, resource_instance);
    return kDeleted;
}

void Lwm2mACL_ObjectDeleteHandler(Lwm2mCoreContext* context) {
    if (context == nullptr) return;
    // The loop frees the record it stands on, which the range has to allow.
    for (AccessRecord& record : entries<AccessRecord>(context->access_records)) {
        remove_record(context, &record);
    }
}
