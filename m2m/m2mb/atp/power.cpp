#include "m2m/m2mb/atp/power.h"

#include "m2m/m2mb/trace/trace.h"
#include "m2m/m2mb/vsd/vsd.h"
#include "m2m/serial/hw_asc.h"

TRACE_SOURCE("m2mb_atp", TC_ATI);

namespace atp {
namespace {

std::uint32_t requested_of[2];  // the power state of each UART that the parser has brought about

bool read(std::uint32_t user_port, hw_asc_request request, std::uint32_t* value) {
    return VSD_Ioctl(user_port, request, 1, value) == 0;
}

bool saves_power(std::uint32_t user_port) {
    constexpr std::uint32_t kPowerSaving = 5;
    std::uint32_t level;
    return read(user_port, HW_ASC_GET_LEVEL, &level) && level == kPowerSaving;
}

void _m2mb_atp_set_uart_power_state(const M2MB_ATP_INSTANCE_T& instance, std::uint32_t state) {
    const std::uint32_t lower_port = VSD_GetLowerPort(instance.user_port);
    if (lower_port != HW_ASC0 && lower_port != HW_ASC1) return;
    if (!saves_power(instance.user_port)) {
        TRACE(DEBUG, "+CFUN is not 5, do nothing");
        return;
    }
    std::uint32_t& requested = requested_of[lower_port - HW_ASC0];
    std::uint32_t current;
    if (!read(instance.user_port, HW_ASC_GET_POWER, &current)) return;
    if (state == requested || state == current) return;
    const bool is_set = VSD_Ioctl(instance.user_port, HW_ASC_SET_POWER, 1, &state) == 0;
    requested = is_set && state == 1 ? 1 : 0;
}

}  // namespace

void _m2mb_atp_mu_tx_is_on(const M2MB_ATP_INSTANCE_T& instance) {
    const bool has_line = VSD_GetLowerPort(instance.user_port) == HW_ASC0 && instance.flow_control;
    std::uint32_t line;
    // At other levels the UART itself waits for the line, and goes on with it.
    const bool is_off = has_line && saves_power(instance.user_port) &&
                        read(instance.user_port, HW_ASC_GET_CTS, &line) && line == 0;
    if (is_off) {
        VSD_TxSuspend(instance.user_port);
    } else {
        let_go(instance);
        _m2mb_atp_set_uart_power_state(instance, 1);
    }
}

void let_go(const M2MB_ATP_INSTANCE_T& instance) {
    if (VSD_GetLowerPort(instance.user_port) == HW_ASC0) VSD_TxResume(instance.user_port);
}

void release_uart(const M2MB_ATP_INSTANCE_T& instance) {
    _m2mb_atp_set_uart_power_state(instance, 0);
}

void m2mb_atp_process_dtr(std::uint32_t value) {
    if (value != 1) return;
    for (const M2MB_ATP_INSTANCE_T& instance : instances) VSD_TxResume(instance.user_port);
}

}  // namespace atp
