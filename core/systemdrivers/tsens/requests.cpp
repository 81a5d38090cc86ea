#include "core/systemdrivers/tsens/requests.h"

#include "core/kernel/dxi/block.h"
#include "core/kernel/module/module.h"
#include "core/systemdrivers/tsens/tsens.h"

namespace {

using namespace dxi::arguments;

constexpr std::uint32_t kMostHandles = 8;

std::int32_t mapped(int result) {
    constexpr std::pair<int, std::int32_t> kResults[] = {
        {kDalOk, 0},
        {1, -200016},
        {2, -9},
        {kTsensBadParameter, dxi::kBadParameter},
        {kTsensNotSupported, dxi::kUnsupported},
        {5, -200017},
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
    if (handle == nullptr) return dxi::kBadParameter;
    return mapped(DalSys_DeviceAttachEx(nullptr, kTsensId, kTsensVersion, handle));
}

void close(DalDeviceHandle* handle) { DalSys_DeviceDetach(handle); }

constexpr dxi::Owned kHandles{
    [](std::uint32_t handle) { close(reinterpret_cast<DalDeviceHandle*>(handle)); },
    {.most = kMostHandles}};

// The driver never follows the handle, so another thread may close it during these.
template <auto operation>
int on_sensor(DalDeviceHandle* handle, std::uint32_t sensor) {
    return mapped(dal_call(handle, operation, sensor));
}

int read(DalDeviceHandle* handle, std::uint32_t sensor, std::int32_t* degrees) {
    return mapped(dal_call(handle, &TsensInterface::get_temperature, sensor, degrees));
}

// The last word of a callback is its handle.
bool is_still_open(const std::uint32_t (&words)[5]) { return kHandles.is_own(words[4]); }

int set_threshold(DalDeviceHandle* handle, std::uint32_t sensor, std::uint8_t kind,
                  std::int32_t degrees, std::uint32_t function, void* data) {
    const std::uint32_t callable = kron_module_callable(
        {.function = function, .dispatcher = 0, .clean_up = nullptr, .is_wanted = is_still_open});
    if (function != 0 && callable == 0) return dxi::kFailed;
    return mapped(dal_call(handle, &TsensInterface::set_threshold, sensor, kind, degrees,
                           reinterpret_cast<dxi_TSENS_Callback>(callable), data));
}

constexpr auto kHandle = own(kHandles);
constexpr dxi::Row kRows[] = {
    dxi::row<open>(kDxiTsensOpen, opens(kHandles).or_null()),
    dxi::row<on_sensor<&TsensInterface::is_enabled>>(kDxiTsensIsEnabled, kHandle, value),
    dxi::row<read>(kDxiTsensRead, kHandle, value, out),
    dxi::row<on_sensor<&TsensInterface::has_reading>>(kDxiTsensHasReading, kHandle, value),
    dxi::row<set_threshold>(kDxiTsensSetThreshold, kHandle, value, value, value, value, opaque),
    dxi::row<on_sensor<&TsensInterface::enable_thresholds>>(kDxiTsensEnableThresholds, kHandle,
                                                            value),
    dxi::row<close>(kDxiTsensClose, closes(kHandles)),
};
constexpr dxi::Block kBlock{.rows = kRows, .answer = dxi::fails_on_foreign_memory};

}  // namespace

const kron_dxi_handler dxi_tsens_request = dxi::handler<kBlock>;
