// The host's instances, and its view of the client's objects.
#include "m2m/at/lwm2m_client/host.h"

using namespace lwm2m_client;

namespace lwm2m_at {
namespace {

// A list of one path.
struct OnePath : lwm2m_observe_info {
    explicit OnePath(const lwm2m_uri& path)
        : lwm2m_observe_info{1, &node},
          node{nullptr, static_cast<std::uint8_t>(path.flags), path.object_id, path.instance_id,
               path.resource_id} {}
    OnePath(const OnePath&) = delete;

    lwm2m_id_info node;
};

int create_one(std::uint16_t object_id, std::uint16_t instance_id) {
    if (is_client_object(object_id)) return create_from_record(object_id, instance_id);
    lwm2m_instance_info instance{nullptr, instance_id, 0, nullptr};
    const lwm2m_data data{nullptr, object_id, 1, &instance};
    const int result = dxi_Net_LWM2M_Create_Object_Instance_new(host.handle, &data);
    // An instance that a server wants must be new, but a host that restarts first brings back its
    // own.
    if (result == LWM2M_EXISTS && (host.begins_anew || !awaits_creation(object_id))) {
        note_brought_back(object_id, instance_id);
        tell_observations(object_id, instance_id);  // it knows of none
        return 0;
    }
    if (result != 0) return kRefused;
    drop_records(object_id);  // the host keeps the values of its own objects
    note_created(object_id, instance_id);
    return 0;
}

int delete_one(std::uint16_t object_id, std::uint16_t instance_id) {
    const OnePath path(path_of(object_id, instance_id));
    return refused_if(dxi_Net_LWM2M_Delete_Object_Instance_new(host.handle, &path));
}

// The answer names those for which it has worked. It is ERROR when there is none.
int for_each_instance(const char* name, const Parameters& given,
                      int (*work)(std::uint16_t object_id, std::uint16_t instance_id)) {
    if (const int error = check(given, 2, Parameters::kMost)) return error;
    std::uint16_t ids[Parameters::kMost];
    for (int place = 0; place < given.count; ++place) {
        const auto id = to_number(given[place], kNoId - 1);
        if (!id) return kBadParameter;
        ids[place] = *id;
    }
    if (is_client_object(ids[0])) {
        if (!allows(ids[0], kCreatable)) return kReservedObject;
        if (given.count != 2) return kBadCount;
    }
    int error = lwm2m_id_map_object(&ids[0], kToServer);
    if (error != 0) return error;

    Text done;
    for (int place = 1; place < given.count; ++place) {
        if ((error = work(ids[0], ids[place])) != 0) continue;
        done.view().empty() ? done.add("%s: %d", name, ids[place]) : done.add(", %d", ids[place]);
    }
    return done.view().empty() && error != 0 ? error : answer(name, done.add("\n"));
}

}  // namespace

int create_instances(const char* name, const Parameters& given) {
    return for_each_instance(name, given, create_one);
}

int delete_instances(const char* name, const Parameters& given) {
    return for_each_instance(name, given, delete_one);
}

int get_values(const char* name, const Parameters& given) {
    if (const int error = check(given, 1, 1)) return error;
    const auto path = to_path(given[0]);
    if (!path) return kBadParameter;
    if (path->has(LWM2M_URI_RESOURCE_INSTANCE)) return kBadPath;
    const OnePath request(*path);
    lwm2m_data* data;
    if (dxi_Net_LWM2M_Get_new(host.handle, &request, &data) != 0) return kRefused;

    Text lines;
    int error = 0;
    for (const lwm2m_instance_info& instance : each(data->instances)) {
        for (const lwm2m_resource_info& resource : each(instance.resources)) {
            if (error != 0) break;
            error = value_lines(path_of(data->id, instance.id, resource.id), as_value(resource),
                                [&](const char* line) { lines.add("%s:%s", name, line); });
        }
    }
    free_data(data);
    return error != 0 ? error : answer(name, lines);
}

int subscribe(const char* name, const Parameters& given) {
    if (const int error = check(given, 2, 2)) return error;
    const auto path = to_path(given[0]);
    const auto begins = to_flag(given[1]);
    if (!path || !begins) return kBadParameter;
    if (path->has(LWM2M_URI_RESOURCE_INSTANCE) || !allows(path->object_id, kObservable))
        return kBadPath;
    const OnePath request(*path);
    const int result = *begins ? dxi_Net_LWM2M_Observe_new(host.handle, on_change, &request)
                               : dxi_Net_LWM2M_Cancel_Observe_new(host.handle, &request);
    return result != 0 ? kRefused : at_handler_ok(name);
}

}  // namespace lwm2m_at
