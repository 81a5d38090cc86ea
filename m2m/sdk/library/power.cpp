#include "m2m/m2mb/power/power.h"

#include "m2m/m2mb/os/os.h"
#include "m2m/m2mb/power/family/records.h"
#include "m2m/sdk/library/client.h"

struct M2MB_POWER_T {
    module::Listener listener;
    M2MB_POWER_CALLBACK callback;
    void* user_data;
};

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
    auto* power = static_cast<M2MB_POWER_T*>(m2mb_os_calloc(sizeof(M2MB_POWER_T)));
    if (power == nullptr) return m2mb::kFailed;
    *power = {{on_event, reinterpret_cast<std::uint32_t>(power), nullptr}, callback, user_data};
    const int result = ask(M2MB_POWER_INIT, module::about(power));
    if (result != m2mb::kDone) {
        m2mb_os_free(power);
        return result;
    }
    module::listen(power->listener);
    *out = power;
    return m2mb::kDone;
}

int m2mb_power_deinit(M2MB_POWER_T* handle) {
    const int result = ask(M2MB_POWER_DEINIT, module::about(handle));
    if (result != m2mb::kDone) return result;
    module::ignore(handle->listener);
    m2mb_os_free(handle);
    return m2mb::kDone;
}

int m2mb_power_turn_off(M2MB_POWER_T* handle, std::uint8_t mode) {
    const M2MB_REQUEST_T about = module::about(handle);
    return ask(M2MB_POWER_TURN_OFF, M2MB_POWER_TURN_OFF_T{0, 0, about.handle, mode});
}
