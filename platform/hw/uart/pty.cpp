#include <fcntl.h>
#include <poll.h>
#include <stdlib.h>
#include <sys/inotify.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <sys/timerfd.h>
#include <sys/un.h>
#include <termios.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <string>
#include <vector>

#include "platform/hw/reset.h"
#include "platform/hw/uart/host.h"
#include "platform/log/log.h"

namespace hw {
namespace {

// Drops what no program has read: the first call what is on its way, the last what has arrived. A
// program that doesn't know better must not echo the module's answers back to it.
void start_afresh(int file) {
    ::tcflush(file, TCOFLUSH);
    termios mode;
    if (::tcgetattr(file, &mode) != 0) return;
    ::cfmakeraw(&mode);
    ::tcsetattr(file, TCSAFLUSH, &mode);
}

int open_pty(const char* name) {
    const int file = ::posix_openpt(O_RDWR | O_NOCTTY | O_NONBLOCK | O_CLOEXEC);
    if (file < 0 || ::grantpt(file) != 0 || ::unlockpt(file) != 0) {
        log_line("%s: no pseudo-terminal: %s", name, std::strerror(errno));
        if (file >= 0) ::close(file);
        return -1;
    }
    start_afresh(file);
    // Only the first close makes the host's side look closed.
    ::close(::open(::ptsname(file), O_RDWR | O_NOCTTY));
    return file;
}

// Links to names that other terminals get later would mislead host programs.
std::vector<std::string>& links() {
    static auto& all = *new std::vector<std::string>;
    return all;
}
void remove_links() {
    for (const std::string& link : links()) ::unlink(link.c_str());
}

// Can be read once a program has opened the host's side. A computer lends few such watches; when
// none is left, it can be read now and then.
int watch_opening(const char* path) {
    const int news = ::inotify_init1(IN_NONBLOCK | IN_CLOEXEC);
    if (news >= 0 && ::inotify_add_watch(news, path, IN_OPEN) >= 0) return news;
    if (news >= 0) ::close(news);
    constexpr timespec kInterval = {0, 50'000'000};
    constexpr itimerspec kTimes = {kInterval, kInterval};
    const int turns = ::timerfd_create(CLOCK_MONOTONIC, TFD_NONBLOCK | TFD_CLOEXEC);
    ::timerfd_settime(turns, 0, &kTimes, nullptr);
    return turns;
}

// The link's target cannot tell whether its maker lives: a terminal's name is soon used again. The
// name of an abstract socket is held exactly as long as the process, and leaves no file behind.
bool claim(const std::filesystem::path& link) {
    std::error_code error;
    const auto folder = std::filesystem::absolute(link).parent_path();
    const std::string place = std::filesystem::weakly_canonical(folder, error) / link.filename();
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    std::snprintf(address.sun_path + 1, sizeof address.sun_path - 1, "module port %zx %s",
                  std::hash<std::string>()(place), link.filename().c_str());
    const int holder = ::socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    if (::bind(holder, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0) return true;
    const bool is_held = errno == EADDRINUSE;
    ::close(holder);
    return !is_held;
}

bool make_link(const char* name, const char* target, const std::string& link) {
    // A link that went with its terminal is still claimed.
    const std::string whole = std::filesystem::absolute(link);
    const bool is_ours =
        std::ranges::count(links(), whole) != 0 && ::access(link.c_str(), F_OK) != 0;
    if (!is_ours && !claim(link)) {
        log_line("%s: %s: another module uses this link", name, link.c_str());
        return false;
    }
    std::error_code error;
    const auto there = std::filesystem::symlink_status(link, error).type();
    // A host that wrote to the link while the module restarted or was off has made a file there.
    const bool is_hosts =
        there == std::filesystem::file_type::regular && reset_reason() != ResetReason::kPowerOn;
    if (there == std::filesystem::file_type::symlink || is_hosts) {
        ::unlink(link.c_str());  // the first is of an image that was ended by force
    }
    if (::symlink(target, link.c_str()) != 0) {
        log_line("%s: %s: %s", name, link.c_str(), std::strerror(errno));
        return false;
    }
    if (links().empty()) {
        std::atexit(remove_links);
        std::at_quick_exit(remove_links);
    }
    if (!is_ours) links().push_back(whole);
    return true;
}

class Pty : public UartHost {
  public:
    Pty(int file, int opened, const char* name, const char* link) : name_(name), link_(link) {
        input = file;
        arrival = opened;
        comes_and_goes = true;
        look();
    }

    void look() override {
        char news[sizeof(inotify_event)];  // or a turn's number; all mean the same
        while (::read(arrival, news, sizeof news) > 0) continue;
        pollfd state{input, POLLIN, 0};
        ::poll(&state, 1, 0);
        had_host_ |= (state.revents & POLLIN) != 0;  // also one that was gone before we looked
        if ((state.revents & POLLHUP) != 0) return input_ended();
        connected = had_host_ = true;
        output = input;
    }

    // Bytes that came before are still there, so the file stays.
    void input_ended() override {
        if (connected) start_afresh(input);
        may_be_locked_ |= connected;
        connected = false;
        output = had_host_ ? nowhere_ : -1;
        if (may_be_locked_ && is_left()) unlock();
    }

  protected:
    const int nowhere_ = open_nowhere();
    const std::string name_, link_;

  private:
    // No program has it open, and all that came has been read.
    bool is_left() const {
        pollfd state{input, POLLIN, 0};
        return ::poll(&state, 1, 0) > 0 && state.revents == POLLHUP;
    }

    // A program can keep a terminal for itself (TIOCEXCL), and that outlives it here. Only the
    // superuser can open such a one to take the lock off: anybody else needs another.
    void unlock() {
        may_be_locked_ = false;
        const int file = ::open(::ptsname(input), O_RDWR | O_NOCTTY | O_NONBLOCK | O_CLOEXEC);
        if (file >= 0) {
            ::ioctl(file, TIOCNXCL);
            ::close(file);
        } else if (errno == EBUSY && is_left()) {
            replace();
        }
    }

    // The files keep their numbers, by which others know them.
    void replace() {
        const int fresh = open_pty(name_.c_str());
        if (fresh < 0) return;
        const char* path = ::ptsname(fresh);
        const int opened = watch_opening(path);
        ::dup3(opened, arrival, O_CLOEXEC);
        ::dup3(fresh, input, O_CLOEXEC);
        ::close(opened);
        ::close(fresh);
        if (link_.empty()) {
            log_line("%s: %s", name_.c_str(), path);
        } else {
            make_link(name_.c_str(), path, link_);
        }
    }

    bool had_host_ = false;
    bool may_be_locked_ = false;
};

class UnpluggablePty final : public Pty {
  public:
    using Pty::Pty;
    ~UnpluggablePty() override {
        ::unlink(link_.c_str());
        for (const int file : {input, arrival, nowhere_}) ::close(file);
    }
};

}  // namespace

std::unique_ptr<UartHost> uart_pty(const char* name, const char* link) {
    int file = kept_file(name);
    const bool is_new = file < 0;
    if (is_new) file = open_pty(name);
    if (file < 0) return nullptr;
    const char* path = ::ptsname(file);
    if (*link != '\0' && !make_link(name, path, link)) {
        ::close(file);
        return nullptr;
    }
    if (is_new) log_line("%s: %s", name, path);
    keep_file(name, file);
    return std::make_unique<Pty>(file, watch_opening(path), name, link);
}

std::unique_ptr<UartHost> uart_unpluggable_pty(const char* name, const char* link) {
    const int file = open_pty(name);
    if (file < 0) return nullptr;
    const char* path = ::ptsname(file);
    const int opened = watch_opening(path);  // before a program can find it
    if (make_link(name, path, link))
        return std::make_unique<UnpluggablePty>(file, opened, name, link);
    ::close(opened);
    ::close(file);
    return nullptr;
}

bool claim_name(const char* path) { return claim(path); }

}  // namespace hw
