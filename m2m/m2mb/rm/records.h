// The records that customer modules and the firmware exchange. Both sides include this file, and
// the `records.h` of each family beside it. Modules are built long before the firmware that runs
// them: a field never moves.
#pragma once

#include <cstddef>
#include <cstdint>

enum M2MB_FAMILY : std::uint16_t {
    M2MB_FAMILY_RM = 0,
    M2MB_FAMILY_FS = 1,
    M2MB_FAMILY_SMS = 2,
    M2MB_FAMILY_GNSS = 3,
    M2MB_FAMILY_PDP = 4,
    M2MB_FAMILY_SOCKET = 5,
    M2MB_FAMILY_SSL = 6,
    M2MB_FAMILY_OS = 7,
    M2MB_FAMILY_SIM = 8,
    M2MB_FAMILY_NET = 9,
    M2MB_FAMILY_INFO = 10,
    M2MB_FAMILY_HWTMR = 11,
    M2MB_FAMILY_ATP = 12,
    M2MB_FAMILY_IPRAW = 13,
    M2MB_FAMILY_GPIO = 14,
    M2MB_FAMILY_USB = 15,
    M2MB_FAMILY_UART = 16,
    M2MB_FAMILY_I2C = 17,
    M2MB_FAMILY_SPI = 18,
    M2MB_FAMILY_RTC = 19,
    M2MB_FAMILY_POWER = 20,
    M2MB_FAMILY_ATI = 21,
    M2MB_FAMILY_TRACE = 22,
    M2MB_FAMILY_FOTA = 23,
    M2MB_FAMILY_BACKUP = 24,
    M2MB_FAMILY_LWM2M = 25,
    M2MB_FAMILY_CRYPTO = 26,
    M2MB_FAMILY_SECURE_MS = 27,
    M2MB_FAMILY_SECURE_MS_CRYPTO = 28,
    M2MB_FAMILY_APPMNG = 29,
    M2MB_FAMILIES = 30,
};

// What a request answers; the operation's own result is then in the response.
enum M2MB_REQIND_RESULT : std::int32_t {
    M2MB_RESULT_SUCCESS = 0,
    M2MB_REQIND_NO_FAMILY = 1,
    M2MB_REQIND_NOT_SERVED = 2,
    M2MB_REQIND_NO_CLIENT = 3,  // unknown, or another module's; for an indication: no receiver
    M2MB_REQIND_NO_RESPONSE = 5,
    M2MB_REQIND_LARGER = 9,  // a record is larger than the firmware's; the request has run
    M2MB_REQIND_ERROR_INVALID_PARAMETER = 11,
    M2MB_REQIND_FAILED = 255,  // a delivery
    M2MB_REQIND_BAD_SELECTOR = -4,
    M2MB_REQIND_BAD_KIND = -5,
};

// The module API's request of the kernel call, with (kind, receiver, record).
inline constexpr std::uint32_t M2MB_REQUEST_ID = 0x50000;
enum M2MB_REQUEST_KIND : std::uint32_t {
    M2MB_REQUEST = 0,
    M2MB_REQUEST_NOTHING = 1,
    M2MB_REQUEST_QUERY = 2,
};

struct M2MB_RM_CLIENT_T;

// A request, or an indication.
struct m2mb_data {
    std::uint16_t size;
    std::uint16_t unused_2;
    std::uint32_t client;  // indications: 3; calls of the firmware: 1
    std::uint32_t target;  // registration: 3; indications: the client
    std::uint16_t unused_12;
    std::uint16_t family;
    std::uint16_t subfunction;  // indications: the event
    std::uint16_t unused_18;
    void* request;  // both begin with their size, 16 bits, and may be null
    void* response;
    std::uint32_t unused_28;
};
static_assert(sizeof(m2mb_data) == 32 && offsetof(m2mb_data, family) == 14 &&
              offsetof(m2mb_data, request) == 20);

struct M2MB_QUERY_RESULT_T {
    std::uint32_t unused;
    std::uint32_t value;
};
struct M2MB_QUERY_T {
    std::uint16_t size;
    std::uint16_t selector;  // 0: the services that are ready, a bit each
    std::uint32_t unused;
    M2MB_QUERY_RESULT_T* result;
};
static_assert(sizeof(M2MB_QUERY_T) == 12);

