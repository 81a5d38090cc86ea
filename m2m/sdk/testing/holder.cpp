// Takes a pin, a level interrupt that stays, both kinds of sensor and all the timers that it gets,
// at their fastest. Pin 11 rises when it has them; then it sleeps for an hour.
#include "core/services/timer/dxi_timer.h"
#include "core/systemdrivers/adc/dxi_adc.h"
#include "core/systemdrivers/gpioint/dxi_gpioint.h"
#include "core/systemdrivers/pm/requests/requests.h"
#include "core/systemdrivers/tlmm/dxi_tlmm.h"
#include "core/systemdrivers/tsens/dxi_tsens.h"
#include "m2m/sdk/library/module.h"

namespace {

constexpr dxi_TLMM_Config kSign{.pin = 11, .direction = kTlmmOutput};
constexpr std::uint32_t kMicroseconds = 1, kHours = 5;

void nothing(std::uint32_t) {}
void too_hot(void*, std::uint32_t, std::uint32_t, std::int32_t, std::uint32_t) {}

// One is given back, for the sleep.
bool take_timers() {
    const dxi_timer_attr attr{0, kDxiTimerCallback, reinterpret_cast<std::uint32_t>(nothing), 0};
    const dxi_timer_times times{.time = 1, .reload = 1, .unit = kMicroseconds};
    timer_type *timer, *last = nullptr;
    std::uint32_t running = 0;
    while (dxi_timer_define(&timer, &attr) == 0) {
        if (dxi_timer_start(timer, &times) != 0) continue;
        last = timer;
        ++running;
    }
    return running >= 14 && dxi_timer_stop(last) == 0;
}

bool take_sensors() {
    std::uint32_t adc, sensors;
    return dxi_ADC_Open(&adc) == 0 && dxi_TSENS_Open(&sensors) == 0 &&
           dxi_TSENS_Set_Threshold(sensors, 0, kTsensUpper, 100, too_hot, nullptr) == 0 &&
           dxi_TSENS_Enable_Thresholds(sensors, 0) == 0;
}

}  // namespace

void module_main() {
    std::uint16_t id;
    if (dxi_TLMM_Get_Gpio_ID(&kSign, &id) != 0 || dxi_TLMM_Config_Gpio(id, &kSign) != 0) return;
    dxi_TLMM_Drive_Gpio(id, kSign.pin, 0);
    if (take_sensors() && dxi_PM_Set_Rtc_Display_Mode(kRtcAmPm) == 0 && take_timers() &&
        dxi_GPIOINT_Register_Interrupt(12, nothing, 0, kGpioIntLow) == 0) {
        dxi_TLMM_Drive_Gpio(id, kSign.pin, 1);
        dxi_timer_sleep(1, kHours, false);
    }
    dxi_TLMM_Drive_Gpio(id, kSign.pin, 0);
}
