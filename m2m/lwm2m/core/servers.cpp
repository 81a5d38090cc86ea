#include "m2m/lwm2m/core/servers.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/core/context.h"
#include "m2m/lwm2m/core/fields.h"
#include "m2m/lwm2m/core/hooks.h"
#include "m2m/lwm2m/core/scan.h"
#include "m2m/m2mb/os/owned.h"

TRACE_SOURCE("lwm2m_server_object", TC_LWM2M);

using namespace lwm2m;
using State = Lwm2mRegistrationState;

namespace {

constexpr std::uint32_t kLeastLifetime = 12;
constexpr int kUnknownServersMaxPeriod = 60;
constexpr std::int32_t kVzwHoldOffSeconds = 30;
// The instances of `kVzwResource`.
constexpr int kVzwIsRegistered = 0, kVzwHoldOff = 1;

struct Row {
    int id;
    const char* name;
    ResourceType type;
    Operations operations;
};
constexpr Row kResources[] = {
    {server::kShortServerId, "ShortServerID", kInteger, kRead},
    {server::kLifetime, "Lifetime", kInteger, kReadWrite},
    {server::kDefaultMinPeriod, "DefaultMinimumPeriod", kInteger, kReadWrite},
    {server::kDefaultMaxPeriod, "DefaultMaximumPeriod", kInteger, kReadWrite},
    {server::kDisable, "Disable", kNone, kExecute},
    {server::kDisableTimeout, "DisableTimeout", kInteger, kReadWrite},
    {server::kNotificationStoring, "NotificationStoringWhenDisabledorOffline", kBoolean,
     kReadWrite},
    {server::kBinding, "Binding", kString, kReadWrite},
    {server::kUpdateTrigger, "RegistrationUpdateTrigger", kNone, kExecute},
};

Entries<Server> all(const Lwm2mCoreContext* context) { return entries<Server>(context->servers); }

void set_defaults(Server* record) {
    Config* config = brant_lwm2m_appconfig_get_config();
    if (config == nullptr) {
        AGENT_TRACE(ERROR,
                    "Error. Not able to find client configuration: setting default for Pmin and "
                    "pMax");
        record->lifetime_lower_bound = kLeastLifetime;
        return;
    }
    const std::uint32_t bound = std::max(config->dm_lifetime_lower_bound, kLeastLifetime);
    config->dm_lifetime = std::max(config->dm_lifetime, bound);
    record->lifetime_lower_bound = bound;
    record->default_min_period = config->dm_default_min_period;
    record->default_max_period = config->dm_default_max_period;
    if (config->customization == kForVzw) record->vzw_hold_off = kVzwHoldOffSeconds;
}

// ---- Reading

Bytes field_of(const Server& record, int resource, int resource_instance) {
    switch (resource) {
        case server::kShortServerId:
            return bytes_of(record.short_server_id);
        case server::kLifetime:
            return bytes_of(record.lifetime);
        case server::kDefaultMinPeriod:
            return bytes_of(record.default_min_period);
        case server::kDefaultMaxPeriod:
            return bytes_of(record.default_max_period);
        case server::kDisableTimeout:
            return bytes_of(record.disable_timeout);
        case server::kNotificationStoring:
            return bytes_of(record.notification_storing);
        case server::kBinding:
            return bytes_of(record.binding, std::strlen(record.binding));
    }
    if (resource == kVzwResource && resource_instance == kVzwIsRegistered) {
        AGENT_TRACE(DEBUG, "Reading VZW custom isRegistered\n");
        return bytes_of(record.vzw_is_registered);
    }
    if (resource == kVzwResource && resource_instance == kVzwHoldOff) {
        AGENT_TRACE(DEBUG, "Reading VZW custom server/HoldOffTimer\n");
        return bytes_of(record.vzw_hold_off);
    }
    return {};
}

int read_handler(Lwm2mCoreContext* context, int, int instance, int resource, int resource_instance,
                 const void** value, std::size_t* length) {
    const Server* record = Lwm2mServer_FindInstance(context, instance);
    if (record == nullptr) AGENT_TRACE(ERROR, "Reading error: *server is NULL \n");
    return hand_out(record != nullptr ? field_of(*record, resource, resource_instance) : Bytes{},
                    value, length);
}

// ---- Writing: each answers the bytes taken, or -1

// A registration or an update that is on its way has left without the news: another follows.
void request_update(Server* record, int content) {
    if (!record->has_registration() && record->state != State::kRegistering) return;
    record->is_update_required = true;
    record->update_content |= content;
}

// As the attribute has it; the files of this object also know -1.
bool is_no_maximum(std::int32_t period) { return period == 0 || period == -1; }

// Null for a number that the resource does not take.
std::int32_t* field_for(Server* record, int resource, std::int32_t number) {
    switch (resource) {
        case server::kShortServerId:
            return &record->short_server_id;
        case server::kLifetime:
            return number >= record->lifetime_lower_bound ? &record->lifetime : nullptr;
        case server::kDefaultMinPeriod:
            if (is_no_maximum(record->default_max_period) || record->default_max_period >= number) {
                return &record->default_min_period;
            }
            AGENT_TRACE(ERROR,
                        "Set server object %d default minimum period greater than default maximum "
                        "period\n",
                        record->instance);
            return nullptr;
        case server::kDefaultMaxPeriod:
            if (is_no_maximum(number) || number >= record->default_min_period) {
                return &record->default_max_period;
            }
            AGENT_TRACE(ERROR,
                        "Set server object %d default maximum period smaller than default minimum "
                        "period\n",
                        record->instance);
            return nullptr;
        case server::kDisableTimeout:
            return &record->disable_timeout;
    }
    return nullptr;
}

int set_number(Server* record, int resource, Bytes value) {
    const auto number = number_of(value);
    if (!number || !std::in_range<std::int32_t>(*number)) return kFailed;
    std::int32_t* field = field_for(record, resource, static_cast<std::int32_t>(*number));
    if (field == nullptr) return kFailed;
    *field = static_cast<std::int32_t>(*number);
    if (resource == server::kLifetime) request_update(record, kUpdateLifetime);
    return sizeof *field;
}

// With letters that no version has, servers would refuse to register the device, and could not put
// it right then.
bool is_binding(std::string_view text) {
    constexpr std::string_view kLetters("UMHTSNQ\0", 8);
    return text.find_first_not_of(kLetters) == text.npos;
}

int set_binding(Server* record, Bytes value) {
    const std::string_view text(reinterpret_cast<const char*>(value.data()), value.size());
    if (value.size() >= sizeof record->binding || !is_binding(text)) return kFailed;
    std::ranges::fill(record->binding, '\0');
    std::ranges::copy(value, record->binding);
    request_update(record, kUpdateBinding);
    return value.size();
}

int set_vzw_field(Server* record, int resource_instance, Bytes value) {
    if (resource_instance == kVzwIsRegistered) {
        AGENT_TRACE(DEBUG, "Writing VZW custom server/IsRegistered\n");
        return set_byte(&record->vzw_is_registered, value);
    }
    if (resource_instance != kVzwHoldOff) return kFailed;
    AGENT_TRACE(WARNING, "VZW custom server/ClientHoldOffTimer SHOULD not be written\n");
    return set_word(&record->vzw_hold_off, value);
}

int set_field(Server* record, int resource, int resource_instance, Bytes value) {
    switch (resource) {
        case server::kNotificationStoring:
            return set_byte(&record->notification_storing, value);
        case server::kBinding:
            return set_binding(record, value);
        case kVzwResource:
            return set_vzw_field(record, resource_instance, value);
    }
    return set_number(record, resource, value);
}

int write_handler(Lwm2mCoreContext* context, int object, int instance, int resource,
                  int resource_instance, const void* value, std::size_t length, bool* changed) {
    Server* record = Lwm2mServer_FindInstance(context, instance);
    if (record == nullptr) return kFailed;
    const int taken = set_field(record, resource, resource_instance, bytes_of(value, length));
    if (taken < 0) return taken;
    if (resource == server::kBinding) {
        AGENT_TRACE(DEBUG, "Server write: /%d/%d/%d/%d=%s\n", object, instance, resource,
                    resource_instance, record->binding);
    } else {
        std::int64_t number = 0;
        brant_lwm2m_utils_widen(&number, value, length);
        AGENT_TRACE(DEBUG, "Server write: /%d/%d/%d/%d=%d\n", object, instance, resource,
                    resource_instance, static_cast<int>(number));
    }
    return report_taken(taken, changed);
}

// The server is there again, and may have been given up for up to an hour.
void end_pause(Server* record) {
    if (record->state != State::kRegisterFailed && record->state != State::kRegisterFailedRetry) {
        return;
    }
    record->state = State::kRegister;
    record->attempts = 0;
}

int execute_handler(Lwm2mCoreContext* context, int, int instance, int resource, const void*,
                    std::size_t) {
    Server* record = Lwm2mServer_FindInstance(context, instance);
    if (record == nullptr) return kFailed;
    if (resource == server::kUpdateTrigger) {
        AGENT_TRACE(LOG, "Registration Update triggered for server %d\n", record->short_server_id);
        record->is_update_required = true;
        end_pause(record);
        return 0;
    }
    if (resource != server::kDisable) return kFailed;
    AGENT_TRACE(LOG, "Disable triggered for server %d\n", record->short_server_id);
    if (record->state == State::kNotRegistered) return 0;
    record->state = State::kSuspend;
    session().brant_lwm2m_send_srv_info(record, kSuspendingEvent);
    return 0;
}

// ---- Instances

int create_instance(Lwm2mCoreContext* context, int object, int instance) {
    AGENT_TRACE(DEBUG, "Creating server object instance /%d/%d\n", object, instance);
    return Lwm2mServer_AddServerObject(context, instance) != nullptr ? instance : kFailed;
}

void remove_record(Lwm2mCoreContext* context, Server* record) {
    AGENT_TRACE(DEBUG, "Calling ObjectStore_Delete for %d/%d", kServerObject, record->instance);
    forget_path(context, {kServerObject, record->instance});
    ListHead_Remove(record);
    m2mb_os_free(record);
}

// A resource that is deleted keeps its field: the registration cannot do without any.
int delete_handler(Lwm2mCoreContext* context, int, int instance, int resource, int) {
    if (instance < 0) {
        Lwm2mServer_ObjectDeleteHandler(context);
        return 0;
    }
    Server* record = Lwm2mServer_FindInstance(context, instance);
    if (record == nullptr) return kFailed;
    if (resource < 0) remove_record(context, record);
    return 0;
}

// What a replaced instance goes back to: the values of a new record.
NodePtr default_tree(const Server& fresh, int resource, int instances) {
    NodePtr tree = make_node(kResourceNode, resource);
    for (int id = 0; id < instances; ++id) {
        const Bytes value = field_of(fresh, resource, id);
        Lwm2mPathNode* node =
            Lwm2mPathNode_FindOrAddChild(tree.get(), id, kResourceInstanceNode, nullptr, false);
        if (value.empty() || Lwm2mPathNode_SetValue(node, value.data(), value.size()) != 0) {
            return nullptr;
        }
    }
    return tree;
}

}  // namespace

