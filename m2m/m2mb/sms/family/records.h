// Requests of customer modules to the SMS family. The response's byte is the call's result; an
// indication's event is an M2MB_SMS_EVENT.
#pragma once

#include "m2m/m2mb/rm/records.h"
#include "m2m/m2mb/sms/sms.h"

// With an M2MB_REQUEST_T, unless the line says otherwise.
enum M2MB_SMS_SUBFUNCTION : std::uint16_t {
    M2MB_SMS_REQ_INIT = 0,
    M2MB_SMS_REQ_DEINIT = 1,
    M2MB_SMS_REQ_CONF_SET = 2,       // M2MB_SMS_CONF_SET_T
    M2MB_SMS_REQ_CONF_GET = 3,       // M2MB_SMS_CONF_GET_T
    M2MB_SMS_REQ_ENABLE_IND = 4,     // M2MB_SMS_ENABLE_T
    M2MB_SMS_REQ_SEND = 5,           // M2MB_SMS_PDU_T
    M2MB_SMS_REQ_WRITE = 6,          // M2MB_SMS_PDU_T
    M2MB_SMS_REQ_SEND_FROM_MEM = 7,  // M2MB_SMS_PLACE_T
    M2MB_SMS_REQ_ACK = 8,            // M2MB_SMS_ACK_T
    M2MB_SMS_REQ_READ = 9,           // M2MB_SMS_PLACE_T
    M2MB_SMS_REQ_DELETE = 10,        // M2MB_SMS_PLACE_T
    M2MB_SMS_REQ_SET_TAG = 11,       // M2MB_SMS_SET_TAG_T
    M2MB_SMS_REQ_SET_SCA = 12,       // M2MB_SMS_SET_SCA_T
    M2MB_SMS_REQ_GET_SCA = 13,
    M2MB_SMS_REQ_SET_ROUTE = 14,    // M2MB_SMS_SET_ROUTE_T
    M2MB_SMS_REQ_GET_ROUTE = 15,    // M2MB_SMS_GET_ROUTE_T
    M2MB_SMS_REQ_SET_STORAGE = 16,  // M2MB_SMS_CHOICE_T
    M2MB_SMS_REQ_STORAGE_STAT = 17,
    M2MB_SMS_REQ_STORAGE_INDEXES = 18,  // M2MB_SMS_CHOICE_T
};

#pragma pack(push, 1)
struct M2MB_SMS_CONF_SET_T {
    M2MB_REQUEST_T about;
    std::uint8_t action;
    std::uint8_t values[M2MB_SMS_SETTINGS];  // only the action's counts
};
struct M2MB_SMS_ENABLE_T {
    M2MB_REQUEST_T about;
    std::uint8_t event, enable;
};
struct M2MB_SMS_SET_TAG_T {
    M2MB_REQUEST_T about;
    std::uint32_t index;
    std::uint8_t tag;
};
struct M2MB_SMS_SET_ROUTE_T {
    M2MB_REQUEST_T about;
    std::uint8_t message_class, storage, action;
};
struct M2MB_SMS_CHOICE_T {
    M2MB_REQUEST_T about;
    std::uint8_t value;  // a storage, or a tag
};
#pragma pack(pop)

struct M2MB_SMS_CONF_GET_T {
    M2MB_REQUEST_T about;
    struct {
        std::uint8_t action;  // only the first counts
        std::uint8_t* out;    // only the action's counts
    } settings[M2MB_SMS_SETTINGS];
};
struct M2MB_SMS_PDU_T {
    M2MB_REQUEST_T about;
    std::uint16_t length;
    const std::uint8_t* pdu;
};
struct M2MB_SMS_PLACE_T {
    M2MB_REQUEST_T about;
    std::uint32_t index;
};
struct M2MB_SMS_ACK_T {
    M2MB_REQUEST_T about;
    std::uint8_t success;
    std::uint32_t transaction, cause1, cause2;
};
struct M2MB_SMS_SET_SCA_T {
    M2MB_REQUEST_T about;
    std::uint32_t unused;
    const char* address;
};
struct M2MB_SMS_GET_ROUTE_T {
    M2MB_REQUEST_T about;
    std::uint8_t message_class;
    std::uint8_t* storage;
    std::uint32_t unused;
    std::uint8_t* action;
};
static_assert(sizeof(M2MB_SMS_CONF_SET_T) == 13 && sizeof(M2MB_SMS_CONF_GET_T) == 40 &&
              sizeof(M2MB_SMS_ENABLE_T) == 10 && sizeof(M2MB_SMS_PDU_T) == 16 &&
              sizeof(M2MB_SMS_PLACE_T) == 12 && sizeof(M2MB_SMS_ACK_T) == 24 &&
              sizeof(M2MB_SMS_SET_TAG_T) == 13 && sizeof(M2MB_SMS_SET_SCA_T) == 16 &&
              sizeof(M2MB_SMS_SET_ROUTE_T) == 11 && sizeof(M2MB_SMS_GET_ROUTE_T) == 24 &&
              sizeof(M2MB_SMS_CHOICE_T) == 9);
