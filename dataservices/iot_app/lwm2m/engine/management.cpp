// From a registered server's request to an operation: of the object layer, or of an application.
#include "dataservices/iot_app/lwm2m/engine/management.h"

#include <cstring>

#include "dataservices/iot_app/lwm2m/engine/hooks.h"
#include "dataservices/iot_app/lwm2m/engine/observe.h"
#include "dataservices/iot_app/lwm2m/engine/registration.h"
#include "dataservices/iot_app/lwm2m/values/utils.h"
#include "platform/bytes/bytes.h"

IOTAPP_LOG_SOURCE("management");

using namespace lwm2m_client;

q_type lwm2m_client::location_reads;

namespace {

constexpr std::uint16_t kAllServers = 0;
constexpr int kNoSuchObject = -7;  // from the applications

struct Request {
    bool accepts() const { return message.accept_count != 0; }
    std::uint16_t format() const { return utils_acceptContentType(message.content_format); }
    std::uint16_t answer_format() const {
        return accepts() ? utils_acceptContentType(message.accept[0]) : format();
    }
    std::uint16_t accepted() const {
        return accepts() ? message.accept[0] : +LWM2M_CONTENT_UNSUPPORTED;
    }

    lwm2m_context* const context;
    lwm2m_uri& path;
    lwm2m_server& server;
    const coap_message& message;
    coap_message& response;
};

// None when the request is no operation.
std::optional<lwm2m_message_type> operation_of(const lwm2m_uri& path, const coap_message& request) {
    const bool has_format = request.has(coap::kContentFormat);
    const bool has_instance = path.has(LWM2M_URI_INSTANCE);
    const bool has_resource = path.has(LWM2M_URI_RESOURCE);
    switch (request.code) {
        case coap::kGet:
            if (request.has(coap::kObserve))
                return request.observe == 0 ? LWM2M_MSG_OBSERVE : LWM2M_MSG_CANCEL_OBSERVE;
            return asks_for_links(request) ? LWM2M_MSG_DISCOVER : LWM2M_MSG_READ;
        case coap::kPost:
            if (has_resource || !has_format) return LWM2M_MSG_EXECUTE;
            return has_instance ? LWM2M_MSG_PARTIAL_WRITE : LWM2M_MSG_CREATE;
        case coap::kPut:
            if (request.uri_query != nullptr) return LWM2M_MSG_WRITE_ATTRIBUTES;
            if (has_instance && has_format) return LWM2M_MSG_WRITE;
            return {};
        case coap::kDelete:
            if (has_instance && !has_resource) return LWM2M_MSG_DELETE;
            return {};
        default:
            return {};
    }
}

// What a write or execute has left for the server's record.
void apply_server_change(lwm2m_context* context) {
    if (const std::uint16_t short_id = lwm2m_client_data.pending_short_id)
        object_UpdateServerList(context, short_id);
}

// ---- The client's own objects

std::uint8_t await_position(const Request& request, bool is_observation) {
    const char* const kind = is_observation ? "observe" : "read";
    LWM2M_LOG(HIGH, "Queuing %s request", kind);
    auto* const read = static_cast<LocationRead*>(lwm2m_malloc(sizeof(LocationRead)));
    if (read == nullptr) {
        LWM2M_LOG(ERROR, "Couldn't allocate memory to queue %s request", kind);
        return coap::kInternalError;
    }
    *read = {.link = {},
             .is_observation = is_observation,
             .path = request.path,
             .format = request.answer_format(),
             .accepted = request.accepted(),
             .short_id = request.server.id,
             .token = request.message.token};
    q_put(&location_reads, &read->link);
    raise(LOCATION_FETCH);
    return kAnswerLater;
}

std::uint8_t answer_with(const Request& request, Reading& reading) {
    if (!reading.suits(request.accepted())) return coap::kNotAcceptable;
    reading.put_into(request.response);
    return coap::kContent;
}

std::uint8_t read(const Request& request) {
    const std::uint16_t format = request.answer_format();
    if (request.accepts() && format == LWM2M_CONTENT_UNSUPPORTED) return coap::kNotAcceptable;
    if (request.path.object_id == kLocationObject) {
        const bool may_read =
            checkAuthForRead(request.context, &request.path) != coap::kUnauthorized;
        return may_read ? await_position(request, false) : +coap::kUnauthorized;
    }
    Reading reading(request.path);
    const std::uint8_t result = reading.read(request.context, &request.server, format);
    if (result == coap::kContent) return answer_with(request, reading);
    LWM2M_LOG(ERROR, "Object_read failed ");
    return result;
}

std::uint8_t answer_observer(const Request& request, Reading& reading) {
    const std::uint16_t format = request.answer_format();
    if (request.accepts() && format == LWM2M_CONTENT_UNSUPPORTED) return coap::kNotAcceptable;
    const std::uint8_t result = reading.serialize(format);
    if (result != coap::kContent) return result;
    const bool is_new_position = request.path.object_id == kLocationObject &&
                                 request.message.observe == 0 && reading.suits(request.accepted());
    return is_new_position ? await_position(request, true) : answer_with(request, reading);
}

std::uint8_t observe(const Request& request) {
    LWM2M_LOG(HIGH, "Observe option value %u", request.message.observe);
    Reading reading(request.path);
    std::uint8_t result = reading.fetch(request.context, &request.server);
    if (result != coap::kContent) return result;
    const PathText path(&request.path);
    LWM2M_LOG(HIGH, " Observation for %s", path.text);
    result = observe_handleRequest(request.context, &request.path, &request.server, reading.count,
                                   reading.values, &request.message, &request.response);
    LWM2M_LOG(HIGH, " Response %u.%02u recieved for observation on %s", result >> 5, result & 31,
              path.text);
    if (result == coap::kContent) result = answer_observer(request, reading);
    persist_observations(request.context);
    return result;
}

std::uint8_t discover(const Request& request) {
    const PathText path(&request.path);
    LWM2M_LOG(HIGH, " Discover for %s", path.text);
    std::uint8_t* links = nullptr;
    std::size_t length = 0;
    const std::uint8_t result =
        object_discover(request.context, &request.path, &links, &length, &request.server);
    LWM2M_LOG(HIGH, " Response %u.%02u recieved for discover on %s", result >> 5, result & 31,
              path.text);
    if (result != coap::kContent) return result;
    coap_set_content_format(&request.response, LWM2M_CONTENT_LINK);
    coap_set_payload(&request.response, links, length);
    return result;
}

std::uint8_t create(const Request& request) {
    const std::uint16_t format = request.format();
    if (format == LWM2M_CONTENT_UNSUPPORTED) return coap::kUnsupportedFormat;
    const std::uint8_t result =
        object_create(request.context, &request.path, format, request.message.payload,
                      request.message.payload_length);
    if (result != coap::kCreated) return result;
    coap_set_location_path(&request.response, PathText(&request.path).text);
    registration_update(request.context, kAllServers, true);
    return result;
}

std::uint8_t execute(const Request& request) {
    const PathText path(&request.path);
    LWM2M_LOG(HIGH, " Execute operation on %s", path.text);
    const std::uint8_t result = object_execute(
        request.context, &request.path, request.message.payload, request.message.payload_length);
    LWM2M_LOG(HIGH, " Response %u.%2u recieved for execute on %s", result >> 5, result & 31,
              path.text);
    apply_server_change(request.context);
    return result;
}

std::uint8_t write(const Request& request) {
    const coap_message& message = request.message;
    const std::uint16_t format = request.format();
    if (format == LWM2M_CONTENT_UNSUPPORTED) return coap::kUnsupportedFormat;
    if (takes_packages(request.path.object_id))
        lwm2m_client_data.is_last_block = !message.has(coap::kBlock1) || !message.block1.more;
    const std::uint8_t result =
        object_write(request.context, &request.path, format, &message, message.payload,
                     message.payload_length, message.code, false);
    apply_server_change(request.context);
    return result;
}

std::uint8_t write_attributes(const Request& request) {
    lwm2m_attributes attributes;
    if (dm_parseAttributes(request.message.uri_query, &attributes) != 0) return coap::kBadRequest;
    if (request.path.has(LWM2M_URI_INSTANCE) &&
        checkAuthForRead(request.context, &request.path) == coap::kUnauthorized) {
        return coap::kUnauthorized;
    }
    return observe_setParameters(request.context, &request.path, &request.server, &attributes);
}

std::uint8_t remove(const Request& request) {
    const std::uint8_t result = object_delete(request.context, &request.path);
    if (result == coap::kDeleted) registration_update(request.context, kAllServers, true);
    return result;
}

// ---- Operations

constexpr struct Operation {
    lwm2m_message_type type;
    const char* name;
    std::uint8_t (*carry_out)(const Request& request);
    bool needs_right;  // on an application's object; the object layer checks for the client's
} kOperations[] = {
    {LWM2M_MSG_READ, "Read", read, true},
    {LWM2M_MSG_OBSERVE, "Observation", observe, true},
    {LWM2M_MSG_CANCEL_OBSERVE, "Observation", observe, true},
    {LWM2M_MSG_DISCOVER, "Discover", discover, false},
    {LWM2M_MSG_CREATE, "Create", create, true},
    {LWM2M_MSG_EXECUTE, "Execute", execute, true},
    {LWM2M_MSG_PARTIAL_WRITE, "Write (partial update)", write, true},
    {LWM2M_MSG_WRITE, "Write (replace)", write, true},
    {LWM2M_MSG_WRITE_ATTRIBUTES, "Write attributes", write_attributes, false},
    {LWM2M_MSG_DELETE, "Delete", remove, true},
};

const Operation* find_operation(const Request& request) {
    const auto type = operation_of(request.path, request.message);
    return type ? std::ranges::find(kOperations, *type, &Operation::type) : nullptr;
}

std::uint8_t to_own_object(const Request& request) {
    if (request.path.object_id == kSecurityObject) return coap::kUnauthorized;
    const Operation* const operation = find_operation(request);
    return operation != nullptr ? operation->carry_out(request) : +coap::kBadRequest;
}

// ---- The objects of applications

bool describe_attributes(const Request& request, lwm2m_write_attributes& out) {
    lwm2m_attributes parsed;
    if (dm_parseAttributes(request.message.uri_query, &parsed) != 0) return false;
    std::memset(&out, 0, sizeof out);  // a module sees the gaps too
    out.obj_mask = request.path.flags;
    out.object_id = request.path.object_id;
    out.instance_id = request.path.instance_id;
    out.resource_id = request.path.resource_id;
    out.resource_instance_id = request.path.resource_instance_id;
    out.set = parsed.set;
    out.clear = parsed.clear;
    out.pmin = parsed.pmin;
    out.pmax = parsed.pmax;
    out.greater_than = parsed.greater_than;
    out.less_than = parsed.less_than;
    out.step = parsed.step;
    return true;
}

std::uint8_t hand_over(lwm2m_info& message) {
    const int result =
        hooks.send_to_applications != nullptr ? tell_applications(&message) : kNoSuchObject;
    if (result == 0) return kAnswerLater;
    return result == kNoSuchObject ? coap::kNotFound : coap::kInternalError;
}

std::uint8_t to_application(const Request& request) {
    const Operation* const operation = find_operation(request);
    if (operation == nullptr) return coap::kBadRequest;
    LWM2M_LOG(HIGH, " %s operation on %s", operation->name, PathText(&request.path).text);
    lwm2m_info message =
        describe_request(operation->type, request.path, request.server, request.message);
    lwm2m_write_attributes attributes;
    if (operation->type == LWM2M_MSG_WRITE_ATTRIBUTES) {
        if (!describe_attributes(request, attributes)) return coap::kBadRequest;
        message.attributes = &attributes;
    }

    const std::uint8_t refusal =
        operation->needs_right
            ? validate_ex_object_permissions(request.context, &request.path, operation->type)
            : 0;
    if (refusal != 0 && refusal != coap::kUnauthorized)
        lwm2m_notify_state(LWM2M_EVENT_ACKNOWLEDGED);
    const std::uint8_t result = refusal != 0 ? refusal : hand_over(message);
    apply_server_change(request.context);
    return result;
}

std::uint8_t serve(std::uint8_t (*handle)(const Request&), lwm2m_context* context, lwm2m_uri* path,
                   lwm2m_server* server, const coap_message* request, coap_message* response) {
    if (!context || !path || !server || !request || !response)
        return LWM2M_LOG(ERROR, " Passed  Argument is NULL"), coap::kBadRequest;
    if (!is_registered(*server)) return kNoAnswer;
    const Serving serving(context, server);
    return handle({context, *path, *server, *request, *response});
}

}  // namespace

