#include "m2m/m2mb/pdc/pdc.h"

#include <algorithm>
#include <utility>

#include "m2m/m2mb/modem/handles.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/pdc/packages.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_pdc", TC_GENERIC);

struct M2MB_PDC_T : m2mb::ModemHandle<M2MB_PDC_CALLBACK> {};

namespace {

constexpr std::uint32_t kNoIndex = ~0u;
constexpr pdc_type_req kSoftware{kPdcSoftware};

m2mb::ModemHandles<M2MB_PDC_T> g_handles;
std::uint32_t g_asked_index = kNoIndex;  // information does not say whose it is

void tell(M2MB_PDC_T& handle, M2MB_PDC_EVENT event, std::uint16_t error,
          const void* data = nullptr) {
    if (handle.callback != nullptr) handle.callback(&handle, event, error, data, handle.user_data);
}

void tell_list(M2MB_PDC_T& handle, M2MB_PDC_EVENT event, std::uint16_t error) {
    tell(handle, event, error, error == 0 ? pdc::list() : nullptr);
}

// ---- Indications

void on_changed(M2MB_PDC_T& handle, pdc_changed_ind& in) {
    M2MB_PDC_CHANGE_T change{in.configuration.type, {}};
    change.entry.id_length = in.configuration.id_count;
    change.entry.id = in.configuration.id;
    tell(handle, M2MB_PDC_CHANGED, 0, &change);
}

void on_selection(M2MB_PDC_T& handle, pdc_selected_ind& in) {
    const bool is_answer = in.error == 0 || in.error == kPcxErrorNotProvisioned;  // none selected
    if (is_answer) pdc::mark_selected(in);
    tell_list(handle, M2MB_PDC_GOT_SELECTED, is_answer ? 0 : in.error);
}

void on_list(M2MB_PDC_T& handle, pdc_list_ind& in) {
    pdc::replace_list(in);
    tell_list(handle, M2MB_PDC_LISTED, in.error);
}

void on_information(M2MB_PDC_T& handle, pdc_information_ind& in) {
    const bool is_stored = pdc::describe(std::exchange(g_asked_index, kNoIndex), in);
    tell(handle, M2MB_PDC_GOT_INFO, in.error, is_stored ? pdc::list() : nullptr);
}

template <M2MB_PDC_EVENT kEvent, typename Indication>
void on_done(M2MB_PDC_T& handle, Indication& in) {
    tell_list(handle, kEvent, in.error);
}

void m2mb_pdc_callback(pcx_client_handle client, std::uint32_t message, void* buffer,
                       std::uint32_t length, void* data) {
    auto* handle = static_cast<M2MB_PDC_T*>(data);
    if (!g_handles.has(handle)) return;
    const auto decode_for = [&]<typename Indication>(void (*use)(M2MB_PDC_T&, Indication&)) {
        const auto in = m2mb::make<Indication>();
        if (in == nullptr || pcx::decode(client, message, buffer, length, in.get()) != kPcxOk) {
            return tell(*handle, M2MB_PDC_UNREADABLE, 0);
        }
        use(*handle, *in);
    };
    switch (message) {
        case kPdcChanged:
            return decode_for(on_changed);
        case kPdcGetSelected:
            return decode_for(on_selection);
        case kPdcSelect:
            return decode_for(on_done<M2MB_PDC_SELECTED, pdc_done_ind>);
        case kPdcList:
            return decode_for(on_list);
        case kPdcGetInformation:
            return decode_for(on_information);
        case kPdcGetDefault:
            return decode_for(on_done<M2MB_PDC_GOT_DEFAULT, pdc_information_ind>);
        case kPdcDeactivate:
            return decode_for(on_done<M2MB_PDC_DEACTIVATED, pdc_done_ind>);
        default:
            TRACE(DEBUG, "unknown indication %#06x", unsigned(message));
    }
}

// ---- Requests

// Where an indication follows, only a failure is told here.
template <M2MB_PDC_EVENT kEvent, typename Response>
void m2mb_pdc_manage_async_resp(M2MB_PDC_T& handle, std::uint32_t, const void* data) {
    const auto* response = static_cast<const Response*>(data);
    std::uint16_t error = M2MB_PDC_LOST;
    if (response != nullptr && (response->result == 0 || response->error != 0)) {
        error = static_cast<std::uint16_t>(response->error);
    }
    if (error != 0 || kEvent <= M2MB_PDC_REGISTERED) tell(handle, kEvent, error);
}

template <M2MB_PDC_EVENT kEvent, typename Response = pcx_result_resp, typename... Request>
int send(M2MB_PDC_T* handle, pdc_message_id message, const Request&... request) {
    if (!g_handles.has(handle)) return m2mb::kInvalid;
    return m2mb::done_if(g_handles.send<Response>(
        handle, m2mb_pdc_manage_async_resp<kEvent, Response>, message, request...));
}

template <M2MB_PDC_EVENT kEvent>
int send_about(M2MB_PDC_T* handle, pdc_message_id message, std::uint32_t index) {
    if (!g_handles.has(handle)) return m2mb::kInvalid;
    const M2MB_PDC_ENTRY_T* entry = pdc::entry(index);
    if (entry == nullptr) return m2mb::kFailed;
    pdc_configuration_req request{};
    request.configuration.type = kPdcSoftware;
    request.configuration.id_count = entry->id_length;
    std::copy_n(entry->id, entry->id_length, request.configuration.id);
    return send<kEvent>(handle, message, request);
}

}  // namespace

