#include "m2m/lwm2m/client/host.h"

#include <optional>
#include <string>

#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/client/client.h"
#include "m2m/lwm2m/client/dynamic.h"
#include "m2m/lwm2m/client/managed.h"

TRACE_SOURCE("brant_lwm2m_obj_if", TC_LWM2M);

using namespace lwm2m;

#define PATH_IDS(path) (path).object, (path).instance, (path).resource, (path).resource_instance

namespace {

constexpr int kFirmwareObject = 5;

bool are_given(bool all) {
    if (!all) AGENT_TRACE(ERROR, "client is not defined");
    return all;
}

bool is_closed(int object) {
    if ((object > kAccessControlObject && object != kFirmwareObject) ||
        brant_lwm2m_appconfig_get_write_test()) {
        return false;
    }
    AGENT_TRACE(ERROR, "Operation not allowed on Object %d", object);
    return true;
}

// Also in a test of the Security object, no key is told: a whole fleet may share it.
bool is_readable(TarnStaticClient* client, int object, int resource) {
    if (object != kSecurityObject) return TarnStaticClient_IsReadable(client, object, resource);
    return resource != security::kSecretKey && resource != security::kSmsSecretKeys;
}

int index_of(const ResourcePath& path) {
    return path.resource_instance == kNoId ? 0 : path.resource_instance;
}

// Nothing for a value that is not there, or is only an action.
std::optional<std::string> copy_of(TarnStaticClient* client, const ResourcePath& path) {
    const auto* definition =
        definition_lookup_resource(client->core->definitions, path.object, path.resource);
    const void* value = nullptr;
    std::size_t length = 0;
    if (definition == nullptr || !definition->is_stored ||
        TarnStaticClient_ReadValue(client, path.object, path.instance, path.resource,
                                   index_of(path), &value, &length) < 0) {
        return std::nullopt;
    }
    return std::string(static_cast<const char*>(value), length);
}

// A task that serves no agent yet finds the agent's client by its id from then on.
TarnStaticClient* client_for(const host::Request* request) {
    if (request == nullptr) return nullptr;
    if (getTaskLwm2mAgentId(nullptr) != request->agent) {
        if (getTaskLwm2mCurrentAction(nullptr) != kNoAction) return nullptr;
        brant_lwm2m_task_set_agent(nullptr, request->agent);
    }
    return brant_lwm2m_appconfig_get_client_info();
}

// One directory of custom values, on its way back into memory. Creating an instance gives its items
// their first values and files, so the old files are read from copies.
class Restore {
  public:
    Restore(int agent, TarnStaticClient* client) : agent_(agent), client_(client) {
        custom_directory(agent, directory_);
    }

    int run() {
        const std::string list = std::string(directory_) + kWhiteListFile;
        const FileContent file = read_whole_file(list.c_str());
        if (!file) {
            AGENT_TRACE(LOG, "Whitelist file %s not present", list.c_str());
            return 0;
        }
        if (brant_lwm2m_utils_files_copy_dir(directory_) != 0) {
            AGENT_TRACE(WARNING, "Backup errors occur. Restore of values could be compromized. ");
        }
        int count = 0;
        for (const ResourcePath& path : listed_custom_paths(file.text())) count += restore(path);
        brant_lwm2m_utils_files_remove_copies(directory_);
        return count;
    }

  private:
    bool has_instance(const ResourcePath& path) const {
        return TarnStaticClient_PathExists(client_, path.object, path.instance, -1) ==
               client::kSuccess;
    }

    // By a new description. The host's value of old would hide what is written from now on.
    bool is_shared_by_now(const ResourcePath& path) const {
        return MGMTData_IsDynamic(client_, path.object) == 0 &&
               TarnStaticClient_IsReadable(client_, path.object, path.resource) &&
               TarnStaticClient_IsWritable(client_, path.object, path.resource);
    }

