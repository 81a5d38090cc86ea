#include "m2m/m2mb/os/attributes.h"

namespace os {
namespace {

M2MB_OS_RESULT_E create(Attributes** attr, std::uint32_t tag) {
    *attr = static_cast<Attributes*>(m2mb_os_calloc(sizeof(Attributes)));
    if (*attr == nullptr) return M2MB_OS_NO_MEMORY;
    (*attr)->tag = tag;
    return M2MB_OS_SUCCESS;
}

std::uint32_t fit(Width width, std::uint32_t value) {
    switch (width) {
        case Width::kHalf:
            return value & 0xFFFF;
        case Width::kByte:
            return value & 0xFF;
        case Width::kTwoBits:
            return value & 3;
        case Width::kFlag:
            return value != 0;
        default:
            return value;
    }
}

M2MB_OS_RESULT_E set(Attributes& attr, const AttributeKind& kind, std::uint32_t selector,
                     std::uint32_t value) {
    const std::uint32_t index = selector - kFirstValue;
    if (index >= kMostValues || kind.widths[index] == Width::kNone) return M2MB_OS_INVALID;
    attr.set(selector, fit(kind.widths[index], value));
    return M2MB_OS_SUCCESS;
}

}  // namespace

M2MB_OS_RESULT_E set_items(Attributes** attr, const AttributeKind& kind, std::uint32_t count,
                           std::va_list items) {
    return for_each_item(count, items,
                         [&](std::uint32_t selector, std::uint32_t value, bool first, bool last) {
                             if (selector == kCreate) {
                                 return first ? create(attr, kind.tag) : M2MB_OS_NULL_ARGUMENT;
                             }
                             if (*attr == nullptr) return M2MB_OS_NULL_ARGUMENT;
                             if ((*attr)->tag != kind.tag) return M2MB_OS_INVALID;
                             if (selector != kDelete) return set(**attr, kind, selector, value);
                             if (!last) return M2MB_OS_NULL_ARGUMENT;
                             consume(attr);
                             return M2MB_OS_SUCCESS;
                         });
}

}  // namespace os