void Lwm2mServer_Define(Lwm2mCoreContext* context) {
    constexpr ObjectHandlers kObject{delete_handler, create_instance};
    constexpr ResourceHandlers kResource{write_handler, read_handler, execute_handler,
                                         accept_resource};
    Server fresh;
    set_defaults(&fresh);
    Lwm2mCore_DefineObject(context, "LWM2MServer", kServerObject, kAnyNumber, 1, &kObject);
    for (const Row& row : kResources) {
        Lwm2mCore_DefineResource(context, row.name, kServerObject, row.id, row.type, 1, 1,
                                 row.operations, &kResource, default_tree(fresh, row.id, 1).get());
    }
    if (brant_lwm2m_appconfig_get_operator_profile() != kForVzw) return;
    Lwm2mCore_DefineResource(context, "CustomVZWResource", kServerObject, kVzwResource, kInteger, 2,
                             2, kReadWrite, &kResource, default_tree(fresh, kVzwResource, 2).get());
}

Server* Lwm2mServer_AddServerObject(Lwm2mCoreContext* context, int instance) {
    AGENT_TRACE(DEBUG, "AddServerObject /x/%d", instance);
    if (context == nullptr || Lwm2mServer_FindInstance(context, instance) != nullptr) {
        return nullptr;
    }
    AGENT_TRACE(DEBUG, "Creating new server info");
    Server* record = m2mb::make<Server>().release();
    if (record == nullptr) {
        AGENT_TRACE(ERROR, "Failed to allocate memory for server object (instance %d)\n", instance);
        return nullptr;
    }
    record->instance = instance;
    set_defaults(record);
    ListHead_AddTail(record, &context->servers);
    return record;
}

