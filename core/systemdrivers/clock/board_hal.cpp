// Which clocks this board has, and where their registers are.
#include "core/systemdrivers/clock/board.h"
#include "core/systemdrivers/clock/hal_controls.h"
#include "platform/hw/clock_controller.h"

namespace {

constexpr std::uint32_t kProcessor = hw::kProcessorBlock;
// kUart is the first of three blocks in a row: kUart + 1 and kUart + 2 are 6 and 7, so kSpi
// follows with 8.
constexpr std::uint32_t kUsb = 2, kCrypto = 3, kSlow = 4, kUart = 5, kSpi = 8, kI2c = 9,
                        kBus = hw::kBusBlock;

constexpr std::uint32_t offset(std::uint32_t address) { return address - hw::kClockController; }

// Starts as a plain clock with its own branch register. If hw::kVotedClocks lists the same block
// and index, the control changes to kSharedClock and the clock's vote bit is recorded.
constexpr HalClock clock(const char* name, std::uint32_t block, std::uint32_t index) {
    // kBehindProcessor sits above bit 15 and the measuring input below it, so for the processor's
    // clocks the input must stay under 65,536.
    const std::uint32_t behind = block == kProcessor ? kBehindProcessor << 16 : 0;
    HalClock made = {name, &kPlainClock, offset(hw::clock_branch(block, index)), index,
                     behind | hw::measure_input(block, index)};
    for (const hw::VotedClock& voted : hw::kVotedClocks) {
        if (voted.block != block || voted.clock != index) continue;
        made.control = &kSharedClock;
        made.vote_mask = 1u << voted.bit;
    }
    return made;
}

// The domains below refer to these arrays instead of copying them, so each needs a name and static
// storage.
constexpr HalClock kProcessorClocks[] = {clock(kCpuClock, kProcessor, 0)};
constexpr HalClock kUsbClocks[] = {clock("gcc_usb_hs_system_clk", kUsb, 0)};
constexpr HalClock kCryptoClocks[] = {clock("gcc_crypto_clk", kCrypto, 0)};
constexpr HalClock kSlowClocks[] = {clock("gcc_usb_hs_inactivity_timers_clk", kSlow, 0)};
constexpr HalClock kUart1Clocks[] = {clock("gcc_uart1_clk", kUart, 0)};
constexpr HalClock kUart2Clocks[] = {clock("gcc_uart2_clk", kUart + 1, 0)};
constexpr HalClock kUart3Clocks[] = {clock("gcc_uart3_clk", kUart + 2, 0)};
constexpr HalClock kSpiClocks[] = {clock("gcc_spi_clk", kSpi, 0)};
constexpr HalClock kI2cClocks[] = {clock("gcc_i2c_clk", kI2c, 0)};
constexpr HalClock kBusClocks[] = {
    clock("gcc_prng_ahb_clk", kBus, 0),   clock("gcc_usb_hs_phy_cfg_ahb_clk", kBus, 1),
    clock("gcc_pcnoc_usb_clk", kBus, 2),  clock("gcc_crypto_ahb_clk", kBus, 3),
    clock("gcc_crypto_axi_clk", kBus, 4), clock("gcc_serial_ahb_clk", kBus, 5),
};

constexpr HalDomain domain(std::uint32_t block, std::span<const HalClock> clocks,
                           const ClockMuxConfigType* plan) {
    return {&kRoot, offset(hw::clock_root(block)), clocks, plan};
}
// Without a plan there is no frequency to choose: a request on such a clock ends in
// kClockNotSupported, as the test with gcc_crypto_ahb_clk shows.
constexpr HalDomain fixed_domain(std::uint32_t block, std::span<const HalClock> clocks) {
    return {&kFixedRoot, offset(hw::clock_root(block)), clocks, nullptr};
}

constexpr HalDomain kDomains[] = {
    domain(kProcessor, kProcessorClocks, kCpuPlan), domain(kUsb, kUsbClocks, kUsbPlan),
    domain(kCrypto, kCryptoClocks, kCryptoPlan),    fixed_domain(kSlow, kSlowClocks),
    domain(kUart, kUart1Clocks, kUartPlan),         domain(kUart + 1, kUart2Clocks, kUartPlan),
    domain(kUart + 2, kUart3Clocks, kUartPlan),     domain(kSpi, kSpiClocks, kSerialPlan),
    domain(kI2c, kI2cClocks, kSerialPlan),          fixed_domain(kBus, kBusClocks),
};

constexpr HalPowerDomain kPowerDomains[] = {{"VDD_USB_HS", &kSupply, offset(hw::power_domain(0))}};

// The mask has one bit for each source id, which must therefore be below 32.
constexpr HalSource source(std::uint32_t id, const HalSourceControl& control) {
    return {&control, offset(hw::clock_source(id)), 1u << id};
}

}  // namespace

// With constinit the build fails if this would need code at start-up, so the tables are ready
// before any constructor runs.
constinit const std::span<const HalDomain> kHalDomains = kDomains;
constinit const std::span<const HalPowerDomain> kHalPowerDomains = kPowerDomains;

// The objects are static, so the reference stays valid. The crystal and the external inputs have
// no control here and get kNone, an empty HalSource.
const HalSource& hal_source(std::uint32_t id) {
    static constexpr HalSource kShared = source(kPll0, kSharedPll);
    static constexpr HalSource kBusSource = source(kBusPll, kSharedPll);
    static constexpr HalSource kProcessorSource = source(kCpuPll, kPll);
    static constexpr HalSource kNone;
    switch (id) {
        case kPll0:
            return kShared;
        case kBusPll:
            return kBusSource;
        case kCpuPll:
            return kProcessorSource;
        default:
            return kNone;
    }
}
