// Object 2: which server may do what. The engine makes the checks.
#include <algorithm>
#include <utility>

#include "core/storage/efs/efs.h"
#include "dataservices/iot_app/lwm2m/objects/objects.h"
#include "dataservices/iot_app/lwm2m/objects/parts.h"

IOTAPP_LOG_SOURCE("object_access_control");

using namespace lwm2m_client;

namespace {

enum Resource : std::uint16_t { kObjectId, kObjectInstanceId, kEntries, kOwner };
constexpr std::uint16_t kAll[] = {kObjectId, kObjectInstanceId, kEntries, kOwner};
constexpr std::uint16_t kWritable[] = {kEntries, kOwner};

constexpr std::uint16_t kHighestRights = 255;
constexpr std::size_t kRecordSize = 34;

void destroy(acl_instance* instance) {
    lwm2m_idlist_free(instance->entries);
    lwm2m_free(instance);
}

// ---- The file

void put_record(ByteWriter out, const acl_instance& instance, bool in_use) {
    out.le16(instance.id);
    out.le16(instance.object_id);
    out.le16(instance.object_instance_id);
    out.le16(instance.owner);
    out.u8(in_use);
    out.u8(0);
    put_slots(out, instance.entries, kMostAccessEntries);
}

bool load_record(ByteReader& in, lwm2m_object& object) {
    const std::uint16_t id = in.le16();
    const std::uint16_t object_id = in.le16();
    const std::uint16_t object_instance_id = in.le16();
    const std::uint16_t owner = in.le16();
    const bool in_use = in.u8() != 0;
    in.skip(1);
    if (!in_use || !is_new_id(object, id)) return true;

    auto* const instance = object.add<acl_instance>(id);
    if (instance == nullptr) return false;
    instance->object_id = object_id;
    instance->object_instance_id = object_instance_id;
    instance->owner = owner;
    return get_slots(in, &instance->entries, kMostAccessEntries);
}

// ---- Reading

std::uint8_t prv_set_tlv(lwm2m_value& value, const acl_instance& instance,
                         std::uint16_t resource_instance) {
    switch (value.id) {
        case kObjectId:
            return give_int(instance.object_id, value);
        case kObjectInstanceId:
            return give_int(instance.object_instance_id, value);
        case kEntries:
            return give_list(instance.entries, resource_instance, value);
        case kOwner:
            return give_int(instance.owner, value);
        default:
            return coap::kNotFound;
    }
}

// Among several resources, one that is not there is dropped.
std::uint8_t prv_read(std::uint16_t id, int* count, lwm2m_value** values, lwm2m_object* object,
                      std::uint16_t resource_instance, lwm2m_server*) {
    const auto* const instance = object->find<acl_instance>(id);
    if (instance == nullptr) return coap::kNotFound;
    const std::uint8_t result = read_each(kAll, count, values, [&](lwm2m_value& value) {
        const std::uint8_t one = prv_set_tlv(value, *instance, resource_instance);
        return one == coap::kNotFound && *count > 1 ? +coap::kContent : one;
    });
    if (result != coap::kContent) return result;
    *count = std::remove_if(*values, *values + *count,
                            [](auto& value) { return value.type == LWM2M_TYPE_UNDEFINED; }) -
             *values;
    return result;
}

std::uint8_t prv_discover(std::uint16_t id, int* count, lwm2m_value** values, lwm2m_object* object,
                          lwm2m_server*) {
    const auto* const instance = object->find<acl_instance>(id);
    return read_each(kAll, count, values, [=](lwm2m_value& value) -> std::uint8_t {
        if (value.id != kEntries) return value.id <= kOwner ? coap::kContent : coap::kNotFound;
        return give_dimension(instance != nullptr ? lwm2m_idlist_count(instance->entries) : 0,
                              value);
    });
}

// ---- Writing

struct Write {
    bool has_bootstrap_rights;
    std::uint16_t resource_instance;
    std::uint8_t method;
};

bool is_bootstrapping() { return context() != nullptr && context()->is_bootstrapping(); }

// The owner 65535 stands for the bootstrap server. Only that one and the factory may name it.
std::uint16_t highest_owner() {
    const bool is_early =
        context() == nullptr || context()->state == STATE_INITIAL || is_bootstrapping();
    return is_early ? kNoId : kNoId - 1;
}

std::uint8_t set_entries(const lwm2m_value& value, acl_instance& instance, const Write& write) {
    if (write.resource_instance == kWholeResource) {
        return take_list(value, instance.entries, write.method == coap::kPut,
                         {kMostAccessEntries, kHighestRights});
    }
    std::uint16_t rights;
    if (take_int(value, rights, 0, kHighestRights) != coap::kChanged) return coap::kBadRequest;
    return prv_add_ac_val(&instance, write.resource_instance, rights) ? coap::kChanged
                                                                      : coap::kInternalError;
}

std::uint8_t set_value(const lwm2m_value& value, acl_instance& instance, const Write& write) {
    switch (value.id) {
        case kObjectId:
            if (!write.has_bootstrap_rights) return coap::kMethodNotAllowed;
            return take_int(value, instance.object_id, 1, kNoId - 1);
        case kObjectInstanceId:
            if (!write.has_bootstrap_rights) return coap::kMethodNotAllowed;
            return take_int(value, instance.object_instance_id);
        case kEntries:
            return set_entries(value, instance, write);
        case kOwner:
            return take_int(value, instance.owner, 0, highest_owner());
        default:
            return coap::kNotFound;
    }
}

void drop(lwm2m_object& object, std::uint16_t id) {
    acl_instance* const instance = object.take<acl_instance>(id);
    refresh_acl_shortcuts(context(), &object);
    destroy(instance);
}

std::uint8_t prv_delete(std::uint16_t id, lwm2m_object* object) {
    auto* const instance = object->find<acl_instance>(id);
    if (instance == nullptr) return coap::kNotFound;
    if (store_acl_persistent_info(instance, false) != 0) return coap::kInternalError;
    drop(*object, id);
    return coap::kDeleted;
}

std::uint8_t delete_others(lwm2m_object& object, const acl_instance& kept) {
    for (lwm2m_instance* next = object.instances; next != nullptr;) {
        const auto& other = *static_cast<acl_instance*>(std::exchange(next, next->next));
        if (&other == &kept || other.object_id != kept.object_id ||
            other.object_instance_id != kept.object_instance_id) {
            continue;
        }
        if (prv_delete(other.id, &object) != coap::kDeleted) return coap::kInternalError;
    }
    return coap::kChanged;
}

std::uint8_t prv_write_resources(std::uint16_t id, Values values, lwm2m_object& object,
                                 const Write& write) {
    auto* const instance = object.find<acl_instance>(id);
    if (instance == nullptr) return coap::kNotFound;
    const std::uint8_t result = write_each(
        values, [&](const lwm2m_value& value) { return set_value(value, *instance, write); });
    refresh_acl_shortcuts(context(), &object);
    if (result != coap::kChanged) return result;
    // A bootstrap server that names the instance gives all that holds for it. Resources that come
    // one by one come in their order.
    const bool is_given = is_bootstrapping() && !first_missing(values, {kObjectInstanceId});
    if (is_given && first_missing(values, {kEntries})) {
        lwm2m_idlist_free(std::exchange(instance->entries, nullptr));
    }
    if (store_acl_persistent_info(instance, true) != 0) return coap::kInternalError;
    return is_given ? delete_others(object, *instance) : result;
}

bool prv_acl_check_write_access(Values values, bool is_bootstrap) {
    const auto refused = is_bootstrap ? std::nullopt : first_other(values, kWritable);
    if (refused) LWM2M_LOG(ERROR, "failed for resource id %d", *refused);
    return !refused;
}

std::uint8_t prv_write(std::uint16_t id, int count, lwm2m_value* values, lwm2m_object* object,
                       std::uint16_t resource_instance, std::uint8_t method, bool is_bootstrap) {
    if (!prv_acl_check_write_access(Values(values, count), is_bootstrap)) {
        LWM2M_LOG(ERROR, "Write operation failed due to write on non-writable resource. ");
        return coap::kMethodNotAllowed;
    }
    return prv_write_resources(id, Values(values, count), *object,
                               {is_bootstrapping(), resource_instance, method});
}

// ---- Creating and deleting

std::uint8_t prv_create(std::uint16_t id, int count, lwm2m_value* values, lwm2m_object* object,
                        bool is_bootstrap) {
    const Values given(values, count);
    const auto missing = first_missing(given, {kObjectId, kObjectInstanceId, kOwner});
    if (missing && !is_bootstrap) {
        LWM2M_LOG(ERROR, "failed for mandatory resource id %d ", *missing);
        return coap::kBadRequest;
    }
    if (!is_new_id(*object, id)) return coap::kBadRequest;
    if (object->add<acl_instance>(id) == nullptr) return coap::kInternalError;
    const std::uint8_t result =
        prv_write_resources(id, given, *object, {true, kWholeResource, coap::kPut});
    if (result == coap::kChanged) return coap::kCreated;
    drop(*object, id);
    return refusal_of_create(result);
}

}  // namespace

