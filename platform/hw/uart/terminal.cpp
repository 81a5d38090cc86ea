#include "platform/hw/uart/terminal.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <termios.h>
#include <unistd.h>

#include <cstdlib>

namespace hw {
namespace {

// The guard is a small process that outlives this one: it puts the terminal back when the pipe says
// so or closes.
pid_t guard;
int guard_pipe;

[[noreturn]] void keep_guard(int terminal, int pipe, const termios& before) {
    ::prctl(PR_SET_NAME, "terminal guard");
    ::dup2(terminal, 0);
    ::dup2(pipe, 1);
    ::close_range(2, ~0u, 0);
    char told;
    [[maybe_unused]] const auto count = ::read(1, &told, 1);
    ::tcsetattr(0, TCSANOW, &before);
    ::_exit(EXIT_SUCCESS);
}

void put_back() {
    [[maybe_unused]] const auto written = ::write(guard_pipe, "", 1);
    ::waitpid(guard, nullptr, 0);
}

void start_guard(int terminal, const termios& before) {
    int ends[2];
    if (::pipe2(ends, O_CLOEXEC) != 0) return;
    // The keyboard's signals, and the hang-up when this process ends, reach the guard too: it must
    // never be without its mask.
    sigset_t all, mask;
    ::sigfillset(&all);
    ::sigprocmask(SIG_SETMASK, &all, &mask);
    guard = ::fork();
    if (guard == 0) keep_guard(terminal, ends[0], before);
    ::sigprocmask(SIG_SETMASK, &mask, nullptr);
    ::close(ends[0]);
    guard_pipe = ends[1];
    std::atexit(put_back);
    std::at_quick_exit(put_back);
}

}  // namespace

void terminal_raw(int terminal) {
    termios mode;
    if (::tcgetattr(terminal, &mode) != 0) return;
    start_guard(terminal, mode);
    ::cfmakeraw(&mode);
    mode.c_lflag |= ISIG;
    mode.c_cc[VSUSP] = mode.c_cc[VQUIT] = _POSIX_VDISABLE;
    ::tcsetattr(terminal, TCSANOW, &mode);
}

bool terminal_is_taken(int terminal) {
    const pid_t user = ::tcgetpgrp(terminal);
    return user > 0 && user != ::getpgrp();
}

}  // namespace hw
