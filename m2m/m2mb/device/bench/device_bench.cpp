// A pin write may take twice the bare request; a transfer twice that and the driver's own call.
#include <benchmark/benchmark.h>

#include "core/buses/spi/dxi_spi.h"
#include "m2m/m2mb/device/testing.h"

namespace {

using namespace testing_device;
using device_user::Loop;

// An item is one call; the way into the module and back is shared by a thousand.
void repeat(benchmark::State& state, Loop what, int handle) {
    constexpr std::uint32_t kCalls = 1000;
    while (state.KeepRunningBatch(kCalls)) {
        if (call(user->repeat, what, handle, kCalls) == -1) return state.SkipWithError("refused");
    }
}

void bare_request(benchmark::State& state) { repeat(state, Loop::kBareRequest, 0); }
BENCHMARK(bare_request);

void pin_write(benchmark::State& state) {
    const int pin = open(user->gpio_open, "/dev/GPIO1");
    call(user->gpio_ioctl, pin, M2MB_GPIO_IOCTL_SET_DIR, M2MB_GPIO_OUTPUT);
    repeat(state, Loop::kPinWrite, pin);
    call(user->gpio_close, pin);
}
BENCHMARK(pin_write);

void spi_transfer_4096(benchmark::State& state) {
    const int spi = open(user->spi_open, "/dev/spidev1.0");
    user->words[0] = M2MB_SPI_LEAST_FREQUENCY;
    call(user->spi_ioctl, spi, M2MB_SPI_SET_FREQUENCY, user->words);
    repeat(state, Loop::kSpiTransfer, spi);
    call(user->spi_close, spi);
}
BENCHMARK(spi_transfer_4096);

void spi_driver_4096(benchmark::State& state) {
    dxi_spim_handle bus = 0;
    dxi_SPIM_Open(1, &bus);
    dxi_SPIM_Power_On(bus);
    dxi_spim_config configuration{};
    configuration.frequency = M2MB_SPI_LEAST_FREQUENCY;
    const dxi_spim_descriptor descriptor{user->out, user->in, sizeof user->in};
    for (auto _ : state)
        dxi_SPIM_Full_Duplex(bus, &configuration, &descriptor, 1, nullptr, nullptr);
    dxi_SPIM_Power_Off(bus);
}
BENCHMARK(spi_driver_4096);

}  // namespace

int main(int argc, char** argv) {
    benchmark::Initialize(&argc, argv);
    run([] { benchmark::RunSpecifiedBenchmarks(); });
}
