/*
 * Brings up the USB PHY, tunes it and switches its L2 low-power bits. Real boards get a reset, a
 * table of register writes and a restart of the port, while emulated ones get timed reset pulses
 * and a controller reset. ULPI registers are reached through hal calls whose result is checked
 * after each one. The L2 switch also keeps lpm.l2_enabled, which the low-power code reads as one
 * half of an entry.
 */
#include "core/wiredconnectivity/hsusb/bus/phy.h"

#include <iterator>

#include "core/wiredconnectivity/hsusb/bus/hal.h"
#include "core/wiredconnectivity/hsusb/bus/power.h"
#include "core/wiredconnectivity/hsusb/bus/state.h"
#include "core/wiredconnectivity/hsusb/os/os.h"
#include "core/wiredconnectivity/hsusb/os/records.h"
#include "platform/hw/registers.h"
#include "platform/hw/usb.h"

using namespace hsu;

namespace {

constexpr std::uint32_t kPortRuns = 1 << 0;    // in the port's control register
constexpr std::uint32_t kPhyInReset = 1 << 0;  // in the PHY's
constexpr std::uint32_t kPhyControlSteps[] = {0, 16, 48};

constexpr std::uint32_t kSkip = 0xFFFFFFFF;
// Paired by index with kTuningValues and written in order. Order matters because addresses recur:
// 0x6C090 gets 0x60, then 0xE0, then 0x60 again. The closing 0 ends the walk at index 31.
constexpr std::uint32_t kTuningAddresses[] = {
    kSkip,   kSkip,   kSkip,   kSkip,   0x6C0C4, 0x6C074, 0x6C0E8, kSkip,
    0x6C078, 0x6C07C, kSkip,   kSkip,   0x6C08C, 0x6C090, kSkip,   kSkip,
    0x6C098, 0x6C09C, 0x6C0A0, 0x6C0A4, kSkip,   0x6C080, 0x6C074, 0x6C0B0,
    0x6C078, 0x6C0AC, 0x6C090, 0x6C060, kSkip,   0x6C074, 0x6C090, 0,
};
// A value beside kSkip is only a placeholder and is not written.
constexpr std::uint8_t kTuningValues[] = {
    0,    0,    0,    0,    0x05, 0x12, 0x0D, 0,    0x88, 0xDB, 0,    0,    0x23, 0x60, 0,    0,
    0x63, 0x03, 0x1D, 0x03, 0,    0x61, 0x12, 0x00, 0x89, 0x00, 0xE0, 0x02, 0,    0x10, 0x60, 0,
};
static_assert(std::size(kTuningAddresses) == std::size(kTuningValues));

// Reports on the hal call made just before, so nothing else may use the hal in between.
bool answered(std::uint32_t core) { return hal::result(core) == hal::Result::kOk; }

// Waits after setting and again after clearing, so a pulse lasts at least twice phase_us. The two
// in reset_emulated_phy take 2 * 1000 + 2 * 100 = 2200 microseconds.
void pulse(std::uint32_t offset, std::uint32_t bits, std::uint32_t phase_us) {
    hal::set_bits(kPrimaryCore, offset, bits);
    hsu_os_busy_wait_us(phase_us);
    hal::clear_bits(kPrimaryCore, offset, bits);
    hsu_os_busy_wait_us(phase_us);
}

void reset_emulated_phy() {
    constexpr std::uint32_t kSoftReset = 1u << 31;
    pulse(hw::kUsbPhyControl, kPhyInReset, 1000);
    pulse(hw::kUsbPhyConfig, kSoftReset, 100);
}

void bring_up_emulated_controller() {
    constexpr std::uint32_t kEmulationClock = 1 << 2;
    hal::set_bits(kPrimaryCore, hw::kUsbGeneralConfig, kEmulationClock);
    // The controller clears this bit itself; the loop below leaves only once it reads as zero.
    hal::set_bits(kPrimaryCore, hw::kUsbSoftReset, hw::kUsbRuns);
    while (hal::test(kPrimaryCore, hw::kUsbSoftReset, hw::kUsbRuns) != 0) hsu_os_busy_wait_us(1000);
}

void bring_up_phy() {
    constexpr std::uint8_t kPoweredDown = 1 << 0;
    hsu_clkmgr_select_utmi_clk();
    // The reset stops the port, and it stays stopped through the tuning until hsu_phy_utils_run at
    // the end.
    HSU_ASSERT(hsu_phy_utils_reset(kPrimaryCore));
    hsu_dci_phy_reg_array_process(kTuningAddresses, kTuningValues, 0, std::size(kTuningValues));
    hsu_os_busy_wait_us(20);
    if (hsu_api_ss_phy_functional() == 0) {
        hw::write8(hw::kUsbPhyPowerDown, hw::read8(hw::kUsbPhyPowerDown) & ~kPoweredDown);
    }
    for (const std::uint32_t step : kPhyControlSteps) {
        hal::write(kPrimaryCore, hw::kUsbPhyControl, step);
    }
    hsu_phy_utils_run(kPrimaryCore);
}

// True when the bit has changed.
bool switch_l2_bit(std::uint32_t bit, bool on) {
    constexpr std::uint32_t kAlwaysCleared = 1 << 14 | 1 << 16 | 1 << 25;
    // A bit that already has the wanted state causes no write, so the fixed bits below are not
    // touched either.
    if ((hal::test(kPrimaryCore, hw::kUsbPhyConfig, bit) != 0) == on) return false;
    // The mask also covers bits 14, 16 and 25 while the value leaves them 0, so each change clears
    // them along with setting or clearing the wanted bit.
    hal::write_field(kPrimaryCore, hw::kUsbPhyConfig, bit | kAlwaysCleared, on ? bit : 0);
    return true;
}

}  // namespace

