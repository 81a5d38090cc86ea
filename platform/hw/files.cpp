// Host files whose input or output arrives as an interrupt.
#include <poll.h>
#include <signal.h>

#include <cerrno>
#include <ctime>
#include <vector>

#include "platform/hw/clock.h"
#include "platform/hw/host_ticks.h"
#include "platform/hw/processor.h"

namespace hw {
namespace {

struct Watch {
    int file;
    short events;  // POLLIN, POLLOUT or POLLRDHUP
    void (*ready)(void* context);
    void* context;
};

// Never destroyed: what a device closes at the end of the process may still be here.
std::vector<Watch>& watches() {
    static auto& all = *new std::vector<Watch>;
    return all;
}
std::vector<pollfd>& polled() {  // in the order of `watches`
    static auto& all = *new std::vector<pollfd>;
    return all;
}

void add(int file, short events, void (*ready)(void* context), void* context) {
    for (Watch& watch : watches()) {
        if (watch.file != file || watch.events != events) continue;
        watch.ready = ready;
        watch.context = context;
        return;
    }
    watches().push_back({file, events, ready, context});
}

void remove(int file, short events) {
    std::erase_if(watches(),
                  [=](const Watch& watch) { return watch.file == file && watch.events == events; });
}

void prepare() {
    polled().clear();
    for (const Watch& watch : watches()) polled().push_back({watch.file, watch.events, 0});
}

const Watch* find(const pollfd& entry) {
    for (const Watch& watch : watches()) {
        if (watch.file == entry.fd && watch.events == entry.events) return &watch;
    }
    return nullptr;
}

// A file that hangs up or was closed is ready too: the watcher learns it when it reads.
void serve() {
    for (const pollfd& entry : std::vector<pollfd>(polled())) {
        if (entry.revents == 0) continue;
        const Watch* watch = find(entry);  // an earlier one may have removed it
        if (watch == nullptr) continue;
        const InterruptContext context;
        watch->ready(watch->context);
    }
}

}  // namespace

void watch_input(int file, void (*ready)(void* context), void* context) {
    add(file, POLLIN, ready, context);
}
void watch_output(int file, void (*ready)(void* context), void* context) {
    add(file, POLLOUT, ready, context);
}
void watch_hang_up(int file, void (*gone)(void* context), void* context) {
    add(file, POLLRDHUP, gone, context);
}
void unwatch_input(int file) { remove(file, POLLIN); }
void unwatch_output(int file) { remove(file, POLLOUT); }
void unwatch_hang_up(int file) { remove(file, POLLRDHUP); }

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
