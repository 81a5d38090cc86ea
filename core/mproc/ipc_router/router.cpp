/*
 * Moves datagrams between numbered ports here and on the modem. A datagram sent to this node goes
 * straight into the target's inbox; one for the modem goes over the link with a header in front.
 * Incoming frames take the path from the interrupt to take_frames(), and end in deliver() or, for
 * the control port, in take_notice(). Notices keep the list of servers current and are passed to
 * the ports that watch or follow. One mutex guards this state, but it is released before the link
 * or an inbox's callback is used.
 */
#include "core/mproc/ipc_router/router.h"

#include "core/buses/dsr/dsr.h"
#include "core/mproc/ipc_router/internal.h"
#include "core/services/msg/msg.h"
#include "platform/hw/interrupts.h"
#include "platform/modem/node/link.h"

namespace ipc {

class Router {
  public:
    int start() {
        kron_pimutex_init(&mutex);
        if (dsr_create(&arrival_, take_frames, this, 0, kDsrInterruptLevel) == 0) return -1;
        // The interrupt just queues the work; take_frames() allocates memory and locks a mutex,
        // which an interrupt handler must not do.
        const auto came = [](void* arrival) { dsr_enqueue(static_cast<dsr_t>(arrival), 0); };
        if (!hw::interrupt_register(modem::kFrameLine, came, arrival_, hw::Trigger::kRisingEdge)) {
            return -1;
        }
        // Last, so that whatever the modem sends in answer finds the interrupt in place.
        tell_modem({Event::kHello, {}, {kFirmwareNode, kControlPort}});
        return 0;
    }

    void open(Port& port, Inbox& inbox) {
        const Lock lock(mutex);
        port.inbox_ = &inbox;
        // Numbers count up from 1, and 0 marks a closed port. Putting the newest in front keeps
        // the list in falling order, which next_told() depends on.
        port.number_ = ++last_port_;
        port.next_ = ports_;
        ports_ = &port;
    }

    // The port must be open: the search through the list has no end other than finding it.
    void close(Port& port) {
        // Copied now, because the number is cleared before the notices go out.
        const Address address{kFirmwareNode, port.number_};
        Server server;
        bool served = false;
        {
            const Lock lock(mutex);
            Port** at = &ports_;
            while (*at != &port) at = &(*at)->next_;
            *at = port.next_;
            // Just this port's datagrams; those of other ports that share the inbox stay.
            port.inbox_->forget(port.number_);
            port.number_ = 0;
            port.watches_ = false;
            port.peer_ = {};
            served = servers_.remove(address, &server);
        }
        // Told after the list has changed and the mutex is free: tell() locks it again, and
        // whoever hears of it no longer finds the server.
        if (served) tell_all({Event::kServerDown, server, address});
        tell_all({Event::kPortClosed, {}, address});
    }

    bool announce(const Port& port, Server server) {
        const Address address{kFirmwareNode, port.number_};
        {
            const Lock lock(mutex);
            if (!servers_.add({server, address})) return false;
        }
        tell_all({Event::kServerUp, server, address});
        return true;
    }

    bool send(std::uint32_t port, Address to, DatagramPtr datagram) {
        // Empty datagrams are kept for telling a follower that its peer has gone.
        if (datagram == nullptr || datagram->size == 0) return false;
        datagram->from = {kFirmwareNode, port};
        if (to.node == kFirmwareNode) return deliver(to.port, std::move(datagram));
        // Ports cannot write to the modem's control port; notices go there through tell_modem().
        if (to.node != kModemNode || to.port == kControlPort) return false;
        ByteWriter out(datagram->header);
        FrameHeader{datagram->from, to}.write(out);
        // The header lies directly before the data, so both leave as one piece without a copy.
        modem::link_send({datagram->header, sizeof datagram->header + datagram->size});
        return true;
    }

    std::uint32_t find(std::uint32_t service, std::uint32_t instance, std::span<ServerRecord> out) {
        const Lock lock(mutex);
        return servers_.find(service, instance, out);
    }

    kron_mutex_t mutex{};

  private:
    static void take_frames(void* router, std::uint32_t) {
        // Goes on until the link is empty, since one edge may stand for several frames. A frame is
        // dropped after take() has copied what it needs from it.
        for (auto frame = modem::link_peek(); !frame.empty(); frame = modem::link_peek()) {
            static_cast<Router*>(router)->take(frame);
            modem::link_drop();
        }
    }

    void take(std::span<const std::uint8_t> frame) {
        ByteReader in(frame);
        FrameHeader header;
        // A frame without data is refused too, as its receiver would read it as the loss of its
        // peer.
        if (!header.read(in) || header.source.node != kModemNode ||
            header.target.node != kFirmwareNode || in.left() == 0) {
            return MSG_ERROR("a frame of %zu bytes dropped", frame.size());
        }
        if (header.target.port == kControlPort) return take_notice(in);
        DatagramPtr datagram = datagram_make(static_cast<std::uint32_t>(in.left()));
        if (datagram == nullptr) {
            return MSG_ERROR("no memory for %zu bytes", in.left());
        }
        in.copy(datagram->data(), datagram->size);
        datagram->from = header.source;
        deliver(header.target.port, std::move(datagram));
    }

    void take_notice(ByteReader& in) {
        Notice notice;
        // The modem may speak for its own node only, so it cannot remove the firmware's servers.
        if (!notice.read(in) || notice.address.node != kModemNode) {
            return MSG_ERROR("a notice dropped");
        }
        {
            const Lock lock(mutex);
            Server server;
            // A server that comes up is removed first as well: the list refuses a port that serves
            // already, so a repeated announcement replaces the old entry.
            if (notice.event != Event::kHello) servers_.remove(notice.address, &server);
            if (notice.event == Event::kServerUp &&
                !servers_.add({notice.server, notice.address})) {
                return MSG_ERROR("too many servers");
            }
        }
        // Goes to the ports here and not through tell_all(), which would send the modem its own
        // news.
        tell(notice);
    }

