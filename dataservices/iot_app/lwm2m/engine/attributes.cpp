// The query of a request that writes attributes.
#include <algorithm>

#include "dataservices/iot_app/lwm2m/engine/management.h"
#include "dataservices/iot_app/lwm2m/values/utils.h"

IOTAPP_LOG_SOURCE("management");

using namespace lwm2m_client;

namespace {

template <std::uint32_t lwm2m_attributes::*kField>
bool read_period(std::string_view text, lwm2m_attributes& out) {
    std::int64_t seconds = 0;
    if (!utils_parseInt(text.data(), text.size(), &seconds) || seconds > UINT32_MAX) return false;
    out.*kField = seconds;
    return true;
}

template <double lwm2m_attributes::*kField>
bool read_decimal(std::string_view text, lwm2m_attributes& out) {
    return utils_textToFloat(text.data(), text.size(), &(out.*kField)) != 0;
}

constexpr struct Attribute {
    std::string_view name;
    lwm2m_attribute bit;
    bool may_be_negative;
    bool (*read)(std::string_view text, lwm2m_attributes& out);
} kAttributes[] = {
    {"pmin", LWM2M_ATTRIBUTE_PMIN, false, read_period<&lwm2m_attributes::pmin>},
    {"pmax", LWM2M_ATTRIBUTE_PMAX, false, read_period<&lwm2m_attributes::pmax>},
    {"gt", LWM2M_ATTRIBUTE_GT, true, read_decimal<&lwm2m_attributes::greater_than>},
    {"lt", LWM2M_ATTRIBUTE_LT, true, read_decimal<&lwm2m_attributes::less_than>},
    {"st", LWM2M_ATTRIBUTE_ST, false, read_decimal<&lwm2m_attributes::step>},
};

bool read_item(std::string_view item, lwm2m_attributes& out) {
    const std::size_t equals = item.find('=');
    const auto attribute = std::ranges::find(kAttributes, item.substr(0, equals), &Attribute::name);
    if (attribute == std::end(kAttributes) || ((out.set | out.clear) & attribute->bit) != 0)
        return false;
    if (equals == item.npos) {
        out.clear |= attribute->bit;
        return true;
    }
    const std::string_view value = item.substr(equals + 1);
    if (value.empty() || value == "-" || (value[0] == '-' && !attribute->may_be_negative))
        return false;
    out.set |= attribute->bit;
    return attribute->read(value, out);
}

}  // namespace

int dm_parseAttributes(const coap_option_node* query, lwm2m_attributes* out) {
    if (out == nullptr) return LWM2M_LOG(ERROR, " Passed  Argument is NULL"), -1;
    *out = {};
    for (const coap_option_node& item : each(query)) {
        if (!read_item(item.view(), *out)) return -1;
    }
    return 0;
}
