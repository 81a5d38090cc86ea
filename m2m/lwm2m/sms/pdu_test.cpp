#include "m2m/lwm2m/sms/pdu.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "m2m/lwm2m/base/testing.h"
#include "m2m/lwm2m/sms/cipher.h"
#include "platform/bytes/testing.h"
#include "platform/testing/mutate/mutate.h"

namespace {

// "SENDER ALPHABET DATA", with "wap" for the alphabet of a push
std::string decoded(const std::string& digits) {
    const std::string bytes = testing_bytes::from_hex(digits);
    const std::vector<std::uint8_t> pdu(bytes.begin(), bytes.end());
    lwm2m::sms::Message message{};
    if (!pduToPayload(pdu, &message)) return "refused";
    return message.sender +
           (' ' + (message.is_wap_push ? "wap" : std::to_string(message.alphabet))) + ' ' +
           std::string(message.data, message.data + message.length);
}

// From "12", with this coding scheme and then the length and the data.
std::string from_12(const char* first_octet, const char* scheme, const std::string& rest) {
    return std::string("00") + first_octet + "02812100" + scheme + "00000000000000" + rest;
}

std::string from(const std::string& address) {
    return "0004" + address +
           "0000"
           "0000000000000000";
}

const std::string kGreeting =
    "07911326040000F0040B911346610089F60000208062917314080CC8F71D14969741F977FD07";

TEST(SmsPdu, IsDecodedOrRefused) {
    const std::pair<std::string, const char*> cases[] = {
        {kGreeting, "+31641600986 1 How are you?"},
        {from_12("04", "04", "026869"), "12 2 hi"},
        {from_12("04", "F5", "026869"), "12 2 hi"},
        {from_12("04", "0C", "026869"), "12 2 hi"},
        {from_12("04", "E0", "026869"), "12 3 hi"},
        {from_12("04", "44", "02E834"), "12 1 hi"},
        {from_12("44", "00", "09050003010201D069"), "12 1 hi"},
        {from_12("44", "04", "0C0605040B8423F00106006869"), "12 wap hi"},
        {from_12("44", "04", "0F0605040B8423F0010603C4AF9A6869"), "12 wap hi"},
        {from_12("44", "04", "0C0605040B8423F00106036869"), "12 wap "},
        {from_12("44", "04",
                 "0B06050416331633"
                 "40026869"),
         "12 2 @\2hi"},
        {from_12("44", "84",
                 "0600010203"
                 "6869"),
         "12 2 \1\2\3hi"},
        {from("07911AA2"
              "43FB"),
         "*12*+34# 1 "},
        {from("04911AB2"), "*12#+ 1 "},
        {from("03FF21F3"), "123 1 "},
        {from("2E81" + std::string(46, '1')), " 1 "},
        {from("04D02143"), " 1 "},
        {from_12("01", "04", "026869"), "refused"},
        {from_12("04", "1C", "026869"), "refused"},
        {from_12("44", "04", "020568"), "refused"},
        {from_12("44", "00", "010000"), "refused"},
        {from_12("04", "00", "FF" + std::string(448, '1')), "refused"},
        {from_12("04", "04", "C8" + std::string(400, '1')), "refused"},
        {"FF0402", "refused"},
        {"0004FF81", "refused"},
    };
    testing_agent::run([&] {
        for (const auto& [pdu, expected] : cases) EXPECT_EQ(expected, decoded(pdu)) << pdu;
        for (std::size_t digits = 2; digits < kGreeting.size(); digits += 2) {
            EXPECT_EQ("refused", decoded(kGreeting.substr(0, digits)));
        }
    });
}

TEST(SmsPdu, Mutated) {
    std::vector<std::string> samples;
    for (const std::string& pdu :
         {kGreeting, from_12("44", "00", "09050003010201D069"),
          from_12("44", "04", "0C0605040B8423F00106006869"), from("07911AA243FB")}) {
        samples.push_back(testing_bytes::from_hex(pdu));
    }
    testing_agent::run([&] {
        testing_mutate::run(samples, [](std::string_view input) {
            lwm2m::sms::Message message{};
            const std::span pdu(reinterpret_cast<const std::uint8_t*>(input.data()), input.size());
            if (!pduToPayload(pdu, &message)) return;
            ASSERT_LT(message.length, sizeof message.data);
            EXPECT_EQ(0, message.data[message.length]);
            EXPECT_EQ(0, message.sender[sizeof message.sender - 1]);
        });
    });
}

TEST(SmsBase64, SkipsForeignCharacters) {
    std::uint8_t out[4] = {};
    EXPECT_EQ(4, lwm2m_base64_decode("Zm 9\xFFv=Yg", out));
    EXPECT_EQ("foob", std::string(out, out + 4));
    EXPECT_EQ(-1, lwm2m_base64_decode("Zm9vYmE=", out));
}

}  // namespace
