// How the AT commands and customer modules drive an LwM2M agent. A call checks its arguments, puts
// a request into the agent's queue and returns. The agent takes one request in each turn of 500 ms,
// and answers it once, through the callback of the handle that asked. What nobody asked for goes to
// all handles.
//
// Calls answer `m2mb::kDone` when the request is on its way, `kFailed` when the agent has no queue
// or there is no room, `kInvalid` for a handle that is not open, or one of the two below.
#pragma once

#include <cstddef>
#include <cstdint>

#include "m2m/m2mb/result/result.h"

inline constexpr int M2MB_LWM2M_NO_AGENT = -2;  // it does not run, or may not be asked that
inline constexpr int M2MB_LWM2M_BAD_ARGUMENT = 255;

struct m2mb_lwm2m_handle;

// ---- Requests

enum M2MB_LWM2M_LEVEL : std::uint8_t {
    M2MB_LWM2M_RESOURCE = 3,
    M2MB_LWM2M_RESOURCE_INSTANCE = 4,
};
struct m2mb_lwm2m_uri {
    std::uint8_t level;  // 0 where only the object or its instance counts, and in most answers
    std::uint16_t object, instance, resource, resource_instance;
};

enum M2MB_LWM2M_ENABLE_ACTION : std::uint8_t {
    M2MB_LWM2M_ENABLE = 0,
    M2MB_LWM2M_READ_ENABLE = 1,  // only tells the settings and the state
};
struct M2MB_LWM2M_SETTINGS_T {
    std::uint8_t ack_mode;   // 1: each session rings, and waits for `m2mb_lwm2m_ack`
    std::uint8_t apn_class;  // only told back; the data call follows the setting APN_CLASS
    // Both 1 to 100, else 5: how long before a message it rings, and the silence that ends a
    // session.
    std::uint8_t guard_request_seconds;
    std::uint8_t guard_release_seconds;
};
struct M2MB_LWM2M_ENABLE_REQ_T {
    M2MB_LWM2M_SETTINGS_T settings;
    std::uint8_t action;
};

inline constexpr std::uint8_t M2MB_LWM2M_ACKNOWLEDGE = 1;
struct M2MB_LWM2M_ACK_REQ_T {
    std::uint8_t action;
};

enum M2MB_LWM2M_STS_TYPE : std::uint8_t {
    M2MB_LWM2M_STS_DEFAULT_SERVER = 0,
    M2MB_LWM2M_STS_URL = 1,
    M2MB_LWM2M_STS_URL_AND_FLAG = 2,
    M2MB_LWM2M_STS_FACTORY_RESET = 5,
};
struct M2MB_LWM2M_STS_REQ_T {
    std::uint8_t type;
    const char* url;  // "coap://" or "coaps://"; it needs no terminator
    std::uint32_t url_size;
    std::uint8_t is_bootstrap_server;
    std::uint8_t default_server;  // 0, 10, 11, 12 or 20
};

enum M2MB_LWM2M_MON_MODE : std::uint8_t { M2MB_LWM2M_MON_SET = 0, M2MB_LWM2M_MON_LIST = 1 };
struct M2MB_LWM2M_MON_REQ_T {
    std::uint8_t mode;
    std::uint8_t action;  // 1 watches the object, 0 ends that
};

static_assert(sizeof(m2mb_lwm2m_uri) == 10 && sizeof(M2MB_LWM2M_ENABLE_REQ_T) == 5 &&
              sizeof(M2MB_LWM2M_MON_REQ_T) == 2);
static_assert(sizeof(M2MB_LWM2M_STS_REQ_T) == 16 &&
              offsetof(M2MB_LWM2M_STS_REQ_T, default_server) == 13);

// ---- Events. A record is good during the callback. So is what it points to, unless it says
// otherwise; nobody frees that.

