// Requests of customer modules to the raw IP family. The response's byte is the call's result, its
// word that of a transfer.
#pragma once

#include "m2m/m2mb/rm/records.h"

enum M2MB_IPRAW_SUBFUNCTION : std::uint16_t {
    M2MB_IPRAW_INIT = 0,  // M2MB_REQUEST_T, here and in the next
    M2MB_IPRAW_DEINIT = 1,
    M2MB_IPRAW_OPEN = 2,
    M2MB_IPRAW_GET = 3,
    M2MB_IPRAW_SEND = 4,  // M2MB_IPRAW_TRANSFER_T, here and in the next
    M2MB_IPRAW_RECV = 5,
};

#pragma pack(push, 1)
struct M2MB_IPRAW_OPEN_T {
    M2MB_REQUEST_T about;
    std::uint8_t ip_type;
    std::uint8_t unused[3];
    std::uint16_t protocol;
    std::uint8_t cid;
};
#pragma pack(pop)
static_assert(sizeof(M2MB_IPRAW_OPEN_T) == 15);

struct M2MB_IPRAW_GET_T {
    M2MB_REQUEST_T about;
    std::uint8_t* ip_type;
    std::uint16_t* protocol;
    std::uint8_t* cid;
};
static_assert(sizeof(M2MB_IPRAW_GET_T) == 20);

struct M2MB_IPRAW_TRANSFER_T {
    M2MB_REQUEST_T about;
    void* buffer;
    std::uint32_t length;
};
static_assert(sizeof(M2MB_IPRAW_TRANSFER_T) == 16);

struct M2MB_IPRAW_IND_T {
    M2MB_REQUEST_T about;
    std::uint8_t event;
    std::uint16_t count;
    M2MB_RM_CLIENT_T* client;
};
static_assert(sizeof(M2MB_IPRAW_IND_T) == 16 && offsetof(M2MB_IPRAW_IND_T, count) == 10);
