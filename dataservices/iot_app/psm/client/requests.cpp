// The calls of dxi_psm.h, and the requests of customer modules for them.
#include "dataservices/iot_app/psm/client/requests.h"

#include <algorithm>

#include "core/kernel/dxi/block.h"
#include "core/kernel/module/module.h"
#include "core/memory/heap.h"
#include "dataservices/iot_app/psm/client/client.h"
#include "dataservices/iot_app/psm/support/log.h"

namespace {

// Carries the requests of modules to the power-saving client functions and answers with dxi codes.
// A request enters through dxi_PSM_Handler, and its row in kRows names the function to call, how
// each argument is taken and which check comes first. Rows with opaque pointers go through
// register_module, vote_window or optimal_interval, which check or copy the memory themselves
// before they call the public function; the other rows name that function directly. The public
// functions only pass their arguments on and convert the psm_result.
constexpr int kForeign = psm_err_to_dxi(kPsmForeignMemory);

int register_module(std::int32_t* id, std::uint32_t function, psm_daemon_status* message,
                    std::uint32_t dispatcher) {
    // Both pointers are opaque in the table, so they are checked here, before a callable is made
    // for a registration that could not be answered.
    const bool is_sound = function != 0 && dispatcher != 0 &&
                          dxi_module_may_write(id, sizeof *id) &&
                          dxi_module_may_write(message, sizeof *message);
    // The module's function is never called directly from here: what gets registered is a callable
    // that is bound to its dispatcher and filled by psm::hand_over. 0 stands for unsound arguments
    // as well as for a callable that could not be made.
    const std::uint32_t callable =
        is_sound ? kron_module_callable({function, dispatcher, nullptr, nullptr, psm::hand_over})
                 : 0;
    if (callable == 0) {
        psm::log("dxi_PSM_Handler", "Invalid memory passed in Dxi call.");
        return kForeign;
    }
    return dxi_PSM_Client_Register(id, reinterpret_cast<psm_client_callback>(callable), message);
}

// A window of seconds may be a constant of the module's.
int vote_window(std::int32_t id, psm_vote_window* window) {
    psm_vote_window copy;
    if (!dxi_copy_from_module(copy, window)) return kForeign;
    const int result = dxi_PSM_Client_Enter_Psm_With_Range(id, &copy);
    // Only a window with a calendar bound goes back to the module. One of seconds is left
    // unwritten, since its memory may be read-only.
    if (copy.start.format == kPsmCalendar || copy.end.format == kPsmCalendar) {
        kron_copy_to_user(window, sizeof copy, &copy, sizeof copy);
    }
    return result;
}

// On a copy: the module's other threads could change the array while it is sorted.
int optimal_interval(std::int32_t id, const psm_wake_interval_set* set, psm_wake_interval* result) {
    if (!dxi_module_may_write(result, sizeof *result)) {
        psm::log("dxi_PSM_Handler", "Invalid memory passed for optimal interval.");
        return kForeign;
    }
    // This must come before the size: a negative count would become a huge unsigned number there.
    if (set->count < 1) return psm_err_to_dxi(kPsmBadInterval);
    // The product is formed in 64 bits, so that a large count cannot wrap to a small size and pass
    // the check.
    const std::uint64_t size = std::uint64_t(set->count) * sizeof(psm_wake_interval);
    if (size > UINT32_MAX || !dxi_module_may_write(set->intervals, size)) return kForeign;
    // A set that nobody needs must not take the firmware's heap.
    constexpr std::int32_t kMostIntervals = 256;
    // A count of 257 or more gives a null pointer without asking the heap, and so ends in the same
    // kPsmNoRoom as a failed allocation.
    const heap::Ptr<psm_wake_interval[]> intervals(static_cast<psm_wake_interval*>(
        set->count <= kMostIntervals ? heap::malloc(size) : nullptr));
    if (intervals == nullptr) return psm_err_to_dxi(kPsmNoRoom);
    if (kron_copy_from_user(intervals.get(), size, set->intervals, size) != 0) return kForeign;

    psm_wake_interval_set copy{set->count, intervals.get()};
    psm_wake_interval window;
    // A refusal returns before anything is written, which leaves the module's array and result as
    // they were.
    if (const int refusal = dxi_PSM_Client_Get_Optimal_Interval(id, &copy, &window)) return refusal;
    // The array goes back too, in the order the call has left it in. If that fails, the result is
    // not written.
    const bool is_back = kron_copy_to_user(set->intervals, size, intervals.get(), size) == 0 &&
                         kron_copy_to_user(result, sizeof window, &window, sizeof window) == 0;
    return is_back ? 0 : kForeign;
}

// The refusal is a template parameter because the back-off answers a foreign number with
// kPsmWrongValues, the other checked rows with kPsmNotRegistered.
template <psm_result Refusal>
std::int32_t check_client(std::uint32_t id) {
    return psm::is_callers(std::int32_t(id)) ? 0 : psm_err_to_dxi(Refusal);
}

using namespace dxi::arguments;
constexpr dxi::Argument client = value.checked(check_client<kPsmNotRegistered>);
constexpr dxi::Row kRows[] = {
    dxi::row<register_module>(kDxiPsmRegister, opaque, value, opaque, value),
    dxi::row<dxi_PSM_Client_Unregister>(kDxiPsmUnregister, client),
    dxi::row<dxi_PSM_Client_Enter_Power_Save>(kDxiPsmVote, client, in),
    dxi::row<dxi_PSM_Client_Enter_Backoff>(kDxiPsmBackOff,
                                           value.checked(check_client<kPsmWrongValues>)),
    dxi::row<dxi_PSM_Client_Cancel_Power_Save>(kDxiPsmCancel, client),
    dxi::row<dxi_PSM_Client_Load_Modem>(kDxiPsmLoadModem, client),
    dxi::row<dxi_PSM_Client_Hc_Ack>(kDxiPsmAcknowledge, client),
    dxi::row<optimal_interval>(kDxiPsmOptimalInterval, value, in, opaque),
    dxi::row<vote_window>(kDxiPsmVoteWindow, client, opaque),
};
constexpr dxi::Block kBlock{.rows = kRows, .refused = kForeign, .unknown = 0};

}  // namespace

