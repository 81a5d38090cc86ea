// The far end of calls without IP: a program on a UDP port of this computer's loopback, or, while
// no port is set, an echo.
#pragma once

#include <cstdint>
#include <functional>
#include <span>

namespace modem {

// For every call from now on; 0: the echo.
void plain_peer_port(std::uint16_t port);

class PlainPeer {
  public:
    using Output = std::function<void(std::span<const std::uint8_t> data)>;

    explicit PlainPeer(Output output);
    ~PlainPeer();
    PlainPeer(const PlainPeer&) = delete;
    PlainPeer& operator=(const PlainPeer&) = delete;

    // False when the program cannot be reached.
    bool send(std::span<const std::uint8_t> data);

  private:
    void receive();

    const Output output_;
    const bool echoes_;
    int file_ = -1;
};

}  // namespace modem
