// Network access: which systems the modem may select, and how long it may sleep between pagings.
#include <algorithm>

#include "dataservices/iot_app/pcx/nas.h"

IOTAPP_LOG_SOURCE("iotapp_pcx_nas");

using namespace iotapp;

namespace {

constexpr int kCannotBeSet = -2;
constexpr int kValueRefused = -8;
constexpr std::uint8_t kDetach = 1, kAttach = 2;
constexpr std::uint8_t kLteRadio = 8;

using Values = std::span<const std::uint32_t>;

template <class Value>
device_info_list* new_list(bool present, const Value* values, std::uint32_t count) {
    auto* list = static_cast<device_info_list*>(present ? heap::calloc(1, sizeof(device_info_list))
                                                        : nullptr);
    if (list == nullptr) return nullptr;
    list->count = std::min<std::uint32_t>(count, std::size(list->values));
    std::copy_n(values, list->count, list->values);
    return list;
}

template <class Value, std::size_t Size>
bool put_list(std::uint8_t& present, Value (&to)[Size], std::uint32_t& count, Values values) {
    present = 1;
    count = std::min(values.size(), Size);
    std::copy_n(values.begin(), count, to);
    return true;
}

bool put_preference(nas_set_selection_req& to, unsigned id, Values values) {
    if (values.empty()) return false;
    switch (id) {
        case kInfoCiotMode:
            return put_list(to.ciot_mode_present, to.ciot_mode, to.ciot_mode_count, values);
        case kInfoM1Bands:
            return put_list(to.m1_bands_present, to.m1_bands, to.m1_bands_count, values);
        case kInfoNb1Bands:
            return put_list(to.nb1_bands_present, to.nb1_bands, to.nb1_bands_count, values);
        case kInfoModePreference:
            to.mode_present = 1;
            to.mode = values[0];
            return true;
        case kInfoAcquisitionOrder:
            return put_list(to.acquisition_order_present, to.acquisition_order,
                            to.acquisition_order_count, values);
        default:
            return false;
    }
}

// Without LTE service there is no mode to name, and the modem takes its default.
template <class Request>
Request for_current_mode() {
    const int mode = pcx_nas_get_lte_op_mode();
    Request request{};
    request.rat_present = 1;
    request.rat = kLteRadio;
    request.lte_mode_present = mode > 0;
    request.lte_mode = std::max(mode, 0);
    return request;
}

}  // namespace

int iotapp_pcx_get_mode_pref() {
    const auto answer = nas.ask<nas_get_selection_resp>(kNasGetSelection);
    return answer ? answer->mode : -1;
}

device_info_list* pcx_nas_get_sys_sel_pref(unsigned id) {
    const auto in = nas.ask<nas_get_selection_resp>(kNasGetSelection);
    if (!in) return nullptr;
    switch (id) {
        case kInfoCiotMode:
            return new_list(in->ciot_mode_present, in->ciot_mode, in->ciot_mode_count);
        case kInfoM1Bands:
            return new_list(in->m1_bands_present, in->m1_bands, in->m1_bands_count);
        case kInfoNb1Bands:
            return new_list(in->nb1_bands_present, in->nb1_bands, in->nb1_bands_count);
        case kInfoModePreference:
            return new_list(in->mode_present, &in->mode, 1);
        case kInfoAcquisitionOrder:
            return new_list(in->acquisition_order_present, in->acquisition_order,
                            in->acquisition_order_count);
        default:
            return nullptr;
    }
}

int pcx_nas_set_sys_sel_pref(unsigned id, std::uint32_t count, const std::uint32_t* values) {
    nas_set_selection_req request{};
    if ((id == kInfoDetach || id == kInfoAttach) && count == 0 && values == nullptr) {
        request.packet_service_present = 1;
        request.packet_service = id == kInfoDetach ? kDetach : kAttach;
    } else if (values == nullptr || !put_preference(request, id, {values, count})) {
        return kCannotBeSet;
    }
    const auto answer = nas.change(kNasSetSelection, request);
    if (!answer) return answer.error() == kPcxErrorSettingRefused ? kValueRefused : -1;
    IOTAPP_LOG(HIGH, "......successfully set the value.......  \n");
    return 0;
}

int nas_set_edrx_params(std::uint8_t value) {
    auto request = for_current_mode<nas_set_edrx_req>();
    request.enabled_present = request.enabled = 1;
    request.cycle_present = request.paging_window_present = 1;
    request.cycle = value & 0xF;
    request.paging_window = value >> 4;
    const int error = nas.change(kNasSetEdrx, request).error();
    if (error == 0) return 0;
    IOTAPP_LOG(ERROR,
               "Failed to get the response of setting the smsc address from pcx pcx_err = %d.",
               error);
    return -1;
}

int nas_get_edrx_params(std::uint8_t* value) {
    if (value == nullptr) return -1;
    const auto answer =
        nas.ask<nas_get_edrx_resp>(kNasGetEdrx, for_current_mode<nas_get_edrx_req>());
    if (!answer) {
        IOTAPP_LOG(ERROR, "PCX error while fetching EDRX Parameters. error = %d", answer.error());
        return -1;
    }
    if (answer->cycle_present || answer->paging_window_present) {
        *value = (answer->cycle & 0xF) | answer->paging_window << 4;
    }
    return 0;
}
