// On a narrow network with gaps. SEED=N tries another course of events.
#include <deque>
#include <random>
#include <set>

#include "dataservices/netservice/inet/testing.h"
#include "dataservices/netservice/mqtt/dxi_mqtt.h"
#include "dataservices/netservice/mqtt/mqtt.h"
#include "dataservices/netservice/start/testing_mirror.h"
#include "platform/mqttpacket/mqttpacket.h"

namespace {

using namespace std::string_literals;
using namespace testing_net;
using testing_inet::at;
using testing_inet::now_s;
using testing_inet::Socket;
using testing_inet::Task;
using testing_kernel::sleep_ms;

// 26 kbit/s, half duplex. What the module sends comes back to it from the gateway, so the servers
// are its own. Every minute or two nothing passes for up to two minutes, and what was under way may
// be lost.
class NarrowNetwork {
  public:
    // The members are initialised in the order they are declared, so the queue, the flags and the
    // tap exist before the carrier, which comes last, is started.
    NarrowNetwork() {
        if (const char* seed = std::getenv("SEED")) random_.seed(std::atoi(seed));
        tap_.on_packet = [this](const Bytes& packet) {
            if (!loses_) under_way_.push_back(packet);
        };
    }
    // The flag ends the carrier's loop at its next check, within a step of 50 ms unless a send
    // holds it up. The tap lets go of the callback, which uses members that are about to be
    // destroyed.
    ~NarrowNetwork() {
        ends_ = true;
        tap_.on_packet = nullptr;
    }

  private:
    static constexpr std::uint32_t kStepMs = 50;
    // 26,000 bits are 3,250 bytes a second, or 162.5 in a step. A packet of 1,500 bytes thus needs
    // ten steps, half a second.
    static constexpr double kBytesInAStep = 26'000 / 8.0 * kStepMs / 1000;

    // Goes in thousandths of the range and never reaches its end: between(20, 90) gives at most
    // 89.93.
    double between(double from, double to) {
        return from + (to - from) * (random_() % 1000) / 1000;
    }

    void carry() {
        double gap_begins = between(20, 90), gap_ends = 0, credit = 0;
        for (; !ends_; sleep_ms(kStepMs)) {
            // In a gap that loses nothing, packets still join the queue and wait here, so they
            // arrive late but whole.
            if (now_s() < gap_ends) continue;
            loses_ = false;
            if (now_s() >= gap_begins) {
                gap_ends = now_s() + between(5, 120);
                gap_begins = gap_ends + between(20, 90);
                // About half of the gaps lose packets: the queue is emptied, and the tap's
                // callback drops what is sent until the gap has ended.
                loses_ = random_() % 2 != 0;
                if (loses_) under_way_.clear();
                continue;
            }
            // An idle line saves up nothing, or a burst could pass at once after a pause. While
            // packets wait, the rest is kept: one of 400 bytes leaves at the third step, with
            // 487.5 of credit, and 87.5 count for the next.
            credit = under_way_.empty() ? 0 : credit + kBytesInAStep;
            if (under_way_.empty() || credit < under_way_.front().size()) continue;
            Bytes packet = std::move(under_way_.front());
            under_way_.pop_front();
            credit -= packet.size();
            tap_.send(testing_net::reflected(std::move(packet)));
        }
    }

    std::mt19937 random_;
    std::deque<Bytes> under_way_;
    bool loses_ = false, ends_ = false;
    Tap tap_;
    const Task carrier_{[this] { carry(); }, 60};
};

// Answers only what these tests need. Equal payloads fall together in the set while the counter
// takes each PUBLISH, so the two numbers differ as soon as one was sent twice.
struct Broker {
    unsigned copies = 0;
    std::set<std::string> messages;
    bool was_left_in_order = false;

    void serve(const Socket& client) {
        std::string stream;
        // TCP keeps no packet borders, so pieces are collected and as many whole packets as there
        // are get taken out. An empty piece or an error text ends the service.
        for (std::string more; !(more = client.receive()).empty() && !more.starts_with("error");) {
            stream += more;
            while (take_packet(client, stream)) continue;
        }
    }

