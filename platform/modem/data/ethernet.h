// Bare IP packets on a network that speaks Ethernet: adds and takes off the headers and answers who
// asks for the module's hardware address.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "platform/modem/data/subnet.h"

namespace modem {

class EthernetPort {
  public:
    explicit EthernetPort(Subnet subnet) : subnet_(subnet) {}

    // The frame of a packet from the module; empty when the network does not take it.
    std::vector<std::uint8_t> frame(std::span<const std::uint8_t> packet) const;

    struct Received {
        std::span<const std::uint8_t> packet;  // for the module, or empty
        std::vector<std::uint8_t> answer;      // a frame to send, or empty
    };
    Received receive(std::span<const std::uint8_t> frame) const;

  private:
    std::vector<std::uint8_t> answer_arp(std::span<const std::uint8_t> question) const;
    std::vector<std::uint8_t> answer_neighbour(std::span<const std::uint8_t> packet) const;

    const Subnet subnet_;
};

}  // namespace modem
