#include "m2m/at/base/group.h"

namespace at_base {

void start_group(M2MB_ATP_T* parser, const char* name, atptask_command command) {
    constexpr std::uint32_t kFlags = M2MB_ATP_WITHOUT_PIN | M2MB_ATP_WITHOUT_SIM;
    atptask_ctx* group = nullptr;
    if (atptask_init(&group) == 1) {
        atptask_cmd_register(parser, name, kFlags, command, nullptr, group);
    }
}

const M2MB_ATP_PARAM_T* input_of(M2MB_ATP_T* parser, std::uint16_t instance) {
    M2MB_ATP_PARAM_T* input = nullptr;
    return m2mb_atp_get_input_data(parser, instance, &input) == m2mb::kDone ? input : nullptr;
}

void finish(M2MB_ATP_T* parser, std::uint16_t instance, bool success) {
    constexpr std::int32_t kNotSupported = 4;
    if (success) {
        m2mb_atp_release(parser, instance, M2MB_ATP_OK, 0);
    } else {
        m2mb_atp_release(parser, instance, M2MB_ATP_CME_ERROR, kNotSupported);
    }
}

}  // namespace at_base
