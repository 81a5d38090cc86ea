// Device 0x2000145: the clocks of the processor and of the devices around it.
//
//     DalDeviceHandle* clocks;
//     ClockNode* usb;
//     std::uint32_t mhz;
//     DalSys_DeviceAttach(kClockDeviceId, &clocks);
//     dal_call(clocks, &ClockInterface::Clock_GetClockId, "gcc_usb_hs_system_clk", &usb);
//     dal_call(clocks, &ClockInterface::Clock_SetClockFrequency, usb, 133, kClockMHz, &mhz);
//     dal_call(clocks, &ClockInterface::Clock_EnableClock, usb);
//
// Every enable needs its disable: a clock, what feeds it and the voltage under it stay on as long
// as somebody needs them. The processor's own clock is voted for through "/clk/cpu", in kHz.
//
// Not from interrupts.
#pragma once

#include <cstdint>

#include "core/debugtools/ulog/ulog.h"
#include "core/systemdrivers/dal/driver.h"

inline constexpr std::uint32_t kClockDeviceId = 0x2000145;

struct ClockNode;
struct ClockSourceNode;
struct ClockPowerDomainNode;
struct ClockDriverCtxt;

// What a frequency request accepts, and its unit: one of each, added.
enum ClockMatch : std::uint32_t {
    kClockAtLeast = 0,
    kClockAtMost = 1,
    kClockClosest = 2,
    kClockExact = 3,
    kClockHz = 0,
    kClockKHz = 16,
    kClockMHz = 32,
};

enum ClockResult : int {
    kClockOk = 0,
    kClockError = -1,  // also: a clock that only the driver itself may touch
    kClockFailed = -3,
    kClockBadArgument = -24,
    kClockNotConfigured = -40,
    kClockUnknownName = -41,
    kClockNotSupported = -42,  // also: no frequency matches
    kClockNoMemory = -60,
    kClockBadConfiguration = -100,
};

enum ClockReset : std::uint32_t { kClockRelease = 0, kClockReset = 1, kClockPulse = 2 };

// Frequencies are in the unit of the match mode where there is one, else in Hz.
struct ClockInterface {
    DalDeviceInterface common;
    int (*Clock_GetClockId)(DalDeviceHandle*, const char* name, ClockNode** clock);
    int (*Clock_EnableClock)(DalDeviceHandle*, ClockNode* clock);
    int (*Clock_DisableClock)(DalDeviceHandle*, ClockNode* clock);
    int (*Clock_SetClockFrequency)(DalDeviceHandle*, ClockNode* clock, std::uint32_t frequency,
                                   std::uint32_t match, std::uint32_t* result);
    int (*Clock_SetClockDivider)(DalDeviceHandle*, ClockNode* clock, std::uint32_t divider);
    int (*Clock_InvertClock)(DalDeviceHandle*, ClockNode* clock, std::uint32_t invert);
    int (*Clock_ResetClock)(DalDeviceHandle*, ClockNode* clock, std::uint32_t reset);
    int (*Clock_IsClockEnabled)(DalDeviceHandle*, ClockNode* clock, std::uint32_t* enabled);
    int (*Clock_IsClockOn)(DalDeviceHandle*, ClockNode* clock, std::uint32_t* on);
    int (*Clock_GetClockFrequency)(DalDeviceHandle*, ClockNode* clock, std::uint32_t* hz);
    // From one of the inputs 0 to 3, which has that frequency.
    int (*select_external_source)(DalDeviceHandle*, ClockNode* clock, std::uint32_t hz,
                                  std::uint32_t input, std::uint32_t divider, std::uint32_t m,
                                  std::uint32_t n, std::uint32_t twice_d);
    int (*Clock_GetPowerDomainId)(DalDeviceHandle*, const char* name,
                                  ClockPowerDomainNode** domain);
    int (*Clock_EnablePowerDomain)(DalDeviceHandle*, ClockPowerDomainNode* domain);
    int (*Clock_DisablePowerDomain)(DalDeviceHandle*, ClockPowerDomainNode* domain);
    int (*nothing)(DalDeviceHandle*);
    int (*driver_context)(DalDeviceHandle*, ClockDriverCtxt** context);
    // Around a sleep of the processor. `mode` 0 waits for an interrupt, 1 takes the supply away;
    // the flags are below.
    int (*processor_sleep)(DalDeviceHandle*, std::uint32_t mode, std::uint32_t flags);
    int (*processor_restore)(DalDeviceHandle*);
    int (*Clock_CalcClockFrequency)(DalDeviceHandle*, ClockNode* clock, std::uint32_t* hz);
    int (*configure_clock)(DalDeviceHandle*, ClockNode* clock, std::uint32_t configuration);
    // The clock of a serial port for that bit rate. `domain` has no meaning on this chip.
    int (*set_uart_clock)(DalDeviceHandle*, ClockNode* clock, std::uint32_t domain,
                          std::uint32_t baud, std::uint32_t* hz);
    // All clocks and power domains as rows of text. Flag bit 0: with measured frequencies.
    int (*Clock_LogState)(DalDeviceHandle*, ULogHandle log, std::uint32_t flags);
    int (*Clock_GetSourceId)(DalDeviceHandle*, const char* name, ClockSourceNode** source);
    int (*Clock_EnableSource)(DalDeviceHandle*, ClockSourceNode* source);
    int (*Clock_DisableSource)(DalDeviceHandle*, ClockSourceNode* source);
    int (*set_source_frequency)(DalDeviceHandle*, ClockSourceNode* source, std::uint32_t frequency,
                                std::uint32_t match, std::uint32_t* result);
    int (*get_source_frequency)(DalDeviceHandle*, ClockSourceNode* source, std::uint32_t* hz);
    // 1: as fast as the present voltage allows; 0: as "/clk/cpu" has it.
    int (*processor_at_voltage)(DalDeviceHandle*, std::uint32_t enable, std::uint32_t* hz);
};
static_assert(sizeof(ClockInterface) == 37 * sizeof(void*));

enum ClockSleepFlag : std::uint32_t {
    kClockSleepLevel = 1 << 0,   // at the board's level for sleeping, until the restore
    kClockSleepDeeper = 1 << 1,  // the second kind of power collapse
    kClockSleepOption = 1 << 4   // handed on to the power collapse
};

extern const DalDriverInfo clock_driver;

// While deferred, changes of voltage are noted only. `issue`: what is needed by now is asked for.
void clock_voltage_defer();
void clock_voltage_resume(bool issue);

// The random generator's bus clock, also before the driver is there. Counted. 0, or -1: it did not
// come on.
int clock_prng_enable();
int clock_prng_disable();

// What "/clk/cpu" and "/clk/cpu.test" answer to `npa_query_by_name`. Frequencies are in kHz.
enum ClockCpuQuery : std::uint32_t {
    kClockCpuLevel = 4096,  // + n: that of the level n, the lowest is 0
    kClockCpuLevelCount = 4128,
    kClockCpuLevelAtCorner = 4129,  // + corner: the highest that it carries
    kClockCpuLowest = 4161,
    kClockCpuCorner = 4162,  // of the present level
    kClockCpuBoardByte = 4163,
};

// Start-up row `clk_regime`: attaches the device.
void clk_regime_init();
