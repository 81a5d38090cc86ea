// A byte, and a megabyte, from one UART to the other: a host program writes at one pseudo-terminal
// and reads at the other, and the module copies.
#include <filesystem>

#include "core/buses/sio/byte_port.h"
#include "core/buses/sio/testing.h"
#include "core/buses/uart/bench/socat.h"
#include "core/buses/uart/uart.h"
#include "core/kernel/testing.h"
#include "platform/hw/clock.h"
#include "platform/hw/uart/uart.h"

namespace {

// Each callback sends to the other stream, whose id is known only once both exist; so the ids are
// kept here and read when a packet comes.
std::int16_t ports[2];

[[noreturn]] void run_module(const std::string (&links)[2]) {
    hw::clock_mode(hw::ClockMode::kHost);
    for (unsigned port = 0; port < 2; ++port) {
        hw::uart_connect(port, ("pty:" + links[port]).c_str());
    }
    hw::uarts_start();
    testing_kernel::run([] {
        dsm_init();
        sio::byte_ports_init();
        uart_init();
        testing_kernel::spawn("ports", 47, [] { sio::serve_byte_ports(); });
        const sio::testing::QueuedStream first(
            kSioUart1, [](dsm_item_type* packet) { sio_transmit(ports[1], packet); });
        const sio::testing::QueuedStream second(
            kSioUart2, [](dsm_item_type* packet) { sio_transmit(ports[0], packet); });
        ports[0] = first.id();
        ports[1] = second.id();
        // Keeps the streams alive for an hour; the parent kills the process when the measurement
        // is over.
        testing_kernel::sleep_ms(3'600'000);
    });
    _exit(0);
}

void uart_to_uart(benchmark::State& state) {
    // The process id keeps benchmarks that run at the same time from using each other's links.
    const std::string name =
        std::filesystem::temp_directory_path() / ("uart_bench" + std::to_string(getpid()));
    const std::string links[] = {name + "a", name + "b"};
    const pid_t pid = fork();
    if (pid == 0) run_module(links);
    const Child module(pid);
    // The module needs time to make its links, and nothing else here tells that it is ready.
    usleep(1'000'000);
    int ends[2];
    for (int i = 0; i < 2; ++i) {
        ends[i] = open(links[i].c_str(), O_RDWR | O_NOCTTY);
        // An open terminal no longer needs its name, and the next run of this function uses the
        // same one.
        unlink(links[i].c_str());
    }
    if (ends[0] < 0 || ends[1] < 0) return state.SkipWithError("the module does not run");
    copy_through(state, ends[0], ends[1], static_cast<std::size_t>(state.range(0)));
    for (const int end : ends) close(end);
}

// Real time, since the copying is done in another process, whose CPU time would not be counted.
BENCHMARK(uart_to_uart)->Arg(1)->Arg(1 << 20)->UseRealTime();
BENCHMARK(socat_between_terminals)->Arg(1)->Arg(1 << 20)->UseRealTime();

}  // namespace
