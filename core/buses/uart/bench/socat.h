// What the serial benchmarks are measured against: socat, copying between two pseudo-terminals.
#pragma once

#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <signal.h>
#include <stdlib.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <string>
#include <vector>

// A process that ends with this object.
class Child {
  public:
    explicit Child(pid_t pid) : pid_(pid) {}
    // A copy would kill and wait for the same process a second time.
    Child(const Child&) = delete;
    Child& operator=(const Child&) = delete;
    // SIGKILL cannot be caught, so the wait ends; it also collects the child, which would
    // otherwise stay as a zombie.
    ~Child() {
        kill(pid_, SIGKILL);
        waitpid(pid_, nullptr, 0);
    }
    // With WNOHANG, 0 means that the child has not ended yet.
    bool runs() const { return waitpid(pid_, nullptr, WNOHANG) == 0; }

  private:
    pid_t pid_;
};

// Owns the master ends of two pseudo-terminals; socat opens the other ends by name.
struct Terminals {
    int ends[2];

    Terminals() : ends{posix_openpt(O_RDWR | O_NOCTTY), posix_openpt(O_RDWR | O_NOCTTY)} {}
    Terminals(const Terminals&) = delete;
    Terminals& operator=(const Terminals&) = delete;
    ~Terminals() {
        for (const int end : ends) close(end);
    }
    pid_t join_by_socat() const {
        std::string names[2];
        for (int i = 0; i < 2; ++i) {
            // The far end can be opened only after both calls. ptsname may reuse its buffer, so
            // the name is copied before the next turn.
            grantpt(ends[i]);
            unlockpt(ends[i]);
            names[i] = std::string("file:") + ptsname(ends[i]) + ",raw,echo=0";
        }
        const pid_t socat = fork();
        if (socat != 0) return socat;
        execlp("socat", "socat", names[0].c_str(), names[1].c_str(), nullptr);
        // Reached only when exec fails. _exit keeps the child from running the exit handlers and
        // flushing the buffers it inherited from the benchmark.
        _exit(127);
    }
};

// Writes at one end and reads at the other until all has come.
inline void copy_through(benchmark::State& state, int from, int to, std::size_t size) {
    constexpr std::size_t kMostOnTheWay = 4096;  // what a terminal holds: no write blocks for good
    std::vector<char> data(size), got(size);
    for (auto _ : state) {
        std::size_t written = 0, read_back = 0;
        while (read_back < size) {
            // With 4096 written and 1000 read back, 3096 are on the way and 1000 more may go.
            const std::size_t free = kMostOnTheWay - (written - read_back);
            const ssize_t in = write(from, data.data(), std::min(free, size - written));
            if (in > 0) written += static_cast<std::size_t>(in);
            const ssize_t out = read(to, got.data(), size);
            if (out <= 0) return state.SkipWithError("the far end is gone");
            read_back += static_cast<std::size_t>(out);
        }
    }
    state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(size));
}

inline void socat_between_terminals(benchmark::State& state) {
    const Terminals terminals;
    // Declared after the terminals, so it is destroyed first and socat is gone before they close.
    const Child socat(terminals.join_by_socat());
    usleep(500'000);  // until the terminals are raw
    if (!socat.runs()) return state.SkipWithError("socat does not run");
    copy_through(state, terminals.ends[0], terminals.ends[1],
                 static_cast<std::size_t>(state.range(0)));
}
