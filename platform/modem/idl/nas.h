// Network access: registration, cells, signal, selection preferences and paging cycles.
#pragma once

#include "platform/modem/idl/service.h"

// clang-format off

enum nas_service_status : std::uint32_t {
    kNasNoService = 0,
    kNasLimitedService = 1,
    kNasFullService = 2,
    kNasLimitedRegionalService = 3,
    kNasPowerSave = 4,
};

enum nas_domain : std::uint8_t {
    kNasNoDomain = 0,
    kNasCircuitDomain = 1,
    kNasPacketDomain = 2,
    kNasBothDomains = 3,
    kNasDomainBarred = 4,
};

PCX_MESSAGE(nas_indication_register_req,
    optional(0x13, u8(serving_system)),  // accepted; nothing follows
    optional(0x18, u8(system_info)),     // 78
    optional(0x19, u8(signal_info)),     // 81
    optional(0x1A, u8(error_rate)))      // 83

PCX_GROUP(nas_found_network,
    u16(mcc),
    u16(mnc),
    u8(status),  // bits 0 and 1: 1 current, 2 available; bits 4 and 5: 1 forbidden
    text(name, 30))
PCX_GROUP(nas_found_radio,
    u16(mcc),
    u16(mnc),
    u8(radio))  // 4 GSM, 5 UTRAN, 8 E-UTRAN
PCX_MESSAGE(nas_network_scan_resp,
    result(),
    optional(0x10, list(networks, nas_found_network, 40)),
    optional(0x11, list(radios, nas_found_radio, 40)))

PCX_MESSAGE(nas_set_selection_req,
    optional(0x10, u16(mode)),  // 4 GSM, 8 UMTS, 16 LTE
    optional(0x11, list(acquisition_order, std::uint8_t, 10)),
    optional(0x12, list(ciot_mode, std::uint32_t, 5)),
    optional(0x13, list(m1_bands, std::uint32_t, 5)),
    optional(0x14, list(nb1_bands, std::uint32_t, 5)),
    optional(0x15, u8(packet_service)))  // 1 detach, 2 attach
PCX_MESSAGE(nas_get_selection_resp,
    result(),
    optional(0x10, u16(mode)),
    optional(0x11, list(acquisition_order, std::uint8_t, 10)),
    optional(0x12, list(ciot_mode, std::uint32_t, 5)),
    optional(0x13, list(m1_bands, std::uint32_t, 5)),
    optional(0x14, list(nb1_bands, std::uint32_t, 5)))

PCX_MESSAGE(nas_mdn_resp,
    result(),
    required(0x01, bytes(digits, 15)))

// ---- Cell location. A PLMN is coded as in 3GPP TS 24.008.

PCX_GROUP(nas_gsm_neighbour,
    u32(cell),
    u16(lac),
    u16(arfcn),
    u8(bsic),
    u16(level))
PCX_GROUP(nas_gsm_cell,
    u32(cell),
    array(plmn, std::uint8_t, 3),
    u16(lac),
    u16(arfcn),
    u8(bsic),
    u32(timing_advance),
    u16(level),
    list(neighbours, nas_gsm_neighbour, 6))
PCX_GROUP(nas_utran_neighbour,
    u16(uarfcn),
    u16(psc),
    i16(rscp),
    i16(ec_io))
PCX_GROUP(nas_utran_gsm_neighbour,
    u16(arfcn),
    u8(ncc),
    u8(bcc),
    i16(rssi))
PCX_GROUP(nas_utran_cell,
    u16(cell),
    array(plmn, std::uint8_t, 3),
    u16(lac),
    u16(uarfcn),
    u16(psc),
    i16(rscp),
    i16(ec_io),
    list(neighbours, nas_utran_neighbour, 12),
    list(gsm, nas_utran_gsm_neighbour, 12))
PCX_GROUP(nas_lte_measured,  // tenths
    u16(pci),
    i16(rsrq),
    i16(rsrp),
    i16(rssi),
    i16(srxlev))
PCX_GROUP(nas_lte_cell,
    u8(idle),
    array(plmn, std::uint8_t, 3),
    u16(tac),
    u32(cell),
    u16(earfcn),
    u16(serving_pci),
    list(cells, nas_lte_measured, 12))
