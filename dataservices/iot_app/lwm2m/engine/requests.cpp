// From a request to an object's callback.
#include <cstdio>
#include <span>
#include <utility>

#include "dataservices/iot_app/lwm2m/engine/access.h"
#include "dataservices/iot_app/lwm2m/engine/discover.h"
#include "dataservices/iot_app/lwm2m/engine/observe.h"
#include "dataservices/iot_app/pcx/clients.h"

IOTAPP_LOG_SOURCE("objects");

using namespace lwm2m_client;

namespace {

// Frees its records, unless they are handed out.
struct Values {
    Values() = default;
    Values(const Values&) = delete;
    ~Values() { value_array_free(count, array); }

    bool make(int wanted) {
        array = value_array_new(wanted);
        count = array != nullptr ? wanted : 0;
        return array != nullptr;
    }
    // The path's resource, or none for a whole instance.
    bool ask_for(const lwm2m_uri& path) {
        if (!path.has(LWM2M_URI_RESOURCE)) return true;
        if (!make(1)) return false;
        array->id = path.resource_id;
        return true;
    }
    bool parse(const lwm2m_uri& path, std::uint16_t format, const void* payload,
               std::size_t length) {
        count = value_parse(&path, payload, length, format, &array);
        return count > 0;
    }
    void hand_out(int* to_count, lwm2m_value** to_array) {
        *to_count = std::exchange(count, 0);
        *to_array = std::exchange(array, nullptr);
    }
    // Becomes the resources of `record`.
    void put_into(lwm2m_value& record, std::uint16_t instance_id) {
        record.type = LWM2M_TYPE_OBJECT_INSTANCE;
        record.id = instance_id;
        record.value.children.count = std::exchange(count, 0);
        record.value.children.array = std::exchange(array, nullptr);
    }

    int count = 0;
    lwm2m_value* array = nullptr;
};

std::uint8_t missing_argument(const char* function = __builtin_FUNCTION()) {
    LWM2M_LOG(ERROR, " fun [%s] file [%s]  Passed  Argument is NULL", function, kIotappLogName);
    return coap::kBadRequest;
}

lwm2m_object* object_of(lwm2m_context& context, const lwm2m_uri& path) {
    return lwm2m_idlist_find(context.objects, path.object_id);
}

std::uint16_t resource_instance_of(const lwm2m_uri& path) {
    return path.has(LWM2M_URI_RESOURCE_INSTANCE) ? path.resource_instance_id : kWholeResource;
}

// 0 when the object is there and has that operation.
template <class Callback>
std::uint8_t lacks(const lwm2m_object* object, Callback* lwm2m_object::*operation) {
    if (object == nullptr) return coap::kNotFound;
    return object->*operation == nullptr ? coap::kMethodNotAllowed : coap::kEmpty;
}

// ---- Reading

std::uint8_t read_instance(lwm2m_object& object, const lwm2m_uri& path, lwm2m_server* server,
                           Values& values) {
    if (!values.ask_for(path)) return coap::kInternalError;
    return object.read(path.instance_id, &values.count, &values.array, &object,
                       resource_instance_of(path), server);
}

std::uint8_t read_object(lwm2m_context& context, lwm2m_object& object, lwm2m_server* server,
                         Values& values) {
    if (!values.make(lwm2m_idlist_count(object.instances))) return coap::kInternalError;
    values.count = 0;
    for (const lwm2m_instance& instance : object.all()) {
        const lwm2m_uri path = path_of(object.id, instance.id);
        if (!may_list(context, path)) continue;
        Values resources;
        const std::uint8_t result = read_instance(object, path, server, resources);
        if (result != coap::kContent) return result;
        resources.put_into(values.array[values.count++], instance.id);
    }
    return values.count != 0 ? coap::kContent : coap::kUnauthorized;
}

std::uint8_t discover_object(lwm2m_object& object, lwm2m_server* server, Values& values) {
    if (!values.make(lwm2m_idlist_count(object.instances))) return coap::kInternalError;
    lwm2m_value* record = values.array;
    for (const lwm2m_instance& instance : object.all()) {
        Values resources;
        const std::uint8_t result =
            object.discover(instance.id, &resources.count, &resources.array, &object, server);
        if (result != coap::kContent) return result;
        resources.put_into(*record++, instance.id);
    }
    return coap::kContent;
}

std::uint8_t links_written(int size, std::size_t* length) {
    if (size <= 0) return coap::kInternalError;
    *length = size;
    return coap::kContent;
}

// ---- Writing and creating

void note_blocks(const coap_message* request, lwm2m_value& first) {
    if (request == nullptr) return;
    if (request->has(coap::kBlock1)) {
        first.block1_more = request->block1.more;
        first.block1_number = request->block1.number;
        first.block1_size = request->block1.size;
        first.block1_offset = request->block1.offset;
    }
    if (request->has(coap::kSize1)) first.size1 = request->size1;
}

// What a write that cannot be stored changes, until the next start would bring the old values back.
// Of objects that only keep values: writing does nothing else there.
class OldValues {
  public:
    OldValues(lwm2m_object& object, std::uint16_t instance_id, const Values& written,
              lwm2m_server* server)
        : object_(object), instance_id_(instance_id) {
        if (!keeps_values() || !values_.make(written.count)) return;
        for (int i = 0; i < written.count; ++i) values_.array[i].id = written.array[i].id;
        const ModemPatience patience(kModemPatienceMs);
        object.read(instance_id, &values_.count, &values_.array, &object, kWholeResource, server);
    }
    void put_back() {
        for (lwm2m_value& value : std::span(values_.array, values_.count)) {
            if (value.type == LWM2M_TYPE_UNDEFINED) continue;
            object_.write(instance_id_, 1, &value, &object_, kWholeResource, coap::kPut, true);
        }
    }

