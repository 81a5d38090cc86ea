// The channels as lower ports of the virtual serial devices, and the AT instances that move there.
#include <optional>
#include <utility>

#include "m2m/at/apps/apps.h"
#include "m2m/at/cmux/engine.h"
#include "m2m/m2mb/ati/ati.h"
#include "m2m/m2mb/atp/atp.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/serial/hw_asc.h"

TRACE_SOURCE("cmux", TC_ATI);

namespace cmux {
namespace {

// ---- The carrier

constexpr std::uint32_t dlci_of(std::uint32_t lower_port) { return lower_port - HW_ASC_CMUX1 + 1; }

std::array<CMUX_INDICATION, kLastDlci + 1> callbacks;

// To a user port RTC is DTR, which is 1 when it is on.
template <std::uint32_t kDlci>
void pass_on(std::uint32_t event, std::uint32_t value) {
    callbacks[kDlci](event, event == CMUX_RTC ? value != 0 : value);
}

// DV is the carrier line of a channel.
int set_online(std::uint32_t lower_port, bool on) {
    constexpr std::uint32_t kUnchanged = 2;
    CMUX_SetLines(dlci_of(lower_port), kUnchanged, kUnchanged, on, kUnchanged);
    return CMUX_OnLineMode(dlci_of(lower_port), on);
}

int set_callback(std::uint32_t lower_port, CMUX_INDICATION callback) {
    constexpr CMUX_INDICATION kPassOn[] = {nullptr, pass_on<1>, pass_on<2>, pass_on<3>, pass_on<4>};
    const std::uint32_t dlci = dlci_of(lower_port);
    if (callback == nullptr) set_online(lower_port, false);
    callbacks[dlci] = callback;
    return CMux_SetIndicationFunction(dlci, callback != nullptr ? kPassOn[dlci] : nullptr);
}

constexpr VSD_CARRIER_T kCarrier = {
    .set_callback = set_callback,
    .transmit = [](std::uint32_t port, const void* data, std::uint32_t length,
                   bool completion) { return CMux_Tx(dlci_of(port), data, length, completion); },
    .room = [](std::uint32_t port) { return CMux_TxQue(dlci_of(port)); },
    .size = kTransmitRing - 1,
    .receive = [](std::uint32_t port, void* buffer,
                  std::uint32_t length) { return CMux_Rx(dlci_of(port), buffer, length); },
    .waiting = [](std::uint32_t port) { return CMux_RxQue(dlci_of(port)); },
    .set_online = set_online,
    .set_running = nullptr,
    .configure =
        [](std::uint32_t port, const VSD_CONFIG_T& config) {
            return CMux_ConfigProgram(dlci_of(port), config.echo, config.flow,
                                      config.sent_indication);
        },
    .set_init = [](std::uint32_t port,
                   VSD_INIT init) { return CMux_SetInitFunction(dlci_of(port), init); },
};

// ---- AT instances

// The serial ports from which instances were taken.
std::array<std::optional<std::uint32_t>, kAtpInstances> homes;

constexpr std::uint32_t instance_of(std::uint32_t user_port) { return user_port - VSD_UPORT_AT0; }
constexpr bool is_instance(std::uint32_t user_port) {
    return instance_of(user_port) < kAtpInstances;
}

void leave_port(std::uint32_t user_port) {
    const std::uint32_t port = VSD_GetLowerPort(user_port);
    if (is_instance(user_port) && !homes[instance_of(user_port)]) {
        std::uint32_t home = port;
        if (!VSD_IsSerial(port)) {
            m2mb_atp_get_port_map(nullptr, instance_of(user_port), nullptr, &home);
        }
        homes[instance_of(user_port)] = home;
    }
    if (port == engine.port) {
        VSD_Reattach(user_port, HW_ASC_NULL);  // that port's callback is the engine's, and stays
    } else {
        VSD_Attach(user_port, HW_ASC_NULL);
    }
}

void detach(std::uint32_t user_port, std::uint32_t from) {
    if (VSD_GetLowerPort(user_port) != from) return;
    leave_port(user_port);
    if (is_instance(user_port)) deactivate_instance_port(instance_of(user_port), user_port);
}

// A host that got no answer has given up. Its commands must not run much later.
void drop_input(std::uint32_t serial_port) {
    std::array<std::uint8_t, 256> dropped;
    while (HW_ASC_Rx(serial_port, dropped.data(), dropped.size()) > 0) {
    }
}

}  // namespace

void register_carrier() { VSD_RegisterCarrier(HW_ASC_CMUX1, &kCarrier); }

void detach_starter() {
    if (engine.state != State::kIdle) detach(engine.user_port, engine.port);
}

bool attach_user(const cmux_dlc& channel) {
    leave_port(channel.user_port);
    return VSD_Attach(channel.user_port, channel.lower_port()) >= 0;
}

void start_user(const cmux_dlc& channel) {
    if (channel.user_port < VSD_UPORT_AT0 || channel.user_port > VSD_UPORT_AT2) return;
    TRACE(DEBUG, "ATP INSTANCE");
    if (channel.init == nullptr) return;
    channel.init(instance_of(channel.user_port), channel.user_port, channel.lower_port());
}

void detach_user(const cmux_dlc& channel) { detach(channel.user_port, channel.lower_port()); }

// An application may have an instance now, or has brought it back to a channel that was closed.
void return_users() {
    detach_starter();
    for (std::uint32_t instance = 0; instance < kAtpInstances; ++instance) {
        const auto home = std::exchange(homes[instance], std::nullopt);
        if (!home) continue;
        const std::uint32_t port = m2mb_ati_way_back(instance, *home);
        const std::uint32_t user_port = m2mb_atp_get_user_port(instance);
        const std::uint32_t now = VSD_GetLowerPort(user_port);
        if (now >= HW_ASC_CMUX1) VSD_Attach(user_port, HW_ASC_NULL);
        if (m2mapps_has_port(port)) continue;  // an upload, which brings the instance back
        if (now == HW_ASC_NULL || now >= HW_ASC_CMUX1) {
            if (port != engine.port) drop_input(port);
            activate_instance_port(instance, user_port, port);
        }
    }
}

}  // namespace cmux
