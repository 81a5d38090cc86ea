#include "m2m/m2mb/atp/atp.h"

#include "core/buses/rdm/rdm.h"
#include "core/buses/vsd/vsd.h"
#include "m2m/m2mb/atp/host.h"
#include "m2m/m2mb/atp/line.h"
#include "m2m/m2mb/atp/power.h"
#include "m2m/m2mb/atp/questions.h"
#include "m2m/m2mb/atp/restart.h"
#include "m2m/m2mb/atp/settings.h"
#include "m2m/m2mb/atp/task.h"
#include "m2m/m2mb/atp/unsolicited.h"
#include "m2m/m2mb/list/list.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/m2mb/vsd/vsd.h"

TRACE_SOURCE("m2mb_atp", TC_ATI);

struct M2MB_ATP_T {
    std::uint32_t reserved;
    M2MB_ATP_CALLBACK callback;  // the owner's; nothing calls it
    void* user_data;
};

namespace {

using atp::instances;

struct Ports {
    std::uint8_t lower, user;
};
using PortMap = std::array<Ports, kAtpInstances>;

constexpr PortMap kUsualPorts = {{{HW_ASC0, VSD_UPORT_AT0},
                                  {HW_ASC_USB0, VSD_UPORT_AT1},
                                  {HW_ASC_USB1, VSD_UPORT_AT2},
                                  {VSD_LPORT_ATI3, VSD_UPORT_AT3},
                                  {VSD_LPORT_ATI4, VSD_UPORT_AT4}}};
constexpr struct {
    std::uint32_t configuration;
    PortMap ports;
} kPorts[] = {
    {3,
     {{{HW_ASC0, VSD_UPORT_AT0},
       {HW_ASC1, VSD_UPORT_AT1},
       {HW_ASC_USB0, VSD_UPORT_AT2},
       {VSD_LPORT_ATI3, VSD_UPORT_AT3},
       {VSD_LPORT_ATI4, VSD_UPORT_AT4}}}},
    {8,
     {{{HW_ASC_NULL, VSD_UPORT_AT0},
       {HW_ASC_USB0, VSD_UPORT_AT1},
       {HW_ASC_USB1, VSD_UPORT_AT2},
       {VSD_LPORT_ATI3, VSD_UPORT_AT3},
       {VSD_LPORT_ATI4, VSD_UPORT_AT4}}}},
    {13,
     {{{HW_ASC0, VSD_UPORT_AT0},
       {HW_ASC_USB0, VSD_UPORT_AT1},
       {HW_ASC_NULL, VSD_UPORT_AT2},
       {HW_ASC_NULL, VSD_UPORT_NULL},
       {HW_ASC_NULL, VSD_UPORT_NULL}}}},
};

const PortMap* port_map = &kUsualPorts;
M2MB_ATP_T* parser;
M2MB_LIST_T* handles;

void choose_ports() {
    const std::uint32_t configuration = rdm_get_portcfg();
    port_map = &kUsualPorts;
    for (const auto& one : kPorts) {
        if (one.configuration == configuration) port_map = &one.ports;
    }
}

void m2mb_atp_data_indication(std::uint32_t user_port, std::uint32_t event, std::uint32_t value) {
    const std::uint32_t instance = user_port - VSD_UPORT_AT0;
    switch (event) {
        case VSD_RECEIVED:
            return atp::tell(instance, M2MB_ATP_CHAR_IND);
        case VSD_COMPLETE:
            return atp::tell(instance, M2MB_ATP_COMPLETE_IND);
        case VSD_SENT:
            return atp::tell(instance, M2MB_ATP_SENT_IND);
        case VSD_DTR:
            m2m_vsd_set_dtr(instance, value == 1);
            if (value != 1) {
                atp::lose_host(instances[instance]);
                atp::restart_without_host(instances[instance],
                                          atp::awaits_input(instances[instance]));
            }
            atp::tell(instance, M2MB_ATP_CHAR_IND);
            return atp::m2mb_atp_process_dtr(value);
        case VSD_OUTPUT:
            return atp::tell(instance, M2MB_ATP_OUTPUT_IND);
        default:
            return;
    }
}

void m2mb_atp_init_internal() {
    for (std::uint32_t number = 0; number < kAtpInstances; ++number) {
        atp::m2mb_atp_instance_init(number, VSD_UPORT_AT0 + number, (*port_map)[number].lower);
    }
}

// An instance without a port, such as one whose UART is bridged, gets what is stored with its next
// port.
template <int (*set)(std::uint32_t number, bool on)>
int set_at_port(std::uint32_t number, bool on) {
    const std::uint32_t port = VSD_GetLowerPort(atp::instances[number].user_port);
    return port != HW_ASC_NULL ? set(number, on) : m2mb::kDone;
}

}  // namespace

