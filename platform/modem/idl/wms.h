// Short messages: sending, the stores, and what arrives.
//
// The data of a stored message begins with the service-centre address (its length first, 0 for
// none); a message that is passed through begins with its TPDU.
#pragma once

#include "platform/modem/idl/service.h"

// clang-format off

enum wms_storage : std::uint32_t {
    kWmsSim = 0,
    kWmsNonVolatile = 1,
    kWmsNoStorage = 0xFFFFFFFF,
};

enum wms_tag : std::uint8_t {
    kWmsRead = 0,
    kWmsNotRead = 1,
    kWmsSent = 2,
    kWmsNotSent = 3,
};

inline constexpr std::uint8_t kWmsFormat3gpp = 6;
inline constexpr std::uint8_t kWmsMode3gpp = 1;

PCX_MESSAGE(wms_event_report_req,
    optional(0x10, u8(incoming)),
    optional(0x11, u8(second)),
    optional(0x12, u8(third)))

PCX_GROUP(wms_place,
    u32(storage),
    u32(index))
PCX_GROUP(wms_passed_message,
    u8(acknowledge),  // 0: an acknowledgement is due
    u32(transaction),
    u8(format),
    bytes(data, 255))
PCX_MESSAGE(wms_event_report_ind,
    optional(0x10, group(stored, wms_place)),
    optional(0x11, group(passed, wms_passed_message)),
    optional(0x12, u8(message_mode)),
    // Only their presence is read, and they are never sent.
    optional(0x13, u8(etws)),
    optional(0x14, u8(etws_network)),
    optional(0x15, u8(centre)),
    optional(0x16, u8(over_ims)),
    optional(0x17, u8(call_control)),
    reserved(1549))

PCX_GROUP(wms_message,
    u8(format),
    bytes(data, 255))
PCX_MESSAGE(wms_raw_send_req,
    required(0x01, group(message, wms_message)),
    optional(0x10, u8(hold_link_s)),
    optional(0x11, u8(over_ims)))
PCX_MESSAGE(wms_raw_send_resp,
    result(),
    required(0x01, u16(reference)),
    reserved(304))

PCX_GROUP(wms_message_to_store,
    u32(storage),
    u8(format),
    bytes(data, 255))
PCX_MESSAGE(wms_raw_write_req,
    required(0x01, group(message, wms_message_to_store)),
    optional(0x10, u8(tag)))
PCX_MESSAGE(wms_raw_write_resp,
    result(),
    required(0x01, u32(index)))

PCX_MESSAGE(wms_raw_read_req,
    required(0x01, group(place, wms_place)),
    optional(0x10, u8(message_mode)),
    optional(0x11, u8(over_ims)))
PCX_GROUP(wms_stored_message,
    u8(tag),
    u8(format),
    bytes(data, 255))
PCX_MESSAGE(wms_raw_read_resp,
    result(),
    required(0x01, group(message, wms_stored_message)),
    reserved(4))

PCX_GROUP(wms_tagged_place,
    u32(storage),
    u32(index),
    u8(tag))
PCX_MESSAGE(wms_modify_tag_req,
    required(0x01, group(place, wms_tagged_place)),
    optional(0x10, u8(message_mode)))

PCX_MESSAGE(wms_delete_req,
    required(0x01, u32(storage)),
    optional(0x10, u32(index)),  // without it: every message of the tag
    optional(0x11, u8(tag)),
    optional(0x12, u8(message_mode)))

PCX_MESSAGE(wms_list_messages_req,
    required(0x01, u32(storage)),
    optional(0x10, u8(tag)),
    optional(0x11, u8(message_mode)))
PCX_GROUP(wms_listed_message,
    u32(index),
    u8(tag))
PCX_MESSAGE(wms_list_messages_resp,
    result(),
    required(0x01, list(messages, wms_listed_message, 255)))

PCX_GROUP(wms_route,
    u8(type),
    u8(message_class),
    u32(storage),
    u8(action))
PCX_MESSAGE(wms_set_routes_req,
    required(0x01, list(routes, wms_route, 10)),
    optional(0x10, u8(status_reports)))
PCX_MESSAGE(wms_get_routes_resp,
    result(),
    required(0x01, list(routes, wms_route, 10)))

PCX_MESSAGE(wms_get_centre_req,
    optional(0x10, u8(index)))
PCX_GROUP(wms_centre,
    array(type, char, 3),  // "145" or "129"
    text(digits, 21))
PCX_MESSAGE(wms_get_centre_resp,
    result(),
    required(0x01, group(centre, wms_centre)),
    reserved(7))
PCX_MESSAGE(wms_set_centre_req,
    required(0x01, text(digits, 21)),
    optional(0x10, array(type, char, 3)),
    optional(0x11, u8(index)))

PCX_MESSAGE(wms_store_size_req,
    required(0x01, u32(storage)),
    optional(0x10, u8(message_mode)))
PCX_MESSAGE(wms_store_size_resp,
    result(),
    required(0x01, u32(places)),
    optional(0x10, u32(free_places)))

