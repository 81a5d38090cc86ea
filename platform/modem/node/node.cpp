/*
 * Routes frames between the firmware and the modem's ports through one shared `Node`. Frames from
 * the firmware are copied into a queue, from which an alarm later passes each datagram to the port
 * it names, or treats it as a notice when it is for the control port. Frames to the firmware wait
 * in a second queue until they are peeked at and dropped. That queue takes nothing before the
 * firmware's hello, which also clears the known servers and has the modem's own announced.
 */
#include "platform/modem/node/node.h"

#include <array>
#include <deque>
#include <map>
#include <vector>

#include "platform/hw/clock.h"
#include "platform/hw/interrupts.h"
#include "platform/log/log.h"
#include "platform/modem/node/link.h"

namespace modem {

using Frame = std::vector<std::uint8_t>;

class Node {
  public:
    Node() {
        arrival_.fire = [](void* node) { static_cast<Node*>(node)->take_frames(); };
        arrival_.context = this;
    }

    std::uint32_t add(Port* port) {
        // Numbers count up from 1 and a closed port's number is not given to the next one, so a
        // late frame cannot reach a newer port by mistake.
        ports_[++last_port_] = port;
        return last_port_;
    }

    void remove(std::uint32_t port) {
        ports_.erase(port);
        tell({ipc::Event::kPortClosed, {}, {ipc::kModemNode, port}});
    }

    void tell(const ipc::Notice& notice) {
        std::array<std::uint8_t, ipc::Notice::kSize> bytes;
        ByteWriter out(bytes);
        notice.write(out);
        send({{ipc::kModemNode, ipc::kControlPort}, {ipc::kFirmwareNode, ipc::kControlPort}},
             bytes);
    }

    void send(const ipc::FrameHeader& header, std::span<const std::uint8_t> datagram) {
        // A server announced too early is not lost: its port keeps it in `server_`, and
        // `announce_all` sends it after the hello.
        if (!firmware_started_) return;
        Frame& frame = to_firmware_.emplace_back(ipc::FrameHeader::kSize + datagram.size());
        ByteWriter out(frame);
        header.write(out);
        out.bytes(datagram);
        hw::interrupt_raise(kFrameLine);
    }

    void arrived(std::span<const std::uint8_t> frame) {
        // Copied, so the caller may reuse its buffer as soon as `link_send` returns.
        from_firmware_.emplace_back(frame.begin(), frame.end());
        // Ports are thus called from the alarm and not from inside `link_send`. One pending alarm
        // is enough, as `take_frames` empties the queue.
        if (arrival_.due == hw::kNever) hw::alarm_set(arrival_, hw::clock_now());
    }

    std::deque<Frame>& to_firmware() { return to_firmware_; }

    std::optional<ipc::Address> find(ipc::Server server) const {
        for (const auto& [address, known] : firmware_servers_) {
            // The map is ordered by port number, so if two ports offer the same server, the lower
            // number is found.
            if (known == server) return ipc::Address{ipc::kFirmwareNode, address};
        }
        return std::nullopt;
    }

  private:
    void take_frames() {
        while (!from_firmware_.empty()) {
            // Held here until `take` returns, because the port gets a view into this frame; a port
            // must copy what it wants to keep.
            const Frame frame = std::move(from_firmware_.front());
            from_firmware_.pop_front();
            take(frame);
        }
    }

    void take(const Frame& frame) {
        ByteReader in{std::span<const std::uint8_t>(frame)};
        ipc::FrameHeader header;
        if (!header.read(in)) return log_line("modem: a frame of %zu bytes", frame.size());
        if (header.target.port == ipc::kControlPort) return take_notice(in);
        const auto port = ports_.find(header.target.port);
        if (port == ports_.end()) return tell({ipc::Event::kPortClosed, {}, header.target});
        port->second->received(header.source, in.rest());
    }

    void take_notice(ByteReader& in) {
        ipc::Notice notice;
        if (!notice.read(in)) return log_line("modem: a notice that does not fit");
        switch (notice.event) {
            case ipc::Event::kHello:
                // Must be set before `announce_all`, whose notices `send` would otherwise drop.
                firmware_started_ = true;
                firmware_servers_.clear();
                announce_all();
                break;
            case ipc::Event::kServerUp:
                firmware_servers_[notice.address.port] = notice.server;
                each([&](Port& port) { port.server_up(notice.server, notice.address); });
                break;
            case ipc::Event::kServerDown:
                // Erased before the ports are told, so that a port which looks for the server
                // again from `server_down` does not find the address that has just gone.
                firmware_servers_.erase(notice.address.port);
                each([&](Port& port) { port.server_down(notice.server, notice.address); });
                break;
            case ipc::Event::kPortClosed:
                each([&](Port& port) { port.closed(notice.address); });
                break;
        }
    }

    void announce_all() {
        for (const auto& [number, port] : ports_) {
            if (port->server_) tell({ipc::Event::kServerUp, *port->server_, port->address()});
        }
    }

    // A port may open and close ports meanwhile.
    template <class Action>
    void each(const Action& action) {
        // The next port is looked up by number after the action, since the action may have erased
        // the current entry. With ports 1, 2 and 5, if the action on 2 closes it and opens port 6,
        // the search goes on to 5 and then 6.
        for (auto next = ports_.begin(); next != ports_.end();) {
            const std::uint32_t number = next->first;
            action(*next->second);
            next = ports_.upper_bound(number);
        }
    }

    std::map<std::uint32_t, Port*> ports_;
    std::uint32_t last_port_ = 0;
    std::map<std::uint32_t, ipc::Server> firmware_servers_;
    bool firmware_started_ = false;
    std::deque<Frame> from_firmware_;
    std::deque<Frame> to_firmware_;
    hw::Alarm arrival_;
};

namespace {

// Never destroyed: ports with a static life end in any order.
Node& node() {
    static Node& all = *new Node;
    return all;
}

}  // namespace

Port::Port() : number_(node().add(this)) {}

Port::~Port() {
    // The server goes first, so the firmware hears that it is down before it hears that the port
    // is closed.
    withdraw();
    node().remove(number_);
}

void Port::announce(ipc::Server server) {
    // A server announced earlier on this port is reported down before the new one is reported up.
    withdraw();
    server_ = server;
    node().tell({ipc::Event::kServerUp, server, address()});
}

void Port::withdraw() {
    if (!server_) return;
    node().tell({ipc::Event::kServerDown, *server_, address()});
    server_.reset();
}

void Port::send(ipc::Address to, std::span<const std::uint8_t> datagram) {
    node().send({address(), to}, datagram);
}

std::optional<ipc::Address> find_server(ipc::Server server) { return node().find(server); }

void link_send(std::span<const std::uint8_t> frame) { node().arrived(frame); }

// Frames queued after this call leave the view valid, because adding at the end of a deque does
// not move its elements.
std::span<const std::uint8_t> link_peek() {
    const auto& frames = node().to_firmware();
    return frames.empty() ? std::span<const std::uint8_t>{} : frames.front();
}

void link_drop() { node().to_firmware().pop_front(); }

}  // namespace modem
