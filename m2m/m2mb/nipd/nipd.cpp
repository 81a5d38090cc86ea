#include "m2m/m2mb/nipd/nipd.h"

#include <algorithm>
#include <array>

#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/pdp/calls.h"
#include "m2m/m2mb/pdp/profiles.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_nipd", TC_NIPD);

struct M2MB_NIPD_T {
    M2MB_NIPD_CALLBACK callback;
    void* user_data;
};

namespace {

struct Context {
    dss_handle call = 0;
    M2MB_NIPD_T* user = nullptr;
    bool is_active = false;
    dss_exception exception = kDssNoException;
};
std::array<Context, pdp::kSlots> g_contexts;

Context context_of(std::uint8_t cid) { return cid < pdp::kSlots ? g_contexts[cid] : Context{}; }

void tell(M2MB_NIPD_T* nipd, M2MB_NIPD_EVENT event, std::uint8_t cid,
          const dss_payload& data = {}) {
    if (nipd->callback == nullptr) return;
    nipd->callback(nipd, event, data.length, data.data, cid, nipd->user_data);
}

// The slot is free at once, so that the context can be activated anew. False when it was no longer
// that call's.
bool end_call(std::uint8_t cid, dss_handle call) {
    const bool is_current = g_contexts[cid].call == call;
    if (is_current) g_contexts[cid] = {};
    dxi_DSS_Rel_Data_Srvc_Hndl(call);
    return is_current;
}

void on_event(dss_handle call, void* handle, dss_event event, dss_payload* payload) {
    auto* nipd = static_cast<M2MB_NIPD_T*>(handle);
    const std::uint8_t cid =
        std::ranges::find(g_contexts, call, &Context::call) - g_contexts.begin();
    if (cid == pdp::kSlots) return;
    if (event == DSS_EVT_NET_IS_CONN) {
        g_contexts[cid].is_active = true;
        tell(nipd, M2MB_NIPD_UP, cid);
    } else if (event == DSS_EVT_NET_NO_NET || event == DSS_EVT_NET_DELADDR) {
        if (end_call(cid, call)) tell(nipd, M2MB_NIPD_DOWN, cid);
    } else if (event == DSS_EVT_NIPD_DL_DATA_E && payload != nullptr && payload->length != 0) {
        tell(nipd, M2MB_NIPD_DATA, cid, *payload);
    }
}

// False unless it is one for data without IP.
bool _m2mb_nipd_getProfileSetting(std::uint8_t cid, wds_read_profile_resp& profile) {
    return pdp::read_profile(cid, &profile) == 0 && profile.apn_present && profile.apn[0] != '\0' &&
           profile.pdp_type_present && profile.pdp_type == kWdsPdpNonIp;
}

void set_credentials(dss_handle call, const char* user, const char* password) {
    if (user != nullptr) {
        TRACE(DEBUG, "Setting username");
        pdp::set_text(call, kDssUserName, user);
    }
    if (password != nullptr) {
        TRACE(DEBUG, "Setting password");
        pdp::set_text(call, kDssPassword, password);
    }
}

}  // namespace

int m2mb_nipd_init(M2MB_NIPD_T** out, M2MB_NIPD_CALLBACK callback, void* user_data) {
    if (out == nullptr) return m2mb::kInvalid;
    *out = m2mb::make<M2MB_NIPD_T>().release();
    if (*out == nullptr) return m2mb::kFailed;
    **out = {callback, user_data};
    return m2mb::kDone;
}

int m2mb_nipd_activate(M2MB_NIPD_T* handle, std::uint8_t cid, const char* user,
                       const char* password, std::uint8_t mo_exception) {
    if (handle == nullptr || cid >= pdp::kSlots) return m2mb::kFailed;
    if (g_contexts[cid].call != 0) return m2mb::kDone;
    wds_read_profile_resp profile;
    if (!_m2mb_nipd_getProfileSetting(cid, profile)) {
        TRACE(ERROR, "cid %d has no profile for non-IP data", cid);
        return m2mb::kFailed;
    }
    _m2mb_init_dss();
    dss_handle call = 0;
    if (dxi_DSS_Get_Data_Srvc_Hndl(on_event, handle, &call) != kDssOk) {
        TRACE(ERROR, "dxi_DSS_Get_Data_Srvc_Hndl ERR");
        return m2mb::kFailed;
    }
    pdp::set_number(call, kDssTechnology, kDssAnyTechnology);
    pdp::set_number(call, kDssExtendedTechnology, kDssNonIpTechnology);
    const bool is_exceptional =
        mo_exception != 0 && pdp::set_number(call, kDssMoException, kDssNonIpException);
    pdp::set_text(call, kDssApn, profile.apn);
    set_credentials(call, user, password);
    if (pdp::set_number(call, kDssProfile, cid) && g_contexts[cid].call == 0) {
        g_contexts[cid] = {call, handle, false,
                           is_exceptional ? kDssNonIpException : kDssNoException};
        if (dxi_DSS_Start_Data_Call(call) == kDssOk) return m2mb::kDone;
    }
    end_call(cid, call);
    return g_contexts[cid].call != 0 ? m2mb::kDone : m2mb::kFailed;  // another's, made meanwhile
}

int m2mb_nipd_deactivate(M2MB_NIPD_T*, std::uint8_t cid) {
    const Context context = context_of(cid);
    if (context.call != 0 && end_call(cid, context.call)) tell(context.user, M2MB_NIPD_DOWN, cid);
    return m2mb::kDone;
}

int m2mb_nipd_get_status(M2MB_NIPD_T*, std::uint8_t cid, std::uint8_t* is_active) {
    if (is_active == nullptr) return m2mb::kFailed;
    *is_active = context_of(cid).is_active;
    return m2mb::kDone;
}

int m2mb_nipd_send(M2MB_NIPD_T*, std::uint8_t cid, const void* data, std::uint32_t length) {
    const Context context = context_of(cid);
    if (context.call == 0) return m2mb::kInvalid;
    return m2mb::done_if(dxi_DSS_Nipd_Send(context.call, data, length, context.exception) ==
                         kDssOk);
}
