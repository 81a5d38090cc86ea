#include "m2m/lwm2m/services/network.h"

#include <algorithm>
#include <cstdio>
#include <initializer_list>
#include <utility>

#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/services/family.h"
#include "m2m/m2mb/net/net.h"

TRACE_SOURCE("lwm2m_utils_net", TC_LWM2M);

using namespace lwm2m;

namespace {

constexpr std::int32_t kBestQuality = 255;
constexpr std::int32_t kWorstBer = 7;
constexpr std::int32_t kWorstRsrq = -20, kBestRsrq = -3;

// What a value of +WS46 selects.
struct Selection {
    std::uint8_t value;
    bool has_gsm, has_wcdma, has_lte;
};
constexpr Selection kSelections[] = {
    {12, true, false, false}, {22, false, true, false}, {25, true, true, true},
    {28, false, false, true}, {29, true, true, false},  {30, true, false, true},
    {31, false, true, true},
};
enum LteMode : std::uint8_t { kCatM = 0, kNbIot = 1, kBothModes = 2 };

void lwm2m_netCallback(M2MB_NET_T* handle, std::uint32_t event, std::uint32_t size,
                       const void* record, void* user_data);

ServiceFamily g_family = {
    .slot = kNetSlot,
    .events_slot = kUtilsEventsSlot,
    .answered = kNetAnswered,
    .open_service =
        [](void** out, void* user_data) {
            return m2mb_net_init(reinterpret_cast<M2MB_NET_T**>(out), lwm2m_netCallback, user_data);
        },
    // A deinit would be refused while the callback that has woken the task is still running.
    .close_service = [](void* handle) -> int {
        m2mb_net_release(static_cast<M2MB_NET_T*>(handle));
        return m2mb::kDone;
    },
    .get_last_result = getTaskLwm2mNetHandleLastResult,
    .set_last_result = setTaskLwm2mNetHandleLastResult,
    .failures =
        {
            .no_user_data = "brant_lwm2m_utils_net_init failed - NULL data ptr",
            .open = "M2MB_NET init failed!",
            .no_handle = "M2MB_NET init failed!",
            .store_handle = "setTaskLwm2mHandle failed!",
            .open_events = "brant_lwm2m_utils_os_ev_init init failed!",
            .store_events = "setTaskLwm2mHandle failed!",
            .close = "M2MB_NET deinit failed!",
            .clear_handle = "setTaskLwm2mHandle failed!",
            .close_events = "M2MB_NET OS deinit failed!",
            .clear_events = "setTaskLwm2mHandle failed!",
            .close_after_request = "%s failed to disable net family",
        },
};

bool is_lte(std::int32_t rat) { return rat >= M2MB_NET_EUTRAN_WIDEBAND && rat <= M2MB_NET_EUTRAN; }

// ---- Answers. Each gives the last result.

int store(Task task, std::initializer_list<std::pair<NetData, std::int32_t>> values) {
    for (const auto& [index, value] : values) {
        if (setTaskLwm2mNetHandleData(task, index, value) != 0) return kFailed;
    }
    return 0;
}

int keep(Task task, const M2MB_NET_SIGNAL_T& signal) {
    if (!is_lte(signal.rat) || signal.more == nullptr) {
        return store(task, {{kSignalStrength, signal.dbm}, {kSignalQuality, 0}, {kSinr, 0}});
    }
    const auto& lte = *static_cast<const M2MB_NET_EUTRAN_SIGNAL_T*>(signal.more);
    return store(
        task,
        {{kSignalStrength, lte.rsrp}, {kSignalQuality, lte.rsrq}, {kSinr, (lte.snr + 40) / 2}});
}

int keep(Task task, const M2MB_NET_BER_T& errors) {
    return store(task, {{kBitErrorRate, errors.rate}});
}

int keep(Task task, const M2MB_NET_OPERATOR_T& provider) {
    return store(task, {{kNetworkCode, provider.mnc}, {kCountryCode, provider.mcc}});
}

int keep(Task task, const M2MB_NET_REGISTRATION_T& registration) {
    return store(task, {{kCellId, registration.cell},
                        {kAreaCode, registration.area},
                        {kAccessTechnology, registration.rat},
                        {kRegistrationState, registration.state}});
}

int keep(Task task, const M2MB_NET_CELLS_T& cells) {
    for (const M2MB_NET_CELL_T* cell = cells.first; cell != nullptr; cell = cell->next) {
        if (cell->type != M2MB_NET_SERVING || !is_lte(cell->rat)) continue;
        const auto& serving = *static_cast<const M2MB_NET_EUTRAN_CELL_T*>(cell->record);
        return store(task, {{kSrxlev, serving.levels.srxlev}});
    }
    return kFailed;
}

int keep(Task task, const M2MB_NET_EDRX_T& edrx) {
    return setTaskLwm2mNetHandleEdrx(task, edrx.rat, edrx.value, edrx.enabled) == 0 ? 0 : kFailed;
}

int keep(Task, const M2MB_NET_OUTCOME_T& outcome) { return result_of_setting(false, outcome.done); }

template <typename Record>
int take(Task task, const void* record) {
    const auto* answer = static_cast<const Record*>(record);
    return answer == nullptr || answer->error != 0 ? kFailed : keep(task, *answer);
}

int take_answer(Task task, std::uint32_t event, const void* record) {
    switch (event) {
        case M2MB_NET_SIGNAL:
            return take<M2MB_NET_SIGNAL_T>(task, record);
        case M2MB_NET_BER:
            return take<M2MB_NET_BER_T>(task, record);
        case M2MB_NET_OPERATOR:
            return take<M2MB_NET_OPERATOR_T>(task, record);
        case M2MB_NET_CELLS:
            return take<M2MB_NET_CELLS_T>(task, record);
        case M2MB_NET_REGISTRATION:
            return take<M2MB_NET_REGISTRATION_T>(task, record);
        case M2MB_NET_EDRX:
            return take<M2MB_NET_EDRX_T>(task, record);
        case M2MB_NET_EDRX_SET:
            return take<M2MB_NET_OUTCOME_T>(task, record);
        default:
            return kFailed;
    }
}

void lwm2m_netCallback(M2MB_NET_T* handle, std::uint32_t event, std::uint32_t, const void* record,
                       void* user_data) {
    AGENT_TRACE(DEBUG, "lwm2m_netCallback - H %x event %d usedData %x", word(handle), event,
                word(user_data));
    if (const Task task = brant_lwm2m_task_of_handle_data(user_data)) {
        g_family.answer(task, take_answer(task, event, record));
    } else {
        AGENT_TRACE(ERROR, "Error updating NET Data %x", word(user_data));
    }
}

// ---- Questions

int get(const char* caller, int (*send)(M2MB_NET_T*), NetData index, std::int32_t* out,
        const char* trace = nullptr) {
    if (out == nullptr) return kBadArgument;
    ServiceUse use(g_family, nullptr, caller);
    if (!use.ask(trace, [=](void* handle) { return send(static_cast<M2MB_NET_T*>(handle)); })) {
        return kFailed;
    }
    return getTaskLwm2mNetHandleData(nullptr, index, out) == 0 ? 0 : kFailed;
}

// Runs `step` on LTE; elsewhere the value is 0.
template <typename Step>
int on_lte(std::int32_t* out, const char* elsewhere, Step step) {
    if (out == nullptr) return kBadArgument;
    std::int32_t rat = 0;
    if (brant_lwm2m_utils_get_rat(&rat) != 0) return kFailed;
    if (is_lte(rat)) return step();
    AGENT_TRACE(LOG, "%s", elsewhere);
    *out = 0;
    return 0;
}

}  // namespace

