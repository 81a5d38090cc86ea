// The modem's stored configurations. A request is answered with its result, then by the indication
// of the same number.
#pragma once

#include "platform/modem/idl/service.h"

// clang-format off

enum pdc_type : std::uint32_t {
    kPdcPlatform = 0,
    kPdcSoftware = 1,
};

PCX_GROUP(pdc_configuration,
    u32(type),
    bytes(id, 64))

PCX_MESSAGE(pdc_supported_messages_resp,
    result(),
    optional(0x10, bytes(bits, 32)))  // bit n: message n
PCX_MESSAGE(pdc_indication_register_req,
    optional(0x10, u8(changes)))

PCX_MESSAGE(pdc_type_req,
    required(0x01, u32(type)))
PCX_MESSAGE(pdc_configuration_req,
    required(0x01, group(configuration, pdc_configuration)))

PCX_MESSAGE(pdc_changed_ind,
    required(0x01, group(configuration, pdc_configuration)))
PCX_MESSAGE(pdc_selected_ind,
    required(0x01, u16(error)),  // 16: none is selected
    optional(0x10, bytes(active, 64)),
    optional(0x11, bytes(pending, 64)))
PCX_MESSAGE(pdc_done_ind,
    required(0x01, u16(error)))
PCX_MESSAGE(pdc_list_ind,
    required(0x01, u16(error)),
    optional(0x10, list(configurations, pdc_configuration, 16)))
PCX_MESSAGE(pdc_information_ind,
    required(0x01, u16(error)),
    optional(0x10, u32(version)),
    optional(0x11, text(description, 255)))

enum pdc_message_id : std::uint16_t {
    kPdcReset = 0,
    kPdcGetSupportedMessages = 30,
    kPdcRegisterIndications = 32,
    kPdcChanged = 33,
    kPdcGetSelected = 34,
    kPdcSelect = 35,
    kPdcList = 36,
    kPdcGetInformation = 40,
    kPdcGetDefault = 42,
    kPdcDeactivate = 43,
};

inline constexpr pcx_idl::Message kPdcMessages[] = {
    pcx_idl::request<kPdcReset>(),
    pcx_idl::response<kPdcReset>(),
    pcx_idl::request<kPdcGetSupportedMessages>(),
    pcx_idl::response<kPdcGetSupportedMessages, pdc_supported_messages_resp>(),
    pcx_idl::request<kPdcRegisterIndications, pdc_indication_register_req, 2>(),
    pcx_idl::response<kPdcRegisterIndications>(),
    pcx_idl::indication<kPdcChanged, pdc_changed_ind>(),
    pcx_idl::request<kPdcGetSelected, pdc_type_req>(),
    pcx_idl::response<kPdcGetSelected>(),
    pcx_idl::indication<kPdcGetSelected, pdc_selected_ind>(),
    pcx_idl::request<kPdcSelect, pdc_configuration_req>(),
    pcx_idl::response<kPdcSelect>(),
    pcx_idl::indication<kPdcSelect, pdc_done_ind>(),
    pcx_idl::request<kPdcList, pdc_type_req>(),
    pcx_idl::response<kPdcList>(),
    pcx_idl::indication<kPdcList, pdc_list_ind>(),
    pcx_idl::request<kPdcGetInformation, pdc_configuration_req>(),
    pcx_idl::response<kPdcGetInformation>(),
    pcx_idl::indication<kPdcGetInformation, pdc_information_ind>(),
    pcx_idl::request<kPdcGetDefault, pdc_type_req>(),
    pcx_idl::response<kPdcGetDefault>(),
    pcx_idl::indication<kPdcGetDefault, pdc_information_ind>(),
    pcx_idl::request<kPdcDeactivate, pdc_type_req>(),
    pcx_idl::response<kPdcDeactivate>(),
    pcx_idl::indication<kPdcDeactivate, pdc_done_ind>(),
};

PCX_SERVICE(kPdcService, pcx_pdc_get_service_object, 0xA5, 1, 9, 6, kPdcMessages)
