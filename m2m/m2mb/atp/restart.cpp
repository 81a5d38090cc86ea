#include "m2m/m2mb/atp/restart.h"

#include <utility>

#include "core/buses/vsd/vsd.h"
#include "m2m/m2mb/atp/host.h"
#include "m2m/m2mb/atp/modem_parser.h"
#include "m2m/m2mb/atp/settings.h"
#include "m2m/m2mb/atp/task.h"
#include "m2m/m2mb/atp/unsolicited.h"
#include "m2m/m2mb/vsd/vsd.h"
#include "m2m/serial/hw_asc.h"

namespace atp {
namespace {

bool stored(const M2MB_ATP_INSTANCE_T& instance, const char* name, bool otherwise) {
    std::uint8_t value;
    const int result =
        m2mb_atp_profile_param_get(nullptr, instance.number, name, &value, sizeof value);
    return result == m2mb::kDone ? value != 0 : otherwise;
}

void urge_modem(M2MB_ATP_INSTANCE_T& instance) {
    constexpr std::string_view kEscape = "\x1b";
    if (std::exchange(instance.prompt_open, false)) forward_data(instance.number, kEscape);
    if (instance.state != State::kOnline) return;
    // Data mode ends when DTR falls. It may have been low before, so it swings until then.
    instance.dtr_swing = !instance.dtr_swing;
    m2m_vsd_set_dtr(instance.number, !instance.dtr_swing);
}

// A channel keeps its own flow mode, and counts as ready until its host says otherwise.
void settle_at_port(const M2MB_ATP_INSTANCE_T& instance, bool keeps_settings) {
    const std::uint32_t port = VSD_GetLowerPort(instance.user_port);
    const bool is_serial = VSD_IsSerial(port);
    m2m_vsd_set_dtr(instance.number, is_serial ? HW_ASC_GetDtr(port) == 1 : port != HW_ASC_NULL);
    if (port == HW_ASC_NULL) return;
    VSD_SetOnline(instance.user_port, false);
    const bool echo = keeps_settings ? instance.echo : stored(instance, "Eset", instance.echo);
    const bool flow = keeps_settings ? instance.flow_control : stored(instance, "nKset", false);
    set_echo(instance.number, echo);  // data mode has switched it off
    if (is_serial) set_flow_control(instance.number, flow);
}

}  // namespace

bool restart_without_host(M2MB_ATP_INSTANCE_T& instance, bool awaits_input) {
    if (!has_lost_host(instance) || !awaits_input) return false;
    if (instance.restarts) return true;
    instance.restarts = instance.keeps_settings = true;
    tell(instance.number, M2MB_ATP_CHAR_IND);
    return true;
}

void restart_elsewhere(M2MB_ATP_INSTANCE_T& instance, bool keeps_settings) {
    instance.restarts = true;
    instance.keeps_settings = keeps_settings;
    lose_host(instance);
    instance.left_input = 0;  // it stays at the old port
}

void go_on_restarting(M2MB_ATP_INSTANCE_T& instance) {
    const bool is_busy = instance.state >= State::kRunning || instance.modem_leaves_data;
    if (is_busy && !awaits_input(instance)) return urge_modem(instance);
    if (instance.left_input != 0 && drop_left_input(instance)) return;
    _extatp_tx_data(instance);  // drops the last of the modem's output
    const bool keeps_settings = instance.keeps_settings;
    static_cast<Progress&>(instance) = {
        .echo = instance.echo, .flow_control = instance.flow_control, .look_at_port = true};
    instance.input.command = nullptr;  // its handler may still want to end it
    settle_at_port(instance, keeps_settings);
    flush_unsolicited(instance);
}

}  // namespace atp

void resume_instance(std::uint32_t number) {
    atp::M2MB_ATP_INSTANCE_T* instance = atp::find_instance(number);
    if (instance == nullptr || instance->state != atp::State::kRunning) return;
    if (std::exchange(instance->restarts, false)) atp::settle_at_port(*instance, true);
}