  private:
    bool keeps_values() const {
        return object_.id == kServerObject || object_.id == kAccessControlObject ||
               object_.id == kApnProfileObject;
    }

    lwm2m_object& object_;
    const std::uint16_t instance_id_;
    Values values_;
};

std::uint8_t write(lwm2m_context& context, const lwm2m_uri& path, std::uint16_t format,
                   const coap_message* request, const void* payload, std::size_t length,
                   std::uint8_t method, bool is_bootstrap) {
    if (const std::uint8_t refusal = is_bootstrap ? 0 : check_write(context, path)) return refusal;
    lwm2m_object* const object = object_of(context, path);
    if (const std::uint8_t refusal = lacks(object, &lwm2m_object::write)) return refusal;
    if (!path.has(LWM2M_URI_INSTANCE)) return coap::kMethodNotAllowed;

    Values values;
    if (!values.parse(path, format, payload, length)) return coap::kBadRequest;
    if (path.has(LWM2M_URI_RESOURCE_INSTANCE)) {
        if (values.count != 1) return coap::kBadRequest;
        values.array->id = path.resource_id;
    }
    note_blocks(request, *values.array);
    OldValues before(*object, path.instance_id, values, context.current_server);
    const std::uint8_t result = object->write(path.instance_id, values.count, values.array, object,
                                              resource_instance_of(path), method, is_bootstrap);
    if (result == coap::kInternalError) before.put_back();
    if (result != coap::kChanged || is_bootstrap) return result;
    for (const lwm2m_value& value : std::span(values.array, values.count))
        report_change(path.object_id, path.instance_id, value.id);
    return result;
}

std::uint8_t create(lwm2m_object& object, lwm2m_uri& path, std::uint16_t instance_id,
                    std::span<lwm2m_value> resources, bool is_bootstrap) {
    if (instance_id == kNoId || object.find(instance_id) != nullptr) return coap::kBadRequest;
    const std::uint8_t result =
        object.create(instance_id, resources.size(), resources.data(), &object, is_bootstrap);
    if (result == coap::kCreated) {
        path.flags |= LWM2M_URI_INSTANCE;
        path.instance_id = instance_id;
    }
    return result;
}

std::span<lwm2m_value> children_of(const lwm2m_value& record) {
    return {record.value.children.array, record.value.children.count};
}

// For resources that come without their instance.
std::uint16_t choose_id(const lwm2m_context& context, const lwm2m_object& object,
                        const lwm2m_uri& path) {
    const bool may_choose = context.current_server != nullptr &&
                            context.current_server->security_instance_id == 0 &&
                            (object.id == kServerObject || object.id == kApnProfileObject);
    const std::uint16_t named = path.has(LWM2M_URI_INSTANCE) ? path.instance_id : 0;
    if (may_choose && object.find(named) == nullptr) return named;
    return lwm2m_idlist_new_id(object.instances);
}

// What a new Access Control instance is to govern.
lwm2m_uri governed_by(std::span<const lwm2m_value> resources) {
    constexpr std::uint16_t kGovernedObject = 0, kGovernedInstance = 1;
    std::int64_t ids[2] = {kNoId, kNoId};
    for (const lwm2m_value& value : resources) {
        if (value.id == kGovernedObject || value.id == kGovernedInstance)
            value_get_int(&value, &ids[value.id]);
    }
    return path_of(ids[kGovernedObject], ids[kGovernedInstance]);
}

// Among several servers, an instance belongs to the one that makes it. The rights are stored first:
// without them every server might use what a power cut has left. False when they cannot be.
bool give_rights(lwm2m_context& context, const lwm2m_uri& instance, std::uint16_t* rights_id) {
    constexpr std::uint16_t kOwnerRights = kRightRead | kRightWrite | kRightExecute | kRightDelete;
    *rights_id = kNoId;
    lwm2m_object* const access = lwm2m_idlist_find(context.objects, kAccessControlObject);
    if (!is_access_checked(context) || access == nullptr ||
        instance.object_id == kAccessControlObject) {
        return true;
    }
    if (const acl_instance* const found = get_acc_cl_objectinst(&context, &instance)) {
        if (found->owner == context.current_server->id || found->owner == kNoId) return true;
        // Left by a power cut from an instance that another server had.
        if (delete_instance(&context, kAccessControlObject, found->id) != coap::kDeleted)
            return false;
    }
    const acl_instance* const rights =
        acc_ctrl_add_instance(access, lwm2m_idlist_new_id(access->instances), instance.object_id,
                              instance.instance_id, context.current_server->id, true, kOwnerRights);
    if (rights != nullptr) *rights_id = rights->id;
    return rights != nullptr;
}

// ---- Deleting

std::uint8_t delete_and_tell(lwm2m_context& context, lwm2m_object& object,
                             std::uint16_t instance_id) {
    const std::uint8_t result = object.remove(instance_id, &object);
    if (result != coap::kDeleted) return result;
    if (object.id == kAccessControlObject) refresh_acl_shortcuts(&context, &object);
    LWM2M_LOG(HIGH, "Delete on %d / %d ", object.id, instance_id);

    const lwm2m_uri path = path_of(object.id, instance_id);
    observe_delete(&context, &path);
    lwm2m_info message{};
    message.msg_type = LWM2M_MSG_DELETE;
    message.obj_mask = path.flags;
    message.object_id = object.id;
    message.instance_id = instance_id;
    tell_applications(&message);
    return result;
}

// An instance's rights go with it, or they would govern the next one of that id.
std::uint8_t delete_for_server(lwm2m_context& context, const lwm2m_uri& path) {
    if (const std::uint8_t refusal = check_delete(context, path)) return refusal;
    lwm2m_object* const object = object_of(context, path);
    if (const std::uint8_t refusal = lacks(object, &lwm2m_object::remove)) return refusal;

    const acl_instance* const rights =
        object->id != kAccessControlObject ? get_acc_cl_objectinst(&context, &path) : nullptr;
    const bool has_rights = rights != nullptr && context.current_server != nullptr;
    const std::uint16_t rights_id = has_rights ? rights->id : kNoId;
    const std::uint8_t result = delete_and_tell(context, *object, path.instance_id);
    if (result == coap::kDeleted && has_rights) {
        delete_instance(&context, kAccessControlObject, rights_id);
    }
    return result;
}

std::uint8_t delete_for_bootstrap(lwm2m_context& context, const lwm2m_uri& path) {
    lwm2m_object* const object = object_of(context, path);
    if (const std::uint8_t refusal = lacks(object, &lwm2m_object::remove)) return refusal;
    if (object->id != kSecurityObject) return delete_and_tell(context, *object, path.instance_id);

    const auto* const security = object->find<security_instance>(path.instance_id);
    if (security == nullptr) return coap::kNotFound;
    const std::uint16_t short_id = security->short_id;
    const std::uint8_t result = delete_and_tell(context, *object, path.instance_id);
    if (result != coap::kDeleted) return result;

    lwm2m_object* const servers = lwm2m_idlist_find(context.objects, kServerObject);
    if (const std::uint8_t refusal = lacks(servers, &lwm2m_object::remove)) return refusal;
    int count = 0;
    for (const server_instance& server : servers->all<server_instance>()) {
        count += server.short_id == short_id;
    }
    // A bootstrap may have given the number another account, which needs one.
    if (count <= count_accounts(*object, short_id)) return result;
    const server_instance* const server = find_server_instance(servers, short_id);
    const lwm2m_uri server_path = path_of(kServerObject, server->id);
    LWM2M_LOG(HIGH, " Delete on %d / %d ", kServerObject, server->id);
    const std::uint8_t second = delete_instance(&context, kServerObject, server->id);
    if (second == coap::kDeleted) observe_delete(&context, &server_path);
    return second;
}

// The path's instance, or one after the other until one fails.
std::uint8_t delete_each(lwm2m_context& context, const lwm2m_uri& path,
                         std::uint8_t (*delete_one)(lwm2m_context&, const lwm2m_uri&)) {
    if (path.has(LWM2M_URI_INSTANCE)) return delete_one(context, path);
    const lwm2m_object* const object = object_of(context, path);
    if (const std::uint8_t refusal = lacks(object, &lwm2m_object::remove)) return refusal;
    std::uint8_t result = coap::kDeleted;
    while (result == coap::kDeleted && object->instances != nullptr) {
        result = delete_one(context, path_of(object->id, object->instances->id));
    }
    return result;
}

}  // namespace

