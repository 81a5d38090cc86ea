/*
 * Runs the parameter checks and the LwM2M conversions over tables of texts, with the expected
 * result beside each. A null result, or one other than 1 for LwM2M, marks a text that must not be
 * converted. Texts are copied into local buffers where the function under test changes them in
 * place.
 */
#include "m2m/at/param/param.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <vector>

#include "m2m/at/param/lwm2m_values.h"

namespace {

TEST(Parameters, Numbers) {
    // The pairs differ in one respect each: "-5" needs a length of 2 because its sign counts, and
    // "+5" passes only where a plus is allowed. Kind 7 is none of the three, so "xy" is measured
    // but its characters are not checked.
    constexpr struct {
        const char* text;
        std::uint32_t kind, longest;
        bool allow_plus;
        const char* left;  // null: refused
    } kCases[] = {
        {"0005", AT_PARAM_UNSIGNED, 1, false, "5"},
        {"000", AT_PARAM_UNSIGNED, 1, false, "0"},
        {"-5", AT_PARAM_DECIMAL, 1, false, nullptr},
        {"-5", AT_PARAM_DECIMAL, 2, false, "-5"},
        {"+5", AT_PARAM_DECIMAL, 2, false, nullptr},
        {"+5", AT_PARAM_DECIMAL, 2, true, "+5"},
        {"-", AT_PARAM_DECIMAL, 2, false, nullptr},
        {"", AT_PARAM_DECIMAL, 2, false, nullptr},
        {"", AT_PARAM_UNSIGNED, 2, false, nullptr},
        {"", AT_PARAM_HEX, 2, false, nullptr},
        {"00fF", AT_PARAM_HEX, 2, false, "fF"},
        {"0g", AT_PARAM_HEX, 2, false, nullptr},
        {"xy", 7, 2, false, "xy"},
    };
    for (const auto& one : kCases) {
        char text[8];
        std::strcpy(text, one.text);
        // Both the verdict and the shortened text come from this one call.
        const bool passes = at_param_check_number(text, one.kind, one.longest, one.allow_plus);
        EXPECT_EQ(one.left != nullptr, passes) << one.text;
        if (one.left != nullptr) {
            EXPECT_STREQ(one.left, text);
        }
    }
}

TEST(Parameters, QuotesAndEscapes) {
    // The rows lie at the edges of the kinds: 7F is one above the last printable character, 1A is
    // below the first, and 80 needs an eighth bit. In the last row the closing quote stands where
    // the second digit should be, so the length suffices but the digits don't.
    constexpr struct {
        const char* text;
        std::uint32_t mode, kind;
        const char* result;  // null: refused
    } kCases[] = {
        {"ab", AT_ESCAPE_ACCEPTED, AT_ESCAPE_PRINTABLE, "ab"},
        {"\"a\\2Cb\"", AT_ESCAPE_ACCEPTED, AT_ESCAPE_PRINTABLE, "a,b"},
        {"a\\2Cb", AT_ESCAPE_ACCEPTED, AT_ESCAPE_PRINTABLE, nullptr},
        {"a\\2Cb", AT_ESCAPE_NONE, AT_ESCAPE_PRINTABLE, "a\\2Cb"},
        {"ab", AT_ESCAPE_QUOTED, AT_ESCAPE_ALL, nullptr},
        {"\"a\"b", AT_ESCAPE_NONE, AT_ESCAPE_ALL, nullptr},
        {"\"\\7F\"", AT_ESCAPE_QUOTED, AT_ESCAPE_PRINTABLE, nullptr},
        {"\"\\1A\"", AT_ESCAPE_QUOTED, AT_ESCAPE_PRINTABLE, nullptr},
        {"\"\\80\"", AT_ESCAPE_QUOTED, AT_ESCAPE_7_BITS, nullptr},
        {"\"\\1b\\00\"", AT_ESCAPE_QUOTED, AT_ESCAPE_NO_ZERO, "\x1b\xff"},
        {"\"\\e9\"", AT_ESCAPE_QUOTED, AT_ESCAPE_ALL, "\xe9"},
        {"\"\\4\"", AT_ESCAPE_QUOTED, AT_ESCAPE_ALL, nullptr},
    };
    for (const auto& one : kCases) {
        char text[16];
        std::strcpy(text, one.text);
        // Input and output are the same buffer, so this also tests that writing never overtakes
        // reading.
        EXPECT_EQ(one.result != nullptr, at_param_unquote_checked(text, text, one.mode, one.kind))
            << one.text;
        if (one.result != nullptr) {
            EXPECT_STREQ(one.result, text);
        }
    }
}

TEST(Parameters, HexadecimalText) {
    std::uint8_t bytes[3];
    EXPECT_EQ(2U, at_hex_to_bytes("0aF1", bytes));
    EXPECT_EQ(0x0A, bytes[0]);
    EXPECT_EQ(0xF1, bytes[1]);
    char text[] = "4142";
    std::uint16_t length = 4;
    at_hex_to_bytes_in_place(text, &length);
    // Built with the length, since the conversion adds no NUL: the buffer now holds "AB42".
    EXPECT_EQ("AB", std::string(text, length));
    // Two bytes make four digits and a NUL, which fill the five characters of the buffer exactly.
    at_bytes_to_hex(text, bytes, 2);
    EXPECT_STREQ("0AF1", text);
}

TEST(Parameters, Lwm2mValues) {
    using Bytes = std::vector<std::uint8_t>;
    // The expected bytes are those of a little-endian machine: 258 is 0x0102 and begins with 2, 1,
    // and 3.0 is 0x4008000000000000 with its 0x08, 0x40 at the end. 2147483648 is one more than 32
    // signed bits hold. Type 8 is unknown to the conversion, hence 0 and not -1.
    const struct {
        std::uint32_t type;
        std::string text;
        int result;
        Bytes value = {};
    } kCases[] = {
        {ATLWM2M_STRING, "ab", 1, {'a', 'b'}},
        {ATLWM2M_INTEGER, "-2", 1, {0xFE, 0xFF, 0xFF, 0xFF}},
        {ATLWM2M_INTEGER, "+7", 1, {7, 0, 0, 0}},
        {ATLWM2M_INTEGER, "+", -1},
        {ATLWM2M_INTEGER, "12.5", -1},
        {ATLWM2M_INTEGER, "2147483648", -1},
        {ATLWM2M_FLOAT, "3", -1},
        {ATLWM2M_FLOAT, "3.0", 1, {0, 0, 0, 0, 0, 0, 0x08, 0x40}},
        {ATLWM2M_BOOLEAN, "1", 1, {1}},
        {ATLWM2M_BOOLEAN, "2", -1},
        {ATLWM2M_OPAQUE, "ABC", -1},
        {ATLWM2M_OPAQUE, "ABxy", -1},
        {ATLWM2M_TIME, "258", 1, {2, 1, 0, 0, 0, 0, 0, 0}},
        {ATLWM2M_TIME, "-1", -1},
        {8, "1:2", 0},
    };
    for (const auto& one : kCases) {
        // Refused rows name no bytes and get 8, enough for the widest number, so that lack of room
        // can't be the cause of the refusal.
        Bytes value(one.value.empty() ? 8 : one.value.size());
        EXPECT_EQ(one.result, atlwm2m_convertDataForWrite(one.type, one.text.c_str(), value.data(),
                                                          int(value.size())))
            << one.text;
        if (one.result == 1) {
            EXPECT_EQ(one.value, value) << one.text;
            // The buffer was made as long as the expected value, and the announced size must agree
            // with it.
            EXPECT_EQ(int(value.size()),
                      atlwm2m_getDataSizeForType(one.type, one.text.c_str(), 512));
            // One byte less must be refused, which shows that 1 was not returned for a value cut
            // short.
            EXPECT_NE(1, atlwm2m_convertDataForWrite(one.type, one.text.c_str(), value.data(),
                                                     int(value.size()) - 1))
                << "no room for " << one.text;
        }
    }
    Bytes value(150);
    // 300 digits are 150 bytes, again without a byte to spare.
    EXPECT_EQ(1, atlwm2m_convertDataForWrite(ATLWM2M_OPAQUE, std::string(300, 'A').c_str(),
                                             value.data(), 150));
    EXPECT_EQ(Bytes(150, 0xAA), value);
}

}  // namespace