enum M2MB_LWM2M_EVENT : std::uint8_t {
    M2MB_LWM2M_ENABLE_RES = 0,
    M2MB_LWM2M_DISABLE_RES = 1,  // M2MB_LWM2M_STATE_RES_T
    M2MB_LWM2M_ACK_RES = 2,      // likewise
    M2MB_LWM2M_READ_RES = 3,
    M2MB_LWM2M_WRITE_RES = 4,
    M2MB_LWM2M_EXEC_RES = 5,
    M2MB_LWM2M_SET_RES = 6,
    M2MB_LWM2M_GET_RES = 7,
    M2MB_LWM2M_GET_STAT_RES = 8,
    M2MB_LWM2M_STS_RES = 9,
    M2MB_LWM2M_MON_RES = 10,
    M2MB_LWM2M_NEW_INST_RES = 11,
    M2MB_LWM2M_GET_TYPE_RES = 12,
    // For all handles, the newest first
    M2MB_LWM2M_RING_IND = 60,
    M2MB_LWM2M_SESSION_END_IND = 61,
    M2MB_LWM2M_INFO_IND = 62,
    M2MB_LWM2M_SRV_INFO_IND = 63,
    M2MB_LWM2M_MON_INFO_IND = 64,  // m2mb_lwm2m_uri: a watched value has been written
};

// The first byte of every answer.
enum M2MB_LWM2M_RESULT : std::uint8_t {
    M2MB_LWM2M_DONE = 0,
    M2MB_LWM2M_FAILED = 1,       // in the object
    M2MB_LWM2M_NOT_ALLOWED = 4,  // in this state, mostly
    M2MB_LWM2M_REJECTED = 5,     // the buffer of a read is too small
    M2MB_LWM2M_INVALID_PARAMETER = 6,
};

enum M2MB_LWM2M_STATE : std::uint8_t {
    M2MB_LWM2M_STATE_NONE = 0,
    M2MB_LWM2M_STATE_DISABLED = 1,
    M2MB_LWM2M_STATE_ACK_WAIT = 2,
    M2MB_LWM2M_STATE_ACTIVE = 3,
    M2MB_LWM2M_STATE_IDLE = 4,
    M2MB_LWM2M_STATE_DEREG_WAIT = 5,
    M2MB_LWM2M_STATE_DEREGISTERING = 6,
    M2MB_LWM2M_STATE_MAX = 7,
};
// With its quotes; empty for a number that is no state.
constexpr const char* m2mb_lwm2m_state_text(std::uint8_t state) {
    constexpr const char* kTexts[] = {"\"DIS\"",  "\"DIS\"",  "\"WAIT\"", "\"ACTIVE\"",
                                      "\"IDLE\"", "\"WAIT\"", "\"DEREG\""};
    return state < M2MB_LWM2M_STATE_MAX ? kTexts[state] : "";
}

enum M2MB_LWM2M_CLIENT_STATE : std::uint8_t {
    M2MB_LWM2M_CLIENT_DISABLED = 0,  // of a server: deregistered
    M2MB_LWM2M_CLIENT_BOOTSTRAPPING = 1,
    M2MB_LWM2M_CLIENT_BOOTSTRAPPED = 2,
    M2MB_LWM2M_CLIENT_REGISTERING = 3,
    M2MB_LWM2M_CLIENT_REGISTERED = 4,
    M2MB_LWM2M_CLIENT_DEREGISTERING = 5,
    M2MB_LWM2M_CLIENT_SUSPENDED = 6,
};

enum M2MB_LWM2M_TYPE : std::uint8_t {
    M2MB_LWM2M_STRING = 2,  // without a terminator
    M2MB_LWM2M_INTEGER = 3,
    M2MB_LWM2M_FLOAT = 4,
    M2MB_LWM2M_BOOLEAN = 5,
    M2MB_LWM2M_OPAQUE = 6,
    M2MB_LWM2M_TIME = 7,
    M2MB_LWM2M_OBJECT_LINK = 8,
};