std::uint8_t hsu_phy_utils_read(std::uint32_t core, std::uint8_t address) {
    const std::uint32_t value = hal::call(hal::kUlpiRead, core, 0, address);
    HSU_ASSERT(answered(core));
    return static_cast<std::uint8_t>(value);
}

void hsu_phy_utils_write(std::uint32_t core, std::uint8_t address, std::uint8_t value) {
    hal::call(hal::kUlpiWrite, core, 0, address, value);
    HSU_ASSERT(answered(core));
}

// Bits set in kept survive and value is ORed in, so the two must not overlap. With kept 0x88 and
// value 0x44, a register holding 0xFF ends as 0xCC. A read and a write are two separate calls, not
// one atomic step.
void hsu_phy_utils_modify(std::uint32_t core, std::uint8_t address, std::uint8_t kept,
                          std::uint8_t value) {
    hsu_phy_utils_write(core, address, (hsu_phy_utils_read(core, address) & kept) | value);
}

void hsu_phy_utils_tune(std::uint32_t core) {
    Platform& platform = *hsu_platform_get_info();
    if (platform.kind == kZizi) return;
    // Two values, each behind a byte that says whether it counts.
    auto& bytes = platform.phy;
    // Splits the setting lowest byte first; the narrowing to a byte drops the higher bits.
    for (unsigned i = 0; i < bytes.size(); ++i) bytes[i] = nv(Nv::kPhyConfig) >> 8 * i;
    // The defaults are written back into the platform record, so later readers see them too.
    if (bytes[0] == 0) bytes[1] = 0;
    if (bytes[2] == 0) bytes[3] = 2;
    hsu_phy_utils_modify(core, 0x80, 0x88, 4 << 4 | 4);
    hsu_phy_utils_modify(core, 0x81, 0x80, 6 << 4 | 8);
    // With a setting of 0 the defaults 0 and 2 give 0x20 | 0x04 = 0x24; with bytes 1, 1, 1, 3 the
    // result is 0x40 | 0x30 | 0x04 = 0x74.
    hsu_phy_utils_modify(core, 0x82, 0x80, (bytes[1] & 1) << 6 | (bytes[3] & 3) << 4 | 1 << 2);
    hsu_phy_utils_modify(core, 0x83, 0xC0, 1 << 4 | 3);
}

bool hsu_phy_utils_reset(std::uint32_t core) {
    constexpr std::uint8_t kFunctionControl = 4, kModeBits = 0x18, kNonDriving = 0x08;
    const BusLock lock;
    hal::clear_bits(core, hw::kUsbPortControl, kPortRuns);
    const std::uint32_t value = hal::call(hal::kUlpiRead, core, 0, kFunctionControl);
    // On failure the port stays stopped, as its run bit was cleared above.
    if (!answered(core)) return false;
    // Replaces only the two mode bits and keeps the rest as read.
    hal::call(hal::kUlpiWrite, core, 0, kFunctionControl, (value & ~kModeBits) | kNonDriving);
    if (!answered(core)) return false;
    hsu_os_bus_interrupt_uninit(core);
    // With no registered client the lines stay removed; the first registration installs them.
    if (has_isrs()) hsu_os_bus_interrupt_init(core);
    return true;
}

void hsu_phy_utils_run(std::uint32_t core) { hal::set_bits(core, hw::kUsbPortControl, kPortRuns); }

void hsu_phy_utils_disable_BAM(std::uint32_t core) {
    HSU_LOG(kBam, "%s, bam_diable_bit_to_1");
    hal::call(hal::kSetBamDisabled, core, 1);
}