lwm2m_object* create_acl_object() {
    lwm2m_object* const object = new_object(kAccessControlObject);
    if (object == nullptr) return nullptr;
    object->read = prv_read;
    object->discover = prv_discover;
    object->write = prv_write;
    object->create = prv_create;
    object->remove = prv_delete;
    object->clean = clean_acl_object;
    object->store = [](lwm2m_instance* instance) {
        return store_acl_persistent_info(static_cast<acl_instance*>(instance), true);
    };
    return object;
}

int store_acl_persistent_info(acl_instance* instance, bool in_use) {
    if (instance == nullptr) {
        LWM2M_LOG_NULL_ARGUMENT();
        return -1;
    }
    std::uint8_t record[kRecordSize];
    put_record(ByteWriter(record), *instance, in_use);
    File file(file_of(kAccessControlObject), kEfsWrite | kEfsCreate);
    if (file.is_open() && file.write_record(instance->id, record)) return 0;
    LWM2M_LOG(ERROR, "failed to store persistent value of acl instance %u", instance->id);
    return -1;
}

int load_acl_persistent_info(lwm2m_object* object) {
    if (object == nullptr) {
        LWM2M_LOG_NULL_ARGUMENT();
        return -1;
    }
    File file(file_of(kAccessControlObject), kEfsRead);
    if (!file.is_open()) {
        LWM2M_LOG(ERROR, "failed to open acl persistence file");
        return -1;
    }
    const int result = load_records<kRecordSize>(
        file, *object, [=](ByteReader& in) { return load_record(in, *object); });
    refresh_acl_shortcuts(context(), object);
    return result;
}

void clean_acl_object(lwm2m_object* object) {
    if (object == nullptr) {
        LWM2M_LOG(ERROR, "Passed NULL Arguments");
        return;
    }
    while (object->instances != nullptr) drop(*object, object->instances->id);
}
