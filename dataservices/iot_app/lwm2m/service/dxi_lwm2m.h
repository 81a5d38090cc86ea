// Applications of the platform's LwM2M client, in the firmware and in customer modules (`m2m/sdk`
// has the same calls). docs/lwm2m-applications.md tells how to use them.
//
//     dxi_Net_LWM2M_Register_App_Cb(&handle, nullptr, on_message);
//     region.offer(handle, net::kRegionLwm2m);  // a module: what it is given lies in this pool
//     dxi_Net_LWM2M_Create_Object_Instance_new(handle, &object);
//
// The calls answer an `lwm2m_result`. Their results are the caller's: a module frees each block in
// its pool, the firmware in the heap. So does a module with what its callbacks get.
//
// Callbacks of the firmware run WITH the client's locks, in any thread, and only borrow what they
// get. They must not wait. The client pauses 100 ms after each callback.
//
// A restart of the client (events 7 and 13) ends every registration.
#pragma once

#include <cstddef>
#include <cstdint>

#include "core/kernel/dxi/ids.h"
#include "dataservices/iot_app/lwm2m/engine/applications.h"

enum : std::uint32_t {
    kDxiLwm2mRegister = dxi::kLwm2mIds.first,
    kDxiLwm2mRegisterWithCallback,  // and the module's dispatcher
    kDxiLwm2mDeregister,
    kDxiLwm2mObserve,  // and the module's dispatcher
    kDxiLwm2mCancelObserve,
    kDxiLwm2mCreate,
    kDxiLwm2mDelete,
    kDxiLwm2mGet,
    kDxiLwm2mSet,
    kDxiLwm2mSendMessage,
    kDxiLwm2mEncodeAppPayload,  // these two are removed
    kDxiLwm2mDecodeAppPayload,
    kDxiLwm2mWakeup,
    kDxiLwm2mConfigBootstrapInfo,
    kDxiLwm2mGetDefaultPeriods,
    kDxiLwm2mSetLifetime,
    kDxiLwm2mGetLifetime,
    kDxiLwm2mEncodeData,
    kDxiLwm2mDecodeData,

    kDxiLwm2mObserveNew = dxi::kMoreLwm2mIds.first,  // and the module's dispatcher
    kDxiLwm2mCancelObserveNew,
    kDxiLwm2mCreateNew,
    kDxiLwm2mDeleteNew,
    kDxiLwm2mGetNew,
    kDxiLwm2mSetNew,
};
static_assert(kDxiLwm2mDecodeData == 66325 && kDxiLwm2mSetNew == 66343);

using lwm2m_handle = std::uint32_t;  // random; 0 is none

inline constexpr std::uint16_t kLwm2mContentJson = 11543;
inline constexpr std::uint32_t kLwm2mLongestPayload = 1120;  // what a datagram has room for

// A list of paths. Of `mask`, only `LWM2M_URI_INSTANCE` and `LWM2M_URI_RESOURCE` count.
template <class Id>
struct lwm2m_id_node {
    const lwm2m_id_node* next;
    std::uint8_t mask;
    std::uint16_t object_id;
    Id instance_id, resource_id;
};
template <class Id>
struct lwm2m_id_list {
    Id count;
    const lwm2m_id_node<Id>* ids;
};
using lwm2m_id_info = lwm2m_id_node<std::uint16_t>;
using lwm2m_observe_info = lwm2m_id_list<std::uint16_t>;

// ---- The first generation has eight bits for instances, counts and the resources of paths

using lwm2m_id_info_v1 = lwm2m_id_node<std::uint8_t>;
using lwm2m_observe_info_v1 = lwm2m_id_list<std::uint8_t>;
static_assert(offsetof(lwm2m_id_info_v1, resource_id) == 9 &&
              offsetof(lwm2m_id_info, resource_id) == 10);

struct lwm2m_instance_info_v1 {
    lwm2m_instance_info_v1* next;
    std::uint8_t id;
    std::uint8_t resource_count;
    lwm2m_resource_info* resources;
};

struct lwm2m_data_v1 {
    lwm2m_data_v1* next;
    std::uint16_t id;
    std::uint8_t instance_count;
    lwm2m_instance_info_v1* instances;
};
static_assert(sizeof(lwm2m_instance_info_v1) == 12 && sizeof(lwm2m_data_v1) == 12);

// ---- Messages

struct lwm2m_obj_info {
    std::uint8_t obj_mask;  // the low four of `lwm2m_uri_flag`
    std::uint16_t object_id, instance_id, resource_id, resource_instance_id;
};

enum lwm2m_app_message_type : std::uint8_t {
    LWM2M_APP_RESPONSE = 1,
    LWM2M_APP_NOTIFICATION = 2,
    LWM2M_APP_CREATED = 3,  // a response that names the new instance
};

