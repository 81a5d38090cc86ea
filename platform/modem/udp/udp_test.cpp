#include "platform/modem/udp/udp.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <functional>
#include <string>
#include <vector>

#include "platform/hw/clock.h"
#include "platform/log/log.h"
#include "platform/modem/node/link.h"

namespace {

constexpr ipc::Address kServer{ipc::kFirmwareNode, 7};

void send_frame(const ipc::FrameHeader& header, std::span<const std::uint8_t> datagram) {
    std::vector<std::uint8_t> frame(ipc::FrameHeader::kSize + datagram.size());
    ByteWriter out(frame);
    header.write(out);
    out.bytes(datagram);
    modem::link_send(frame);
}

void tell(const ipc::Notice& notice) {
    std::uint8_t bytes[ipc::Notice::kSize];
    ByteWriter out(bytes);
    notice.write(out);
    send_frame({kServer, {ipc::kModemNode, ipc::kControlPort}}, bytes);
}

bool until(const std::function<bool()>& happened) {
    const std::uint64_t end = hw::clock_now() + 10 * hw::kCountsPerSecond;
    while (!happened()) {
        if (hw::clock_now() > end) return false;
        hw::busy_wait(hw::kCountsPerSecond / 100);
    }
    return true;
}

TEST(UdpClient, ProgramTalksToTheFirmwaresService) {
    hw::clock_mode(hw::ClockMode::kHost);
    std::string log;
    log_capture(&log);
    ASSERT_TRUE(modem::udp_client(0, {4097, 2}));
    log_capture(nullptr);
    const auto port = static_cast<std::uint16_t>(std::stoul(log.substr(log.rfind(':') + 1)));
    EXPECT_FALSE(modem::udp_client(port, {4097, 2})) << "the port is taken";
    tell({ipc::Event::kHello, {}, {}});
    tell({ipc::Event::kServerUp, {4097, 2}, kServer});
    hw::busy_wait(1);
    while (!modem::link_peek().empty()) modem::link_drop();

    const int program = ::socket(AF_INET, SOCK_DGRAM | SOCK_NONBLOCK, 0);
    sockaddr_in to{};
    to.sin_family = AF_INET;
    to.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    to.sin_port = htons(port);
    ASSERT_EQ(0, ::connect(program, reinterpret_cast<sockaddr*>(&to), sizeof to));
    ASSERT_EQ(3, ::send(program, "ask", 3, 0));
    ASSERT_TRUE(until([] { return !modem::link_peek().empty(); }));

    ByteReader in(modem::link_peek());
    ipc::FrameHeader header;
    ASSERT_TRUE(header.read(in));
    EXPECT_EQ(kServer, header.target);
    const auto asked = in.rest();
    EXPECT_EQ("ask", std::string(asked.begin(), asked.end()));

    const std::uint8_t answer[] = {'y', 'e', 's'};
    send_frame({kServer, header.source}, answer);
    char received[10];
    ASSERT_TRUE(until([&] { return ::recv(program, received, sizeof received, 0) == 3; }));
    EXPECT_EQ("yes", std::string(received, 3));
    ::close(program);
}

}  // namespace
