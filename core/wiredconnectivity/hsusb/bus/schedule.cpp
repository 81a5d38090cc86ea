/*
 * Decides when the controller sleeps and wakes. Requests from timers, clients and register
 * accesses take the low-power mutex and go to the enter and exit routines, unless the platform is
 * ZIZI. With VBUS present an entry is requested at once, otherwise a timer delays it by a second.
 * Register accesses wake a sleeping controller first and ask for sleep again afterwards.
 */
#include "core/wiredconnectivity/hsusb/bus/hal.h"
#include "core/wiredconnectivity/hsusb/bus/phy.h"
#include "core/wiredconnectivity/hsusb/bus/power.h"
#include "core/wiredconnectivity/hsusb/bus/state.h"

namespace hsu {

LowPower lpm;

namespace {

constexpr std::uint32_t kEntryDelayMs = 1000;

void on_entry_timer(void*) { hsu_os_bus_lpm_enter_req(kPrimaryCore, kUsbVoteByPowerEvent); }

void on_reentry_timer(void*) {
    // The flag is checked as well because an expiry may already be under way when the timer is
    // cancelled.
    if (!lpm.reentry_is_armed || !hsu_lpm_snps_is_remote_wakeup_allowed()) return;
    hsu_os_bus_lpm_enter_req(kPrimaryCore, kUsbVoteBySoftware);
}

// Keeps the controller awake for a scope.
class Awake {
  public:
    // Members are initialized in order of declaration, so is_in is read with the mutex already
    // held.
    explicit Awake(std::uint32_t core) : core_(core), lock_(lpm.mutex), slept_(lpm.is_in) {
        if (slept_) hsu_os_bus_lpm_exit_req(core_, kUsbVoteBySoftware);
    }
    // The mutex is released only after this body, so nobody else can start an entry or exit in
    // between.
    ~Awake() {
        if (!slept_) return;
        // Without VBUS this only starts the timer, whose power-event vote comes 1000 ms later; the
        // software vote below supplies the other half right away.
        hsu_os_bus_schedule_lpm_entry(core_);
        // Without a cable no notification comes that would bring this half of the entry.
        if (!lpm_mode_is_suspend()) hsu_os_bus_lpm_enter_req(core_, kUsbVoteBySoftware);
    }
    bool slept() const { return slept_; }

  private:
    const std::uint32_t core_;
    const Lock lock_;
    const bool slept_;
};

}  // namespace

bool lpm_mode_is_suspend() {
    // Asleep, the mode recorded on entry counts, even if VBUS has changed since. Awake, VBUS
    // decides.
    return lpm.is_in ? lpm.by_software_vote : hsu_vregmgr_vbus_is_present();
}

void init_schedule() {
    kron_pimutex_init(&lpm.mutex);
    lpm.entry_timer = hsu_timer_init(kLpmEntryTimer, kHsuTimerLocked, on_entry_timer, nullptr);
    lpm.reentry_timer =
        hsu_timer_init(kLpmReentryTimer, kHsuTimerLocked, on_reentry_timer, nullptr);
}

void start_reentry_timer() {
    lpm.reentry_is_armed = true;
    hsu_timer_set(&lpm.reentry_timer, kEntryDelayMs);
}

void stop_reentry_timer() {
    lpm.reentry_is_armed = false;
    hsu_timer_cancel(&lpm.reentry_timer);
}

}  // namespace hsu

using namespace hsu;

void hsu_os_bus_set_lpm_feature(bool active) { lpm.feature_is_active = active; }

void hsu_os_bus_schedule_lpm_entry(std::uint32_t core) {
    require_core(core);
    if (lpm_mode_is_suspend()) {
        HSU_LOG(kRegisters, "%s, schedule lpm sw vote");
        return hsu_os_bus_lpm_enter_req(core, kUsbVoteBySoftware);
    }
    HSU_LOG(kRegisters, "%s, schedule lpm timer set");
    hsu_timer_set(&lpm.entry_timer, kEntryDelayMs);
    lpm.entry_is_scheduled = true;
}

void hsu_os_bus_cancel_scheduled_lpm_entry(std::uint32_t core) {
    require_core(core);
    lpm.entry_is_scheduled = false;
    hsu_timer_cancel(&lpm.entry_timer);
}

void hsu_os_bus_lpm_enable(std::uint32_t core, bool enable) {
    // Stopped in both cases, so an old reentry request cannot follow the new setting.
    stop_reentry_timer();
    enable ? hsu_os_bus_schedule_lpm_entry(core) : hsu_os_bus_cancel_scheduled_lpm_entry(core);
}

void hsu_os_bus_lpm_enter_req(std::uint32_t core, std::uint32_t vote) {
    require_core(core);
    const Lock lock(lpm.mutex);
    if (hsu_platform_get_info()->kind != kZizi) hsu_lpm_snps_enter(core, vote);
}

void hsu_os_bus_lpm_exit_req(std::uint32_t core, std::uint32_t vote) {
    require_core(core);
    // Callers such as Awake and the low-power DSR already hold this mutex, so it must let its
    // owner lock it again.
    const Lock lock(lpm.mutex);
    if (hsu_platform_get_info()->kind != kZizi) hsu_lpm_snps_exit(core, vote);
    if (!lpm.is_in) dispatch_core_isrs();  // what came while the controller slept
}

std::uint32_t hsu_os_bus_read(std::uint32_t core, std::uint32_t offset, std::uint32_t bytes) {
    // Lives until the value has been read; only then may the controller be sent back to sleep.
    const Awake awake(core);
    return hal::read(core, offset, bytes);
}

void hsu_os_bus_write(std::uint32_t core, std::uint32_t offset, std::uint32_t bytes,
                      std::uint32_t value) {
    const Awake awake(core);
    hal::write(core, offset, value, bytes);
    // Only a two-byte write that had to wake the controller arms this timer, and it does so before
    // the destructor of awake requests the entry.
    if (bytes == 2 && awake.slept()) start_reentry_timer();
}
