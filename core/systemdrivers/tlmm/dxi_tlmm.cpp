#include "core/systemdrivers/tlmm/dxi_tlmm.h"

#include "core/kernel/dxi/dxi.h"
#include "core/systemdrivers/tlmm/tlmm.h"

namespace {

DalDeviceHandle* g_device;

// A number too large for the word would name another pin.
bool fits_word(std::uint32_t pin) { return tlmm_config(tlmm_word({pin})).pin == pin; }

int done_or(std::int32_t refusal, int result) { return result == kDalOk ? 0 : refusal; }

}  // namespace

int dxi_tlmm() {
    if (g_device != nullptr) return 1;
    if (DalSys_DeviceAttach(kTlmmId, &g_device) != kDalOk) return 0;
    dal_call(g_device, &TlmmInterface::init_platform_io);
    return 1;
}

bool dxi_tlmm_is_ready() { return g_device != nullptr; }

int dxi_TLMM_Get_Gpio_ID(const dxi_TLMM_Config* config, std::uint16_t* id) {
    if (g_device == nullptr) return dxi::kFailed;
    if (config == nullptr) return dxi::kBadParameter;
    return done_or(dxi::kBadParameter,
                   dal_call(g_device, &TlmmInterface::get_pin_id, config->pin, id));
}

int dxi_TLMM_Release_Gpio_ID(const dxi_TLMM_Config* config, std::uint16_t id) {
    if (g_device == nullptr) return dxi::kFailed;
    if (config == nullptr) return dxi::kBadParameter;
    return done_or(dxi::kBadParameter,
                   dal_call(g_device, &TlmmInterface::release_id, id, config->pin));
}

int dxi_TLMM_Config_Gpio(std::uint16_t id, const dxi_TLMM_Config* config) {
    if (g_device == nullptr) return dxi::kFailed;
    if (config == nullptr || !fits_word(config->pin)) return dxi::kBadParameter;
    return done_or(dxi::kBadParameter,
                   dal_call(g_device, &TlmmInterface::configure_own, tlmm_word(*config), 1, id));
}

int dxi_TLMM_Drive_Gpio(std::uint16_t id, std::uint32_t pin, std::uint32_t value) {
    if (g_device == nullptr || !fits_word(pin)) return dxi::kFailed;
    return done_or(dxi::kFailed,
                   dal_call(g_device, &TlmmInterface::drive_own, tlmm_word({pin}), value == 1, id));
}

int dxi_TLMM_Read_Gpio(std::uint16_t, std::uint32_t pin) {
    if (g_device == nullptr) return dxi::kFailed;
    std::uint32_t level = 0;
    const bool is_read = fits_word(pin) && dal_call(g_device, &TlmmInterface::read,
                                                    tlmm_word({pin}), &level) == kDalOk;
    return is_read ? static_cast<int>(level) : dxi::kBadParameter;
}
