#include "core/systemdrivers/adc/requests.h"

#include "core/kernel/dxi/block.h"
#include "core/systemdrivers/adc/adc.h"

namespace {

using namespace dxi::arguments;

constexpr std::uint32_t kMostHandles = 8;

std::int32_t mapped(int result) {
    constexpr std::pair<int, std::int32_t> kResults[] = {
        {kDalOk, 0},
        {1, -190015},
        {2, -190016},
        {kAdcBadDevice, dxi::kBadParameter},
        {kAdcNoSuchInput, kDxiAdcNoSuchInput},
        {kAdcBadChannel, dxi::kBadParameter},
        {10, -190018},
        {12, -190019},
        {13, -190020},
        {kAdcNullPointer, dxi::kBadParameter},
        {-21, dxi::kBadParameter},
        {-22, dxi::kBadParameter},
        {kDalNotSupported, dxi::kUnsupported},
        {kDalNoMemory, dxi::kNoMemory},
        {kDalBusy, dxi::kBusy},
    };
    for (const auto& [of_driver, of_service] : kResults) {
        if (result == of_driver) return of_service;
    }
    return dxi::kFailed;
}

int open(DalDeviceHandle** handle) {
    return mapped(DalSys_DeviceAttachEx(nullptr, kAdcId, kAdcVersion, handle));
}

void close(DalDeviceHandle* handle) { DalSys_DeviceDetach(handle); }

// These two make no kernel call, so no other thread closes the handle meanwhile.
int input_properties(DalDeviceHandle* handle, const char* name, std::uint32_t length,
                     AdcInputProperties* properties) {
    return mapped(dal_call(handle, &AdcInterface::get_input_properties, name, length, properties));
}

int read(DalDeviceHandle* handle, const AdcInputProperties* properties, AdcResult* result) {
    return mapped(dal_call(handle, &AdcInterface::read, properties, result));
}

int unsupported_with(std::uint32_t, const std::uint32_t*) { return dxi::kUnsupported; }

std::int32_t is_given(std::uint32_t word) { return word != 0 ? 0 : dxi::kBadParameter; }

// Null is a bad parameter, while a foreign address is a failure.
constexpr dxi::Argument needed(dxi::Argument pointer) {
    return pointer.or_null().checked(is_given);
}

constexpr dxi::Owned kHandles{
    [](std::uint32_t handle) { close(reinterpret_cast<DalDeviceHandle*>(handle)); },
    {.most = kMostHandles}};

constexpr dxi::Row kRows[] = {
    dxi::row<open>(kDxiAdcOpen, needed(opens(kHandles))),
    dxi::row<close>(kDxiAdcClose, closes(kHandles)),
    dxi::row<input_properties>(kDxiAdcInputProperties, own(kHandles), needed(reads(2)),
                               value.checked(is_given), needed(out)),
    dxi::row<read>(kDxiAdcRead, own(kHandles), needed(in), needed(out)),
    dxi::answers<dxi::kUnsupported>(kDxiAdcFirstUnsupported),
    dxi::answers<dxi::kUnsupported>(kDxiAdcFirstUnsupported + 1),
    dxi::row<unsupported_with>(kDxiAdcFirstUnsupported + 2, value, in),
    dxi::answers<dxi::kUnsupported>(kDxiAdcFirstUnsupported + 3),
    dxi::row<unsupported_with>(kDxiAdcFirstUnsupported + 4, value, in),
};
constexpr dxi::Block kBlock{.rows = kRows, .answer = dxi::fails_on_foreign_memory};

}  // namespace

const kron_dxi_handler dxi_adc_request = dxi::handler<kBlock>;