    bool deliver(std::uint32_t number, DatagramPtr datagram) {
        Inbox* inbox = nullptr;
        {
            const Lock lock(mutex);
            for (Port* port = ports_; port != nullptr && inbox == nullptr; port = port->next_) {
                if (port->number_ == number) inbox = port->inbox_;
            }
            if (inbox == nullptr) return false;
            // Lets forget() find the datagram again when this port closes.
            datagram->port = number;
            if (!inbox->put(datagram)) {
                MSG_ERROR("port %u has too much waiting", unsigned{number});
                return false;
            }
        }
        // Outside the mutex, because the callback may lock it, as the sockets' does to wake their
        // waiters.
        inbox->arrived_(inbox->context_);
        return true;
    }

    static bool wants(const Port& port, const Notice& notice) {
        if (!port.watches_) return false;
        if (port.watched_ == Port::kEverything) return true;
        // A closed port has no service to compare, so such notices have a watch value of their
        // own.
        if (notice.event == Event::kPortClosed) return port.watched_ == Port::kClosedPorts;
        return port.watched_ == notice.server.service;
    }

    // The ports of this node that watch or follow.
    void tell(const Notice& notice) {
        // The mutex is free between two ports, so the loop remembers a number and not a pointer.
        // With ports 2, 5 and 9 to be told, it asks for the lowest above 0, then above 2, then
        // above 5, and ends when there is none above 9.
        for (std::uint32_t after = 0;;) {
            std::uint32_t number = 0;
            std::uint32_t size = 0;
            {
                const Lock lock(mutex);
                Port* port = next_told(after, notice);
                if (port == nullptr) return;
                number = port->number_;
                // A watcher gets the full notice; a port that merely follows gets an empty
                // datagram. The follower's peer is cleared because a closing server causes two
                // notices with the same address, and the second would tell it again.
                size = wants(*port, notice) ? Notice::kSize : 0;
                if (size == 0) port->peer_ = {};
            }
            // Moves on before memory is asked for, so a failure skips this port instead of trying
            // it for ever.
            after = number;
            DatagramPtr datagram = datagram_make(size);
            if (datagram == nullptr) {
                MSG_ERROR("no memory for a notice");
                continue;
            }
            ByteWriter out(datagram->bytes());
            if (size != 0) notice.write(out);
            datagram->from = {notice.address.node, kControlPort};
            deliver(number, std::move(datagram));
        }
    }

    // By number, so that ports may open and close in between.
    Port* next_told(std::uint32_t after, const Notice& notice) {
        Port* next = nullptr;
        // The list falls, so the last match before the stop is the lowest number. With 9, 5 and 2
        // in it and `after` at 2, the walk passes 9, settles on 5 and stops at 2.
        for (Port* port = ports_; port != nullptr && port->number_ > after; port = port->next_) {
            const bool gone = notice.event != Event::kServerUp && port->peer_ == notice.address;
            if (gone || wants(*port, notice)) next = port;
        }
        return next;
    }

    static void tell_modem(const Notice& notice) {
        std::array<std::uint8_t, FrameHeader::kSize + Notice::kSize> frame;
        ByteWriter out(frame);
        FrameHeader{{kFirmwareNode, kControlPort}, {kModemNode, kControlPort}}.write(out);
        notice.write(out);
        modem::link_send(frame);
    }

    void tell_all(const Notice& notice) {
        tell_modem(notice);
        tell(notice);
    }

    Port* ports_ = nullptr;  // the latest first
    std::uint32_t last_port_ = 0;
    ServerList servers_;
    dsr_t arrival_ = nullptr;
};

namespace {

constinit Router g;

}  // namespace

kron_mutex_t& router_mutex() { return g.mutex; }

void Port::open(Inbox& inbox) {
    // Opening an open port closes it first, so others hear that the old number has gone and the
    // port gets a new one.
    close();
    g.open(*this, inbox);
}

void Port::close() {
    // Makes closing twice harmless; the router's close() needs a port that is in its list.
    if (is_open()) g.close(*this);
}

bool send(std::uint32_t port, Address to, DatagramPtr datagram) {
    return g.send(port, to, std::move(datagram));
}

bool Port::send(Address to, DatagramPtr datagram) {
    return g.send(number_, to, std::move(datagram));
}

bool Port::send(Address to, std::span<const std::uint8_t> bytes) {
    // Checked before the size is cut to 32 bits; a size of 0x100000001 would otherwise pass as 1.
    if (bytes.size() > kMostBytes) return false;
    DatagramPtr datagram = datagram_make(static_cast<std::uint32_t>(bytes.size()));
    if (datagram == nullptr) return false;
    ByteWriter(datagram->bytes()).bytes(bytes);
    return send(to, std::move(datagram));
}

bool Port::announce(Server server) { return g.announce(*this, server); }

void Port::watch(std::uint32_t service) {
    const Lock lock(g.mutex);
    // One watch per port: a later call replaces the value, and closing the port ends it.
    watches_ = true;
    watched_ = service;
}

void Port::follow(Address peer) {
    const Lock lock(g.mutex);
    peer_ = peer;
}

std::uint32_t find_servers(std::uint32_t service, std::uint32_t instance,
                           std::span<ServerRecord> out) {
    return g.find(service, instance, out);
}

}  // namespace ipc

int ipc_router_init() { return ipc::g.start(); }