int m2mb_pdc_init(M2MB_PDC_T** out, M2MB_PDC_CALLBACK callback, void* user_data) {
    if (out == nullptr) return m2mb::kInvalid;
    *out = g_handles.open(M2MB_PCX_PDC, m2mb_pdc_callback, callback, user_data);
    if (*out == nullptr) TRACE(ERROR, "Error: PDC not initialized.");
    return m2mb::done_if(*out != nullptr);
}

int m2mb_pdc_deinit(M2MB_PDC_T* handle) {
    if (handle == nullptr) return m2mb::kInvalid;
    g_handles.close(handle);
    return m2mb::kDone;
}

int m2mb_pdc_reset(M2MB_PDC_T* handle) { return send<M2MB_PDC_RESET>(handle, kPdcReset); }

int m2mb_pdc_register_indications(M2MB_PDC_T* handle) {
    return send<M2MB_PDC_REGISTERED>(handle, kPdcRegisterIndications,
                                     pdc_indication_register_req{1, 1});
}

int m2mb_pdc_get_supported_msgs(M2MB_PDC_T* handle) {
    return send<M2MB_PDC_SUPPORTED_MSGS, pdc_supported_messages_resp>(handle,
                                                                      kPdcGetSupportedMessages);
}

int m2mb_pdc_list_configs(M2MB_PDC_T* handle) {
    return send<M2MB_PDC_LISTED>(handle, kPdcList, kSoftware);
}

int m2mb_pdc_get_selected_config(M2MB_PDC_T* handle) {
    return send<M2MB_PDC_GOT_SELECTED>(handle, kPdcGetSelected, kSoftware);
}

int m2mb_pdc_get_default_config_info(M2MB_PDC_T* handle) {
    return send<M2MB_PDC_GOT_DEFAULT>(handle, kPdcGetDefault, kSoftware);
}

int m2mb_pdc_deactivate_config(M2MB_PDC_T* handle) {
    return send<M2MB_PDC_DEACTIVATED>(handle, kPdcDeactivate, kSoftware);
}

int m2mb_pdc_set_selected_config(M2MB_PDC_T* handle, std::uint32_t index) {
    return send_about<M2MB_PDC_SELECTED>(handle, kPdcSelect, index);
}

int m2mb_pdc_get_config_info(M2MB_PDC_T* handle, std::uint32_t index) {
    g_asked_index = index;  // the indication may come before the call returns
    const int result = send_about<M2MB_PDC_GOT_INFO>(handle, kPdcGetInformation, index);
    if (result != m2mb::kDone) g_asked_index = kNoIndex;
    return result;
}
