// Short messages, through the modem: sending, its two stores, and what arrives. Messages travel as
// PDUs, which nobody here builds or reads.
//
// Calls answer `m2mb::kDone` or `kFailed`. Where a line names an event, the call only sends the
// request and the event tells how it went. sms.cpp has the handles, requests.cpp what is asked of
// the modem, and events.cpp what comes back.
#pragma once

#include <cstddef>
#include <cstdint>

#include "m2m/m2mb/result/result.h"

struct M2MB_SMS_T;

inline constexpr std::uint32_t M2MB_SMS_LONGEST_PDU = 255;
inline constexpr std::uint32_t M2MB_SMS_LONGEST_SCA = 21;  // the service centre's address

enum M2MB_SMS_STORAGE : std::uint8_t {
    M2MB_SMS_STORAGE_NONE = 0,  // of a route, or of a message that was only passed through
    M2MB_SMS_STORAGE_SIM = 1,
    M2MB_SMS_STORAGE_MODEM = 2,
};

enum M2MB_SMS_TAG : std::uint8_t {
    M2MB_SMS_TAG_READ = 0,
    M2MB_SMS_TAG_NOT_READ = 1,
    M2MB_SMS_TAG_SENT = 2,
    M2MB_SMS_TAG_NOT_SENT = 3,
};

enum M2MB_SMS_FORMAT : std::uint8_t { M2MB_SMS_FORMAT_3GPP = 0, M2MB_SMS_FORMAT_3GPP2 = 1 };

// ---- Events. A record, and what it points to, is good until the handle's next event of that
// number or its deinit. After `failed`, numbers and bytes are those of the event before.

enum M2MB_SMS_EVENT : std::uint8_t {
    M2MB_SMS_NO_RESP = 0,               // the modem's answer was lost; no record
    M2MB_SMS_SEND_RESP = 1,             // M2MB_SMS_SENT_T
    M2MB_SMS_WRITE_RESP = 2,            // M2MB_SMS_WRITTEN_T
    M2MB_SMS_SEND_FROM_MEM_RESP = 3,    // M2MB_SMS_SENT_T
    M2MB_SMS_ACK_RESP = 4,              // M2MB_SMS_ACKNOWLEDGED_T
    M2MB_SMS_READ_RESP = 5,             // M2MB_SMS_MESSAGE_T
    M2MB_SMS_DELETE_RESP = 6,           // M2MB_SMS_DONE_T
    M2MB_SMS_SET_TAG_RESP = 7,          // M2MB_SMS_DONE_T
    M2MB_SMS_SET_SCA_RESP = 8,          // M2MB_SMS_DONE_T
    M2MB_SMS_GET_SCA_RESP = 9,          // M2MB_SMS_SCA_T
    M2MB_SMS_STORAGE_STAT_RESP = 10,    // M2MB_SMS_STORAGE_STAT_T
    M2MB_SMS_STORAGE_INDEX_RESP = 11,   // M2MB_SMS_INDEXES_T
    M2MB_SMS_INCOMING_IND = 12,         // M2MB_SMS_INCOMING_T
    M2MB_SMS_MEMORY_FULL_IND = 13,      // M2MB_SMS_MEMORY_FULL_T
    M2MB_SMS_MEMORY_RESERVED_IND = 14,  // never comes; it shares the switch of 13
};

struct M2MB_SMS_SENT_T {
    std::uint8_t failed;
    std::uint16_t reference;  // given by the network
};
struct M2MB_SMS_WRITTEN_T {
    std::uint8_t failed;
    std::uint32_t index;
};
struct M2MB_SMS_ACKNOWLEDGED_T {
    std::uint8_t failed;
    std::uint8_t cause;  // 0: acknowledged; else the modem's cause + 1, or 3 when it names none
};
struct M2MB_SMS_MESSAGE_T {
    std::uint8_t failed;
    std::uint32_t index;
    std::uint8_t zero;
    std::uint8_t tag;
    std::uint16_t length;
    const std::uint8_t* pdu;  // as it is stored: the service centre's address first
};
struct M2MB_SMS_DONE_T {
    std::uint8_t failed;
    std::uint8_t is_done;
};
struct M2MB_SMS_SCA_T {
    std::uint8_t failed;
    char type[5];        // "145" or "129"
    std::uint16_t size;  // of the digits with their end; 0, and no digits, when there are none
    const char* digits;
};
struct M2MB_SMS_STORAGE_STAT_T {
    std::uint8_t failed;
    std::uint8_t storage;
    std::uint32_t used;  // 0 when the modem does not tell
    std::uint32_t places;
};
struct M2MB_SMS_INDEXES_T {
    std::uint8_t failed;
    std::uint8_t storage;
    std::uint16_t count;
    const std::uint8_t* indexes;  // the low byte of each
};
struct M2MB_SMS_INCOMING_T {
    std::uint8_t failed;
    std::uint8_t is_3gpp2;
    std::uint8_t is_over_ims;
    std::uint8_t storage;
    std::int32_t transaction;  // for `m2mb_sms_ack`; -1: the message was not passed through
    std::int32_t index;        // -1: it was not stored
    std::uint16_t length;
    const std::uint8_t* pdu;  // an empty service centre's address, then the message; may be null
};
struct M2MB_SMS_MEMORY_FULL_T {
    std::uint8_t failed;
    std::uint8_t zero;
    std::uint8_t storage;
};
static_assert(sizeof(M2MB_SMS_SENT_T) == 4 && sizeof(M2MB_SMS_WRITTEN_T) == 8 &&
              sizeof(M2MB_SMS_ACKNOWLEDGED_T) == 2 && sizeof(M2MB_SMS_DONE_T) == 2 &&
              sizeof(M2MB_SMS_STORAGE_STAT_T) == 12 && sizeof(M2MB_SMS_INDEXES_T) == 8 &&
              sizeof(M2MB_SMS_MEMORY_FULL_T) == 3);
