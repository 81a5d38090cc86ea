// Device management: the modem's identity, operating mode and power saving mode.
#pragma once

#include "platform/modem/idl/service.h"

// clang-format off

enum dms_operating_mode : std::uint32_t {
    kDmsOnline = 0,
    kDmsLowPower = 1,
    kDmsFactoryTest = 2,
    kDmsOffline = 3,
    kDmsReset = 4,
    kDmsShuttingDown = 5,
    kDmsPersistentLowPower = 6,
};

PCX_MESSAGE(dms_event_report_req,
    optional(0x14, u8(operating_mode)))  // 1: report changes
PCX_MESSAGE(dms_event_report_ind,
    optional(0x14, u32(operating_mode)))

PCX_MESSAGE(dms_indication_register_req,
    optional(0x10, u8(psm_status)),
    optional(0x11, u8(psm_config)))

PCX_MESSAGE(dms_manufacturer_resp,
    result(),
    required(0x01, text(manufacturer, 128)))

PCX_MESSAGE(dms_model_resp,
    result(),
    required(0x01, text(model, 256)))

PCX_MESSAGE(dms_revision_resp,
    result(),
    required(0x01, text(firmware, 256)),
    optional(0x10, text(hardware, 256)),
    reserved(17))

PCX_MESSAGE(dms_subscriber_numbers_resp,
    result(),
    required(0x01, text(msisdn, 20)),
    reserved(83))

PCX_MESSAGE(dms_serial_numbers_resp,
    result(),
    optional(0x10, text(imei, 32)),
    optional(0x11, text(software_version, 32)),
    reserved(292))

PCX_GROUP(dms_power_state,
    u8(status),
    u8(battery_level))
PCX_MESSAGE(dms_power_state_resp,
    result(),
    required(0x01, group(power, dms_power_state)))

PCX_MESSAGE(dms_hardware_revision_resp,
    result(),
    required(0x01, text(hardware, 256)))

PCX_MESSAGE(dms_get_operating_mode_resp,
    result(),
    required(0x01, u32(mode)),
    reserved(8))

PCX_MESSAGE(dms_set_operating_mode_req,
    required(0x01, u32(mode)))

PCX_GROUP(dms_image_version,
    u32(type),  // 9: the modem's build
    text(version, 128))
PCX_MESSAGE(dms_software_versions_resp,
    result(),
    required(0x01, text(first, 256)),  // holds a line feed, the firmware version, a carriage return
    optional(0x10, text(second, 256)),
    optional(0x11, list(images, dms_image_version, 30)),
    reserved(52))

PCX_MESSAGE(dms_get_psm_config_resp,
    result(),
    optional(0x10, u8(enabled)),
    optional(0x11, u32(threshold_s)),
    optional(0x12, u32(out_of_service_s)),
    optional(0x13, u32(randomisation_s)),
    optional(0x14, u32(active_timer_s)),
    optional(0x15, u32(periodic_timer_s)),
    optional(0x16, u32(boot_adjustment_s)))

PCX_MESSAGE(dms_enter_psm_req,
    optional(0x10, u32(duration_s)),  // only with `ready` 1
    optional(0x11, u8(ready)))

enum dms_psm_status : std::uint32_t {
    kDmsPsmEntered = 0,
    kDmsPsmRejected = 1,
    kDmsPsmReady = 2,
    kDmsPsmOutOfService = 3,
    kDmsPsmLimited = 4,
    kDmsPsmAutoReady = 5,  // by its periodic timer
};
PCX_MESSAGE(dms_psm_status_ind,
    required(0x01, u32(status)),
    optional(0x10, u32(reject_reason)),
    optional(0x11, u32(periodic_timer_s)))

PCX_MESSAGE(dms_get_cmee_req,
    required(0x01, u8(zero)))
PCX_MESSAGE(dms_get_cmee_resp,
    result(),
    optional(0x10, u8(cmee)))

PCX_MESSAGE(dms_set_psm_config_req,
    optional(0x10, u8(enabled)),
    optional(0x11, u32(active_timer_s)),
    optional(0x12, u32(periodic_timer_s)))

PCX_MESSAGE(dms_psm_config_ind,
    optional(0x10, u8(enabled)),
    optional(0x11, u32(active_timer_s)),
    optional(0x12, u32(periodic_timer_s)))

