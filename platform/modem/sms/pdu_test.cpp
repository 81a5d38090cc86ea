#include "platform/modem/sms/pdu.h"

#include <gtest/gtest.h>

#include "platform/modem/sms/alphabet.h"
#include "platform/testing/mutate/mutate.h"

namespace {

using namespace std::chrono;

using Bytes = std::vector<std::uint8_t>;

constexpr modem::ServiceTime kTime{sys_days(2024y / January / 31) + 11h + 5min + 9s, 4};

TEST(ShortMessage, DeliveredText) {
    const auto tpdu = modem::deliver_text("+15550001111", "hello", kTime);
    ASSERT_TRUE(tpdu);
    EXPECT_EQ((Bytes{0x04, 11,   0x91, 0x51, 0x55, 0x00, 0x10, 0x11, 0xF1, 0x00, 0x00, 0x42,
                     0x10, 0x13, 0x21, 0x50, 0x90, 0x40, 5,    0xE8, 0x32, 0x9B, 0xFD, 0x06}),
              *tpdu);
    const auto message = modem::read_message(*tpdu);
    ASSERT_TRUE(message);
    EXPECT_EQ("+15550001111", message->number);
    EXPECT_EQ("24/01/31,12:05:09+04", message->time);
    EXPECT_EQ("hello", message->text);
}

TEST(ShortMessage, SubmittedText) {
    const auto tpdu = modem::submit_text("123", "a");
    ASSERT_TRUE(tpdu);
    EXPECT_EQ((Bytes{0x01, 0, 3, 0x81, 0x21, 0xF3, 0, 0, 1, 'a'}), *tpdu);
    EXPECT_EQ("a", modem::read_message(*tpdu)->text);
}

TEST(ShortMessage, PushHasAHeaderBeforeItsData) {
    const Bytes data{0x01, 0x06};
    const auto tpdu = modem::deliver_push("123", data, kTime);
    ASSERT_TRUE(tpdu);
    EXPECT_EQ(0x44, tpdu->front());
    const Bytes end{9, 6, 5, 4, 0x0B, 0x84, 0x23, 0xF0, 1, 6};
    EXPECT_EQ(end, Bytes(tpdu->end() - end.size(), tpdu->end()));
    EXPECT_EQ("0106", modem::read_message(*tpdu)->text);
}

TEST(ShortMessage, EveryLengthOfTextComesBack) {
    std::string text;
    for (int length = 0; length <= 160; ++length) {
        const auto tpdu = modem::submit_text("1", text);
        ASSERT_TRUE(tpdu);
        EXPECT_EQ(text, modem::read_message(*tpdu)->text);
        text += static_cast<char>('A' + length % 26);
    }
    EXPECT_FALSE(modem::submit_text("1", text)) << "161 characters";
}

TEST(ShortMessage, Alphabets) {
    for (const char* text : {"@ £ü{}[]€~", "Straße_$"}) {
        const auto tpdu = modem::submit_text("1", text);
        ASSERT_TRUE(tpdu);
        EXPECT_EQ(text, modem::read_message(*tpdu)->text);
    }
    const auto other = modem::submit_text("1", "жЖ😀");
    ASSERT_TRUE(other);
    EXPECT_EQ("04360416D83DDE00", modem::read_message(*other)->text);
    EXPECT_FALSE(modem::submit_text("1", "\xFF"));
}

TEST(ShortMessage, CutShortIsNoMessage) {
    const auto whole = modem::deliver_push("+12", Bytes(10), kTime);
    for (std::size_t size = 0; size < whole->size(); ++size) {
        EXPECT_FALSE(modem::read_message(std::span(*whole).first(size))) << size;
    }
}

TEST(ShortMessage, CentreAddress) {
    const Bytes field{7, 0x91, 0x51, 0x55, 0x00, 0x90, 0x99, 0xF9};
    EXPECT_EQ(field, modem::centre_field("+15550009999"));
    EXPECT_EQ("+15550009999", modem::read_centre(field)->number);
    EXPECT_EQ(8u, modem::read_centre(field)->size);
    EXPECT_EQ(Bytes{0}, modem::centre_field(""));
    EXPECT_EQ(1u, modem::read_centre(Bytes{0, 9})->size);
    EXPECT_FALSE(modem::read_centre(std::span(field).first(7)));
}

TEST(Pdu, MutatedMessagesAreReadWithinTheirBytes) {
    std::vector<std::string> samples;
    const std::uint8_t data[] = {1, 6, 3};
    for (const auto& tpdu :
         {modem::deliver_text("+4917", "hello {world}", {}), modem::deliver_push("123", data, {}),
          modem::submit_text("555", "\xE2\x98\x83")}) {
        samples.emplace_back(tpdu->begin(), tpdu->end());
    }
    const auto parse = [](std::string_view input) {
        const std::span bytes(reinterpret_cast<const std::uint8_t*>(input.data()), input.size());
        modem::read_message(bytes);
        EXPECT_LE(modem::read_centre(bytes).value_or(modem::Centre{}).size, input.size());
    };
    testing_mutate::run(samples, parse, 10'000);
}

}  // namespace
