#include "m2m/lwm2m/sms/pdu.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "m2m/lwm2m/base/testing.h"
#include "m2m/lwm2m/sms/cipher.h"

namespace {

std::vector<std::uint8_t> bytes(const std::string& digits) {
    std::vector<std::uint8_t> all;
    for (std::size_t at = 0; at < digits.size(); at += 2) {
        all.push_back(std::stoi(digits.substr(at, 2), nullptr, 16));
    }
    return all;
}

// "SENDER ALPHABET DATA", with "wap" for the alphabet of a push
std::string decoded(const std::vector<std::uint8_t>& pdu) {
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
        for (const auto& [pdu, expected] : cases) EXPECT_EQ(expected, decoded(bytes(pdu))) << pdu;
        for (std::size_t digits = 2; digits < kGreeting.size(); digits += 2) {
            EXPECT_EQ("refused", decoded(bytes(kGreeting.substr(0, digits))));
        }
    });
}

TEST(SmsBase64, SkipsForeignCharacters) {
    std::uint8_t out[4] = {};
    EXPECT_EQ(4, lwm2m_base64_decode("Zm 9\xFFv=Yg", out));
    EXPECT_EQ("foob", std::string(out, out + 4));
    EXPECT_EQ(-1, lwm2m_base64_decode("Zm9vYmE=", out));
}

}  // namespace