PCX_GROUP(wms_acknowledgement,
    u32(transaction),
    u8(protocol),
    u8(success))
PCX_GROUP(wms_3gpp2_failure,
    u8(error_class),
    u8(status))
PCX_GROUP(wms_3gpp_failure,
    u8(rp_cause),
    u8(tp_cause))
PCX_MESSAGE(wms_acknowledge_req,
    required(0x01, group(acknowledgement, wms_acknowledgement)),
    optional(0x10, group(failure_3gpp2, wms_3gpp2_failure)),
    optional(0x11, group(failure_3gpp, wms_3gpp_failure)),
    optional(0x12, u8(over_ims)))
PCX_MESSAGE(wms_acknowledge_resp,
    result(),
    optional(0x10, u32(failure_cause)))

PCX_MESSAGE(wms_memory_full_ind,
    required(0x01, u32(storage)),
    optional(0x10, u8(message_mode)))

PCX_GROUP(wms_place_to_send,
    u32(storage),
    u32(index),
    u8(message_mode))
PCX_MESSAGE(wms_send_stored_req,
    required(0x01, group(place, wms_place_to_send)),
    optional(0x10, u8(over_ims)))
PCX_MESSAGE(wms_send_stored_resp,
    result(),
    required(0x01, u16(reference)),
    reserved(36))

PCX_MESSAGE(wms_indication_register_req,
    optional(0x10, u8(first)),
    optional(0x11, u8(second)),
    optional(0x12, u8(third)),
    optional(0x13, u8(fourth)),
    optional(0x14, u8(fifth)))

enum wms_message_id : std::uint16_t {
    kWmsEventReport = 0x01,
    kWmsRawSend = 0x20,
    kWmsRawWrite = 0x21,
    kWmsRawRead = 0x22,
    kWmsModifyTag = 0x23,
    kWmsDelete = 0x24,
    kWmsListMessages = 0x31,
    kWmsSetRoutes = 0x32,
    kWmsGetRoutes = 0x33,
    kWmsGetCentre = 0x34,
    kWmsSetCentre = 0x35,
    kWmsGetStoreSize = 0x36,
    kWmsAcknowledge = 0x37,
    kWmsMemoryFull = 0x3F,
    kWmsSendStored = 0x42,
    kWmsRegisterIndications = 0x47,
};

inline constexpr pcx_idl::Message kWmsMessages[] = {
    pcx_idl::request<kWmsEventReport, wms_event_report_req, 6>(),
    pcx_idl::response<kWmsEventReport>(),
    pcx_idl::indication<kWmsEventReport, wms_event_report_ind, 1852>(),
    pcx_idl::request<kWmsRawSend, wms_raw_send_req>(),
    pcx_idl::response<kWmsRawSend, wms_raw_send_resp, 316>(),
    pcx_idl::request<kWmsRawWrite, wms_raw_write_req>(),
    pcx_idl::response<kWmsRawWrite, wms_raw_write_resp, 12>(),
    pcx_idl::request<kWmsRawRead, wms_raw_read_req>(),
    pcx_idl::response<kWmsRawRead, wms_raw_read_resp, 276>(),
    pcx_idl::request<kWmsModifyTag, wms_modify_tag_req>(),
    pcx_idl::response<kWmsModifyTag>(),
    pcx_idl::request<kWmsDelete, wms_delete_req>(),
    pcx_idl::response<kWmsDelete>(),
    pcx_idl::request<kWmsListMessages, wms_list_messages_req>(),
    pcx_idl::response<kWmsListMessages, wms_list_messages_resp, 2052>(),
    pcx_idl::request<kWmsSetRoutes, wms_set_routes_req>(),
    pcx_idl::response<kWmsSetRoutes>(),
    pcx_idl::request<kWmsGetRoutes>(),
    pcx_idl::response<kWmsGetRoutes, wms_get_routes_resp>(),
    pcx_idl::request<kWmsGetCentre, wms_get_centre_req>(),
    pcx_idl::response<kWmsGetCentre, wms_get_centre_resp, 40>(),
    pcx_idl::request<kWmsSetCentre, wms_set_centre_req>(),
    pcx_idl::response<kWmsSetCentre>(),
    pcx_idl::request<kWmsGetStoreSize, wms_store_size_req>(),
    pcx_idl::response<kWmsGetStoreSize, wms_store_size_resp, 20>(),
    pcx_idl::request<kWmsAcknowledge, wms_acknowledge_req>(),
    pcx_idl::response<kWmsAcknowledge, wms_acknowledge_resp, 16>(),
    pcx_idl::indication<kWmsMemoryFull, wms_memory_full_ind, 8>(),
    pcx_idl::request<kWmsSendStored, wms_send_stored_req>(),
    pcx_idl::response<kWmsSendStored, wms_send_stored_resp, 48>(),
    pcx_idl::request<kWmsRegisterIndications, wms_indication_register_req, 10>(),
    pcx_idl::response<kWmsRegisterIndications>(),
};

PCX_SERVICE(kWmsService, pcx_wms_get_service_object, 5, 1, 25, 6, kWmsMessages)
