/*
 * Tells what board the chip sits on. Each call looks for the boot loader's shared record first and
 * turns to the device's properties when there is none or it is too small; nothing is kept between
 * calls.
 */
#include "core/systemdrivers/chip/platform_info.h"

#include <cstring>

#include "core/systemdrivers/context/context.h"
#include "core/systemdrivers/properties/properties.h"

namespace {

DalDriverContext<1> driver;
extern const PlatformInfoInterface kInterface;

// What the boot loader left for all processors.
bool from_shared_memory(PlatformInfo* info) {
    DalGlbCtxtRecord* record;
    if (dal_context_find("DAL_PLATFORM_INFO", &record) != kDalOk) return false;
    // The size must cover header and payload; a shorter record counts as missing, so the copy
    // below does not read past its end.
    if (record->size < sizeof *record + sizeof *info) return false;
    std::memcpy(info, record + 1, sizeof *info);
    return true;
}

int from_properties(PlatformInfo* info) {
    DalPropHandle board;
    // info is written only once the properties are found, so a failure here leaves the caller's
    // structure as it was.
    if (DalSys_GetPropertyHandle(kPlatformInfoId, &board) != kDalOk) return kDalFailure;
    *info = {
        .type = dal_property_number(board, "type", 0),
        .version = dal_property_number(board, "version", 0),
        .subtype = dal_property_number(board, "subtype", 0),
        .download_on_crash = dal_property_number(board, "download_on_crash", 0),
    };
    return kDalOk;
}

// Not read in the device's init: that runs with the framework's mutex held, which the shared
// records need themselves.
int platform(DalDeviceHandle*, PlatformInfo* info) {
    if (info == nullptr) return kDalFailure;
    return from_shared_memory(info) ? kDalOk : from_properties(info);
}

constexpr PlatformInfoInterface kInterface = {
    .common = {.attach = dal_attach<driver, kInterface>},
    .platform = platform,
};
constexpr std::uint32_t kIds[] = {kPlatformInfoId};

}  // namespace

const DalDriverInfo platform_info_driver = {kInterface.common.attach, 1, kIds};
