#include "core/systemdrivers/context/lock.h"

#include "core/debugtools/err.h"
#include "core/services/timetick/busywait.h"
#include "core/systemdrivers/chip/chip_info.h"
#include "core/systemdrivers/chip/register_mapping.h"
#include "core/systemdrivers/properties/properties.h"
#include "platform/hw/registers.h"

namespace {

constexpr std::uint32_t kMutexes = 0x5000;  // in the control block
constexpr std::uint32_t kMutexStride = 0x1000;
constexpr int kTries = 501;

// The first versions of two chip families have no hardware mutex.
constexpr struct {
    std::uint32_t family;
    std::uint32_t first_version_with_mutex;
} kEarlyChips[] = {{35, 0x20001}, {32, 0x20000}};

DalDeviceHandle* attach(std::uint32_t id) {
    DalDeviceHandle* handle;
    const int result = DalSys_DeviceAttach(id, &handle);
    if (result != kDalOk) ERR_FATAL("context", __LINE__, id, result, 0);
    return handle;
}

bool has_hardware_mutex() {
    DalDeviceHandle* chip = attach(kChipInfoId);
    std::uint32_t family = 0;
    std::uint32_t version = 0;
    dal_call(chip, &ChipInfoInterface::family, &family);
    dal_call(chip, &ChipInfoInterface::version, &version);
    DalSys_DeviceDetach(chip);
    for (const auto& early : kEarlyChips) {
        if (family == early.family) return version >= early.first_version_with_mutex;
    }
    return true;
}

std::uint32_t control_block() {
    DalDeviceHandle* mapping = attach(kRegisterMappingId);
    std::uint32_t address = 0;
    const int result =
        dal_call(mapping, &RegisterMappingInterface::map_block, "CORE_TOP_CSR", &address);
    if (result != kDalOk) ERR_FATAL("context", __LINE__, result, 0, 0);
    DalSys_DeviceDetach(mapping);
    return address;
}

}  // namespace

void SharedLock::choose(std::uint32_t* word) {
    word_ = word;
    mutex_ = 0;
    if (!has_hardware_mutex()) return;

    DalPropHandle global;
    DalPropVar number;
    if (DalSys_GetPropertyHandle(0, &global) != kDalOk ||
        DalSys_GetPropertyValue(global, "GlbCtxtHWMutexNumber", 0, &number) != kDalOk) {
        return;
    }
    mutex_ = control_block() + kMutexes + kMutexStride * number.number;
}

bool SharedLock::take() {
    if (mutex_ != 0) hw::write32(mutex_, 1);
    if (take_word()) return true;
    if (mutex_ != 0) hw::write32(mutex_, 0);
    return false;
}

void SharedLock::release() {
    const_cast<volatile std::uint32_t&>(*word_) = 0;
    if (mutex_ != 0) hw::write32(mutex_, 0);
}

bool SharedLock::take_word() {
    volatile std::uint32_t& word = *word_;
    for (int tries = 0; word != 0; ++tries) {
        if (tries == kTries) return false;
        busywait(1);
    }
    word = 1;
    return true;
}
