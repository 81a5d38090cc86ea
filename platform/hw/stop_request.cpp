#include "platform/hw/stop_request.h"

#include <fcntl.h>
#include <signal.h>
#include <unistd.h>

#include <cerrno>

#include "platform/hw/clock.h"

namespace {

int pipe_ends[2];  // a signal handler may write to a pipe and do little else
void (*stop_firmware)();

void signalled(int) {
    const int error = errno;
    [[maybe_unused]] const auto written = ::write(pipe_ends[1], "", 1);
    errno = error;
}

void requested(void*) {
    hw::unwatch_input(pipe_ends[0]);
    stop_firmware();
}

}  // namespace

namespace hw {

void on_stop_request(void (*stop)()) {
    stop_firmware = stop;
    if (::pipe2(pipe_ends, O_CLOEXEC | O_NONBLOCK) != 0) return;
    watch_input(pipe_ends[0], requested, nullptr);

    struct sigaction action {};
    action.sa_handler = signalled;
    action.sa_flags = SA_RESETHAND | SA_RESTART;
    ::sigaction(SIGTERM, &action, nullptr);
    ::sigaction(SIGINT, &action, nullptr);

    // A terminal that closes may tell it twice, and under `nohup` it means nothing.
    action.sa_flags = SA_RESTART;
    if (::signal(SIGHUP, SIG_IGN) != SIG_IGN) ::sigaction(SIGHUP, &action, nullptr);
}

}  // namespace hw