struct M2MB_LWM2M_ENABLE_RES_T {
    std::uint8_t result;
    std::uint8_t state;
    M2MB_LWM2M_SETTINGS_T settings;  // this and the text only after M2MB_LWM2M_READ_ENABLE
    char state_text[10];
};
struct M2MB_LWM2M_STATE_RES_T {
    std::uint8_t result;
    std::uint8_t state;
};
struct M2MB_LWM2M_READ_RES_T {
    std::uint8_t result;
    m2mb_lwm2m_uri uri;
    void* buffer;  // the caller's
    std::uint32_t length;
    std::uint8_t type;
};
struct M2MB_LWM2M_WRITE_RES_T {
    std::uint8_t result;
    m2mb_lwm2m_uri uri;
    const void* data;  // good until the agent's next answer of this kind
    std::uint16_t length;
    std::uint8_t has_reached_object;
};
struct M2MB_LWM2M_EXEC_RES_T {
    std::uint8_t result;
    m2mb_lwm2m_uri uri;
};
struct M2MB_LWM2M_SET_RES_T {
    std::uint8_t result;
    const void* data;  // good until the agent's next answer of this kind
    std::uint16_t length;
    m2mb_lwm2m_uri uri;
};
struct M2MB_LWM2M_GET_RES_T {
    std::uint8_t result;
    m2mb_lwm2m_uri uri;
    void* buffer;  // the caller's
    std::uint16_t length;
};
struct M2MB_LWM2M_GET_STAT_RES_T {
    std::uint8_t result;
    std::uint8_t state;
    std::uint8_t client_state;
    std::uint32_t zeros[2];
};
struct M2MB_LWM2M_STS_RES_T {
    std::uint8_t result;
};
struct M2MB_LWM2M_NEW_INST_RES_T {
    std::uint8_t result;
};
inline constexpr std::size_t M2MB_LWM2M_MON_ENTRIES = 7;  // six objects, and the end
struct M2MB_LWM2M_MON_RES_T {
    std::uint8_t result;
    std::uint8_t mode;
    // After M2MB_LWM2M_MON_LIST: what the asker's module watches, or the firmware, and object 0 at
    // the end. In the firmware it is the asker's, for `m2mb_os_free`. A customer module gets a
    // copy, which it does not free.
    m2mb_lwm2m_uri* list;
    std::uint32_t zero;
};
struct M2MB_LWM2M_GET_TYPE_RES_T {
    std::uint8_t result;
    m2mb_lwm2m_uri uri;
    std::uint8_t type;
};

enum M2MB_LWM2M_RING : std::uint8_t {
    M2MB_LWM2M_RING_BOOTSTRAP = 0,
    M2MB_LWM2M_RING_REGISTER = 1,
    M2MB_LWM2M_RING_REGISTER_AGAIN = 2,
    M2MB_LWM2M_RING_UPDATE = 3,
    M2MB_LWM2M_RING_SMS = 4,
    M2MB_LWM2M_RING_NOTIFY = 5,
    M2MB_LWM2M_RING_DEREGISTER = 6,
};
struct M2MB_LWM2M_RING_IND_T {
    std::uint8_t type;
    std::uint8_t apn_class;
    std::uint8_t zeros[6];
};
struct M2MB_LWM2M_SESSION_END_IND_T {
    std::uint8_t value;
    std::uint8_t state;
};
enum M2MB_LWM2M_INFO : std::uint8_t {
    M2MB_LWM2M_INFO_FOTA_REBOOT = 0,    // payload: the delay, 32 bits
    M2MB_LWM2M_INFO_DEVICE_REBOOT = 1,  // likewise
    M2MB_LWM2M_INFO_EXECUTED = 2,       // payload: m2mb_lwm2m_uri
};
struct M2MB_LWM2M_INFO_IND_T {
    std::uint8_t type;
    const void* payload;  // may be null
    std::uint32_t length;
};
struct M2MB_LWM2M_SRV_INFO_IND_T {
    std::uint8_t state;  // M2MB_LWM2M_CLIENT_STATE
    std::uint16_t short_server_id;
    std::uint32_t zeros[2];
};