struct lwm2m_app_data {
    std::uint8_t msg_type;
    alignas(2) std::uint8_t obj_mask;
    std::uint16_t object_id, instance_id, resource_id, resource_instance_id;
    std::uint8_t code;  // `coap::Code`
    // Message type 10 or event 9 then tells how it went. No event tells the loss of a notification
    // while a later one of the same path is on its way to the same observer.
    std::uint8_t is_confirmable;
    std::uint8_t msg_id_len;  // as they came in the request's `lwm2m_info`
    std::uint8_t msg_id[10];
    std::uint32_t observe_number;
    std::uint16_t coap_message_id;  // gets that of a notification that is not confirmable
    std::uint16_t content_format;   // these three count with 2.05
    std::uint32_t payload_length;
    const std::uint8_t* payload;
};
static_assert(sizeof(lwm2m_app_data) == 44 && offsetof(lwm2m_app_data, observe_number) == 28);

// 0 is success.
using lwm2m_app_callback = int (*)(lwm2m_handle handle, lwm2m_info* message, void* user_data);
using lwm2m_observe_callback_v1 = int (*)(lwm2m_handle handle, lwm2m_data_v1* data);
// `status` is not the callback's to free.
using lwm2m_observe_callback = void (*)(lwm2m_handle handle, const lwm2m_data* data, int* status);

// ---- Registration

int dxi_Net_LWM2M_Register_App(lwm2m_handle* out);
int dxi_Net_LWM2M_Register_App_Cb(lwm2m_handle* out, void* user_data, lwm2m_app_callback callback);
int dxi_Net_LWM2M_DeRegister_App(lwm2m_handle handle);  // deletes the instances that it has created

// ---- Objects. Each call takes one instance; a set, one resource.

// Of an object of its own, whose requests then go to its callback; or of 9, 10, 11 or 15. The
// firmware may also name 5.
int dxi_Net_LWM2M_Create_Object_Instance(lwm2m_handle handle, const lwm2m_data_v1* data);
int dxi_Net_LWM2M_Create_Object_Instance_new(lwm2m_handle handle, const lwm2m_data* data);
int dxi_Net_LWM2M_Delete_Object_Instance(lwm2m_handle handle, const lwm2m_observe_info_v1* paths);
int dxi_Net_LWM2M_Delete_Object_Instance_new(lwm2m_handle handle, const lwm2m_observe_info* paths);

// Of the client's objects.
int dxi_Net_LWM2M_Get(lwm2m_handle handle, const lwm2m_observe_info_v1* paths, lwm2m_data_v1** out);
int dxi_Net_LWM2M_Get_new(lwm2m_handle handle, const lwm2m_observe_info* paths, lwm2m_data** out);
int dxi_Net_LWM2M_Set(lwm2m_handle handle, const lwm2m_data_v1* data);
int dxi_Net_LWM2M_Set_new(lwm2m_handle handle, const lwm2m_data* data);

// What servers write to, or execute on, exactly these resources. Only the observations of the
// generation that was used last are served.
int dxi_Net_LWM2M_Observe(lwm2m_handle handle, lwm2m_observe_callback_v1 callback,
                          const lwm2m_observe_info_v1* paths);
int dxi_Net_LWM2M_Observe_new(lwm2m_handle handle, lwm2m_observe_callback callback,
                              const lwm2m_observe_info* paths);
int dxi_Net_LWM2M_Cancel_Observe(lwm2m_handle handle, const lwm2m_observe_info_v1* paths);
int dxi_Net_LWM2M_Cancel_Observe_new(lwm2m_handle handle, const lwm2m_observe_info* paths);

// ---- Answering servers

// Text and opaque turn into TLV unless the path is one plain resource. An answer for an instance or
// object is then called so by itself; one for a resource of several values has to name 11542.
// `attributes` count for the link format, and may be null.
int dxi_Net_LWM2M_Encode_Data(lwm2m_handle handle, const lwm2m_obj_info* path,
                              const lwm2m_value* values, std::uint32_t count,
                              const lwm2m_write_attributes* attributes, std::uint16_t format,
                              std::uint8_t** payload, std::uint32_t* length);
int dxi_Net_LWM2M_Decode_Data(lwm2m_handle handle, const lwm2m_obj_info* path,
                              const std::uint8_t* payload, std::uint32_t length,
                              std::uint16_t format, lwm2m_value** values, std::uint32_t* count);
// -13 while the client sleeps: wake it, and wait for event 12.
int dxi_Net_LWM2M_Send_Message(lwm2m_handle handle, lwm2m_app_data* message);
int dxi_Net_LWM2M_Wakeup(lwm2m_handle handle, const std::uint8_t* msg_id, std::uint8_t msg_id_len);

// ---- Servers. With one server `url` may be null.

int dxi_Net_LWM2M_Get_Default_Pmin_Pmax(lwm2m_handle handle, std::uint16_t short_id,
                                        std::uint32_t* pmin, std::uint32_t* pmax);
int dxi_Net_LWM2M_Set_Server_Lifetime(lwm2m_handle handle, const char* url, std::uint32_t seconds);
int dxi_Net_LWM2M_Get_Server_Lifetime(lwm2m_handle handle, const char* url, std::uint32_t* seconds);
// Only with STARTUP_MODE=1.
int dxi_Net_LWM2M_Config_Bootstrap_Info(lwm2m_handle handle, const lwm2m_config_data* request);
