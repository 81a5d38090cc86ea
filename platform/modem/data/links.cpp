#include "platform/modem/data/links.h"

#include <array>
#include <map>
#include <memory>
#include <set>
#include <utility>
#include <vector>

#include "platform/modem/data/detour.h"
#include "platform/modem/data/ethernet.h"
#include "platform/modem/data/ip.h"
#include "platform/modem/data/plain.h"
#include "platform/modem/mux/mux.h"
#include "platform/modem/mux/packet.h"

namespace modem {
namespace {

using Packet = std::span<const std::uint8_t>;

wds_ip_family family_of(Packet packet) { return ip_version(packet) == 6 ? kWdsIpv6 : kWdsIpv4; }

// A link's way to this computer's sockets.
class LinkNetwork {
  public:
    using Output = std::function<void(Packet packet)>;

    LinkNetwork(Subnet subnet, const Detours& detours, Output output)
        : port_(subnet),
          detour_(subnet, detours),
          output_(std::move(output)),
          network_(subnet, false, [this](Packet frame) { receive(frame); }) {}

    void send(Packet packet) {
        std::vector<std::uint8_t> changed(packet.begin(), packet.end());
        detour_.send(changed);
        const auto frame = port_.frame(changed);
        if (!frame.empty()) network_.send(frame);
    }
    void forward(const Forward& forward) { network_.forward(forward); }

  private:
    void receive(Packet frame) {
        const auto [packet, answer] = port_.receive(frame);
        if (!answer.empty()) network_.send(answer);
        if (packet.empty() || is_failed_echo(packet)) return;
        std::vector<std::uint8_t> changed(packet.begin(), packet.end());
        detour_.receive(changed);
        output_(changed);
    }

    const EthernetPort port_;
    Detour detour_;
    const Output output_;
    UserNetwork network_;
};

struct Link {
    unsigned calls_before = 0;
    std::set<wds_ip_family> open;
    std::map<wds_ip_family, Traffic> traffic;
    std::unique_ptr<LinkNetwork> network;
    std::unique_ptr<PlainPeer> peer;
    LinkTap* tap = nullptr;
    LinkFilter* filter = nullptr;
};

class Links : public MuxChannel {
  public:
    Links() : MuxChannel(0) {}

    Link& link(unsigned number) { return links_.at(number); }

    void open(unsigned number, wds_ip_family family) {
        Link& link = links_.at(number);
        link.open.insert(family);
        link.traffic[family] = {};
        if (family == kWdsNonIp) {
            link.peer = std::make_unique<PlainPeer>([=, this](Packet data) {
                links_[number].traffic[kWdsNonIp].count_received(data.size(), true);
                if (data_received) data_received(number, data);
            });
            return;
        }
        if (link.network != nullptr || link.tap != nullptr) return;
        link.network = std::make_unique<LinkNetwork>(
            link_subnet(number), detours, [=, this](Packet packet) { arrive(number, packet); });
        if (number != 0) return;
        for (const Forward& forward : forwards_) link.network->forward(forward);
    }
    void close(unsigned number, wds_ip_family family) {
        Link& link = links_.at(number);
        link.open.erase(family);
        if (family == kWdsNonIp) link.peer.reset();
        if (!link.open.empty()) return;
        link.network.reset();
        ++link.calls_before;
    }
    bool send_data(unsigned number, Packet data) {
        Link& link = links_.at(number);
        const bool taken = link.peer != nullptr && link.peer->send(data);
        link.traffic[kWdsNonIp].count_sent(data.size(), taken);
        return taken;
    }

    void forward(const Forward& forward) {
        forwards_.push_back(forward);
        if (links_[0].network != nullptr) links_[0].network->forward(forward);
    }

    // To the module.
    bool deliver(unsigned number, Packet packet) {
        std::vector<std::uint8_t> frame(mux::LinkHeader::kSize + packet.size());
        ByteWriter out(frame);
        mux::LinkHeader{.mux_id = static_cast<std::uint8_t>(number + 1),
                        .length = static_cast<std::uint16_t>(packet.size())}
            .write(out);
        out.bytes(packet);
        const bool taken = packet.size() <= UINT16_MAX && send(frame);
        links_[number].traffic[family_of(packet)].count_received(packet.size(), taken);
        return taken;
    }

