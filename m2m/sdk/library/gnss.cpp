#include "m2m/m2mb/gnss/gnss.h"

#include "m2m/m2mb/gnss/family/records.h"
#include "m2m/sdk/library/listening.h"

using module::about;

struct M2MB_GNSS_T : module::Listening<M2MB_GNSS_CALLBACK> {};

namespace {

template <typename Request>
int ask(std::uint32_t subfunction, const Request& request) {
    return module::ask(M2MB_FAMILY_GNSS, subfunction, request, 0).byte;
}

void on_event(std::uint32_t handle, const M2MB_RM_IND_T& event) {
    auto* gnss = reinterpret_cast<M2MB_GNSS_T*>(handle);
    if (gnss->callback == nullptr) return;
    gnss->callback(gnss, event.event, event.data_size, event.data, gnss->user_data);
}

}  // namespace

int m2mb_gnss_init(M2MB_GNSS_T** out, M2MB_GNSS_CALLBACK callback, void* user_data) {
    return module::open_listening(out, callback, user_data, on_event, [](M2MB_REQUEST_T request) {
        return ask(M2MB_GNSS_INIT, request);
    });
}
int m2mb_gnss_deinit(M2MB_GNSS_T* handle) {
    return module::close_listening(handle, ask(M2MB_GNSS_DEINIT, about(handle)));
}

int m2mb_gnss_enable(M2MB_GNSS_T* handle, std::uint8_t service) {
    return ask(M2MB_GNSS_ENABLE, M2MB_GNSS_SWITCH_T{about(handle), service});
}
int m2mb_gnss_disable(M2MB_GNSS_T* handle, std::uint8_t service) {
    return ask(M2MB_GNSS_DISABLE, M2MB_GNSS_SWITCH_T{about(handle), service});
}

int m2mb_gnss_start(M2MB_GNSS_T* handle) { return ask(M2MB_GNSS_START, about(handle)); }
int m2mb_gnss_stop(M2MB_GNSS_T* handle) { return ask(M2MB_GNSS_STOP, about(handle)); }
