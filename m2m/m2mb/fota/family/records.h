// Requests of customer modules. The response's byte is the call's result.
#pragma once

#include "m2m/m2mb/rm/records.h"

enum M2MB_FOTA_SUBFUNCTION : std::uint16_t {  // without a record below: M2MB_REQUEST_T
    M2MB_FOTA_INIT = 0,
    M2MB_FOTA_DEINIT = 1,
    M2MB_FOTA_GET_DELTA = 2,
    M2MB_FOTA_RESET = 3,
    M2MB_FOTA_RESULT_CODE_GET = 4,
    M2MB_FOTA_CONFIG_SET = 5,
    M2MB_FOTA_CONFIG_GET = 6,
    M2MB_FOTA_INFO_GET = 7,
    M2MB_FOTA_WRITE = 8,
    M2MB_FOTA_CHECK = 9,
    M2MB_FOTA_START = 10,
    M2MB_FOTA_ABORT = 11,
    M2MB_FOTA_STATE_GET = 12,
};

struct M2MB_FOTA_GET_DELTA_T {
    M2MB_REQUEST_T about;
    std::uint8_t type;
    const void* parameters;
};
struct M2MB_FOTA_RESULT_CODE_GET_T {
    M2MB_REQUEST_T about;
    std::uint8_t* code;
};
struct M2MB_FOTA_CONFIG_SET_T {
    M2MB_REQUEST_T about;
    std::uint16_t verbose, speed;
};
struct M2MB_FOTA_CONFIG_GET_T {
    M2MB_REQUEST_T about;
    std::uint16_t *verbose, *speed;
};
struct M2MB_FOTA_INFO_GET_T {
    M2MB_REQUEST_T about;
    std::uint32_t *block_size, *area_size;
};
struct M2MB_FOTA_WRITE_T {
    M2MB_REQUEST_T about;
    std::uint32_t offset;
    const void* block;
};
#pragma pack(push, 1)
struct M2MB_FOTA_CHECK_T {
    M2MB_REQUEST_T about;
    std::uint8_t action;
};
#pragma pack(pop)
struct M2MB_FOTA_STATE_GET_T {
    M2MB_REQUEST_T about;
    std::uint16_t* state;
};
static_assert(sizeof(M2MB_FOTA_GET_DELTA_T) == 16 && sizeof(M2MB_FOTA_CONFIG_SET_T) == 12 &&
              sizeof(M2MB_FOTA_WRITE_T) == 16 && sizeof(M2MB_FOTA_CHECK_T) == 9);
