// For tests: an agent with its CoAP and its servers' steps on the firmware's IP stack, and a server
// in virtual time.
//
//     testing_servers::run([] {
//         testing_lwm2m::provision(lwm2m::kAgentAtt);
//         testing_servers::Network network;
//         testing_servers::Agent agent;
//         agent.run_for(2000);
//         EXPECT_EQ("rd", network.take().path());
//     });
#pragma once

#include <deque>

#include "core/storage/flash/flash_device.h"
#include "m2m/lwm2m/coap/coap.h"
#include "m2m/lwm2m/server/server.h"
#include "m2m/lwm2m/services/services.h"
#include "m2m/lwm2m/testing/testing.h"
#include "m2m/m2mb/pdp/testing.h"
#include "platform/bytes/bytes.h"
#include "platform/bytes/testing.h"
#include "platform/coap/coap.h"
#include "platform/modem/data/links.h"

namespace testing_servers {

using coap_kit::Message;
using testing_lwm2m::kServerPort;

inline void run(const std::function<void()>& body, hw::ClockMode clock = hw::ClockMode::kVirtual) {
    hw::clock_mode(clock);
    testing_lwm2m::run(
        [&] {
            lwm2m::register_coap_transport();
            lwm2m::register_server_steps();
            body();
        },
        {.modem = true, .device = &flash_driver, .starts = {testing_pdp::start}});
}

// Has its services open and its context up, and has not registered yet.
class Agent : public testing_lwm2m::Agent {
  public:
    explicit Agent(testing_lwm2m::Options options = {})
        : testing_lwm2m::Agent((options.is_registered = false, options)) {
        brant_lwm2m_utils_info_init();
        brant_lwm2m_utils_pdp_init();
        bring_context_up();
    }
    ~Agent() {
        brant_lwm2m_utils_pdp_deinit();
        brant_lwm2m_utils_info_deinit();
    }

    void bring_context_up() const {
        EXPECT_EQ(0, brant_lwm2m_utils_pdp_activate(brant_lwm2m_appconfig_get_config()->apn_class));
        while (!brant_lwm2m_utils_task_cid_active()) m2mb_os_taskSleep(1);
        EXPECT_TRUE(TarnStaticClient_SetCid(brant_lwm2m_task_cid(nullptr)));
    }

    // A pass without the long sleep, for tests with real programs or many requests.
    void turn() const {
        m2mb_os_taskSleep(1);
        pass();
    }