static_assert(sizeof(M2MB_SMS_MESSAGE_T) == 16 && offsetof(M2MB_SMS_MESSAGE_T, length) == 10);
static_assert(sizeof(M2MB_SMS_SCA_T) == 12 && offsetof(M2MB_SMS_SCA_T, size) == 6);
static_assert(sizeof(M2MB_SMS_INCOMING_T) == 20 && offsetof(M2MB_SMS_INCOMING_T, length) == 12);

// In the firmware it runs in the thread of the modem's messages.
using M2MB_SMS_CALLBACK = void (*)(M2MB_SMS_T* handle, std::uint32_t event, std::uint16_t size,
                                   const void* record, void* user_data);

// ---- Handles

int m2mb_sms_init(M2MB_SMS_T** out, M2MB_SMS_CALLBACK callback, void* user_data);
// Fails, and changes nothing, while a request is under way or the callback runs: try again later.
int m2mb_sms_deinit(M2MB_SMS_T* handle);
// For the firmware: ends the handle in any case. What is under way calls nobody.
void m2mb_sms_release(M2MB_SMS_T* handle);

// One in each call, followed by its value or by the address of a byte for it.
enum M2MB_SMS_ACTION : std::uint8_t {
    M2MB_SMS_SET_FORMAT = 0,
    M2MB_SMS_GET_FORMAT = 1,
    M2MB_SMS_SET_OVER_IMS = 2,  // 0 or 1
    M2MB_SMS_GET_OVER_IMS = 3,
    M2MB_SMS_SET_WRITE_TAG = 4,  // of messages that are written; at first "not sent"
    M2MB_SMS_GET_WRITE_TAG = 5,
    M2MB_SMS_SET_LINK_HOLD = 6,  // 1: the link is held for 5 s after each message
    M2MB_SMS_GET_LINK_HOLD = 7,
};
inline constexpr std::uint32_t M2MB_SMS_SETTINGS = 4;
// The count means nothing: whatever follows the first value is left out.
int m2mb_sms_conf(M2MB_SMS_T* handle, std::uint32_t count, std::uint32_t action, ...);

// Events 12 and 13 are off at first. One cannot be switched off while its callback runs.
int m2mb_sms_enable_ind(M2MB_SMS_T* handle, std::uint8_t event, std::uint8_t enable);
// The store that the calls below mean; at first the SIM's.
int m2mb_sms_set_storage(M2MB_SMS_T* handle, std::uint8_t storage);

// ---- Requests: at most 255 of a handle are under way

int m2mb_sms_send(M2MB_SMS_T* handle, std::uint16_t length, const std::uint8_t* pdu);   // event 1
int m2mb_sms_write(M2MB_SMS_T* handle, std::uint16_t length, const std::uint8_t* pdu);  // event 2
int m2mb_sms_send_from_mem(M2MB_SMS_T* handle, std::uint32_t index);                    // event 3
// Event 4. It goes over IMS when the message has come so. The causes count unless `success` is 1:
// for 3GPP the RP and the TP cause, for 3GPP2 the error class and the status.
int m2mb_sms_ack(M2MB_SMS_T* handle, std::uint8_t success, std::uint32_t transaction,
                 std::uint32_t cause1, std::uint32_t cause2);
int m2mb_sms_read(M2MB_SMS_T* handle, std::uint32_t index);                       // event 5
int m2mb_sms_delete(M2MB_SMS_T* handle, std::uint32_t index);                     // event 6
int m2mb_sms_set_tag(M2MB_SMS_T* handle, std::uint32_t index, std::uint8_t tag);  // event 7
int m2mb_sms_set_sca(M2MB_SMS_T* handle, const char* address);                    // event 8
int m2mb_sms_get_sca(M2MB_SMS_T* handle);                                         // event 9
int m2mb_sms_get_storage_stat(M2MB_SMS_T* handle);                                // event 10
int m2mb_sms_get_storage_indexes(M2MB_SMS_T* handle, std::uint8_t tag);           // event 11

// Where arriving messages of a class go. Classes and actions are the modem's; both calls wait for
// it.
int m2mb_sms_set_route(M2MB_SMS_T* handle, std::uint8_t message_class, std::uint8_t storage,
                       std::uint8_t action);
// A class without a route leaves both bytes as they are.
int m2mb_sms_get_route(M2MB_SMS_T* handle, std::uint8_t message_class, std::uint8_t* storage,
                       std::uint8_t* action);
