#include "m2m/m2mb/fota/family/family.h"

#include <algorithm>
#include <cstring>

#include "m2m/fota/api/fota.h"
#include "m2m/fota/base.h"
#include "m2m/m2mb/fota/family/records.h"
#include "m2m/m2mb/rm/family.h"

namespace {

using Handles = rm::Handles<M2MB_FAMILY_FOTA, M2MB_FOTA_T*, m2mb_fota_release>;

M2MB_FOTA_T* find(const rm::Call& call, const auto& request) {
    return Handles::find(call, request.about.handle);
}

int init(rm::Call& call, const M2MB_REQUEST_T& request) {
    M2MB_FOTA_T* fota = nullptr;
    if (m2mb_fota_init(&fota, Handles::forward, call.client) != m2mb::kDone) return m2mb::kFailed;
    return m2mb::done_if(Handles::adopt(call, request.handle, fota));
}

int deinit(rm::Call& call, const M2MB_REQUEST_T& request) {
    return Handles::close(call, request.handle, m2mb_fota_deinit, m2mb::kDone);
}

template <int (*kCall)(M2MB_FOTA_T*)>
int plain(rm::Call& call, const M2MB_REQUEST_T& request) {
    return kCall(Handles::find(call, request.handle));
}

bool copy_in(const rm::Call& call, void* copy, const void* of_module, std::uint32_t size) {
    if (!call.may_read(of_module, size)) return false;
    std::memcpy(copy, of_module, size);
    return true;
}

// Each address is followed from a copy: another task of the module could change it meanwhile.
int get_over_http(rm::Call& call, const M2MB_FOTA_GET_DELTA_T& request) {
    constexpr std::uint32_t kOptionsSize = offsetof(M2MB_FOTA_TLS_T, cipher_count) + 1;
    M2MB_FOTA_HTTP_T http;
    M2MB_FOTA_TLS_T tls{};
    if (!copy_in(call, &http, request.parameters, sizeof http)) return call.refuse();
    if (http.use_tls && http.tls != nullptr) {
        if (!copy_in(call, &tls, http.tls, kOptionsSize)) return call.refuse();
        if (tls.cipher_count != 0 && !call.may_read(tls.ciphers, tls.cipher_count)) {
            return call.refuse();
        }
        http.tls = &tls;
    }
    return m2mb_fota_get_delta(find(call, request), request.type, &http);
}

int get_delta(rm::Call& call, const M2MB_FOTA_GET_DELTA_T& request) {
    if (request.parameters != nullptr) {
        if (request.type == M2MB_FOTA_HTTP) return get_over_http(call, request);
        if (request.type == M2MB_FOTA_FTP &&
            !call.may_read(request.parameters, sizeof(M2MB_FOTA_FTP_T))) {
            return call.refuse();
        }
    }
    return m2mb_fota_get_delta(find(call, request), request.type, request.parameters);
}

int result_code_get(rm::Call& call, const M2MB_FOTA_RESULT_CODE_GET_T& request) {
    return m2mb_fota_result_code_get(find(call, request), request.code);
}

int config_set(rm::Call& call, const M2MB_FOTA_CONFIG_SET_T& request) {
    return m2mb_fota_config_set(find(call, request), request.verbose, request.speed);
}

int config_get(rm::Call& call, const M2MB_FOTA_CONFIG_GET_T& request) {
    return m2mb_fota_config_get(find(call, request), request.verbose, request.speed);
}

int info_get(rm::Call& call, const M2MB_FOTA_INFO_GET_T& request) {
    return m2mb_fota_update_package_info_get(find(call, request), request.block_size,
                                             request.area_size);
}

int write(rm::Call& call, const M2MB_FOTA_WRITE_T& request) {
    const fota::Partition area(fota::kPackageArea);
    if (request.block != nullptr && area.ok() && !call.may_read(request.block, area.block_size())) {
        return call.refuse();
    }
    return m2mb_fota_update_package_write(find(call, request), request.offset,
                                          area.ok() ? request.block : nullptr);
}

int check(rm::Call& call, const M2MB_FOTA_CHECK_T& request) {
    return m2mb_fota_update_package_check_setup(find(call, request), request.action);
}

int state_get(rm::Call& call, const M2MB_FOTA_STATE_GET_T& request) {
    return m2mb_fota_state_get(find(call, request), request.state);
}

constexpr rm::Operation kOperations[] = {
    rm::operation<init>(M2MB_FOTA_INIT),
    rm::operation<deinit>(M2MB_FOTA_DEINIT),
    rm::operation<get_delta>(M2MB_FOTA_GET_DELTA),
    rm::operation<plain<m2mb_fota_reset>>(M2MB_FOTA_RESET),
    rm::operation<result_code_get>(M2MB_FOTA_RESULT_CODE_GET,
                                   rm::writes(&M2MB_FOTA_RESULT_CODE_GET_T::code)),
    rm::operation<config_set>(M2MB_FOTA_CONFIG_SET),
    rm::operation<config_get>(M2MB_FOTA_CONFIG_GET, rm::writes(&M2MB_FOTA_CONFIG_GET_T::verbose),
                              rm::writes(&M2MB_FOTA_CONFIG_GET_T::speed)),
    rm::operation<info_get>(M2MB_FOTA_INFO_GET, rm::writes(&M2MB_FOTA_INFO_GET_T::block_size),
                            rm::writes(&M2MB_FOTA_INFO_GET_T::area_size)),
    rm::operation<write>(M2MB_FOTA_WRITE),
    rm::operation<check>(M2MB_FOTA_CHECK),
    rm::operation<plain<m2mb_fota_start>>(M2MB_FOTA_START),
    rm::operation<plain<m2mb_fota_abort>>(M2MB_FOTA_ABORT),
    rm::operation<state_get>(M2MB_FOTA_STATE_GET, rm::writes(&M2MB_FOTA_STATE_GET_T::state)),
};
constexpr rm::Family m2mb_fota_dispatcher_req_priv = {M2MB_FAMILY_FOTA, kOperations,
                                                      rm::Result::kByte};

}  // namespace

void m2mb_fota_register() { rm::serve<m2mb_fota_dispatcher_req_priv>(); }
