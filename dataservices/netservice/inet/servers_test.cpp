// Sockets over a data call, against real programs and on the real clock.
#include "dataservices/iot_app/dss/testing.h"
#include "dataservices/netservice/dns/dxi_dns.h"
#include "dataservices/netservice/iface/address.h"
#include "dataservices/netservice/inet/testing.h"
#include "dataservices/netservice/tcp/tcp.h"
#include "platform/testing/server.h"

namespace {

using namespace testing_inet;
using testing_host::Server;

constexpr std::size_t kMegabyte = 1 << 20;

// Shows NET_CAPTURE both directions, and loses and holds back that share of the packets each.
class Line : public modem::LinkFilter {
  public:
    explicit Line(unsigned percent) : LinkFilter(0), percent_(percent) {}

  private:
    using Packet = std::span<const std::uint8_t>;

    void from_module(Packet packet) override { pass(packet, held_up_, &Line::to_network); }
    void from_network(Packet packet) override { pass(packet, held_down_, &Line::to_module); }

    void pass(Packet packet, testing_net::Bytes& held, void (LinkFilter::*onward)(Packet)) {
        const testing_net::Bytes bytes(packet.begin(), packet.end());
        testing_net::capture(testing_net::frame(
            {}, {}, bytes.at(0) >> 4 == 6 ? net::kTypeIpv6 : net::kTypeIpv4, bytes));
        const unsigned fate = ++count_ * 49 % 100;  // each in turn, far apart
        if (fate < percent_) return;
        if (fate >= 75 && fate < 75 + percent_ && held.empty()) return void(held = bytes);
        (this->*onward)(bytes);
        if (!held.empty()) (this->*onward)(std::exchange(held, {}));
    }

    const unsigned percent_;
    unsigned count_ = 0;
    testing_net::Bytes held_up_, held_down_;
};

void bring_up(testing_dss::Call& call) {
    testing_dss::Events events = call.start();
    for (int i = 0; i < 50 && events.empty(); ++i) events = call.events();
    ASSERT_EQ(events, testing_dss::Events{DSS_EVT_NET_IS_CONN});
}

sock::Address resolve_by(const dss_address& server, sock::Family family) {
    char text[net::kIpv6TextSize];
    EXPECT_EQ(dxi_Net_DNSc_Add_Server(net::inet_ntop(family, server.bytes, text, sizeof text),
                                      dns::kAnySlot),
              0);
    dxi_ip_address found{family, 0, {}};
    EXPECT_EQ(dxi_Net_DNSc_Reshost("web.test", &found), 0);
    return {family, std::to_array(found.address)};
}

// The body of the answer.
std::string fetch(const sock::Endpoint& server, const std::string& request) {
    const Socket socket(server.address.family, sock::kStream);
    EXPECT_EQ(socket.connect(server), 0);
    EXPECT_EQ(socket.send(request), 0);
    const std::string answer = socket.receive_all();
    EXPECT_TRUE(answer.starts_with("HTTP/1.1 20")) << answer.substr(0, 100);
    return answer.substr(answer.find("\r\n\r\n") + 4);
}

struct Journey {
    sock::Family family;
    std::size_t size;
    unsigned loss_percent;
};
void PrintTo(const Journey& one, std::ostream* out) {
    *out << (one.family == sock::kInet ? "IPv4" : "IPv6")
         << (one.loss_percent != 0 ? "WithLoss" : "");
}

class WebServer : public testing::TestWithParam<Journey> {};
INSTANTIATE_TEST_SUITE_P(Over, WebServer,
                         testing::Values(Journey{sock::kInet, 4 * kMegabyte, 0},
                                         Journey{sock::kInet6, 4 * kMegabyte, 0},
                                         Journey{sock::kInet, kMegabyte / 4, 2}));

TEST_P(WebServer, IsFoundByNameAndAFileGoesBothWaysWhole) {
    const Journey journey = GetParam();
    const Server names(testing_host::dnsmasq("--host-record=web.test,10.0.2.2,2001:db8:0:2::2"));
    const Server web(testing_host::nginx("dav_methods PUT; client_max_body_size 0;"));
    const std::string file = pattern(journey.size);
    web.put("www/down", file);

    fill_hooks();
    const auto body = [&] {
        testing_dss::script("set dns " + std::to_string(names.port()));
        const dss_ip_version version = journey.family == sock::kInet ? kDssIpv4 : kDssIpv6;
        testing_dss::Call call("internet", version);
        bring_up(call);
        const sock::Endpoint server{resolve_by(call.addresses(version).primary_dns, journey.family),
                                    web.port()};

        const Line line(journey.loss_percent);
        EXPECT_TRUE(fetch(server, "GET /down HTTP/1.0\r\n\r\n") == file);
        fetch(server, "PUT /up HTTP/1.0\r\nContent-Length: " + std::to_string(file.size()) +
                          "\r\n\r\n" + file);
        EXPECT_TRUE(testing_host::read_file(web.folder() / "www/up") == file);
        EXPECT_EQ(pk_failures(), 0u);
        if (journey.loss_percent == 0) {
            EXPECT_EQ(tcp_stats_get().refused_for_buffers, 0u);
        }
    };
    testing_dss::run(body, hw::ClockMode::kHost);
}

TEST(HostProgram, ReachesAListeningSocketThroughAForwardedPort) {
    fill_hooks();
    const auto body = [] {
        const std::string port = std::to_string(testing_host::free_port());
        testing_dss::script("forward tcp " + port + " 7");
        testing_dss::Call call("internet");
        bring_up(call);
        const Socket listener = listening(7);
        const testing_host::Program client(
            {"socat", "-u", "SYSTEM:echo hello", "TCP:127.0.0.1:" + port});
        EXPECT_EQ(listener.accept().receive_all(), "hello\n");
    };
    testing_dss::run(body, hw::ClockMode::kHost);
}

}  // namespace