void Lwm2mServer_ObjectDeleteHandler(Lwm2mCoreContext* context) {
    if (context == nullptr) return;
    for (Server& record : all(context)) {
        AGENT_TRACE(DEBUG, "Lwm2mServer_ObjectDeleteHandler removing %d/%d with SHSID %d",
                    kServerObject, record.instance, record.short_server_id);
        remove_record(context, &record);
    }
}

int Lwm2mCore_GetServerCount(const Lwm2mCoreContext* context) {
    if (context == nullptr) return 0;
    int count = 0;
    for (const Server& record : all(context)) count += record.has_server();
    return count;
}

// ---- By short server id

Server* Lwm2mServer_Find(const Lwm2mCoreContext* context, int short_server_id) {
    if (context == nullptr) {
        AGENT_TRACE(ERROR, "Couldn't find a server with SHSID %d. Invalid Context",
                    short_server_id);
        return nullptr;
    }
    Server* found = find_entry<Server>(context->servers, [&](const Server& record) {
        return record.short_server_id == short_server_id;
    });
    if (found == nullptr) {
        AGENT_TRACE(DEBUG, "Couldn't find a server with SSID = %d", short_server_id);
    }
    return found;
}

int Lwm2mServer_GetDefaultMinPeriod(const Lwm2mCoreContext* context, int short_server_id) {
    const Server* record = Lwm2mServer_Find(context, short_server_id);
    return record != nullptr ? record->default_min_period : 0;
}

