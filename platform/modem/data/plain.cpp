#include "platform/modem/data/plain.h"

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <array>
#include <utility>

#include "platform/hw/clock.h"

namespace modem {
namespace {

constexpr std::size_t kLongestData = 16384;

std::uint16_t port;

int connected_socket() {
    const int file = ::socket(AF_INET, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    address.sin_port = htons(port);
    if (file < 0 || ::connect(file, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0) {
        return file;
    }
    ::close(file);
    return -1;
}

}  // namespace

void plain_peer_port(std::uint16_t number) { port = number; }

PlainPeer::PlainPeer(Output output) : output_(std::move(output)), echoes_(port == 0) {
    if (echoes_) return;
    file_ = connected_socket();
    if (file_ < 0) return;
    hw::announce_input(file_);
    hw::watch_input(
        file_, [](void* peer) { static_cast<PlainPeer*>(peer)->receive(); }, this);
}

PlainPeer::~PlainPeer() {
    if (file_ < 0) return;
    hw::unwatch_input(file_);
    ::close(file_);
}

bool PlainPeer::send(std::span<const std::uint8_t> data) {
    if (echoes_) {
        output_(data);
        return true;
    }
    return file_ >= 0 &&
           ::send(file_, data.data(), data.size(), 0) == static_cast<ssize_t>(data.size());
}

void PlainPeer::receive() {
    std::array<std::uint8_t, kLongestData> data;
    for (;;) {
        const ssize_t size = ::recv(file_, data.data(), data.size(), 0);
        if (size < 0) return;
        output_({data.data(), static_cast<std::size_t>(size)});
    }
}

}  // namespace modem