PCX_MESSAGE(dms_get_capability_req,
    optional(0x10, u32(capability)))
PCX_MESSAGE(dms_get_capability_resp,
    result(),
    optional(0x10, u32(psm_version)))  // 1: the daemon, 2: the modem runs power saving

enum dms_message_id : std::uint16_t {
    kDmsEventReport = 1,
    kDmsRegisterIndications = 3,
    kDmsGetManufacturer = 33,
    kDmsGetModel = 34,
    kDmsGetRevision = 35,
    kDmsGetSubscriberNumbers = 36,
    kDmsGetSerialNumbers = 37,
    kDmsGetPowerState = 38,
    kDmsGetHardwareRevision = 44,
    kDmsGetOperatingMode = 45,
    kDmsSetOperatingMode = 46,
    kDmsGetSoftwareVersions = 81,
    kDmsGetPsmConfig = 96,
    kDmsEnterPsm = 97,
    kDmsPsmStatus = 98,
    kDmsGetCmee = 99,
    kDmsSetPsmConfig = 102,
    kDmsPsmConfigChanged = 103,
    kDmsGetCapability = 106,
};

inline constexpr pcx_idl::Message kDmsMessages[] = {
    pcx_idl::request<kDmsEventReport, dms_event_report_req>(),
    pcx_idl::response<kDmsEventReport>(),
    pcx_idl::indication<kDmsEventReport, dms_event_report_ind>(),
    pcx_idl::request<kDmsRegisterIndications, dms_indication_register_req>(),
    pcx_idl::response<kDmsRegisterIndications>(),
    pcx_idl::request<kDmsGetManufacturer>(),
    pcx_idl::response<kDmsGetManufacturer, dms_manufacturer_resp, 140>(),
    pcx_idl::request<kDmsGetModel>(),
    pcx_idl::response<kDmsGetModel, dms_model_resp, 268>(),
    pcx_idl::request<kDmsGetRevision>(),
    pcx_idl::response<kDmsGetRevision, dms_revision_resp, 540>(),
    pcx_idl::request<kDmsGetSubscriberNumbers>(),
    pcx_idl::response<kDmsGetSubscriberNumbers, dms_subscriber_numbers_resp, 112>(),
    pcx_idl::request<kDmsGetSerialNumbers>(),
    pcx_idl::response<kDmsGetSerialNumbers, dms_serial_numbers_resp, 368>(),
    pcx_idl::request<kDmsGetPowerState>(),
    pcx_idl::response<kDmsGetPowerState, dms_power_state_resp>(),
    pcx_idl::request<kDmsGetHardwareRevision>(),
    pcx_idl::response<kDmsGetHardwareRevision, dms_hardware_revision_resp>(),
    pcx_idl::request<kDmsGetOperatingMode>(),
    pcx_idl::response<kDmsGetOperatingMode, dms_get_operating_mode_resp, 20>(),
    pcx_idl::request<kDmsSetOperatingMode, dms_set_operating_mode_req, 4>(),
    pcx_idl::response<kDmsSetOperatingMode>(),
    pcx_idl::request<kDmsGetSoftwareVersions>(),
    pcx_idl::response<kDmsGetSoftwareVersions, dms_software_versions_resp, 4660>(),
    pcx_idl::request<kDmsGetPsmConfig>(),
    pcx_idl::response<kDmsGetPsmConfig, dms_get_psm_config_resp, 56>(),
    pcx_idl::request<kDmsEnterPsm, dms_enter_psm_req>(),
    pcx_idl::response<kDmsEnterPsm>(),
    pcx_idl::indication<kDmsPsmStatus, dms_psm_status_ind>(),
    pcx_idl::request<kDmsGetCmee, dms_get_cmee_req, 1>(),
    pcx_idl::response<kDmsGetCmee, dms_get_cmee_resp, 12>(),
    pcx_idl::request<kDmsSetPsmConfig, dms_set_psm_config_req, 16>(),
    pcx_idl::response<kDmsSetPsmConfig>(),
    pcx_idl::indication<kDmsPsmConfigChanged, dms_psm_config_ind>(),
    pcx_idl::request<kDmsGetCapability, dms_get_capability_req>(),
    pcx_idl::response<kDmsGetCapability, dms_get_capability_resp>(),
};

PCX_SERVICE(kDmsService, pcx_dms_get_service_object, 2, 1, 70, 6, kDmsMessages)