PCX_GROUP(nas_lte_frequency,
    u16(earfcn),
    list(cells, nas_lte_measured, 12))
PCX_GROUP(nas_lte_frequencies,
    u8(idle),
    list(frequencies, nas_lte_frequency, 3))
PCX_GROUP(nas_lte_gsm_cell,
    u16(arfcn),
    u16(bsic),
    i16(rssi),
    i16(srxlev))
PCX_GROUP(nas_lte_gsm_frequency,
    list(cells, nas_lte_gsm_cell, 8))
PCX_GROUP(nas_lte_gsm,
    u8(idle),
    list(frequencies, nas_lte_gsm_frequency, 4))
PCX_GROUP(nas_lte_utran_cell,
    u16(psc),
    i16(rscp),
    i16(ec_io),
    i16(srxlev))
PCX_GROUP(nas_lte_utran_frequency,
    u16(uarfcn),
    list(cells, nas_lte_utran_cell, 8))
PCX_GROUP(nas_lte_utran,
    u8(idle),
    list(frequencies, nas_lte_utran_frequency, 4))
PCX_MESSAGE(nas_cell_location_resp,
    result(),
    optional(0x10, group(gsm, nas_gsm_cell)),
    optional(0x11, group(utran, nas_utran_cell)),
    optional(0x12, group(lte, nas_lte_cell)),
    optional(0x13, group(other_lte, nas_lte_frequencies)),
    optional(0x14, group(lte_gsm, nas_lte_gsm)),
    optional(0x15, group(lte_utran, nas_lte_utran)),
    optional(0x16, u8(rrc_state)),  // 0 idle, 1 connected
    optional(0x17, u8(emm_state)),
    optional(0x18, u32(timing_advance)))

// ---- System information. MCC and MNC are characters; 0xFF in the third place: two digits.

PCX_GROUP(nas_system,
    u8(domain_present),
    u8(domain),
    u8(roaming_present),
    u8(roaming),
    u8(plmn_present),
    array(mcc, char, 3),
    array(mnc, char, 3),
    u8(area_present),
    u16(area),  // LAC or TAC
    u8(cell_present),
    u32(cell))

// The response and the indication hold the same elements.
#define NAS_SYSTEM_INFO                           \
    optional(0x12, u32(gsm_status)),              \
    optional(0x13, u32(utran_status)),            \
    optional(0x14, u32(lte_status)),              \
    optional(0x15, u32(hdr_status)),              \
    optional(0x16, u32(cdma_status)),             \
    optional(0x17, u32(td_scdma_status)),         \
    optional(0x20, group(gsm, nas_system)),       \
    optional(0x21, group(utran, nas_system)),     \
    optional(0x22, group(lte, nas_system)),       \
    optional(0x23, group(hdr, nas_system)),       \
    optional(0x24, group(cdma, nas_system)),      \
    optional(0x25, group(td_scdma, nas_system)),  \
    optional(0x26, u32(lte_mode))  // 1 wideband, 2 M1, 3 NB1
PCX_MESSAGE(nas_system_info_resp, result(), NAS_SYSTEM_INFO)
PCX_MESSAGE(nas_system_info_ind, NAS_SYSTEM_INFO)
#undef NAS_SYSTEM_INFO

// ---- Signal

PCX_GROUP(nas_utran_signal,
    i8(rssi),
    i16(ec_io))
PCX_GROUP(nas_lte_signal,
    i8(rssi),
    i8(rsrq),
    i16(rsrp),
    i16(snr))
#define NAS_SIGNAL_INFO                          \
    optional(0x10, i8(gsm_rssi)),                \
    optional(0x11, group(utran, nas_utran_signal)), \
    optional(0x12, group(lte, nas_lte_signal))
PCX_MESSAGE(nas_signal_info_resp, result(), NAS_SIGNAL_INFO)
PCX_MESSAGE(nas_signal_info_ind, NAS_SIGNAL_INFO)
#undef NAS_SIGNAL_INFO

#define NAS_ERROR_RATE                                 \
    optional(0x10, u16(gsm_bit_errors)),  /* hundredths */ \
    optional(0x11, u16(utran_block_errors))
PCX_MESSAGE(nas_error_rate_resp, result(), NAS_ERROR_RATE)
PCX_MESSAGE(nas_error_rate_ind, NAS_ERROR_RATE)
#undef NAS_ERROR_RATE

