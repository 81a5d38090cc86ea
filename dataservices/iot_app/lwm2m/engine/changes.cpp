// Values that change on the device.
#include <cstring>

#include "dataservices/iot_app/lwm2m/engine/management.h"
#include "dataservices/iot_app/lwm2m/engine/observe.h"

IOTAPP_LOG_SOURCE("lwm2mclient");

using namespace lwm2m_client;

namespace {

std::uint8_t give(lwm2m_object& object, std::uint16_t instance_id, lwm2m_value& value) {
    // The cellular object writes to the modem, from which the value has just come.
    const bool is_echo = object.id == kCellularObject;
    const std::uint8_t result =
        is_echo ? +coap::kMethodNotAllowed
                : object.write(instance_id, 1, &value, &object, kWholeResource, coap::kPut, false);
    if (result != coap::kMethodNotAllowed || object.change == nullptr) return result;
    return object.change(&value, &object);
}

}  // namespace

std::uint8_t handle_value_changed(lwm2m_context* context, const lwm2m_uri* path, const char* text,
                                  std::size_t length) {
    if (context == nullptr || path == nullptr || text == nullptr)
        return LWM2M_LOG(ERROR, "Passed argument is NULL\n"), coap::kBadRequest;
    LWM2M_LOG(HIGH, "handle_value_changed!\n");
    lwm2m_object* const object = lwm2m_idlist_find(context->objects, path->object_id);
    if (object == nullptr || object->instances == nullptr)
        return LWM2M_LOG(ERROR, "Object not found !\n"), coap::kNotFound;
    if (object->write == nullptr)
        return LWM2M_LOG(HIGH, "handle_value_changed--NotExecute!\n"), coap::kMethodNotAllowed;

    lwm2m_value value{};
    value.id = path->resource_id;
    value_set_text(text, length, &value);
    if (value.type == LWM2M_TYPE_UNDEFINED)
        return LWM2M_LOG(ERROR, "Internal allocation failure !\n"), coap::kInternalError;
    const std::uint8_t result = give(*object, path->instance_id, value);
    value_clear(&value);
    if (result != coap::kChanged) return LWM2M_LOG(HIGH, "Failed to change value!\n"), result;
    LWM2M_LOG(HIGH, "value changed!\n");
    lwm2m_resource_value_changed(context, path);
    return result;
}

std::uint8_t lwm2m_set_resource_text(const char* path, std::string_view text) {
    lwm2m_uri parsed;
    if (context() == nullptr || path == nullptr) return 0;
    if (uri_from_text(path, std::strlen(path), &parsed) == 0) return 0;
    return handle_value_changed(context(), &parsed, text.data(), text.size());
}
