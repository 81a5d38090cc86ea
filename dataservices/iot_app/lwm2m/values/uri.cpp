#include "dataservices/iot_app/lwm2m/values/uri.h"

#include <algorithm>
#include <charconv>
#include <optional>

#include "dataservices/iot_app/coap/message.h"
#include "dataservices/iot_app/lwm2m/values/inner.h"
#include "dataservices/iot_app/lwm2m/values/utils.h"
#include "platform/bytes/bytes.h"

IOTAPP_LOG_SOURCE("uri");

namespace {

constexpr std::uint16_t kNoId = 65535;

constexpr struct Level {
    lwm2m_uri_flag flag;
    std::uint16_t lwm2m_uri::*id;
} kLevels[] = {
    {LWM2M_URI_OBJECT, &lwm2m_uri::object_id},
    {LWM2M_URI_INSTANCE, &lwm2m_uri::instance_id},
    {LWM2M_URI_RESOURCE, &lwm2m_uri::resource_id},
    {LWM2M_URI_RESOURCE_INSTANCE, &lwm2m_uri::resource_instance_id},
};

bool set_id(lwm2m_uri& path, const Level& level, std::string_view digits, std::uint16_t most) {
    std::uint16_t id = 0;
    const auto [end, error] = std::from_chars(digits.begin(), digits.end(), id);
    if (error != std::errc{} || end != digits.end() || id > most) return false;
    path.flags |= level.flag;
    path.*level.id = id;
    return true;
}

std::optional<lwm2m_uri> decode_registration(const coap_option_node* segment) {
    lwm2m_uri path{};
    path.flags = LWM2M_URI_REGISTRATION;
    if (segment == nullptr) return path;
    if (segment->next != nullptr || !set_id(path, kLevels[0], segment->view(), kNoId - 1))
        return {};
    return path;
}

// Only empty segments may follow an empty one.
std::optional<lwm2m_uri> decode_management(const coap_option_node* segment) {
    lwm2m_uri path{};
    for (const Level& level : kLevels) {
        if (segment == nullptr || segment->length == 0) break;
        if (!set_id(path, level, segment->view(), kNoId - 1)) return {};
        segment = segment->next;
    }
    for (; segment != nullptr; segment = segment->next) {
        if (segment->length != 0) return {};
    }
    if (path.flags == 0) path.flags = LWM2M_URI_ROOT;
    return path;
}

std::optional<lwm2m_uri> decode(const char* alternate_path, const coap_option_node* segment) {
    const std::string_view first = segment != nullptr ? segment->view() : "";
    if (first == "rd") return decode_registration(segment->next);
    if (first == "bs") {
        if (segment->next != nullptr) return {};
        return lwm2m_uri{LWM2M_URI_BOOTSTRAP, 0, 0, 0, 0};
    }
    if (alternate_path == nullptr) return decode_management(segment);
    if (segment == nullptr || first != alternate_path + (*alternate_path == '/')) return {};
    return decode_management(segment->next);
}

}  // namespace

lwm2m_uri* uri_decode(const char* alternate_path, const coap_option_node* segments) {
    const auto path = decode(alternate_path, segments);
    auto* const record = path ? static_cast<lwm2m_uri*>(lwm2m_malloc(sizeof *path)) : nullptr;
    if (record == nullptr) {
        LWM2M_LOG(ERROR, "Exiting on error");
        return nullptr;
    }
    *record = *path;
    return record;
}

int uri_from_text(const char* text, std::size_t length, lwm2m_uri* out) {
    if (text == nullptr || out == nullptr) return 0;
    *out = {};
    std::string_view rest(text, length);
    while (!rest.empty() && lwm2m_isspace(rest[0])) rest.remove_prefix(1);
    if (!rest.starts_with('/')) return 0;
    rest.remove_prefix(1);

    for (const Level& level : kLevels) {
        const std::string_view digits = rest.substr(0, rest.find('/'));
        if (!set_id(*out, level, digits, level.flag == LWM2M_URI_INSTANCE ? kNoId - 1 : kNoId))
            break;
        rest.remove_prefix(std::min(digits.size() + 1, rest.size()));
        if (rest.empty()) return length;
    }
    return 0;
}

int uri_to_text(const lwm2m_uri* path, char* buffer, std::size_t size, int* depth) {
    if (buffer == nullptr) {
        LWM2M_LOG(ERROR, "Passed NULL Arguments ");
        return -1;
    }
    ByteWriter out(buffer, size);
    out.u8('/');
    int levels = 0;
    for (const Level& level : std::span(kLevels).first(3)) {
        if (path == nullptr || (level.flag != LWM2M_URI_OBJECT && !path->has(level.flag))) break;
        char digits[5];
        out.bytes(digits, utils_formatInt(path->*level.id, digits, sizeof digits));
        out.u8('/');
        ++levels;
    }
    if (!out.ok()) return -1;
    if (depth != nullptr) *depth = levels;
    return out.size();
}
