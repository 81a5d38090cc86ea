// Takes a serial port from the parser, and gives it back.
#include "m2m/at/apps/apps.h"
#include "m2m/at/apps/commands.h"
#include "m2m/m2mb/ati/ati.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/vsd/vsd.h"
#include "m2m/serial/hw_asc.h"

namespace {

using at_apps::sleep_ms;

struct Borrower {
    std::uint32_t user_port;
    void (*received)();  // null: the port is not taken
    bool has_data, is_closed, has_new_host;
};

struct {
    M2MB_OS_MTX_T* mutex;
    Borrower borrowers[kHwAscPorts];
} g;

// The parser must go on knowing whether a host is there.
template <std::uint32_t kIndex>
void on_port_event(std::uint32_t event, std::uint32_t value) {
    Borrower& borrower = g.borrowers[kIndex];
    if (event == HW_ASC_DTR) {
        // A program may open the port once more for the data, but not in their middle.
        borrower.has_new_host |= borrower.is_closed && value != 0;
        borrower.is_closed = borrower.has_data && value == 0;
        VSD_Indicate(borrower.user_port, VSD_DTR, value);
    }
    borrower.has_data |= event == HW_ASC_RECEIVED;
    const bool has_news = event == HW_ASC_RECEIVED || borrower.has_new_host;
    if (has_news && borrower.received != nullptr) borrower.received();
}
constexpr hw_asc_callback kCallbacks[kHwAscPorts] = {on_port_event<0>, on_port_event<1>,
                                                     on_port_event<2>, on_port_event<3>};

bool wait_until_sent(std::uint32_t port) {
    constexpr std::uint32_t kStepMs = 10, kPatienceMs = 20'000;
    constexpr std::uint32_t kLastBytesMs = 30, kSettleMs = 200;
    std::uint32_t waited = 0;
    for (; HW_ASC_TxFreeSpace(port) != kHwAscQueueSize; waited += kStepMs) {
        if (waited >= kPatienceMs) return false;
        sleep_ms(kStepMs);
    }
    sleep_ms(waited != 0 ? kLastBytesMs + kSettleMs : kSettleMs);
    return true;
}

}  // namespace

M2MB_OS_MTX_T* m2mapps_port_mutex() {
    if (g.mutex == nullptr) g.mutex = m2mb::make_mutex("myM2mWriteMtx1");
    return g.mutex;
}

bool deactivate_VSD_switch(std::uint32_t instance, void (*received)(), m2mapps_port* out) {
    if (m2mapps_port_mutex() == nullptr) return false;
    const m2mb::Lock lock(g.mutex);
    const std::uint32_t user_port = m2mb_atp_get_user_port(instance);
    const std::uint32_t port = VSD_GetLowerPort(user_port);
    if (!VSD_IsSerial(port)) return false;
    VSD_CONFIG_T config;
    if (VSD_GetConfig(user_port, &config) < 0 || !wait_until_sent(port)) return false;
    if (VSD_GetLowerPort(user_port) != port) return false;  // a channel has taken the instance
    VSD_RxFlush(user_port);
    *out = {user_port, port, config.echo};
    g.borrowers[port - HW_ASC0] = {user_port, received, false, false, false};
    if (VSD_Attach(user_port, HW_ASC_NULL) >= 0 &&
        HW_ASC_SetRxCallback(port, kCallbacks[port - HW_ASC0]) == 0) {
        return true;
    }
    reactivate_VSD_switch(*out);
    return false;
}

bool m2mapps_has_new_host(const m2mapps_port& port) {
    return g.borrowers[port.lower_port - HW_ASC0].has_new_host;
}

bool m2mapps_has_port(std::uint32_t lower_port) {
    const std::uint32_t index = lower_port - HW_ASC0;
    return index < kHwAscPorts && g.borrowers[index].received != nullptr;
}

bool reactivate_VSD_switch(const m2mapps_port& port) {
    const m2mb::Lock lock(g.mutex);
    g.borrowers[port.lower_port - HW_ASC0].received = nullptr;
    const std::uint32_t now = VSD_GetLowerPort(port.user_port);
    if (now != HW_ASC_NULL && now != port.lower_port) {  // a channel or an application has it
        HW_ASC_SetRxCallback(port.lower_port, nullptr);
        m2mb_ati_way_back(port.user_port - VSD_UPORT_AT0, port.lower_port);
        return false;
    }
    if (VSD_Reattach(port.user_port, port.lower_port) < 0 ||
        VSD_Configure(port.user_port, {.echo = port.echo}) < 0) {
        return false;
    }
    // A channel may have had the instance meanwhile.
    resume_instance(port.user_port - VSD_UPORT_AT0);
    return true;
}
