#include "platform/mqttpacket/mqttpacket.h"

#include <gtest/gtest.h>

#include <string>

#include "platform/testing/mutate/mutate.h"

namespace {

using namespace mqttpacket;
using namespace std::literals;

std::string encoded(const auto& packet) {
    std::string bytes(encode({}, packet), 0);
    const Out room(reinterpret_cast<std::uint8_t*>(bytes.data()), bytes.size());
    EXPECT_EQ(encode(room, packet), std::ssize(bytes));
    EXPECT_EQ(encode(room.first(bytes.size() / 2), packet), 0);
    return bytes;
}

In bytes_of(std::string_view text) {
    return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

TEST(MqttPacket, Encodes) {
    const std::string_view filters[] = {"a/+", "#"};
    const std::uint8_t qos[] = {1, 2};
    const std::string long_text(65536, 'x');
    EXPECT_EQ(encoded(Connect{300, true, "id"}), "\x10\x0E\0\4MQTT\4\2\1\x2C\0\2id"s);
    EXPECT_EQ(encoded(Connect{0, false, "", Connect::Will{"t", "m", 2, true}, "u", "p"}),
              "\x10\x18\0\4MQTT\4\xF4\0\0\0\0\0\1t\0\1m\0\1u\0\1p"s);
    EXPECT_EQ(encoded(Publish{true, 1, true, 0x102, "t", "hi"}), "\x3B\7\0\1t\1\2hi"s);
    EXPECT_EQ(encoded(Publish{false, 0, false, 9, "t", long_text}).substr(0, 8),
              "\x30\x83\x80\4\0\1tx"s);
    EXPECT_EQ(encoded(Ack{kPubrel, 7}), "\x62\2\0\7"s);
    EXPECT_EQ(encoded(Ack{kPubcomp, 7}), "\x70\2\0\7"s);
    EXPECT_EQ(encoded(Subscribe{1, filters, qos}), "\x82\x0C\0\1\0\3a/+\1\0\1#\2"s);
    EXPECT_EQ(encoded(Unsubscribe{1, filters}), "\xA2\x0A\0\1\0\3a/+\0\1#"s);
    EXPECT_EQ(encoded(kPingreq) + encoded(kDisconnect), "\xC0\0\xE0\0"s);
    EXPECT_EQ(encoded(Publish{false, 0, false, 0, long_text, ""}), "");
    EXPECT_EQ(encoded(Publish{false, 3, false, 1, "t", ""}), "");
}

TEST(MqttPacket, DecodesOnlyWhatIsWhole) {
    Connack connack;
    Publish publish;
    Ack ack;
    Suback suback;
    ASSERT_EQ(decode(bytes_of("\x20\2\1\5"), connack), 1);
    EXPECT_TRUE(connack.session_present && connack.code == 5);
    ASSERT_EQ(decode(bytes_of("\x3D\7\0\1t\1\2hi"sv), publish), 1);
    EXPECT_TRUE(publish.dup && publish.qos == 2 && publish.retain && publish.id == 0x102);
    EXPECT_TRUE(publish.topic == "t" && publish.payload == "hi");
    ASSERT_EQ(decode(bytes_of("\xB0\2\1\2"), ack), 1);
    EXPECT_TRUE(ack.type == kUnsuback && ack.id == 0x102);
    ASSERT_EQ(decode(bytes_of("\x90\4\1\2\1\x80"), suback), 1);
    EXPECT_TRUE(suback.id == 0x102 && suback.codes.size() == 2 && suback.codes[1] == kRefused);

    for (const std::string_view bad :
         {""sv, "\x20"sv, "\x20\3\0\0"sv, "\x20\1\0"sv, "\x30\3\0\2t"sv, "\x32\4\0\1t\1"sv,
          "\x30\x80\x80\x80\x80\0"sv, "\x40\3\0\1\0"sv, "\x60\2\0\1"sv, "\x90\2\0\1"sv,
          "\x90\3\0\1\3"sv}) {
        const In in = bytes_of(bad);
        EXPECT_EQ(decode(in, connack) + decode(in, publish) + decode(in, ack) + decode(in, suback),
                  0)
            << testing::PrintToString(bad);
    }
}

TEST(MqttPacket, MutatedPacketsAreRefusedOrSurviveEncodingAgain) {
    const auto parse = [](std::string_view input) {
        Connack connack;
        Publish publish, again;
        Ack ack;
        Suback suback;
        const In in = bytes_of(input);
        const bool is_publish = decode(in, publish), is_suback = decode(in, suback);
        EXPECT_LE(decode(in, connack) + decode(in, ack) + is_publish + is_suback, 1);
        if (is_suback) {
            for (const int code : suback.codes) EXPECT_TRUE(code <= 2 || code == kRefused);
        }
        if (!is_publish || publish.qos > kHighestQos) return;
        const std::string bytes = encoded(publish);
        ASSERT_EQ(decode(bytes_of(bytes), again), 1);
        EXPECT_TRUE(again.topic == publish.topic && again.payload == publish.payload);
    };
    testing_mutate::run({"\x20\2\1\5"s, "\x3D\7\0\1t\1\2hi"s, "\x62\2\0\7"s, "\x90\4\1\2\1\x80"s,
                         "\x30\x83\1\0\1t"s + std::string(128, 'x')},
                        parse, 20'000);
}

}  // namespace
