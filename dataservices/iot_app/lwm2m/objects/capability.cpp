// Object 15: capabilities of the device, which a server switches and an application provides.
#include "core/storage/efs/efs.h"
#include "dataservices/iot_app/lwm2m/objects/objects.h"
#include "dataservices/iot_app/lwm2m/objects/parts.h"

IOTAPP_LOG_SOURCE("object_devicecap");

using namespace lwm2m_client;

namespace {

enum Resource : std::uint16_t {
    kProperty,
    kGroup,
    kDescription,
    kAttached,
    kEnabled,
    kEnable,
    kDisable,
    kNotifies,
};
constexpr std::uint16_t kAll[] = {0, 1, 2, 3, 4, 5, 6, 7};
constexpr std::uint16_t kReadable[] = {0, 1, 2, 3, 4, 7};
constexpr std::uint16_t kWritable[] = {kNotifies};

constexpr std::uint8_t kHighestGroup = 15;  // that an application may set
constexpr std::size_t kRecordSize = 390;

struct Capability : lwm2m_instance {
    char property[128];
    std::uint8_t group;
    char description[255];
    bool is_attached;
    bool is_enabled;
    bool notifies;
};

// Whether one has taken it.
bool tell_application(std::uint16_t id, std::uint16_t resource, bool flag) {
    lwm2m_value value = empty_value(resource);
    value_set_bool(flag, &value);
    return hand_to_observers(kCapabilityObject, id, value);
}

// ---- The file

void put_record(ByteWriter out, const Capability& capability, bool in_use) {
    out.le16(capability.id);
    put_text(out, capability.property, sizeof capability.property);
    out.u8(capability.group);
    put_text(out, capability.description, sizeof capability.description);
    out.u8(capability.is_attached);
    out.u8(capability.is_enabled);
    out.u8(capability.notifies);
    out.u8(in_use);
}

bool load_record(ByteReader& in, lwm2m_object& object) {
    const bool in_use = ByteReader(in).rest().back() != 0;
    const std::uint16_t id = in.le16();
    if (!in_use || !is_new_id(object, id)) return true;
    auto* const capability = object.add<Capability>(id);
    if (capability == nullptr) return false;
    get_text(in, capability->property);
    capability->group = in.u8();
    get_text(in, capability->description);
    capability->is_attached = in.u8() != 0;
    capability->is_enabled = in.u8() != 0;
    capability->notifies = in.u8() != 0;
    return true;
}

int store_devicecap_persistent_info(const Capability& capability, bool in_use) {
    File file(file_of(kCapabilityObject), kEfsReadWrite | kEfsCreate);
    if (!file.is_open()) {
        LWM2M_LOG(ERROR,
                  " device_cap_manangement_persistent_info : failed to open apn conn persistence "
                  "file\n");
        return -1;
    }
    std::uint8_t record[kRecordSize];
    put_record(ByteWriter(record), capability, in_use);
    const auto place = find_place<kRecordSize>(file, capability.id);
    if (place && file.write_record(*place, record)) return 0;
    LWM2M_LOG(ERROR,
              " device_cap_manangement_persistent_info : failed to store persistent value of apn "
              "conn instance\n");
    return -1;
}

// ---- Reading

std::uint8_t prv_set_value(lwm2m_value& value, const Capability& capability) {
    LWM2M_LOG(HIGH, "Device Cap READ ON  Resource ID %d \n", value.id);
    switch (value.id) {
        case kProperty:
            return give_text(capability.property, value);
        case kGroup:
            return give_int(capability.group, value);
        case kDescription:
            return give_text(capability.description, value);
        case kAttached:
            return give_bool(capability.is_attached, value);
        case kEnabled:
            return give_bool(capability.is_enabled, value);
        case kNotifies:
            LWM2M_LOG(HIGH, "Device_cap Notify_EN value : %d\n", capability.notifies);
            return give_bool(capability.notifies, value);
        default:
            return value.id < kNotifies ? coap::kMethodNotAllowed : coap::kNotFound;
    }
}

std::uint8_t prv_devicecap_read(std::uint16_t id, int* count, lwm2m_value** values,
                                lwm2m_object* object, std::uint16_t, lwm2m_server*) {
    const auto* const capability = object->find<Capability>(id);
    if (capability == nullptr) return coap::kNotFound;
    return read_each(kReadable, count, values,
                     [=](lwm2m_value& value) { return prv_set_value(value, *capability); });
}

std::uint8_t prv_devicecap_discover(std::uint16_t, int* count, lwm2m_value** values, lwm2m_object*,
                                    lwm2m_server*) {
    return read_each(kAll, count, values, [](lwm2m_value& value) -> std::uint8_t {
        return value.id <= kNotifies ? coap::kContent : coap::kNotFound;
    });
}

std::uint8_t prv_devicecap_getValue(std::uint16_t id, lwm2m_object* object, bool* notifies) {
    const auto* const capability = object->find<Capability>(id);
    if (capability == nullptr) return coap::kNotFound;
    *notifies = capability->notifies;
    return coap::kChanged;
}

// ---- Writing

// 4.04 for what holds no value.
std::uint8_t take_value(const lwm2m_value& value, Capability& capability,
                        std::uint8_t highest_group) {
    switch (value.id) {
        case kProperty:
            return take_cut_text(value, capability.property);
        case kGroup:
            return take_int(value, capability.group, 0, highest_group);
        case kDescription:
            return take_cut_text(value, capability.description);
        case kAttached:
            return take_bool(value, capability.is_attached);
        case kEnabled:
            return take_bool(value, capability.is_enabled);
        case kNotifies:
            return take_bool(value, capability.notifies);
        default:
            return coap::kNotFound;
    }
}

std::uint8_t write_notifies(const lwm2m_value& value, Capability& capability) {
    if (take_bool(value, capability.notifies) != coap::kChanged)
        return LWM2M_LOG(ERROR, "Failed to decode boolean value fror devcap\n"), coap::kBadRequest;
    LWM2M_LOG(HIGH, "Value Notifying to Application  %d\n", capability.notifies);
    // It holds for the client's own notifications, with or without an application.
    tell_application(capability.id, kNotifies, capability.notifies);
    return coap::kChanged;
}

std::uint8_t prv_devicecap_write(std::uint16_t id, int count, lwm2m_value* values,
                                 lwm2m_object* object, std::uint16_t, std::uint8_t,
                                 bool is_bootstrap) {
    const Values given(values, count);
    if (!is_bootstrap && !are_writable(given, kWritable)) return coap::kMethodNotAllowed;
    const std::uint8_t result = write_each(given, [=](const lwm2m_value& value) -> std::uint8_t {
        auto* const capability = object->find<Capability>(id);
        if (capability == nullptr || value.id > kNotifies) return coap::kChanged;
        return value.id == kNotifies ? write_notifies(value, *capability)
                                     : +coap::kMethodNotAllowed;
    });
    const auto* const capability = object->find<Capability>(id);
    if (capability == nullptr) return coap::kNotFound;
    if (result != coap::kChanged) return result;
    return store_devicecap_persistent_info(*capability, true) == 0 ? result : +coap::kInternalError;
}

std::uint8_t prv_devicecap_write_resources(Capability& capability, Values values) {
    return write_each(values, [&](const lwm2m_value& value) {
        LWM2M_LOG(HIGH, "IN devicecap dataArray -----> %p\n ", static_cast<const void*>(&value));
        const std::uint8_t result = take_value(value, capability, UINT8_MAX);
        return result == coap::kNotFound ? std::uint8_t{coap::kChanged} : result;
    });
}

int prv_devicecap_set(const lwm2m_data* request, lwm2m_object* object) {
    LWM2M_LOG(HIGH, "DEVICE CAP SET CALL BACK GOT HIT \n ");
    std::uint16_t id;
    lwm2m_value value;
    if (!value_to_set(request, &id, &value)) return LWM2M_LOG_NULL_ARGUMENT(), 0;
    auto* const capability = object->find<Capability>(id);
    if (capability == nullptr) return 0;
    const std::uint8_t result = take_value(value, *capability, kHighestGroup);
    if (result == coap::kNotFound) {
        LWM2M_LOG(ERROR, "Device Capability in default case set call back \n ");
    } else if (value.id == kNotifies && result != coap::kChanged) {
        LWM2M_LOG(ERROR, "Device Cap Notify decoded failed in Set Call\n");
    } else if (value.id == kNotifies) {
        LWM2M_LOG(HIGH, " Device Cap Notify_en value setting to :%d \n", capability->notifies);
    }
    if (result != coap::kChanged) return 0;
    report_change(kCapabilityObject, id, value.id);
    store_devicecap_persistent_info(*capability, true);
    return 1;
}

// ---- The other operations

// The application switches; the new state is not stored.
std::uint8_t prv_change_device_status(lwm2m_object& object, std::uint16_t id,
                                      std::uint16_t command) {
    const bool enables = command == kEnable;
    if (object.find<Capability>(id)->is_enabled == enables) return coap::kNotAcceptable;
    if (!tell_application(id, command, enables)) return coap::kUnavailable;
    auto* const capability = object.find<Capability>(id);
    if (capability == nullptr) return coap::kNotFound;
    capability->is_enabled = enables;
    report_change(kCapabilityObject, id, kEnabled);
    return coap::kChanged;
}

std::uint8_t prv_devicecap_execute(std::uint16_t id, std::uint16_t resource, const std::uint8_t*,
                                   std::size_t, lwm2m_object* object) {
    if (object->find(id) == nullptr || resource > kNotifies) return coap::kNotFound;
    if (resource != kEnable && resource != kDisable) return coap::kMethodNotAllowed;
    return prv_change_device_status(*object, id, resource);
}

std::uint8_t prv_devicecap_create(std::uint16_t id, int count, lwm2m_value* values,
                                  lwm2m_object* object, bool is_bootstrap) {
    const Values given(values, count);
    if (!is_bootstrap && !has_mandatory(given, {kProperty, kGroup, kEnabled}))
        return coap::kBadRequest;
    if (!is_new_id(*object, id)) return coap::kBadRequest;
    auto* const capability = object->add<Capability>(id);
    if (capability == nullptr)
        return LWM2M_LOG(ERROR, "Memory allocation failed \n"), coap::kInternalError;
    if (prv_devicecap_write_resources(*capability, given) != coap::kChanged) {
        lwm2m_free(object->take(id));
        return coap::kBadRequest;
    }
    if (store_devicecap_persistent_info(*capability, true) == 0) return coap::kCreated;
    lwm2m_free(object->take(id));
    return coap::kInternalError;
}

std::uint8_t prv_devicecap_delete(std::uint16_t id, lwm2m_object* object) {
    const auto* const capability = object->find<Capability>(id);
    if (capability == nullptr) return coap::kNotFound;
    if (store_devicecap_persistent_info(*capability, false) != 0) return coap::kInternalError;
    lwm2m_free(object->take(id));
    return coap::kDeleted;
}

}  // namespace

