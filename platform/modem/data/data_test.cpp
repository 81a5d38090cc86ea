// The module's packets on their way to programs of this computer, and back.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/resource.h>

#include "platform/hw/processor.h"
#include "platform/modem/data/ethernet.h"
#include "platform/modem/data/links.h"
#include "platform/modem/data/plain.h"
#include "platform/modem/data/testing.h"

namespace {

using testing_data::Bytes;
using testing_data::Datagram;
using testing_data::Module;
using testing_data::on_link;
using testing_data::Program;
using testing_data::read_udp;
using testing_data::udp_packet;
using testing_data::until;

Datagram received(Module& module, unsigned link) {
    Bytes frame = module.next();
    if (frame.size() < 4) return {};
    EXPECT_EQ(link + 1, frame[1]);
    EXPECT_EQ(frame.size() - 4, frame[2] << 8 | frame[3]);
    return read_udp({frame.begin() + 4, frame.end()});
}

struct Links : testing::Test {
    Links() { hw::clock_mode(hw::ClockMode::kHost); }
};

TEST_F(Links, DatagramReachesAProgramAndTheAnswerComesBack) {
    Module module;
    for (const bool ipv6 : {false, true}) {
        Program program(ipv6);
        if (ipv6 && !program.able()) continue;  // not every computer has it
        for (const unsigned link : {0u, 1u}) {
            SCOPED_TRACE(testing::Message() << "link " << link << (ipv6 ? ", IPv6" : ""));
            const wds_ip_family family = ipv6 ? kWdsIpv6 : kWdsIpv4;
            modem::link_open(link, family);
            const Datagram ping{modem::kGatewayHost, program.port(), 5000, "ping"};
            module.send(on_link(link, udp_packet(modem::link_subnet(link), ping, ipv6)));
            EXPECT_EQ("ping", program.receive());
            program.answer("pong");
            EXPECT_EQ((Datagram{modem::kGatewayHost, program.port(), 5000, "pong"}),
                      received(module, link));

            const modem::Traffic& traffic = modem::link_traffic(link, family);
            const std::uint64_t bytes = ipv6 ? 52 : 32;
            EXPECT_EQ(1u, traffic.packets_sent);
            EXPECT_EQ(bytes, traffic.bytes_sent);
            EXPECT_EQ(1u, traffic.packets_received);
            EXPECT_EQ(bytes, traffic.bytes_received);
            modem::link_close(link, family);
        }
    }
}

TEST_F(Links, EachCallBringsAnotherAddressAndTheOldOneIsRefused) {
    Module module;
    for (const bool ipv6 : {false, true}) {
        Program program(ipv6);
        if (ipv6 && !program.able()) continue;
        const wds_ip_family family = ipv6 ? kWdsIpv6 : kWdsIpv4;
        modem::link_open(0, family);
        const modem::Subnet old = modem::link_subnet(0);
        modem::link_close(0, family);
        modem::link_open(0, family);
        const auto send = [&](modem::Subnet subnet, const char* text) {
            const Datagram datagram{modem::kGatewayHost, program.port(), 5000, text};
            module.send(on_link(0, udp_packet(subnet, datagram, ipv6)));
        };
        send(old, "old");
        send(modem::link_subnet(0), "new");
        EXPECT_EQ("new", program.receive());
        modem::link_close(0, family);
    }
}

// After 49.7 days the milliseconds no longer fit into 32 bits.
TEST_F(Links, DatagramsAreAnsweredAfterSevenWeeks) {
    hw::clock_mode(hw::ClockMode::kVirtual);
    hw::busy_wait(((std::uint64_t{1} << 32) - 45'000) * (hw::kCountsPerSecond / 1000));
    hw::clock_mode(hw::ClockMode::kHost);
    Module module;
    Program program;
    modem::link_open(0, kWdsIpv4);
    const Datagram ping{modem::kGatewayHost, program.port(), 5000, "ping"};
    module.send(on_link(0, udp_packet(modem::link_subnet(0), ping)));
    EXPECT_EQ("ping", program.receive());
    hw::busy_wait(hw::kCountsPerSecond / 10);  // the library looks at its sockets' times meanwhile
    program.answer("pong");
    EXPECT_EQ((Datagram{modem::kGatewayHost, program.port(), 5000, "pong"}), received(module, 0));
    modem::link_close(0, kWdsIpv4);
}

TEST_F(Links, DatagramsArriveAtTheNextKernelCall) {
    Module module;
    Program program;
    modem::link_open(0, kWdsIpv4);
    const Datagram ping{modem::kGatewayHost, program.port(), 5000, "ping"};
    module.send(on_link(0, udp_packet(modem::link_subnet(0), ping)));
    ASSERT_EQ("ping", program.receive());
    hw::busy_wait(1);

    for (int i = 0; i < 30; ++i) program.answer("pong");
    ASSERT_TRUE(hw::processor.attention);
    hw::take_interrupts();
    EXPECT_EQ(30u, modem::link_traffic(0, kWdsIpv4).packets_received);
    modem::link_close(0, kWdsIpv4);
}

// As much of TCP as one exchange needs.
class Connection {
  public:
    Connection(Module& module, std::uint16_t port) : module_(module), port_(port) {}

    void send(std::uint8_t flags, std::string_view text = {}) {
        Bytes packet(40 + text.size());
        ByteWriter out{std::span(packet)};
        out.be16(0x4500);
        out.be16(static_cast<std::uint16_t>(packet.size()));
        out.be32(0);
        out.be16(0x4000 | modem::kTcp);
        out.be16(0);
        out.bytes(subnet_.module4());
        out.bytes(subnet_.ipv4(modem::kGatewayHost));
        out.be16(6000);
        out.be16(port_);
        out.be32(own_);
        out.be32(theirs_);
        out.be16(static_cast<std::uint16_t>(0x5000 | flags));
        out.be16(8000);
        out.be32(0);
        out.text(text);
        modem::Segment::find(packet)->seal();
        module_.send(on_link(0, packet));
        own_ += static_cast<std::uint32_t>(text.size()) + ((flags & kSyn) != 0);
    }
    // The text of the next segment that says something new.
    std::string receive() {
        for (;;) {
            const Bytes frame = module_.next();
            if (frame.empty()) return "nothing came";
            ByteReader in{std::span(frame)};
            in.skip(4 + 20 + 4);
            const std::uint32_t begin = in.be32();
            in.skip(4);
            const std::uint16_t flags = in.be16();
            in.skip(6 + (flags >> 12) * 4u - 20);
            const auto text = in.rest();
            if ((flags & kSyn) == 0 && text.empty()) continue;
            theirs_ = begin + static_cast<std::uint32_t>(text.size()) + ((flags & kSyn) != 0);
            return {text.begin(), text.end()};
        }
    }

    static constexpr std::uint8_t kSyn = 2, kPush = 8, kAck = 16;

  private:
    const modem::Subnet subnet_ = modem::link_subnet(0);

    Module& module_;
    const std::uint16_t port_;
    std::uint32_t own_ = 1000;
    std::uint32_t theirs_ = 0;
};

TEST_F(Links, ConnectionToAServer) {
    const int listener = ::socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    ASSERT_EQ(0, ::bind(listener, reinterpret_cast<sockaddr*>(&address), size));
    ASSERT_EQ(0, ::getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size));
    ASSERT_EQ(0, ::listen(listener, 1));

    Module module;
    modem::link_open(0, kWdsIpv4);
    Connection client(module, ntohs(address.sin_port));
    client.send(Connection::kSyn);
    EXPECT_EQ("", client.receive());
    client.send(Connection::kAck);
    client.send(Connection::kAck | Connection::kPush, "GET");

    int server = -1;
    ASSERT_TRUE(until([&] { return (server = ::accept(listener, nullptr, nullptr)) >= 0; }));
    char text[10];
    ssize_t count = 0;
    EXPECT_TRUE(
        until([&] { return (count = ::recv(server, text, sizeof text, MSG_DONTWAIT)) > 0; }));
    EXPECT_EQ("GET", std::string(text, static_cast<std::size_t>(count)));
    ::send(server, "page", 4, 0);
    EXPECT_EQ("page", client.receive());
    ::close(server);
    ::close(listener);
    modem::link_close(0, kWdsIpv4);
}

TEST_F(Links, GatewayAnswersEchoRequests) {
    Module module;
    modem::link_open(0, kWdsIpv4);
    const modem::Subnet subnet = modem::link_subnet(0);
    Bytes request(32);
    ByteWriter out{std::span(request)};
    out.be16(0x4500);
    out.be16(32);
    out.be32(0);
    out.be16(0x4000 | modem::kIcmp);
    out.be16(0);
    out.bytes(subnet.module4());
    out.bytes(subnet.ipv4(modem::kGatewayHost));
    out.be32(0x0800'0000);
    out.be32(0x0001'0001);
    out.text("ping");
    const auto echo = std::span(request).last(12);
    ByteWriter(std::span(request).subspan(10, 2))
        .be16(modem::ip_checksum({std::span(request).first(20)}));
    ByteWriter(echo.subspan(2, 2)).be16(modem::ip_checksum({echo}));
    module.send(on_link(0, request));
    const Bytes reply = module.next();
    ASSERT_EQ(36u, reply.size());
    EXPECT_EQ(0, reply[24]) << "its type";
    EXPECT_EQ("ping", std::string(reply.end() - 4, reply.end()));
    modem::link_close(0, kWdsIpv4);
}

TEST_F(Links, NameQueriesTakeTheDetour) {
    Module module;
    Program server;
    modem::link_name_server(server.port());
    modem::link_open(0, kWdsIpv4);
    const modem::Subnet subnet = modem::link_subnet(0);
    module.send(on_link(0, udp_packet(subnet, {subnet.name_server(), 53, 5000, "name?"})));
    EXPECT_EQ("name?", server.receive());
    server.answer("address");
    EXPECT_EQ((Datagram{subnet.name_server(), 53, 5000, "address"}), received(module, 0));

    module.send(
        on_link(0, udp_packet(subnet, {modem::kGatewayHost, server.port(), 5001, "hello"})));
    EXPECT_EQ("hello", server.receive());
    server.answer("direct");
    EXPECT_EQ((Datagram{modem::kGatewayHost, server.port(), 5001, "direct"}), received(module, 0));
    modem::link_close(0, kWdsIpv4);
}

TEST_F(Links, ForwardedPortLeadsToTheModule) {
    Module module;
    std::uint16_t port;
    {
        port = Program().port();  // free again
    }
    modem::link_forward({.udp = true, .host = port, .module = 7});
    modem::link_open(0, kWdsIpv4);
    Program program;
    program.send_to(port, "knock");
    const Datagram knock = received(module, 0);
    EXPECT_EQ(7, knock.own_port);
    EXPECT_EQ("knock", knock.text);
    module.send(
        on_link(0, udp_packet(modem::link_subnet(0), {knock.host, knock.port, 7, "enter"})));
    EXPECT_EQ("enter", program.receive());
    modem::link_close(0, kWdsIpv4);
}

TEST_F(Links, DatagramsToAClosedPortAreLost) {
    Module module;
    for (const bool ipv6 : {false, true}) {
        const std::uint16_t closed = Program(ipv6).port();
        const wds_ip_family family = ipv6 ? kWdsIpv6 : kWdsIpv4;
        modem::link_open(0, family);
        for (std::uint16_t own_port = 5000; own_port < 5003; ++own_port) {
            const Datagram ping{modem::kGatewayHost, closed, own_port, "ping"};
            module.send(on_link(0, udp_packet(modem::link_subnet(0), ping, ipv6)));
            EXPECT_TRUE(module.silent(20));
        }
        modem::link_close(0, family);
    }
}

TEST_F(Links, FlowsOfManyPortsLeaveFilesForOthers) {
    rlimit files;
    ::getrlimit(RLIMIT_NOFILE, &files);
    files.rlim_cur = 100;
    ::setrlimit(RLIMIT_NOFILE, &files);
    Module module;
    modem::link_open(0, kWdsIpv4);
    for (std::uint16_t own_port = 5000; own_port < 5200; ++own_port) {
        const Datagram ping{modem::kGatewayHost, 9, own_port, "ping"};
        module.send(on_link(0, udp_packet(modem::link_subnet(0), ping, false)));
    }
    EXPECT_TRUE(module.silent(100));
    EXPECT_GE(::open("/dev/null", O_RDONLY | O_CLOEXEC), 0);
    modem::link_close(0, kWdsIpv4);
}

TEST_F(Links, PacketsOfAClosedFamilyAreDropped) {
    Module module;
    Program program;
    modem::link_open(3, kWdsIpv6);
    const Datagram ping{modem::kGatewayHost, program.port(), 5000, "ping"};
    module.send(on_link(3, udp_packet(modem::link_subnet(3), ping)));
    EXPECT_TRUE(module.silent(50));
    EXPECT_EQ(1u, modem::link_traffic(3, kWdsIpv4).sent_dropped);
    EXPECT_EQ(0u, modem::link_traffic(3, kWdsIpv4).packets_sent);
    modem::link_close(3, kWdsIpv6);
    module.send({0, 9, 0, 1, 0x45});  // no such link
    module.send({3, 1, 0, 3, 0, 0, 0});
    module.send({0});
    EXPECT_TRUE(module.silent(50));
}

TEST(LinkTap, TakesTheNetworksPlaceInVirtualTime) {
    struct Peer : modem::LinkTap {
        using LinkTap::LinkTap;
        void received(std::span<const std::uint8_t> packet) override {
            packets.emplace_back(packet.begin(), packet.end());
            send(packets.back());
        }
        std::vector<Bytes> packets;
    };
    Module module;
    Peer peer(2);
    // Three bytes of padding behind the packet.
    module.send({3, 3, 0, 8, 0x45, 1, 2, 3, 4, 0, 0, 0});
    EXPECT_EQ((Bytes{0, 3, 0, 5, 0x45, 1, 2, 3, 4}), module.next());
    EXPECT_EQ(std::vector<Bytes>{(Bytes{0x45, 1, 2, 3, 4})}, peer.packets);
}

// What the network asks for before it sends anything to the module.
TEST(Ethernet, ModuleIsFound) {
    const modem::EthernetPort port(modem::subnet_of_link(0));
    const Bytes question{0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0x52, 0x55, 10,   0,    2,  2, 8, 6,
                         0,    1,    8,    0,    6,    4,    0,    1,    0x52, 0x55, 10, 0, 2, 2,
                         10,   0,    2,    2,    0,    0,    0,    0,    0,    0,    10, 0, 2, 15};
    const Bytes answer{0x52, 0x55, 10, 0,  2,    2,    2,  0, 0, 0, 0,  0x15, 8, 6,
                       0,    1,    8,  0,  6,    4,    0,  2, 2, 0, 0,  0,    0, 0x15,
                       10,   0,    2,  15, 0x52, 0x55, 10, 0, 2, 2, 10, 0,    2, 2};
    EXPECT_EQ(answer, port.receive(question).answer);
    Bytes for_another = question;
    for_another.back() = 16;
    EXPECT_TRUE(port.receive(for_another).answer.empty());
    EXPECT_TRUE(port.receive(Bytes{1, 2, 3}).packet.empty());

    const Bytes neither{2, 0, 0, 0, 0, 0x15, 0x52, 0x55, 10, 0, 2, 2, 0x88, 0xCC, 1, 2, 3};
    EXPECT_TRUE(port.receive(neither).packet.empty()) << "neither IP nor ARP";
}

TEST(Ip, EchoRepliesOfAFailedHost) {
    Bytes reply(28);
    ByteWriter out{std::span(reply)};
    out.be16(0x4500);
    out.be16(28);
    out.be32(0);
    out.u8(64);
    out.u8(modem::kIcmp);
    EXPECT_FALSE(modem::is_failed_echo(reply));
    reply[21] = 1;
    EXPECT_TRUE(modem::is_failed_echo(reply));
    reply[20] = 3;  // unreachable: its code says why
    EXPECT_FALSE(modem::is_failed_echo(reply));
}

TEST(PlainPeer, EchoesUntilAProgramIsNamed) {
    hw::clock_mode(hw::ClockMode::kHost);
    std::string came;
    const auto output = [&](std::span<const std::uint8_t> data) {
        came.assign(data.begin(), data.end());
    };
    const Bytes data{'a', 'b'};
    EXPECT_TRUE(modem::PlainPeer(output).send(data));
    EXPECT_EQ("ab", came);

    Program program;
    modem::plain_peer_port(program.port());
    modem::PlainPeer peer(output);
    EXPECT_TRUE(peer.send(data));
    EXPECT_EQ("ab", program.receive());
    program.answer("cd");
    EXPECT_TRUE(until([&] { return came == "cd"; }));
}

}  // namespace
