#include "core/systemdrivers/pm/requests/requests.h"

#include "core/kernel/dxi/block.h"

namespace {

using namespace dxi::arguments;

// A module that has set a mode holds it as a handle, which goes at its end.
constexpr dxi::Owned kModes{[](std::uint32_t) {}};

int mapped(int result) {
    constexpr int kPmBadParameter = 1;
    if (result == kPmOk) return 0;
    if (result == kPmBadParameter) return dxi::kBadParameter;
    return result == kPmNoDevice ? dxi::kUnsupported : dxi::kFailed;
}

std::uint8_t mode_of_caller() {
    if (const auto own = kModes.newest()) return *own;
    std::uint8_t of_firmware = kRtcNoMode;
    pm_get_rtc_display_mode(&of_firmware);
    return of_firmware;
}

int disable_alarm() { return mapped(pm_rtc_disable_alarm1()); }

int set_display_mode(std::uint32_t mode) {
    std::uint8_t of_firmware;
    if (const pm_err_flag error = pm_get_rtc_display_mode(&of_firmware)) return mapped(error);
    if (mode > kRtc24Hours) return mapped(kPmOutOfRange);
    if (!kModes.is_own(mode) && !kModes.adopt(mode)) return dxi::kFailed;
    kModes.give_up(mode == kRtcAmPm ? kRtc24Hours : kRtcAmPm);
    return 0;
}

int read(pm_rtc_julian* record) {
    return mapped(pm_rtc_rw_in_mode(mode_of_caller(), kRtcRead, record));
}

// A record that is only read may be a constant of the module.
int alarm(std::uint32_t op, std::uint32_t number, pm_rtc_julian* given) {
    pm_rtc_julian record;
    const bool goes_back = op == kRtcRead;
    if (!dxi_copy_from_module(record, given)) return dxi::kBadParameter;
    const int result = mapped(pm_rtc_alarm_rw_in_mode(mode_of_caller(), op, number, &record));
    if (result != 0 || !goes_back) return result;
    return dxi_copy_to_module(dxi_calling_module(), given, &record, sizeof record)
               ? 0
               : dxi::kBadParameter;
}

constexpr dxi::Row kRows[] = {
    dxi::row<disable_alarm>(kDxiRtcDisableAlarm),
    dxi::row<set_display_mode>(kDxiRtcSetDisplayMode, value),
    dxi::row<read>(kDxiRtcRead, out),
    dxi::row<alarm>(kDxiRtcAlarm, value, value, opaque),
};
constexpr dxi::Block kBlock{.rows = kRows, .refused = dxi::kBadParameter};

}  // namespace

const kron_dxi_handler dxi_rtc_request = dxi::handler<kBlock>;
