#include "m2m/m2mb/net/net.h"

#include <cstdarg>
#include <optional>
#include <type_traits>
#include <utility>

#include "m2m/m2mb/modem/handles.h"
#include "m2m/m2mb/modem_at/modem_at.h"
#include "m2m/m2mb/net/answers.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_net", TC_NET);

struct M2MB_NET_T : m2mb::ModemHandle<M2MB_NET_CALLBACK> {
    ~M2MB_NET_T() {
        network::clear(cells);
        network::clear(networks);
    }

    bool is_async;
    bool wants_indications;  // what the modem was last asked for
    bool has_indications;
    std::optional<M2MB_NET_EVENT> telling;  // the event whose callback runs

    // The latest answer of each kind.
    M2MB_NET_SIGNAL_T signal;
    network::MoreSignal more_signal;
    M2MB_NET_BER_T ber;
    M2MB_NET_OPERATOR_T provider;
    M2MB_NET_CELLS_T cells;
    M2MB_NET_NETWORKS_T networks;
    M2MB_NET_REGISTRATION_T registration, indicated;
    M2MB_NET_EDRX_T edrx;
    M2MB_NET_OUTCOME_T outcome;
};

namespace {

using Net = M2MB_NET_T;
using Outcome = pcx_result_resp;

constexpr std::uint32_t kAnswerWaitMs = 5000;
constexpr std::uint32_t kScanMs = 300'000;

m2mb::ModemHandles<Net> g_handles;

// ---- Answers

// The handle outlasts its callback: deinit is refused meanwhile, and a release waits for it.
void tell(Net& net, M2MB_NET_EVENT event, std::uint32_t size, const void* record) {
    net.telling = event;
    net.callback(&net, event, size, record, net.user_data);
    net.telling.reset();
}

void report_failure(Net& net) { tell(net, M2MB_NET_FAILURE, 0, nullptr); }

template <typename Record>
void report(Net& net, M2MB_NET_EVENT event, const Record& record) {
    tell(net, event, sizeof record, &record);
}

template <typename Response, auto kRecord, M2MB_NET_EVENT kEvent>
void take_record(Net& net, const Response& answer) {
    auto& record = net.*kRecord;
    record.error = answer.result != 0;
    if (!record.error) network::fill(record, answer);
    report(net, kEvent, record);
}

template <typename Response, auto kList, M2MB_NET_EVENT kEvent>
void take_list(Net& net, const Response& answer) {
    auto& list = net.*kList;
    network::clear(list);
    list.error = answer.result != 0;
    list.error || network::fill(list, answer) ? report(net, kEvent, list) : report_failure(net);
}

void take_signal(Net& net, const nas_signal_info_resp& answer) {
    net.signal.error = answer.result != 0;
    if (!net.signal.error) network::fill(net.signal, net.more_signal, answer);
    report(net, M2MB_NET_SIGNAL, net.signal);
}

template <M2MB_NET_EVENT kEvent>
void take_outcome(Net& net, const Outcome& answer) {
    net.outcome = {answer.result != 0, answer.result == 0};
    report(net, kEvent, net.outcome);
}

void take_enabling(Net& net, const Outcome& answer) {
    if (answer.result == 0) net.has_indications = net.wants_indications;
    take_outcome<M2MB_NET_IND_ENABLED>(net, answer);
}

template <typename Response>
Response response_of(void (*take)(Net&, const Response&));

template <auto kTake>
void on_answer(Net& net, std::uint32_t message, const void* response) {
    using Response = decltype(response_of(kTake));
    if (response != nullptr) return kTake(net, *static_cast<const Response*>(response));
    TRACE(ERROR, "%s:%d: received resp pointer is NULL, or wrong msg_id: %d", __func__, __LINE__,
          int(message));
    report_failure(net);
}

// `kTake` gets the modem's answer.
template <std::uint32_t kMessage, auto kTake, typename... Request>
int query(Net* net, const Request&... request) {
    constexpr std::uint32_t kTimeoutMs = kMessage == kNasScanNetworks ? kScanMs : kPcxAnswerMs;
    return m2mb::done_if(g_handles.send_within<decltype(response_of(kTake))>(
        kTimeoutMs, net, on_answer<kTake>, kMessage, request...));
}

void indicate(Net& net, const M2MB_NET_REGISTRATION_T& registration) {
    if (!net.has_indications) return;
    net.indicated = registration;
    report(net, M2MB_NET_REGISTRATION_IND, net.indicated);
}

void m2mb_net_callback(pcx_client_handle client, std::uint32_t message, void* buffer,
                       std::uint32_t length, void* handle) {
    auto* net = static_cast<Net*>(handle);
    nas_system_info_ind indication;
    if (!g_handles.has(net) || message != kNasSystemInfo ||
        pcx::decode(client, message, buffer, length, &indication) != kPcxOk) {
        TRACE(DEBUG, "%s: indication %u is ignored", __func__, unsigned(message));
        return;
    }
    indicate(*net, network::registration_of(indication));
}

// ---- Requests

template <typename Request>
Request edrx_request(std::uint8_t rat) {
    Request request{};
    request.rat_present = 1;
    request.lte_mode = rat == M2MB_NET_EDRX_LTE   ? network::kModeWideband
                       : rat == M2MB_NET_EDRX_M1  ? network::kModeM1
                       : rat == M2MB_NET_EDRX_NB1 ? network::kModeNb1
                                                  : 0;
    request.lte_mode_present = request.lte_mode != 0;
    request.rat = request.lte_mode_present ? network::kRadioEutran : rat;
    return request;
}

// What has changed while the service was away.
bool catch_up(void* handle, const nas_system_info_resp& answer) {
    auto* net = static_cast<Net*>(handle);
    if (answer.result != 0 || !g_handles.has(net)) return true;
    if (const auto now = network::registration_of(answer); now != net->indicated) {
        indicate(*net, now);
    }
    return true;
}

void ask_state(void* handle) {
    const auto* net = static_cast<const Net*>(handle);
    net->client.insist<nas_system_info_resp>(kNasGetSystemInfo, catch_up);
}

nas_indication_register_req registration_reports(bool are_wanted) {
    nas_indication_register_req request{};
    request.system_info_present = 1;
    request.system_info = are_wanted;
    return request;
}

void enable_again(void* handle) {
    const auto* net = static_cast<const Net*>(handle);
    if (!g_handles.has(net) || !net->has_indications) return;
    net->client.watch(kNasRegisterIndications, registration_reports(true), ask_state, handle);
}

int configure(Net& net, std::uint32_t selector, std::va_list values) {
    if (selector == M2MB_NET_SET_ASYNC) {
        const auto value = va_arg(values, unsigned);
        if (value > 1) return m2mb::kFailed;
        net.is_async = value;
    } else if (selector == M2MB_NET_GET_ASYNC) {
        auto* out = va_arg(values, std::uint8_t*);
        if (out == nullptr) return m2mb::kFailed;
        *out = net.is_async;
    }
    return m2mb::kDone;
}

}  // namespace

