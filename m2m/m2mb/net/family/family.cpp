#include "m2m/m2mb/net/family/family.h"

#include "m2m/m2mb/net/family/records.h"
#include "m2m/m2mb/net/net.h"
#include "m2m/m2mb/rm/family.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_net", TC_NET);

namespace {

using Handles = rm::Handles<M2MB_FAMILY_NET, M2MB_NET_T*, m2mb_net_release>;

int init(rm::Call& call, const M2MB_REQUEST_T& request) {
    M2MB_NET_T* net = nullptr;
    if (m2mb_net_init(&net, Handles::forward, call.client) != m2mb::kDone) return m2mb::kFailed;
    return m2mb::done_if(Handles::adopt(call, request.handle, net));
}

int deinit(rm::Call& call, const M2MB_REQUEST_T& request) {
    return Handles::close(call, request.handle, m2mb_net_deinit, m2mb::kDone);
}

// A selector that is not the request's own gets no result.
template <typename Value>
int configure(rm::Call& call, std::uint32_t handle, std::uint8_t selector, M2MB_NET_SELECTOR own,
              Value value) {
    if (selector != M2MB_NET_CONF_NOTHING && selector != own) {
        return call.refuse(M2MB_RESULT_SUCCESS);
    }
    return m2mb_net_conf(Handles::find(call, handle), 1, selector, value);
}

int conf_set(rm::Call& call, const M2MB_NET_SWITCH_T& request) {
    return configure(call, request.about.handle, request.which, M2MB_NET_SET_ASYNC, request.value);
}

int conf_get(rm::Call& call, const M2MB_NET_CONF_GET_T& request) {
    return configure(call, request.about.handle, request.selector, M2MB_NET_GET_ASYNC, request.out);
}

int enable_ind(rm::Call& call, const M2MB_NET_SWITCH_T& request) {
    return m2mb_net_enable_ind(Handles::find(call, request.about.handle), request.which,
                               request.value);
}

template <int (*kQuery)(M2MB_NET_T*)>
int ask(rm::Call& call, const M2MB_REQUEST_T& request) {
    return kQuery(Handles::find(call, request.handle));
}

int get_edrx(rm::Call& call, const M2MB_NET_GET_EDRX_T& request) {
    return m2mb_net_get_edrx_info(Handles::find(call, request.about.handle), request.rat);
}

int set_edrx(rm::Call& call, const M2MB_NET_SET_EDRX_T& request) {
    return m2mb_net_set_edrx_info(Handles::find(call, request.about.handle), request.rat,
                                  request.value, request.enable);
}

void trace_missing_response() {
    TRACE(DEBUG,
          "m2mb_net_dispatcher_req_priv - m2mb_resp == NULL - M2MB_REQIND_ERROR_INVALID_PARAMETER");
}

constexpr rm::Operation kOperations[] = {
    rm::operation<init>(M2MB_NET_REQ_INIT),
    rm::operation<deinit>(M2MB_NET_REQ_DEINIT),
    rm::operation<conf_set>(M2MB_NET_REQ_CONF_SET),
    rm::operation<conf_get>(M2MB_NET_REQ_CONF_GET, rm::writes(&M2MB_NET_CONF_GET_T::out)),
    rm::operation<enable_ind>(M2MB_NET_REQ_ENABLE_IND),
    rm::operation<ask<m2mb_net_get_signal_info>>(M2MB_NET_REQ_SIGNAL),
    rm::operation<ask<m2mb_net_get_ber>>(M2MB_NET_REQ_BER),
    rm::operation<ask<m2mb_net_get_current_operator_info>>(M2MB_NET_REQ_OPERATOR),
    rm::operation<ask<m2mb_net_get_current_cell_list>>(M2MB_NET_REQ_CELLS),
    rm::operation<ask<m2mb_net_get_available_nw_list>>(M2MB_NET_REQ_NETWORKS),
    rm::operation<ask<m2mb_net_get_reg_status_info>>(M2MB_NET_REQ_REGISTRATION),
    rm::operation<get_edrx>(M2MB_NET_REQ_GET_EDRX),
    rm::operation<set_edrx>(M2MB_NET_REQ_SET_EDRX),
};
constexpr rm::Family m2mb_net_dispatcher_req_priv = {
    .id = M2MB_FAMILY_NET,
    .operations = kOperations,
    .result = rm::Result::kByte,
    .without_response = trace_missing_response,
    .can_miss_events = true,
};

}  // namespace

void m2mb_net_register() { rm::serve<m2mb_net_dispatcher_req_priv>(); }
