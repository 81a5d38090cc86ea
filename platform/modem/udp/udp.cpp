#include "platform/modem/udp/udp.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <cstring>

#include "platform/hw/clock.h"
#include "platform/log/log.h"
#include "platform/modem/node/node.h"

namespace modem {
namespace {

constexpr std::size_t kLongestDatagram = 65'507;

class UdpClient : public Port {
  public:
    UdpClient(int file, ipc::Server server) : file_(file), server_(server) {
        const auto ready = [](void* client) { static_cast<UdpClient*>(client)->take_datagrams(); };
        hw::watch_input(file, ready, this);
    }

  private:
    void take_datagrams() {
        for (;;) {
            sockaddr_in from{};
            socklen_t length = sizeof from;
            const ssize_t size = ::recvfrom(file_, bytes_.data(), bytes_.size(), 0,
                                            reinterpret_cast<sockaddr*>(&from), &length);
            if (size < 0) return;
            program_ = from;
            const auto served = find_server(server_);
            if (!served) {
                log_line("modem: nobody serves %u yet: a datagram dropped",
                         static_cast<unsigned>(server_.service));
            } else if (size != 0) {
                send(*served, std::span(bytes_).first(static_cast<std::size_t>(size)));
            }
        }
    }

    // A program that has ended gets nothing, like any datagram's receiver.
    void received(ipc::Address, std::span<const std::uint8_t> datagram) override {
        ::sendto(file_, datagram.data(), datagram.size(), 0,
                 reinterpret_cast<const sockaddr*>(&program_), sizeof program_);
    }

    const int file_;
    const ipc::Server server_;
    sockaddr_in program_{};
    std::array<std::uint8_t, kLongestDatagram> bytes_;
};

}  // namespace

bool udp_client(std::uint16_t port, ipc::Server server) {
    const int file = ::socket(AF_INET, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    if (file < 0) return false;
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    address.sin_port = htons(port);
    socklen_t size = sizeof address;
    if (::bind(file, reinterpret_cast<sockaddr*>(&address), size) != 0 ||
        ::getsockname(file, reinterpret_cast<sockaddr*>(&address), &size) != 0) {
        log_line("UDP port %u: %s", port, std::strerror(errno));
        ::close(file);
        return false;
    }
    log_line("datagrams for service %u: 127.0.0.1:%u", static_cast<unsigned>(server.service),
             ntohs(address.sin_port));
    new UdpClient(file, server);  // for as long as the process runs
    return true;
}

}  // namespace modem
