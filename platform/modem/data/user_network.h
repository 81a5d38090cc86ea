// A network of this computer's own sockets, without any right of an administrator: Ethernet frames
// go in and come out. Its gateway's address is the computer's loopback.
#pragma once

#include <poll.h>

#include <cstdint>
#include <functional>
#include <map>
#include <span>
#include <vector>

#include "platform/modem/data/subnet.h"
#include "platform/modem/node/timer.h"

struct Slirp;

namespace modem {

// A port of the computer's loopback that leads to one of the module's.
struct Forward {
    bool udp = false;
    std::uint16_t host = 0;
    std::uint16_t module = 0;
};

class UserNetwork {
  public:
    using Output = std::function<void(std::span<const std::uint8_t> frame)>;

    UserNetwork(Subnet subnet, bool dhcp, Output output);
    ~UserNetwork();
    UserNetwork(const UserNetwork&) = delete;
    UserNetwork& operator=(const UserNetwork&) = delete;

    // What it causes comes out later.
    void send(std::span<const std::uint8_t> frame);

    // Tells the log when the port is taken.
    void forward(const Forward& forward);

  private:
    struct Callbacks;

    void serve_soon();
    void serve();
    bool take_turn();                // false: no socket was ready
    std::uint32_t look_for_files();  // how long nothing has to be done, ms
    void watch_files();

    const Subnet subnet_;
    const Output output_;
    Slirp* slirp_ = nullptr;
    std::vector<std::vector<std::uint8_t>> arrived_;
    std::vector<pollfd> files_;
    std::map<int, short> watched_;
    Timer work_{[this] { serve(); }};
};

}  // namespace modem