int m2mb_net_init(Net** out, M2MB_NET_CALLBACK callback, void* user_data) {
    if (out == nullptr) return m2mb::kFailed;
    *out = nullptr;
    if (callback == nullptr || !m2m_pcx_at_open()) return m2mb::kFailed;
    *out = g_handles.open(M2MB_PCX_NAS, m2mb_net_callback, callback, user_data, enable_again);
    return m2mb::done_if(*out != nullptr);
}

int m2mb_net_deinit(Net* handle) {
    const auto is_idle = [](const Net& net) { return net.client.in_flight() == 0 && !net.telling; };
    if (g_handles.close_if(handle, is_idle)) return m2mb::kDone;
    TRACE(ERROR, "%s@%d: can't delete handle from list", __func__, __LINE__);
    return m2mb::kFailed;
}

void m2mb_net_release(Net* handle) { g_handles.close(handle); }

int m2mb_net_get_signal_info(Net* handle) { return query<kNasGetSignalInfo, take_signal>(handle); }

int m2mb_net_get_ber(Net* handle) {
    constexpr auto kTake = take_record<nas_error_rate_resp, &Net::ber, M2MB_NET_BER>;
    return query<kNasGetErrorRate, kTake>(handle);
}

int m2mb_net_get_current_operator_info(Net* handle) {
    constexpr auto kTake = take_record<nas_system_info_resp, &Net::provider, M2MB_NET_OPERATOR>;
    return query<kNasGetSystemInfo, kTake>(handle);
}