PCX_MESSAGE(nas_signal_report_req,
    optional(0x10, u16(setting)))

// ---- Time and paging

PCX_GROUP(nas_time,
    u16(year),
    u8(month),
    u8(day),
    u8(hour),
    u8(minute),
    u8(second),
    u8(weekday),
    i8(zone),  // quarter hours
    u8(daylight_saving))
PCX_MESSAGE(nas_network_time_resp,
    result(),
    optional(0x10, group(time, nas_time)))

#define NAS_EDRX                          \
    optional(0x10, u8(enabled)),          \
    optional(0x11, u8(rat)),  /* 8 LTE */ \
    optional(0x12, u32(lte_mode)),        \
    optional(0x13, u8(cycle)),            \
    optional(0x14, u8(paging_window))
PCX_MESSAGE(nas_set_edrx_req, NAS_EDRX)
PCX_MESSAGE(nas_get_edrx_resp, result(), NAS_EDRX)
#undef NAS_EDRX
PCX_MESSAGE(nas_get_edrx_req,
    optional(0x11, u8(rat)),
    optional(0x12, u32(lte_mode)))

enum nas_message_id : std::uint16_t {
    kNasRegisterIndications = 3,
    kNasScanNetworks = 33,
    kNasSetSelection = 51,
    kNasGetSelection = 52,
    kNasGetMdn = 62,
    kNasGetCellLocation = 67,
    kNasGetSystemInfo = 77,
    kNasSystemInfo = 78,
    kNasGetSignalInfo = 79,
    kNasSignalInfo = 81,
    kNasGetErrorRate = 82,
    kNasErrorRate = 83,
    kNasSetSignalReport = 108,
    kNasGetNetworkTime = 125,
    kNasSetEdrx = 192,
    kNasGetEdrx = 193,
};

inline constexpr pcx_idl::Message kNasMessages[] = {
    pcx_idl::request<kNasRegisterIndications, nas_indication_register_req>(),
    pcx_idl::response<kNasRegisterIndications>(),
    pcx_idl::request<kNasScanNetworks>(),
    pcx_idl::response<kNasScanNetworks, nas_network_scan_resp>(),
    pcx_idl::request<kNasSetSelection, nas_set_selection_req>(),
    pcx_idl::response<kNasSetSelection>(),
    pcx_idl::request<kNasGetSelection>(),
    pcx_idl::response<kNasGetSelection, nas_get_selection_resp>(),
    pcx_idl::request<kNasGetMdn>(),
    pcx_idl::response<kNasGetMdn, nas_mdn_resp>(),
    pcx_idl::request<kNasGetCellLocation>(),
    pcx_idl::response<kNasGetCellLocation, nas_cell_location_resp>(),
    pcx_idl::request<kNasGetSystemInfo>(),
    pcx_idl::response<kNasGetSystemInfo, nas_system_info_resp>(),
    pcx_idl::indication<kNasSystemInfo, nas_system_info_ind>(),
    pcx_idl::request<kNasGetSignalInfo>(),
    pcx_idl::response<kNasGetSignalInfo, nas_signal_info_resp>(),
    pcx_idl::indication<kNasSignalInfo, nas_signal_info_ind>(),
    pcx_idl::request<kNasGetErrorRate>(),
    pcx_idl::response<kNasGetErrorRate, nas_error_rate_resp>(),
    pcx_idl::indication<kNasErrorRate, nas_error_rate_ind>(),
    pcx_idl::request<kNasSetSignalReport, nas_signal_report_req>(),
    pcx_idl::response<kNasSetSignalReport>(),
    pcx_idl::request<kNasGetNetworkTime>(),
    pcx_idl::response<kNasGetNetworkTime, nas_network_time_resp>(),
    pcx_idl::request<kNasSetEdrx, nas_set_edrx_req>(),
    pcx_idl::response<kNasSetEdrx>(),
    pcx_idl::request<kNasGetEdrx, nas_get_edrx_req>(),
    pcx_idl::response<kNasGetEdrx, nas_get_edrx_resp>(),
};

PCX_SERVICE(kNasService, pcx_nas_get_service_object, 3, 1, 244, 6, kNasMessages)
