#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string>
#include <string_view>

#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/client/client.h"
#include "m2m/lwm2m/client/dynamic.h"
#include "m2m/lwm2m/client/host.h"
#include "m2m/lwm2m/services/device.h"
#include "m2m/lwm2m/start/task.h"

TRACE_SOURCE("lwm2m_custom", TC_LWM2M);

using namespace lwm2m;

namespace {

// ---- Objects that XML files describe

constexpr int kNoParser = 255;
constexpr int kMostInstances = 100, kMostResourceInstances = 10;
constexpr std::size_t kLongestName = 49, kLongestLine = 80;

ResourceType type_of(const lwm2m_xml_resource_def& resource) {
    if (resource.operations == M2MB_LWM2M_XML_E) return kNone;
    if (resource.type > M2MB_LWM2M_XML_OBJLNK) return kInvalidType;
    return static_cast<ResourceType>(kString + int{resource.type});
}

Operations operations_of(const lwm2m_xml_resource_def& resource) {
    constexpr Operations kByCode[] = {kRead, kWrite, kReadWrite, kExecute};
    return resource.operations < std::size(kByCode) ? kByCode[resource.operations] : kNoOperations;
}

void define_resources(TarnStaticClient* client, const M2MB_LWM2M_XML_OBJECT_T& object) {
    const M2MB_LIST_NODE_T* node = object.resources != nullptr ? object.resources->first : nullptr;
    for (; node != nullptr; node = node->next) {
        const auto& from = *static_cast<const lwm2m_xml_resource_def*>(node->item);
        const DynamicResourceDescription resource{
            .object = object.id,
            .resource = from.id,
            .type = type_of(from),
            .operations = operations_of(from),
            .name = from.name != nullptr ? from.name : "",
            .maximum_instances = from.single_instance ? 1 : kMostResourceInstances};
        if (Brant_DynamicObject_DefineResource(client, &resource) != 0) {
            AGENT_TRACE(ERROR, "Failed to define XML object resource %d of object %d.", from.id,
                        object.id);
        }
    }
}

int brant_lwm2m_define_xml_object(TarnStaticClient* client, m2mb_lwm2m_xml_handle* parser,
                                  const char* path) {
    M2MB_LWM2M_XML_OBJECT_T object{};
    if (m2mb_lwm2m_xml_load_file(parser, &object, path, M2MB_LWM2M_XML_1_0) != m2mb::kDone) {
        AGENT_TRACE(ERROR, "Failed to parse XML file %s.", path);
        return kFailed;
    }
    AGENT_TRACE(LOG, "XML file of object %d parsed.", object.id);
    const std::string name(
        std::string_view(object.name ? object.name : "").substr(0, kLongestName));
    const DynamicObjectDescription description{object.id, name.c_str(), object.mandatory,
                                               object.single_instance ? 1 : kMostInstances};
    const int result = Brant_DynamicObject_DefineObject(client, &description);
    if (result == 0) {
        define_resources(client, object);
    } else {
        AGENT_TRACE(ERROR, "Failed to define XML object %d.", object.id);
    }
    m2mb_lwm2m_xml_obj_free(parser, &object);
    return result;
}

// The files that the folder's list names, or else all of them.
void brant_lwm2m_load_xml_folder(TarnStaticClient* client, m2mb_lwm2m_xml_handle* parser,
                                 const std::string& folder) {
    const auto define = [&](const char* path) {
        if (brant_lwm2m_define_xml_object(client, parser, path) == 0) return;
        AGENT_TRACE(ERROR, "Failed to setup info from %s.", path);
    };
    if (const FileContent list = read_whole_file((folder + kWhiteListFile).c_str())) {
        for (std::string_view left = list.text(); !left.empty();) {
            const std::size_t end = std::min(left.find('\n'), left.size() - 1) + 1;
            std::string line(left.substr(0, std::min(end, kLongestLine)));
            left.remove_prefix(end);
            const char* name = brant_lwm2m_utils_ltrim(brant_lwm2m_utils_rtrim(line.data()));
            if (name[0] != '\0') define((folder + name).c_str());
        }
    } else if (ListHead* files = brant_lwm2m_utils_files_scan(folder.c_str(), false)) {
        for (const ScanEntry& file : entries<ScanEntry>(*files)) define(file.path);
        brant_lwm2m_utils_files_deleteScanInfo(files);
    }
}

int brant_lwm2m_load_custom_objects(int agent, TarnStaticClient* client) {
    const bool was_open = getTaskLwm2mHandle(nullptr, kXmlSlot) != nullptr;
    open_xml_parser();
    auto* parser = static_cast<m2mb_lwm2m_xml_handle*>(getTaskLwm2mHandle(nullptr, kXmlSlot));
    if (parser == nullptr) {
        AGENT_TRACE(ERROR, "Not able to load custom object. NULL Handle. ");
        return kNoParser;
    }
    const auto load = [&](const char* whose, const std::string& folder) {
        AGENT_TRACE(LOG, " **************** Loading %s custom objects ****************", whose);
        brant_lwm2m_load_xml_folder(client, parser, folder);
    };
    load("CLIENT", "XML/");
    if (brant_lwm2m_utils_get_root_mode()) load("common", "lwm2m/XML/");
    load("task", std::string("lwm2m/") + brant_lwm2m_agent_name(agent) + "/XML/");
    if (!was_open) brant_lwm2m_utils_xml_deinit();
    return 0;
}

// ---- Values

// From copies, since loading one value may write the files of others. All lie in one tree.
void load_value_files(TarnStaticClient* client, ListHead& files) {
    if (files.empty()) AGENT_TRACE(LOG, "No Info to load.");
    SplitPath tree{};
    const auto splits = [&](const ScanEntry& file) {
        return brant_lwm2m_utils_split_path(file.path, &tree) == 0;
    };
    const bool has_tree = find_entry<ScanEntry>(files, splits) != nullptr;
    const bool has_copies = has_tree && brant_lwm2m_utils_files_copy_dir(tree.directory) == 0;
    for (ScanEntry& file : entries<ScanEntry>(files)) {
        SplitPath parts;
        if (has_copies && brant_lwm2m_utils_split_path(file.path, &parts) == 0) {
            const std::string copy = std::string(parts.directory) + kCopyPrefix + parts.name;
            TarnStaticClient_LoadValuesFile(client, copy.c_str());
        } else if (file.path[0] != '\0') {
            TarnStaticClient_LoadValuesFile(client, file.path);
        }
        ListHead_Remove(&file);
        m2mb_os_free(&file);
    }
    if (has_tree) brant_lwm2m_utils_files_remove_copies(tree.directory);
}

// What the module cannot know itself, until the host sets it.
constexpr struct DefaultValue {
    ResourcePath path;
    std::int32_t number = 0;
    const char* text = nullptr;  // instead
    bool is_common = true;
} kDefaultValues[] = {
    {{3, 0, 6, 0}},
    {{3, 0, 6, 1}},
    {{3, 0, 6, 2}},  // power sources
    {{3, 0, 7, 0}},
    {{3, 0, 7, 1}},
    {{3, 0, 7, 2}},  // their voltages
    {{3, 0, 8, 0}},
    {{3, 0, 8, 1}},
    {{3, 0, 8, 2}},                        // and currents
    {{3, 0, 9, 0}, 100},                   // battery level
    {{3, 0, 17, 0}, 0, "CellularModule"},  // device type
    {{3, 0, 20, 0}},                       // battery status
    {{33205, 0, 0, 0}, 0, "", false},      // application data
};

bool add_default(int agent, const DefaultValue& value) {
    const int owner = value.is_common ? kAgentCommon : agent;
    const ResourcePath& path = value.path;
    const int result =
        value.text != nullptr
            ? brant_lwm2m_whitelist_add(owner, &path, value.text, std::strlen(value.text),
                                        value.is_common ? kString : kOpaque, kInMemory)
            : brant_lwm2m_whitelist_add(owner, &path, &value.number, sizeof value.number, kInteger,
                                        kInMemory);
    if (has_taken_effect(result)) return true;
    AGENT_TRACE(ERROR, " Failed to whitelist resource /%d/%d/%d/%d.", path.object, path.instance,
                path.resource, path.resource_instance);
    return false;
}

int load_custom_values(int agent, TarnStaticClient* client) {
    int count = brant_lwm2m_obj_if_restore_values(kAgentCommon, client);
    count += brant_lwm2m_obj_if_restore_values(agent, client);
    for (const DefaultValue& value : kDefaultValues) count += add_default(agent, value);
    return count;
}

}  // namespace

int lwm2m::open_xml_parser() {
    return brant_lwm2m_utils_xml_init([](auto...) {});
}

int brant_lwm2m_load_custom_config(int agent, TarnStaticClient* client, ListHead* value_files) {
    int result = 0;
    AGENT_TRACE(LOG, " **************** Loading Custom Configuration **************** ");
    if (agent == kAgentBrn && brant_lwm2m_load_custom_objects(agent, client) != 0) {
        AGENT_TRACE(ERROR, "Failed to load custom objects. TaskID %d.", agent);
        result = kCustomFailed;
    }
    AGENT_TRACE(LOG, " **************** Loading values from files ****************");
    load_value_files(client, *value_files);
    AGENT_TRACE(LOG, " **************** Loading Custom Resources ****************");
    if (load_custom_values(agent, client) == 0) {
        AGENT_TRACE(ERROR, "Failed to load custom resources. TaskID %d.", agent);
        result = kCustomFailed;
    }
    return result;
}
