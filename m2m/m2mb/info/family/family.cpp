#include "m2m/m2mb/info/family/family.h"

#include "m2m/m2mb/info/family/records.h"
#include "m2m/m2mb/info/info.h"
#include "m2m/m2mb/rm/family.h"

namespace {

// Each is three clients of the modem, which the firmware needs, too.
constexpr rm::Places kPlaces = {.most = 32, .of_all = 32, .for_newcomers = 8};
using Handles = rm::Handles<M2MB_FAMILY_INFO, M2MB_INFO_T*, m2mb_info_deinit, kPlaces>;

int init(rm::Call& call, const M2MB_REQUEST_T& request) {
    M2MB_INFO_T* info = nullptr;
    if (!Handles::has_room(call) || m2mb_info_init(&info) != m2mb::kDone) return m2mb::kFailed;
    return m2mb::done_if(Handles::adopt(call, request.handle, info));
}

int deinit(rm::Call& call, const M2MB_REQUEST_T& request) {
    return m2mb_info_deinit(Handles::take(call, request.handle));
}

int get(rm::Call& call, const M2MB_INFO_GET_T& request) {
    if (request.out == nullptr) return m2mb::kFailed;
    const char* text = nullptr;
    const int result = m2mb_info_get(Handles::find(call, request.handle), request.item, &text);
    // The module may have been stopped while the modem was asked.
    if (!call.may_write(request.out, sizeof text)) return call.refuse();
    if (result == m2mb::kDone) *request.out = text;
    return result;
}

constexpr rm::Operation kOperations[] = {
    rm::operation<init>(M2MB_INFO_INIT),
    rm::operation<deinit>(M2MB_INFO_DEINIT),
    rm::operation<get>(M2MB_INFO_GET, rm::writes(&M2MB_INFO_GET_T::out)),
};
constexpr rm::Family m2mb_info_dispatcher_req_priv = {M2MB_FAMILY_INFO, kOperations,
                                                      rm::Result::kByte};

}  // namespace

void m2mb_info_register() { rm::serve<m2mb_info_dispatcher_req_priv>(); }
