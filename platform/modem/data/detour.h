// Leads a port of the name server or of the gateway to another port of the computer's loopback, and
// the address that is the computer for all links to the own gateway. On its way out a packet's
// target becomes that port of the gateway, and the answer's source is changed back.
#pragma once

#include <cstdint>
#include <map>
#include <span>
#include <tuple>
#include <utility>

#include "platform/modem/data/subnet.h"

namespace modem {

// The computer's port for each one that is led elsewhere.
struct Detours {
    std::uint16_t name_server = 0;  // 0: none
    std::map<std::pair<std::uint8_t, std::uint16_t>, std::uint16_t>
        gateway;  // by protocol and port
};

class Detour {
  public:
    Detour(Subnet subnet, const Detours& detours) : subnet_(subnet), detours_(detours) {}

    void send(std::span<std::uint8_t> packet);
    void receive(std::span<std::uint8_t> packet) const;

  private:
    struct Target {
        Subnet subnet;
        std::uint8_t host;
        std::uint16_t port;
    };
    // The protocol, the module's port and the computer's.
    using Ends = std::tuple<std::uint8_t, std::uint16_t, std::uint16_t>;

    const Subnet subnet_;
    const Detours& detours_;
    // Whom the module meant. It may talk to the same port of the gateway by itself.
    std::map<Ends, Target> taken_;
};

}  // namespace modem
