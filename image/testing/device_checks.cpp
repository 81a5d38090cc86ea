// Makes the device requests through the library, for image/devices_test.cpp, which sets the board
// up. The file "/mod/checked" gets the lines of the checks that fail, and "done" at the end.
#include <cstring>

#include "core/services/timer/dxi_timer.h"
#include "core/services/timer/requests/dxi_clock.h"
#include "core/storage/dxi_fs/dxi_fs.h"
#include "core/systemdrivers/adc/dxi_adc.h"
#include "core/systemdrivers/gpioint/dxi_gpioint.h"
#include "core/systemdrivers/pm/requests/requests.h"
#include "core/systemdrivers/tlmm/dxi_tlmm.h"
#include "core/systemdrivers/tsens/dxi_tsens.h"
#include "m2m/m2mb/appmng/appmng.h"
#include "m2m/sdk/library/format.h"
#include "m2m/sdk/library/module.h"

namespace {

constexpr std::uint32_t kMs = 2;  // the unit
std::int32_t report;

void write(const char* text) {
    std::uint32_t done;
    dxi_FS_Write(report, text, std::strlen(text), &done);
}

void expect(int found, int wanted, int line = __builtin_LINE()) {
    char text[64];
    module::print(text, sizeof text, "line %d: %d, not %d\n", line, found, wanted);
    if (found != wanted) write(text);
}

void sleep_ms(std::uint32_t ms) { dxi_timer_sleep(ms, kMs, true); }

template <typename Condition>
bool eventually(Condition holds) {
    for (int i = 0; i < 2000 && !holds(); ++i) sleep_ms(10);
    return holds();
}

// The sum of what routines got on another stack than the start thread's.
volatile std::uint32_t heard;
std::uint32_t start_stack;

void hear(std::uint32_t parameter) {
    const auto here = reinterpret_cast<std::uint32_t>(&parameter);
    if (start_stack - here > 4096) heard = heard + parameter;
}

void hear_threshold(void*, std::uint32_t, std::uint32_t, std::int32_t degrees, std::uint32_t) {
    hear(degrees);
}

void check_routing() {
    expect(module::request(65585), 29);
    expect(module::request(65686), 29);
    expect(module::request(66791), -1);
}

void check_pins() {
    const dxi_TLMM_Config output{.pin = 5, .direction = kTlmmOutput};
    std::uint16_t id = 0, second;
    expect(dxi_TLMM_Get_Gpio_ID(&output, &id), 0);
    expect(id >> 8, 0xFA);
    expect(dxi_TLMM_Get_Gpio_ID(&output, &second), -2);
    expect(dxi_TLMM_Config_Gpio(id, &output), 0);
    expect(dxi_TLMM_Drive_Gpio(id, 5, 2), 0);
    expect(dxi_TLMM_Read_Gpio(id, 5), 0);

    expect(dxi_GPIOINT_Register_Interrupt(6, hear, 100, 5), -2);
    expect(dxi_GPIOINT_Register_Interrupt(6, hear, 100, kGpioIntRising), 0);
    for (int i = 1; i <= 6; ++i) dxi_TLMM_Drive_Gpio(id, 5, i & 1);
    sleep_ms(20);
    expect(heard, 300);

    std::uint32_t is_pending = 0;
    expect(dxi_GPIOINT_Set_Trigger(6, kGpioIntFalling), 0);
    expect(dxi_GPIOINT_Disable_Interrupt(6), 0);
    expect(dxi_GPIOINT_Trigger_Interrupt(6), 0);
    expect(dxi_GPIOINT_Is_Interrupt_Pending(6, &is_pending), 0);
    expect(is_pending, 1);
    expect(dxi_GPIOINT_Enable_Interrupt(6), 0);
    expect(eventually([] { return heard == 400; }), true);
    expect(dxi_GPIOINT_Deregister_Interrupt(6), 0);
    expect(dxi_TLMM_Release_Gpio_ID(&output, id), 0);
}

void check_sensors() {
    std::uint32_t handle = 0;
    AdcInputProperties input;
    AdcResult result{};
    expect(dxi_ADC_Open(&handle), 0);
    expect(dxi_ADC_Get_Input_Properties(handle, "VBATT", 6, &input), 0);
    expect(dxi_ADC_Read_Channel(handle, &input, &result), 0);
    expect(result.status, 1);
    expect(result.microvolts, 3'700'000);
    expect(module::request(66040), -8);
    expect(dxi_ADC_Close(handle), 0);

    heard = 0;
    std::int32_t degrees = 0;
    expect(dxi_TSENS_Open(&handle), 0);
    expect(dxi_TSENS_Is_Enabled(handle, 4) | dxi_TSENS_Has_Reading(handle, 4), 0);
    expect(dxi_TSENS_Set_Threshold(handle, 4, kTsensUpper, 60, hear_threshold, nullptr), 0);
    expect(dxi_TSENS_Enable_Thresholds(handle, 4), 0);
    eventually([] { return heard != 0; });
    sleep_ms(50);
    expect(heard, 61);
    expect(dxi_TSENS_Get_Temp(handle, 4, &degrees), 0);
    expect(degrees, 61);
    expect(dxi_TSENS_Close(handle), 0);
}

std::uint64_t now_ms() {
    std::uint64_t now = 0;
    dxi_sysclock_get_ticks(&now);
    dxi_sysclock_ticks_to_time(&now, kMs);
    return now;
}

// A busy host may cost periods, but none may be added.
void check_periodic_timer() {
    const dxi_timer_attr attr{0, kDxiTimerCallback, reinterpret_cast<std::uint32_t>(hear), 1};
    const dxi_timer_times times{100, 100, kMs};
    timer_type* timer = nullptr;
    std::uint64_t answer;
    heard = 0;
    const std::uint64_t begin = now_ms();
    expect(dxi_timer_define(&timer, &attr), 0);
    expect(dxi_timer_start(timer, &times), 0);
    sleep_ms(1050);
    expect(dxi_timer_get_info(timer, 3, kMs, &answer), -8);
    expect(dxi_timer_stop(timer), 0);
    const std::uint32_t calls = heard;
    expect(calls >= 5 && calls * 100 <= now_ms() - begin, true);
    sleep_ms(250);
    expect(heard, calls);
    expect(dxi_timer_undefine(timer), -13);
}

void check_timer_with_flags() {
    static kernel::EventFlags flags;
    kernel::flags_create(&flags, "checks", sizeof flags);
    const dxi_timer_attr attr{0, kDxiTimerSignal, reinterpret_cast<std::uint32_t>(&flags), 0x30};
    const dxi_timer_times times{50, 0, kMs};
    timer_type* timer = nullptr;
    std::uint32_t bits = 0;
    std::uint64_t answer;
    expect(dxi_timer_define(&timer, &attr), 0);
    expect(dxi_timer_start(timer, &times), 0);
    kernel::flags_get(&flags, ~0u, kernel::GetOption::kAny, &bits, 1000);
    expect(bits, 0x30);
    expect(dxi_timer_get_info(timer, kDxiTimerRemaining, kMs, &answer), -4);
}

void check_time() {
    dxi_time_value ms{}, secs{};
    expect(dxi_time_get(kDxiTimeMs, &ms), 0);
    expect(dxi_time_get(kDxiTimeSecs, &secs), 0);
    expect(secs.secs * 1000ull + 1000 - ms.ms < 5000, true);
    expect(dxi_time_get(20, &secs), -2);

    std::uint64_t second = 1000;
    expect(dxi_sysclock_time_to_ticks(&second, kMs), 0);
    expect(second, 19'200'000);

    pm_rtc_julian record{2090, 5, 17, 13, 0, 0, 0};
    expect(dxi_PM_Rtc_Alarm(kRtcWrite, 1, &record), 0);
    expect(dxi_PM_Set_Rtc_Display_Mode(kRtcAmPm), 0);
    expect(dxi_PM_Rtc_Alarm(kRtcRead, 1, &record), 0);
    expect(record.hour, 21);
    expect(dxi_PM_Rtc_Read(&record), 0);
    expect(dxi_PM_Rtc_Disable_Alarm(), 0);
}

// Its pin is high while it holds everything.
void check_beside_holder() {
    M2MB_APPMNG_HANDLE_T* holder = m2mb_appMng_getHandleByName("holder.bin");
    const auto holds = [] { return dxi_TLMM_Read_Gpio(0, 11) == 1; };
    expect(eventually(holds), true);
    check_periodic_timer();

    const dxi_TLMM_Config sign{.pin = 11};
    std::uint16_t id = 0;
    expect(m2mb_appMng_stop(holder), 0);
    expect(eventually([&] { return id != 0 || dxi_TLMM_Get_Gpio_ID(&sign, &id) == 0; }), true);
    dxi_TLMM_Drive_Gpio(id, sign.pin, 0);
    dxi_TLMM_Release_Gpio_ID(&sign, id);
    expect(eventually([=] { return holds() || (m2mb_appMng_start(holder), false); }), true);
}

}  // namespace

void module_main() {
    start_stack = reinterpret_cast<std::uint32_t>(__builtin_frame_address(0));
    dxi_FS_Open("/mod/checked", kDxiWrite | kDxiCreate, &report);
    if (m2mb_appMng_getHandleByName("holder.bin") != nullptr) {
        check_beside_holder();
    } else {
        check_routing();
        check_pins();
        check_sensors();
        check_periodic_timer();
        check_timer_with_flags();
        check_time();
    }
    write("done");
    dxi_FS_Close(report);
}
