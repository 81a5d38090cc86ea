// Requests of customer modules. The response's word is the call's result. Applications are known by
// the firmware's handles.
#pragma once

#include "m2m/m2mb/rm/records.h"

enum M2MB_APPMNG_SUBFUNCTION : std::uint16_t {
    M2MB_APPMNG_CALL_START = 0,  // M2MB_REQUEST_T, here and in the next two
    M2MB_APPMNG_CALL_STOP = 1,
    M2MB_APPMNG_CALL_DEL = 2,
    M2MB_APPMNG_CALL_SET_ITEM = 3,
    M2MB_APPMNG_CALL_GET_ITEM = 4,
    M2MB_APPMNG_CALL_COUNT = 5,   // the response's byte
    M2MB_APPMNG_CALL_HANDLE = 6,  // the request gets the handle, here and in the next
    M2MB_APPMNG_CALL_HANDLE_BY_NAME = 7,
    M2MB_APPMNG_CALL_NOTHING = 8,
};

#pragma pack(push, 1)
struct M2MB_APPMNG_ITEM_T {
    std::uint16_t size;
    std::uint16_t unused;
    std::uint32_t handle;
    std::uint32_t selector;  // M2MB_APPMNG_SEL
    std::uint32_t value;     // or an address: of an argument's text, and of every item to get
    std::uint32_t unused_16;
    std::uint32_t index;  // of an argument, from 1
    std::uint16_t unused_24;
};
static_assert(sizeof(M2MB_APPMNG_ITEM_T) == 26 && offsetof(M2MB_APPMNG_ITEM_T, index) == 20);

struct M2MB_APPMNG_INDEX_T {
    std::uint16_t size;
    std::uint16_t unused;
    std::uint32_t handle;
    std::uint8_t index;  // from 1
};
static_assert(sizeof(M2MB_APPMNG_INDEX_T) == 9);

struct M2MB_APPMNG_NAME_T {
    std::uint16_t size;
    std::uint16_t unused;
    std::uint32_t handle;
    const char* name;
    std::uint16_t unused_12;
};
static_assert(sizeof(M2MB_APPMNG_NAME_T) == 14 && offsetof(M2MB_APPMNG_NAME_T, name) == 8);
#pragma pack(pop)