    lwm2m::Server& server(int short_server_id = 101) const {
        return *Lwm2mServer_Find(core(), short_server_id);
    }
    bool is_registered() const { return Lwm2mServer_IsRegistered(core(), 101); }
};

inline coap_kit::Bytes bytes(std::string_view text) {
    return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

// A request without an id gets a new one: with the same it would be a repetition.
inline std::string encoded(Message message) {
    static std::uint16_t last_id = 0x4000;
    if (message.is_request() && message.id == 0) message.id = ++last_id;
    std::vector<std::uint8_t> buffer(room_for(message));
    return {buffer.begin(), buffer.begin() + serialise(message, buffer)};
}

// What the agent has sent.
struct Datagram {
    // Good until the next call.
    const Message& message() const {
        joined.assign(data.begin(), data.end());
        EXPECT_EQ(0, parse(joined, &parsed).code) << hex();
        return parsed;
    }
    std::string hex() const { return testing_bytes::to_hex(data); }
    std::string path() const { return std::string(message().uri_path); }
    std::string query() const { return std::string(message().uri_query); }
    std::string payload() const {
        const coap_kit::Bytes payload = message().payload;
        return {payload.begin(), payload.end()};
    }

    int port = 0;  // that it goes to
    int host = 0;  // 10.0.2.HOST
    std::string data = {};
    double at_s = 0;
    int from_port = 0;
    mutable std::vector<std::uint8_t> joined = {};
    mutable Message parsed = {};
};

// All UDP ports of 10.0.2.2, or of another `host` there, whose address every name has.
class Network : modem::LinkTap {
  public:
    Network() : LinkTap(0) {}

    // Without `to_port` it goes to the calling agent.
    void send(std::string_view data, int port = kServerPort, int to_port = 0) {
        if (to_port == 0) to_port = brant_lwm2m_appconfig_get_coap_port();
        send_from(host, data, port, to_port);
    }

    // In an acknowledgement; 2.01 has the location "rd/5a".
    void answer(const Datagram& request, int code) {
        const Message& asked = request.message();
        send(encoded({.type = coap_kit::kAcknowledgement,
                      .code = static_cast<std::uint8_t>(code / 100 * 32 + code % 100),
                      .id = asked.id,
                      .token = asked.token,
                      .location_path = code == 201 ? "rd/5a" : ""}),
             request.port, request.from_port);
    }

    Datagram take() {
        if (heard.empty()) {
            ADD_FAILURE() << "nothing was sent";
            return {};
        }
        const Datagram oldest = heard.front();
        heard.pop_front();
        return oldest;
    }

    // Runs the agent until it has sent something, or the time is over.
    Datagram await(const Agent& agent, int seconds = 5) {
        for (int turn = 0; heard.empty() && turn < 2 * seconds; ++turn) agent.run_for(1);
        return take();
    }

    void accept_registration(const Agent& agent) {
        answer(await(agent), 201);
        agent.run_for(1000);
        EXPECT_TRUE(agent.is_registered());
    }

    std::deque<Datagram> heard;
    int host = 2;
    bool knows_names = true;  // else nobody answers a look-up

  private:
    static constexpr std::size_t kIpHeader = 20, kUdpHeader = 8;
    static constexpr std::uint8_t kUdp = 17;
    static constexpr int kNamePort = 53;

    void send_from(int sender, std::string_view data, int port, int to_port) {
        std::vector<std::uint8_t> packet(kIpHeader + kUdpHeader + data.size());
        ByteWriter out(packet);
        out.be16(0x4500);
        out.be16(packet.size());
        out.be32(0);
        out.be32(64 << 24 | kUdp << 16);
        out.be32(0x0A00'0200 + sender);
        out.be32(module_);
        std::uint32_t sum = 0;
        for (ByteReader header(out.written()); header.left() != 0;) sum += header.be16();
        ByteWriter(&packet[10], 2).be16(~(sum + (sum >> 16)));
        out.be16(port);
        out.be16(to_port);
        out.be16(kUdpHeader + data.size());
        out.be16(0);  // no checksum
        out.text(data);
        EXPECT_TRUE(LinkTap::send(packet));
    }

    // Only for IPv4, and good for a second.
    void answer_name(const Datagram& query) {
        const std::string question = query.data.substr(12);
        const bool is_ipv4 = question.at(question.size() - 3) == 1;
        std::string answer = query.data.substr(0, 2) + testing_bytes::from_hex("8180 0001 00");
        answer += std::string(1, is_ipv4) + std::string(4, '\0') + question;
        if (is_ipv4) {
            answer += testing_bytes::from_hex("c00c 0001 0001 00000001 0004 0a0002");
            answer += static_cast<char>(host);
        }
        send_from(query.host, answer, kNamePort, query.from_port);
    }

    void received(std::span<const std::uint8_t> packet) override {
        if (packet.size() < kIpHeader + kUdpHeader || packet[0] != 0x45 || packet[9] != kUdp)
            return;
        module_ = ByteReader(packet.subspan(12)).be32();
        const auto data = packet.subspan(kIpHeader + kUdpHeader);
        const Datagram datagram{.port = ByteReader(packet.subspan(kIpHeader + 2)).be16(),
                                .host = packet[kIpHeader - 1],
                                .data = {data.begin(), data.end()},
                                .at_s = static_cast<double>(hw::clock_now()) / hw::kCountsPerSecond,
                                .from_port = ByteReader(packet.subspan(kIpHeader)).be16()};
        if (datagram.port != kNamePort) return heard.push_back(datagram);
        if (knows_names) answer_name(datagram);
    }

    std::uint32_t module_ = 0x0A00'020F;  // from where the last one came
};

}  // namespace testing_servers
