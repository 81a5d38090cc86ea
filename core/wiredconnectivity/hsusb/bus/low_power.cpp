// The controller sleeps when the software has enabled the PHY's L2 transition and a power event has
// told that it happened; they come in either order.
#include "core/wiredconnectivity/hsusb/bus/hal.h"
#include "core/wiredconnectivity/hsusb/bus/phy.h"
#include "core/wiredconnectivity/hsusb/bus/power.h"
#include "core/wiredconnectivity/hsusb/bus/state.h"
#include "core/wiredconnectivity/hsusb/os/os.h"
#include "core/wiredconnectivity/hsusb/os/records.h"
#include "platform/hw/registers.h"
#include "platform/hw/usb.h"

using namespace hsu;

namespace {

constexpr std::uint32_t kL2SettleUs = 125;

// The format needs exactly three %u, in the order of these marks.
#define LOG_MARKS(format) HSU_LOG(kRegisters, format, lpm.l2_enabled, lpm.l2_seen, lpm.p3)

std::uint32_t link_state() {
    // The shift binds tighter than the mask, so the result is the four-bit state, 0 to 15.
    return hal::read(kPrimaryCore, hw::kUsbStatus) >> hw::kUsbLinkShift & 0xF;
}

void note_power_event(hsu_speed speed) {
    // Below SuperSpeed an event counts only if the link is really suspended. At SuperSpeed it is
    // marked at once, and enter_suspended still checks the link before sleeping.
    if (speed != kHsuSuperSpeed && link_state() != hw::kUsbLinkSuspended) {
        return HSU_LOG(kRegisters, "%s, suspend, not_u3, link state %u", link_state());
    }
    // A repeated event neither waits nor marks again.
    if (lpm.l2_seen) return;
    hsu_os_busy_wait_us(kL2SettleUs);
    HSU_LOG(kRegisters, "%s, LTDBLINK 0x%08x DSTS_USBLNKST 0x%08x PHY_STATUS 0x%08x",
            hal::read(kPrimaryCore, hw::kUsbLinkDebug) >> 22 & 0xF, link_state(),
            hal::read(kPrimaryCore, hw::kUsbPhyStatus) >> 2 & 1);
    lpm.l2_seen = true;
}

void note_software_vote(std::uint32_t core) {
    if (hsu_bus_mode_get(core) != hsu_bus_mode::kSuspended) {
        HSU_LOG(kRegisters, "%s, pwr_event_sw, reject_due_to_not_in_suspend");
        return count_event(kVoteOutsideSuspend);
    }
    // The call also sets lpm.l2_enabled, which enter_suspended tests next.
    if (!lpm.l2_enabled) hsu_lpm_snps_set_hs_phy_suspend_L2_transition(true);
}

// The mark comes first: the votes wait, and an interrupt meanwhile must wake the controller again.
void switch_clocks_off() {
    lpm.is_in = true;
    hsu_clkmgr_system_clocks_off();
    hsu_clkmgr_bus_votes_off();
}

// Records the half that this vote brings and sleeps once both are there. For example, a software
// vote sets l2_enabled and returns at the test because l2_seen is false; the power event then sets
// l2_seen and, with the link suspended, the clocks go off. The interrupt lines stay installed, so
// bus activity can still wake the controller.
void enter_suspended(std::uint32_t core, std::uint32_t vote) {
    const hsu_speed speed = hsu_lpm_snps_get_curr_speed_from_hw();
    HSU_LOG(kRegisters, "%s, curr_speed %s", name_of(Names::kSpeed, speed));
    if (nv(Nv::kDisableA2PcForSuspend) != 0) return HSU_LOG(kRegisters, "%s, suspended, filtered");
    HSU_ASSERT(vote == kUsbVoteBySoftware || vote == kUsbVoteByPowerEvent);
    vote == kUsbVoteByPowerEvent ? note_power_event(speed) : note_software_vote(core);
    LOG_MARKS("%s, hsu_lpm_snps_enter, suspend, lpm_vote_by_sw %u, pwr_event_L2 %u, pwr_evt_P3 %u");
    if (!lpm.l2_seen || !lpm.l2_enabled || link_state() != hw::kUsbLinkSuspended) return;
    switch_clocks_off();
    hsu_clkmgr_xo_vote(false);
}

// Unlike the suspended case, neither the bus mode nor the link state is asked: each vote simply
// sets its mark.
void enter_disconnected(std::uint32_t core, std::uint32_t vote) {
    HSU_ASSERT(vote == kUsbVoteBySoftware || vote == kUsbVoteByPowerEvent);
    if (vote == kUsbVoteBySoftware) hsu_lpm_snps_set_hs_phy_suspend_L2_transition(true);
    if (vote == kUsbVoteByPowerEvent) lpm.l2_seen = true;
    LOG_MARKS(
        "%s, hsu_lpm_snps_enter, disconnected, lpm_vote_by_sw %u, pwr_event_L2 %u, pwr_evt_P3 %u");
    if (!lpm.l2_seen || !lpm.l2_enabled) return;
    hw::write8(hw::kUsbPhyWakeUp, 0);
    switch_clocks_off();
    hsu_vregmgr_turn_off(0);
    // No line is left to wake the controller from here. The way out is an exit request, such as
    // the one for a VBUS notice, and exit_disconnected installs the lines again.
    hsu_os_bus_interrupt_uninit(core);
    hsu_clkmgr_xo_vote(false);
}

void exit_disconnected(std::uint32_t core) {
    if (lpm.is_in) {
        HSU_LOG(kRegisters, "%s, disconnected, lpm_exit_due_remote_wakeup %u",
                lpm.exits_for_remote_wakeup);
        // Only the marks are cleared; the PHY's bits stay. Both halves must come anew before the
        // next entry.
        lpm.l2_seen = lpm.l2_enabled = false;
        LOG_MARKS(
            "%s, hsu_lpm_snps_exit, disconnected, lpm_vote_by_sw %u, pwr_event_L2 %u, pwr_evt_P3 "
            "%u");
    } else {
        HSU_LOG(kRegisters, "%s, disconnected, filtered, lpm_exit_due_remote_wakeup %u",
                lpm.exits_for_remote_wakeup);
    }
    hsu_os_bus_interrupt_init(core);
}

void exit_suspended(std::uint32_t core, std::uint32_t vote) {
    if (nv(Nv::kDisableA2PcForSuspend) != 0) return HSU_LOG(kRegisters, "%s, suspend, filtered");
    HSU_ASSERT(vote == kUsbVoteBySoftware || vote == kUsbVoteByPowerEvent ||
               vote == kExitForWakeup);
    if (vote == kUsbVoteBySoftware) {
        // At SuperSpeed the PHY's L2 bits are left on, at other speeds they are cleared.
        hsu_lpm_snps_set_hs_phy_suspend_L2_transition(hsu_lpm_snps_get_curr_speed_from_hw() ==
                                                      kHsuSuperSpeed);
        // The call has just set this mark to its argument, true at SuperSpeed. Clearing it makes
        // the next entry wait for a new software vote.
        lpm.l2_enabled = false;
    } else if (lpm.l2_seen) {
        // For the other votes a missing l2_seen means there is nothing to undo, so PHY and lines
        // are left alone.
        lpm.l2_seen = false;
        hsu_lpm_snps_set_hs_phy_suspend_L2_transition(false);
        hsu_os_bus_interrupt_init(core);
    }
    LOG_MARKS("%s, hsu_lpm_snps_exit, suspend, lpm_vote_by_sw %u, pwr_event_L2 %u, pwr_evt_P3 %u");
}

}  // namespace

