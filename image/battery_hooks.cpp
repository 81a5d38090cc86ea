#include "image/battery_hooks.h"

#include "core/systemdrivers/pm/battery/battery.h"
#include "dataservices/iot_app/device_info/device_info.h"

namespace {

template <int (*Read)(std::uint8_t*)>
int value_of() {
    std::uint8_t value;
    return Read(&value) == 0 ? value : -1;
}

}  // namespace

void battery_hooks_install() {
    pm_utils_init();
    device_info_battery = {.status = value_of<dxi_pm_status57>,
                           .percent = value_of<dxi_pm_battery_level>};
}
