// Against a scripted broker, in virtual time.
#include "dataservices/netservice/mqtt/mqtt.h"

#include "core/kernel/module/testing.h"
#include "core/memory/heap.h"
#include "core/memory/reserve.h"
#include "core/services/msg/testing.h"
#include "core/storage/efs/efs.h"
#include "dataservices/netservice/mqtt/engine.h"
#include "dataservices/netservice/regions/regions.h"
#include "dataservices/netservice/ssl/requests/testing.h"
#include "dataservices/netservice/start/testing_mirror.h"
#include "platform/flash/files.h"
#include "platform/testing/mutate/mutate.h"

namespace {

using namespace std::string_literals;
using testing_inet::Socket;
using testing_inet::Task;
using testing_kernel::sleep_ms;
using testing_module::Guest;

// Drives the MQTT client through its public calls and through a module's requests, while the same
// code plays the broker byte by byte over a simulated network. A helper starts the client's task
// and a listener; a client object connects while a second task accepts and answers. The callbacks
// append what they are told to one shared string, which the checks read and empty a round later,
// so the order of events is compared too. Expected packets are written out as MQTT 3.1.1 bytes.
// Later cases fill memory or flash, alter the file of subscriptions, or slow a module's callbacks,
// and check who is still served.
constexpr char kFile[] = "/datatx/mqtt/mqtt_restore_persist";
// Both are CONNACKs: type 0x20, a remaining length of 2, then the session-present flag and the
// return code. They differ in the flag alone. The s suffix is needed because the bytes contain
// zeros, at which a plain literal would be cut off.
const std::string kAccepted = "\x20\2\0\0"s, kResumed = "\x20\2\1\0"s;

// One string for all clients of a test, since the callbacks are plain function pointers and can
// capture nothing. Events of several clients therefore appear in the order in which they were
// told.
std::string g_heard;

// What the callbacks have heard, a round from now.
std::string heard() {
    sleep_ms(600);
    // Emptied with each reading, so the next check sees only what is new. Where an event may take
    // longer than one round, the tests add two calls, which gives it 1.2 seconds.
    return std::exchange(g_heard, "");
}

// Blocking unless the caller sets non_blocking, as all that is not named here stays zero.
mqtt_config config_of(const std::string& id, bool clean = true, std::uint16_t port = 1883) {
    mqtt_config config{};
    config.remote.family = sock::kInet;
    // The port goes in network byte order: 1883 is 0x075B, so the bytes are swapped to 0x5B07.
    config.remote.port = sock::swap16(port);
    config.remote.ipv4 = net::kLoopback;
    // std::string::copy writes no terminator and returns the number of characters that it wrote,
    // which is what the length field needs.
    config.client_id_length = id.copy(config.client_id, id.size());
    config.clean_session = clean;
    config.connect_timeout_s = 5;
    return config;
}

// One client with the broker's end of its connection. It keeps a reference to the listener, which
// has to outlive it. On destruction the client goes first and the broker's socket after it,
// because members are destroyed after the destructor's body; so the client leaves a broker that is
// still there.
class Client {
  public:
    explicit Client(const Socket& listener) : listener_(listener) {
        using std::to_string;
        EXPECT_EQ(dxi_Net_MQTT_New(&client_), 0);
        // The lambdas capture nothing, so that they convert to the function pointers that the
        // calls take. They leave "reason 0;" for a connect and "ack 4;" for a PUBACK, where the
        // number is the MQTT packet type: 5 is a PUBREC and 7 a PUBCOMP.
        dxi_Net_MQTT_Set_Connect_Callback(client_, [](mqtt_client*, int reason) {
            g_heard += "reason " + to_string(reason) + ";";
        });
        dxi_Net_MQTT_Set_Publish_Callback(client_, [](mqtt_client*, int type, int, std::uint32_t) {
            g_heard += "ack " + to_string(type) + ";";
        });
        dxi_Net_MQTT_Set_Subscribe_Callback(client_, [](mqtt_client*, int granted,
                                                        const char* topic, std::uint32_t length,
                                                        int qos, std::uint32_t) {
            // A plus or minus, the filter, then the QoS, without separators: "+a/#1;" is a/#
            // granted with QoS 1, and "-no128;" is "no" refused with the SUBACK code 0x80. Topics
            // come with a length, so the string is built from both.
            g_heard += (granted ? "+" : "-") + std::string(topic, length) + to_string(qos) + ";";
        });
        dxi_Net_MQTT_Set_Message_Callback(
            client_, [](mqtt_client*, int, const char* topic, std::uint32_t topic_length,
                        const char* payload, std::uint32_t length, int, std::uint32_t) {
                g_heard +=
                    std::string(topic, topic_length) + "=" + std::string(payload, length) + ";";
            });
    }
    ~Client() { dxi_Net_MQTT_Destroy(client_); }
    operator mqtt_client*() const { return client_; }

    // A blocking connect returns only when the broker has answered, so another task has to accept
    // and answer meanwhile. It leaves the accepted socket and the CONNECT behind for the checks
    // that follow. It must not be used for a connect that joins an existing connection, since
    // nothing would then arrive to be accepted.
    int connect(const mqtt_config& config, const std::string& answer = kAccepted) {
        const Task serving([&] {
            broker.emplace(listener_.accept());
            greeting = broker->receive();
            // The answer may be longer than a CONNACK: whatever follows it reaches the client
            // before any call made after the connect.
            broker->send(answer);
        });
        return dxi_Net_MQTT_Connect(client_, &config);
    }
    // Takes "reason 0;" out of the shared string, so that the next heard() begins with the test's
    // own events. An ASSERT that fails here leaves this helper, not the test that called it.
    void connect_quietly(const mqtt_config& config = config_of("id")) {
        ASSERT_EQ(connect(config), 0);
        ASSERT_EQ(heard(), "reason 0;");
    }
    void connect_with_keep_alive(std::uint16_t seconds) {
        mqtt_config config = config_of("id");
        config.keep_alive_s = seconds;
        connect_quietly(config);
    }
    // What the broker has got by now.
    std::string sent() const {
        sleep_ms(250);  // a small segment waits for the acknowledgement of the one before
        const std::string bytes = broker->receive(sock::kDoNotWait);
        // With kDoNotWait the socket helper gives "error 6" when there is nothing to read, and an
        // empty string at the end of the stream. Both become empty here, so a test that must tell
        // an open connection from an ended one calls receive() itself.
        return bytes == "error 6" ? "" : bytes;
    }
    // Plays a whole exchange: request, SUBACK with the given code, and the notice. What the broker
    // has not read yet must be fetched beforehand, as the next packet is taken for the SUBSCRIBE.
    std::string subscribe(const char* filter, int qos, char code) const {
        EXPECT_EQ(dxi_Net_MQTT_Subscribe(client_, filter, qos), 0);
        // The packet id stands behind the type and a remaining length of one byte, at offsets 2
        // and 3. That holds for filters short enough to keep the length below 128.
        id = broker->receive().substr(2, 2);
        broker->send("\x90\3" + id + code);
        return heard();
    }
    std::string after(const std::string& from_broker) const {
        broker->send(from_broker);
        return heard();
    }

    // Resetting it closes the broker's side, which is how the tests lose a connection; the next
    // connect() puts a new socket in.
    std::optional<Socket> broker;
    std::string greeting;
    mutable std::string id;  // of the last SUBSCRIBE

