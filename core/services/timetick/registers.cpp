/*
 * Fetches numeric device properties and, building on that, turns the timer block's physical
 * address into one the callers can use.
 */
#include "core/services/timetick/registers.h"

#include "core/systemdrivers/chip/register_mapping.h"

bool read_property(const DalPropHandle& properties, const char* name, std::uint32_t* value) {
    DalPropVar property;
    if (DalSys_GetPropertyValue(properties, name, 0, &property) != kDalOk) return false;
    *value = property.number;
    return true;
}

bool map_timer_block(const DalPropHandle& properties, std::uint32_t* address) {
    std::uint32_t physical;
    if (!read_property(properties, "HTIMER_BASE", &physical)) return false;
    DalDeviceHandle* mapping;
    // Without the mapping device the physical address is handed out as it is, and this counts as
    // success.
    if (DalSys_DeviceAttach(kRegisterMappingId, &mapping) != kDalOk) {
        *address = physical;
        return true;
    }
    const int result =
        dal_call(mapping, &RegisterMappingInterface::map_physical, physical, address);
    // The result is already held, so the detach happens whether the mapping worked or not.
    DalSys_DeviceDetach(mapping);
    return result == kDalOk;
}