int Lwm2mServer_GetDefaultMaxPeriod(const Lwm2mCoreContext* context, int short_server_id) {
    const Server* record = Lwm2mServer_Find(context, short_server_id);
    return record != nullptr ? record->default_max_period : kUnknownServersMaxPeriod;
}

int Lwm2mServer_GetLifetime(const Lwm2mCoreContext* context, int short_server_id) {
    const Server* record = Lwm2mServer_Find(context, short_server_id);
    return record != nullptr ? record->lifetime : kFailed;
}

int Lwm2mServer_GetBinding(const Lwm2mCoreContext* context, int short_server_id, char* out,
                           std::size_t size) {
    const Server* record = Lwm2mServer_Find(context, short_server_id);
    return record != nullptr && out != nullptr ? copy_text(record->binding, out, size) : kFailed;
}

bool Lwm2mServer_GetNotificationStoring(const Lwm2mCoreContext* context, int short_server_id) {
    const Server* record = Lwm2mServer_Find(context, short_server_id);
    return record != nullptr && record->notification_storing;
}

bool Lwm2mServer_IsRegistered(const Lwm2mCoreContext* context, int short_server_id) {
    const Server* record = Lwm2mServer_Find(context, short_server_id);
    return record != nullptr && record->is_registered();
}

bool Lwm2mServer_IsNotRegistered(const Lwm2mCoreContext* context, int short_server_id) {
    const Server* record = Lwm2mServer_Find(context, short_server_id);
    return record != nullptr && record->state == State::kNotRegistered;
}

bool Lwm2mServer_IsDisabled(const Lwm2mCoreContext* context, int short_server_id) {
    const Server* record = Lwm2mServer_Find(context, short_server_id);
    if (record == nullptr || !record->is_disabled()) return false;
    AGENT_TRACE(LOG, "Server with SSID=%d is DISABLED!", short_server_id);
    return true;
}

void Lwm2mServer_CheckSession(Lwm2mCoreContext* context, int short_server_id) {
    Server* record = Lwm2mServer_Find(context, short_server_id);
    if (record == nullptr || !record->has_registration()) return;
    record->is_update_required |= record->state != State::kUpdatingRegistration;
    record->is_session_doubtful = true;
}

