#include "m2m/m2mb/power/family/family.h"

#include "m2m/m2mb/power/family/records.h"
#include "m2m/m2mb/power/power.h"
#include "m2m/m2mb/rm/family.h"

namespace {

using Handles = rm::Handles<M2MB_FAMILY_POWER, M2MB_POWER_T*, m2mb_power_deinit>;

int init(rm::Call& call, const M2MB_REQUEST_T& request) {
    M2MB_POWER_T* power = nullptr;
    if (m2mb_power_init(&power, Handles::forward, call.client) != m2mb::kDone) return m2mb::kFailed;
    return m2mb::done_if(Handles::adopt(call, request.handle, power));
}

int deinit(rm::Call& call, const M2MB_REQUEST_T& request) {
    return Handles::close(call, request.handle, m2mb_power_deinit, m2mb::kDone);
}

int turn_off(rm::Call& call, const M2MB_POWER_TURN_OFF_T& request) {
    const int result = m2mb_power_turn_off(Handles::find(call, request.handle), request.mode);
    if (result == M2MB_POWER_NO_SUCH_MODE) call.outcome = M2MB_REQIND_NO_FAMILY;
    return result;
}

constexpr rm::Operation kOperations[] = {
    rm::operation<init>(M2MB_POWER_INIT),
    rm::operation<deinit>(M2MB_POWER_DEINIT),
    rm::operation<turn_off>(M2MB_POWER_TURN_OFF),
};
constexpr rm::Family m2mb_power_dispatcher_req_priv = {M2MB_FAMILY_POWER, kOperations};

}  // namespace

void m2mb_power_register() { rm::serve<m2mb_power_dispatcher_req_priv>(); }