std::uint8_t object_read(lwm2m_context* context, lwm2m_uri* path, std::uint16_t* format,
                         std::uint8_t** payload, std::size_t* length, lwm2m_value** values,
                         int* count, lwm2m_server* server) {
    if (!context || !path || !format || !payload || !length) return missing_argument();
    LWM2M_LOG(HIGH, " Read operation on %s", PathText(path).text);
    *payload = nullptr;
    *length = 0;
    Values read;
    std::uint8_t result = object_readData(context, path, &read.count, &read.array, server);
    if (result == coap::kContent)
        result = object_serialize(path, read.count, read.array, format, payload, length);
    if (values != nullptr && count != nullptr) read.hand_out(count, values);
    LWM2M_LOG(HIGH, " Sending Response %u.%2u for read on %s", result >> 5, result & 31,
              PathText(path).text);
    return result;
}

std::uint8_t object_readData(lwm2m_context* context, const lwm2m_uri* path, int* count,
                             lwm2m_value** values, lwm2m_server* server) {
    if (!context || !path || !count || !values) return missing_argument();
    const ModemPatience patience(kModemPatienceMs);
    *count = 0;
    *values = nullptr;
    lwm2m_object* const object = object_of(*context, *path);
    if (const std::uint8_t refusal = lacks(object, &lwm2m_object::read)) return refusal;
    if (object->instances == nullptr) return coap::kNotFound;

    const bool is_whole = !path->has(LWM2M_URI_INSTANCE);
    if (!is_whole && object->find(path->instance_id) == nullptr) return coap::kNotFound;
    if (!is_whole && !may_read(*context, *path)) return coap::kUnauthorized;
    Values read;
    const std::uint8_t result = is_whole ? read_object(*context, *object, server, read)
                                         : read_instance(*object, *path, server, read);
    if (result == coap::kContent) read.hand_out(count, values);
    return result;
}

