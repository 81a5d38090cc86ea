/*
 * Turns a block's name or a physical address into an address for register access. Names are looked
 * up in the device's properties, and both ways end in DalSys_MemRegionMap, whose result goes to
 * the caller unchanged.
 */
#include "core/systemdrivers/chip/register_mapping.h"

#include "core/systemdrivers/context/context.h"
#include "core/systemdrivers/properties/properties.h"

namespace {

DalDriverContext<1> driver;
extern const RegisterMappingInterface kInterface;

int map_block(DalDeviceHandle*, const char* name, std::uint32_t* address) {
    DalPropHandle blocks;
    DalPropVar block;
    // The order matters: the value is asked for only once the handle is there, and an unknown name
    // ends here, before block is read.
    if (DalSys_GetPropertyHandle(kRegisterMappingId, &blocks) != kDalOk ||
        DalSys_GetPropertyValue(blocks, name, 0, &block) != kDalOk) {
        return kDalFailure;
    }
    return DalSys_MemRegionMap(block.words[0], block.words[1], true, 0, address);
}

// Callers give no size: the page with the block's first registers is mapped.
int map_physical(DalDeviceHandle*, std::uint32_t physical, std::uint32_t* address) {
    return DalSys_MemRegionMap(physical, 4, false, 0, address);
}

constexpr RegisterMappingInterface kInterface = {
    .common = {.attach = dal_attach<driver, kInterface>},
    .map_block = map_block,
    .unused = dal_nothing<>,
    .map_physical = map_physical,
};
constexpr std::uint32_t kIds[] = {kRegisterMappingId};

}  // namespace

const DalDriverInfo register_mapping_driver = {kInterface.common.attach, 1, kIds};
