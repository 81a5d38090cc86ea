#include "m2m/m2mb/atp/settings.h"

#include <charconv>
#include <string_view>

#include "m2m/m2mb/atp/modem_parser.h"
#include "m2m/m2mb/atp/questions.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/m2mb/vsd/vsd.h"
#include "m2m/serial/hw_asc.h"

TRACE_SOURCE("m2mb_atp", TC_ATI);

namespace atp {
namespace {

int read_echo(std::uint32_t instance, std::int32_t* value) {
    *value = instances[instance].echo;
    return m2mb::kDone;
}

int read_cmee(std::uint32_t, std::int32_t* value) {
    *value = m2mb_extatp_get_CMEE();
    return m2mb::done_if(*value >= 0);
}

// The first that begins a text is meant.
constexpr struct {
    std::string_view name;
    int (*read)(std::uint32_t instance, std::int32_t* value);
    int (*set)(std::uint32_t instance, bool on);
    std::uint32_t highest;
} kSettings[] = {
    {"E?", read_echo, nullptr, 0},
    {"E", nullptr, set_echo, 1},
    {"+CMEE?", read_cmee, nullptr, 0},
    {"&K", nullptr, set_flow_control, 3},
};

int set_number(std::string_view digits, std::uint32_t highest, std::uint32_t instance,
               int (*set)(std::uint32_t instance, bool on)) {
    std::uint32_t number;
    const auto read = std::from_chars(digits.data(), digits.data() + digits.size(), number);
    if (read.ec == std::errc::invalid_argument) {
        TRACE(ERROR, "%s@%d: input val not found", __func__, __LINE__);
        return 0;
    }
    if (read.ec != std::errc{} || number > highest) return 0;
    return set(instance, number != 0);
}

}  // namespace

int set_echo(std::uint32_t number, bool on) {
    M2MB_ATP_INSTANCE_T* instance = find_instance(number);
    if (instance == nullptr) {
        TRACE(ERROR, "ERROR in getting port map");
        return m2mb::kFailed;
    }
    const VSD_CONFIG_T config{.echo = on ? VSD_ECHO_ON : VSD_ECHO_OFF};
    if (VSD_Configure(instance->user_port, config) < 0) {
        TRACE(ERROR, "ERROR in ECHO configuration");
        return m2mb::kFailed;
    }
    instance->echo = on;
    TRACE(LOG, "Successful ECHO configuration");
    return m2mb::kDone;
}

int set_flow_control(std::uint32_t number, bool on) {
    M2MB_ATP_INSTANCE_T* instance = find_instance(number);
    if (instance == nullptr) {
        TRACE(ERROR, "m2mb_atp_set_flow_ctrl: ERROR in getting port map");
        return m2mb::kFailed;
    }
    const VSD_CONFIG_T config{.flow = on ? HW_ASC_FLOW_HARDWARE : HW_ASC_FLOW_NONE};
    if (VSD_Configure(instance->user_port, config) < 0) {
        TRACE(ERROR, "m2mb_atp_set_flow_ctrl: ERROR in FLOW CTRL configuration");
        return m2mb::kFailed;
    }
    instance->flow_control = on;
    set_modem_flow_control(*instance);
    TRACE(LOG, "m2mb_atp_set_flow_ctrl: Successful FLOW CTRL configuration");
    return m2mb::kDone;
}

}  // namespace atp

int m2mb_atp_at_command_conf(M2MB_ATP_T* handle, std::uint32_t instance, const char* text,
                             std::uint32_t count, std::int32_t* value) {
    if (handle == nullptr || text == nullptr || instance >= kAtpInstances) return m2mb::kInvalid;
    const std::string_view wanted = text;
    for (const auto& setting : atp::kSettings) {
        if (!wanted.starts_with(setting.name)) continue;
        if (setting.read == nullptr) {
            return atp::set_number(wanted.substr(setting.name.size()), setting.highest, instance,
                                   setting.set);
        }
        return count != 0 && value != nullptr ? setting.read(instance, value) : m2mb::kFailed;
    }
    return m2mb::kInvalid;
}

int m2mb_atp_set_flow_ctrl(M2MB_ATP_T* handle, std::uint32_t instance, std::uint32_t enable) {
    if (handle != nullptr && instance < kAtpInstances) {
        return atp::set_flow_control(instance, enable != 0);
    }
    TRACE(ERROR, "m2mb_atp_set_flow_ctrl: invalid argument instanceNum");
    return m2mb::kInvalid;
}

int m2mb_atp_get_flow_ctrl(M2MB_ATP_T*, std::uint32_t instance, std::uint8_t* enabled) {
    if (enabled == nullptr) {
        TRACE(ERROR, "Invalid parameter: pointer flowCtrlCfg is NULL");
        return m2mb::kInvalid;
    }
    if (instance >= kAtpInstances) return m2mb::kInvalid;
    *enabled = atp::instances[instance].flow_control;
    return m2mb::kDone;
}
