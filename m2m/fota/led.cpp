// The pin that blinks while an update is installed.
#include "core/services/time/time.h"
#include "core/systemdrivers/tlmm/dxi_tlmm.h"
#include "m2m/fota/base.h"

namespace {

constexpr dxi_TLMM_Config kPin{.pin = 76, .direction = kTlmmOutput};
constexpr std::uint64_t kBlinkMs = 1000;

struct {
    bool is_configured = false;
    std::uint16_t id = 0;
    bool is_high = false;
    std::uint64_t toggled_ms = 0;
} g;

}  // namespace

int m2mb_fota_base_led_init() {
    if (g.is_configured) return m2mb::kDone;
    if (dxi_TLMM_Get_Gpio_ID(&kPin, &g.id) != 0) return m2mb::kFailed;
    if (dxi_TLMM_Config_Gpio(g.id, &kPin) != 0) {
        dxi_TLMM_Release_Gpio_ID(&kPin, g.id);
        return m2mb::kFailed;
    }
    g.is_configured = true;
    time_get_uptime_ms(&g.toggled_ms);
    return m2mb::kDone;
}

int m2mb_fota_base_led_toggle() {
    if (!g.is_configured) return m2mb::kFailed;
    g.is_high = !g.is_high;
    return m2mb::done_if(dxi_TLMM_Drive_Gpio(g.id, kPin.pin, g.is_high) == 0);
}

int m2mb_fota_base_led_blink() {
    std::uint64_t now;
    time_get_uptime_ms(&now);
    if (now - g.toggled_ms > kBlinkMs) {
        m2mb_fota_base_led_toggle();
        g.toggled_ms = now;
    }
    return m2mb::kDone;
}
