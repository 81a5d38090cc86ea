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

inline constexpr pcx_idl::Message kPdcMessages[] = {
    pcx_idl::request<0>(),
    pcx_idl::response<0>(),
    pcx_idl::request<30>(),
    pcx_idl::response<30, pdc_supported_messages_resp>(),
    pcx_idl::request<32, pdc_indication_register_req, 2>(),
    pcx_idl::response<32>(),
    pcx_idl::indication<33, pdc_changed_ind>(),
    pcx_idl::request<34, pdc_type_req>(),
    pcx_idl::response<34>(),
    pcx_idl::indication<34, pdc_selected_ind>(),
    pcx_idl::request<35, pdc_configuration_req>(),
    pcx_idl::response<35>(),
    pcx_idl::indication<35, pdc_done_ind>(),
    pcx_idl::request<36, pdc_type_req>(),
    pcx_idl::response<36>(),
    pcx_idl::indication<36, pdc_list_ind>(),
    pcx_idl::request<40, pdc_configuration_req>(),
    pcx_idl::response<40>(),
    pcx_idl::indication<40, pdc_information_ind>(),
    pcx_idl::request<42, pdc_type_req>(),
    pcx_idl::response<42>(),
    pcx_idl::indication<42, pdc_information_ind>(),
    pcx_idl::request<43, pdc_type_req>(),
    pcx_idl::response<43>(),
    pcx_idl::indication<43, pdc_done_ind>(),
};

PCX_SERVICE(pcx_pdc_get_service_object, 0xA5, 1, 9, 6, kPdcMessages)