// Every response: the result has 8 or 32 bits, as the family says.
struct M2MB_RESPONSE_T {
    std::uint16_t size;
    std::int8_t early_byte;  // the result of the family pdp
    std::uint8_t unused;
    union {
        std::uint32_t word;
        std::int32_t result;
        std::int8_t byte;
        float number;
    };
    std::uint32_t more[2];
};
static_assert(sizeof(M2MB_RESPONSE_T) == 16 && offsetof(M2MB_RESPONSE_T, word) == 4);

// The beginning of the requests for an object, and all of most of them.
struct M2MB_REQUEST_T {
    std::uint16_t size;
    std::uint16_t unused;
    std::uint32_t handle;  // as the module knows it
};
static_assert(sizeof(M2MB_REQUEST_T) == 8);

// ---- Indications

struct M2MB_RM_IND_T {
    std::uint16_t size;
    // Of a timer: the number that its last start has brought. Of a question to the module: its own,
    // which the answer brings back.
    std::uint16_t run;
    std::uint32_t handle;  // as the module knows it
    std::uint8_t event;
    std::uint16_t data_size;
    void* data;
    std::uint32_t client;
};
static_assert(sizeof(M2MB_RM_IND_T) == 20 && offsetof(M2MB_RM_IND_T, data_size) == 10);

enum M2MB_DELIVERY : std::uint32_t {
    M2MB_DELIVERY_CALL = 1,
    M2MB_DELIVERY_QUEUE = 2,
    M2MB_DELIVERY_QUEUE_WITH_POOL = 4,
};

struct M2MB_OS_Q_T;
struct M2MB_OS_MEMPOOL_T;

// Passed with each request: how the module takes the family's indications.
struct M2MB_RM_RECEIVER_T {
    struct Ends {
        M2MB_OS_Q_T* queue;  // of 2-word messages: M2MB_RM_MESSAGE_T
        // For M2MB_DELIVERY_CALL, with (0, receiver, record).
        std::uint32_t (*function)(std::uint32_t zero, M2MB_RM_RECEIVER_T* receiver,
                                  m2mb_data* record);
    };
    std::uint32_t word_0;  // the module's
    std::uint32_t delivery;
    std::uint32_t word_2;  // the module's
    Ends* ends;
    std::uint32_t unused;
    M2MB_OS_MEMPOOL_T* pool;  // for M2MB_DELIVERY_QUEUE_WITH_POOL
};
static_assert(sizeof(M2MB_RM_RECEIVER_T) == 24 && offsetof(M2MB_RM_RECEIVER_T, pool) == 20);

struct M2MB_RM_ENVELOPE_T {
    struct Queues {
        M2MB_OS_Q_T* receive;
        M2MB_OS_Q_T* reply;  // any 2-word message there ends the delivery
    };
    std::uint32_t word_0;
    std::uint32_t delivery;
    std::uint32_t word_2;
    Queues* queues;
    std::uint32_t unused[3];
};
static_assert(sizeof(M2MB_RM_ENVELOPE_T) == 28);

struct M2MB_RM_DELIVERY_T {
    M2MB_RM_ENVELOPE_T* envelope;
    m2mb_data* record;
    std::uint32_t result;  // by the module, before its reply
};
static_assert(sizeof(M2MB_RM_DELIVERY_T) == 12);

struct M2MB_RM_MESSAGE_T {
    std::uint32_t zero;
    M2MB_RM_DELIVERY_T* delivery;
};
static_assert(sizeof(M2MB_RM_MESSAGE_T) == 8);

// ---- Requests of the family rm

enum M2MB_RM_SUBFUNCTION : std::uint16_t {
    M2MB_RM_REGISTER = 0,  // response: the client, 1 for a failure
    M2MB_RM_PROVIDE = 1,   // response: 1, or 0 for a failure
};
struct M2MB_RM_PROVIDE_T {
    std::uint16_t size;
    std::uint16_t family;
};
static_assert(sizeof(M2MB_RM_PROVIDE_T) == 4);