    bool restore(const ResourcePath& path) const {
        const bool is_new = !has_instance(path);
        if (is_new) {
            MGMTData_CallInitFunction(client_, brant_lwm2m_get_init_fn(nullptr, path.object),
                                      path.object, path.instance);
            if (!has_instance(path)) return false;
        }
        const ResourceType type =
            TarnStaticClient_GetResourceType(client_, path.object, path.resource);
        if (type == kInvalidType || is_shared_by_now(path)) return false;
        AGENT_TRACE(DEBUG, "Adding /%d/%d/%d/%d to whitelist.", PATH_IDS(path));
        if (brant_lwm2m_whitelist_add(agent_, &path, nullptr, 0, type, kInMemory) != kStored) {
            return false;
        }
        WhiteListItem* item = brant_lwm2m_whitelist_find(agent_, &path);
        const FileContent usual = read_copy(kDefaultFilePrefix, path), last = read_copy("", path);
        if (usual) set(item, usual, ValueSlot::kDefault, kInMemory);
        if (last && set(item, last, ValueSlot::kCurrent, is_new ? kInFileToo : kInMemory)) {
            return true;
        }
        // Its copy may have failed; the file itself is still better than the default.
        if (brant_lwm2m_obj_if_read_value(item, ValueSlot::kCurrent) != 0 && usual) {
            set(item, usual, ValueSlot::kCurrent, kInMemory);
        }
        return true;
    }

    FileContent read_copy(const char* prefix, const ResourcePath& path) const {
        return read_whole_file(
            (std::string(directory_) + kCopyPrefix + prefix + custom_file_name(path)).c_str());
    }

    static bool set(WhiteListItem* item, const FileContent& value, ValueSlot slot, StoreMode mode) {
        return has_taken_effect(
            brant_lwm2m_obj_if_store_value(item, value.data.get(), value.size, slot, mode));
    }

    int agent_;
    TarnStaticClient* client_;
    char directory_[kCustomDirSize];
};

}  // namespace

// ---- Resources

int brant_lwm2m_read(TarnStaticClient* client, const ResourcePath* path, const void** value,
                     std::size_t* length, ResourceType* type) {
    if (!are_given(client && path && value && length && type)) return host::kBadArguments;
    const auto [object, instance, resource, unused] = *path;
    AGENT_TRACE(DEBUG, "brant_lwm2m_read: /%d/%d/%d/%d", PATH_IDS(*path));
    if (is_closed(object)) return host::kNotReadable;
    *type = TarnStaticClient_GetResourceType(client, object, resource);
    if (!is_readable(client, object, resource)) {
        AGENT_TRACE(ERROR, "NotReadable");
        return host::kNotReadable;
    }
    AGENT_TRACE(DEBUG, "brant_lwm2m_read type: %d", *type);
    if (*type == kInvalidType || *type == kNone) return host::kNotReadable;

    if (TarnStaticClient_ReadValue(client, object, instance, resource, index_of(*path), value,
                                   length) >= 0) {
        AGENT_TRACE(DEBUG, "TarnStaticClient_GetResourceInstanceValue Success");
        return host::kDone;
    }
    const int reason = Lwm2m_GetLastError();
    if (reason >= kInternalError) {
        AGENT_TRACE(ERROR, "TarnStaticClient_GetResourceInstanceValue TarnResult_InternalError");
        return host::kInternalError;
    }
    AGENT_TRACE(ERROR, "TarnStaticClient_GetResourceInstanceValue TarnResult_Unspecified");
    return reason == kNotFound ? host::kNotFound : host::kNotReadable;
}

int brant_lwm2m_write(TarnStaticClient* client, const ResourcePath* path, const void* data,
                      std::size_t length, bool is_internal, ResourceType* type) {
    if (!are_given(client && path && data)) return host::kNotWritten;
    const auto [object, instance, resource, unused] = *path;
    AGENT_TRACE(DEBUG, "brant_lwm2m_write: /%d/%d/%d/%d", PATH_IDS(*path));
    const char* directory = getTaskLwm2mPersistencePath(nullptr);
    if (directory == nullptr || directory[0] == '\0') {
        AGENT_TRACE(ERROR, "ERROR: working dir not resolved by the agent!");
        return host::kInternalError;
    }
    if (!is_internal && is_closed(object)) return host::kNotWritten;

    const auto write = [&](const void* value, std::size_t size) {
        return TarnStaticClient_WriteValue(client, object, instance, resource, index_of(*path),
                                           value, size) == 0;
    };
    const std::optional<std::string> before = copy_of(client, *path);
    const bool is_written = write(data, length);
    int result = is_written ? host::kDone : host::kNotWritten;
    if (object == kSecurityObject) {
        AGENT_TRACE(DEBUG, "TarnStaticClient_SetSecurityResourceValue returned (%d)", result);
    }
    if (type != nullptr) *type = TarnStaticClient_GetResourceType(client, object, resource);
    if (is_written && TarnStaticClient_KeepsPersistence(client) &&
        !Lwm2mCore_PersistInstance(client->core, object, instance)) {
        if (before) write(before->data(), before->size());
        result = host::kNotWritten;
    }
    return result;
}