std::uint8_t object_serialize(lwm2m_uri* path, int count, lwm2m_value* values,
                              std::uint16_t* format, std::uint8_t** payload, std::size_t* length) {
    // On the wire an instance of a resource has its own id; objects know it by the resource's.
    lwm2m_value* const single = count == 1 ? values : nullptr;
    const bool is_renamed = single != nullptr && path->has(LWM2M_URI_RESOURCE_INSTANCE);
    if (is_renamed) single->id = path->resource_instance_id;
    const int size = value_serialize(path, count, values, format, payload);
    if (is_renamed) single->id = path->resource_id;

    *length = size > 0 ? size : 0;
    if (size > 0) return coap::kContent;
    if (*format == LWM2M_CONTENT_OPAQUE) return coap::kNotAcceptable;
    const bool is_empty_text = single != nullptr && single->type == LWM2M_TYPE_STRING &&
                               single->value.buffer.length == 0 && *format == LWM2M_CONTENT_TEXT;
    return is_empty_text ? coap::kContent : coap::kBadRequest;
}

std::uint8_t object_write(lwm2m_context* context, const lwm2m_uri* path, std::uint16_t format,
                          const coap_message* request, const void* payload, std::size_t length,
                          std::uint8_t method, bool is_bootstrap) {
    if (context == nullptr || path == nullptr) return missing_argument();
    if (is_bootstrap && path->has(LWM2M_URI_INSTANCE) &&
        object_isInstanceNew(context, path->object_id, path->instance_id)) {
        lwm2m_uri created = *path;
        const std::uint8_t result = object_create(context, &created, format, payload, length, true);
        return result == coap::kCreated ? +coap::kChanged : result;
    }
    LWM2M_LOG(HIGH, " Write operation on %s", PathText(path).text);
    const std::uint8_t result =
        write(*context, *path, format, request, payload, length, method, is_bootstrap);
    LWM2M_LOG(HIGH, " Sending Response %u.%2u for write on %s", result >> 5, result & 31,
              PathText(path).text);
    return result;
}

