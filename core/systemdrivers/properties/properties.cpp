#include "core/systemdrivers/properties/properties.h"

#include "core/systemdrivers/properties/chips.h"
#include "core/systemdrivers/properties/lookup.h"
#include "platform/hw/board.h"
#include "platform/hw/registers.h"

namespace {

const DALPROP_PropsInfo* selected;
std::uint32_t identity;  // chip id in the upper half, version in the lower

}  // namespace

const DALPROP_PropsInfo* DalSys_GetPropInfo(std::uint32_t which) {
    if (which != 0) return nullptr;
    if (selected == nullptr) {
        if (identity == 0) identity = hw::read32(hw::kIdentity);
        selected = dal_props_of(dal_property_chips, identity >> 16);
    }
    return selected;
}

int DalSys_GetPropertyHandle(std::uint32_t device, DalPropHandle* handle) {
    *handle = {};
    const DALPROP_PropsInfo* info = DalSys_GetPropInfo(0);
    const std::uint32_t block = info != nullptr ? dal_property_block(*info, device) : 0;
    if (block == 0) {
        dal_property_failed("Failed- DeviceId:0x%x", device);
        return kDalFailure;
    }
    *handle = {info, block};
    return kDalOk;
}

int DalSys_GetPropertyHandleByName(const char* device, DalPropHandle* handle) {
    *handle = {};
    const DALPROP_PropsInfo* info = DalSys_GetPropInfo(0);
    if (info == nullptr) {
        dal_property_failed("Failed- pszDevName:%s DALPROP_PropsInfo:0x%x", device, 0u);
        return kDalFailure;
    }
    const DalStringDevice* found = dal_find_name(info->named, info->named_count, device);
    if (found == nullptr) {
        dal_property_failed("Failed- pszDevName:%s pDALPtr:0x%x", device, 0u);
        return kDalFailure;
    }
    *handle = {info, found->properties};
    return kDalOk;
}

int DalSys_GetPropertyValue(const DalPropHandle& handle, const char* name, std::uint32_t id,
                            DalPropVar* value) {
    return dal_property_value(handle, identity & 0xFFFF, name, id, value);
}

std::uint32_t dal_property_number(const DalPropHandle& handle, const char* name,
                                  std::uint32_t missing) {
    DalPropVar value;
    const bool found = DalSys_GetPropertyValue(handle, name, 0, &value) == kDalOk &&
                       value.type == DalPropType::kNumber;
    return found ? value.number : missing;
}
