// Which lower port carries a user port.
#include <utility>

#include "m2m/m2mb/trace/trace.h"
#include "m2m/m2mb/vsd/record.h"

TRACE_SOURCE("m2mb_vsd", TC_ATI);

namespace {

using vsd::Kind;
using vsd::user_ports;

int set_callback(std::uint32_t lower_port, hw_asc_callback callback) {
    if (vsd::kind_of(lower_port) == Kind::kSerial) {
        return HW_ASC_SetRxCallback(lower_port, callback);
    }
    const VSD_CARRIER_T* carrier = vsd::carrier_of(lower_port);
    return carrier == nullptr ? 0 : carrier->set_callback(lower_port, callback);
}

// Channel n starts the user of user port n.
template <std::uint32_t kChannel>
int start_user(std::uint32_t instance, std::uint32_t user_port, std::uint32_t lower_port) {
    const VSD_INIT init = user_ports[kChannel].init;
    if (init != nullptr) return init(instance, user_port, lower_port);
    if (kChannel <= 2) {
        TRACE(ERROR, " AT%u InitFUN NULL\n", unsigned(kChannel - 1));
    }
    return 0;
}
constexpr VSD_INIT kStartUser[] = {start_user<1>, start_user<2>, start_user<3>, start_user<4>};

int set_init(std::uint32_t lower_port) {
    const VSD_CARRIER_T* carrier = vsd::carrier_of(lower_port);
    if (vsd::kind_of(lower_port) != Kind::kChannel || carrier == nullptr) return 0;
    const int result = carrier->set_init(lower_port, kStartUser[lower_port - HW_ASC_CMUX1]);
    if (result < 0) {
        TRACE(ERROR, " Set Init function failed");
    }
    return result;
}

int open(std::uint32_t lower_port) {
    if (vsd::kind_of(lower_port) != Kind::kInterface) return HW_ASC_Init(lower_port);
    TRACE(DEBUG, "Lower port %u is virtual, skipping HW_ASC_Init", unsigned(lower_port));
    return 0;
}

int detach(std::uint32_t user_port) {
    std::uint32_t& lower_port = user_ports[user_port].lower_port;
    const int result = lower_port == HW_ASC_NULL ? 0 : set_callback(lower_port, nullptr);
    lower_port = HW_ASC_NULL;
    return result;
}

// The callback may run, and read what waits, before `set_callback` returns.
int connect(std::uint32_t user_port, std::uint32_t lower_port) {
    std::uint32_t& attached = user_ports[user_port].lower_port;
    const std::uint32_t before = std::exchange(attached, lower_port);
    const int result = set_callback(lower_port, vsd::callback_of(user_port));
    if (result >= 0) return 0;
    attached = before;
    return result;
}

int attach(std::uint32_t user_port, std::uint32_t lower_port) {
    if (!vsd::is_user_port(user_port)) return VSD_BAD_PORT;
    if (lower_port == HW_ASC_NULL) return detach(user_port);
    if (vsd::kind_of(lower_port) == Kind::kNone) return 0;
    for (std::uint32_t other = 1; other < NUM_VSD_UPORT; ++other) {
        if (user_ports[other].lower_port != lower_port) continue;
        if (const int result = detach(other); result < 0) return result;
    }
    if (const int result = open(lower_port); result < 0) return result;
    if (const int result = set_init(lower_port); result < 0) return result;
    if (const int result = connect(user_port, lower_port); result < 0) return result;
    TRACE(LOG, "VS Attach UPort:%s -> LPort:%s", vsd::user_port_name(user_port),
          vsd::lower_port_name(lower_port));
    return 0;
}

int reattach(std::uint32_t user_port, std::uint32_t lower_port) {
    if (!vsd::is_user_port(user_port) || lower_port >= HW_ASC_NUMBER) return VSD_BAD_PORT;
    if (lower_port != HW_ASC_NULL) return connect(user_port, lower_port);
    user_ports[user_port].lower_port = HW_ASC_NULL;
    return 0;
}

// Positions in the log; those of vsd.cpp come before them.
enum Position { kAttach = 18, kReattach, kSetIndication, kSetInit, kSetDtrMode };

int traced(Position position, std::uint32_t user_port, int result) {
    return result < 0 ? vsd::fail(position, user_port, result) : result;
}

}  // namespace

int VSD_Attach(std::uint32_t user_port, std::uint32_t lower_port) {
    return traced(kAttach, user_port, attach(user_port, lower_port));
}

int VSD_Reattach(std::uint32_t user_port, std::uint32_t lower_port) {
    return traced(kReattach, user_port, reattach(user_port, lower_port));
}

std::uint32_t VSD_GetLowerPort(std::uint32_t user_port) {
    return vsd::is_user_port(user_port) ? user_ports[user_port].lower_port : HW_ASC_NULL;
}

int VSD_SetIndication(std::uint32_t user_port, VSD_INDICATION indication) {
    if (!vsd::is_user_port(user_port)) return traced(kSetIndication, user_port, VSD_BAD_PORT);
    vsd::UserPort& port = user_ports[user_port];
    port.indication = indication;
    if (port.lower_port == HW_ASC_NULL) return 0;
    return traced(kSetIndication, user_port,
                  set_callback(port.lower_port, vsd::callback_of(user_port)));
}

int VSD_SetInit(std::uint32_t user_port, VSD_INIT init) {
    if (!vsd::is_user_port(user_port)) return traced(kSetInit, user_port, VSD_BAD_PORT);
    user_ports[user_port].init = init;
    return traced(kSetInit, user_port, set_init(user_ports[user_port].lower_port));
}

int VSD_SetDtrMode(std::uint32_t user_port, std::uint32_t mode) {
    if (!vsd::is_user_port(user_port)) return traced(kSetDtrMode, user_port, VSD_BAD_PORT);
    user_ports[user_port].dtr_mode = mode;
    return 0;
}
