/*
 * Receives the controller's interrupts and passes their work to deferred routines. An interrupt
 * that finds the controller asleep, or an entry scheduled, queues the low-power DSR; while the
 * controller is awake, each registered check decides whether its own DSR is queued. Leaving low
 * power takes the handlers off their lines, restores the hardware and installs them again. Clients
 * fill a table from the front and must unregister in reverse order; the first one brings the lines
 * up and the last one takes them down.
 */
#include <array>
#include <span>
#include <utility>

#include "core/buses/dsr/dsr.h"
#include "core/systemdrivers/chip/interrupt_controller.h"
#include "core/wiredconnectivity/hsusb/bus/state.h"
#include "core/wiredconnectivity/hsusb/os/os.h"
#include "core/wiredconnectivity/hsusb/os/records.h"
#include "core/wiredconnectivity/hsusb/os/task.h"
#include "platform/hw/usb.h"

using namespace hsu;

namespace {

constexpr std::uint32_t kLfpsLine = 235;
constexpr std::uint32_t kUsb2PhyLine = 168;

enum WakeupName : std::uint32_t { kPowerEventName = 1, kPhyName = 4 };

struct Isr {
    usb_isr_check check;
    void* context;
    usb_isr_routine routine;
    dsr_t dsr;
    // Collected by inject_vbus_event; the next dispatch hands the bits to the check and clears
    // them, so each is reported once.
    std::uint32_t vbus_events;
};

struct {
    DalDeviceHandle* controller;
    std::array<Isr, 2> isrs;
    std::size_t isr_count;
    dsr_t lpm_dsr;
} g;

void common_isr(void*) {
    const InContext context(Context::kInterrupt);
    // The exchange stands first so that the schedule flag is cleared even when the controller is
    // already asleep.
    if (std::exchange(lpm.entry_is_scheduled, false) || lpm.is_in) dsr_enqueue(g.lpm_dsr, 0);
    // While asleep no check runs; the dispatch that follows a successful exit makes up for it.
    if (!lpm.is_in) dispatch_core_isrs();
}

void hsu_os_usb3_pwr_evt_irq_wrapper(void*) {
    HSU_LOG(kController, "%s, %s", name_of(Names::kPowerEvent, kPowerEventName));
    common_isr(nullptr);
}

void hsu_os_usb3_hs_phy_isr_wrapper(void*) {
    HSU_LOG(kController, "%s, %s", name_of(Names::kPowerEvent, kPhyName));
    common_isr(nullptr);
}

struct Line {
    std::uint32_t number;
    void (*handler)(void*);
    // Lets installing and removing be repeated: a line already in the wanted state is passed over.
    bool is_installed = false;
};
Line lines[] = {{hw::kUsbLine, common_isr},
                {hw::kUsbPowerEventLine, hsu_os_usb3_pwr_evt_irq_wrapper},
                {hw::kUsbPhyLine, hsu_os_usb3_hs_phy_isr_wrapper}};

void remove_line(std::uint32_t number) {
    for (Line& line : lines) {
        if (line.number != number || !std::exchange(line.is_installed, false)) continue;
        HSU_ASSERT(dal_call(g.controller, &InterruptControllerInterface::deregister, number) ==
                   kDalOk);
    }
}

void install_after_exit(void*) {
    hsu_os_bus_interrupt_init(kPrimaryCore);
    // Picks up whatever was raised while no handler was on the lines.
    dispatch_core_isrs();
}

void leave_low_power() {
    const bool reconnects = nv(Nv::kReconnectOnResetDuringSuspend) != 0 &&
                            nv(Nv::kRemoteWakeupDelay) == 0 && !lpm.by_software_vote;
    hsu_os_bus_interrupt_uninit(kPrimaryCore);
    hsu_os_bus_lpm_exit_req(kPrimaryCore, kUsbVoteByPowerEvent);
    // Once the command is queued, the task installs the lines and no reentry timer starts here; if
    // queuing fails, both happen below.
    if (reconnects && hsu_al_task_enqueue_cmd(install_after_exit, nullptr)) return;
    // Changes nothing if the exit has already installed the lines, but some exit paths return
    // without doing so.
    hsu_os_bus_interrupt_init(kPrimaryCore);
    start_reentry_timer();
}

void hsu_os_lpm_dsr(void*, std::uint32_t) {
    const InContext context(Context::kLowPowerDeferred);
    const Lock lock(lpm.mutex);
    lpm.entry_is_scheduled = false;
    if (lpm.is_in) {
        HSU_LOG(kRegisters, "%s, exit_lpm_intr");
        leave_low_power();
    } else if (hsu_timer_is_running(lpm.entry_timer) && lpm_mode_is_suspend()) {
        HSU_LOG(kRegisters, "%s, cacnel lpm_entry_timer HSU int in LPM pend");
        hsu_timer_cancel(&lpm.entry_timer);
    }
}

void run_routine(void* argument, std::uint32_t) {
    const InContext context(Context::kDeferred);
    const auto& isr = *static_cast<Isr*>(argument);
    isr.routine(isr.context);
}

}  // namespace

