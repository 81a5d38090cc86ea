// Requests of customer modules to the SIM family. The response's byte is the call's result; an
// indication's event is an M2MB_SIM_EVENT.
#pragma once

#include "m2m/m2mb/rm/records.h"

// With an M2MB_REQUEST_T, unless the line says otherwise.
enum M2MB_SIM_SUBFUNCTION : std::uint16_t {
    M2MB_SIM_REQ_INIT = 0,
    M2MB_SIM_REQ_DEINIT = 1,     // not served
    M2MB_SIM_REQ_SEND_APDU = 2,  // M2MB_SIM_SEND_APDU_T
    M2MB_SIM_REQ_APDU_RESP = 3,  // M2MB_SIM_APDU_RESP_T
    M2MB_SIM_REQ_SELECT = 4,     // M2MB_SIM_SELECT_T
    M2MB_SIM_REQ_RESERVED = 5,   // not served
    M2MB_SIM_REQ_RESET = 6,
    M2MB_SIM_REQ_CRYPTO_RESP = 7,  // M2MB_SIM_CRYPTO_RESP_T
    M2MB_SIM_REQ_WATCHDOG = 8,     // M2MB_SIM_WATCHDOG_T
};

struct M2MB_SIM_SEND_APDU_T {
    M2MB_REQUEST_T about;
    std::uint16_t length;
    const std::uint8_t* data;
};
struct M2MB_SIM_APDU_RESP_T {
    M2MB_REQUEST_T about;
    std::uint32_t unused;
    const std::uint8_t* data;
    std::uint16_t length;
};
inline constexpr std::uint16_t M2MB_SIM_APDU_RESP_SIZE = 19;
#pragma pack(push, 1)
struct M2MB_SIM_SELECT_T {
    M2MB_REQUEST_T about;
    std::uint8_t available;
};
#pragma pack(pop)
struct M2MB_SIM_CRYPTO_RESP_T {
    M2MB_REQUEST_T about;  // without a handle; `unused` is the event's `run`, or 0
    std::uint8_t* answer;
    std::uint16_t length;
    std::uint16_t unused;
    std::int8_t result;
};
struct M2MB_SIM_WATCHDOG_T {
    M2MB_REQUEST_T about;
    std::uint32_t value;
};
static_assert(sizeof(M2MB_SIM_SEND_APDU_T) == 16 && offsetof(M2MB_SIM_APDU_RESP_T, length) == 16 &&
              sizeof(M2MB_SIM_SELECT_T) == 9 && sizeof(M2MB_SIM_CRYPTO_RESP_T) == 20 &&
              offsetof(M2MB_SIM_CRYPTO_RESP_T, result) == 16 && sizeof(M2MB_SIM_WATCHDOG_T) == 12);