int brant_lwm2m_utils_net_init() {
    AGENT_TRACE(DEBUG, "brant_lwm2m_utils_net_init start...");
    const int result = g_family.open(nullptr);
    AGENT_TRACE(DEBUG, "brant_lwm2m_utils_net_init end (%d)", result);
    return result;
}

int brant_lwm2m_utils_net_deinit() { return g_family.close(nullptr); }

// ---- Signal

int brant_lwm2m_utils_get_signal_strength(std::int32_t* out) {
    return get(__func__, m2mb_net_get_signal_info, kSignalStrength, out);
}

int brant_lwm2m_utils_get_signal_quality(std::int32_t* out) {
    return get(__func__, m2mb_net_get_signal_info, kSignalQuality, out);
}

int brant_lwm2m_utils_get_ber(std::int32_t* out) {
    return get(__func__, m2mb_net_get_ber, kBitErrorRate, out);
}

int brant_lwm2m_utils_get_radio_signal(std::int32_t* out) {
    if (out == nullptr) return kBadArgument;
    std::int32_t rat = 0;
    if (brant_lwm2m_utils_get_rat(&rat) != 0) return kFailed;
    if (rat == M2MB_NET_GSM) return brant_lwm2m_utils_get_ber(out);
    return is_lte(rat) ? brant_lwm2m_utils_get_signal_strength(out) : kFailed;
}

