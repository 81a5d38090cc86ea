/*
 * Makes a TCP connection, or a socket that is connected already, the far end of a port. While no
 * connection is in use, `arrival` is the listening socket and look() accepts from it; later look()
 * asks only whether the peer has closed. An end takes two steps: hang_up() stops the output, then
 * input_ended() closes the file and waits for the next connection.
 */
#include <arpa/inet.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "platform/hw/uart/host.h"
#include "platform/log/log.h"

namespace hw {
namespace {

// One connection at a time; others wait until it has ended.
class Socket final : public UartHost {
  public:
    Socket(int listener, int file) : listener_(listener) {
        comes_and_goes = true;
        arrival = listener;
        if (file >= 0) use(file);
    }

    void look() override {
        if (input < 0) {
            const int file = ::accept4(listener_, nullptr, nullptr, kFlags);
            if (file >= 0) use(file);
            return;
        }
        // POLLIN is not asked for, as mere data would then look like an end; errors and full
        // hang-ups are reported unasked.
        pollfd state{input, POLLRDHUP, 0};
        ::poll(&state, 1, 0);
        if (state.revents != 0) hang_up();  // what came before can still be read
    }

    void input_ended() override {
        hang_up();
        if (input >= 0) ::close(input);
        input = -1;
        arrival = listener_;
    }
    void output_ended() override { hang_up(); }

  private:
    static constexpr int kFlags = SOCK_NONBLOCK | SOCK_CLOEXEC;

    void use(int file) {
        // Small answers leave without waiting for more; on a socket that is not TCP the call fails
        // and changes nothing.
        const int at_once = 1;
        ::setsockopt(file, IPPROTO_TCP, TCP_NODELAY, &at_once, sizeof at_once);
        input = output = file;
        arrival = -1;
        connected = true;
    }
    void hang_up() {
        connected = false;
        output = -1;
    }

    const int listener_;  // -1: the one connection was given
};

}  // namespace

// The host's own programs only: whoever reaches the port controls the module.
std::unique_ptr<UartHost> uart_tcp(const char* name, unsigned port) {
    const int file = ::socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    const int again = 1;
    ::setsockopt(file, SOL_SOCKET, SO_REUSEADDR, &again, sizeof again);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<std::uint16_t>(port));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    // For port 0 the system picks a free one, and getsockname() finds its number for the log.
    if (::bind(file, reinterpret_cast<sockaddr*>(&address), size) != 0 || ::listen(file, 1) != 0 ||
        ::getsockname(file, reinterpret_cast<sockaddr*>(&address), &size) != 0) {
        log_line("%s: TCP port %u: %s", name, port, std::strerror(errno));
        ::close(file);
        return nullptr;
    }
    log_line("%s: 127.0.0.1:%u", name, ntohs(address.sin_port));
    return std::make_unique<Socket>(file, -1);
}

std::unique_ptr<UartHost> uart_socket(int file) { return std::make_unique<Socket>(-1, file); }

}  // namespace hw
