/*
 * Serves a Unix socket to one program at a time and moves whole messages over it without blocking.
 * The watches set in watch() drive it: without a program it waits for a connection, with one it
 * waits for a hang-up or for a direction that last had to wait. Each such event passes through
 * on(), which takes its step, sets the watches anew for the new state and then calls the news
 * callback.
 */
#include "platform/usb/cable.h"

#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <utility>

#include "platform/hw/clock.h"
#include "platform/log/log.h"

namespace usb {
namespace {

constexpr int kFlags = SOCK_NONBLOCK | SOCK_CLOEXEC;
constexpr int kWaitingPrograms = 4;
constexpr int kSendRoom = 1 << 20;  // for a whole window of TCP; the host may grant less

int listen_at(const std::filesystem::path& path) {
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    // An equal length is refused too, since a zero must follow the path: address starts zeroed,
    // and the copy adds none.
    if (path.native().size() >= sizeof address.sun_path) {
        errno = ENAMETOOLONG;
        return -1;
    }
    path.native().copy(address.sun_path, sizeof address.sun_path);
    const int listener = ::socket(AF_UNIX, SOCK_SEQPACKET | kFlags, 0);
    if (::bind(listener, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0 &&
        ::listen(listener, kWaitingPrograms) == 0) {
        return listener;
    }
    // close() may change errno, which make() still has to log.
    const int error = errno;
    ::close(listener);
    errno = error;
    return -1;
}

// A read tells an empty frame and the end alike.
bool has_hung_up(int file) {
    pollfd state{file, POLLRDHUP, 0};
    return ::poll(&state, 1, 0) == 1;
}

bool must_wait() { return errno == EAGAIN || errno == EINTR; }

}  // namespace

std::unique_ptr<Cable> Cable::make(const std::filesystem::path& path, void (*news)()) {
    const int listener = listen_at(path);
    if (listener >= 0) return std::unique_ptr<Cable>(new Cable(path, listener, news));
    log_line("usb: %s: %s", path.c_str(), std::strerror(errno));
    return nullptr;
}

Cable::Cable(std::filesystem::path path, int listener, void (*news)())
    : path_(std::move(path)), listener_(listener), news_(news) {
    watch();
}

Cable::~Cable() {
    unwatch();
    if (program_ >= 0) ::close(program_);
    ::close(listener_);
    ::unlink(path_.c_str());
}

std::optional<std::size_t> Cable::read(std::span<std::uint8_t> to) {
    if (!may_read_) return {};
    const ssize_t size = ::recv(program_, to.data(), to.size(), 0);
    // An empty frame is returned as size 0, while an empty optional means that nothing was there.
    if (size > 0 || (size == 0 && !has_hung_up(program_))) return size;
    if (size < 0 && must_wait()) {
        may_read_ = false;
        watch();
    } else {
        on<&Cable::see_off>(this);
    }
    return {};
}

bool Cable::write(std::span<const std::uint8_t> frame) {
    if (!may_write_) return false;
    if (::send(program_, frame.data(), frame.size(), MSG_NOSIGNAL) >= 0) return true;
    if (must_wait()) {
        may_write_ = false;
        watch();
    } else {
        on<&Cable::see_off>(this);
    }
    return false;
}

template <void (Cable::*kStep)()>
void Cable::on(void* self) {
    auto& cable = *static_cast<Cable*>(self);
    (cable.*kStep)();
    cable.watch();
    cable.news_();
}

void Cable::admit() {
    program_ = ::accept4(listener_, nullptr, nullptr, kFlags);
    // On failure program_ stays -1, and watch() goes back to the listener.
    if (program_ < 0) return;
    ::setsockopt(program_, SOL_SOCKET, SO_SNDBUF, &kSendRoom, sizeof kSendRoom);
    hw::announce_input(program_);
    ++arrivals_;
    may_read_ = may_write_ = true;
}

void Cable::see_off() {
    // The watches go first: unwatch() skips the program's own once program_ is -1, and the closed
    // descriptor's number may be given out again.
    unwatch();
    ::close(std::exchange(program_, -1));
    may_read_ = may_write_ = false;
}

void Cable::allow_reads() { may_read_ = true; }
void Cable::allow_writes() { may_write_ = true; }

void Cable::watch() {
    unwatch();
    if (program_ < 0) return hw::watch_input(listener_, on<&Cable::admit>, this);
    // While reads are allowed the caller fetches frames itself, so only a hang-up needs a watch;
    // input is watched once a read has had to wait.
    if (may_read_) {
        hw::watch_hang_up(program_, on<&Cable::see_off>, this);
    } else {
        hw::watch_input(program_, on<&Cable::allow_reads>, this);
    }
    if (!may_write_) hw::watch_output(program_, on<&Cable::allow_writes>, this);
}

void Cable::unwatch() {
    hw::unwatch_input(listener_);
    if (program_ < 0) return;
    hw::unwatch_input(program_);
    hw::unwatch_output(program_);
    hw::unwatch_hang_up(program_);
}

}  // namespace usb