int brant_lwm2m_utils_get_link_quality(std::int32_t* out) {
    if (out == nullptr) return kBadArgument;
    std::int32_t rat = 0;
    if (brant_lwm2m_utils_get_rat(&rat) != 0) return kFailed;
    if (rat == M2MB_NET_GSM) {
        std::int32_t ber = 0;
        if (brant_lwm2m_utils_get_ber(&ber) != 0 || ber < 0 || ber > kWorstBer) return kFailed;
        *out = (kWorstBer - ber) * kBestQuality / kWorstBer;
        return 0;
    }
    if (!is_lte(rat)) return kFailed;
    std::int32_t rsrq = kWorstRsrq;
    const int result = brant_lwm2m_utils_get_signal_quality(&rsrq);
    *out = (std::clamp(rsrq, kWorstRsrq, kBestRsrq) - kWorstRsrq) * kBestQuality /
           (kBestRsrq - kWorstRsrq);
    return result;
}

int brant_lwm2m_utils_get_srxlev() {
    std::int32_t level = 0;
    return on_lte(&level, "srxlev not available for current rat, going to get 0 value", [&] {
        return get("brant_lwm2m_utils_get_srxlev", m2mb_net_get_current_cell_list, kSrxlev, &level,
                   "LWM2M_NET_INFO_SRXLEV NETH %x NETOSH %x");
    });
}

int brant_lwm2m_utils_read_srxlev(std::int32_t* out) {
    return on_lte(out, "srxlev not available for current rat, returning 0 value",
                  [=] { return getTaskLwm2mNetHandleData(nullptr, kSrxlev, out); });
}

int brant_lwm2m_utils_get_sinr(std::int32_t* out) {
    return on_lte(out, "sinr not available for current rat, returning 0 value", [=] {
        return get("brant_lwm2m_utils_get_sinr", m2mb_net_get_signal_info, kSinr, out);
    });
}

// ---- Registration

int brant_lwm2m_utils_get_rat(std::int32_t* out) {
    return get(__func__, m2mb_net_get_reg_status_info, kAccessTechnology, out);
}

int brant_lwm2m_utils_get_bearer(std::int32_t* out) {
    if (out == nullptr) return kBadArgument;
    std::int32_t rat = M2MB_NET_NO_RAT;
    brant_lwm2m_utils_get_rat(&rat);
    *out = rat == M2MB_NET_GSM         ? kBearerGsm
           : rat == M2MB_NET_UTRAN     ? kBearerWcdma
           : rat == M2MB_NET_EUTRAN_M1 ? kBearerLteM
           : rat == M2MB_NET_EUTRAN    ? kBearerNbIot
                                       : kBearerUnknown;
    return *out != kBearerUnknown ? 0 : kFailed;
}

int brant_lwm2m_utils_get_reg_state(std::int32_t* out) {
    const int result = get(__func__, m2mb_net_get_reg_status_info, kRegistrationState, out);
    if (result == kFailed) AGENT_TRACE(ERROR, "Net last result %d", result);
    return result;
}

int brant_lwm2m_utils_get_net_status(bool* is_registered) {
    if (is_registered == nullptr) return kBadArgument;
    std::int32_t state = M2MB_NET_NOT_REGISTERED;
    const int result = brant_lwm2m_utils_get_reg_state(&state);
    if (result != 0) AGENT_TRACE(ERROR, "Error retrieving network status info.");
    *is_registered = state == M2MB_NET_HOME || state == M2MB_NET_ROAMING;
    return result;
}