void hsu_lpm_snps_enter(std::uint32_t core, std::uint32_t vote) {
    if (!lpm.feature_is_active || !lpm.is_enabled || lpm.is_in) {
        return HSU_LOG(kRegisters,
                       "%s, filtered, lpm_feature_active %u, lpm_active %u, in_low_power_mode %u",
                       lpm.feature_is_active, lpm.is_enabled, lpm.is_in);
    }
    // Read once, so that the recorded mode and the chosen path rest on the same answer.
    const bool has_vbus = hsu_vregmgr_vbus_is_present();
    lpm.p3 = true;
    // lpm_mode_is_suspend relies on this while the controller sleeps, because VBUS may change
    // before the exit.
    lpm.by_software_vote = has_vbus && hsu_platform_get_info()->supports_bam;
    lpm.entry_is_scheduled = false;
    has_vbus ? enter_suspended(core, vote) : enter_disconnected(core, vote);
}

void hsu_lpm_snps_exit(std::uint32_t core, std::uint32_t vote) {
    if (!lpm.feature_is_active || !lpm.is_enabled) {
        return HSU_LOG(kRegisters, "%s, filtered, lpm_feature_active %u, lpm_is_active %u",
                       lpm.feature_is_active, lpm.is_enabled);
    }
    // Without VBUS only a software vote ends the sleep. Other votes are dropped before anything is
    // powered.
    if (!hsu_vregmgr_vbus_is_present() && vote != kUsbVoteBySoftware && lpm.is_in) {
        return HSU_LOG(kRegisters, "%s, discard_pwr_evt");
    }
    // Supply, bus votes and clocks come back before the exit paths touch the controller's
    // registers.
    hsu_vregmgr_turn_on(0);
    hsu_clkmgr_bus_votes_on();
    hsu_clkmgr_system_clocks_on();
    // Must run before is_in is cleared below: the mode is taken from by_software_vote only while
    // is_in holds.
    lpm_mode_is_suspend() ? exit_suspended(core, vote) : exit_disconnected(core);
    hsu_clkmgr_xo_vote(true);
    lpm.is_in = lpm.exits_for_remote_wakeup = false;
}
