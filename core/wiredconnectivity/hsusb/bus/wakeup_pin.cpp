/*
 * Raises and lowers the wakeup pin, and stops the system when a raise goes unanswered for too
 * long. Initialisation attaches the pin driver, configures the pin and loads the timeout; it must
 * come first, since `drive` asserts a driver. A raise arms the timer if there is a timeout, and
 * the clear-feature call disarms it.
 */
#include <utility>

#include "core/systemdrivers/tlmm/tlmm.h"
#include "core/wiredconnectivity/hsusb/bus/state.h"

using namespace hsu;

namespace {

constexpr std::uint32_t kOutput = 0x20004000;
constexpr std::uint32_t kFirstConfiguration = 0x20404000;

struct {
    DalDeviceHandle* pins;  // null: not initialised
    std::uint32_t word;
    bool is_raised;
    std::uint32_t timeout_ms;  // 0: none
    hsu_timer timer;
    std::uint32_t raises, clears;
} g;

void on_time_out(void*) { ERR_FATAL(__FILE_NAME__, __LINE__, g.timeout_ms, g.raises, g.clears); }

void drive(bool high) {
    // The pin is driven inside the assertion, so `HSU_ASSERT` has to evaluate its argument in
    // every build.
    HSU_ASSERT(g.pins != nullptr &&
               dal_call(g.pins, &TlmmInterface::drive, g.word, high) == kDalOk);
}

}  // namespace

void hsu_lpm_gpio_remote_wakeup_gpio_init() {
    if (g.pins != nullptr) return;
    // The pin number sits from bit 4 up: pin 53 is 0x35, so the word becomes 0x20004350.
    const std::uint32_t pin = (hsu_platform_get_info()->wakeup_pin & 0x3FF) << 4;
    g.word = kOutput + pin;
    HSU_ASSERT(DalSys_DeviceAttach(kTlmmId, &g.pins) == kDalOk);
    for (const std::uint32_t word : {kFirstConfiguration + pin, g.word}) {
        HSU_ASSERT(dal_call(g.pins, &TlmmInterface::configure, word, 1) == kDalOk);
    }
    g.timeout_ms = nv(Nv::kGpioRemoteWakeupTimeout);
    if (g.timeout_ms != 0) {
        g.timer = hsu_timer_init(kWakeupPinTimer, kHsuTimerLocked, on_time_out, nullptr);
    }
    HSU_LOG(kBus, "%s");
}

void hsu_lpm_gpio_remote_wakeup_gpio_high() {
    drive(true);
    g.is_raised = true;
    HSU_LOG(kBus, "%s, hsu_gpio_high, remote_wakeup_counter %u", g.raises++);
    if (g.timeout_ms != 0) hsu_timer_set(&g.timer, g.timeout_ms);
}

void hsu_lpm_gpio_remote_wakeup_gpio_low() {
    // Lowering leaves `is_raised` set, because the clear-feature call still needs it to cancel the
    // timer.
    if (!g.is_raised) return;
    drive(false);
    HSU_LOG(kBus, "%s");
}

void hsu_lpm_gpio_log_clear_feature_for_remote_wakeup() {
    if (!std::exchange(g.is_raised, false)) return;
    if (g.timeout_ms != 0) hsu_timer_cancel(&g.timer);
    HSU_LOG(kBus, "%s, clear_feature, clear_feature_counter %u", g.clears++);
}