    std::function<void(unsigned link, Packet data)> data_received;
    Detours detours;

  private:
    void received(Packet frame) override {
        ByteReader in(frame);
        mux::LinkHeader header;
        if (!header.read(in) || header.mux_id == 0 || header.mux_id > kLinks) return;
        if (header.length > in.left() || header.padding >= header.length) return;
        const Packet packet = in.bytes(std::size_t{header.length} - header.padding);
        Link& link = links_[header.mux_id - 1u];
        const wds_ip_family family = family_of(packet);
        const bool passes =
            link.tap != nullptr || (link.network != nullptr && link.open.contains(family));
        link.traffic[family].count_sent(packet.size(), passes);
        if (link.tap != nullptr) {
            link.tap->received(packet);
        } else if (passes && link.filter != nullptr) {
            link.filter->from_module(packet);
        } else if (passes) {
            link.network->send(packet);
        }
    }

    void arrive(unsigned number, Packet packet) {
        const Link& link = links_[number];
        if (!link.open.contains(family_of(packet))) return;
        link.filter != nullptr ? link.filter->from_network(packet) : void(deliver(number, packet));
    }

    std::array<Link, kLinks> links_;
    std::vector<Forward> forwards_;
};

Links& links() {
    static Links& all = *new Links;
    return all;
}

}  // namespace

Traffic& Traffic::operator+=(const Traffic& other) {
    packets_sent += other.packets_sent;
    packets_received += other.packets_received;
    bytes_sent += other.bytes_sent;
    bytes_received += other.bytes_received;
    sent_dropped += other.sent_dropped;
    received_dropped += other.received_dropped;
    return *this;
}

void Traffic::count_sent(std::size_t bytes, bool taken) {
    if (!taken) {
        ++sent_dropped;
        return;
    }
    ++packets_sent;
    bytes_sent += bytes;
}

void Traffic::count_received(std::size_t bytes, bool taken) {
    if (!taken) {
        ++received_dropped;
        return;
    }
    ++packets_received;
    bytes_received += bytes;
}

void link_open(unsigned link, wds_ip_family family) { links().open(link, family); }
void link_close(unsigned link, wds_ip_family family) { links().close(link, family); }
Subnet link_subnet(unsigned link) { return subnet_of_link(link, links().link(link).calls_before); }
Traffic& link_traffic(unsigned link, wds_ip_family family) {
    return links().link(link).traffic[family];
}

bool link_send_data(unsigned link, std::span<const std::uint8_t> data) {
    return links().send_data(link, data);
}
void on_link_data(std::function<void(unsigned link, std::span<const std::uint8_t> data)> received) {
    links().data_received = std::move(received);
}

void link_forward(const Forward& forward) { links().forward(forward); }
void link_name_server(std::uint16_t port) { links().detours.name_server = port; }
void link_gateway_port(bool is_udp, std::uint16_t port, std::uint16_t host_port) {
    constexpr std::uint8_t kTcpProtocol = 6, kUdpProtocol = 17;
    links().detours.gateway[{is_udp ? kUdpProtocol : kTcpProtocol, port}] = host_port;
}

LinkTap::LinkTap(unsigned link) : link_(link) {
    links().link(link).network.reset();
    links().link(link).tap = this;
}
LinkTap::~LinkTap() { links().link(link_).tap = nullptr; }
bool LinkTap::send(std::span<const std::uint8_t> packet) { return links().deliver(link_, packet); }

LinkFilter::LinkFilter(unsigned link) : link_(link) { links().link(link).filter = this; }
LinkFilter::~LinkFilter() { links().link(link_).filter = nullptr; }
void LinkFilter::to_network(std::span<const std::uint8_t> packet) {
    if (const auto& network = links().link(link_).network) network->send(packet);
}
void LinkFilter::to_module(std::span<const std::uint8_t> packet) { links().deliver(link_, packet); }

}  // namespace modem
