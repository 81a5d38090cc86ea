// Packet data: calls, their addresses and counters, and the profiles that describe them.
#pragma once

#include "platform/modem/idl/endpoint.h"

// clang-format off

enum wds_ip_family : std::uint8_t {
    kWdsNonIp = 2,
    kWdsIpv4 = 4,
    kWdsIpv6 = 6,
    kWdsBothFamilies = 8,
};

inline constexpr std::uint16_t kWdsNonIpTechnology = 0x8884;  // `extended_technology`

enum wds_pdp_type : std::uint32_t {
    kWdsPdpIpv4 = 0,
    kWdsPdpPpp = 1,
    kWdsPdpIpv6 = 2,
    kWdsPdpIpv4v6 = 3,
    kWdsPdpNonIp = 4,
};

enum wds_connection_status : std::uint8_t {
    kWdsDisconnected = 1,
    kWdsConnected = 2,
};

// What a connected indication tells anew.
enum wds_changed : std::uint32_t {
    kWdsDnsChanged = 0x10,
    kWdsAddressChanged = 0x100,
    kWdsGatewayChanged = 0x200,
    kWdsMtuChanged = 0x2000,
    kWdsFamilyChanged = 0x8000,
};

// Why a call has ended or was refused.
PCX_GROUP(wds_end_reason,
    u16(type),
    u16(code))  // 236: the same APN and family is up already

PCX_GROUP(wds_ipv6_address,
    array(address, std::uint8_t, 16),
    u8(prefix))

// ---- Calls

#define WDS_COUNTERS                         \
    optional(0x10, u32(packets_sent)),       \
    optional(0x11, u32(packets_received)),   \
    optional(0x12, u64(bytes_sent)),         \
    optional(0x13, u64(bytes_received)),     \
    optional(0x14, u32(sent_dropped)),       \
    optional(0x15, u32(received_dropped))
PCX_MESSAGE(wds_event_report_ind,
    WDS_COUNTERS,
    optional(0x16, u8(first_data_service)),
    optional(0x17, u8(second_data_service)),
    reserved(596))
PCX_MESSAGE(wds_get_statistics_req,
    required(0x01, u32(mask)))  // bits 0 and 1 packets, 6 and 7 bytes, 8 and 9 dropped
PCX_MESSAGE(wds_get_statistics_resp,
    result(),
    WDS_COUNTERS,
    reserved(64))
#undef WDS_COUNTERS

PCX_MESSAGE(wds_abort_req,
    required(0x01, u16(transaction)))

PCX_MESSAGE(wds_start_req,
    optional(0x10, text(apn, 150)),
    optional(0x11, u8(authentication)),  // 0 to 3
    optional(0x12, text(user, 127)),
    optional(0x13, text(password, 127)),
    optional(0x14, u8(family)),
    optional(0x15, u8(technology)),
    optional(0x16, u16(profile)),
    optional(0x17, u16(profile_3gpp2)),
    optional(0x18, u16(extended_technology)),
    optional(0x19, u8(call_type)),
    optional(0x1A, u8(by_apn)),
    optional(0x1B, group(endpoint, pcx_endpoint)),
    optional(0x1C, u8(mo_exception)))
PCX_MESSAGE(wds_start_resp,
    result(),
    optional(0x01, u32(handle)),
    optional(0x10, group(reason, wds_end_reason)),
    optional(0x11, u8(mux_id)),  // the link's number + 1
    optional(0x12, group(endpoint, pcx_endpoint)),
    reserved(12))
PCX_MESSAGE(wds_stop_req,
    required(0x01, u32(handle)))

PCX_GROUP(wds_connection,
    u8(status),
    u8(reconfigured))
PCX_MESSAGE(wds_packet_service_ind,
    required(0x01, group(connection, wds_connection)),
    optional(0x10, group(reason, wds_end_reason)),
    optional(0x11, u8(family)),
    optional(0x12, u32(technology)),
    optional(0x13, u32(changed)),
    // IPv4 addresses in network order.
    optional(0x14, array(address, std::uint8_t, 4)),
    optional(0x15, array(mask, std::uint8_t, 4)),
    optional(0x16, array(gateway, std::uint8_t, 4)),
    optional(0x17, array(primary_dns, std::uint8_t, 4)),
    optional(0x18, array(secondary_dns, std::uint8_t, 4)),
    optional(0x19, group(address6, wds_ipv6_address)),
    optional(0x1A, group(gateway6, wds_ipv6_address)),
    optional(0x1B, array(primary_dns6, std::uint8_t, 16)),
    optional(0x1C, array(secondary_dns6, std::uint8_t, 16)),
    optional(0x1D, u32(mtu)),
    reserved(320))

PCX_GROUP(wds_current_bearer,
    u8(network),  // 0 3GPP, 1 3GPP2
    u32(rat_mask),
    u32(so_mask))
PCX_MESSAGE(wds_current_bearer_resp,
    result(),
    required(0x01, group(bearer, wds_current_bearer)))
