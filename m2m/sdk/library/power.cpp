#include "m2m/m2mb/power/power.h"

#include "m2m/m2mb/power/family/records.h"
#include "m2m/sdk/library/listening.h"

using module::about;

struct M2MB_POWER_T : module::Listening<M2MB_POWER_CALLBACK> {};

namespace {

template <typename Request>
int ask(std::uint32_t subfunction, const Request& request) {
    return module::ask(M2MB_FAMILY_POWER, subfunction, request, 0).result;
}

void on_event(std::uint32_t handle, const M2MB_RM_IND_T& event) {
    auto* power = reinterpret_cast<M2MB_POWER_T*>(handle);
    if (power->callback == nullptr) return;
    power->callback(power, event.event, event.data_size, event.data, power->user_data);
}

}  // namespace

int m2mb_power_init(M2MB_POWER_T** out, M2MB_POWER_CALLBACK callback, void* user_data) {
    if (out == nullptr || *out != nullptr) return m2mb::kInvalid;
    return module::open_listening(out, callback, user_data, on_event, [](M2MB_REQUEST_T request) {
        return ask(M2MB_POWER_INIT, request);
    });
}
int m2mb_power_deinit(M2MB_POWER_T* handle) {
    return module::close_listening(handle, ask(M2MB_POWER_DEINIT, about(handle)));
}

int m2mb_power_turn_off(M2MB_POWER_T* handle, std::uint8_t mode) {
    return ask(M2MB_POWER_TURN_OFF, M2MB_POWER_TURN_OFF_T{0, 0, about(handle).handle, mode});
}