namespace atp {

std::array<M2MB_ATP_INSTANCE_T, kAtpInstances> instances;

M2MB_ATP_INSTANCE_T* find_instance(std::uint32_t number) {
    return number < kAtpInstances ? &instances[number] : nullptr;
}

int m2mb_atp_instance_init(std::uint32_t number, std::uint32_t user_port,
                           std::uint32_t lower_port) {
    M2MB_ATP_INSTANCE_T* instance = find_instance(number);
    if (instance == nullptr) return m2mb::kFailed;
    if (parser != nullptr) restart_elsewhere(*instance, false);  // else this is its first start
    instance->number = number;
    instance->user_port = user_port;
    VSD_SetInit(user_port, m2mb_atp_instance_init);
    VSD_SetIndication(user_port, m2mb_atp_data_indication);
    const bool is_attached = VSD_Attach(user_port, lower_port) >= 0;
    if (instance->restarts) tell(number, M2MB_ATP_CHAR_IND);
    if (is_attached) return m2mb::kDone;
    TRACE(WARNING, "AT instance %u has no port: %u does not open", unsigned(number),
          unsigned(lower_port));
    return m2mb::kFailed;
}

}  // namespace atp

int m2mb_atp_init(M2MB_ATP_T** out, M2MB_ATP_CALLBACK callback, void* user_data) {
    if (out == nullptr) return m2mb::kFailed;
    *out = parser;
    if (parser != nullptr) return m2mb::kDone;
    if (!atp::start_task() || callback == nullptr) return m2mb::kFailed;
    auto handle = m2mb::make<M2MB_ATP_T>();
    if (handle == nullptr || !atp::make_unsolicited_queues()) return m2mb::kFailed;
    *handle = {0, callback, user_data};
    atp::prepare_questions();
    choose_ports();
    m2mb_atp_init_internal();
    if (m2mb_AddHandleIntoList(&handles, nullptr, handle.get()) != 1) return m2mb::kFailed;
    TRACE(DEBUG, "m2mb_AddHandleIntoList SUCCESS");
    *out = parser = handle.release();
    m2mb_atp_profile_setters(
        {.echo = set_at_port<atp::set_echo>, .flow_control = set_at_port<atp::set_flow_control>});
    m2mb_init_profiles();
    return m2mb::kDone;
}

int m2mb_atp_get_atp_handle(M2MB_ATP_T** out) {
    if (out == nullptr) {
        TRACE(ERROR, "m2mb_atp_get_atp_handle private wrong handle");
        return m2mb::kFailed;
    }
    *out = parser;
    if (parser != nullptr) return m2mb::kDone;
    TRACE(ERROR, "m2mb_atp_get_atp_handle private wrong atp_temporary_global_handle");
    return m2mb::kFailed;
}

int m2mb_atp_get_port_map(M2MB_ATP_T*, std::uint32_t instance, std::uint32_t* user_port,
                          std::uint32_t* lower_port) {
    if (instance >= kAtpInstances || (user_port == nullptr && lower_port == nullptr)) {
        TRACE(ERROR, "m2mb_atp_get_port_map error");
        return m2mb::kInvalid;
    }
    const Ports& ports = (*port_map)[instance];
    if (user_port != nullptr) *user_port = ports.user;
    if (lower_port != nullptr) *lower_port = ports.lower;
    return m2mb::kDone;
}

bool m2mb_atp_runs_line(std::uint32_t instance) {
    return instance < kAtpInstances && instances[instance].runs_line;
}

std::uint32_t m2mb_atp_hang_ups(std::uint32_t instance) {
    return instance < kAtpInstances ? instances[instance].hang_ups : 0;
}

std::uint32_t m2mb_atp_get_user_port(std::uint32_t instance) {
    return instance < kAtpInstances ? instances[instance].user_port : VSD_UPORT_NULL;
}

int activate_instance_port(std::uint32_t instance, std::uint32_t user_port,
                           std::uint32_t lower_port) {
    return atp::m2mb_atp_instance_init(instance, user_port, lower_port);
}

int deactivate_instance_port(std::uint32_t instance, std::uint32_t user_port) {
    return atp::m2mb_atp_instance_init(instance, user_port, HW_ASC_NULL);
}

int move_instance(std::uint32_t number, std::uint32_t lower_port) {
    atp::M2MB_ATP_INSTANCE_T* instance = atp::find_instance(number);
    if (instance == nullptr) return m2mb::kInvalid;
    const bool is_started = parser != nullptr;
    if (is_started) atp::restart_elsewhere(*instance, true);
    const bool is_attached = VSD_Attach(VSD_UPORT_AT0 + number, lower_port) >= 0;
    if (is_started) atp::tell(number, M2MB_ATP_CHAR_IND);
    return m2mb::done_if(is_attached);
}

void m2mb_atp_register_activity(void (*command_came)()) { atp::register_activity(command_came); }
