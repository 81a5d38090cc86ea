#include "m2m/fota/api/fota.h"

#include "m2m/m2mb/fota/family/records.h"
#include "m2m/sdk/library/listening.h"

using module::about;

struct M2MB_FOTA_T : module::Listening<M2MB_FOTA_CALLBACK> {};

namespace {

template <typename Request>
int ask(std::uint32_t subfunction, const Request& request) {
    return module::ask(M2MB_FAMILY_FOTA, subfunction, request, 0).byte;
}

void on_event(std::uint32_t handle, const M2MB_RM_IND_T& event) {
    auto* fota = reinterpret_cast<M2MB_FOTA_T*>(handle);
    if (fota->callback == nullptr) return;
    fota->callback(fota, event.event, event.data_size, event.data, fota->user_data);
}

}  // namespace

int m2mb_fota_init(M2MB_FOTA_T** out, M2MB_FOTA_CALLBACK callback, void* user_data) {
    return module::open_listening(out, callback, user_data, on_event, [](M2MB_REQUEST_T request) {
        return ask(M2MB_FOTA_INIT, request);
    });
}
int m2mb_fota_deinit(M2MB_FOTA_T* handle) {
    return module::close_listening(handle, ask(M2MB_FOTA_DEINIT, about(handle)));
}

int m2mb_fota_get_delta(M2MB_FOTA_T* handle, std::uint8_t type, const void* parameters) {
    return ask(M2MB_FOTA_GET_DELTA, M2MB_FOTA_GET_DELTA_T{about(handle), type, parameters});
}
int m2mb_fota_reset(M2MB_FOTA_T* handle) { return ask(M2MB_FOTA_RESET, about(handle)); }
int m2mb_fota_result_code_get(M2MB_FOTA_T* handle, std::uint8_t* code) {
    return ask(M2MB_FOTA_RESULT_CODE_GET, M2MB_FOTA_RESULT_CODE_GET_T{about(handle), code});
}

int m2mb_fota_config_set(M2MB_FOTA_T* handle, std::uint16_t verbose, std::uint16_t speed) {
    return ask(M2MB_FOTA_CONFIG_SET, M2MB_FOTA_CONFIG_SET_T{about(handle), verbose, speed});
}
int m2mb_fota_config_get(M2MB_FOTA_T* handle, std::uint16_t* verbose, std::uint16_t* speed) {
    return ask(M2MB_FOTA_CONFIG_GET, M2MB_FOTA_CONFIG_GET_T{about(handle), verbose, speed});
}

int m2mb_fota_update_package_info_get(M2MB_FOTA_T* handle, std::uint32_t* block_size,
                                      std::uint32_t* area_size) {
    return ask(M2MB_FOTA_INFO_GET, M2MB_FOTA_INFO_GET_T{about(handle), block_size, area_size});
}
int m2mb_fota_update_package_write(M2MB_FOTA_T* handle, std::uint32_t offset, const void* block) {
    return ask(M2MB_FOTA_WRITE, M2MB_FOTA_WRITE_T{about(handle), offset, block});
}
int m2mb_fota_update_package_check_setup(M2MB_FOTA_T* handle, std::uint8_t action) {
    return ask(M2MB_FOTA_CHECK, M2MB_FOTA_CHECK_T{about(handle), action});
}

int m2mb_fota_start(M2MB_FOTA_T* handle) { return ask(M2MB_FOTA_START, about(handle)); }
int m2mb_fota_abort(M2MB_FOTA_T* handle) { return ask(M2MB_FOTA_ABORT, about(handle)); }
int m2mb_fota_state_get(M2MB_FOTA_T* handle, std::uint16_t* state) {
    return ask(M2MB_FOTA_STATE_GET, M2MB_FOTA_STATE_GET_T{about(handle), state});
}