lwm2m_object* get_object_devicecap() {
    lwm2m_object* const object = new_object(kCapabilityObject);
    if (object == nullptr) return nullptr;
    object->read = prv_devicecap_read;
    object->discover = prv_devicecap_discover;
    object->write = prv_devicecap_write;
    object->execute = prv_devicecap_execute;
    object->create = prv_devicecap_create;
    object->remove = prv_devicecap_delete;
    object->notify_check = prv_devicecap_getValue;
    object->app_set = prv_devicecap_set;
    object->app_get = get_for_application;
    object->clean = [](lwm2m_object* self) {
        lwm2m_idlist_free(self->instances);
        self->instances = nullptr;
    };
    return object;
}

int load_devicecap_persistent_info(lwm2m_object* object) {
    if (object == nullptr) return LWM2M_LOG_NULL_ARGUMENT(), -1;
    File file(file_of(kCapabilityObject), kEfsRead);
    if (!file.is_open()) {
        LWM2M_LOG(ERROR,
                  " device_cap_manangement_persistent_info : failed to open apn conn persistent "
                  "storage");
        return -1;
    }
    return load_records<kRecordSize>(file, *object,
                                     [=](ByteReader& in) { return load_record(in, *object); });
}

void free_object_devicecap(lwm2m_object* object) { free_object(object); }
