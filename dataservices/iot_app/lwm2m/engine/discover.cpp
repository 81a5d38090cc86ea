#include "dataservices/iot_app/lwm2m/engine/discover.h"

#include <span>

#include "dataservices/iot_app/lwm2m/engine/hooks.h"
#include "dataservices/iot_app/lwm2m/engine/observe.h"
#include "dataservices/iot_app/lwm2m/values/utils.h"
#include "platform/bytes/bytes.h"

IOTAPP_LOG_SOURCE("discover");

using namespace lwm2m_client;

namespace {

// Empty when there are none.
lwm2m_attributes prv_findAttributes(lwm2m_context* context, const lwm2m_uri& path) {
    const lwm2m_attributes* found = nullptr;
    if (is_client_object(path.object_id)) {
        const lwm2m_watcher* const watcher =
            find_watcher(observe_findByUri(context, &path), context->current_server);
        if (watcher != nullptr) found = watcher->attributes;
    } else {
        if (hooks.find_application_attributes) found = hooks.find_application_attributes(&path);
        if (found == nullptr) LWM2M_LOG(HIGH, "prv_findAttributes:NotFound");
    }
    return found != nullptr ? *found : lwm2m_attributes{};
}

// Only the two periods are handed down.
lwm2m_attributes inherit(lwm2m_attributes own, const lwm2m_attributes& parent) {
    if (!own.has(LWM2M_ATTRIBUTE_PMIN)) own.pmin = parent.pmin;
    if (!own.has(LWM2M_ATTRIBUTE_PMAX)) own.pmax = parent.pmax;
    own.set |= parent.set & (LWM2M_ATTRIBUTE_PMIN | LWM2M_ATTRIBUTE_PMAX);
    return own;
}

void write_path(ByteWriter& out, const lwm2m_uri& path) {
    out.u8('<');
    out.text(PathText(&path).text);
    out.u8('>');
}

void write_integer(ByteWriter& out, std::string_view name, std::uint32_t value) {
    char digits[11];
    utils_decimalText(digits, value);
    out.text(name);
    out.text(digits);
}

void write_decimal(ByteWriter& out, std::string_view name, double value) {
    char digits[64];
    const int length = utils_formatFloat(digits, sizeof digits, value);
    if (length == 0) return;  // it is beyond 64 bits
    out.text(name);
    out.bytes(digits, length);
}

// And the comma that ends the link.
void discover_write_attributes(lwm2m_context* context, const lwm2m_uri& path,
                               const lwm2m_attributes& parent, ByteWriter& out) {
    const lwm2m_attributes shown = inherit(prv_findAttributes(context, path), parent);
    if (shown.has(LWM2M_ATTRIBUTE_PMIN)) write_integer(out, ";pmin=", shown.pmin);
    if (shown.has(LWM2M_ATTRIBUTE_PMAX)) write_integer(out, ";pmax=", shown.pmax);
    if (shown.has(LWM2M_ATTRIBUTE_GT)) write_decimal(out, ";gt=", shown.greater_than);
    if (shown.has(LWM2M_ATTRIBUTE_LT)) write_decimal(out, ";lt=", shown.less_than);
    if (shown.has(LWM2M_ATTRIBUTE_ST)) write_decimal(out, ";st=", shown.step);
    out.u8(',');
}

// `above` is the path of the record's object or instance. A listing has bare links.
void discover_write_link(lwm2m_context* context, const lwm2m_value& record,
                         const lwm2m_attributes& parent, const lwm2m_uri& above, bool is_listing,
                         ByteWriter& out) {
    const auto& children = record.value.children;
    if (record.type == LWM2M_TYPE_OBJECT_INSTANCE) {
        const lwm2m_uri instance = path_of(above.object_id, record.id);
        write_path(out, instance);
        out.u8(',');
        for (const lwm2m_value& resource : std::span(children.array, children.count)) {
            discover_write_link(context, resource, {}, instance, true, out);
        }
        return;
    }
    const lwm2m_uri resource = path_of(above.object_id, above.instance_id, record.id);
    write_path(out, resource);
    if (is_listing) return out.u8(',');
    if (record.type == LWM2M_TYPE_MULTIPLE_RESOURCE) write_integer(out, ";dim=", children.count);
    discover_write_attributes(context, resource, parent, out);
}

}  // namespace

int discover_serialize(lwm2m_context* context, lwm2m_uri* path, int count,
                       const lwm2m_value* records, std::uint8_t** out) {
    if (context == nullptr || path == nullptr || out == nullptr)
        return LWM2M_LOG_NULL_ARGUMENT(), -1;
    std::uint8_t text[kLwm2mLinkListSize];
    ByteWriter links(text);
    lwm2m_attributes parent{};
    if (path->has(LWM2M_URI_RESOURCE)) {
        *path = path_of(path->object_id, path->instance_id);
        parent = inherit(prv_findAttributes(context, *path),
                         prv_findAttributes(context, path_of(path->object_id)));
    } else {
        write_path(links, *path);
        discover_write_attributes(context, *path, {}, links);
    }
    for (const lwm2m_value& record : std::span(records, count)) {
        discover_write_link(context, record, parent, *path, !path->has(LWM2M_URI_INSTANCE), links);
    }
    if (!links.ok() || links.size() == 0) return -1;

    const std::size_t length = links.size() - 1;  // without the last comma
    *out = static_cast<std::uint8_t*>(lwm2m_malloc(length));
    if (*out == nullptr) return -1;
    std::memcpy(*out, text, length);
    return length;
}

int discover_object_link(lwm2m_context* context, lwm2m_uri* path, std::uint8_t** out) {
    return discover_serialize(context, path, 0, nullptr, out);
}
