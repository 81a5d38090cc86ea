#include "m2m/m2mb/net/net.h"

#include <cstdarg>
#include <type_traits>
#include <utility>

#include "m2m/m2mb/list/list.h"
#include "m2m/m2mb/modem/modem.h"
#include "m2m/m2mb/modem_at/modem_at.h"
#include "m2m/m2mb/net/answers.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/os/static_mutex.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_net", TC_NET);

struct M2MB_NET_T {
    m2mb::ModemClient nas;
    M2MB_NET_CALLBACK callback;
    void* user_data;
    std::uint8_t in_flight;  // requests, each up to the end of its callback
    std::uint8_t is_async;
    bool wants_indications;  // what the modem was last asked for
    bool has_indications;
    bool is_indicating;
    bool is_ending;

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

struct {
    m2mb::StaticMutex mutex;
    M2MB_LIST_T* handles = nullptr;
    M2MB_LIST_OPS_T keeping = {nullptr, [](void*) {}};  // the list frees no handle
} g;

// ---- Handles

bool is_listed(const Net* net) { return m2mb_getIndexHandleList(g.handles, net) >= 0; }

// Counts a request, which keeps the handle. False for an unknown one.
bool begin_request(Net* net) {
    const Lock lock(g.mutex);
    if (!is_listed(net)) {
        TRACE(ERROR, "%s@%d: error, handle is NULL.", __func__, __LINE__);
        return false;
    }
    if (net->in_flight == UINT8_MAX) return false;
    ++net->in_flight;
    return true;
}

bool unlist(Net* net, bool even_if_busy) {
    const Lock lock(g.mutex);
    const int index = m2mb_getIndexHandleList(g.handles, net);
    if (index < 0) {
        TRACE(ERROR, "%s@%d: can't delete handle from list", __func__, __LINE__);
        return false;
    }
    if (!even_if_busy && (net->in_flight != 0 || net->is_indicating)) return false;
    net->is_ending = true;
    m2mb_DeleteHandleFromList(g.handles, index);
    m2mb_DestroyEmptyList(&g.handles);
    return true;
}

// Without the lock: closing the client waits for a callback, which may ask again.
void destroy(Net* net) {
    net->nas.close();
    network::clear(net->cells);
    network::clear(net->networks);
    m2mb_os_free(net);
}

// ---- Answers

void report_failure(Net& net) { net.callback(&net, M2MB_NET_FAILURE, 0, nullptr, net.user_data); }

template <typename Record>
void report(Net& net, M2MB_NET_EVENT event, const Record& record) {
    net.callback(&net, event, sizeof record, &record, net.user_data);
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

template <std::uint32_t kMessage, auto kTake>
void on_answer(pcx_client_handle, std::uint32_t message, void* response, std::uint32_t, void* data,
               std::int32_t) {
    using Response = decltype(response_of(kTake));
    // The buffer begins with its handle, so that it is found again when the answer is lost.
    const m2mb::Ptr<Net*> buffer(static_cast<Net**>(data));
    Net& net = **buffer;
    if (net.is_ending) return;
    if (response != nullptr && message == kMessage) {
        kTake(net, *static_cast<const Response*>(response));
    } else {
        TRACE(ERROR, "%s:%d: received resp pointer is NULL, or wrong msg_id: %d", __func__,
              __LINE__, int(message));
        report_failure(net);
    }
    --net.in_flight;
}

// Sends a request that has been counted. `kTake` gets the modem's answer.
template <std::uint32_t kMessage, auto kTake, typename... Request>
int send(Net& net, const Request&... request) {
    struct Buffer {
        Net* net;
        decltype(response_of(kTake)) response;
    };
    auto buffer = m2mb::make<Buffer>();
    if (buffer != nullptr) {
        buffer->net = &net;
        if (net.nas.send_within(kMessage == kNasScanNetworks ? kScanMs : kPcxAnswerMs,
                                on_answer<kMessage, kTake>, buffer.get(), kMessage, request...,
                                &buffer->response) == kPcxOk) {
            buffer.release();
            return m2mb::kDone;
        }
    }
    --net.in_flight;
    return m2mb::kFailed;
}

template <std::uint32_t kMessage, auto kTake, typename... Request>
int query(Net* net, const Request&... request) {
    return begin_request(net) ? send<kMessage, kTake>(*net, request...) : m2mb::kFailed;
}

void indicate(Net& net, const M2MB_NET_REGISTRATION_T& registration) {
    if (!net.has_indications || net.is_ending) return;
    net.is_indicating = true;
    net.indicated = registration;
    report(net, M2MB_NET_REGISTRATION_IND, net.indicated);
    net.is_indicating = false;
}

void m2mb_net_callback(pcx_client_handle client, std::uint32_t message, void* buffer,
                       std::uint32_t length, void* handle) {
    Net& net = *static_cast<Net*>(handle);
    nas_system_info_ind indication;
    if (message != kNasSystemInfo ||
        pcx::decode(client, message, buffer, length, &indication) != kPcxOk) {
        TRACE(DEBUG, "%s: indication %u is ignored", __func__, unsigned(message));
        return;
    }
    indicate(net, network::registration_of(indication));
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

bool enable_and_wait(Net& net, const nas_indication_register_req& request) {
    Outcome answer{};
    if (net.nas.ask(kNasRegisterIndications, request, &answer, kAnswerWaitMs) != kPcxOk ||
        answer.result != 0) {
        return false;
    }
    net.has_indications = request.system_info;
    return true;
}

// What has changed while the service was away.
bool catch_up(void* handle, const nas_system_info_resp& answer) {
    Net& net = *static_cast<Net*>(handle);
    const M2MB_NET_REGISTRATION_T now = network::registration_of(answer);
    if (answer.result == 0 && now != net.indicated) indicate(net, now);
    return true;
}

void enable_again(void* handle) {
    const Net& net = *static_cast<const Net*>(handle);
    if (!net.has_indications || net.is_ending) return;
    nas_indication_register_req request{};
    request.system_info_present = request.system_info = 1;
    net.nas.insist(kNasRegisterIndications, request);
    net.nas.insist<nas_system_info_resp>(kNasGetSystemInfo, catch_up);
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
    Net* net = callback != nullptr ? m2mb::make<Net>().release() : nullptr;
    if (net == nullptr) return m2mb::kFailed;
    net->callback = callback;
    net->user_data = user_data;
    if (net->nas.open(M2MB_PCX_NAS, m2mb_net_callback, net, enable_again) && m2m_pcx_at_clnt()) {
        const Lock lock(g.mutex);
        if (m2mb_AddHandleIntoList(&g.handles, &g.keeping, net) == 1) *out = net;
    }
    if (*out == nullptr) destroy(net);
    return m2mb::done_if(*out != nullptr);
}

int m2mb_net_deinit(Net* handle) {
    if (!unlist(handle, false)) return m2mb::kFailed;
    destroy(handle);
    return m2mb::kDone;
}

void m2mb_net_release(Net* handle) {
    if (unlist(handle, true)) destroy(handle);
}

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
    if (indication != M2MB_NET_REGISTRATION_IND || !begin_request(handle)) return m2mb::kFailed;
    nas_indication_register_req request{};
    request.system_info_present = 1;
    request.system_info = enable != 0;
    if (enable == 0) handle->nas.forget(kNasRegisterIndications);
    bool is_done = false;
    if (handle->is_indicating) {
        TRACE(ERROR, "%s@%d: RegInUse", __func__, __LINE__);
    } else if (handle->is_async) {
        handle->wants_indications = enable != 0;
        return send<kNasRegisterIndications, take_enabling>(*handle, request);
    } else {
        is_done = enable_and_wait(*handle, request);
    }
    --handle->in_flight;
    return m2mb::done_if(is_done);
}

int m2mb_net_conf(Net* handle, std::uint32_t, std::uint32_t selector, ...) {
    const Lock lock(g.mutex);
    if (!is_listed(handle)) {
        TRACE(ERROR, "BAD POINTER");
        return m2mb::kInvalid;
    }
    std::va_list values;
    va_start(values, selector);
    const int result = configure(*handle, selector, values);
    va_end(values);
    return result;
}
