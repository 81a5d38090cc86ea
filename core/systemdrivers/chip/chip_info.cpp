#include "core/systemdrivers/chip/chip_info.h"

#include <algorithm>
#include <cstring>

#include "core/systemdrivers/properties/properties.h"
#include "platform/hw/board.h"
#include "platform/hw/registers.h"

namespace {

constexpr std::uint32_t kLongestName = 16;

DalDriverContext<1> driver;
extern const ChipInfoInterface kInterface;

int property(const char* name, DalPropVar* value) {
    DalPropHandle chip;
    const int result = DalSys_GetPropertyHandle(kChipInfoId, &chip);
    return result == kDalOk ? DalSys_GetPropertyValue(chip, name, 0, value) : result;
}

int number(const char* name, std::uint32_t* out) {
    DalPropVar value;
    const int result = property(name, &value);
    if (result == kDalOk) *out = value.number;
    return result;
}

int version(DalDeviceHandle*, std::uint32_t* out) {
    const std::uint32_t identity = hw::read32(hw::kIdentity);
    *out = (identity >> 8 & 0xFF) << 16 | (identity & 0xFF);
    return kDalOk;
}

int name(DalDeviceHandle*, char* out, std::uint32_t size) {
    DalPropVar value;
    if (out == nullptr || size == 0 || property("name", &value) != kDalOk) return kDalFailure;
    const std::uint32_t length = std::min({value.size, kLongestName, size - 1});
    std::memcpy(out, value.text, length);
    out[length] = '\0';
    return kDalOk;
}

int id(DalDeviceHandle*, std::uint32_t* out) { return number("id", out); }
int family(DalDeviceHandle*, std::uint32_t* out) { return number("family", out); }

constexpr ChipInfoInterface kInterface = {
    .common = {.attach = dal_attach<driver, kInterface>},
    .version = version,
    .name = name,
    .id = id,
    .unused = {dal_nothing<>, dal_nothing<>},
    .family = family,
};
constexpr std::uint32_t kIds[] = {kChipInfoId};

}  // namespace

const DalDriverInfo chip_info_driver = {kInterface.common.attach, 1, kIds};
