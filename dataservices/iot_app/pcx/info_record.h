// A piece of information about the device, its card or its network, as the firmware and customer
// modules read it and are told of it.
#pragma once

#include <cstddef>
#include <cstdint>

// Those marked * are told when they change: as a text, but 29 and 30 as a boolean.
enum device_info_id : std::uint8_t {
    kInfoBuildId = 0,
    kInfoImei = 1,
    kInfoImsi = 2,
    kInfoOsVersion = 3,
    kInfoManufacturer = 4,
    kInfoModel = 5,
    kInfoBatteryStatus = 6,  // 0 over voltage, 1 low voltage, 2 missing, 3 good
    kInfoBatteryPercent = 7,
    kInfoTimeZone = 8,  // minutes
    kInfoIccid = 9,
    kInfoSignalStrength = 10,  // *
    kInfoBaseStation = 11,
    kInfoMcc = 12,  // *
    kInfoMnc = 13,  // *
    kInfoServiceState = 14,
    kInfoMdn = 15,
    kInfoTac = 16,
    kInfoCellId = 17,  // *
    kInfoRrcState = 18,
    kInfoEmmState = 19,
    kInfoServingPci = 21,
    kInfoRsrq = 22,
    kInfoServingEarfcn = 23,
    kInfoNetwork = 29,  // * 0 no service, 1 service
    kInfoRoaming = 30,  // *
    kInfoLastPowerOn = 31,
    kInfoChipId = 32,
    kInfoProfileIndex = 33,  // of the APN that the caller has put into the record as a text
    kInfoSimState = 34,
    kInfoNetworkBearer = 35,      // *
    kInfoSignalQuality = 36,      // * this and the next three cannot be read
    kInfoFirstDataService = 37,   // *
    kInfoSecondDataService = 38,  // *
    kInfoThirdDataService = 39,   // *
    kInfoCiotMode = 40,           // 40 to 44 are lists, and can be set
    kInfoM1Bands = 41,
    kInfoNb1Bands = 42,
    kInfoModePreference = 43,
    kInfoAcquisitionOrder = 44,
    kInfoDetach = 45,  // only for `pcx_nas_set_sys_sel_pref`
    kInfoAttach = 46,
    kInfoPsmTimer = 47,     // seconds; can be set
    kInfoActiveTimer = 48,  // likewise
    kInfoLteMode = 49,      // * 0 no service, 1 wideband, 2 M1, 3 NB1
    kInfoLac = 50,
};

enum device_info_type : std::uint8_t {
    kInfoBoolean = 0,
    kInfoInteger = 1,
    kInfoText = 2,
    kInfoList = 3,
};

struct device_info_list {
    std::uint32_t values[5];
    std::uint32_t count;
};

struct device_info_record {
    std::uint8_t id;
    std::uint8_t type;
    union alignas(8) {
        char text[128];  // ends with a zero when it is shorter
        std::uint8_t boolean;
        std::int64_t integer;
        device_info_list list;
    };
    std::uint32_t length;  // of the text; in a notification always 16
};
static_assert(sizeof(device_info_record) == 144 && offsetof(device_info_record, text) == 8 &&
              offsetof(device_info_record, length) == 136);
