// What a host's program sees of the module at a pseudo-terminal, against programs that only echo
// there. Runs `image/appimage`, so start it in the build folder.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <poll.h>
#include <termios.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/buses/uart/bench/socat.h"

namespace {

using Clock = std::chrono::steady_clock;

void make_raw(int terminal) {
    termios settings;
    tcgetattr(terminal, &settings);
    cfmakeraw(&settings);
    tcsetattr(terminal, TCSANOW, &settings);
}

// A program at the far end of `terminal()`.
class Peer {
  public:
    // The module, ready for commands and without echo.
    static std::optional<Peer> module() {
        static const std::string folder = std::filesystem::temp_directory_path() / "at_bench";
        static const std::string port = "pty:" + folder + "/port";
        std::filesystem::create_directories(folder + "/flash");
        std::filesystem::remove(folder + "/port");
        const pid_t image = fork();
        if (image == 0) {
            const int nowhere = open("/dev/null", O_RDWR);
            for (const int file : {0, 1, 2}) dup2(nowhere, file);
            execl("image/appimage", "appimage", "--flash", (folder + "/flash").c_str(), "--uart1",
                  port.c_str(), nullptr);
            _exit(127);
        }
        for (int i = 0; i < 200; ++i) {
            usleep(100'000);
            const int terminal = open((folder + "/port").c_str(), O_RDWR | O_NOCTTY);
            if (terminal < 0) continue;
            make_raw(terminal);
            Peer peer(image, terminal);
            if (peer.talk("ATE0\r") && peer.talk("AT+CMGF=1\r")) return peer;
        }
        kill(image, SIGKILL);
        return std::nullopt;
    }
    // Answers "OK" to each line, or gives everything back.
    static std::optional<Peer> echo(bool lines) {
        const int near = posix_openpt(O_RDWR | O_NOCTTY);
        grantpt(near);
        unlockpt(near);
        const int far = open(ptsname(near), O_RDWR | O_NOCTTY);
        make_raw(far);
        const pid_t child = fork();
        if (child != 0) return Peer(child, near);
        char bytes[4096];
        for (ssize_t count; (count = read(far, bytes, sizeof bytes)) > 0;) {
            const bool is_line = lines && bytes[count - 1] == '\r';
            if (is_line && write(far, "\r\nOK\r\n", 6) < 0) break;
            if (!lines && write(far, bytes, count) < 0) break;
        }
        _exit(0);
    }

    int terminal() const { return terminal_; }

    // Until "OK"; when the first byte came. Nothing: it took more than five seconds.
    std::optional<Clock::time_point> talk(std::string_view line) const {
        if (write(terminal_, line.data(), line.size()) < 0) return std::nullopt;
        std::optional<Clock::time_point> first;
        std::string answer;
        while (!answer.ends_with("OK\r\n")) {
            pollfd wanted{terminal_, POLLIN, 0};
            if (poll(&wanted, 1, 5000) != 1) return std::nullopt;
            if (!first) first = Clock::now();
            char bytes[256];
            const ssize_t count = read(terminal_, bytes, sizeof bytes);
            if (count <= 0) return std::nullopt;
            answer.append(bytes, static_cast<std::size_t>(count));
        }
        return first;
    }

  private:
    Peer(pid_t pid, int terminal) : child_(std::make_unique<Child>(pid)), terminal_(terminal) {}

    std::unique_ptr<Child> child_;
    int terminal_;  // open until the benchmark ends
};

void exchange(benchmark::State& state, const std::optional<Peer>& peer, std::string_view line) {
    if (!peer) return state.SkipWithError("it does not answer");
    std::vector<double> us;
    for (auto _ : state) {
        const auto begin = Clock::now();
        const auto first = peer->talk(line);
        if (!first) return state.SkipWithError("no answer");
        us.push_back(std::chrono::duration<double, std::micro>(*first - begin).count());
    }
    std::ranges::sort(us);
    state.counters["first_us_median"] = us[us.size() / 2];
    state.counters["first_us_p99"] = us[us.size() * 99 / 100];
}

void empty_line(benchmark::State& state) { exchange(state, Peer::module(), "AT\r"); }
void registered_command(benchmark::State& state) { exchange(state, Peer::module(), "AT+IFC?\r"); }
void forwarded_command(benchmark::State& state) { exchange(state, Peer::module(), "AT+CGMI\r"); }
void line_to_an_echo(benchmark::State& state) { exchange(state, Peer::echo(true), "AT\r"); }
BENCHMARK(empty_line)->Iterations(10'000)->UseRealTime();
BENCHMARK(line_to_an_echo)->Iterations(10'000)->UseRealTime();
BENCHMARK(registered_command)->Iterations(1000)->UseRealTime();
BENCHMARK(forwarded_command)->Iterations(200)->UseRealTime();

constexpr std::size_t kMuch = 10'000'000;

void data_mode(benchmark::State& state) {
    const auto module = Peer::module();
    if (!module) return state.SkipWithError("it does not answer");
    constexpr std::string_view kDial = "ATD*99#\r";
    char answer[100];
    if (write(module->terminal(), kDial.data(), kDial.size()) < 0) return;
    usleep(500'000);
    if (read(module->terminal(), answer, sizeof answer) <= 0) return;
    copy_through(state, module->terminal(), module->terminal(), kMuch);
}
void data_through_cat(benchmark::State& state) {
    const auto cat = Peer::echo(false);
    copy_through(state, cat->terminal(), cat->terminal(), kMuch);
}
BENCHMARK(data_mode)->Iterations(1)->UseRealTime();
BENCHMARK(data_through_cat)->Iterations(1)->UseRealTime();

}  // namespace
