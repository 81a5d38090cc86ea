// Requests of customer modules to the AT parser. The response's byte is the call's result, its word
// that of M2MB_ATP_REQ_RX and M2MB_ATP_REQ_TX.
#pragma once

#include "m2m/m2mb/rm/records.h"

enum M2MB_ATP_SUBFUNCTION : std::uint16_t {
    M2MB_ATP_REQ_INIT = 0,  // M2MB_REQUEST_T, here and in the next
    M2MB_ATP_REQ_DEINIT = 1,
    M2MB_ATP_REQ_REGISTER = 2,    // M2MB_ATP_REGISTER_T
    M2MB_ATP_REQ_DEREGISTER = 3,  // M2MB_ATP_NAME_T
    M2MB_ATP_REQ_MSGOUT = 4,      // M2MB_ATP_ADDRESS_T: the text
    M2MB_ATP_REQ_RELEASE = 5,     // M2MB_ATP_RELEASE_T
    M2MB_ATP_REQ_INPUT_MODE = 6,  // M2MB_ATP_BYTE_T
    M2MB_ATP_REQ_RX = 7,          // M2MB_ATP_TRANSFER_T, here and in the next
    M2MB_ATP_REQ_TX = 8,
    // 9 is not served
    M2MB_ATP_REQ_PARAM_REGISTER = 10,  // M2MB_ATP_PARAM_REGISTER_T
    M2MB_ATP_REQ_PARAM_SET = 11,       // M2MB_ATP_PARAM_VALUE_T, here and in the next
    M2MB_ATP_REQ_PARAM_GET = 12,
    M2MB_ATP_REQ_PARAM_RESTORE = 13,          // M2MB_ATP_ADDRESS_T: the name
    M2MB_ATP_REQ_PARAM_STORE = 14,            // M2MB_ATP_TEXT_T: name and profile
    M2MB_ATP_REQ_SET_ACTIVE_PROFILE = 15,     // M2MB_ATP_BYTE_T
    M2MB_ATP_REQ_GET_ACTIVE_PROFILE = 16,     // M2MB_ATP_ADDRESS_T: of the byte
    M2MB_ATP_REQ_UNSOLICITED_INSTANCE = 17,   // M2MB_ATP_TEXT_T
    M2MB_ATP_REQ_UNSOLICITED_BROADCAST = 18,  // M2MB_ATP_BROADCAST_T
    M2MB_ATP_REQ_FORWARD = 19,                // M2MB_ATP_ADDRESS_T: the text
    M2MB_ATP_REQ_GET_INPUT = 20,              // M2MB_ATP_ADDRESS_T: of the pointer
    M2MB_ATP_REQ_CONFIGURE = 21,              // M2MB_ATP_CONFIGURE_T
};

#pragma pack(push, 1)

struct M2MB_ATP_REGISTER_T {
    M2MB_REQUEST_T head;
    const char* name;
    std::uint16_t flags;
    std::uint16_t unused;
    void* callback;
    void* user_data;
};

struct M2MB_ATP_NAME_T {
    M2MB_REQUEST_T head;
    const char* name;
};

struct M2MB_ATP_ADDRESS_T {
    M2MB_REQUEST_T head;
    std::uint16_t instance;
    std::uint16_t unused;
    void* address;
};

struct M2MB_ATP_RELEASE_T {
    M2MB_REQUEST_T head;
    std::uint16_t instance;
    std::int8_t result;
    std::uint8_t unused_11;
    std::int16_t code;
    std::uint16_t unused_14;
    const char* text;
};

struct M2MB_ATP_BYTE_T {
    M2MB_REQUEST_T head;
    std::uint16_t instance;
    std::uint8_t value;
};

struct M2MB_ATP_TRANSFER_T {
    M2MB_REQUEST_T head;
    std::uint16_t instance;
    std::uint16_t unused;
    void* buffer;
    std::int32_t length;
};

struct M2MB_ATP_PARAM_REGISTER_T {
    M2MB_REQUEST_T head;
    const char* name;
    std::uint8_t flags;
    std::uint8_t unused[3];
    const void* value;
    std::uint16_t value_size;
};

struct M2MB_ATP_PARAM_VALUE_T {
    M2MB_REQUEST_T head;
    std::uint16_t instance;
    std::uint16_t unused;
    const char* name;
    void* value;
    std::uint16_t value_size;
};

struct M2MB_ATP_TEXT_T {
    M2MB_REQUEST_T head;
    std::uint16_t instance;
    std::uint16_t unused;
    const char* text;
    std::uint8_t value;
};

struct M2MB_ATP_BROADCAST_T {
    M2MB_REQUEST_T head;
    const char* text;
    std::uint8_t not_online;
};

struct M2MB_ATP_CONFIGURE_T {
    M2MB_REQUEST_T head;
    const char* text;
    std::uint16_t instance;
    std::uint8_t count;  // of the arguments: 0 or 1
    std::uint8_t unused;
    std::int32_t** arguments;  // the first is where the value goes
};

#pragma pack(pop)

static_assert(sizeof(M2MB_ATP_REGISTER_T) == 24 && offsetof(M2MB_ATP_REGISTER_T, callback) == 16);
static_assert(sizeof(M2MB_ATP_NAME_T) == 12 && sizeof(M2MB_ATP_ADDRESS_T) == 16);
static_assert(sizeof(M2MB_ATP_RELEASE_T) == 20 && offsetof(M2MB_ATP_RELEASE_T, code) == 12);
static_assert(sizeof(M2MB_ATP_BYTE_T) == 11 && sizeof(M2MB_ATP_TRANSFER_T) == 20);
static_assert(sizeof(M2MB_ATP_PARAM_REGISTER_T) == 22 && sizeof(M2MB_ATP_PARAM_VALUE_T) == 22);
static_assert(sizeof(M2MB_ATP_TEXT_T) == 17 && sizeof(M2MB_ATP_BROADCAST_T) == 13);
static_assert(sizeof(M2MB_ATP_CONFIGURE_T) == 20 && offsetof(M2MB_ATP_CONFIGURE_T, count) == 14);
