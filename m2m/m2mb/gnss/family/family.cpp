#include "m2m/m2mb/gnss/family/family.h"

#include "m2m/m2mb/gnss/family/records.h"
#include "m2m/m2mb/gnss/gnss.h"
#include "m2m/m2mb/rm/family.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_gnss", TC_GNSS);

namespace {

using Handles = rm::Handles<M2MB_FAMILY_GNSS, M2MB_GNSS_T*, m2mb_gnss_release>;

int init(rm::Call& call, const M2MB_REQUEST_T& request) {
    M2MB_GNSS_T* handle = nullptr;
    if (m2mb_gnss_init(&handle, Handles::forward, call.client) != m2mb::kDone) return m2mb::kFailed;
    return m2mb::done_if(Handles::adopt(call, request.handle, handle));
}

int deinit(rm::Call& call, const M2MB_REQUEST_T& request) {
    return Handles::close(call, request.handle, m2mb_gnss_deinit, m2mb::kDone);
}

template <int (*kSwitch)(M2MB_GNSS_T*, std::uint8_t)>
int of_service(rm::Call& call, const M2MB_GNSS_SWITCH_T& request) {
    return kSwitch(Handles::find(call, request.about.handle), request.service);
}

template <int (*kOperation)(M2MB_GNSS_T*)>
int of_handle(rm::Call& call, const M2MB_REQUEST_T& request) {
    return kOperation(Handles::find(call, request.handle));
}

void log_missing_response() {
    TRACE(
        ERROR,
        "m2mb_gnss_dispatcher_req_priv - m2mb_resp == NULL - M2MB_REQIND_ERROR_INVALID_PARAMETER");
}

constexpr rm::Operation kOperations[] = {
    rm::operation<init>(M2MB_GNSS_INIT),
    rm::operation<deinit>(M2MB_GNSS_DEINIT),
    rm::operation<of_service<m2mb_gnss_enable>>(M2MB_GNSS_ENABLE),
    rm::operation<of_service<m2mb_gnss_disable>>(M2MB_GNSS_DISABLE),
    rm::operation<of_handle<m2mb_gnss_start>>(M2MB_GNSS_START),
    rm::operation<of_handle<m2mb_gnss_stop>>(M2MB_GNSS_STOP),
};
constexpr rm::Family m2mb_gnss_dispatcher_req_priv = {.id = M2MB_FAMILY_GNSS,
                                                      .operations = kOperations,
                                                      .result = rm::Result::kByte,
                                                      .without_response = log_missing_response,
                                                      .can_miss_events = true};

}  // namespace

void m2mb_gnss_register() { rm::serve<m2mb_gnss_dispatcher_req_priv>(); }
