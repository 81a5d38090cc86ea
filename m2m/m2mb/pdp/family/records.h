// Requests of customer modules to the PDP family. The response's `early_byte` is the call's result.
#pragma once

#include "m2m/m2mb/rm/records.h"

// With an M2MB_PDP_ITEM_T, unless the line says otherwise.
enum M2MB_PDP_SUBFUNCTION : std::uint16_t {
    M2MB_PDP_INIT = 0,  // M2MB_REQUEST_T, here and in the next
    M2MB_PDP_DEINIT = 1,
    M2MB_PDP_ACTIVATE = 2,    // M2MB_PDP_ACTIVATE_T
    M2MB_PDP_DEACTIVATE = 3,  // up to `cid`
    M2MB_PDP_GET_STATUS = 4,
    M2MB_PDP_GET_MY_IP = 5,
    M2MB_PDP_GET_DNS = 6,  // M2MB_PDP_ITEMS_T, with the first and the third
    M2MB_PDP_APN_SET = 7,
    M2MB_PDP_APN_GET = 8,
    M2MB_PDP_APNCLASS2CID = 9,  // `cid` is the class
    M2MB_PDP_CREATE_PROFILE = 10,
    M2MB_PDP_ACTIVATE_PROFILE = 11,  // M2MB_PDP_ACTIVATE_T
    M2MB_PDP_CID2PROFILE = 12,
    M2MB_PDP_TYPE_SET = 13,
    M2MB_PDP_TYPE_GET = 14,
    M2MB_PDP_AUTHTYPE_SET = 15,  // the item has 32 bits
    M2MB_PDP_AUTHTYPE_GET = 16,
    M2MB_PDP_PROFILE_NAME_SET = 17,
    M2MB_PDP_PROFILE_NAME_GET = 18,
    M2MB_PDP_DATAVOL_GET = 19,  // M2MB_PDP_ITEMS_T
};

struct M2MB_PDP_ITEM_T {
    M2MB_REQUEST_T about;
    std::uint8_t cid;
    std::uint8_t version;  // of an address
    std::uint8_t length;   // of a buffer
    void* item;
};
static_assert(sizeof(M2MB_PDP_ITEM_T) == 16);
inline constexpr std::uint16_t M2MB_PDP_DEACTIVATE_SIZE = 9;

struct M2MB_PDP_ITEMS_T {
    M2MB_REQUEST_T about;
    std::uint8_t cid;
    std::uint8_t version;
    void *first, *second, *third;
};
static_assert(sizeof(M2MB_PDP_ITEMS_T) == 24);

struct M2MB_PDP_ACTIVATE_T {
    M2MB_REQUEST_T about;
    std::uint8_t cid;
    const char* apn;
    std::uint32_t unused_16;
    const char* user;
    std::uint32_t unused_24;
    const char* password;
    std::uint8_t ip_type;
    std::uint8_t profile;
};
static_assert(offsetof(M2MB_PDP_ACTIVATE_T, ip_type) == 32);
inline constexpr std::uint16_t M2MB_PDP_ACTIVATE_SIZE = 33;
inline constexpr std::uint16_t M2MB_PDP_ACTIVATE_PROFILE_SIZE = 34;

struct M2MB_PDP_IND_T {
    M2MB_REQUEST_T about;
    std::uint8_t event;  // M2MB_PDP_EVENT
    std::uint8_t cid;
    M2MB_RM_CLIENT_T* client;
};
static_assert(sizeof(M2MB_PDP_IND_T) == 16);
