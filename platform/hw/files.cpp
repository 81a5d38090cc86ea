// Host files whose input or output arrives as an interrupt.
#include <poll.h>
#include <signal.h>

#include <cerrno>
#include <ctime>
#include <map>
#include <utility>
#include <vector>

#include "platform/hw/clock.h"
#include "platform/hw/host_ticks.h"
#include "platform/hw/processor.h"

namespace hw {
namespace {

struct Watcher {
    void (*ready)(void* context);
    void* context;
};
using Watches = std::map<std::pair<int, short>, Watcher>;  // by file, and POLLIN, POLLOUT or such

// Never destroyed: what a device closes at the end of the process may still be here.
Watches& watches() {
    static auto& all = *new Watches;
    return all;
}
std::vector<pollfd>& polled() {
    static auto& all = *new std::vector<pollfd>;
    return all;
}

void prepare() {
    polled().clear();
    for (const auto& [watch, watcher] : watches())
        polled().push_back({watch.first, watch.second, 0});
}

// A file that hangs up or was closed is ready too: the watcher learns it when it reads.
void serve() {
    for (const pollfd& entry : std::vector<pollfd>(polled())) {
        if (entry.revents == 0) continue;
        const auto found = watches().find({entry.fd, entry.events});
        if (found == watches().end()) continue;  // an earlier one has removed it
        const Watcher watcher = found->second;
        const InterruptContext context;
        watcher.ready(watcher.context);
    }
}

}  // namespace

void watch_input(int file, void (*ready)(void* context), void* context) {
    watches()[{file, POLLIN}] = {ready, context};
}
void watch_output(int file, void (*ready)(void* context), void* context) {
    watches()[{file, POLLOUT}] = {ready, context};
}
void watch_hang_up(int file, void (*gone)(void* context), void* context) {
    watches()[{file, POLLRDHUP}] = {gone, context};
}
void unwatch_input(int file) { watches().erase({file, POLLIN}); }
void unwatch_output(int file) { watches().erase({file, POLLOUT}); }
void unwatch_hang_up(int file) { watches().erase({file, POLLRDHUP}); }

void announce_input(int socket) {
    if (clock_mode() == ClockMode::kHost) host_signal_input(socket);
}

bool files_watched() { return !watches().empty(); }

bool poll_files() {
    if (watches().empty()) return false;
    prepare();
    if (::poll(polled().data(), polled().size(), 0) <= 0) return false;
    serve();
    return true;
}

void wait_for_files(std::uint64_t counts) {
    prepare();
    timespec time{};
    if (counts != kNever) {
        time.tv_sec = static_cast<std::time_t>(counts / kCountsPerSecond);
        time.tv_nsec = static_cast<long>(counts % kCountsPerSecond * 625 / 12 + 1);
        if (time.tv_nsec >= 1'000'000'000) time = {time.tv_sec + 1, 0};
    }
    // A signal between the look at `attention` and the wait must still end the wait.
    sigset_t all, before;
    ::sigfillset(&all);
    ::sigprocmask(SIG_SETMASK, &all, &before);
    int ready = 0;
    if (!processor.attention) {
        ready =
            ::ppoll(polled().data(), polled().size(), counts == kNever ? nullptr : &time, &before);
    }
    ::sigprocmask(SIG_SETMASK, &before, nullptr);
    if (ready > 0) serve();
}

}  // namespace hw
