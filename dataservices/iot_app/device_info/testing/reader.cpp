// A module that reads the IMEI as often as the benchmark tells it to.
#include "core/kernel/dxi/ids.h"
#include "dataservices/iot_app/device_info/device_info.h"
#include "m2m/sdk/library/module.h"

void module_main() {
    device_info_handle handle;
    device_info_record record;
    int result = dxi_Device_Info_Init2(&handle);
    for (;;) {
        for (int left = module::request(dxi::kReservedIds.first, result); left > 0; --left) {
            result |= dxi_Device_Info_Get2(handle, kInfoImei, &record);
        }
    }
}