PCX_GROUP(wds_extended_bearer,
    u32(technology),  // 0 3GPP, 1 3GPP2
    u32(rat),         // 1 WCDMA, 2 GSM, 3 LTE
    u64(so_mask))
PCX_MESSAGE(wds_extended_bearer_resp,
    result(),
    optional(0x10, group(bearer, wds_extended_bearer)),
    reserved(24))

PCX_MESSAGE(wds_bind_mux_req,
    optional(0x10, group(endpoint, pcx_endpoint)),
    optional(0x11, u8(mux_id)),
    reserved(10))

PCX_GROUP(wds_throughput,
    group(endpoint, pcx_endpoint),
    u32(up),  // kbit/s
    u32(down))
PCX_MESSAGE(wds_last_throughput_resp,
    result(),
    optional(0x10, list(links, wds_throughput, 8)))

PCX_MESSAGE(wds_data_transfer_req,
    required(0x01, u64(status)))  // 0 to 2

PCX_MESSAGE(wds_ipv6_addresses_resp,
    result(),
    optional(0x10, list(addresses, wds_ipv6_address, 8)),
    reserved(376))

PCX_MESSAGE(wds_ignored_ind,
    optional(0x10, u32(value)))
PCX_MESSAGE(wds_ignored_too_ind,
    optional(0x10, u64(value)))

// ---- Profiles. The index of a profile is its context's number.

PCX_GROUP(wds_profile_id,
    u8(type),  // 0 3GPP
    u8(index))

// A profile that does not exist: error 81 and extended error 5.
PCX_MESSAGE(wds_profile_resp,
    result(),
    optional(0x10, u16(extended_error)))

PCX_MESSAGE(wds_create_profile_req,
    required(0x01, u8(type)),
    optional(0x10, u8(context)),
    optional(0x11, u8(context_too)))
PCX_MESSAGE(wds_create_profile_resp,
    result(),
    required(0x01, group(profile, wds_profile_id)),
    optional(0x10, u16(extended_error)))

PCX_MESSAGE(wds_modify_profile_req,
    required(0x01, group(profile, wds_profile_id)),
    optional(0x10, text(apn, 150)))

PCX_GROUP(wds_listed_profile,
    u8(type),
    u8(index),
    text(name, 50))
PCX_MESSAGE(wds_list_profiles_req,
    optional(0x10, u8(type)))
PCX_MESSAGE(wds_list_profiles_resp,
    result(),
    required(0x01, list(profiles, wds_listed_profile, 16)))

PCX_MESSAGE(wds_read_profile_req,
    required(0x01, group(profile, wds_profile_id)))
PCX_MESSAGE(wds_read_profile_resp,
    result(),
    optional(0x10, u16(extended_error)),
    optional(0x11, u8(context)),
    optional(0x12, u8(apn_class)),
    optional(0x13, text(name, 50)),
    optional(0x14, u32(pdp_type)),
    optional(0x15, text(apn, 150)))

PCX_MESSAGE(wds_attach_parameters_resp,
    result(),
    optional(0x10, text(apn, 150)))

PCX_MESSAGE(wds_create_by_apn_req,
    required(0x01, u32(pdp_type)),
    optional(0x10, text(apn, 150)),
    optional(0x11, text(user, 127)),
    optional(0x12, text(password, 127)),
    optional(0x13, u8(authentication)),
    optional(0x14, u8(apn_disabled)))

// The first two elements name the profile.
PCX_MESSAGE(wds_modify_by_apn_req,
    required(0x01, u32(pdp_type)),
    optional(0x10, text(apn, 150)),
    optional(0x11, u32(new_pdp_type)),
    optional(0x12, text(new_apn, 150)),
    optional(0x13, u8(apn_class)),
    optional(0x14, u8(apn_disabled)),
    optional(0x15, text(user, 127)),
    optional(0x16, text(password, 127)),
    optional(0x17, u8(authentication)),
    optional(0x18, u8(single_family)))  // it becomes IPv4v6 unless a new type is given

PCX_MESSAGE(wds_profile_by_apn_req,
    required(0x01, u32(pdp_type)),
    optional(0x10, text(apn, 150)))
PCX_MESSAGE(wds_read_by_apn_resp,
    result(),
    optional(0x10, u8(apn_disabled)),
    optional(0x11, u32(pdp_type)),
    optional(0x12, text(apn, 150)),
    optional(0x13, u8(apn_class)),
    optional(0x14, text(user, 127)),
    optional(0x15, u8(authentication)),
    optional(0x16, u16(extended_error)))

PCX_GROUP(wds_context,
    u32(pdp_type),
    text(apn, 150))
PCX_MESSAGE(wds_list_contexts_req,
    optional(0x10, u8(zero)))
PCX_MESSAGE(wds_list_contexts_resp,
    result(),
    optional(0x10, list(contexts, wds_context, 30)),  // the first is that of context 1
    optional(0x11, u16(extended_error)))

static_assert(sizeof(wds_context) == 156);

