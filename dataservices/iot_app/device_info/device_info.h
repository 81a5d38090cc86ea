// What the device knows about itself, its card and its network, by numbered id; a few settings; and
// notice of changes. Customer modules use the calls with a handle (`m2m/sdk` has the same).
#pragma once

#include <cstdint>

#include "dataservices/iot_app/pcx/info_record.h"

// What the calls answer.
enum device_info_result : std::int32_t {
    kInfoOk = 0,
    kInfoFailed = -1,
    kInfoBadParameter = -2,  // also an id that cannot be read or set
    kInfoNoMemory = -3,
    kInfoNoFreeHandle = -4,
    kInfoBadHandle = -7,
    kInfoRefused = -8,  // the modem does not take the value
    kInfoNotInitialised = -13,
};

// ---- With one of five handles

using device_info_handle = std::uint32_t;  // random; 0 is none

// The record is valid during the call. A module is told only after it has registered a pool for the
// handle.
using device_info_callback2 = void (*)(device_info_handle handle, const device_info_record* record);

int dxi_Device_Info_Init2(device_info_handle* out);
int dxi_Device_Info_Get2(device_info_handle handle, std::uint8_t id, device_info_record* record);
int dxi_Device_Info_Set(device_info_handle handle, std::uint8_t id, std::uint32_t count,
                        const std::uint32_t* values);
// A handle has one callback, which hears of every change. An id that is never told sets none.
int dxi_Device_Info_Set_Callback2(device_info_handle handle, std::uint8_t id,
                                  device_info_callback2 callback);
int dxi_Device_Info_Release2(device_info_handle handle);
int dxi_Device_Info_Reset(device_info_handle handle);  // restarts the device

// ---- For the firmware only, without a handle

void device_info_clients_init();  // opens the modem clients that the next two need
void device_info_clients_release();
int dxi_Device_Info_Get(std::uint8_t id, device_info_record* record);
// Up to five functions, for good. Each hears of every change, in the thread of the modem's
// indications.
using device_info_callback = void (*)(const device_info_record* record);
int dxi_Device_Info_Set_Callback(std::uint8_t id, device_info_callback callback);
void device_info_reset();

int device_info_read(std::uint8_t id, device_info_record* record);
int device_info_write(std::uint8_t id, std::uint32_t count, const std::uint32_t* values);

// The first of each pair tells the functions above, the second the handles. A value is that of
// `kInfoNetwork`.
void device_info_notify_record(const device_info_record* record);
void device_info_notify_apps_record(const device_info_record* record);
void device_info_notify_value(bool value);
void device_info_notify_apps_value(bool value);

// The battery's two values, -1 when they cannot be read. Whoever measures the battery fills this;
// until then their ids answer -1.
struct device_info_battery_type {
    int (*status)();
    int (*percent)();
};
extern device_info_battery_type device_info_battery;

int register_dxi_device_info_txm2();  // init function
