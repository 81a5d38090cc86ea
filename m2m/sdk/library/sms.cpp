#include "m2m/m2mb/sms/sms.h"

#include <cstdarg>

#include "m2m/m2mb/sms/family/records.h"
#include "m2m/sdk/library/listening.h"

using module::about;

struct M2MB_SMS_T : module::Listening<M2MB_SMS_CALLBACK> {};

namespace {

template <typename Request>
int ask(std::uint32_t subfunction, const Request& request) {
    return module::ask(M2MB_FAMILY_SMS, subfunction, request, 0).byte;
}

void on_event(std::uint32_t handle, const M2MB_RM_IND_T& event) {
    auto* sms = reinterpret_cast<M2MB_SMS_T*>(handle);
    sms->callback(sms, event.event, event.data_size, event.data, sms->user_data);
}

int conf_set(M2MB_SMS_T* handle, std::uint8_t action, std::uint32_t value) {
    if (value > UINT8_MAX) return m2mb::kFailed;
    M2MB_SMS_CONF_SET_T request{about(handle), action, {}};
    request.values[action / 2] = static_cast<std::uint8_t>(value);
    return ask(M2MB_SMS_REQ_CONF_SET, request);
}

int conf_get(M2MB_SMS_T* handle, std::uint8_t action, std::uint8_t* out) {
    M2MB_SMS_CONF_GET_T request{about(handle), {}};
    request.settings[0].action = action;
    request.settings[action / 2].out = out;
    return ask(M2MB_SMS_REQ_CONF_GET, request);
}

}  // namespace

int m2mb_sms_init(M2MB_SMS_T** out, M2MB_SMS_CALLBACK callback, void* user_data) {
    return module::open_listening(out, callback, user_data, on_event, [=](M2MB_REQUEST_T request) {
        return callback != nullptr ? ask(M2MB_SMS_REQ_INIT, request) : m2mb::kFailed;
    });
}
int m2mb_sms_deinit(M2MB_SMS_T* handle) {
    return module::close_listening(handle, ask(M2MB_SMS_REQ_DEINIT, about(handle)));
}

int m2mb_sms_conf(M2MB_SMS_T* handle, std::uint32_t, std::uint32_t action, ...) {
    if (action / 2 >= M2MB_SMS_SETTINGS) return m2mb::kFailed;
    std::va_list arguments;
    va_start(arguments, action);
    const int result = action % 2 == 0 ? conf_set(handle, action, va_arg(arguments, std::uint32_t))
                                       : conf_get(handle, action, va_arg(arguments, std::uint8_t*));
    va_end(arguments);
    return result;
}
int m2mb_sms_enable_ind(M2MB_SMS_T* handle, std::uint8_t event, std::uint8_t enable) {
    return ask(M2MB_SMS_REQ_ENABLE_IND, M2MB_SMS_ENABLE_T{about(handle), event, enable});
}
int m2mb_sms_set_storage(M2MB_SMS_T* handle, std::uint8_t storage) {
    return ask(M2MB_SMS_REQ_SET_STORAGE, M2MB_SMS_CHOICE_T{about(handle), storage});
}

int m2mb_sms_send(M2MB_SMS_T* handle, std::uint16_t length, const std::uint8_t* pdu) {
    return ask(M2MB_SMS_REQ_SEND, M2MB_SMS_PDU_T{about(handle), length, pdu});
}
int m2mb_sms_write(M2MB_SMS_T* handle, std::uint16_t length, const std::uint8_t* pdu) {
    return ask(M2MB_SMS_REQ_WRITE, M2MB_SMS_PDU_T{about(handle), length, pdu});
}
int m2mb_sms_send_from_mem(M2MB_SMS_T* handle, std::uint32_t index) {
    return ask(M2MB_SMS_REQ_SEND_FROM_MEM, M2MB_SMS_PLACE_T{about(handle), index});
}
int m2mb_sms_ack(M2MB_SMS_T* handle, std::uint8_t success, std::uint32_t transaction,
                 std::uint32_t cause1, std::uint32_t cause2) {
    return ask(M2MB_SMS_REQ_ACK,
               M2MB_SMS_ACK_T{about(handle), success, transaction, cause1, cause2});
}
int m2mb_sms_read(M2MB_SMS_T* handle, std::uint32_t index) {
    return ask(M2MB_SMS_REQ_READ, M2MB_SMS_PLACE_T{about(handle), index});
}
int m2mb_sms_delete(M2MB_SMS_T* handle, std::uint32_t index) {
    return ask(M2MB_SMS_REQ_DELETE, M2MB_SMS_PLACE_T{about(handle), index});
}
int m2mb_sms_set_tag(M2MB_SMS_T* handle, std::uint32_t index, std::uint8_t tag) {
    return ask(M2MB_SMS_REQ_SET_TAG, M2MB_SMS_SET_TAG_T{about(handle), index, tag});
}
int m2mb_sms_set_sca(M2MB_SMS_T* handle, const char* address) {
    return ask(M2MB_SMS_REQ_SET_SCA, M2MB_SMS_SET_SCA_T{about(handle), 0, address});
}
int m2mb_sms_get_sca(M2MB_SMS_T* handle) { return ask(M2MB_SMS_REQ_GET_SCA, about(handle)); }
int m2mb_sms_get_storage_stat(M2MB_SMS_T* handle) {
    return ask(M2MB_SMS_REQ_STORAGE_STAT, about(handle));
}
int m2mb_sms_get_storage_indexes(M2MB_SMS_T* handle, std::uint8_t tag) {
    return ask(M2MB_SMS_REQ_STORAGE_INDEXES, M2MB_SMS_CHOICE_T{about(handle), tag});
}

int m2mb_sms_set_route(M2MB_SMS_T* handle, std::uint8_t message_class, std::uint8_t storage,
                       std::uint8_t action) {
    return ask(M2MB_SMS_REQ_SET_ROUTE,
               M2MB_SMS_SET_ROUTE_T{about(handle), message_class, storage, action});
}
int m2mb_sms_get_route(M2MB_SMS_T* handle, std::uint8_t message_class, std::uint8_t* storage,
                       std::uint8_t* action) {
    return ask(M2MB_SMS_REQ_GET_ROUTE,
               M2MB_SMS_GET_ROUTE_T{about(handle), message_class, storage, 0, action});
}
