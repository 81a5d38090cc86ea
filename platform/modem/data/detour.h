// Sends name queries to a port of the computer's loopback: on their way out the name server's
// address becomes the gateway's, on the way back the gateway's that of the name server.
#pragma once

#include <cstdint>
#include <set>
#include <span>
#include <utility>

#include "platform/modem/data/subnet.h"

namespace modem {

class Detour {
  public:
    explicit Detour(Subnet subnet) : subnet_(subnet) {}

    void port(std::uint16_t port);  // 0: none
    void send(std::span<std::uint8_t> packet);
    void receive(std::span<std::uint8_t> packet) const;

  private:
    const Subnet subnet_;
    std::uint16_t port_ = 0;
    // The module's ends whose queries took it: protocol and port. The module may talk to the same
    // port of the gateway by itself.
    std::set<std::pair<std::uint8_t, std::uint16_t>> askers_;
};

}  // namespace modem
