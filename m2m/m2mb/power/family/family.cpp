#include "m2m/m2mb/power/family/family.h"

#include "m2m/m2mb/power/family/records.h"
#include "m2m/m2mb/power/power.h"
#include "m2m/m2mb/rm/rm.h"

namespace {

M2MB_POWER_T* to_power(std::uint32_t internal) { return reinterpret_cast<M2MB_POWER_T*>(internal); }

int init(std::uint32_t handle, M2MB_RM_CLIENT_T* client) {
    M2MB_POWER_T* power = nullptr;
    if (m2mb_power_init(&power, nullptr, client) != 1) return 0;
    const auto internal = reinterpret_cast<std::uint32_t>(power);
    // Another task of the module may have closed one at this address and not yet forgotten it.
    m2mb_rm_handle_remove(client, M2MB_FAMILY_POWER, M2MB_RM_BY_INTERNAL, internal);
    if (m2mb_rm_handle_add(client, M2MB_FAMILY_POWER, internal, handle) == 1) return 1;
    m2mb_power_deinit(power);
    return 0;
}

std::int32_t m2mb_power_dispatcher_req_priv(std::uint32_t subfunction, void* request,
                                            void* response, M2MB_RM_CLIENT_T* client) {
    if (subfunction > M2MB_POWER_TURN_OFF) return M2MB_REQIND_NOT_SERVED;
    if (request == nullptr || response == nullptr) return M2MB_REQIND_ERROR_INVALID_PARAMETER;
    const std::uint32_t handle = static_cast<const M2MB_REQUEST_T*>(request)->handle;
    std::int32_t& result = static_cast<M2MB_RESPONSE_T*>(response)->result;
    if (subfunction == M2MB_POWER_INIT) {
        result = init(handle, client);
        return M2MB_RESULT_SUCCESS;
    }

    M2MB_POWER_T* power =
        to_power(m2mb_rm_handle_get(client, M2MB_FAMILY_POWER, M2MB_RM_TO_INTERNAL, handle));
    if (subfunction == M2MB_POWER_DEINIT) {
        result = m2mb_power_deinit(power);
        if (result == 1) {
            m2mb_rm_handle_remove(client, M2MB_FAMILY_POWER, M2MB_RM_BY_USER, handle);
        }
        return M2MB_RESULT_SUCCESS;
    }
    const std::uint8_t mode = static_cast<const M2MB_POWER_TURN_OFF_T*>(request)->mode;
    result = m2mb_power_turn_off(power, mode);
    return mode <= M2MB_POWER_SHUTDOWN ? M2MB_RESULT_SUCCESS : 1;
}

constexpr std::uint16_t kSizes[] = {sizeof(M2MB_REQUEST_T), sizeof(M2MB_REQUEST_T),
                                    sizeof(M2MB_POWER_TURN_OFF_T)};
constexpr M2MB_RM_FAMILY_T kFamily = {
    .sizes = m2mb_rm_sizes<kSizes, 16>,
    .dispatch = m2mb_power_dispatcher_req_priv,
    .release = [](std::uint32_t power) { m2mb_power_deinit(to_power(power)); },
};

}  // namespace

void m2mb_power_register() { m2mb_rm_register_family(M2MB_FAMILY_POWER, kFamily); }
