#include <cstdarg>

#include "m2m/m2mb/net/family/records.h"
#include "m2m/m2mb/net/net.h"
#include "m2m/sdk/library/listening.h"

using module::about;

struct M2MB_NET_T : module::Listening<M2MB_NET_CALLBACK> {};

namespace {

template <typename Request>
int ask(std::uint32_t subfunction, const Request& request) {
    return module::ask(M2MB_FAMILY_NET, subfunction, request, 0).byte;
}

void on_event(std::uint32_t handle, const M2MB_RM_IND_T& event) {
    auto* net = reinterpret_cast<M2MB_NET_T*>(handle);
    net->callback(net, event.event, event.data_size, event.data, net->user_data);
}

}  // namespace

int m2mb_net_init(M2MB_NET_T** out, M2MB_NET_CALLBACK callback, void* user_data) {
    return module::open_listening(out, callback, user_data, on_event, [=](M2MB_REQUEST_T request) {
        return callback != nullptr ? ask(M2MB_NET_REQ_INIT, request) : m2mb::kFailed;
    });
}
int m2mb_net_deinit(M2MB_NET_T* handle) {
    return module::close_listening(handle, ask(M2MB_NET_REQ_DEINIT, about(handle)));
}

int m2mb_net_get_signal_info(M2MB_NET_T* handle) { return ask(M2MB_NET_REQ_SIGNAL, about(handle)); }
int m2mb_net_get_ber(M2MB_NET_T* handle) { return ask(M2MB_NET_REQ_BER, about(handle)); }
int m2mb_net_get_current_operator_info(M2MB_NET_T* handle) {
    return ask(M2MB_NET_REQ_OPERATOR, about(handle));
}
int m2mb_net_get_current_cell_list(M2MB_NET_T* handle) {
    return ask(M2MB_NET_REQ_CELLS, about(handle));
}
int m2mb_net_get_available_nw_list(M2MB_NET_T* handle) {
    return ask(M2MB_NET_REQ_NETWORKS, about(handle));
}
int m2mb_net_get_reg_status_info(M2MB_NET_T* handle) {
    return ask(M2MB_NET_REQ_REGISTRATION, about(handle));
}
int m2mb_net_get_edrx_info(M2MB_NET_T* handle, std::uint8_t rat) {
    return ask(M2MB_NET_REQ_GET_EDRX, M2MB_NET_GET_EDRX_T{about(handle), rat});
}
int m2mb_net_set_edrx_info(M2MB_NET_T* handle, std::uint8_t rat, std::uint8_t value,
                           std::uint8_t enable) {
    return ask(M2MB_NET_REQ_SET_EDRX, M2MB_NET_SET_EDRX_T{about(handle), rat, value, enable});
}
int m2mb_net_enable_ind(M2MB_NET_T* handle, std::uint8_t indication, std::uint8_t enable) {
    return ask(M2MB_NET_REQ_ENABLE_IND, M2MB_NET_SWITCH_T{about(handle), indication, enable});
}

int m2mb_net_conf(M2MB_NET_T* handle, std::uint32_t, std::uint32_t selector, ...) {
    const bool has_value = selector == M2MB_NET_SET_ASYNC || selector == M2MB_NET_GET_ASYNC;
    std::va_list values;
    va_start(values, selector);
    const std::uint32_t value = has_value ? va_arg(values, std::uint32_t) : 0;
    va_end(values);
    if (selector == M2MB_NET_GET_ASYNC) {
        auto* out = reinterpret_cast<std::uint8_t*>(value);
        return ask(M2MB_NET_REQ_CONF_GET,
                   M2MB_NET_CONF_GET_T{about(handle), M2MB_NET_GET_ASYNC, out});
    }
    if (value > UINT8_MAX) return m2mb::kFailed;
    const std::uint8_t which = has_value ? M2MB_NET_SET_ASYNC : M2MB_NET_CONF_NOTHING;
    return ask(M2MB_NET_REQ_CONF_SET, M2MB_NET_SWITCH_T{about(handle), which, std::uint8_t(value)});
}