void Lwm2mServer_NoteNewCall(Lwm2mCoreContext* context, bool has_new_address) {
    if (context == nullptr) return;
    for (Server& record : all(context)) {
        if (record.has_registration() && !has_new_address) continue;
        record.is_update_required = true;
        record.update_content |= kUpdateAddress;
        record.is_session_doubtful |= record.has_registration();
    }
}

void Lwm2mServer_NoteRequest(Lwm2mCoreContext* context, int short_server_id) {
    Server* record = Lwm2mServer_Find(context, short_server_id);
    if (record == nullptr || record->state != State::kUpdateRetry || record->is_back) return;
    record->is_back = true;
    record->update_wait_ms = 0;
}

// ---- By instance

Server* Lwm2mServer_FindInstance(const Lwm2mCoreContext* context, int instance) {
    if (context == nullptr) return nullptr;
    return find_entry<Server>(context->servers,
                              [&](const Server& record) { return record.instance == instance; });
}

int Lwm2mServer_GetShortServerId(const Lwm2mCoreContext* context, int instance) {
    const Server* record = Lwm2mServer_FindInstance(context, instance);
    return record != nullptr ? record->short_server_id : kFailed;
}

int Lwm2mServer_SetRegistrationState(Lwm2mCoreContext* context, int instance, State state) {
    Server* record = Lwm2mServer_FindInstance(context, instance);
    if (record == nullptr) return kFailed;
    record->state = state;
    record->attempts = 0;
    return 0;
}

int Lwm2mServer_SetWakeUpTime(Lwm2mCoreContext* context, int instance, std::uint64_t time_ms) {
    Server* record = Lwm2mServer_FindInstance(context, instance);
    if (record == nullptr) {
        AGENT_TRACE(WARNING,
                    "******* New WakeUP SMS received at %lld but unknown srvInstance %d *******",
                    static_cast<long long>(time_ms), instance);
        return kFailed;
    }
    record->last_wake_up_ms = time_ms;
    end_pause(record);
    AGENT_TRACE(LOG, "******* New WakeUP SMS received at %lld for SHSID %d *******",
                static_cast<long long>(time_ms), record->short_server_id);
    return record->short_server_id;
}

// ---- For the next pass of the registration

void Lwm2mServer_RequestUpdate(Lwm2mCoreContext* context, int short_server_id, int content) {
    if (context == nullptr) return;
    for (Server& record : all(context)) {
        if (short_server_id == kNoServer || record.short_server_id == short_server_id) {
            request_update(&record, content);
        }
    }
}

void Lwm2m_SetUpdateRegistration(Lwm2mCoreContext* context) {
    if (context == nullptr) {
        AGENT_TRACE(ERROR, "Lwm2m_SetUpdateRegistration fails. INVALID CONTEXT!");
        return;
    }
    if (context->status != kBootstrapped || context->finish_phase != kFinishIdle) return;
    for (Server& record : all(context)) {
        if (record.short_server_id == 0 || !record.has_server()) continue;
        record.is_update_required = true;
        AGENT_TRACE(DEBUG, "Registration update for ServerID %d scheduled\n",
                    record.short_server_id);
    }
}

void Lwm2mCore_UpdateAllServers(Lwm2mCoreContext* context, State state) {
    if (context == nullptr) {
        AGENT_TRACE(ERROR, "Lwm2mCore_UpdateAllServers called with invalid context.");
        return;
    }
    for (Server& record : all(context)) {
        if (!record.has_server()) continue;
        record.state = state;
        record.attempts = 0;
    }
}

void Lwm2mCore_DeregisterAllServers(Lwm2mCoreContext* context) {
    if (context == nullptr) {
        AGENT_TRACE(ERROR, "Lwm2mCore_DeregisterAllServers called with invalid context.");
        return;
    }
    for (Server& record : all(context)) {
        if (record.has_server() && record.state != State::kNotRegistered &&
            record.state != State::kDeregistering) {
            record.state = State::kDeregister;
        }
    }
}
