/*
 * Switches the controller's clocks and its votes for buses, CPU voltage and crystal.
 * hsu_clkmgr_init must run first, since it attaches the clock driver and creates the clients that
 * the other calls use; the crystal has its own hsu_clkmgr_xo_init. Flags in g remember what is on,
 * so repeated calls do nothing and the driver's enable counts stay balanced. On the emulated
 * platform the flags stay false and the clients null, which turns the whole file into no-ops.
 */
#include <utility>

#include "core/systemdrivers/clock/clock.h"
#include "core/wiredconnectivity/hsusb/bus/hal.h"
#include "core/wiredconnectivity/hsusb/bus/power.h"
#include "core/wiredconnectivity/hsusb/bus/state.h"
#include "core/wiredconnectivity/hsusb/os/os.h"
#include "core/wiredconnectivity/hsusb/os/records.h"
#include "platform/hw/usb.h"

using namespace hsu;

namespace {

constexpr std::uint32_t kSystemMHz = 133;
constexpr std::uint32_t kSettleUs = 100;
constexpr std::uint32_t kCrystalStaysOn = 2;

enum ClockName : std::uint32_t { kClocksOff, kClocksOn, kVotesOff, kVotesOn };

struct {
    // clocks_are_on covers the set as a whole: it stays true while the bypass has the system clock
    // switched off.
    bool clocks_are_on, votes_are_on, is_fast;
    DalDeviceHandle* driver;
    ClockNode *ahb, *system, *inactivity, *pcnoc_clock;
    bool system_is_enabled;  // by us: the driver counts
    // cpu_vdd is created only when kDisableSleepVoting is set, and xo only by hsu_clkmgr_xo_init.
    // While null, their votes are skipped.
    npa_client *pcnoc, *bimc, *cpu_vdd, *xo;
    bool cpu_vdd_is_voted, xo_is_voted;
} g;

bool is_emulated() { return hsu_platform_get_info()->kind == kZizi; }

npa_client* make_client(const char* resource, const char* name) {
    npa_client* client = npa_create_sync_client(resource, name, NPA_CLIENT_REQUIRED, 0, nullptr);
    HSU_ASSERT(client != nullptr);
    return client;
}

// An unknown name is fatal. The driver call is the operand of HSU_ASSERT, here and below, so the
// macro has to evaluate it in every build.
ClockNode* find_clock(const char* name) {
    ClockNode* clock;
    HSU_ASSERT(dal_call(g.driver, &ClockInterface::Clock_GetClockId, name, &clock) == kClockOk);
    return clock;
}

void run_clock(ClockNode* clock, bool on) {
    const auto operation =
        on ? &ClockInterface::Clock_EnableClock : &ClockInterface::Clock_DisableClock;
    HSU_ASSERT(dal_call(g.driver, operation, clock) == kClockOk);
}

// Both the bypass and the on and off calls switch this clock. Acting only on a change keeps our
// share of the driver's count at 0 or 1.
void run_system_clock(bool on) {
    if (std::exchange(g.system_is_enabled, on) != on) run_clock(g.system, on);
}

// Asks the driver instead of g.system_is_enabled, so the logs show the state of the clock and not
// just our request.
std::uint32_t system_clock_is_on() {
    std::uint32_t on;
    HSU_ASSERT(dal_call(g.driver, &ClockInterface::Clock_IsClockOn, g.system, &on) == kClockOk);
    return on;
}

// A failed call is fatal, but a clock slower than asked for is only logged: a result of 120 for
// 133 goes into the log and the start continues.
void hsu_DalClock_SetClockFrequency(ClockNode* clock, std::uint32_t mhz) {
    std::uint32_t result;
    HSU_ASSERT(dal_call(g.driver, &ClockInterface::Clock_SetClockFrequency, clock, mhz, kClockMHz,
                        &result) == kClockOk);
    if (result < mhz) HSU_LOG(kFailures, "%s, error, resultFreq %u", result);
}

// Missing VBUS outranks the device state. The off call adds 1 to the answer, so each of these
// events must be followed directly by its off counterpart in HealthEvent.
HealthEvent clocks_on_event() {
    if (!hsu_vregmgr_vbus_is_present()) return kClocksOnWithoutVbus;
    switch (core_get_device_state(kPrimaryCore)) {
        case usb_device_state::kAttached:
            return kClocksOnAttached;
        case usb_device_state::kConfigured:
            return kClocksOnConfigured;
        case usb_device_state::kWaking:
            return kClocksOnInState3;
        default:
            return kClocksOnInOtherState;
    }
}

void vote_pcnoc() { hsu_npa_issue_required_request(g.pcnoc, g.is_fast ? 100'000 : 50'000); }

void vote_cpu_vdd(bool needed) {
    // The null test comes first, so the flag does not change when there is no client.
    if (g.cpu_vdd == nullptr || std::exchange(g.cpu_vdd_is_voted, needed) == needed) return;
    hsu_npa_issue_required_request(g.cpu_vdd, needed);
}

}  // namespace

void hsu_clkmgr_init() {
    if (is_emulated()) return;
    g.is_fast = nv(Nv::kPerformanceSettings) != 0;
    HSU_ASSERT(DalSys_DeviceAttach(kClockDeviceId, &g.driver) == kDalOk);
    g.ahb = find_clock("gcc_usb_hs_phy_cfg_ahb_clk");
    g.system = find_clock("gcc_usb_hs_system_clk");
    g.inactivity = find_clock("gcc_usb_hs_inactivity_timers_clk");
    g.pcnoc_clock = find_clock("gcc_pcnoc_usb_clk");
    g.pcnoc = make_client("/clk/pcnoc", "hsusb_pcnoc_bus_client");
    g.bimc = make_client("/clk/bimc", "hsusb_bimc_bus_client");
    if (nv(Nv::kDisableSleepVoting) != 0) {
        g.cpu_vdd = make_client("/core/cpu/vdd", "hsu_clkmgr_cpu_vdd");
    }
}

