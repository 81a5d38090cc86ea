// +M2MSET. A record holds values of one instance. When it is complete it is written at once, or
// kept for +M2MCREATEOBJ or +M2MSTART.
#include <algorithm>
#include <utility>

#include "m2m/at/lwm2m_client/host.h"

using namespace lwm2m_client;

namespace lwm2m_at {
namespace {

// A letter for each resource, from 0: string, opaque, integer, float, boolean, link, or none.
constexpr std::string_view kTypeLetters = "soifbl";
constexpr std::pair<std::uint16_t, std::string_view> kResourceTypes[] = {
    {kSecurityObject, "sbioooioosiii"},
    {kServerObject, "iiii-ibs--lliiibbiiiibs"},
    {kAccessControlObject, "iiii"},
    {kDeviceObject, "ssss--iiiiii-issssssiil"},
    {kConnectivityMonitoringObject, "iiiissisiii"},
    {kFirmwareObject, "os-i-issii"},
    {kLocationObject, "ffffoif"},
    {kConnectivityStatisticsObject, "iiiiii--i"},
    {kSoftwareObject, "ssos-l-ibi--blsss"},
    {kCellularObject, "sibsiiiboool"},
    {kApnProfileObject, "ssbbissssiiiiiissssssiliii"},
    {kCapabilityObject, "sisbb--b"},
};

constexpr int kMostRecords = 16, kMostResources = 32;

Pieces pieces;
lwm2m_data* open_record;  // further resources are announced
lwm2m_data* kept;         // the oldest first

bool has_type(const lwm2m_uri& path, std::uint32_t type) {
    for (const auto& [object_id, letters] : kResourceTypes) {
        if (object_id != path.object_id) continue;
        return path.resource_id < letters.size() &&
               letters[path.resource_id] == kTypeLetters[type - LWM2M_TYPE_STRING];
    }
    return true;
}

void destroy(lwm2m_resource_info* resource) {
    lwm2m_value value = as_value(*resource);
    discard(value);
    heap::free(resource);
}

void destroy(lwm2m_data* record) {
    if (record == nullptr) return;
    for (auto*& first = record->instances->resources; first != nullptr;)
        destroy(std::exchange(first, first->next));
    heap::free(record->instances);
    heap::free(record);
}

lwm2m_data* new_record(const lwm2m_uri& path) {
    heap::Ptr<lwm2m_data> record(static_cast<lwm2m_data*>(heap::malloc(sizeof(lwm2m_data))));
    auto* const instance =
        static_cast<lwm2m_instance_info*>(heap::malloc(sizeof(lwm2m_instance_info)));
    if (record == nullptr || instance == nullptr) return heap::free(instance), nullptr;
    *instance = {nullptr, path.instance_id, 0, nullptr};
    *record = {nullptr, path.object_id, 1, instance};
    return record.release();
}

bool is_of(const lwm2m_data& record, std::uint16_t object_id, std::uint16_t instance_id) {
    return record.id == object_id && record.instances->id == instance_id;
}

// Takes the resource over. It replaces an earlier one of its id.
int put(lwm2m_instance_info& instance, lwm2m_resource_info* resource) {
    lwm2m_resource_info** link = &instance.resources;
    while (*link != nullptr && (*link)->id != resource->id) link = &(*link)->next;
    if (*link == nullptr && instance.resource_count == kMostResources)
        return destroy(resource), kNoMemory;
    resource->next = *link != nullptr ? (*link)->next : nullptr;
    lwm2m_resource_info* const earlier = std::exchange(*link, resource);
    earlier != nullptr ? destroy(earlier) : void(++instance.resource_count);
    return 0;
}

int add_to_record(const lwm2m_uri& path, lwm2m_value value) {
    if (open_record == nullptr) open_record = new_record(path);
    auto* const resource = static_cast<lwm2m_resource_info*>(
        open_record != nullptr ? heap::malloc(sizeof(lwm2m_resource_info)) : nullptr);
    if (resource == nullptr) return discard(value), kNoMemory;
    value.id = path.resource_id;
    *resource = as_resource(value);
    return put(*open_record->instances, resource);
}

// The open record joins a kept one of the same instance.
int keep_open_record() {
    if (open_record == nullptr) return 0;
    lwm2m_instance_info& instance = *open_record->instances;
    lwm2m_data** link = &kept;
    while (*link != nullptr && !is_of(**link, open_record->id, instance.id)) link = &(*link)->next;
    if (*link == nullptr) {
        if (lwm2m_idlist_count(kept) == kMostRecords) return kNoMemory;
        return *link = std::exchange(open_record, nullptr), 0;
    }
    int error = 0;
    while (error == 0 && instance.resources != nullptr)
        error =
            put(*(*link)->instances, std::exchange(instance.resources, instance.resources->next));
    destroy(std::exchange(open_record, nullptr));
    return error;
}

int write_open_record() {
    for (lwm2m_resource_info& resource : each(open_record->instances->resources)) {
        lwm2m_instance_info instance{nullptr, open_record->instances->id, 1, &resource};
        const lwm2m_data one{nullptr, open_record->id, 1, &instance};
        if (dxi_Net_LWM2M_Set_new(host.handle, &one) != 0) return kRefused;
    }
    destroy(std::exchange(open_record, nullptr));
    return 0;
}

int take_piece(const Parameters& given) {
    if (const int error = check(given, 4, 5)) return error;
    auto path = to_path(given[0]);
    const auto type = to_number(given[1], LWM2M_TYPE_OBJECT_LINK);
    const auto remaining = to_number(given[3]);
    const auto has_more = given.count == 5 ? to_flag(given[4]) : false;
    if (!path || type < std::uint32_t{LWM2M_TYPE_STRING} || !remaining || !has_more)
        return kBadParameter;
    if (!path->has(LWM2M_URI_RESOURCE) || path->has(LWM2M_URI_RESOURCE_INSTANCE)) return kBadPath;
    if (!has_type(*path, *type)) return kBadParameter;
    if (const int error = lwm2m_id_map_uri(&*path, kToServer)) return error;
    if (open_record != nullptr && !is_of(*open_record, path->object_id, path->instance_id))
        return kNoContinuation;

    if (const int error = pieces.add(*path, *type, given[2], *remaining)) return error;
    if (pieces.is_open()) return 0;
    if (const int error = add_to_record(*path, pieces.take())) return error;
    if (*has_more) return 0;
    const bool is_for_now = path->object_id > kAccessControlObject &&
                            lwm2m_instance_exists(path->object_id, path->instance_id);
    return is_for_now ? write_open_record() : keep_open_record();
}

void drop_unfinished() {
    pieces.drop();
    destroy(std::exchange(open_record, nullptr));
}

int close_record() {
    const int error = pieces.is_open() ? kNoContinuation : keep_open_record();
    drop_unfinished();
    return error;
}

}  // namespace

// A failure drops the record that is being built, so that the next command begins anew.
int set_value(const char* name, const Parameters& given) {
    const int error = take_piece(given);
    if (error == 0) return at_handler_ok(name);
    drop_unfinished();
    return error;
}

int create_from_record(std::uint16_t object_id, std::uint16_t instance_id) {
    if (const int error = close_record()) return error;
    lwm2m_data** found = nullptr;
    for (lwm2m_data** link = &kept; *link != nullptr; link = &(*link)->next) {
        if ((*link)->id == object_id) found = link;
        if (is_of(**link, object_id, instance_id)) break;
    }
    // One that has outlasted a restart has taken its values at once. It becomes the host's again.
    const bool is_there = lwm2m_instance_exists(object_id, instance_id);
    if (found == nullptr && !is_there) return kReservedObject;
    lwm2m_data* const record = found != nullptr ? std::exchange(*found, (*found)->next)
                                                : new_record(path_of(object_id, instance_id));
    if (record == nullptr) return kNoMemory;
    record->instances->id = instance_id;
    const int result = dxi_Net_LWM2M_Create_Object_Instance_new(host.handle, record);
    destroy(record);
    return refused_if(result);
}

int hand_over_records() {
    if (const int error = close_record()) return error;
    if (kept == nullptr) return 0;
    const lwm2m_config_data request{0, LWM2M_CONFIG_ACCOUNTS, kept};
    const int result = dxi_Net_LWM2M_Config_Bootstrap_Info(host.handle, &request);
    drop_records();
    return refused_if(result);
}

void drop_records() {
    drop_unfinished();
    while (kept != nullptr) destroy(std::exchange(kept, kept->next));
}

void drop_records(std::uint16_t object_id) {
    for (lwm2m_data** link = &kept; *link != nullptr;) {
        (*link)->id == object_id ? destroy(std::exchange(*link, (*link)->next))
                                 : void(link = &(*link)->next);
    }
}

}  // namespace lwm2m_at
