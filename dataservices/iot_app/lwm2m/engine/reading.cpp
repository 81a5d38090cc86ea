#include "dataservices/iot_app/lwm2m/engine/reading.h"

#include <bit>

namespace lwm2m_client {

std::uint8_t Reading::read(lwm2m_context* context, lwm2m_server* server, std::uint16_t wanted) {
    lwm2m_uri own = path;  // the link format changes it
    std::uint8_t* bytes = nullptr;
    format = wanted;
    const std::uint8_t result =
        object_read(context, &own, &format, &bytes, &length, &values, &count, server);
    payload.reset(bytes);
    return result;
}

std::uint8_t Reading::fetch(lwm2m_context* context, lwm2m_server* server) {
    return object_readData(context, &path, &count, &values, server);
}

std::uint8_t Reading::serialize(std::uint16_t wanted) {
    lwm2m_uri own = path;
    std::uint8_t* bytes = nullptr;
    format = wanted;
    const std::uint8_t result = object_serialize(&own, count, values, &format, &bytes, &length);
    payload.reset(bytes);
    return result == coap::kBadRequest || length > UINT16_MAX ? +coap::kInternalError : result;
}

bool Reading::suits(std::uint16_t accepted) const {
    if (accepted != LWM2M_CONTENT_TEXT && accepted != LWM2M_CONTENT_OPAQUE) return true;
    return path.has(LWM2M_URI_RESOURCE) && count == 1 && !values->is_container();
}

void Reading::put_into(coap_message& message) {
    coap_set_content_format(&message, format);
    coap_set_payload(&message, payload.release(), length);
}

std::optional<std::uint64_t> number_in(const lwm2m_uri& path, int count,
                                       const lwm2m_value* values) {
    if (!path.has(LWM2M_URI_RESOURCE) || count != 1) return {};
    if (values->type == LWM2M_TYPE_INTEGER) return values->value.integer;
    if (values->type == LWM2M_TYPE_FLOAT) return std::bit_cast<std::uint64_t>(values->value.number);
    return {};
}

}  // namespace lwm2m_client