int m2mb_net_get_current_cell_list(Net* handle) {
    constexpr auto kTake = take_list<nas_cell_location_resp, &Net::cells, M2MB_NET_CELLS>;
    return query<kNasGetCellLocation, kTake>(handle);
}

int m2mb_net_get_available_nw_list(Net* handle) {
    constexpr auto kTake = take_list<nas_network_scan_resp, &Net::networks, M2MB_NET_NETWORKS>;
    return query<kNasScanNetworks, kTake>(handle);
}

int m2mb_net_get_reg_status_info(Net* handle) {
    constexpr auto kTake =
        take_record<nas_system_info_resp, &Net::registration, M2MB_NET_REGISTRATION>;
    return query<kNasGetSystemInfo, kTake>(handle);
}

int m2mb_net_get_edrx_info(Net* handle, std::uint8_t rat) {
    constexpr auto kTake = take_record<nas_get_edrx_resp, &Net::edrx, M2MB_NET_EDRX>;
    return query<kNasGetEdrx, kTake>(handle, edrx_request<nas_get_edrx_req>(rat));
}

int m2mb_net_set_edrx_info(Net* handle, std::uint8_t rat, std::uint8_t value, std::uint8_t enable) {
    auto request = edrx_request<nas_set_edrx_req>(rat);
    request.enabled_present = enable <= 1;
    request.enabled = enable;
    request.cycle_present = request.paging_window_present = 1;
    request.cycle = value & 0xF;
    request.paging_window = value >> 4;
    return query<kNasSetEdrx, take_outcome<M2MB_NET_EDRX_SET>>(handle, request);
}

int m2mb_net_enable_ind(Net* handle, std::uint8_t indication, std::uint8_t enable) {
    if (indication != M2MB_NET_REGISTRATION_IND) return m2mb::kFailed;
    const bool is_wanted = enable != 0;
    bool is_async = false, had_indications = false;
    const bool may_change = g_handles.use(handle, [&](Net& net) {
        if (net.telling == M2MB_NET_REGISTRATION_IND) {
            TRACE(ERROR, "%s@%d: RegInUse", __func__, __LINE__);
            return false;
        }
        net.client.forget(kNasRegisterIndications);  // an earlier wish that waits for the modem
        net.wants_indications = is_wanted;
        is_async = net.is_async;
        had_indications = net.has_indications;
        if (!is_async) net.has_indications = is_wanted;  // before the first one can come
        return true;
    });
    if (!may_change) return m2mb::kFailed;
    const nas_indication_register_req request = registration_reports(is_wanted);
    if (is_async) return query<kNasRegisterIndications, take_enabling>(handle, request);
    if (g_handles.subscribe(handle, kNasRegisterIndications, request, kAnswerWaitMs,
                            is_wanted ? ask_state : nullptr)) {
        return m2mb::kDone;
    }
    g_handles.use(handle, [=](Net& net) { return net.has_indications = had_indications; });
    return m2mb::kFailed;
}

int m2mb_net_conf(Net* handle, std::uint32_t, std::uint32_t selector, ...) {
    int result = m2mb::kInvalid;
    std::va_list values;
    va_start(values, selector);
    const bool is_open = g_handles.use(handle, [&](Net& net) {
        result = configure(net, selector, values);
        return true;
    });
    va_end(values);
    if (!is_open) TRACE(ERROR, "BAD POINTER");
    return result;
}