bool hsu::has_isrs() { return g.isr_count != 0; }

void hsu::dispatch_core_isrs() {
    const BusLock lock;
    for (Isr& isr : std::span(g.isrs).first(g.isr_count)) {
        if (isr.check(isr.context, std::exchange(isr.vbus_events, 0)) == 1) dsr_enqueue(isr.dsr, 0);
    }
}

void hsu::inject_vbus_event(std::uint32_t core, usb_vbus_event event) {
    // The wake-up comes first because common_isr dispatches the new bits only when the controller
    // is awake.
    hsu_os_bus_lpm_exit_req(core, kUsbVoteBySoftware);
    const BusLock lock;
    // Slots without a client are marked too, which does no harm: registration resets the bits to
    // 0.
    for (Isr& isr : g.isrs) isr.vbus_events |= event;
    common_isr(nullptr);
}

void hsu_os_bus_interrupt_init(std::uint32_t core) {
    require_core(core);
    HSU_LOG(kBus, "%s, core_index %u", core);
    if (g.controller == nullptr) {
        HSU_ASSERT(DalSys_DeviceAttach(kInterruptControllerId, &g.controller) == kDalOk);
    }
    for (Line& line : lines) {
        if (std::exchange(line.is_installed, true)) continue;
        HSU_ASSERT(dal_call(g.controller, &InterruptControllerInterface::register_handler,
                            line.number, line.handler, nullptr, kTriggerRising) == kDalOk);
    }
}

void hsu_os_bus_interrupt_uninit(std::uint32_t core) {
    require_core(core);
    HSU_LOG(kBus, "%s, core_index %u", core);
    for (const Line& line : lines) remove_line(line.number);
}

void hsu_os_bus_lfps_interrupt_uninit() { remove_line(kLfpsLine); }
void hsu_os_bus_pwr_evnt_interrupt_uninit() { remove_line(hw::kUsbPowerEventLine); }
void hsu_os_bus_usb2_phy_interrupt_uninit() { remove_line(kUsb2PhyLine); }

int hsu_os_bus_register_isr(std::uint32_t core, usb_isr_check check, void* context,
                            usb_isr_routine routine) {
    require_core(core);
    HSU_ASSERT(g.isr_count < g.isrs.size());
    Isr& isr = g.isrs[g.isr_count];
    isr = {check, context, routine, nullptr, 0};
    HSU_ASSERT(dsr_create(&isr.dsr, run_routine, &isr, 0, kDsrInterruptLevel) == 1);
    // The slot counts only after its DSR exists, so a dispatch cannot queue a null one. Later
    // clients find the lines and the low-power DSR in place.
    if (g.isr_count++ != 0) return kUsbOk;
    HSU_ASSERT(dsr_create(&g.lpm_dsr, hsu_os_lpm_dsr, nullptr, 0, kDsrInterruptLevel) == 1);
    hsu_os_bus_interrupt_init(core);
    return kUsbOk;
}

void hsu_os_bus_unregister_isr(std::uint32_t core, usb_isr_check check) {
    require_core(core);
    // Only the last client may leave, because dispatch walks the first isr_count slots and a gap
    // would break that.
    HSU_ASSERT(g.isr_count != 0 && g.isrs[g.isr_count - 1].check == check);
    dsr_destroy(g.isrs[--g.isr_count].dsr);
    if (g.isr_count != 0) return;
    // The handlers go before the DSR, since common_isr could otherwise queue one that is
    // destroyed.
    hsu_os_bus_interrupt_uninit(core);
    dsr_destroy(std::exchange(g.lpm_dsr, nullptr));
}