void hsu_phy_utils_enable_BAM(std::uint32_t core) {
    HSU_LOG(kBam, "%s, bam_diable_bit_to_0");
    hal::call(hal::kSetBamDisabled, core, 0);
}

void hsu_dci_phy_reg_array_process(const std::uint32_t* addresses, const std::uint8_t* values,
                                   std::uint32_t first, std::uint32_t count) {
    if (addresses == nullptr || values == nullptr) {
        return HSU_LOG(kFailures, "%s, fail, address_array 0x%08X", addresses);
    }
    std::uint32_t index = first;
    // Here count is the index to stop before, not a number of entries after first.
    for (; index < count && addresses[index] != 0; ++index) {
        if (addresses[index] != kSkip) hw::write8(addresses[index], values[index]);
    }
    HSU_LOG(kRegisters, "%s, start %u, end %u", first, index);
}

int hsu_api_ss_phy_functional() {
    if (nv(Nv::kSsPhyDisabled) == 0) return 1;
    HSU_LOG(kRegisters, "%s, nv_ss_phy_disabled");
    count_event(kSsPhyDisabledEvent);
    return 0;
}

void hsu_conf_sel_usb_zizi_bu_init() {
    constexpr std::uint32_t kAttempts = 5;
    for (std::uint32_t attempt = 0; attempt < kAttempts; ++attempt) {
        reset_emulated_phy();
        const std::uint32_t khz = hal::read(kPrimaryCore, hw::kUsbUtmiKhz);
        HSU_LOG(kRegisters, "%s, utmi_clk_at_pad_khz, %u", khz);
        // Accepts 60,000 to 60,999 kHz. After five misses, each with a full reset, the failure is
        // only logged and the caller goes on.
        if (khz >= 60'000 && khz <= 60'999) return;
    }
    HSU_LOG(kFailures, "%s, zizi_phy_init_failed_after_attempt, %u", kAttempts);
}

void hsu_prepare_emulated_phy() {
    if (hsu_platform_get_info()->kind == kZizi) hsu_conf_sel_usb_zizi_bu_init();
    if (hsu_platform_get_info()->kind == kSecondEmulator) reset_emulated_phy();
}

void hsu_init_snps_usb() {
    hal::init();
    const std::uint8_t kind = hsu_platform_get_info()->kind;
    kind == kZizi || kind == kSecondEmulator ? bring_up_emulated_controller() : bring_up_phy();
}

hsu_speed hsu_lpm_snps_get_curr_speed_from_hw() {
    // Indexed by the three-bit speed code: 0 is high, 1 and 3 are full, 2 is low and 4 is super
    // speed. Codes 5 to 7 give kHsuNoSpeed.
    constexpr hsu_speed kSpeeds[] = {kHsuHighSpeed, kHsuFullSpeed, kHsuLowSpeed, kHsuFullSpeed,
                                     kHsuSuperSpeed};
    const std::uint32_t code = hal::test(kPrimaryCore, hw::kUsbStatus, 7);
    if (code < std::size(kSpeeds)) return kSpeeds[code];
    HSU_LOG(kFailures, "%s, DCD, connection_speed_is_out_of_bound %u", code);
    return kHsuNoSpeed;
}

void hsu_lpm_snps_set_hs_phy_suspend_L2_transition(bool enable) {
    constexpr std::uint32_t kSuspendsPhy = 1 << 6, kSleepLpm = 1 << 8;
    // The mark follows the request even if the PHY's bits already had that state and nothing is
    // written.
    lpm.l2_enabled = enable;
    if (enable) {
        if (switch_l2_bit(kSuspendsPhy, true))
            HSU_LOG(kRegisters, "%s, enable_L2_transition, suspendusb20 1");
        if (switch_l2_bit(kSleepLpm, true))
            HSU_LOG(kRegisters, "%s, enable_L2_transition, enblslpm 1");
    } else {
        // Disabling clears the bits in the reverse of the order in which enabling sets them.
        if (switch_l2_bit(kSleepLpm, false))
            HSU_LOG(kRegisters, "%s, disable_L2_transition, enblslpm 0");
        if (switch_l2_bit(kSuspendsPhy, false))
            HSU_LOG(kRegisters, "%s, disable_L2_transition, suspendusb20 0");
    }
}

bool hsu_lpm_snps_is_remote_wakeup_allowed() {
    if (hsu_lpm_snps_get_curr_speed_from_hw() != kHsuSuperSpeed) {
        HSU_LOG(kRegisters, "%s, hs_phy_only_allow_remotewakeup");
    }
    return true;
}