  private:
    // False when it is not whole yet.
    bool take_packet(const Socket& client, std::string& stream) {
        using namespace mqttpacket;
        Length length;
        std::size_t size = 1;
        // The length follows the type byte, seven bits to a byte, lowest first. A QoS 0 message of
        // 60,000 bytes to "t" has 60,003 left after it, which takes three bytes (E3 D4 03), so the
        // whole packet has 1 + 3 + 60,003 = 60,007.
        do {
            if (size >= stream.size()) return false;
        } while (length.add(stream[size++]) == Length::kMore);
        size += length.value;
        // Nothing has been taken from the stream yet, so the next call starts again at the type
        // byte.
        if (stream.size() < size) return false;
        const std::string packet = stream.substr(0, size);
        stream.erase(0, size);
        Publish publish;
        switch (type_of(packet[0])) {
            case kPublish:
                EXPECT_EQ(
                    decode({reinterpret_cast<const std::uint8_t*>(packet.data()), size}, publish),
                    1);
                ++copies;
                messages.emplace(publish.payload);
                // PUBACK with the packet's id, high byte first. QoS 0 gets no answer.
                if (publish.qos == 1)
                    client.send("\x40\2"s + char(publish.id >> 8) + char(publish.id));
                break;
            case kConnect:
                // CONNACK for a new session, accepted. The suffix s keeps the zero bytes, at which
                // a plain C string would end.
                client.send("\x20\2\0\0"s);
                break;
            case kPingreq:
                client.send("\xD0\0"s);
                break;
            default:
                // Set anew by every packet of another type, so it is true only if the last of
                // these was a DISCONNECT.
                was_left_in_order = type_of(packet[0]) == kDisconnect;
        }
        return true;
    }
};

mqtt_config config_of_broker() {
    mqtt_config config{};
    config.remote.family = sock::kInet;
    config.remote.port = sock::swap16(1883);
    config.remote.ipv4 = kGateway;
    config.client_id_length = "id"s.copy(config.client_id, 2);
    config.clean_session = true;
    // Both times are longer than the longest gap, which stays under 120 s.
    config.keep_alive_s = 300;
    config.connect_timeout_s = 300;
    return config;
}

TEST(SlowLink, WhatIsPublishedBeforeADisconnectArrivesAndSoDoLongDatagrams) {
    testing_inet::run([] {
        ASSERT_EQ(mqtt_init(), 0);
        testing_kernel::spawn("mqtt", 50, [] { mqtt_task([] {}); });
        const Socket listener = testing_inet::listening(1883);
        const Socket echo(sock::kInet, sock::kDatagram), asker(sock::kInet, sock::kDatagram);
        ASSERT_EQ(echo.bind({{sock::kInet}, 7}), 0);
        echo.set(sock::kReceiveTimeout, dxi_timeval{1, 0});
        asker.set(sock::kReceiveTimeout, dxi_timeval{30, 0});
        const NarrowNetwork network;
        Broker broker;
        const Task serving([&] { broker.serve(listener.accept()); });

        mqtt_client* client = nullptr;
        ASSERT_EQ(dxi_Net_MQTT_New(&client), 0);
        const mqtt_config config = config_of_broker();
        ASSERT_EQ(dxi_Net_MQTT_Connect(client, &config), 0);
        std::set<std::string> messages;
        for (unsigned i = 0; i < 10; ++i) {
            const std::string message = testing_inet::pattern(60'000, i);
            // QoS 0 and 1 take turns. A message that is not accepted is offered again each second,
            // so all ten go in, though 600,000 bytes need over three minutes on this line even
            // without gaps.
            while (dxi_Net_MQTT_Publish(client, "t", message.data(), message.size(), i % 2, 0) !=
                   0) {
                ASSERT_LT(now_s(), 3600);
                sleep_ms(1000);
            }
            messages.insert(message);
        }
        // Asked for while messages may still be waiting to go out; the checks at the end show
        // whether they got through ahead of the DISCONNECT.
        EXPECT_EQ(dxi_Net_MQTT_Disconnect(client), 0);

        const std::string datagram = testing_inet::pattern(1972);  // with its headers 2,000 bytes
        std::string answer;
        const Task echoing([&] {
            // The timeout of one second on this socket lets the loop look at the answer again when
            // no more datagrams come.
            while (answer != datagram) {
                sock::Endpoint from;
                const std::string asked = echo.receive(0, 4096, &from);
                if (asked == datagram) echo.send_to(from, asked);
            }
        });
        // A lost question or answer costs one try of at most 30 s. A late answer to an earlier try
        // counts too, as all carry the same bytes.
        for (int i = 0; i < 20 && answer != datagram; ++i) {
            EXPECT_EQ(asker.send_to(at(kGateway, 7), datagram), 0);
            answer = asker.receive();
        }
        EXPECT_EQ(answer, datagram);
        while (!serving.done()) {
            ASSERT_LT(now_s(), 7200);
            sleep_ms(1000);
        }
        EXPECT_TRUE(broker.messages == messages);
        EXPECT_EQ(broker.copies, messages.size()) << "each once";
        EXPECT_TRUE(broker.was_left_in_order);
    });
}

TEST(DeadLink, EndsAConnectionAfterFourKeepAlivesHoweverOftenSomethingIsPublished) {
    testing_inet::run([] {
        ASSERT_EQ(mqtt_init(), 0);
        testing_kernel::spawn("mqtt", 50, [] { mqtt_task([] {}); });
        const Socket listener = testing_inet::listening(1883);
        Tap link;
        const auto carry = [&](const Bytes& packet) { link.send(testing_net::reflected(packet)); };
        link.on_packet = carry;
        Broker broker;
        const Task serving([&] {
            const Socket client = listener.accept();
            // No end of the connection can arrive over the dead link, so without this limit the
            // server would wait on.
            client.set(sock::kReceiveTimeout, dxi_timeval{200, 0});
            broker.serve(client);
        });
        // Static, because a lambda that is to become a plain function pointer can't capture a
        // local.
        static int reason;
        mqtt_client* client = nullptr;
        ASSERT_EQ(dxi_Net_MQTT_New(&client), 0);
        dxi_Net_MQTT_Set_Connect_Callback(client, [](mqtt_client*, int now) { reason = now; });
        mqtt_config config = config_of_broker();
        config.keep_alive_s = 20;
        ASSERT_EQ(dxi_Net_MQTT_Connect(client, &config), 0);
        const auto publish_for = [&](double most_s) {
            const double begin = now_s();
            while (reason == 0 && now_s() < begin + most_s) {
                // Something new to send every second: the module's own writes must not pass for a
                // sign of life from the broker. The result doesn't matter here.
                dxi_Net_MQTT_Publish(client, "t", "", 0, 1, 0);
                sleep_ms(1000);
            }
            return now_s() - begin;
        };

        link.on_packet = nullptr;
        publish_for(35);
        link.on_packet = carry;
        // Longer than the 80 s of four keep-alives, so a count that went on from the outage would
        // end the connection in this time.
        publish_for(100);
        EXPECT_EQ(reason, 0) << "after an outage of less than two keep-alives";

        link.on_packet = nullptr;
        // Four keep-alives of 20 s, give or take 5. The limit of 600 s only ends the loop if the
        // loss is never noticed.
        EXPECT_NEAR(publish_for(600), 80, 5);
        EXPECT_EQ(reason, mqtt::kLost);
    });
}

}  // namespace
