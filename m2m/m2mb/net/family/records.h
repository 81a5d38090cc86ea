// Requests of customer modules to the network family. The response's byte is the call's result; an
// indication's event is an M2MB_NET_EVENT.
#pragma once

#include "m2m/m2mb/rm/records.h"

// With an M2MB_REQUEST_T, unless the line says otherwise.
enum M2MB_NET_SUBFUNCTION : std::uint16_t {
    M2MB_NET_REQ_INIT = 0,
    M2MB_NET_REQ_DEINIT = 1,
    M2MB_NET_REQ_CONF_SET = 2,    // M2MB_NET_SWITCH_T
    M2MB_NET_REQ_CONF_GET = 3,    // M2MB_NET_CONF_GET_T
    M2MB_NET_REQ_ENABLE_IND = 4,  // M2MB_NET_SWITCH_T
    M2MB_NET_REQ_SIGNAL = 5,
    M2MB_NET_REQ_BER = 6,
    M2MB_NET_REQ_OPERATOR = 7,
    M2MB_NET_REQ_CELLS = 8,
    M2MB_NET_REQ_NETWORKS = 9,
    M2MB_NET_REQ_REGISTRATION = 10,
    M2MB_NET_REQ_GET_EDRX = 11,  // M2MB_NET_GET_EDRX_T
    M2MB_NET_REQ_SET_EDRX = 12,  // M2MB_NET_SET_EDRX_T
};

#pragma pack(push, 1)
struct M2MB_NET_SWITCH_T {
    M2MB_REQUEST_T about;
    std::uint8_t which;  // selector or indication
    std::uint8_t value;
};
struct M2MB_NET_GET_EDRX_T {
    M2MB_REQUEST_T about;
    std::uint8_t rat;
};
struct M2MB_NET_SET_EDRX_T {
    M2MB_REQUEST_T about;
    std::uint8_t rat, value, enable;
};
#pragma pack(pop)
struct M2MB_NET_CONF_GET_T {
    M2MB_REQUEST_T about;
    std::uint8_t selector;
    std::uint8_t* out;
};
static_assert(sizeof(M2MB_NET_SWITCH_T) == 10 && sizeof(M2MB_NET_GET_EDRX_T) == 9 &&
              sizeof(M2MB_NET_SET_EDRX_T) == 11 && sizeof(M2MB_NET_CONF_GET_T) == 16);