void hsu_clkmgr_system_clocks_on() {
    // The emulation test stands before the exchange, so clocks_are_on stays false there and the
    // off call returns early without a test of its own.
    if (is_emulated() || std::exchange(g.clocks_are_on, true)) return;
    count_event(clocks_on_event());
    vote_pcnoc();
    run_clock(g.ahb, true);
    // The rate is set before the clock is enabled, so it starts at the right speed.
    hsu_DalClock_SetClockFrequency(g.system, kSystemMHz);
    run_system_clock(true);
    run_clock(g.inactivity, true);
    run_clock(g.pcnoc_clock, true);
}

void hsu_clkmgr_system_clocks_off() {
    if (!std::exchange(g.clocks_are_on, false)) return;
    count_event(clocks_on_event() + 1);
    // Goes through the guard because the bypass may have stopped this clock already; a second
    // disable would upset the driver's count.
    run_system_clock(false);
    for (ClockNode* clock : {g.ahb, g.inactivity, g.pcnoc_clock}) run_clock(clock, false);
    // This vote is taken with the bus votes but ends here, with the clocks.
    vote_cpu_vdd(false);
    HSU_LOG(kRegisters, "%s, %s is_system_clk_on %u", name_of(Names::kClock, kClocksOff),
            system_clock_is_on());
}

void hsu_clkmgr_bus_votes_on() {
    if (is_emulated() || std::exchange(g.votes_are_on, true)) return;
    vote_cpu_vdd(true);
    vote_pcnoc();
    hsu_npa_issue_required_request(g.bimc, g.is_fast ? 240'000 : 19'200);
    HSU_LOG(kRegisters, "%s, %s ", name_of(Names::kClock, kVotesOn));
}

// Completes the requests, which withdraws them, where the crystal's vote is lowered by a new
// request of 0.
void hsu_clkmgr_bus_votes_off() {
    if (!std::exchange(g.votes_are_on, false)) return;
    hsu_npa_complete_request(g.pcnoc);
    hsu_npa_complete_request(g.bimc);
}

bool hsu_clkmgr_system_clocks_are_on() { return g.clocks_are_on; }

bool hsu_clkmgr_bus_votes_are_on(std::uint32_t core) {
    return core == kPrimaryCore && g.votes_are_on;
}

// Needs the clocks on, because it works through the controller's registers. Asking for the current
// mode only logs.
void hsu_clkmgr_set_ahb2ahb_bypass(std::uint32_t core, bool bypass) {
    if (is_emulated()) return;
    HSU_ASSERT(g.clocks_are_on);
    if ((hal::call(hal::kGetBypass, core) != 0) == bypass) {
        return HSU_LOG(kRegisters, bypass ? "%s, ENABLE_ahb2ahb_bridge_bypass_mode, redund"
                                          : "%s, DISABLE_ahb2ahb_bridge_bypass_mode, redund");
    }
    if (bypass) {
        // The bridge must be in bypass before the system clock stops, and on the way back the
        // clock must run before the bypass ends; otherwise the bridge would be in use without its
        // clock.
        hal::call(hal::kSetBypass, core, 1);
        run_system_clock(false);
    } else {
        run_system_clock(true);
        hal::call(hal::kSetBypass, core, 0);
        hsu_os_busy_wait_us(kSettleUs);
    }
    HSU_LOG(kRegisters, "%s, %s is_system_clk_on %u",
            name_of(Names::kClock, bypass ? kClocksOff : kClocksOn), system_clock_is_on());
}

// Sets bits 8, 0 and 3 one at a time with 100 us after each, then clears bit 8. The register ends
// with bits 0 and 3 set, after at least 300 us of busy waiting.
void hsu_clkmgr_select_utmi_clk() {
    constexpr std::uint32_t kHold = 1 << 8, kSelect = 1 << 0, kRelease = 1 << 3;
    if (is_emulated()) return;
    for (const std::uint32_t bit : {kHold, kSelect, kRelease}) {
        hal::set_bits(kPrimaryCore, hw::kUsbUtmiClock, bit);
        hsu_os_busy_wait_us(kSettleUs);
    }
    hal::clear_bits(kPrimaryCore, hw::kUsbUtmiClock, kHold);
}

void hsu_clkmgr_xo_init() {
    if (is_emulated()) return;
    g.xo = make_client("/xo/cxo", "hsusb_xo");
    hsu_clkmgr_xo_vote(true);
}

void hsu_clkmgr_xo_vote(bool needed) {
    // Before hsu_clkmgr_xo_init there is no client, and the call does nothing.
    if (g.xo == nullptr || std::exchange(g.xo_is_voted, needed) == needed) return;
    hsu_npa_issue_required_request(g.xo, needed ? kCrystalStaysOn : 0);
    if (!needed) HSU_LOG(kRegisters, "%s, -------  Voting for XO shutdown -------");
}

void hsu_npa_issue_required_request(npa_client* client, std::uint32_t value) {
    HSU_LOG(kRegisters, "%s, start, client 0x%08X", client);
    npa_issue_scalar_request(client, value);
    HSU_LOG(kRegisters, "%s, end, state %u", value);
}

void hsu_npa_complete_request(npa_client* client) {
    HSU_LOG(kRegisters, "%s, start, client 0x%08X", client);
    npa_complete_request(client);
    HSU_LOG(kRegisters, "%s, end");
}
