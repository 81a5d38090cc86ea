// The modem's settings in a file, so that they are known before it answers after a wake-up.
#include <cstring>

#include "core/storage/efs/efs.h"
#include "dataservices/iot_app/psm/daemon/modem.h"
#include "dataservices/iot_app/psm/support/support.h"

namespace {

using psm::modem_settings;
using psm::ModemSettings;

constexpr char kPath[] = "/ril/psm/psm_nv_backup.txt";
constexpr std::int32_t kUnknown = -1;

constexpr struct {
    const char* key;
    ModemSettings::Value ModemSettings::*value;
    std::int32_t absent = 0;  // `kUnknown` stays unknown when it is read back
} kLines[] = {
    {"PSM_ENABLED", &ModemSettings::enabled},
    {"PSM_THRESHOLD", &ModemSettings::threshold_s},
    {"PSM_OOS_DURATION", &ModemSettings::out_of_service_s},
    {"PSM_RANDOMIZATION_WINDOW", &ModemSettings::window_s},
    {"PSM_PERIODIC_TAU_TIMER", &ModemSettings::periodic_s},
    {"PSM_PERIODIC_TAU_RCVD_TIME", &ModemSettings::periodic_received},
    {"PSM_APP_ACTIVE_TIME", &ModemSettings::active_s},
    {"PSM_BOOTUP_DELAY", &ModemSettings::boot_s, kUnknown},
    {"PSM_MODEM_CAP_VERSION", &ModemSettings::version, kUnknown},
    {"PSM_JOINED", &ModemSettings::joined},
};

}  // namespace

void psm_pcx_fetch_backup_psm_configuration() {
    const psm::Settings file(kPath);
    if (!file.exists()) return;
    for (const auto& [key, member, absent] : kLines) {
        ModemSettings::Value& value = modem_settings.*member;
        const std::int32_t read = file.number(key, value.value_or(absent));
        if (read >= 0 || absent != kUnknown) value = read;
    }
    if (modem_settings.out_of_service_s == 0u) {
        modem_settings.out_of_service_s = 2 * *modem_settings.threshold_s;
    }
}

void psm_pcx_backup_configuration_info() {
    char text[512] = "", stored[sizeof text];
    int length = 0;
    for (const auto& [key, member, absent] : kLines) {
        std::int32_t value = (modem_settings.*member).value_or(absent);
        if (member == &ModemSettings::periodic_s && value < 0) value = 0;  // "no limit"
        psm_os_snprintf(text + length, sizeof text - length, "%s=%d\n", key, value);
        length = std::strlen(text);
    }
    // Every wake-up comes here, and flash wears out.
    if (efs_get(kPath, stored, length) == length && std::memcmp(stored, text, length) == 0) return;
    efs_put(kPath, text, length, kEfsCreate, 0666);
}