  private:
    const Socket& listener_;
    mqtt_client* client_ = nullptr;
};

// Runs inside the simulated kernel. mqtt_task does not return, so it needs a task of its own, and
// mqtt_init comes before it.
void start_task() {
    ASSERT_EQ(mqtt_init(), 0);
    testing_kernel::spawn("mqtt", 50, [] { mqtt_task([] {}); });
    testing_net::settle();
}

void run(const std::function<void(const Socket& listener)>& body) {
    testing_inet::run([&] {
        start_task();
        // The listener is a temporary that lives until the body has returned, so clients declared
        // in the body may refer to it.
        body(testing_inet::listening(1883));
    });
}

// The counterpart of run() for tests with modules. It brings up the module, timer and network
// services itself before the client's task, and hands out no listener, so each body opens those it
// needs.
void run_beside_modules(const std::function<void()>& body) {
    testing_inet::fill_hooks();
    testing_kernel::run([&] {
        testing_module::start({});
        testing_timer::start();
        testing_net::start_stack();
        start_task();
        body();
    });
}

// The cases at the edges: "a/" has a second level, though an empty one, so "a/+" matches it and
// does not match "a". "a/#" takes in its parent "a" but not "ab". A "#" that is not last matches
// nothing, not even the same text. "/a" has two levels, the first of them empty.
TEST(Mqtt, MatchesTopics) {
    constexpr struct {
        const char *filter, *topic;
        bool matches;
    } kCases[] = {
        {"a/+/c", "a/b/c", true}, {"a/+/c", "a/b/d/c", false}, {"a/+", "a/", true},
        {"a/+", "a", false},      {"a/#", "a", true},          {"a/#", "a/", true},
        {"a/#", "a/b/c", true},   {"a/#", "ab", false},        {"#", "x/y", true},
        {"#/a", "#/a", false},    {"a", "a/", false},          {"+/+", "/a", true},
    };
    for (const auto& one : kCases) {
        // The subtraction binds tighter than the shift, so a failure prints the index of its case.
        EXPECT_EQ(mqtt_topic_match(one.filter, one.topic), one.matches) << &one - kCases;
    }
}

// Each answer is tried with a blocking connect, which reports by its result, and with one in the
// background, which reports by the callback. Return codes 1 and 5 arrive as reasons 4 and 8, while
// 6, which MQTT 3.1.1 does not define, arrives as 3, like a malformed or wrong packet.
TEST(Mqtt, TellsHowAConnectEndsAndGivesAllBack) {
    const struct {
        std::string answer;
        int result;
        const char* reason;  // in the background; a refusal also tells a blocking connect
    } cases[] = {
        {kAccepted, 0, "reason 0;"},
        {"\x20\2\0\1"s, -20031, "reason 4;"},
        {"\x20\2\0\5"s, -20031, "reason 8;"},
        {"\x20\2\0\6"s, -20031, "reason 3;"},
        {"\x20\1\0"s, -20029, "reason 3;"},
        {"\xD0\0"s, -20048, "reason 3;"},
        {"\x20"s, -20048, ""},
    };
    run([&](const Socket& listener) {
        std::uint32_t used = 0;
        for (int round = 0; round < 8; ++round) {
            for (const auto& one : cases) {
                mqtt_config config = config_of("id");
                // This client is a temporary and is destroyed at the end of the statement, so the
                // next line also checks that what its callback had to say is not lost with it.
                EXPECT_EQ(Client(listener).connect(config, one.answer), one.result);
                EXPECT_EQ(heard(), one.result == 0 || one.result == -20031 ? one.reason : "");
                config.non_blocking = 1;
                Client client(listener);
                EXPECT_EQ(client.connect(config, one.answer), 0);
                EXPECT_EQ(heard() + heard(), one.reason) << &one - cases;
                // The whole CONNECT: 14 bytes follow the header, namely the name "MQTT" with its
                // length (6), level 4, flags 2 for a clean session, a keep-alive of 0 in two
                // bytes, and "id" with its length (4).
                EXPECT_EQ(client.greeting, "\x10\x0E\0\4MQTT\4\2\0\0\0\2id"s);
            }
            sleep_ms(70000);
            // Measured after the first round, so what is allocated once and kept does not count as
            // lost. The seven rounds after it must add nothing.
            if (round == 0) used = heap::record().used;
        }
        EXPECT_EQ(heap::record().used, used);
        // The one socket left is the listener.
        EXPECT_EQ(testing_inet::live_sockets(), 1u);
        EXPECT_TRUE(testing_net::pools_are_full());

        const Client client(listener);
        mqtt_config nobody = config_of("id", true, 9);
        EXPECT_EQ(dxi_Net_MQTT_Connect(client, &nobody), -20043);
        const testing_net::Tap silent;
        nobody.remote.ipv4 = testing_net::kGateway;
        nobody.non_blocking = 1;
        EXPECT_EQ(dxi_Net_MQTT_Connect(client, &nobody), 0);
        // Ten minutes are far beyond the timeout of 5 seconds. Reading the string once at the end
        // checks both that the reason is 1 and that it was told a single time.
        sleep_ms(600'000);
        EXPECT_EQ(heard(), "reason 1;");
    });
}

// A connection counts its users. The first disconnect takes one away and the broker must see
// nothing of it; the DISCONNECT goes out with the last user. A client that has left gets an error
// for a second disconnect as well as for a publish.
TEST(Mqtt, SharesAConnectionUntilItsLastClientLeaves) {
    run([](const Socket& listener) {
        Client first(listener), second(listener);
        first.connect_quietly();
        const mqtt_config same = config_of("id");
        // Called directly and not through Client::connect, whose serving task would wait for a
        // connection that is not made.
        EXPECT_EQ(dxi_Net_MQTT_Connect(second, &same), 0);
        EXPECT_EQ(heard(), "reason 0;");
        EXPECT_EQ(dxi_Net_MQTT_Disconnect(first), 0);
        EXPECT_EQ(dxi_Net_MQTT_Disconnect(first), -1);
        EXPECT_EQ(dxi_Net_MQTT_Publish(first, "t", "", 0, 0, 0), -20027);
        EXPECT_EQ(first.sent(), "");
        EXPECT_EQ(dxi_Net_MQTT_Disconnect(second), 0);
        EXPECT_EQ(first.broker->receive_all(), "\xE0\0"s);
    });
}

// Address, port and client id are equal here and only the server name differs, which must be
// enough to keep the connections apart. The third client, with the supplier's name, joins that
// connection, and its publish shows which one it got.
TEST(Mqtt, BrokersThatShareAnAddressShareNoConnection) {
    run([](const Socket& listener) {
        const auto at = [](std::string_view name) {
            mqtt_config config = config_of("imei");
            config.tls.server_name = name.data();
            config.tls.server_name_length = name.size();
            return config;
        };
        Client farm(listener), supplier(listener), again(listener);
        farm.connect_quietly(at("farm.test"));
        supplier.connect_quietly(at("supplier.test"));
        const mqtt_config same = at("supplier.test");
        EXPECT_EQ(dxi_Net_MQTT_Connect(again, &same), 0);
        EXPECT_EQ(dxi_Net_MQTT_Publish(again, "t", "x", 1, 0, 0), 0);
        EXPECT_EQ(supplier.sent(), "\x30\4\0\1tx"s);
        EXPECT_EQ(farm.sent(), "");
    });
}

// The connect runs in a task of its own, and the broker holds its CONNACK back until the
// disconnect has returned. That late acceptance must not turn the connect into a success.
TEST(Mqtt, ADisconnectEndsAlsoAConnectThatIsUnderWay) {
    run([](const Socket& listener) {
        Client client(listener);
        const mqtt_config config = config_of("id");
        int result = 0;
        {
            const Task connecting([&] { result = dxi_Net_MQTT_Connect(client, &config); });
            client.broker.emplace(listener.accept());
            EXPECT_NE(client.broker->receive(), "");
            EXPECT_EQ(dxi_Net_MQTT_Disconnect(client), 0);
            client.broker->send(kAccepted);
        }
        // Read after the block has ended, and with it the task that writes the result.
        EXPECT_EQ(result, -1);
        EXPECT_EQ(client.broker->receive_all(), "\xE0\0"s);
        EXPECT_EQ(dxi_Net_MQTT_Publish(client, "t", "", 0, 0, 0), -20027);
    });
}

// Follows a QoS 1 and a QoS 2 message through repeats, two losses and their acknowledgements. The
// session is not a clean one, so what is unfinished outlives the connection.
TEST(Mqtt, RepeatsAPublishThreeTimesAndAgainAfterALoss) {
    run([](const Socket& listener) {
        Client client(listener);
        client.connect_quietly(config_of("id", false));
        static auto numbers = net::hooks.random;
        // With the low 16 bits cleared the packet ids count from 1, so whole packets can be
        // compared. The former source is kept in a static, because a lambda that captures could
        // not become the hook's function pointer.
        net::hooks.random = []() -> std::uint32_t { return numbers() << 16; };
        std::uint16_t id = 0;
        ASSERT_EQ(dxi_Net_MQTT_Publish_Get_Msg_Id(client, "t", "x", 1, 1, 0, &id), 0);
        EXPECT_EQ(id, 1);
        EXPECT_EQ(client.broker->receive(), "\x32\6\0\1t\0\1x"s);
        for (int i = 0; i < 3; ++i) {
            const double start = testing_inet::now_s();
            // 0x3A is 0x32 with the DUP bit, 0x08. Each repeat comes about 5.25 seconds after the
            // packet before it, and after the third there is silence for a minute.
            EXPECT_EQ(client.broker->receive(), "\x3A\6\0\1t\0\1x"s);
            EXPECT_NEAR(testing_inet::now_s() - start, 5.25, 0.3);
        }
        sleep_ms(60000);
        EXPECT_EQ(client.sent(), "");

        ASSERT_EQ(dxi_Net_MQTT_Publish(client, "t", "y", 1, 2, 1), 0);
        EXPECT_EQ(client.sent(), "\x35\6\0\1t\0\2y"s);
        // Both messages must go out again, oldest first and with DUP, whether the broker denies
        // the session or resumes it. The second becomes 0x3D: QoS 2, retain and DUP.
        for (const std::string& answer : {kAccepted, kResumed}) {
            client.broker.reset();
            EXPECT_EQ(heard() + heard(), "reason 3;");
            ASSERT_EQ(client.connect(config_of("id", false), answer), 0);
            EXPECT_EQ(heard(), "reason 0;");
            EXPECT_EQ(client.sent(), "\x3A\6\0\1t\0\1x\x3D\6\0\1t\0\2y"s);
        }
        // The answers come out of order and the PUBACK twice. The second PUBACK matches nothing
        // any more and must not be told.
        EXPECT_EQ(client.after("\x50\2\0\2\x40\2\0\1\x40\2\0\1"s), "ack 5;ack 4;");
        EXPECT_EQ(client.sent(), "\x62\2\0\2"s);
        EXPECT_EQ(client.after("\x70\2\0\2"s), "ack 7;");
        EXPECT_EQ(dxi_Net_MQTT_Disconnect(client), 0);
        EXPECT_EQ(client.sent(), "\xE0\0"s);
    });
}

// The broker ends each connection on which it gets the bytes. What it gets on the fifth.
std::string sent_after_four_losses(Client& client, const std::string& bytes,
                                   const std::string& connack) {
    // The first pass reads the connection that the caller has opened, so four passes cover the
    // first to the fourth, and the value returned is from the fifth. The packet in question must
    // have been sent again on each of the four.
    for (int losses = 0; losses < 4; ++losses) {
        EXPECT_NE(client.sent().find(bytes), std::string::npos);
        client.broker.reset();
        EXPECT_EQ(heard() + heard(), "reason 3;");
        EXPECT_EQ(client.connect(config_of("id", false), connack), 0);
        EXPECT_EQ(heard(), "reason 0;");
    }
    return client.sent();
}

// What is repeated is the PUBREL of a half-finished exchange. After four connections that ended
// without its PUBCOMP it must be dropped, or the client could not get past this broker.
TEST(Mqtt, OutlivesABrokerThatEndsConnectionsForAnExchangeItHasForgotten) {
    run([](const Socket& listener) {
        Client client(listener);
        client.connect_quietly(config_of("id", false));
        ASSERT_EQ(dxi_Net_MQTT_Publish(client, "t", "x", 1, 2, 0), 0);
        // In a PUBLISH to the topic "t" the id stands at offset 5: type, length, two bytes of
        // topic length, the topic.
        const std::string id = client.sent().substr(5, 2);
        EXPECT_EQ(client.after("\x50\2"s + id), "ack 5;");
        EXPECT_EQ(sent_after_four_losses(client, "\x62\2"s + id, kResumed), "");
    });
}

// Both messages are unanswered on all the connections, yet the one that the broker objects to must
// be gone from the fifth, and the other still be there with its old id and DUP. The comparison
// covers all that the fifth connection gets.
TEST(Mqtt, OutlivesABrokerThatEndsConnectionsForAMessageAndLosesNoOther) {
    run([](const Socket& listener) {
        Client client(listener);
        client.connect_quietly(config_of("id", false));
        ASSERT_EQ(dxi_Net_MQTT_Publish(client, "forbidden", "x", 1, 1, 0), 0);
        std::uint16_t id = 0;
        ASSERT_EQ(dxi_Net_MQTT_Publish_Get_Msg_Id(client, "t", "x", 1, 1, 0, &id), 0);
        EXPECT_EQ(sent_after_four_losses(client, "forbidden", kAccepted),
                  "\x3A\6\0\1t"s + char(id >> 8) + char(id) + "x");
    });
}

TEST(Mqtt, ASecondAcknowledgementEndsNoOtherMessage) {
    run([](const Socket& listener) {
        Client client(listener);
        client.connect_quietly();
        // From a constant source, an id drawn anew for the second message would be the same as the
        // first's, and the late PUBACK would then end the wrong message.
        net::hooks.random = []() -> std::uint32_t { return 7; };
        std::uint16_t id = 0;
        ASSERT_EQ(dxi_Net_MQTT_Publish_Get_Msg_Id(client, "t", "x", 1, 1, 0, &id), 0);
        const std::string acknowledgement = "\x40\2"s + char(id >> 8) + char(id);
        EXPECT_EQ(client.after(acknowledgement), "ack 4;");
        ASSERT_EQ(dxi_Net_MQTT_Publish(client, "t", "y", 1, 1, 0), 0);
        EXPECT_EQ(client.after(acknowledgement), "");
    });
}

// Thirteen are accepted but ten leave. A PUBREC does not make room, as its exchange goes on with
// the PUBREL; the PUBCOMP does, and lets the eleventh out. Messages of QoS 1 are not held back by
// this limit.
TEST(Mqtt, NoMoreThanTenMessagesOfQos2AreUnfinished) {
    run([](const Socket& listener) {
        Client client(listener);
        client.connect_quietly();
        std::uint16_t first = 0, unused;
        for (int i = 0; i < 13; ++i) {
            ASSERT_EQ(dxi_Net_MQTT_Publish_Get_Msg_Id(client, "t", "x", 1, 2, 0,
                                                      i == 0 ? &first : &unused),
                      0);
        }
        // Sizes on the wire: a publish of "x" to "t" has a 2-byte header, 3 bytes of topic, 2 of
        // id and 1 of payload, which makes 8.
        constexpr std::size_t kPublish = 8, kPubrel = 4, kDisconnect = 2;
        EXPECT_EQ((client.sent() + client.sent()).size(), 10 * kPublish);
        ASSERT_EQ(dxi_Net_MQTT_Publish(client, "t", "x", 1, 1, 0), 0);
        EXPECT_EQ(client.sent().size(), kPublish) << "of QoS 1";
        const std::string id{char(first >> 8), char(first)};
        EXPECT_EQ(client.after("\x50\2" + id), "ack 5;");
        EXPECT_EQ(client.sent().size(), kPubrel);
        EXPECT_EQ(client.after("\x70\2" + id), "ack 7;");
        EXPECT_EQ(client.sent().size(), kPublish);
        EXPECT_EQ(dxi_Net_MQTT_Disconnect(client), 0);
        // Of the thirteen, ten left at first and one after the PUBCOMP. The disconnect must still
        // send the two that waited, ahead of its own packet.
        EXPECT_EQ(client.sent().size(), 2 * kPublish + kDisconnect);
    });
}

// A PUBACK in place of the PUBREC ends the exchange. Twenty seconds without a repeat show that
// nothing still waits for an answer.
TEST(Mqtt, ABrokerMayTakeAMessageOfQos2AsOneOfQos1) {
    run([](const Socket& listener) {
        Client client(listener);
        client.connect_quietly();
        std::uint16_t id = 0;
        ASSERT_EQ(dxi_Net_MQTT_Publish_Get_Msg_Id(client, "t", "x", 1, 2, 0, &id), 0);
        EXPECT_EQ(client.sent().size(), 8u);
        EXPECT_EQ(client.after("\x40\2"s + char(id >> 8) + char(id)), "ack 4;");
        sleep_ms(20000);
        EXPECT_EQ(client.sent(), "");
    });
}

TEST(Mqtt, KeepsPacketsWholeForASlowBrokerAndBoundsWhatWaits) {
    run([](const Socket& listener) {
        // The remaining lengths include 3 bytes of topic. 16381 + 3 is 16384, the smallest that
        // needs three length bytes: 0 + 0 + 1 * 16384. 60003 is 99 + 84 * 128 + 3 * 16384, hence
        // E3 D4 03.
        for (const auto& [size, length] :
             {std::pair(16381, "\x80\x80\1"s), {60'000, "\xE3\xD4\3"s}}) {
            Client client(listener);
            client.connect_quietly();
            const std::string payload = testing_inet::pattern(size);
            std::string expected;
            // The broker does not read, so messages pile up until one is refused. The expected
            // text grows only with those accepted, and its size at the end shows the bound.
            while (dxi_Net_MQTT_Publish(client, "t", payload.data(), payload.size(), 0, 0) == 0) {
                expected += '\x30' + length + "\0\1t"s + payload;
            }
            EXPECT_LT(expected.size(), 400'000u);
            // The PUBLISH of QoS 1 is for a topic that nobody has subscribed, so it is not heard,
            // but its PUBACK must still find room behind the queue.
            EXPECT_EQ(client.after("\x32\5\0\1t\0\7"s) + heard(), "") << "a message is no loss";
            EXPECT_EQ(dxi_Net_MQTT_Disconnect(client), 0);
            // Nothing cut or mixed: all accepted messages, then the PUBACK, then the DISCONNECT.
            // The comparison is made outside the macro, so a failure does not print hundreds of
            // kilobytes.
            EXPECT_TRUE(client.broker->receive_all() == expected + "\x40\2\0\7\xE0\0"s) << size;
        }
    });
}

// With a keep-alive of 10 seconds the first of three pings is answered and the other two are not.
// The client must hold out through the following 9 seconds and have given up soon after.
TEST(Mqtt, GivesUpAfterTwoUnansweredPings) {
    run([](const Socket& listener) {
        Client client(listener);
        client.connect_with_keep_alive(10);
        for (int ping = 0; ping < 3; ++ping) {
            EXPECT_EQ(client.broker->receive(), "\xC0\0"s);
            if (ping == 0) client.broker->send("\xD0\0"s);
        }
        sleep_ms(9000);
        EXPECT_EQ(heard(), "");
        sleep_ms(5000);
        EXPECT_EQ(heard() + client.sent(), "reason 3;");
        // Asked of the socket directly, as sent() would give the same for an open connection
        // without data.
        EXPECT_EQ(client.broker->receive(sock::kDoNotWait), "") << "it keeps the socket";
    });
}

// Opens a listener of its own, since it has to be closed before the second connect for that one to
// be refused. The number of sockets is taken after the loss and must be the same after the
// failure.
TEST(Mqtt, AConnectThatFailsBehindALossKeepsNoSocket) {
    run([](const Socket&) {
        Socket listener = testing_inet::listening(1884);
        const mqtt_config config = config_of("id", true, 1884);
        Client client(listener);
        client.connect_quietly(config);
        client.broker.reset();
        listener.close();
        EXPECT_EQ(heard() + heard(), "reason 3;");
        const unsigned before = testing_inet::live_sockets();
        EXPECT_EQ(dxi_Net_MQTT_Connect(client, &config), -20043);
        EXPECT_EQ(testing_inet::live_sockets(), before);
    });
}

// In 40 seconds the broker takes at most 48,000 of the 100,000 bytes and sends nothing back. As
// long as it takes bytes the client must not give it up, although the keep-alive is 10 seconds.
// Once it has read all and still answers nothing, the client must.
TEST(Mqtt, GivesUpABrokerThatSaysNothingToAllThatIsPublished) {
    run([](const Socket& listener) {
        Client client(listener);
        client.connect_with_keep_alive(10);
        const std::string large = testing_inet::pattern(100'000);
        EXPECT_EQ(dxi_Net_MQTT_Publish(client, "t", large.data(), large.size(), 0, 0), 0);
        for (int i = 0; i < 40; ++i) {
            client.broker->receive(sock::kDoNotWait, 1200);
            sleep_ms(1000);
        }
        EXPECT_EQ(heard(), "") << "it has not read all of it yet";
        EXPECT_NE(client.broker->receive(), "");
        for (int i = 0; i < 10; ++i) {
            client.sent();
            // The result is left alone, because the connection ends somewhere within these rounds
            // and publishes fail from then on.
            dxi_Net_MQTT_Publish(client, "t", "", 0, 0, 0);
            sleep_ms(4000);
        }
        EXPECT_EQ(heard(), "reason 3;");
    });
}

// A round lasts 50.5 seconds: less than the keep-alive of 60, so the publishes alone would satisfy
// the broker. Pings must come all the same, to learn whether it is still there, and they come
// within two seconds of a publish; at the start of a round there is none.
TEST(Mqtt, PingsABrokerThatSaysNothingRightBehindAPublish) {
    run([](const Socket& listener) {
        Client client(listener);
        client.connect_with_keep_alive(60);
        int pings = 0;
        for (int i = 0; i < 12; ++i) {
            EXPECT_EQ(client.sent(), "") << i;
            EXPECT_EQ(dxi_Net_MQTT_Publish(client, "t", "", 0, 0, 0), 0);
            sleep_ms(2000);
            if (client.sent().ends_with("\xC0\0"s)) {
                client.broker->send("\xD0\0"s);
                ++pings;
            }
            sleep_ms(48'000);
        }
        EXPECT_EQ(pings, 5);
    });
}

// The broker sends a message of 12 characters, one every 5 seconds, so for a minute it cannot
// answer a ping: the PINGRESP would land inside the message. The bytes that arrive must count as a
// sign of life.
TEST(Mqtt, WaitsForTheAnswerToAPingBehindALongMessage) {
    run([](const Socket& listener) {
        Client client(listener);
        client.connect_with_keep_alive(10);
        client.subscribe("t", 0, 0);
        // Remaining length 15: 3 bytes of topic and the 12 of payload that follow one by one.
        const std::string beginning = "\x30\x0F\0\1t"s;
        client.broker->send(beginning);
        for (int i = 0; i < 12; ++i) {
            sleep_ms(5000);
            client.broker->send("x");
        }
        EXPECT_EQ(heard(), "t=xxxxxxxxxxxx;");
        // After the PINGRESP a second message begins and stops. Now no bytes arrive to excuse the
        // missing answer, and the connection has to end.
        client.broker->send("\xD0\0"s + beginning);
        sleep_ms(35'000);
        EXPECT_EQ(heard(), "reason 3;") << "no more of it came";
    });
}

TEST(Mqtt, SubscribesAndDeliversEachMessageOnce) {
    run([](const Socket& listener) {
        Client client(listener);
        client.connect_quietly();
        EXPECT_EQ(client.subscribe("a/#", 1, 1), "+a/#1;");
        // Twice, because a refused filter must leave nothing behind that would hinder the next
        // attempt.
        for (int i = 0; i < 2; ++i) EXPECT_EQ(client.subscribe("no", 0, '\x80'), "-no128;");
        // The same filter with the same QoS is an error, with a lower one it is answered at once
        // without a packet and with the QoS already granted, and with a higher one it is sent to
        // the broker again.
        EXPECT_EQ(dxi_Net_MQTT_Subscribe(client, "a/#", 1), -20049);
        EXPECT_EQ(dxi_Net_MQTT_Subscribe(client, "a/#", 0), 0);
        EXPECT_EQ(heard() + client.sent(), "+a/#1;");
        EXPECT_EQ(client.subscribe("a/#", 2, 2), "+a/#2;");

        // Four packets, the last cut after five of its eight bytes: a message of QoS 2, its
        // repeat, one for the refused filter, and the start of a message with id 8. Only the first
        // may be heard. The next write brings the rest, and the PUBREL for id 7.
        EXPECT_EQ(client.after("\x34\6\0\1a\0\7x\x3C\6\0\1a\0\7x\x30\4\0\2no\x32\6\0\1a"s), "a=x;");
        EXPECT_EQ(client.after("\0\x08y\x62\2\0\7"s), "a=y;");
        // The repeat is not delivered but is answered, so there are two PUBRECs; then the PUBACK
        // for 8 and the PUBCOMP for 7.
        EXPECT_EQ(client.sent(), "\x50\2\0\7\x50\2\0\7\x40\2\0\x08\x70\2\0\7"s);

        for (const char* filter : {"1", "2", "3", "4", "5", "6", "7", "8"})
            client.subscribe(filter, 0, 0);
        EXPECT_EQ(dxi_Net_MQTT_Subscribe(client, "9", 0), -20026);
        EXPECT_EQ(dxi_Net_MQTT_Unsubscribe(client, "9"), -20046);
        EXPECT_EQ(dxi_Net_MQTT_Unsubscribe(client, "a/#"), 0);
        EXPECT_TRUE(client.sent().ends_with("\0\3a/#"s));
        // No UNSUBACK has come, yet "a" is no longer delivered, while the filter "8" goes on
        // working.
        EXPECT_EQ(client.after("\x30\3\0\1a\x30\3\0\1"s + "8"), "8=;");
        EXPECT_EQ(dxi_Net_MQTT_Subscribe(client, "a", 0), 0);
        // A broker may send matching messages ahead of its SUBACK, and they belong to the new
        // subscription.
        EXPECT_EQ(client.after("\x30\3\0\1a"s), "a=;") << "before the SUBACK";
    });
}

// No PUBREL comes for any of the 101 messages, so their exchanges stay open. Id 1 with another
// text and no DUP is then a new message, while the newest, id 101 or 0x65, is still known as a
// repeat.
TEST(Mqtt, AnExchangeThatABrokerNeverEndsCostsNoLaterMessage) {
    run([](const Socket& listener) {
        Client client(listener);
        client.connect_quietly();
        client.subscribe("t", 2, 2);
        std::string burst;
        for (char id = 1; id <= 101; ++id) burst += "\x34\6\0\1t\0"s + id + "a";
        EXPECT_EQ(client.after(burst).size(), 101 * 4u);
        // The literal is split before the "a", which would otherwise be read as another digit of
        // the hexadecimal escape.
        EXPECT_EQ(client.after("\x34\6\0\1t\0\1b\x3C\6\0\1t\0\x65"s + "a"), "t=b;");
    });
}

// With both options set, a message for a topic without a subscription is handed out, and what
// arrives as the payload is the whole packet, header included.
TEST(Mqtt, HandsOutWholePacketsAndStrangersOnRequest) {
    run([](const Socket& listener) {
        Client client(listener);
        const std::uint32_t on = 1;
        dxi_Net_MQTT_Allow_Unsubscribed_Publish(client);
        dxi_Net_MQTT_Set_Extended_Config_Option(client, mqtt::kRawPublish, &on);
        client.connect_quietly();
        client.subscribe("a", 0, 0);
        const std::string packet = "\x33\6\0\1b\0\7x"s;
        EXPECT_EQ(client.after(packet), "b=" + packet + ";");
        mqtt_text topic;
        mqtt_publish_fields fields;
        ASSERT_EQ(dxi_Net_MQTT_Decode_Publish(client, packet.data(), 8, &topic, &fields), 0);
        // The decoded texts point into the caller's packet and are no copies, so they last as long
        // as it does. The topic begins behind the header and its length, at 4; the payload behind
        // the id, at 7.
        EXPECT_TRUE(topic.data == &packet[4] && fields.payload.data == &packet[7]);
        EXPECT_TRUE(fields.retain && fields.id == 7 && fields.remaining_length == 6);
    });
}

// In turn: a PUBACK with the largest length there is, a length that goes on past four bytes, a
// second CONNACK, QoS 3, a packet id of 0, a topic longer than its packet, and a SUBACK with two
// codes for one filter. Each must end the connection with reason 3, and the same client must be
// able to connect again.
TEST(Mqtt, EndsAConnectionOnWhatNoBrokerMaySend) {
    run([](const Socket& listener) {
        Client client(listener);
        for (const std::string& bad :
             {"\x40\xFF\xFF\xFF\x7F"s, "\x30\x80\x80\x80\x80"s, kAccepted, "\x36\5\0\1a\0\1"s,
              "\x32\5\0\1a\0\0"s, "\x30\2\0\5"s, "two"s}) {
            client.connect_quietly();
            ASSERT_EQ(dxi_Net_MQTT_Subscribe(client, "a", 0), 0);
            // Built from the id of the SUBSCRIBE just sent, so it is the number of codes that is
            // wrong, not the id.
            const std::string two_codes = "\x90\4" + client.sent().substr(2, 2) + "\0\0"s;
            EXPECT_EQ(client.after(bad == "two" ? two_codes : bad) + heard(), "reason 3;");
        }
        client.connect_quietly();
        client.broker.reset();
        EXPECT_EQ(heard(), "reason 3;");
    });
}

// The large message is not delivered, but the small one behind it is. With QoS 1 or 2 the large
// one must also be answered, or the broker would go on repeating it.
TEST(Mqtt, AMessageThatIsTooLargeHoldsUpNoOther) {
    run([](const Socket& listener) {
        Client client(listener);
        client.connect_quietly();
        client.subscribe("t", 2, 2);
        const std::string payload(16 << 14, 'x');  // 256 KB
        for (const auto& [first, answer] :
             {std::pair('\x30', ""s), {'\x32', "\x40\2\0\7"s}, {'\x34', "\x50\2\0\7"s}}) {
            const std::string id = first == '\x30' ? "" : "\0\7"s;
            const char low = static_cast<char>(3 + id.size());
            const Task sending([&, first] {
                // The remaining length is low + 0 * 128 + 16 * 16384. That is the payload of
                // 262,144 plus 3 bytes of topic, and 2 more for the id where there is one.
                client.broker->send(first + std::string{char(0x80 | low), '\x80', '\x10'} +
                                    "\0\1t"s + id + payload + "\x30\4\0\1ty"s);
            });
            while (!sending.done()) sleep_ms(100);
            EXPECT_EQ(heard(), "t=y;");
            EXPECT_EQ(client.sent(), answer);
        }
    });
}

TEST(Mqtt, ALongMessageArrivesUnlessItTakesMoreThanHalfOfTheFirmwaresReserve) {
    run([](const Socket& listener) {
        Client client(listener);
        client.connect_quietly();
        ASSERT_EQ(client.subscribe("t", 0, 0), "+t0;");
        // Counts the overhead of the blocks too, so it is what can still be handed out. The fill
        // below goes in steps of 50,000 until no more than the wanted rest is left.
        const auto left = [] { return heap::record().usable - heap::record().used_with_overhead; };
        std::vector<heap::Ptr<void>> of_modules;
        const auto fill = [&](std::size_t rest) {
            while (left() > rest) of_modules.emplace_back(heap::malloc(50'000));
        };
        fill(heap::kReserve);
        const std::string text(7997, 'x');
        // The length C0 3E is 64 + 62 * 128 = 8000: 3 bytes of topic and 7997 of text. It arrives
        // although modules have left no more than the reserve.
        EXPECT_EQ(client.after("\x30\xC0\x3E\0\1t"s + text), "t=" + text + ";");
        fill(heap::kReserve / 2 + 100'000);
        EXPECT_EQ(client.after("\x30\4\0\1tx"s), "t=x;");
        // FF FF 0F announces 127 + 127 * 128 + 15 * 16384 = 262,143 bytes. At most 100,000 are
        // left above half of the reserve, so the connection ends on the announcement, before any
        // of the payload has come.
        EXPECT_EQ(client.after("\x30\xFF\xFF\x0F\0\1t"s), "reason 3;");
        EXPECT_GT(left(), heap::kReserve / 2);
    });
}

// Takes blocks of 1000 until malloc_data gives none. They are freed with the vector, so the caller
// has to keep it for as long as memory is to stay full.
std::vector<heap::Ptr<void>> fill_memory() {
    heap::keep_reserve([] { return true; });
    std::vector<heap::Ptr<void>> of_modules;
    while (void* block = heap::malloc_data(1000)) of_modules.emplace_back(block);
    return of_modules;
}

// Two messages find room and the third is refused as a whole, without a byte of it on the wire.
// The PUBACK for the first gives its room back, and the next publish succeeds.
TEST(Mqtt, WhereModulesHaveFilledTheMemoryAMessageIsSentOrRefused) {
    run([](const Socket& listener) {
        Client client(listener);
        client.connect_quietly();
        const auto of_modules = fill_memory();
        const std::string text(2000, 'x');
        const auto publish = [&] {
            return dxi_Net_MQTT_Publish(client, "t", text.data(), text.size(), 1, 0);
        };
        EXPECT_EQ(publish(), 0);
        EXPECT_EQ(publish(), 0);
        const std::string sent = client.sent();
        EXPECT_EQ(sent.size(), 2 * (text.size() + 8));
        EXPECT_LT(publish(), 0);
        EXPECT_EQ(client.sent(), "");
        // These packets have two length bytes, as 2005 is above 127, so the id is at offset 6 and
        // not at 5.
        EXPECT_EQ(client.after("\x40\2" + sent.substr(6, 2)), "ack 4;");
        EXPECT_EQ(publish(), 0);
    });
}

// The three messages were accepted while there was memory. Sending them again after the loss must
// not depend on new blocks of their size.
TEST(Mqtt, WhereModulesHaveFilledTheMemoryALossCostsNoMessage) {
    run([](const Socket& listener) {
        Client client(listener);
        client.connect_quietly(config_of("id", false));
        const std::string text(5000, 'x');
        for (int i = 0; i < 3; ++i) {
            ASSERT_EQ(dxi_Net_MQTT_Publish(client, "t", text.data(), text.size(), 1, 0), 0);
        }
        const auto of_modules = fill_memory();
        client.broker.reset();
        EXPECT_EQ(heard() + heard(), "reason 3;");
        ASSERT_EQ(client.connect(config_of("id", false), kResumed), 0);
        EXPECT_EQ(heard(), "reason 0;");
        std::string again;
        // Read in several goes, because 15,024 bytes need not be there after a single 250
        // milliseconds.
        for (int i = 0; i < 9; ++i) again += client.sent();
        EXPECT_EQ(again.size(), 3 * (text.size() + 8));
    });
}

TEST(Mqtt, WhereModulesHaveFilledTheMemoryWhatABrokerHasKeptArrives) {
    run([](const Socket& listener) {
        // Filled before the first client is made, so both connects, the subscription, its
        // restoring from the file and the arriving message all have to manage without the memory
        // that modules use.
        const auto of_modules = fill_memory();
        {
            Client client(listener);
            client.connect_quietly(config_of("id", false));
            EXPECT_EQ(client.subscribe("t", 1, 1), "+t1;");
        }
        Client client(listener);
        ASSERT_EQ(client.connect(config_of("id", false), kResumed), 0);
        EXPECT_EQ(heard(), "+t1;reason 0;");
        EXPECT_EQ(client.after("\x32\6\0\1t\0\1x"s), "t=x;");
    });
}

// Also pins the layout of the file, so that records already stored stay readable. One id is the
// beginning of the other, which shows a comparison that stops too early.
TEST(Mqtt, KeepsTheSubscriptionsOfEachIdInAFile) {
    run([](const Socket& listener) {
        // The client is a temporary, so each call is a whole life: connect, then leave. What it
        // hears ahead of "reason 0;" comes from the file.
        const auto reconnect = [&](const char* id, const std::string& answer) {
            EXPECT_EQ(Client(listener).connect(config_of(id, false), answer), 0);
            return heard();
        };
        std::string packet_id;
        for (const char* id : {"dev1", "dev10"}) {
            Client client(listener);
            client.connect_quietly(config_of(id, false));
            client.subscribe(id, 2, 1);
            if (packet_id.empty()) packet_id = client.id;
        }
        // One record of 20,136 bytes for each of the two ids.
        std::string file(2 * 20136, 0);
        ASSERT_EQ(efs_get(kFile, file.data(), file.size()), std::ssize(file));
        // The id fills the first 128 bytes, padded with zeros. The packet id of the SUBSCRIBE,
        // which differs from run to run and is thus taken from the packet, stands at offset 150,
        // and the filter with its length follows from 152.
        EXPECT_EQ(file.substr(0, 188),
                  "dev1" + std::string(124, 0) +
                      "\1\0\0\0\xCB\x33\1\0\0\0\0\0\0\0\0\x34\0\0\0\1\0\0"s + packet_id +
                      "\0\0\0\4dev1\0\0\0\0\0\0\0\2\0\0\0\1\0\0\0\1\0\0\0\0\0\0\0\0\0\0\0\3"s);
        EXPECT_EQ(reconnect("dev1", kResumed), "+dev11;reason 0;");
        // "-dev101;" is the filter dev10, lost, with its QoS 1. As the broker denied the session,
        // the record is given up too, and the next connect restores nothing although the broker
        // resumes.
        EXPECT_EQ(reconnect("dev10", kAccepted), "-dev101;reason 0;");
        EXPECT_EQ(reconnect("dev10", kResumed), "reason 0;");

        // Spoils each byte behind the id in turn, from 128 to 187, in a file cut to 30,000 bytes.
        // Whatever is restored or left out, the connect must succeed.
        for (std::size_t at = 128; at < 188; ++at) {
            std::string altered = file.substr(0, 30000);
            altered[at] = '\xFF';
            ASSERT_EQ(
                efs_put(kFile, altered.data(), altered.size(), kEfsCreate | kEfsTruncate, 0644), 0);
            EXPECT_TRUE(reconnect("dev1", kResumed).ends_with("reason 0;"));
        }
        // In the file written last, the second record has just its first 9,864 bytes. Such a
        // beginning restores nothing.
        EXPECT_EQ(reconnect("dev10", kResumed), "reason 0;");
    });
}

// Old files do not tell the broker.
TEST(Mqtt, KeepsTheSubscriptionsOfABrokerFromAnother) {
    run([](const Socket& listener) {
        const Socket other = testing_inet::listening(1885);
        {
            Client client(listener);
            client.connect_quietly(config_of("imei", false));
            EXPECT_EQ(client.subscribe("t", 0, 0), "+t0;");
        }
        // The middle one of these connects keeps its session, the others are clean. It hears
        // "-t0;", as the filter is known from the first broker and this one denies the session.
        // None of the three may touch what the first broker's record holds, which is checked
        // below.
        for (int i = 0; i < 3; ++i) {
            Client client(other);
            ASSERT_EQ(client.connect(config_of("imei", i != 1, 1885)), 0);
            EXPECT_EQ(heard(), i == 1 ? "-t0;reason 0;" : "reason 0;") << "it may have moved";
            if (i == 1) client.subscribe("u", 0, 0);
        }
        Client client(listener);
        EXPECT_EQ(client.connect(config_of("imei", false), kResumed), 0);
        EXPECT_EQ(heard(), "+t0;reason 0;");
        efs_stat_buf status{};
        ASSERT_EQ(efs_stat(kFile, &status), 0);
        EXPECT_EQ(status.size, 2 * 20136u);

        client.connect_quietly(config_of("new", false, 1883));
        client.subscribe("v", 0, 0);
        ASSERT_EQ(efs_stat(kFile, &status), 0);
        // The last clean connect has emptied the second broker's record, so the new id takes its
        // place and the file does not grow.
        EXPECT_EQ(status.size, 2 * 20136u) << "the other broker's has no subscriptions any more";
    });
}

// As of an application that draws a new one at each start.
TEST(Mqtt, IdsThatAreUsedOnceDoNotFillTheFlash) {
    run([](const Socket& listener) {
        const auto subscribe = [&](const char* id) {
            Client client(listener);
            client.connect_quietly(config_of(id, false));
            client.subscribe(id, 0, 0);
        };
        const auto expect_resumed = [&](const std::string& id) {
            Client client(listener);
            ASSERT_EQ(client.connect(config_of(id.c_str(), false), kResumed), 0);
            EXPECT_EQ(heard(), "+" + id + "0;reason 0;");
        };
        subscribe("lasting");
        constexpr std::size_t kRecords = 100, kSize = 20136;
        std::string file(kRecords * kSize, 0);
        ASSERT_EQ(efs_get(kFile, file.data(), kSize), int{kSize});
        // Makes a file of 100 records out of one real one: 99 copies of nothing but an id, i101 to
        // i199, and two bytes behind it, the second of which differs from record to record.
        for (std::size_t i = 1; i < kRecords; ++i) {
            file.replace(i * kSize, 4, "i" + std::to_string(100 + i));
            file[i * kSize + 128] = 1;
            file[i * kSize + 134] = static_cast<char>(1 + i);
        }
        ASSERT_EQ(efs_put(kFile, file.data(), file.size(), kEfsTruncate, 0644), 0);
        // Resumed once before the newcomers arrive. They have to take the places of other records:
        // all three ids are restored afterwards, and the file has kept its size.
        expect_resumed("lasting");
        subscribe("new1");
        subscribe("new2");
        for (const char* id : {"lasting", "new1", "new2"}) expect_resumed(id);
        efs_stat_buf status{};
        ASSERT_EQ(efs_stat(kFile, &status), 0);
        EXPECT_EQ(status.size, file.size());
    });
}

// A restored subscription is known but not confirmed in this run, so the same filter and QoS go to
// the broker once more and are not refused as a duplicate. Messages are delivered meanwhile. After
// the SUBACK, a further request is a duplicate again.
TEST(Mqtt, WhatIsRestoredIsSubscribedAgainForWhoeverAsks) {
    run([](const Socket& listener) {
        {
            Client client(listener);
            client.connect_quietly(config_of("id", false));
            EXPECT_EQ(client.subscribe("t", 1, 1), "+t1;");
        }
        Client client(listener);
        ASSERT_EQ(client.connect(config_of("id", false), kResumed), 0);
        EXPECT_EQ(heard(), "+t1;reason 0;");
        ASSERT_EQ(dxi_Net_MQTT_Subscribe(client, "t", 1), 0);
        const std::string id = client.broker->receive().substr(2, 2);
        EXPECT_EQ(client.after("\x30\4\0\1tx"s), "t=x;") << "which the broker has kept";
        EXPECT_EQ(client.after("\x90\3" + id + '\1'), "+t1;");
        EXPECT_EQ(dxi_Net_MQTT_Subscribe(client, "t", 1), -20049);
    });
}

TEST(Mqtt, WhatABrokerHasKeptArrivesThoughItsSubackWasLost) {
    run([](const Socket& listener) {
        Client client(listener);
        client.connect_quietly(config_of("id", false));
        EXPECT_EQ(dxi_Net_MQTT_Subscribe(client, "t", 1), 0);
        client.broker.reset();
        EXPECT_EQ(heard() + heard(), "reason 3;");
        ASSERT_EQ(client.connect(config_of("id", false), kResumed), 0);
        // The broker took the SUBSCRIBE but its SUBACK was lost. The client tells the subscription
        // as not granted, with -2 where a QoS would stand, and must still hand out what comes for
        // it.
        EXPECT_EQ(client.after("\x30\4\0\1tx"s), "-t-2;reason 0;t=x;");
        EXPECT_EQ(client.subscribe("t", 1, 1), "+t1;");
    });
}

// As those of MQTT 3.1 do, whose CONNACK has no flag for it.
TEST(Mqtt, WhatABrokerHasKeptArrivesThoughItDeniesTheSession) {
    run([](const Socket& listener) {
        {
            Client client(listener);
            client.connect_quietly(config_of("id", false));
            EXPECT_EQ(client.subscribe("t", 1, 1), "+t1;");
        }
        Client client(listener);
        ASSERT_EQ(client.connect(config_of("id", false)), 0);
        // "t" is told as lost, since the CONNACK denies the session, yet messages arrive for it
        // and for "u", which was not subscribed here. Both must be heard, as the broker would not
        // send them without a subscription.
        EXPECT_EQ(client.after("\x30\4\0\1tx\x30\4\0\1ux"s), "-t1;reason 0;t=x;u=x;");
        EXPECT_EQ(client.subscribe("t", 1, 1), "+t1;");
        EXPECT_EQ(client.after("\x30\4\0\1ty"s), "t=y;");
    });
}

// It sends that behind its CONNACK, before anybody can subscribe.
TEST(Mqtt, WhatABrokerHasKeptArrivesThoughTheFileDoesNotKnowTheTopic) {
    run([](const Socket& listener) {
        const Socket other = testing_inet::listening(1884);  // another address of the same broker
        const mqtt_config here = config_of("id", false), there = config_of("id", false, 1884);
        const std::string kept = "\x32\6\0\1b\0\7x"s;
        {
            Client client(listener);
            client.connect_quietly(here);
            EXPECT_EQ(client.subscribe("a", 1, 1), "+a1;");
            // There is no earlier record at this point, so the session is new and a topic that it
            // has not subscribed is a stranger's.
            EXPECT_EQ(client.after(kept), "") << "a new session has only its own subscriptions";
        }
        {
            Client client(other);
            ASSERT_EQ(client.connect(there, kResumed), 0);
            EXPECT_EQ(heard(), "+a1;reason 0;");
            EXPECT_EQ(client.subscribe("b", 1, 1), "+b1;");
        }
        {
            Client client(listener);
            // CONNACK and message leave in one write, so the message is there before the
            // application can subscribe to anything.
            ASSERT_EQ(client.connect(here, kResumed + kept), 0);
            EXPECT_EQ(heard(), "+a1;reason 0;b=x;");
            EXPECT_EQ(dxi_Net_MQTT_Unsubscribe(client, "a"), 0);
            // From the unsubscribe on, what matches no subscription is not handed out any more.
            EXPECT_EQ(client.after("\x30\4\0\1ax"s), "");
        }
        // Even without a file the resumed session is enough for the message to be delivered.
        ASSERT_EQ(efs_unlink(kFile), 0);
        Client client(listener);
        ASSERT_EQ(client.connect(here, kResumed + kept), 0);
        EXPECT_EQ(heard(), "reason 0;b=x;");
    });
}

TEST(Mqtt, ADisconnectAtOnceDoesNotBringBackWhatWasUnsubscribed) {
    run([](const Socket& listener) {
        // The first life unsubscribes and ends at once, without waiting for an UNSUBACK. The
        // second must hear "reason 0;" alone: a "+t0;" before it would mean that the file still
        // had the filter.
        for (int life = 0; life < 2; ++life) {
            Client client(listener);
            ASSERT_EQ(client.connect(config_of("id", false), kResumed), 0);
            EXPECT_EQ(heard(), "reason 0;");
            EXPECT_EQ(client.subscribe("t", 0, 0), "+t0;");
            EXPECT_EQ(dxi_Net_MQTT_Unsubscribe(client, "t"), 0);
        }
    });
}

// The connection dies of an acknowledgement.
TEST(Mqtt, WhatArrivesLastIsDeliveredOnce) {
    run([](const Socket& listener) {
        Client client(listener);
        client.connect_quietly(config_of("id", false));
        client.subscribe("t", 2, 2);
        // The broker sends two messages and closes without reading the answers. Both must be
        // delivered before the loss is told, and their ids remembered beyond it.
        client.broker->send("\x34\6\0\1t\0\1a\x34\6\0\1t\0\2b"s);
        client.broker.reset();
        EXPECT_EQ(heard() + heard(), "t=a;t=b;reason 3;");
        ASSERT_EQ(client.connect(config_of("id", false), kResumed), 0);
        // The repeats on the new connection are not heard a second time, but both get their
        // PUBREC, without which the broker could not finish.
        EXPECT_EQ(client.after("\x3C\6\0\1t\0\1a\x3C\6\0\1t\0\2b"s), "+t2;reason 0;");
        EXPECT_EQ(client.sent(), "\x50\2\0\1\x50\2\0\2"s);
    });
}

// As one does that was set back to its last backup. Some brokers repeat a message without DUP.
TEST(Mqtt, ABrokerMayGiveTheIdOfAnExchangeThatItHasForgottenToAnotherMessage) {
    run([](const Socket& listener) {
        Client client(listener);
        client.connect_quietly(config_of("id", false));
        client.subscribe("t", 2, 2);
        EXPECT_EQ(client.after("\x34\6\0\1t\0\1a"s), "t=a;");
        client.broker.reset();
        EXPECT_EQ(heard() + heard(), "reason 3;");
        ASSERT_EQ(client.connect(config_of("id", false), kResumed), 0);
        // Three messages with id 1: "a" again without DUP, a new "b", and "b" again. The id and
        // the flag cannot tell the first two apart, so the content has to. Just the new text is
        // heard, and all three are answered.
        EXPECT_EQ(client.after("\x34\6\0\1t\0\1a\x34\6\0\1t\0\1b\x3C\6\0\1t\0\1b"s),
                  "+t2;reason 0;t=b;");
        EXPECT_EQ(client.sent(), "\x50\2\0\1\x50\2\0\1\x50\2\0\1"s);
    });
}

TEST(Mqtt, AnUnsubscribeThatWasLostIsSentAgain) {
    run([](const Socket& listener) {
        Client client(listener);
        client.connect_quietly(config_of("id", false));
        client.subscribe("t", 0, 0);
        EXPECT_EQ(dxi_Net_MQTT_Unsubscribe(client, "t"), 0);
        const std::string packet = client.sent();
        // An UNSUBSCRIBE with five bytes behind its header: the id, and "t" with its length. After
        // the loss the same bytes have to come again, id included, and the subscription must not
        // be restored.
        EXPECT_TRUE(packet.starts_with("\xA2\5"s));
        client.broker.reset();
        EXPECT_EQ(heard() + heard(), "reason 3;");
        ASSERT_EQ(client.connect(config_of("id", false), kResumed), 0);
        EXPECT_EQ(heard(), "reason 0;");
        EXPECT_EQ(client.sent(), packet);
    });
}

TEST(Mqtt, SubscribesAlsoWhereModulesHaveFilledTheFlash) {
    run([](const Socket& listener) {
        const flash::Usage usage = flash::usage();
        // Sets the capacity to what is used now plus the reserve, as if modules had taken all the
        // rest. Each of the thirty ids must still be able to subscribe.
        flash::file_capacity((usage.blocks - usage.free_blocks) * flash::kFileBlock +
                             flash::kFileReserve);
        flash::keep_file_reserve([] { return 1u; });
        for (int i = 0; i < 30; ++i) {
            Client client(listener);
            client.connect_quietly(config_of("drawn" + std::to_string(i), false));
            EXPECT_EQ(client.subscribe("t", 0, 0), "+t0;");
        }
        const flash::FileReserve reserve;
        // Thirty records of 20,136 bytes would come to some 600 KB. At least four fifths of the
        // reserve must be left after them.
        EXPECT_GT(flash::usage().free_blocks * flash::kFileBlock, flash::kFileReserve * 8 / 10)
            << "the rest is for others";
    });
}

// Its name has several addresses, of which each look-up gives another one.
TEST(Mqtt, ABrokerWithANameKeepsItsSubscriptionsAtAnyAddress) {
    run([](const Socket& listener) {
        const testing_net::Mirror mirror;
        std::string known;
        // The addresses alternate and the name stays, so the name has to be what the record is
        // found by. The list grows with the newest first: the third connect hears "+b0;+a0;reason
        // 0;".
        for (const auto& [host, filter] : {std::pair(2, "a"), {3, "b"}, {2, "c"}}) {
            mqtt_config config = config_of("imei", false);
            config.remote.ipv4 = testing_net::address_on(0, host);
            config.tls.server_name = "broker.test";
            config.tls.server_name_length = 11;
            Client client(listener);
            ASSERT_EQ(client.connect(config, kResumed), 0);
            EXPECT_EQ(heard(), known + "reason 0;");
            known = client.subscribe(filter, 0, 0) + known;
        }
    });
}

TEST(Mqtt, ALongMessageLeavesAtOnceForABrokerThatReadsIt) {
    run([](const Socket& listener) {
        Client client(listener);
        client.connect_quietly();
        const std::string text(20'000, 'x');
        for (const int qos : {0, 1, 2}) {
            const double start = testing_inet::now_s();
            const Task reading([&] {
                // Counts headers as well, so it ends a few bytes before the packet does, which is
                // enough for the time. A tenth of a second is less than a round's wait, so the
                // rest of a message must follow as soon as the broker has taken a part.
                for (std::size_t got = 0; got < text.size();)
                    got += client.broker->receive().size();
                EXPECT_LT(testing_inet::now_s() - start, 0.1) << qos;
            });
            EXPECT_EQ(dxi_Net_MQTT_Publish(client, "t", text.data(), text.size(), qos, 0), 0);
        }
    });
}

// A broker at the end of a slow link, which answers each packet as soon as it has it whole.
TEST(Mqtt, DoesNotRepeatAPublishThatTakesLongToLeave) {
    run([](const Socket& listener) {
        Client client(listener);
        client.connect_quietly();
        const std::string large = testing_inet::pattern(100'000);
        std::uint16_t one = 0, two = 0;
        dxi_Net_MQTT_Publish_Get_Msg_Id(client, "t", large.data(), large.size(), 1, 0, &one);
        ASSERT_EQ(dxi_Net_MQTT_Publish_Get_Msg_Id(client, "t", "x", 1, 2, 0, &two), 0);
        const auto read_slowly = [&](std::size_t size) {
            std::string got;
            while (got.size() < size) {
                // Never reads past the wanted size, so the next call begins exactly at the next
                // packet.
                got += client.broker->receive(0, std::min<std::size_t>(2400, size - got.size()));
                sleep_ms(200);
            }
            return got;
        };
        const auto answer = [&](char type, std::uint16_t id) {
            client.broker->send(std::string{type, 2, char(id >> 8), char(id)});
        };
        EXPECT_EQ(read_slowly(4 + 3 + 2 + large.size()).at(0), '\x32');
        answer('\x40', one);
        EXPECT_EQ(read_slowly(8).at(0), '\x34') << "the second message";
        answer('\x50', two);
        EXPECT_EQ(heard(), "ack 4;ack 5;");
        // 0x62 is the PUBREL for the second message. A repeated first message would show as 0x3A
        // here.
        EXPECT_EQ(client.broker->receive(0, 4).at(0), '\x62') << "a PUBREL, not the first again";
    });
}

// One that takes TCP and says nothing: what a background connect, and others, hear of it.
TEST(Mqtt, ASilentBrokerHoldsUpNobodyElse) {
    testing_ssl::run([] {
        start_task();
        const Socket listener = testing_inet::listening(1883);
        const Socket plain = testing_inet::listening(1884), secure = testing_inet::listening(8883);
        Client sound(listener), first(plain), second(plain), other(secure);
        mqtt_config config = config_of("sound");
        config.keep_alive_s = 20;
        sound.connect_quietly(config);
        sound.subscribe("t", 0, 0);

        config = config_of("id", true, 1884);
        config.non_blocking = 1;
        ASSERT_EQ(dxi_Net_MQTT_Connect(first, &config), 0);
        config.non_blocking = 0;
        // Joins the connect that the first has begun in the background, and fails with it when its
        // time is up. The first hears it through its callback, the second through this result, so
        // the string has one reason.
        EXPECT_EQ(dxi_Net_MQTT_Connect(second, &config), -20048) << "it joins the first's";
        EXPECT_EQ(heard(), "reason 3;");

        config = config_of("id", true, 8883);
        config.non_blocking = 1;
        const double start = testing_inet::now_s();
        ASSERT_EQ(dxi_Net_MQTT_Connect(other, &config), 0);
        sleep_ms(2000);
        EXPECT_EQ(sound.after("\x30\3\0\1t"s) + heard(), "t=;");
        EXPECT_EQ(sound.broker->receive(), "\xC0\0"s);
        EXPECT_LT(testing_inet::now_s() - start, 20);
        sleep_ms(45'000);
        EXPECT_EQ(heard(), "reason 3;");
        ASSERT_EQ(dxi_Net_MQTT_Connect(other, &config), 0);
        sleep_ms(2000);
        const double asked = testing_inet::now_s();
        EXPECT_EQ(dxi_Net_MQTT_Disconnect(other), 0);
        // A disconnect in the middle of the TLS handshake must not wait for the silent side.
        EXPECT_LT(testing_inet::now_s() - asked, 1);
    });
}

// All clients that there are: two silent brokers, a slow one, one that floods, and a sound one.
TEST(Mqtt, ServesEachBrokerWhateverTheOthersDo) {
    // Five clients with different troubles run for twenty rounds. The sound one must get its
    // message within 3 seconds each time, and its pings must keep going out.
    testing_ssl::run([] {
        start_task();
        const Socket listener = testing_inet::listening(1883);
        const Socket plain = testing_inet::listening(1884), secure = testing_inet::listening(8883);
        Client sound(listener), slow(listener), flood(listener), mute(plain), muter(secure);
        mqtt_config config = config_of("sound");
        config.keep_alive_s = 10;
        sound.connect_quietly(config);
        EXPECT_EQ(sound.subscribe("s", 0, 0), "+s0;");
        flood.connect_quietly(config_of("flood"));
        EXPECT_EQ(flood.subscribe("f", 0, 0), "+f0;");
        slow.connect_quietly(config_of("slow"));
        const std::string large = testing_inet::pattern(200'000);
        // In twenty rounds the slow broker takes at most 48,000 of these 200,000 bytes, so there
        // is unsent data on this connection to the end.
        ASSERT_EQ(dxi_Net_MQTT_Publish(slow, "t", large.data(), large.size(), 1, 0), 0);

        std::size_t read = 0;
        unsigned pings = 0;
        for (int round = 0; round < 20; ++round) {
            for (const auto& [client, port] : {std::pair(&mute, 1884), {&muter, 8883}}) {
                config = config_of("mute", true, port);
                config.non_blocking = 1;
                // The result does not matter: the attempt of an earlier round may still be under
                // way.
                dxi_Net_MQTT_Connect(*client, &config);
            }
            std::string burst;
            for (int i = 0; i < 500; ++i) burst += "\x30\3\0\1f"s;
            flood.broker->send(burst);
            read += slow.broker->receive(sock::kDoNotWait, 2400).size();

            const double start = testing_inet::now_s();
            sound.broker->send("\x30\3\0\1s"s);
            // Looks at the string without emptying it, since heard() would wait 600 milliseconds
            // each time and spoil the measurement.
            while (g_heard.find("s=;") == g_heard.npos && testing_inet::now_s() - start < 10) {
                sleep_ms(100);
            }
            EXPECT_LT(testing_inet::now_s() - start, 3) << round;
            if (sound.sent().ends_with("\xC0\0"s)) {
                sound.broker->send("\xD0\0"s);
                ++pings;
            }
            g_heard.clear();
            sleep_ms(3000);
        }
        EXPECT_GE(pings, 4u);
        EXPECT_GT(read, 20'000u);
        for (Client* client : {&sound, &flood, &slow, &mute, &muter}) {
            const double start = testing_inet::now_s();
            dxi_Net_MQTT_Disconnect(*client);
            EXPECT_LT(testing_inet::now_s() - start, 1);
        }
        EXPECT_TRUE(sound.sent().ends_with("\xE0\0"s));
    });
}

TEST(Mqtt, ThePortDecidesOnTlsAndAFailureInTheBackgroundIsToldOnce) {
    testing_ssl::run([] {
        start_task();
        // 0x16 is the first byte of a TLS handshake, 0x10 that of a plain CONNECT. Port 8883 means
        // TLS even without a version and port 1883 means none even with one; on other ports the
        // version decides.
        for (const auto& [port, version, first_byte] :
             {std::tuple{8883, 0, 0x16}, {1883, 0x33, 0x10}, {1884, 0x33, 0x16}, {1885, 0, 0x10}}) {
            const Socket listener = testing_inet::listening(port);
            Client client(listener);
            mqtt_config config = config_of("id", true, port);
            config.tls.version = version;
            config.non_blocking = 1;
            ASSERT_EQ(client.connect(config, "no"), 0);
            EXPECT_EQ(client.greeting.at(0), first_byte) << port;
            client.broker.reset();
            sleep_ms(5000);
            EXPECT_EQ(heard(), "reason 3;");
            config.ca_list = "missing";
            // The missing list of authorities is noticed at once where TLS is used, and does not
            // matter where it is not.
            EXPECT_EQ(dxi_Net_MQTT_Connect(client, &config), first_byte == 0x16 ? -20044 : 0);
        }
    });
}

TEST(MqttRequests, ServeOnlyTheOwnerAndEndWithIt) {
    run_beside_modules([] {
        Guest guest, other;
        mqtt_client* client = nullptr;
        for (int i = 0; i < 6; ++i) {
            // The pointer's place in the guest's memory starts out with the client made before.
            // The sixth request fails and leaves it so, and the client used below is the fifth.
            mqtt_client** out = guest.put(client);
            EXPECT_EQ(guest.ask(66287, out), i < 5 ? 0 : -1);
            client = *out;
        }
        // A client belongs to the module that made it; another module's request for it is refused.
        EXPECT_EQ(other.ask(66288, client), -1);
        EXPECT_EQ(guest.ask(66299, client), -1);
        EXPECT_EQ(guest.ask(66374, client), -1);
        // kFile lies in the test program and not in the guest's memory. Pointers like that are
        // refused as a callback, as a payload, and below also inside the configuration.
        EXPECT_EQ(guest.ask(66296, client, kFile), -1);
        EXPECT_EQ(guest.ask(66301, client, 1, kFile), -1);
        EXPECT_EQ(guest.ask(66298, client, guest.put("t"), kFile, 4, 0, 0, 0), -20026);
        EXPECT_EQ(guest.ask(66298, client, guest.put("t"), guest.put("x"), 1, 0, 0, 0), -20027);
        static const char kPacket[] = "\x30\3\0\1a";
        EXPECT_EQ(guest.ask(66373, client, kPacket, 5, guest.put(mqtt_text{}),
                            guest.put(mqtt_publish_fields{})),
                  -1);

        const Socket listener = testing_inet::listening(1883);
        const auto config = [&](const auto& change) {
            mqtt_config made = config_of("id");
            made.connect_timeout_s = 0;
            change(made);
            return guest.put(made);
        };
        EXPECT_EQ(guest.ask(66289, client, config([](auto& one) {
                                one.password = {kFile, 4};
                            })),
                  -20026);
        EXPECT_EQ(guest.ask(66289, client, config([](auto& one) { one.ca_list = kFile; })), -20026);
        const mqtt_config* sound = config([](auto&) {});
        // Started without waiting for its end, so that the module can be stopped while its connect
        // still waits for the CONNACK.
        guest.begin([&] { guest.request(66289, client, sound); });
        const Socket broker = listener.accept();
        broker.receive();
        guest.stop();
        // The connection ends without a DISCONNECT, as the stopped module had not been connected
        // yet.
        EXPECT_EQ(broker.receive_all(), "");
        // All five places are free again, so the clients have gone with their module.
        for (int i = 0; i < 5; ++i) EXPECT_EQ(dxi_Net_MQTT_New(&client), 0);
    });
}

TEST(MqttRequests, AModuleThatHasLeftIsNotToldThatItIsConnected) {
    run_beside_modules([] {
        const Socket listener = testing_inet::listening(1883);
        Guest guest;
        guest.on_call = [] { sleep_ms(1000); };  // so the second call waits
        std::vector<Socket> brokers;
        // The first client's callback keeps the module busy for a second. The second client
        // connects and disconnects within that time, so its own callback is still waiting and must
        // then be left out.
        for (const bool leaves : {false, true}) {
            mqtt_client** made = guest.put<mqtt_client*>(nullptr);
            ASSERT_EQ(guest.ask(66287, made), 0);
            mqtt_client* const client = *made;
            ASSERT_EQ(guest.ask(66294, client, guest.memory->routine), 0);
            const Task serving([&] {
                brokers.push_back(listener.accept());
                brokers.back().receive();
                brokers.back().send(kAccepted);
            });
            ASSERT_EQ(guest.ask(66289, client, guest.put(config_of(leaves ? "b" : "a"))), 0);
            if (leaves) {
                EXPECT_EQ(guest.ask(66290, client), 0);
            }
        }
        sleep_ms(5000);
        EXPECT_EQ(guest.calls.size(), 1u);
    });
}

// A module's client, which has subscribed. Its callback for messages is the module's routine.
struct GuestClient {
    GuestClient(Guest& guest, const Socket& listener, const mqtt_config& config,
                const char (&filter)[2] = "t", const std::string& answer = kAccepted) {
        mqtt_client** made = guest.put<mqtt_client*>(nullptr);
        EXPECT_EQ(guest.ask(66287, made), 0);
        client = *made;
        EXPECT_EQ(guest.ask(66296, client, guest.memory->routine), 0);
        connect(guest, listener, config, answer);
        EXPECT_EQ(guest.ask(66292, client, guest.put(filter), 0), 0);
        broker->send("\x90\3" + broker->receive().substr(2, 2) + '\0');
    }

    // Separate from the constructor so that tests can connect the same client again, also with a
    // refusal, whose result they pass.
    void connect(Guest& guest, const Socket& listener, const mqtt_config& config,
                 const std::string& answer, int result = 0) {
        const Task serving([&] {
            broker.emplace(listener.accept());
            broker->receive();
            broker->send(answer);
        });
        EXPECT_EQ(guest.ask(66289, client, guest.put(config)), result);
    }

    mqtt_client* client;
    std::optional<Socket> broker;
};

// The first acknowledgement is in its callback when the module disconnects, and the second still
// waits. A connect that is refused follows at once. None of the three events may be lost or
// replaced by another.
TEST(MqttRequests, AModuleHearsAlsoAfterItsDisconnectWhatHadComeBefore) {
    run_beside_modules([] {
        const Socket listener = testing_inet::listening(1883);
        Guest guest;
        const mqtt_config config = config_of("id");
        GuestClient own(guest, listener, config);
        for (const std::uint32_t set_callback : {66294, 66297}) {
            ASSERT_EQ(guest.ask(set_callback, own.client, guest.memory->routine), 0);
        }
        guest.on_call = [] { sleep_ms(1000); };  // so the others wait
        for (int i = 0; i < 2; ++i) {
            ASSERT_EQ(guest.ask(66291, own.client, guest.put("t"), guest.put("x"), 1, 1, 0), 0);
            own.broker->send("\x40\2" + own.broker->receive().substr(5, 2));
        }
        // More than a round of the client's task, less than the second that the callback sleeps.
        sleep_ms(700);
        EXPECT_EQ(guest.ask(66290, own.client), 0);
        EXPECT_EQ(guest.calls.size(), 1u);
        own.connect(guest, listener, config, "\x20\2\0\5"s, -20031);
        EXPECT_EQ(guest.ask(66290, own.client), -1);
        sleep_ms(4000);
        EXPECT_EQ(guest.calls.size(), 3u) << "two acknowledgements and why the broker refuses";
    });
}

TEST(MqttRequests, AMessageOutlivesTheNextConnectWhileItWaitsForItsModule) {
    run_beside_modules([] {
        const Socket listener = testing_inet::listening(1883);
        Guest guest;
        const mqtt_config config = config_of("id", false);
        GuestClient own(guest, listener, config, "+");
        sleep_ms(600);
        using Room = std::array<char, 8>;
        const char* const topic = guest.put(Room{})->data();
        const mqtt_buffers buffers{const_cast<char*>(topic), guest.put(Room{})->data()};
        const std::uint32_t size = sizeof(Room);
        // Gives the client two buffers of 8 bytes in the guest's memory, for topic and payload.
        // The routine then looks at the topic there.
        ASSERT_EQ(guest.ask(66332, own.client, net::kRegionMqtt, guest.put(buffers), size), 0);
        for (const std::uint32_t set_callback : {66295, 66297}) {
            ASSERT_EQ(guest.ask(set_callback, own.client, guest.memory->routine), 0);
        }
        std::string topics;
        guest.on_call = [&] {
            sleep_ms(2000);  // so the message waits behind the acknowledgement
            // Read after the sleep, so it shows what is in the buffer at the end of the callback,
            // after the next connect has had time to disturb it.
            topics += topic + ";"s;
        };
        ASSERT_EQ(guest.ask(66291, own.client, guest.put("t"), guest.put("x"), 1, 1, 0), 0);
        // Acknowledgement and message go in one write, so the message is already waiting when the
        // disconnect comes.
        own.broker->send("\x40\2" + own.broker->receive().substr(5, 2) + "\x30\4\0\1ta"s);
        sleep_ms(700);
        EXPECT_EQ(guest.ask(66290, own.client), 0);
        own.connect(guest, listener, config, kResumed);
        sleep_ms(5000);
        EXPECT_EQ(topics, "t;t;");
    });
}

// If the other broker refuses, the module hears it then; else the first one keeps it.
TEST(MqttRequests, AMessageThatComesWhileAModuleConnectsElsewhereIsAcknowledgedOnlyIfItIsHeard) {
    run_beside_modules([] {
        const Socket here = testing_inet::listening(1883), there = testing_inet::listening(1884);
        Guest guest;
        const GuestClient own(guest, here, config_of("id"));
        sleep_ms(600);
        // The message reaches the first connection while the second broker still holds its CONNACK
        // back, and the value is what the first broker gets in the end.
        const auto answered_when = [&](const std::string& answer) {
            const Task serving([&] {
                const Socket next = there.accept();
                next.receive();
                own.broker->send("\x32\5\0\1t\0\1"s);
                sleep_ms(1200);
                next.send(answer);
                sleep_ms(1200);
            });
            guest.ask(66289, own.client, guest.put(config_of("id", true, 1884)));
            sleep_ms(1200);
            return own.broker->receive();
        };
        // On a refusal the client stays with the first broker: the message is heard and then
        // acknowledged.
        EXPECT_EQ(answered_when("\x20\2\0\5"s), "\x40\2\0\1"s);
        EXPECT_EQ(guest.calls.size(), 1u);
        // On success the first broker gets a DISCONNECT and no PUBACK, so it still owes the
        // message and can send it later. The number of calls stays at one.
        EXPECT_EQ(answered_when(kAccepted), "\xe0\0"s);
        EXPECT_EQ(guest.calls.size(), 1u);
    });
}

// Modules are numbered as they start, which another one on the list can change.
TEST(MqttRequests, AModuleGetsItsOwnSubscriptionsBackWhateverItsNumber) {
    run_beside_modules([] {
        const Socket here = testing_inet::listening(1883), there = testing_inet::listening(1884);
        const auto expect_one_call = [&](const std::string& answer) {
            Guest guest, other;
            const GuestClient own(guest, here, config_of("imei", false), "t", answer);
            sleep_ms(600);  // so the other's are the newest
            // The other module has the same client id and a filter that matches everything, at
            // another port. If restored subscriptions went to the wrong module, the message for
            // "t" would call it instead of the first.
            const GuestClient its(other, there, config_of("imei", false, 1884), "#", answer);
            own.broker->send("\x30\3\0\1t"s);
            sleep_ms(600);
            EXPECT_EQ(guest.calls.size(), 1u);
        };
        expect_one_call(kAccepted);
        expect_one_call(kResumed);

        std::string file(2 * 20136, 0);
        ASSERT_EQ(efs_get(kFile, file.data(), file.size()), std::ssize(file));
        file.replace(132, 2, "\x67\x64");  // as older files have it for the fifth module
        ASSERT_EQ(efs_put(kFile, file.data(), file.size(), kEfsTruncate, 0644), 0);
        expect_one_call(kResumed);
    });
}

TEST(MqttRequests, AMessageThatIsLongerThanAModulesBuffersLeavesALine) {
    run_beside_modules([] {
        const Socket listener = testing_inet::listening(1883);
        Guest guest;
        const GuestClient own(guest, listener, config_of("id"));
        using Room = std::array<char, 8>;
        const mqtt_buffers buffers{guest.put(Room{})->data(), guest.put(Room{})->data()};
        const std::uint32_t size = sizeof(Room);
        ASSERT_EQ(guest.ask(66332, own.client, net::kRegionMqtt, guest.put(buffers), size), 0);
        std::string lines;
        testing_msg::capture(&lines);
        // Seven characters fit into the buffer of 8; the message of eight further down does not.
        // The line counts 9 for it, one byte more than its text.
        own.broker->send("\x30\x0A\0\1t1234567"s);
        sleep_ms(600);
        EXPECT_EQ(guest.calls.size(), 1u);
        EXPECT_EQ(lines.find("dropped"), lines.npos);
        own.broker->send("\x30\x0B\0\1t12345678"s);
        sleep_ms(600);
        testing_msg::capture(nullptr);
        EXPECT_EQ(guest.calls.size(), 1u);
        EXPECT_NE(lines.find("dropped a message of 9 bytes, as the buffers have 8"), lines.npos);
    });
}

TEST(MqttRequests, AConnectLeavesAModuleTheMessageThatItIsReading) {
    run_beside_modules([] {
        const Socket listener = testing_inet::listening(1883);
        Guest guest;
        mqtt_client* first = nullptr;  // the new client gets its place
        ASSERT_EQ(dxi_Net_MQTT_New(&first), 0);
        const mqtt_config config = config_of("id", false);
        GuestClient own(guest, listener, config, "#");
        auto* const topic = reinterpret_cast<char*>(guest.memory->buffer);
        const mqtt_buffers* buffers = guest.put(mqtt_buffers{topic, topic + 8});
        const auto hear = [&] {
            ASSERT_EQ(guest.ask(66332, own.client, net::kRegionMqtt, buffers, 8), 0);
            for (const std::uint32_t set_callback : {66295, 66296})
                ASSERT_EQ(guest.ask(set_callback, own.client, guest.memory->routine), 0);
        };
        sleep_ms(600);
        hear();
        std::string read;
        // The topic is read 5 seconds into the callback, so anything that the connect had written
        // into the buffer meanwhile would be read in place of "t".
        guest.on_call = [&] {
            sleep_ms(5000);
            read += *topic;
        };
        for (const bool is_new : {false, true}) {  // the client that connects
            own.broker->send("\x30\3\0\1t"s);
            sleep_ms(600);
            ASSERT_EQ(guest.ask(is_new ? 66288 : 66290, own.client), 0);
            if (is_new) {
                // Frees the place of the client made first, so the new one gets that and not the
                // place that its predecessor has just left with a message still being read.
                ASSERT_EQ(dxi_Net_MQTT_Destroy(first), 0);
                mqtt_client** made = guest.put<mqtt_client*>(nullptr);
                ASSERT_EQ(guest.ask(66287, made), 0);
                own.client = *made;
                hear();
            }
            own.connect(guest, listener, config, kResumed);
            sleep_ms(6000);
        }
        EXPECT_EQ(read, "tt");
    });
}

// The backlog of a night, from a module that notes in its flash what has arrived.
TEST(MqttRequests, AModuleHearsOfAllThatABrokerAnswersAtOnce) {
    // A thousand acknowledgements at 10 milliseconds each make 10 seconds of callbacks, longer
    // than the timeout of the other client's connect. That connect must succeed in between, and
    // still none of the callbacks may be dropped.
    run_beside_modules([] {
        constexpr unsigned kMessages = 1000;
        const Socket listener = testing_inet::listening(1883);
        Guest guest;
        GuestClient other(guest, listener, config_of("other"));
        const GuestClient own(guest, listener, config_of("id"));
        ASSERT_EQ(guest.ask(66297, own.client, guest.memory->routine), 0);
        other.broker.reset();
        sleep_ms(1000);
        guest.on_call = [] { sleep_ms(10); };
        const auto *const topic = guest.put("t"), *const text = guest.put("x");
        guest.run([&] {
            for (unsigned i = 0; i < kMessages; ++i)
                EXPECT_EQ(guest.request(66291, own.client, topic, text, 1, 1, 0), 0);
        });
        std::string sent, answers;
        while (sent.size() < 8 * kMessages) sent += own.broker->receive();
        // Each packet takes 8 bytes with its id at offset 5, so the ids are cut out at 8 * i + 5.
        for (unsigned i = 0; i < kMessages; ++i) answers += "\x40\2" + sent.substr(8 * i + 5, 2);
        own.broker->send(answers + "\x30\3\0\1t"s);

        mqtt_config config = config_of("other");
        config.non_blocking = 1;
        config.connect_timeout_s = 5;
        ASSERT_EQ(guest.ask(66289, other.client, guest.put(config)), 0);
        other.broker.emplace(listener.accept());
        other.broker->receive();
        other.broker->send(kAccepted);
        sleep_ms(6500);
        EXPECT_EQ(guest.ask(66291, other.client, topic, text, 1, 0, 0), 0) << "it is connected";

        sleep_ms(30'000);
        EXPECT_EQ(guest.calls.size(), kMessages + 1) << "with a message behind them";
        // "error 6" means that there is nothing to read and the connection is still open; a
        // repeated publish would show here.
        EXPECT_EQ(own.broker->receive(sock::kDoNotWait), "error 6") << "and repeats none";
    });
}

TEST(MqttRequests, AMessageThatWasGivenUpIsNotToldWithTheTextOfTheNext) {
    run_beside_modules([] {
        const Socket listener = testing_inet::listening(1883);
        Guest guest;
        const mqtt_config config = config_of("id", false);
        GuestClient own(guest, listener, config, "#");
        auto* const topic = reinterpret_cast<char*>(guest.memory->buffer);
        const mqtt_buffers* buffers = guest.put(mqtt_buffers{topic, topic + 8});
        ASSERT_EQ(guest.ask(66332, own.client, net::kRegionMqtt, buffers, 8), 0);
        ASSERT_EQ(guest.ask(66297, own.client, guest.memory->routine), 0);
        // A second connection makes the waiting count: a module whose connection is the sole one
        // may take all its time, as the test with the slow module below shows.
        Client other(listener);
        other.connect_quietly(config_of("other"));
        guest.on_call = [&] {
            // Just the first call is slow, so the message "old" behind it waits beyond what it is
            // given.
            if (guest.calls.size() == 1) sleep_ms(25'000);  // so the message waits for too long
        };
        ASSERT_EQ(guest.ask(66291, own.client, guest.put("t"), guest.put("x"), 1, 1, 0), 0);
        own.broker->send("\x40\2" + own.broker->receive().substr(5, 2) + "\x30\5\0\3old"s);
        sleep_ms(20'000);
        own.connect(guest, listener, config, kResumed);
        own.broker->send("\x30\3\0\1t"s);
        sleep_ms(10'000);
        ASSERT_EQ(guest.calls.size(), 2u);
        // Calls are the acknowledgement and the new message. "old" would have had a length of 3
        // with the text of the next one in the buffer.
        EXPECT_EQ(guest.calls[1][3], 1u) << "the length of the new topic";
    });
}

TEST(MqttRequests, AModuleThatKeepsACallbackHoldsUpNobodyElse) {
    run_beside_modules([] {
        const Socket listener = testing_inet::listening(1883);
        Guest guest;
        const GuestClient own(guest, listener, config_of("slow"));
        mqtt_client* const client = own.client;
        const std::optional<Socket>& broker = own.broker;

        const std::string message = "\x30\3\0\1t"s;
        {
            Client quick(listener);
            mqtt_config pinging = config_of("quick");
            pinging.keep_alive_s = 20;
            quick.connect_quietly(pinging);
            // Ten messages of 5 seconds each are 50 seconds of callbacks. The quick client's ping,
            // due after 20, must come within 30, so others are served between two of them; and
            // after a minute all ten have been called.
            guest.on_call = [] { sleep_ms(5'000); };  // its good right, but not in a row
            std::string burst;
            for (int i = 0; i < 10; ++i) burst += message;
            broker->send(burst);
            const double start = testing_inet::now_s();
            EXPECT_EQ(quick.broker->receive(), "\xC0\0"s);
            EXPECT_LT(testing_inet::now_s() - start, 30);
            sleep_ms(60'000);
            EXPECT_EQ(guest.calls.size(), 10u);
            guest.calls.clear();
        }
        g_heard.clear();

        // Longer than is allowed beside others. While no other connection exists the module may
        // take it: the second message is delivered after the first call has ended.
        guest.on_call = [] { sleep_ms(30'000); };
        broker->send(message);
        sleep_ms(20'000);
        EXPECT_EQ(guest.calls.size(), 1u);
        broker->send(message);
        sleep_ms(12'000);
        EXPECT_EQ(guest.calls.size(), 2u) << "alone, it has all the time";

        Client other(listener);
        // The second call has begun by now. With another client there, the slow module's
        // connection is given up and the new client is served without waiting for the routine.
        ASSERT_EQ(other.connect(config_of("other")), 0);
        sleep_ms(12'000);
        EXPECT_EQ(heard(), "reason 0;");
        EXPECT_EQ(other.subscribe("t", 0, 0), "+t0;");
        EXPECT_EQ(other.after(message), "t=;");
        EXPECT_EQ(guest.ask(66293, client, guest.put("t")), -20027) << "its connection is lost";
        // Lets the routine that still sleeps finish before the guest is destroyed.
        sleep_ms(30'000);
    });
}

TEST(Mqtt, MutatedStreamsOfABrokerLeaveNothingBehind) {
    // The client's packets have the ids 1 (SUBSCRIBE), 2 (QoS 2) and 3 (QoS 1).
    const std::vector<std::string> samples = {
        kAccepted + "\x90\3\0\1\2\x50\2\0\2\x40\2\0\3\x70\2\0\2\xD0\0"s,
        kResumed + "\x90\3\0\1\1\x30\6\0\3a/bx\x32\6\0\1a\0\7y\x40\2\0\3\xB0\2\0\1"s,
        kAccepted + "\x90\3\0\1\2\x34\6\0\1a\0\7x\x3C\6\0\1a\0\7x\x62\2\0\7\x31\x83\1\0\1a"s +
            std::string(128, 'x'),
    };
    run([&](const Socket& listener) {
        static auto numbers = net::hooks.random;
        net::hooks.random = []() -> std::uint32_t { return numbers() << 16; };
        const auto talk = [&](std::string_view input) {
            Client client(listener);
            // The first four bytes are the broker's CONNACK, the rest follows later. An input
            // shorter than four cannot get past this line, so the substr(4) below stays within it.
            if (client.connect(config_of("id"), std::string(input.substr(0, 4))) != 0) return;
            dxi_Net_MQTT_Subscribe(client, "a/#", 2);
            for (const int qos : {2, 1}) dxi_Net_MQTT_Publish(client, "t", "x", 1, qos, 0);
            // Reads the client's packets first, so that the ids in the samples are in use when the
            // answers to them arrive.
            client.sent();
            client.broker->send(input.substr(4), sock::kDoNotWait);
            heard();
        };
        std::optional<std::uint32_t> used;
        const auto parse = [&](std::string_view input) {
            talk(input);
            do heard();
            while (testing_inet::live_sockets() != 1);
            // The first input sets the measure, as some memory is taken once and kept. All later
            // ones have to come back to it.
            if (!used) used = heap::record().used;
            EXPECT_EQ(heap::record().used, used);
            EXPECT_TRUE(testing_net::pools_are_full());
        };
        testing_mutate::run(samples, parse, 300);
    });
}

// An input is a record behind its id.
TEST(Mqtt, MutatedFilesOfSubscriptionsDoNotHinderAConnect) {
    run([](const Socket& listener) {
        {
            Client client(listener);
            client.connect_quietly(config_of("id", false));
            client.subscribe("a/+", 2, 1);
        }
        std::string file(20136, 0);
        ASSERT_EQ(efs_get(kFile, file.data(), file.size()), std::ssize(file));
        // Behind the id the record has 24 bytes of its own and then the entry, here 32 bytes for
        // the filter "a/+".
        const std::string head = file.substr(128, 24), entry = file.substr(152, 32);
        std::string two = head + entry + entry;
        // Byte 19 goes from 1 to 2 with the second entry, and byte 28, the first character of the
        // first entry's filter, makes it "b/+", so that the two differ.
        two[19] = 2;
        two[28] = 'b';
        const auto parse = [&](std::string_view input) {
            std::string altered = file.substr(0, 128).append(input);
            // Fills up with zeros to the size of a whole record, whatever the length of the input.
            altered.resize(file.size());
            ASSERT_EQ(efs_put(kFile, altered.data(), altered.size(), kEfsTruncate, 0644), 0);
            Client client(listener);
            EXPECT_EQ(client.connect(config_of("id", false), kResumed), 0);
            const std::string told = client.after("\x30\5\0\3a/b"s);
            // The record may be restored or left out, in whole or in part, and a message arrives
            // on top of it. What counts is that the connect is told as a success.
            EXPECT_NE(told.find("reason 0;"), told.npos);
        };
        testing_mutate::run({head + entry, two}, parse, 300);
    });
}

}  // namespace