std::uint8_t object_execute(lwm2m_context* context, const lwm2m_uri* path,
                            const std::uint8_t* argument, std::size_t length) {
    if (context == nullptr || path == nullptr) return missing_argument();
    if (!may_execute(*context, *path)) return coap::kUnauthorized;
    lwm2m_object* const object = object_of(*context, *path);
    if (const std::uint8_t refusal = lacks(object, &lwm2m_object::execute)) return refusal;
    if (!path->has(LWM2M_URI_INSTANCE)) return coap::kMethodNotAllowed;
    if (object->find(path->instance_id) == nullptr) return coap::kNotFound;
    if (!path->has(LWM2M_URI_RESOURCE)) return coap::kMethodNotAllowed;
    return object->execute(path->instance_id, path->resource_id, argument, length, object);
}

std::uint8_t object_create(lwm2m_context* context, lwm2m_uri* path, std::uint16_t format,
                           const void* payload, std::size_t length, bool is_bootstrap) {
    if (context == nullptr || path == nullptr) return missing_argument();
    LWM2M_LOG(HIGH, " Create operation on %s", PathText(path).text);
    if (payload == nullptr || length == 0) return coap::kBadRequest;
    if (!is_bootstrap && !may_create(*context, *path)) return coap::kUnauthorized;
    lwm2m_object* const object = object_of(*context, *path);
    if (const std::uint8_t refusal = lacks(object, &lwm2m_object::create)) return refusal;

    Values values;
    if (!values.parse(*path, format, payload, length)) return coap::kBadRequest;
    const lwm2m_value& first = *values.array;
    const bool is_instance = first.type == LWM2M_TYPE_OBJECT_INSTANCE;
    if (first.type == LWM2M_TYPE_OBJECT || (is_instance && values.count != 1)) {
        return coap::kBadRequest;
    }
    const std::uint16_t id = is_bootstrap && path->has(LWM2M_URI_INSTANCE) ? path->instance_id
                             : is_instance                                 ? first.id
                                           : choose_id(*context, *object, *path);
    const std::span<lwm2m_value> resources =
        is_instance ? children_of(first) : std::span(values.array, values.count);
    if (is_bootstrap) return create(*object, *path, id, resources, true);

    if (object->id == kAccessControlObject && !may_govern(*context, governed_by(resources)))
        return coap::kUnauthorized;
    if (object->find(id) != nullptr) return coap::kBadRequest;
    std::uint16_t rights_id;
    if (!give_rights(*context, path_of(object->id, id), &rights_id)) return coap::kInternalError;
    const std::uint8_t result = create(*object, *path, id, resources, false);
    if (result != coap::kCreated && rights_id != kNoId)
        delete_instance(context, kAccessControlObject, rights_id);
    return result;
}

std::uint8_t object_createInstance(lwm2m_context* context, lwm2m_uri* path,
                                   const lwm2m_value* instance, bool is_bootstrap) {
    if (!context || !path || !instance) return missing_argument();
    lwm2m_object* const object = object_of(*context, *path);
    if (const std::uint8_t refusal = lacks(object, &lwm2m_object::create)) return refusal;
    if (instance->type != LWM2M_TYPE_OBJECT_INSTANCE) return coap::kBadRequest;

    const std::span<lwm2m_value> resources = children_of(*instance);
    const std::uint16_t id = is_bootstrap ? instance->id : lwm2m_idlist_new_id(object->instances);
    if (is_bootstrap && object->find(id) != nullptr && object->write != nullptr) {
        return object->write(id, resources.size(), resources.data(), object, kWholeResource,
                             coap::kPut, true);
    }
    return create(*object, *path, id, resources, is_bootstrap);
}

std::uint8_t object_delete(lwm2m_context* context, const lwm2m_uri* path) {
    if (context == nullptr || path == nullptr) return missing_argument();
    LWM2M_LOG(HIGH, " Delete operation on %s", PathText(path).text);
    return delete_each(*context, *path, delete_for_server);
}

std::uint8_t object_delete_bootstrap(lwm2m_context* context, const lwm2m_uri* path) {
    if (context == nullptr || path == nullptr) return missing_argument();
    LWM2M_LOG(HIGH, " Delete operation on %s", PathText(path).text);
    return delete_each(*context, *path, delete_for_bootstrap);
}