int brant_lwm2m_utils_get_cell_id(std::int32_t* out) {
    return get(__func__, m2mb_net_get_reg_status_info, kCellId, out,
               "LWM2M_NET_INFO_CELL_ID NETH %x NETOSH %x");
}

int brant_lwm2m_utils_get_smnc(std::int32_t* out) {
    return get(__func__, m2mb_net_get_current_operator_info, kNetworkCode, out,
               "LWM2M_NET_INFO_SMNC NETH %x NETOSH %x");
}

int brant_lwm2m_utils_get_smcc(std::int32_t* out) {
    return get(__func__, m2mb_net_get_current_operator_info, kCountryCode, out,
               "LWM2M_NET_INFO_SMCC NETH %x NETOSH %x");
}

int brant_lwm2m_utils_get_lac_tac(std::int32_t* out) {
    return get(__func__, m2mb_net_get_reg_status_info, kAreaCode, out,
               "LWM2M_NET_INFO_LAC_TAC NETH %x NETOSH %x");
}

int brant_lwm2m_utils_get_available_bearers(std::int32_t** list, int* count) {
    if (list == nullptr || count == nullptr) return kBadArgument;
    if (*list != nullptr) {
        AGENT_TRACE(ERROR,
                    "*available_bearer_list is not NULL. This may potentially lead to a memory "
                    "leak.");
        return kFailed;
    }
    *count = 0;
    auto* handle = static_cast<M2MB_NET_T*>(getTaskLwm2mHandle(nullptr, kNetSlot));
    std::uint8_t settings[2];
    if (_m2mb_net_query_ws46(handle, settings) != m2mb::kDone) return kFailed;
    const auto [value, mode] = settings;
    const Selection* selection = std::ranges::find(kSelections, value, &Selection::value);
    if (selection == std::end(kSelections) || (selection->has_lte && mode > kBothModes)) {
        return kFailed;
    }
    const std::pair<Bearer, bool> bearers[] = {
        {kBearerGsm, selection->has_gsm},
        {kBearerWcdma, selection->has_wcdma},
        {kBearerNbIot, selection->has_lte && mode != kCatM},
        {kBearerLteM, selection->has_lte && mode != kNbIot},
    };
    *list = static_cast<std::int32_t*>(m2mb_os_malloc(std::size(bearers) * sizeof **list));
    if (*list == nullptr) return kFailed;
    for (const auto& [bearer, is_selected] : bearers) {
        if (is_selected) (*list)[(*count)++] = bearer;
    }
    return 0;
}

// ---- eDRX

int brant_lwm2m_utils_get_edrx(int technology, std::uint8_t* is_enabled, std::uint8_t* value) {
    if (is_enabled == nullptr || value == nullptr) return kBadArgument;
    ServiceUse use(g_family, nullptr, __func__);
    const bool has_come = use.ask(nullptr, [=](void* handle) {
        AGENT_TRACE(DEBUG, "LWM2M_NET_INFO_EDRX get acc_tech %d, NETH %x NETOSH %x", technology,
                    word(handle), word(peek_handle(nullptr, kUtilsEventsSlot)));
        return m2mb_net_get_edrx_info(static_cast<M2MB_NET_T*>(handle), technology);
    });
    return has_come ? getTaskLwm2mNetHandleEdrx(nullptr, technology, value, is_enabled) : kFailed;
}

int brant_lwm2m_utils_set_edrx(int technology, std::uint8_t is_enabled, std::uint8_t value) {
    ServiceUse use(g_family, nullptr, __func__);
    const bool is_set = use.ask(nullptr, [=](void* handle) {
        AGENT_TRACE(DEBUG, "LWM2M_NET_INFO_EDRX set acc_tech %d, NETH %x NETOSH %x", technology,
                    word(handle), word(peek_handle(nullptr, kUtilsEventsSlot)));
        return m2mb_net_set_edrx_info(static_cast<M2MB_NET_T*>(handle), technology, value,
                                      is_enabled);
    });
    return is_set ? setTaskLwm2mNetHandleEdrx(nullptr, technology, value, is_enabled) : kFailed;
}