// The extern declaration in requests.h gives this constant external linkage; without it, const
// would keep it local to this source.
const kron_dxi_handler dxi_PSM_Handler = dxi::handler<kBlock>;

int dxi_PSM_Client_Register(std::int32_t* id, psm_client_callback callback,
                            psm_daemon_status* message) {
    return psm_err_to_dxi(psm_client_register_with_msg(id, callback, message));
}
int dxi_PSM_Client_Unregister(std::int32_t id) { return psm_err_to_dxi(psm_client_unregister(id)); }

int dxi_PSM_Client_Enter_Power_Save(std::int32_t id, const psm_vote_times* times) {
    return psm_err_to_dxi(psm_client_enter_power_save(id, times));
}
int dxi_PSM_Client_Enter_Psm_With_Range(std::int32_t id, psm_vote_window* window) {
    return psm_err_to_dxi(psm_client_enter_psm_with_range(id, window));
}
int dxi_PSM_Client_Enter_Backoff(std::int32_t id) {
    return psm_err_to_dxi(psm_client_enter_backoff(id));
}
int dxi_PSM_Client_Cancel_Power_Save(std::int32_t id) {
    return psm_err_to_dxi(psm_cancel_power_save(id));
}

int dxi_PSM_Client_Load_Modem(std::int32_t id) { return psm_err_to_dxi(psm_client_load_modem(id)); }
int dxi_PSM_Client_Hc_Ack(std::int32_t id) {
    return psm_err_to_dxi(psm_client_health_check_ack(id));
}
int dxi_PSM_Client_Get_Optimal_Interval(std::int32_t id, psm_wake_interval_set* set,
                                        psm_wake_interval* result) {
    return psm_err_to_dxi(psm_client_optimal_interval(id, set, result));
}
