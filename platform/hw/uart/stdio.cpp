/*
 * Lets a port use this program's standard input and output, or write to nowhere. uart_stdio() gets
 * its own descriptors for both, turns a terminal on the input to raw mode, and leaves the input
 * out when another process group holds that terminal.
 */
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <string>

#include "platform/hw/uart/host.h"
#include "platform/hw/uart/terminal.h"
#include "platform/log/log.h"

namespace hw {
namespace {

class Nowhere final : public UartHost {
  public:
    Nowhere() { output = open_nowhere(); }
    void input_ended() override {}
};

class Stdio final : public UartHost {
  public:
    Stdio(int in, int out) {
        input = in;
        output = out;
        connected = in >= 0;
    }
    // The answers to what came before the end still go out.
    void input_ended() override {
        input = -1;
        connected = false;
    }
    void output_ended() override {
        output = open_nowhere();
        connected = false;
    }
};

// The same file, non-blocking for this program only: the shell has it open too.
int open_again(int file, int mode) {
    const std::string path = "/proc/self/fd/" + std::to_string(file);
    struct stat info {};
    ::fstat(file, &info);
    // Opening through /proc makes a new open file description, so O_NONBLOCK stays off the
    // shell's. A duplicate shares its flags with the original.
    if (S_ISCHR(info.st_mode) || S_ISFIFO(info.st_mode)) {
        const int again = ::open(path.c_str(), mode | O_NONBLOCK | O_NOCTTY | O_CLOEXEC);
        if (again >= 0) return again;
    }
    // Numbers from 3 up keep clear of the standard three. A regular file is left as it is, since
    // O_NONBLOCK does nothing for it.
    const int same = ::fcntl(file, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
    if (!S_ISREG(info.st_mode)) ::fcntl(same, F_SETFL, ::fcntl(same, F_GETFL) | O_NONBLOCK);
    return same;
}

}  // namespace

int open_nowhere() { return ::open("/dev/null", O_WRONLY | O_CLOEXEC); }

std::unique_ptr<UartHost> uart_no_host() { return std::make_unique<Nowhere>(); }

std::unique_ptr<UartHost> uart_stdio(const char* name) {
    int input = open_again(STDIN_FILENO, O_RDONLY);
    if (::isatty(input)) {
        if (terminal_is_taken(input)) {
            log_line("%s: started in the background, without input", name);
            ::close(input);
            input = -1;
        } else {
            terminal_raw(input);
        }
    }
    auto host = std::make_unique<Stdio>(input, open_again(STDOUT_FILENO, O_WRONLY));
    // With input -1, isatty() gives 0, so a background start is no keyboard.
    host->is_keyboard = ::isatty(input);
    return host;
}

}  // namespace hw