static_assert(sizeof(M2MB_LWM2M_ENABLE_RES_T) == 16 && sizeof(M2MB_LWM2M_STATE_RES_T) == 2 &&
              sizeof(M2MB_LWM2M_READ_RES_T) == 24 && sizeof(M2MB_LWM2M_WRITE_RES_T) == 20 &&
              sizeof(M2MB_LWM2M_EXEC_RES_T) == 12 && sizeof(M2MB_LWM2M_SET_RES_T) == 20 &&
              sizeof(M2MB_LWM2M_GET_RES_T) == 20 && sizeof(M2MB_LWM2M_GET_STAT_RES_T) == 12 &&
              sizeof(M2MB_LWM2M_MON_RES_T) == 12 && sizeof(M2MB_LWM2M_GET_TYPE_RES_T) == 14 &&
              sizeof(M2MB_LWM2M_RING_IND_T) == 8 && sizeof(M2MB_LWM2M_INFO_IND_T) == 12 &&
              sizeof(M2MB_LWM2M_SRV_INFO_IND_T) == 12);

// In the firmware it runs in the agent's task: it must neither wait long nor ask the agent.
using M2MB_LWM2M_CALLBACK = void (*)(m2mb_lwm2m_handle* handle, std::uint32_t event,
                                     std::uint16_t size, const void* record, void* user_data);

// ---- Handles

int m2mb_lwm2m_init(m2mb_lwm2m_handle** out, M2MB_LWM2M_CALLBACK callback, void* user_data);
// What it has asked is still done, but nothing is written into its buffers and nobody is called.
int m2mb_lwm2m_deinit(m2mb_lwm2m_handle* handle);
// The same for what has been asked so far, and the handle goes on.
int m2mb_lwm2m_give_up(m2mb_lwm2m_handle* handle);

// Not in customer modules, whose handles stay with agent 0. The first chooses the agent for the
// session and the host's values, the second (0 to 3) that for resources, servers and instances.
int m2mb_lwm2m_change_agent_id(m2mb_lwm2m_handle* handle, std::uint8_t agent);
int m2mb_lwm2m_agent_config(m2mb_lwm2m_handle* handle, std::uint8_t agent);

// ---- The session. These answer `kInvalid` for a record that is null or names no action.

int m2mb_lwm2m_enable(m2mb_lwm2m_handle* handle, const M2MB_LWM2M_ENABLE_REQ_T* request);
int m2mb_lwm2m_disable(m2mb_lwm2m_handle* handle);
int m2mb_lwm2m_ack(m2mb_lwm2m_handle* handle, const M2MB_LWM2M_ACK_REQ_T* request);
int m2mb_lwm2m_get_stat(m2mb_lwm2m_handle* handle);

// ---- Resources. Data is copied; a buffer is in use until the answer or the handle's end.

int m2mb_lwm2m_read(m2mb_lwm2m_handle* handle, const m2mb_lwm2m_uri* uri, void* buffer,
                    std::uint16_t size);
int m2mb_lwm2m_write(m2mb_lwm2m_handle* handle, const m2mb_lwm2m_uri* uri, const void* data,
                     std::uint16_t size);
int m2mb_lwm2m_exec(m2mb_lwm2m_handle* handle, const m2mb_lwm2m_uri* uri);
// Not in customer modules.
int m2mb_lwm2m_get_resource_type(m2mb_lwm2m_handle* handle, const m2mb_lwm2m_uri* uri,
                                 std::uint16_t* type);

// The values that the host keeps for the agent. These four need it enabled.
int m2mb_lwm2m_set(m2mb_lwm2m_handle* handle, const m2mb_lwm2m_uri* uri, const void* data,
                   std::uint16_t size);
int m2mb_lwm2m_get(m2mb_lwm2m_handle* handle, const m2mb_lwm2m_uri* uri, void* buffer,
                   std::uint16_t size);
int m2mb_lwm2m_mon(m2mb_lwm2m_handle* handle, const m2mb_lwm2m_uri* uri,
                   const M2MB_LWM2M_MON_REQ_T* request);
int m2mb_lwm2m_newinst(m2mb_lwm2m_handle* handle, const m2mb_lwm2m_uri* uri,
                       const std::uint16_t* agent);

// Chooses the server for the agent's next start, and drops what it has stored of the present ones.
int m2mb_lwm2m_sts(m2mb_lwm2m_handle* handle, const M2MB_LWM2M_STS_REQ_T* request);
