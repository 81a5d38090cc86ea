// The modem's answers as this family's records. None of these touches a record's `error`.
#pragma once

#include <cstdint>

#include "m2m/m2mb/net/net.h"
#include "platform/modem/idl/nas.h"

namespace network {

// Numbers of the modem.
inline constexpr std::uint8_t kRadioGsm = 4, kRadioUtran = 5, kRadioEutran = 8;
inline constexpr std::uint32_t kModeWideband = 1, kModeM1 = 2, kModeNb1 = 3;

// What `M2MB_NET_SIGNAL_T::more` points to.
union MoreSignal {
    M2MB_NET_UTRAN_SIGNAL_T utran;
    M2MB_NET_EUTRAN_SIGNAL_T eutran;
};

void fill(M2MB_NET_SIGNAL_T& record, MoreSignal& more, const nas_signal_info_resp& answer);
void fill(M2MB_NET_BER_T& record, const nas_error_rate_resp& answer);
void fill(M2MB_NET_OPERATOR_T& record, const nas_system_info_resp& answer);
void fill(M2MB_NET_REGISTRATION_T& record, const nas_system_info_resp& answer);
void fill(M2MB_NET_EDRX_T& record, const nas_get_edrx_resp& answer);
// As it is told unasked.
M2MB_NET_REGISTRATION_T registration_of(const nas_system_info_ind& indication);
M2MB_NET_REGISTRATION_T registration_of(const nas_system_info_resp& answer);

// Into an empty list. False, and it stays empty, without memory.
[[nodiscard]] bool fill(M2MB_NET_CELLS_T& list, const nas_cell_location_resp& answer);
[[nodiscard]] bool fill(M2MB_NET_NETWORKS_T& list, const nas_network_scan_resp& answer);
void clear(M2MB_NET_CELLS_T& list);
void clear(M2MB_NET_NETWORKS_T& list);

}  // namespace network
