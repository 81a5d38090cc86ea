// Applications of the platform's LwM2M client.
#include "dataservices/iot_app/lwm2m/service/dxi_lwm2m.h"

#include "m2m/sdk/library/module.h"

using module::request;

namespace {

void dispatch_message(lwm2m_app_callback callback, lwm2m_handle handle, lwm2m_info* message,
                      void* user_data) {
    callback(handle, message, user_data);
}

void dispatch_change_v1(lwm2m_observe_callback_v1 callback, lwm2m_handle handle,
                        lwm2m_data_v1* data) {
    callback(handle, data);
}

void dispatch_change(lwm2m_observe_callback callback, lwm2m_handle handle, const lwm2m_data* data,
                     int* status) {
    callback(handle, data, status);
}

}  // namespace

int dxi_Net_LWM2M_Register_App(lwm2m_handle* out) { return request(kDxiLwm2mRegister, out); }

int dxi_Net_LWM2M_Register_App_Cb(lwm2m_handle* out, void* user_data, lwm2m_app_callback callback) {
    return request(kDxiLwm2mRegisterWithCallback, out, user_data, callback, dispatch_message);
}

int dxi_Net_LWM2M_DeRegister_App(lwm2m_handle handle) {
    return request(kDxiLwm2mDeregister, handle);
}

int dxi_Net_LWM2M_Create_Object_Instance(lwm2m_handle handle, const lwm2m_data_v1* data) {
    return request(kDxiLwm2mCreate, handle, data);
}

int dxi_Net_LWM2M_Create_Object_Instance_new(lwm2m_handle handle, const lwm2m_data* data) {
    return request(kDxiLwm2mCreateNew, handle, data);
}

int dxi_Net_LWM2M_Delete_Object_Instance(lwm2m_handle handle, const lwm2m_observe_info_v1* paths) {
    return request(kDxiLwm2mDelete, handle, paths);
}

int dxi_Net_LWM2M_Delete_Object_Instance_new(lwm2m_handle handle, const lwm2m_observe_info* paths) {
    return request(kDxiLwm2mDeleteNew, handle, paths);
}

int dxi_Net_LWM2M_Get(lwm2m_handle handle, const lwm2m_observe_info_v1* paths,
                      lwm2m_data_v1** out) {
    return request(kDxiLwm2mGet, handle, paths, out);
}

int dxi_Net_LWM2M_Get_new(lwm2m_handle handle, const lwm2m_observe_info* paths, lwm2m_data** out) {
    return request(kDxiLwm2mGetNew, handle, paths, out);
}

int dxi_Net_LWM2M_Set(lwm2m_handle handle, const lwm2m_data_v1* data) {
    return request(kDxiLwm2mSet, handle, data);
}

int dxi_Net_LWM2M_Set_new(lwm2m_handle handle, const lwm2m_data* data) {
    return request(kDxiLwm2mSetNew, handle, data);
}

int dxi_Net_LWM2M_Observe(lwm2m_handle handle, lwm2m_observe_callback_v1 callback,
                          const lwm2m_observe_info_v1* paths) {
    return request(kDxiLwm2mObserve, handle, callback, paths, dispatch_change_v1);
}

int dxi_Net_LWM2M_Observe_new(lwm2m_handle handle, lwm2m_observe_callback callback,
                              const lwm2m_observe_info* paths) {
    return request(kDxiLwm2mObserveNew, handle, callback, paths, dispatch_change);
}

int dxi_Net_LWM2M_Cancel_Observe(lwm2m_handle handle, const lwm2m_observe_info_v1* paths) {
    return request(kDxiLwm2mCancelObserve, handle, paths);
}

int dxi_Net_LWM2M_Cancel_Observe_new(lwm2m_handle handle, const lwm2m_observe_info* paths) {
    return request(kDxiLwm2mCancelObserveNew, handle, paths);
}

int dxi_Net_LWM2M_Encode_Data(lwm2m_handle handle, const lwm2m_obj_info* path,
                              const lwm2m_value* values, std::uint32_t count,
                              const lwm2m_write_attributes* attributes, std::uint16_t format,
                              std::uint8_t** payload, std::uint32_t* length) {
    return request(kDxiLwm2mEncodeData, handle, path, values, count, attributes, format, payload,
                   length);
}

int dxi_Net_LWM2M_Decode_Data(lwm2m_handle handle, const lwm2m_obj_info* path,
                              const std::uint8_t* payload, std::uint32_t length,
                              std::uint16_t format, lwm2m_value** values, std::uint32_t* count) {
    return request(kDxiLwm2mDecodeData, handle, path, payload, length, format, values, count);
}

int dxi_Net_LWM2M_Send_Message(lwm2m_handle handle, lwm2m_app_data* message) {
    return request(kDxiLwm2mSendMessage, handle, message);
}

int dxi_Net_LWM2M_Wakeup(lwm2m_handle handle, const std::uint8_t* msg_id, std::uint8_t msg_id_len) {
    return request(kDxiLwm2mWakeup, handle, msg_id, msg_id_len);
}

int dxi_Net_LWM2M_Get_Default_Pmin_Pmax(lwm2m_handle handle, std::uint16_t short_id,
                                        std::uint32_t* pmin, std::uint32_t* pmax) {
    return request(kDxiLwm2mGetDefaultPeriods, handle, short_id, pmin, pmax);
}

int dxi_Net_LWM2M_Set_Server_Lifetime(lwm2m_handle handle, const char* url, std::uint32_t seconds) {
    return request(kDxiLwm2mSetLifetime, handle, url, seconds);
}

int dxi_Net_LWM2M_Get_Server_Lifetime(lwm2m_handle handle, const char* url,
                                      std::uint32_t* seconds) {
    return request(kDxiLwm2mGetLifetime, handle, url, seconds);
}

int dxi_Net_LWM2M_Config_Bootstrap_Info(lwm2m_handle handle, const lwm2m_config_data* order) {
    return request(kDxiLwm2mConfigBootstrapInfo, handle, order);
}
