/*
 * Carries values between the object layer and the applications, turning lwm2m_value records into
 * linked lwm2m_resource_info records and back. Messages go out through hooks, which may be unset.
 * A get reads an object into an array and then moves the values into the caller's list, while
 * observers receive a message built on the stack. Conversion copies the record but not the data it
 * refers to, so of two converted records only one may be cleared.
 */
#include "dataservices/iot_app/lwm2m/engine/applications.h"

#include <cstring>
#include <span>
#include <utility>

#include "dataservices/iot_app/lwm2m/engine/hooks.h"
#include "dataservices/iot_app/pcx/clients.h"

IOTAPP_LOG_SOURCE("objects");

using namespace lwm2m_client;

// Unset members are allowed: tell_applications then returns 0 and hand_to_observers returns false.
Hooks lwm2m_client::hooks;

namespace {

template <class To, class From>
To convert(const From& from) {
    To to;
    std::memset(&to, 0, sizeof to);  // a module sees the gaps too
    to.type = from.type;
    to.id = from.id;
    to.value = from.value;
    to.block1_more = from.block1_more;
    to.block1_number = from.block1_number;
    to.block1_size = from.block1_size;
    to.block1_offset = from.block1_offset;
    to.size1 = from.size1;
    return to;
}

// The records give up what they own.
bool move_to_list(std::span<lwm2m_value> values, lwm2m_instance_info& instance) {
    // The old list is detached as it is freed, so a failure further down never leaves the instance
    // pointing at freed records.
    free_resources(std::exchange(instance.resources, nullptr));
    instance.resource_count = 0;
    // end holds the address of the link to fill next, which keeps the array's order and needs no
    // special case for the first record.
    lwm2m_resource_info** end = &instance.resources;
    for (lwm2m_value& value : values) {
        // Zeroed memory gives a null next, so the list is properly ended after each step. If the
        // third of three allocations fails, the instance holds two records with a count of 2, and
        // the third value still belongs to the array.
        auto* const resource = static_cast<lwm2m_resource_info*>(lwm2m_calloc(1, sizeof **end));
        if (resource == nullptr) {
            LWM2M_LOG(ERROR, "MALLOC FAILED \n");
            return false;
        }
        resource->id = value.id;
        // With its type undefined, the source no longer lays claim to the data, and freeing the
        // array later does not free what the list now holds.
        resource->type = std::exchange(value.type, LWM2M_TYPE_UNDEFINED);
        resource->value = value.value;
        *std::exchange(end, &resource->next) = resource;
        ++instance.resource_count;
    }
    return true;
}

}  // namespace

int lwm2m_notify_state(lwm2m_event event) {
    lwm2m_info message{};
    message.msg_type = LWM2M_MSG_EVENT;
    message.event = event;
    return tell_applications(&message);
}

int lwm2m_client::tell_applications(lwm2m_info* message) {
    return hooks.send_to_applications != nullptr ? hooks.send_to_applications(message) : 0;
}

int lwm2m_client::get_for_application(std::uint8_t flags, std::uint32_t ids, lwm2m_data* result,
                                      lwm2m_object* object) {
    if (result == nullptr || object == nullptr) {
        LWM2M_LOG(ERROR, "PASSED ARGUMENTS ARE NULL \n");
        return -1;
    }
    const bool is_resource = (flags & LWM2M_URI_RESOURCE) != 0;
    if (!is_resource && (flags & LWM2M_URI_INSTANCE) == 0) {
        LWM2M_LOG(HIGH, " OBJECT INFO IS REQUESTED \n");
        return -1;
    }
    LWM2M_LOG(HIGH, is_resource ? " RESOURCE IS REQUESTED \n" : " INSTANCE  IS REQUESTED \n");
    if (result->instances == nullptr) {
        LWM2M_LOG(ERROR, "NULL VALUE PASSED FOR INASTANCE \n");
        return -1;
    }

    const ModemPatience patience(kModemPatienceMs);
    int count = is_resource ? 1 : 0;
    // For a whole instance the count starts at 0 and read supplies the array, which is why it gets
    // the addresses of both variables. A null array is an error only for a single resource.
    lwm2m_value* values = value_array_new(count);
    if (is_resource && values == nullptr) return -1;
    // The upper 16 bits of ids are the resource id: 0x00050002 gives 5. The full word still goes
    // to read.
    if (is_resource) values->id = ids >> 16;
    // Some values depend on who asks. An application learns what a server of our version would.
    lwm2m_server asker{};
    asker.version = cfg_info.version;
    // Values are moved only after a successful read. The array is freed either way, and by then
    // holds just what was not moved.
    const bool is_done =
        object->read(ids, &count, &values, object, kWholeResource, &asker) == coap::kContent &&
        move_to_list(std::span(values, count), *result->instances);
    value_array_free(count, values);
    return is_done ? 0 : -1;
}

// Takes only the first resource of the first instance. The value shares its data with the request,
// so it must not outlive the request or be cleared separately.
bool lwm2m_client::value_to_set(const lwm2m_data* request, std::uint16_t* instance_id,
                                lwm2m_value* value) {
    if (request == nullptr || request->instances == nullptr) return false;
    if (request->instances->resources == nullptr) return false;
    *instance_id = request->instances->id;
    *value = as_value(*request->instances->resources);
    return true;
}

bool lwm2m_client::hand_to_observers(std::uint16_t object_id, std::uint16_t instance_id,
                                     const lwm2m_value& value) {
    if (hooks.tell_observers == nullptr) return false;
    lwm2m_resource_info resource = as_resource(value);
    // Instance and data live on this stack frame and the resource borrows the caller's data, so
    // the hook may use the message only during the call.
    lwm2m_instance_info instance{nullptr, instance_id, 1, &resource};
    const lwm2m_data data{nullptr, object_id, 1, &instance};
    return hooks.tell_observers(path_of(object_id, instance_id, value.id).flags, object_id,
                                instance_id, value.id, &data) == 1;
}

lwm2m_value lwm2m_client::as_value(const lwm2m_resource_info& resource) {
    return convert<lwm2m_value>(resource);
}

lwm2m_resource_info lwm2m_client::as_resource(const lwm2m_value& value) {
    return convert<lwm2m_resource_info>(value);
}

void lwm2m_client::free_resources(lwm2m_resource_info* list) {
    for (const lwm2m_resource_info& resource : each(list)) {
        // value_clear works on a temporary copy, which is enough to release the data because the
        // copy refers to the same data as the record.
        lwm2m_value value = as_value(resource);
        value_clear(&value);
    }
    lwm2m_idlist_free(list);
}

void lwm2m_client::free_data(lwm2m_data* list) {
    for (const lwm2m_data& object : each(list)) {
        // Works from the inside out: freeing the outer records first would lose the only pointers
        // to the lists below them.
        for (const lwm2m_instance_info& instance : each(object.instances)) {
            free_resources(instance.resources);
        }
        lwm2m_idlist_free(object.instances);
    }
    lwm2m_idlist_free(list);
}