enum wds_message_id : std::uint16_t {
    kWdsEventReport = 0x01,
    kWdsAbort = 0x02,
    kWdsStart = 0x20,
    kWdsStop = 0x21,
    kWdsPacketService = 0x22,
    kWdsGetStatistics = 0x24,
    kWdsCreateProfile = 39,
    kWdsModifyProfile = 40,
    kWdsListProfiles = 42,
    kWdsReadProfile = 43,
    kWdsGetCurrentBearer = 0x37,
    kWdsGetAttachParameters = 133,
    kWdsResetStatistics = 0x86,
    kWdsIgnored = 0x8C,
    kWdsGetExtendedBearer = 0x91,
    kWdsBindMux = 0xA2,
    kWdsGetLastThroughput = 0xA4,
    kWdsIgnoredToo = 0xBB,
    kWdsSetDataTransfer = 0xD5,
    kWdsGetIpv6Addresses = 0xE3,
    kWdsCreateByApn = 237,
    kWdsModifyByApn = 238,
    kWdsDeleteByApn = 239,
    kWdsReadByApn = 240,
    kWdsListContexts = 241,
};

inline constexpr pcx_idl::Message kWdsMessages[] = {
    pcx_idl::indication<kWdsEventReport, wds_event_report_ind, 664>(),
    pcx_idl::request<kWdsAbort, wds_abort_req>(),
    pcx_idl::response<kWdsAbort>(),
    pcx_idl::request<kWdsStart, wds_start_req>(),
    pcx_idl::response<kWdsStart, wds_start_resp, 48>(),
    pcx_idl::request<kWdsStop, wds_stop_req>(),
    pcx_idl::response<kWdsStop>(),
    pcx_idl::indication<kWdsPacketService, wds_packet_service_ind, 444>(),
    pcx_idl::request<kWdsGetStatistics, wds_get_statistics_req>(),
    pcx_idl::response<kWdsGetStatistics, wds_get_statistics_resp, 136>(),
    pcx_idl::request<kWdsCreateProfile, wds_create_profile_req>(),
    pcx_idl::response<kWdsCreateProfile, wds_create_profile_resp>(),
    pcx_idl::request<kWdsModifyProfile, wds_modify_profile_req>(),
    pcx_idl::response<kWdsModifyProfile, wds_profile_resp>(),
    pcx_idl::request<kWdsListProfiles, wds_list_profiles_req>(),
    pcx_idl::response<kWdsListProfiles, wds_list_profiles_resp>(),
    pcx_idl::request<kWdsReadProfile, wds_read_profile_req>(),
    pcx_idl::response<kWdsReadProfile, wds_read_profile_resp>(),
    pcx_idl::request<kWdsGetCurrentBearer>(),
    pcx_idl::response<kWdsGetCurrentBearer, wds_current_bearer_resp, 20>(),
    pcx_idl::request<kWdsGetAttachParameters>(),
    pcx_idl::response<kWdsGetAttachParameters, wds_attach_parameters_resp>(),
    pcx_idl::request<kWdsResetStatistics>(),
    pcx_idl::response<kWdsResetStatistics>(),
    pcx_idl::indication<kWdsIgnored, wds_ignored_ind, 8>(),
    pcx_idl::request<kWdsGetExtendedBearer>(),
    pcx_idl::response<kWdsGetExtendedBearer, wds_extended_bearer_resp, 56>(),
    pcx_idl::request<kWdsBindMux, wds_bind_mux_req, 24>(),
    pcx_idl::response<kWdsBindMux>(),
    pcx_idl::request<kWdsGetLastThroughput>(),
    pcx_idl::response<kWdsGetLastThroughput, wds_last_throughput_resp>(),
    pcx_idl::indication<kWdsIgnoredToo, wds_ignored_too_ind, 16>(),
    pcx_idl::request<kWdsSetDataTransfer, wds_data_transfer_req>(),
    pcx_idl::response<kWdsSetDataTransfer>(),
    pcx_idl::request<kWdsGetIpv6Addresses>(),
    pcx_idl::response<kWdsGetIpv6Addresses, wds_ipv6_addresses_resp, 528>(),
    pcx_idl::request<kWdsCreateByApn, wds_create_by_apn_req>(),
    pcx_idl::response<kWdsCreateByApn, wds_profile_resp>(),
    pcx_idl::request<kWdsModifyByApn, wds_modify_by_apn_req>(),
    pcx_idl::response<kWdsModifyByApn, wds_profile_resp>(),
    pcx_idl::request<kWdsDeleteByApn, wds_profile_by_apn_req>(),
    pcx_idl::response<kWdsDeleteByApn, wds_profile_resp>(),
    pcx_idl::request<kWdsReadByApn, wds_profile_by_apn_req>(),
    pcx_idl::response<kWdsReadByApn, wds_read_by_apn_resp>(),
    pcx_idl::request<kWdsListContexts, wds_list_contexts_req>(),
    pcx_idl::response<kWdsListContexts, wds_list_contexts_resp>(),
};

PCX_SERVICE(kWdsService, pcx_wds_get_service_object, 1, 1, 165, 6, kWdsMessages)
