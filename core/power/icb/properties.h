// The lists of icb.device.
#pragma once

#include <span>

#include "core/debugtools/err.h"
#include "core/systemdrivers/properties/properties.h"

namespace icb {

// A board without them, or with another number of entries than it says, is fatal.
template <typename Entry>
std::span<const Entry> board_list(const char* list, const char* count = nullptr) {
    DalPropHandle device;
    DalPropVar value;
    if (DalSys_GetPropertyHandleByName("/core/buses/icb/arb", &device) != kDalOk ||
        DalSys_GetPropertyValue(device, list, 0, &value) != kDalOk) {
        ERR_FATAL("icbarb", __LINE__, list, 0, 0);
    }
    const std::uint32_t entries = value.size / sizeof(Entry);
    if (count != nullptr && dal_property_number(device, count, 0) != entries) {
        ERR_FATAL("icbarb", __LINE__, list, entries, 0);
    }
    return {static_cast<const Entry*>(value.structure), entries};
}

}  // namespace icb
