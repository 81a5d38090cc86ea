// What passes between the client and its applications. Customer modules see these layouts.
#pragma once

#include <cstddef>
#include <cstdint>

#include "dataservices/iot_app/lwm2m/engine/object.h"

enum lwm2m_attribute : std::uint8_t {
    LWM2M_ATTRIBUTE_PMIN = 1,
    LWM2M_ATTRIBUTE_PMAX = 2,
    LWM2M_ATTRIBUTE_GT = 4,
    LWM2M_ATTRIBUTE_LT = 8,
    LWM2M_ATTRIBUTE_ST = 16,
};

// When an observation notifies.
struct lwm2m_attributes {
    bool has(std::uint8_t attributes) const { return (set & attributes) != 0; }  // any of them

    std::uint8_t set, clear;  // bits of `lwm2m_attribute`
    std::uint32_t pmin, pmax;
    alignas(8) double greater_than;
    double less_than;
    double step;
};
static_assert(sizeof(lwm2m_attributes) == 40);

// The same for applications, with the path.
struct lwm2m_write_attributes {
    std::uint8_t obj_mask;
    std::uint16_t object_id, instance_id, resource_id, resource_instance_id;
    std::uint8_t set, clear;
    alignas(8) std::uint32_t pmin;
    std::uint32_t pmax;
    double greater_than;
    double less_than;
    std::uint8_t unused[8];
    double step;
    lwm2m_write_attributes* next;  // in an application's own list
};
static_assert(sizeof(lwm2m_write_attributes) == 64 && offsetof(lwm2m_write_attributes, step) == 48);

enum lwm2m_message_type : std::uint8_t {
    LWM2M_MSG_READ = 1,
    LWM2M_MSG_WRITE = 2,
    LWM2M_MSG_PARTIAL_WRITE = 3,
    LWM2M_MSG_WRITE_ATTRIBUTES = 4,
    LWM2M_MSG_DISCOVER = 5,
    LWM2M_MSG_EXECUTE = 6,
    LWM2M_MSG_DELETE = 7,
    LWM2M_MSG_OBSERVE = 8,
    LWM2M_MSG_CANCEL_OBSERVE = 9,
    LWM2M_MSG_ACKNOWLEDGEMENT = 10,
    LWM2M_MSG_EVENT = 11,
    LWM2M_MSG_CREATE = 12,
    LWM2M_MSG_DELETE_ALL = 13,
};

enum lwm2m_event : std::uint8_t {
    LWM2M_EVENT_INITIAL = 0,
    LWM2M_EVENT_BOOTSTRAP_REQUIRED = 1,
    LWM2M_EVENT_BOOTSTRAP_COMPLETED = 2,
    LWM2M_EVENT_BOOTSTRAP_FAILED = 3,
    LWM2M_EVENT_REGISTERED = 4,
    LWM2M_EVENT_REGISTRATION_FAILED = 5,
    LWM2M_EVENT_REBOOT = 6,
    LWM2M_EVENT_FACTORY_RESET = 7,
    LWM2M_EVENT_REBOOTSTRAP = 8,
    LWM2M_EVENT_MESSAGE_LOST = 9,
    LWM2M_EVENT_ACKNOWLEDGED = 10,
    LWM2M_EVENT_SLEEP = 11,
    LWM2M_EVENT_AWAKE = 12,
    LWM2M_EVENT_RESTART = 13,
    LWM2M_EVENT_LIFETIME_CHANGED = 14,
    LWM2M_EVENT_UPDATED = 15,
    LWM2M_EVENT_BOOTSTRAP_STARTS = 16,
};

// An earlier application has notified, too. The numbers go on: a server drops what seems older.
inline constexpr std::uint8_t LWM2M_OBSERVE_GOES_ON = 1;

