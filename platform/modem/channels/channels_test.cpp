#include "platform/modem/channels/channels.h"

#include <gtest/gtest.h>

#include <string>
#include <string_view>
#include <vector>

#include "platform/hw/interrupts.h"

namespace {

std::span<const std::uint8_t> bytes(std::string_view text) {
    return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

std::string read(modem::ChannelEnd& end, std::size_t most = 65536) {
    std::vector<std::uint8_t> buffer(most);
    const std::size_t count = end.read(buffer);
    return {buffer.begin(), buffer.begin() + count};
}

TEST(Channels, CarryBytesPastTheEndOfTheirStore) {
    modem::Channel& at = modem::channel(1025);
    std::string sent, got;
    for (char letter = 'a'; letter <= 'z'; ++letter) {
        const std::string text(3001, letter);
        sent += text;
        ASSERT_EQ(at.firmware.write(bytes(text)), text.size());
        got += read(at.modem, 2999);
    }
    EXPECT_EQ(at.firmware.unread(), sent.size() - got.size());
    got += read(at.modem);
    EXPECT_EQ(got, sent);
    EXPECT_EQ(at.firmware.unread(), 0U);

    const std::string much(20'000, 'x');
    const std::size_t taken = at.modem.write(bytes(much));
    EXPECT_EQ(taken, 16384U);
    EXPECT_EQ(at.modem.room(), 0U);
    EXPECT_EQ(read(at.firmware).size(), taken);
}

TEST(Channels, TheControlChannelKeepsPackets) {
    modem::Channel& control = modem::channel(1074);
    EXPECT_EQ(control.firmware.write(bytes("one")), 3U);
    EXPECT_EQ(control.firmware.write(bytes("twotwo")), 6U);
    EXPECT_EQ(read(control.modem, 2), "") << "no piece of a packet";
    EXPECT_EQ(read(control.modem), "one");
    EXPECT_EQ(read(control.modem), "twotwo");
    EXPECT_EQ(read(control.modem), "");

    const std::string large(8000, 'x');
    EXPECT_EQ(control.firmware.write(bytes(large)), large.size());
    EXPECT_EQ(control.firmware.write(bytes(large)), large.size());
    EXPECT_EQ(control.firmware.write(bytes(large)), 0U) << "whole or not at all";
    EXPECT_EQ(read(control.modem), large);
}

TEST(Channels, OthersExistWhileTheModemHoldsThem) {
    EXPECT_NE(modem::find_channel(1045), nullptr);
    EXPECT_EQ(modem::find_channel(0x0402), nullptr);
    modem::channel(0x0402).modem.attach([](void*) {}, nullptr);
    EXPECT_EQ(modem::find_channel(0x0402), &modem::channel(0x0402));
    modem::channel(0x0402).modem.detach();
    EXPECT_EQ(modem::find_channel(0x0402), nullptr);
}

TEST(Channels, TellTheFirmwareByAnInterrupt) {
    hw::interrupt_register(
        modem::kChannelLine, [](void*) {}, nullptr, hw::Trigger::kRisingEdge);
    const auto told = [] {
        const bool pending = hw::interrupt_pending(modem::kChannelLine);
        hw::interrupt_clear(modem::kChannelLine);
        return pending;
    };
    modem::Channel& at = modem::channel(1035);
    at.modem.write(bytes("x"));
    EXPECT_FALSE(told()) << "nobody there";
    at.firmware.attach();
    at.modem.drive(modem::kCd, true);
    EXPECT_TRUE(told());
    EXPECT_EQ(at.firmware.lines(), modem::kCd);
    at.modem.drive(modem::kCd, true);
    EXPECT_FALSE(told()) << "no change";
    at.modem.write(bytes("y"));
    EXPECT_TRUE(told());
    EXPECT_EQ(read(at.firmware), "xy");
    at.modem.detach();
    EXPECT_TRUE(told());
    EXPECT_EQ(at.firmware.lines(), 0);
}

}  // namespace
