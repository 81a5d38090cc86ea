// The modem as a node of the message router: its servers, its clients, and datagrams both ways.
//
//     class Echo : public modem::Port {
//         void received(ipc::Address from, std::span<const std::uint8_t> datagram) override {
//             send(from, datagram);
//         }
//     };
//     Echo echo;
//     echo.announce({.service = 7, .instance = 0});
//
// Everything here runs in interrupt context, as the work of another processor. What a port sends
// reaches the firmware with its next interrupt, in the order of sending; before the firmware's
// router has started there is nobody to send to, and it is dropped.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "platform/modem/node/frame.h"

namespace modem {

class Port {
  public:
    Port();
    virtual ~Port();  // the firmware is told
    Port(const Port&) = delete;
    Port& operator=(const Port&) = delete;

    ipc::Address address() const { return {ipc::kModemNode, number_}; }

    // One server a port.
    void announce(ipc::Server server);
    void withdraw();
    const std::optional<ipc::Server>& server() const { return server_; }

    void send(ipc::Address to, std::span<const std::uint8_t> datagram);

  protected:
    virtual void received(ipc::Address from, std::span<const std::uint8_t> datagram) = 0;
    // A port of the firmware is no more. Told to every port of the modem.
    virtual void closed(ipc::Address) {}
    // A server of the firmware came or went.
    virtual void server_up(ipc::Server, ipc::Address) {}
    virtual void server_down(ipc::Server, ipc::Address) {}

  private:
    friend class Node;

    const std::uint32_t number_;
    std::optional<ipc::Server> server_;
};

// Where the firmware serves this.
std::optional<ipc::Address> find_server(ipc::Server server);

}  // namespace modem