struct lwm2m_info {
    std::uint8_t msg_type;
    alignas(2) std::uint8_t obj_mask;  // which ids count: the low four of `lwm2m_uri_flag`
    std::uint16_t object_id, instance_id, resource_id, resource_instance_id;
    std::uint8_t msg_id_len;
    std::uint8_t msg_id[10];  // the request's token, then the short server id
    std::uint16_t coap_message_id;
    std::uint16_t content_format;
    std::uint32_t payload_length;
    std::uint8_t* payload;
    lwm2m_write_attributes* attributes;
    std::uint8_t event;  // or with LWM2M_MSG_OBSERVE 0 or LWM2M_OBSERVE_GOES_ON
};
static_assert(sizeof(lwm2m_info) == 44 && offsetof(lwm2m_info, coap_message_id) == 24);

// Values as a tree of lists, in the form of the second generation.
struct lwm2m_resource_info {
    lwm2m_resource_info* next;
    std::uint16_t id;
    lwm2m_value_type type;
    alignas(8) decltype(lwm2m_value::value) value;
    std::uint8_t block1_more;  // as in `lwm2m_value`
    std::uint32_t block1_number;
    std::uint16_t block1_size;
    std::uint32_t block1_offset;
    std::uint32_t size1;
};
static_assert(sizeof(lwm2m_resource_info) == 40 && offsetof(lwm2m_resource_info, value) == 8);

struct lwm2m_instance_info {
    lwm2m_instance_info* next;
    std::uint16_t id;
    std::uint16_t resource_count;
    lwm2m_resource_info* resources;
};

struct lwm2m_data {
    lwm2m_data* next;
    std::uint16_t id;
    std::uint16_t instance_count;
    lwm2m_instance_info* instances;
};
static_assert(sizeof(lwm2m_instance_info) == 12 && sizeof(lwm2m_data) == 12);

enum lwm2m_result : int {
    LWM2M_OK = 0,
    LWM2M_FAILED = -1,
    LWM2M_BAD_PARAMETER = -2,
    LWM2M_NO_MEMORY = -3,
    LWM2M_UNKNOWN = -7,  // a handle, an object or a server
    LWM2M_UNSUPPORTED = -8,
    LWM2M_EXISTS = -12,
    LWM2M_WRONG_STATE = -13,  // also: the client does not run
    LWM2M_REMOVED = -14,      // the operation
};

enum lwm2m_config_type : std::uint8_t {
    LWM2M_CONFIG_ACCOUNTS = 3,
    LWM2M_CONFIG_START = 4,
    LWM2M_CONFIG_RESTART = 5,
    LWM2M_CONFIG_DEREGISTER = 6,  // and restart
    LWM2M_CONFIG_FACTORY_RESET = 7,
};

struct lwm2m_config_data {
    std::uint32_t unused;
    std::uint8_t type;          // `lwm2m_config_type`
    const lwm2m_data* objects;  // of the accounts: 0, 1, 2 and 11
};
static_assert(sizeof(lwm2m_config_data) == 12);

// Tells all applications. 0, also while nobody serves them; else what the delivery answers.
int lwm2m_notify_state(lwm2m_event event);

namespace lwm2m_client {

int tell_applications(lwm2m_info* message);  // likewise

// An object's `app_get`, by way of its `read`. `flags` are `lwm2m_uri_flag`s; `ids` has the
// instance in its low half and the resource in the high one. `result` comes with its instance node,
// whose resources are replaced by what was read. A whole object is refused. 0 or -1.
lwm2m_app_get_callback get_for_application;

// What an `app_set` is to set; it borrows the request's bytes. False when the request names
// nothing.
[[nodiscard]] bool value_to_set(const lwm2m_data* request, std::uint16_t* instance_id,
                                lwm2m_value* value);

// For the applications that observe the resource; whether one has taken it. They may change the
// object, or delete the instance.
bool hand_to_observers(std::uint16_t object_id, std::uint16_t instance_id,
                       const lwm2m_value& value);

// The same value in the other record. They share its bytes and children.
lwm2m_value as_value(const lwm2m_resource_info& resource);
lwm2m_resource_info as_resource(const lwm2m_value& value);

void free_resources(lwm2m_resource_info* list);  // with their values, in the client's heap
void free_data(lwm2m_data* list);                // and all below it

}  // namespace lwm2m_client