lwm2m_info lwm2m_client::describe_request(lwm2m_message_type type, const lwm2m_uri& path,
                                          const lwm2m_server& server, const coap_message& request) {
    lwm2m_info message;
    std::memset(&message, 0, sizeof message);
    message.msg_type = type;
    message.obj_mask = path.flags;
    message.object_id = path.object_id;
    message.instance_id = path.instance_id;
    message.resource_id = path.resource_id;
    message.resource_instance_id = path.resource_instance_id;
    ByteWriter id(message.msg_id);
    id.text(request.token.view());
    id.le16(server.id);
    message.msg_id_len = id.size();
    message.coap_message_id = request.id;
    const bool accepts = request.code == coap::kGet && request.accept_count != 0;
    message.content_format = accepts ? request.accept[0] : request.content_format;
    message.payload = const_cast<std::uint8_t*>(request.payload);
    message.payload_length = request.payload_length;
    return message;
}

std::uint8_t dm_handleRequest(lwm2m_context* context, lwm2m_uri* path, lwm2m_server* server,
                              const coap_message* request, coap_message* response) {
    return serve(to_own_object, context, path, server, request, response);
}

std::uint8_t dm_handleApplicationRequest(lwm2m_context* context, lwm2m_uri* path,
                                         lwm2m_server* server, const coap_message* request,
                                         coap_message* response) {
    return serve(to_application, context, path, server, request, response);
}
