// What the cellular network is like just now, and the SMS service centre. Each call asks the modem.
// A task that has not opened the service opens it for the one request.
#pragma once

#include <cstdint>

#include "m2m/lwm2m/base/shared.h"

namespace lwm2m {

// As the Connectivity Monitoring object counts them.
enum Bearer : std::int32_t {
    kBearerGsm = 0,
    kBearerWcdma = 2,
    kBearerLteM = 6,
    kBearerNbIot = 7,
    kBearerUnknown = 8,
};

}  // namespace lwm2m

int brant_lwm2m_utils_net_init();
int brant_lwm2m_utils_net_deinit();

// ---- Signal

int brant_lwm2m_utils_get_signal_strength(std::int32_t* out);  // RSRP on LTE, else RSSI
int brant_lwm2m_utils_get_signal_quality(std::int32_t* out);   // RSRQ
int brant_lwm2m_utils_get_ber(std::int32_t* out);
int brant_lwm2m_utils_get_radio_signal(std::int32_t* out);  // on GSM the BER, on LTE the RSRP
int brant_lwm2m_utils_get_link_quality(std::int32_t* out);  // 0 to 255, the best; GSM and LTE
// These three are for LTE, and give 0 elsewhere. The first only renews what the second reads.
int brant_lwm2m_utils_get_srxlev();
int brant_lwm2m_utils_read_srxlev(std::int32_t* out);
int brant_lwm2m_utils_get_sinr(std::int32_t* out);

// ---- Registration

int brant_lwm2m_utils_get_rat(std::int32_t* out);        // an M2MB_NET_RAT: 8 Cat-M, 9 NB-IoT
int brant_lwm2m_utils_get_bearer(std::int32_t* out);     // `kBearerUnknown` with a failure
int brant_lwm2m_utils_get_reg_state(std::int32_t* out);  // an M2MB_NET_STATE
int brant_lwm2m_utils_get_net_status(bool* is_registered);
int brant_lwm2m_utils_get_cell_id(std::int32_t* out);
int brant_lwm2m_utils_get_smnc(std::int32_t* out);
int brant_lwm2m_utils_get_smcc(std::int32_t* out);
int brant_lwm2m_utils_get_lac_tac(std::int32_t* out);
// Those that are selected. `*list` must be null, and is the caller's then, for `m2mb_os_free`.
int brant_lwm2m_utils_get_available_bearers(std::int32_t** list, int* count);

// ---- eDRX. The technology is an M2MB_NET_EDRX_RAT: 10 Cat-M, 11 NB-IoT. A value has the paging
// time window in its high four bits, and the cycle in the low.

int brant_lwm2m_utils_get_edrx(int technology, std::uint8_t* is_enabled, std::uint8_t* value);
int brant_lwm2m_utils_set_edrx(int technology, std::uint8_t is_enabled, std::uint8_t value);

// ---- The service centre

int brant_lwm2m_utils_sms_init();
int brant_lwm2m_utils_sms_deinit();
// The type, unless null, gets 145 for an international number and else 129.
int brant_lwm2m_utils_sms_get_sca(char (&address)[lwm2m::kScaSize], int* type = nullptr);
int brant_lwm2m_utils_sms_set_sca(const char* address);