std::uint8_t object_discover(lwm2m_context* context, lwm2m_uri* path, std::uint8_t** payload,
                             std::size_t* length, lwm2m_server* server) {
    if (!context || !path || !payload || !length) return missing_argument();
    *payload = nullptr;
    *length = 0;
    lwm2m_object* const object = object_of(*context, *path);
    if (const std::uint8_t refusal = lacks(object, &lwm2m_object::discover)) return refusal;

    const ModemPatience patience(kModemPatienceMs);
    Values values;
    std::uint8_t result;
    if (path->has(LWM2M_URI_INSTANCE)) {
        if (object->find(path->instance_id) == nullptr) return coap::kNotFound;
        if (!values.ask_for(*path)) return coap::kInternalError;
        result = object->discover(path->instance_id, &values.count, &values.array, object, server);
    } else if (object->instances != nullptr) {
        result = discover_object(*object, server, values);
    } else {
        return links_written(discover_object_link(context, path, payload), length);
    }
    if (result != coap::kContent) return result;
    std::uint16_t format = LWM2M_CONTENT_LINK;
    return links_written(value_serialize(path, values.count, values.array, &format, payload),
                         length);
}

std::uint8_t object_checkReadable(lwm2m_context* context, const lwm2m_uri* path,
                                  lwm2m_server* server) {
    if (context == nullptr || path == nullptr) return missing_argument();
    lwm2m_object* const object = object_of(*context, *path);
    if (const std::uint8_t refusal = lacks(object, &lwm2m_object::read)) return refusal;
    if (!path->has(LWM2M_URI_INSTANCE)) return coap::kContent;
    if (object->find(path->instance_id) == nullptr) return coap::kNotFound;
    if (!path->has(LWM2M_URI_RESOURCE)) return coap::kContent;
    Values values;
    return read_instance(*object, *path, server, values);
}

std::uint8_t object_checkNumeric(lwm2m_context* context, const lwm2m_uri* path,
                                 lwm2m_server* server) {
    if (context == nullptr || path == nullptr) return missing_argument();
    if (!path->has(LWM2M_URI_RESOURCE)) return coap::kMethodNotAllowed;
    lwm2m_object* const object = object_of(*context, *path);
    if (const std::uint8_t refusal = lacks(object, &lwm2m_object::read)) return refusal;
    Values values;
    const std::uint8_t result = read_instance(*object, *path, server, values);
    if (result != coap::kContent) return result;
    const lwm2m_value_type type = values.array->type;
    return type == LWM2M_TYPE_INTEGER || type == LWM2M_TYPE_FLOAT ? coap::kContent
                                                                  : coap::kMethodNotAllowed;
}

bool object_isInstanceNew(lwm2m_context* context, std::uint16_t object_id,
                          std::uint16_t instance_id) {
    if (context == nullptr) {
        missing_argument();
        return false;
    }
    const lwm2m_object* const object = lwm2m_idlist_find(context->objects, object_id);
    return object == nullptr || object->find(instance_id) == nullptr;
}

lwm2m_object* lwm2m_client::find_object(std::uint16_t id) {
    return context() != nullptr ? lwm2m_idlist_find(context()->objects, id) : nullptr;
}

std::uint8_t lwm2m_client::delete_instance(lwm2m_context* context, std::uint16_t object_id,
                                           std::uint16_t instance_id) {
    if (context == nullptr) return missing_argument();
    lwm2m_object* const object = lwm2m_idlist_find(context->objects, object_id);
    if (const std::uint8_t refusal = lacks(object, &lwm2m_object::remove)) return refusal;
    const std::uint8_t result = object->remove(instance_id, object);
    if (object_id == kAccessControlObject) refresh_acl_shortcuts(context, object);
    return result;
}

void lwm2m_client::free_object(lwm2m_object* object) {
    if (object != nullptr && object->clean != nullptr) object->clean(object);
    lwm2m_free(object);
}

PathText::PathText(const lwm2m_uri* path) : text("/") {
    if (path == nullptr) return;
    const std::uint16_t ids[] = {path->object_id, path->instance_id, path->resource_id,
                                 path->resource_instance_id};
    int used = 0;
    for (unsigned level = 0; level < std::size(ids) && (path->flags >> level & 1) != 0; ++level) {
        used += std::snprintf(text + used, sizeof text - used, "/%u", ids[level]);
    }
}
