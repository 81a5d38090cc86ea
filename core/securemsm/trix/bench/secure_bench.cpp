// Calls of the secure world against a bare round trip to another 32-bit process.
#include <benchmark/benchmark.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>

#include "core/securemsm/clock_vote/clock_vote.h"
#include "core/securemsm/clock_vote/testing.h"
#include "core/securemsm/listeners/listeners.h"
#include "core/securemsm/random/random.h"
#include "core/securemsm/support/scm_buffer.h"
#include "core/securemsm/trix/trix.h"
#include "platform/hw/clock.h"
#include "platform/hw/reset.h"
#include "platform/secure/images/images.h"
#include "platform/secure/probe/probe.h"

namespace {

void bare_round_trip(benchmark::State& state) {
    int ends[2];
    char bytes[32] = {};
    ::socketpair(AF_UNIX, SOCK_STREAM, 0, ends);
    // The child echoes until `recv` reports the end of the stream. It closes its copy of `ends[0]`
    // first, since with that open the parent's close would never end the loop.
    const pid_t other = ::fork();
    if (other == 0) {
        ::close(ends[0]);
        while (::recv(ends[1], bytes, sizeof bytes, 0) > 0) ::send(ends[1], bytes, sizeof bytes, 0);
        // Leaves without running the exit handlers and stream flushes inherited from the parent.
        std::_Exit(0);
    }
    const auto exchange = [&] {
        ::send(ends[0], bytes, sizeof bytes, 0);
        ::recv(ends[0], bytes, sizeof bytes, 0);
    };
    exchange();  // until the other runs
    for (auto _ : state) exchange();
    ::close(ends[0]);
    ::close(ends[1]);
    ::waitpid(other, nullptr, 0);
}
// A fixed count spares the library its trial runs, each of which would fork again. Real time is
// measured because the work in the other process is not in this one's CPU time.
BENCHMARK(bare_round_trip)->Iterations(10'000)->UseRealTime();

void draw_32_bytes(benchmark::State& state) {
    char bytes[32];
    for (auto _ : state) {
        if (ssl_tz_prng_get(sizeof bytes, bytes) != 0) return state.SkipWithError("failed");
    }
}
BENCHMARK(draw_32_bytes)->UseRealTime();

void empty_invocation(benchmark::State& state) {
    // Declared first and so destroyed last: the service and the opener go before the application's
    // controller.
    const trix::Ref controller(ta_load_from_file("/firmware/image/probe.mbn"));
    const trix::Ref opener(client_env_get());
    const trix::Ref service(client_env_open(opener.get(), probe::kService));
    for (auto _ : state) {
        if (service.invoke(probe::kNothing, nullptr, 0) != 0) return state.SkipWithError("failed");
    }
}
BENCHMARK(empty_invocation)->UseRealTime();

// The two parts of an invocation that are no secure call.
void clock_vote(benchmark::State& state) {
    // The vote ends with each round, so the time covers both taking and dropping it.
    for (auto _ : state) const securemsm::ClockVote vote;
}
BENCHMARK(clock_vote)->UseRealTime();

void two_buffers(benchmark::State& state) {
    for (auto _ : state) {
        scm_buffer in(64), out(4096);
        if (create_scm_buffer(in) != 0 || create_scm_buffer(out) != 0) return;
        // Touches the new region, so the cost of a first access is counted along with making and
        // deleting both buffers.
        in.address[0] = 1;
    }
}
BENCHMARK(two_buffers)->UseRealTime();

}  // namespace

int main(int argc, char** argv) {
    benchmark::Initialize(&argc, argv);
    std::string folder = std::filesystem::temp_directory_path() / "flash.XXXXXX";
    // `mkdtemp` replaces the X's inside `folder` itself, so the same string names the directory to
    // remove at the end. The flash folder is set before the images are put in place and the
    // service starts.
    hw::flash_folder(::mkdtemp(folder.data()));
    hw::clock_mode(hw::ClockMode::kHost);
    testing_clock_vote::run([] {
        secure::renew_image("tabase.mbn");
        secure::renew_image("probe.mbn");
        vaultcom_init();
        benchmark::RunSpecifiedBenchmarks();
    });
    std::filesystem::remove_all(folder);
}
