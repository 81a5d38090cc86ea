// For the benchmarks: hands over two loops of requests, and hears the edges of pin 6.
#include "core/kernel/module/testing_guest.h"
#include "core/systemdrivers/gpioint/dxi_gpioint.h"
#include "core/systemdrivers/tlmm/dxi_tlmm.h"
#include "m2m/sdk/library/module.h"

namespace {

constexpr dxi_TLMM_Config kOutput{.pin = 5, .direction = kTlmmOutput};
// Set once by module_main, before drive() is handed over, which needs it.
std::uint16_t id;

// The level is the lowest bit of the falling count: 4 gives 1, 0, 1, 0. So the pin changes each
// time and ends low.
int drive(std::uint32_t count) {
    int failed = 0;
    while (count-- != 0) failed |= dxi_TLMM_Drive_Gpio(id, kOutput.pin, count & 1);
    return failed;
}

int ask_version(std::uint32_t count) {
    std::uint8_t version[26];
    // Results are combined by OR, so one failure among many requests still shows.
    int failed = 0;
    while (count-- != 0) failed |= module::request(dxi::kVersionIds.first, 0, version);
    return failed;
}

void on_edge(std::uint32_t) { module::request(guest::kCalled); }

}  // namespace

void module_main() {
    dxi_TLMM_Get_Gpio_ID(&kOutput, &id);
    dxi_TLMM_Config_Gpio(id, &kOutput);
    dxi_GPIOINT_Register_Interrupt(6, on_edge, 0, kGpioIntBothEdges);
    // Comes last, so the pin and the edge interrupt are set up before the loops can be called.
    module::request(guest::kHandOver, drive, ask_version);
}
