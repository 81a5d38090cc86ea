// The links that carry the module's IP packets, one a packet data network. Behind each is a network
// of this computer's sockets, or the tap of a test.
#pragma once

#include <cstdint>
#include <functional>
#include <span>

#include "platform/modem/data/user_network.h"
#include "platform/modem/idl/wds.h"

namespace modem {

inline constexpr unsigned kLinks = 4;

// ---- For the calls

// A link's network is there while one of its IP families is open; packets of a family that is not
// open are dropped. A link without IP has a plain peer instead (`plain.h`).
void link_open(unsigned link, wds_ip_family family);
void link_close(unsigned link, wds_ip_family family);
Subnet link_subnet(unsigned link);  // of the present call, or the next one

struct Traffic {
    std::uint32_t packets_sent = 0;
    std::uint32_t packets_received = 0;
    std::uint64_t bytes_sent = 0;
    std::uint64_t bytes_received = 0;
    std::uint32_t sent_dropped = 0;
    std::uint32_t received_dropped = 0;

    Traffic& operator+=(const Traffic& other);
    void count_sent(std::size_t bytes, bool taken);
    void count_received(std::size_t bytes, bool taken);
};
// Since the family was opened, or since somebody cleared it.
Traffic& link_traffic(unsigned link, wds_ip_family family);

// Data on a link without IP: to its peer, which may answer before the call returns, and from it.
bool link_send_data(unsigned link, std::span<const std::uint8_t> data);
void on_link_data(std::function<void(unsigned link, std::span<const std::uint8_t> data)> received);

// ---- For scripts and tests

// Leads to link 0, as long as it is there.
void link_forward(const Forward& forward);

// Name queries go to this port of the computer's loopback, not to its resolver. 0: to that again.
void link_name_server(std::uint16_t port);
// That port of the gateway leads to another one of the computer's loopback. 0: to its own again.
void link_gateway_port(bool is_udp, std::uint16_t port, std::uint16_t host_port);

// Takes the place of a link's network: a test reads the module's IP packets and writes its own. The
// link need not be open. Whatever moves through a tap moves in virtual time.
//
//     struct Peer : modem::LinkTap {
//         using LinkTap::LinkTap;
//         void received(std::span<const std::uint8_t> packet) override { ... send(answer); }
//     };
//     Peer peer(0);
class LinkTap {
  public:
    explicit LinkTap(unsigned link);  // 0 to 3; one at a time
    virtual ~LinkTap();
    LinkTap(const LinkTap&) = delete;
    LinkTap& operator=(const LinkTap&) = delete;

    // False when the module does not take it.
    bool send(std::span<const std::uint8_t> packet);

    virtual void received(std::span<const std::uint8_t> packet) = 0;

  private:
    const unsigned link_;
};

// Stands between a link and its real network: a test sees every packet, and passes it on at once,
// later or never.
class LinkFilter {
  public:
    explicit LinkFilter(unsigned link);  // 0 to 3; one at a time
    virtual ~LinkFilter();
    LinkFilter(const LinkFilter&) = delete;
    LinkFilter& operator=(const LinkFilter&) = delete;

    void to_network(std::span<const std::uint8_t> packet);
    void to_module(std::span<const std::uint8_t> packet);

    virtual void from_module(std::span<const std::uint8_t> packet) { to_network(packet); }
    virtual void from_network(std::span<const std::uint8_t> packet) { to_module(packet); }

  private:
    const unsigned link_;
};

}  // namespace modem