int brant_lwm2m_exec(TarnStaticClient* client, const ResourcePath* path) {
    if (!are_given(client && path)) return host::kBadArguments;
    const auto [object, instance, resource, unused] = *path;
    AGENT_TRACE(DEBUG, "brant_lwm2m_exec: /%d/%d/%d/%d", PATH_IDS(*path));
    if (is_closed(object) || !TarnStaticClient_IsExecutable(client, object, resource)) {
        return host::kNotExecutable;
    }
    if (TarnStaticClient_Execute(client, object, instance, resource, nullptr, 0) >= 0) {
        return host::kDone;
    }
    AGENT_TRACE(ERROR, "EXEC KO!");
    return host::kInternalError;
}

int brant_lwm2m_get_type(TarnStaticClient* client, const ResourcePath* path, ResourceType* type) {
    if (client == nullptr || path == nullptr || type == nullptr) return host::kBadArguments;
    *type = TarnStaticClient_GetResourceType(client, path->object, path->resource);
    return host::kDone;
}

int brant_lwm2m_obj_if_read(const host::Request* request, const void** value, std::size_t* length,
                            ResourceType* type) {
    TarnStaticClient* client = client_for(request);
    if (client == nullptr) return host::kBadArguments;
    return brant_lwm2m_read(client, &request->path, value, length, type);
}

int brant_lwm2m_obj_if_write(const host::Request* request, const void* data, std::size_t length,
                             ResourceType* type) {
    TarnStaticClient* client = client_for(request);
    if (client == nullptr || data == nullptr) return host::kBadArguments;
    if (!TarnStaticClient_IsWritable(client, request->path.object, request->path.resource)) {
        AGENT_TRACE(ERROR, "Resource not writable");
        return host::kNotWritten;
    }
    return brant_lwm2m_write(client, &request->path, data, length, false, type);
}

int brant_lwm2m_obj_if_exec(const host::Request* request) {
    TarnStaticClient* client = client_for(request);
    return client != nullptr ? brant_lwm2m_exec(client, &request->path) : host::kBadArguments;
}

// ---- Custom values

int brant_lwm2m_set_custom(const ResourcePath* path, const void* data, std::size_t length) {
    if (path == nullptr) return host::kNoPath;
    if (data == nullptr) return kFailed;
    const int stored = brant_lwm2m_obj_if_store_value(find_hosts_item(*path), data, length,
                                                      ValueSlot::kCurrent, kInFileToo);
    if (!has_taken_effect(stored)) return kFailed;
    if (stored != kStored) {
        AGENT_TRACE(WARNING, "LWM2M SET CUSTOM WARNING(%d, %d, %d, %d): %s", PATH_IDS(*path),
                    stored == kNotInMemory
                        ? "Persistency of new value done but current value compromized."
                        : "Current value changed but persistency of new value compromized.");
    }
    if (brant_lwm2m_monitor_notify(path) == kFailed) {
        AGENT_TRACE(ERROR, "Unable to send Primitive for monitoring");
    }
    TarnStaticClient_MarkChangedAllAgents(path->object, path->instance, path->resource);
    return 0;
}

int brant_lwm2m_obj_if_restore_values(int agent, TarnStaticClient* client) {
    // Each agent restores the common directory, and one must not remove the other's copies.
    const Guard guard(brant_lwm2m_common_mutex());
    if (!guard || client == nullptr) return 0;
    const int count = Restore(agent, client).run();
    Brant_DynamicObject_ReplaceRights(client);
    return count;
}

// ---- Monitoring

int brant_lwm2m_obj_if_set_monitor(const ResourcePath* path, int action, const Watcher& watcher) {
    if (path == nullptr) return kBadArgument;
    const ResourcePath entry{path->object, 0, 0, 0};
    return brant_lwm2m_set_monitor_status(&entry, action, host::kMonitoredLimit, watcher);
}

int brant_lwm2m_get_monitor_list(ResourcePath (&items)[host::kMonitoredLimit],
                                 std::uint32_t module) {
    const int count = brant_lwm2m_list_monitored(items, host::kMonitoredLimit, module);
    if (count < 0) AGENT_TRACE(ERROR, "brant_lwm2m_get_monitor_list: error in reporting data back");
    return count;
}
