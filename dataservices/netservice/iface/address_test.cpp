/*
 * Checks the conversion of address text to bytes and back, for IPv4 (family 2) and IPv6 (family
 * 3). The two table tests send each text through round_trip, so one expected string covers parsing
 * and printing together, or holds the parser's message where the text is refused. The last test
 * calls the functions directly, for another family, a null text and an output buffer that is one
 * byte too short.
 */
#include "dataservices/netservice/iface/address.h"

#include <gtest/gtest.h>

#include <string>

namespace {

// The text's address as text again, or why it is none.
std::string round_trip(int family, const char* text) {
    std::uint8_t address[16];
    char out[net::kIpv6TextSize];
    if (net::inet_pton(family, text, address) != 0) return net::inet_pton_error();
    return net::inet_ntop(family, address, out, sizeof out);
}

TEST(Address, Ipv4Texts) {
    const char* refused = "IPv4 address parse failure";
    // A short text puts its last number into the last byte: 10.1 is 10.0.0.1. 4294967297 is 2^32 +
    // 1 and would pass for 1 if the sum wrapped in 32 bits.
    const std::pair<const char*, const char*> cases[] = {
        {"10.0.2.255", "10.0.2.255"}, {"10.1", "10.0.0.1"},   {"10.1.2", "10.0.1.2"},
        {"1.2.3.256", refused},       {"1.2.3.4.5", refused}, {"12", refused},
        {"1.2.3.a", refused},         {"", refused},          {"1.2.3.4294967297", refused},
    };
    for (const auto& [text, expected] : cases) EXPECT_EQ(round_trip(2, text), expected) << text;
    EXPECT_EQ(net::inet_addr("1.2.3.4"), 0x04030201u);
    EXPECT_EQ(net::inet_addr("1.2.3.400"), 0u);
}

TEST(Address, Ipv6Texts) {
    // Only the first run of zero groups is shortened, even a single one and even if a longer run
    // follows. Parsing ends at a blank.
    const std::pair<const char*, const char*> cases[] = {
        {"::", "::"},
        {"::1", "::1"},
        {"1::", "1::"},
        {"fe80:0:0:0:0:0:0:1", "FE80::1"},
        {"fd00:0:0:2::15 and more", "FD00::2:0:0:0:15"},
        {"1:0:3:4:5:6:7:0", "1::3:4:5:6:7:0"},
        {":2:3:4:5:6:7:8", "::2:3:4:5:6:7:8"},
        {"::2:3:4:5:6:7:8", "::2:3:4:5:6:7:8"},
        {"1:2:3:4:5:6:7::", "1:2:3:4:5:6:7::"},
        {"ffff:ffff:ffff:ffff:ffff:ffff:ffff:0abc", "FFFF:FFFF:FFFF:FFFF:FFFF:FFFF:FFFF:ABC"},
        {"1:2", "must have 2-7 colons"},
        {"1:2:3:4:5:6:7:8:9", "must have 2-7 colons"},
        {"1:2:3:4:5:6:7:8::", "must have 2-7 colons"},
        {"1:2:3", "too short - missing colon?"},
        {"1::g", "must be hex numbers or colons"},
        {"1::10000", "must be hex numbers or colons"},
        {"1::2::3", "must be hex numbers or colons"},
        {"::ffff:1.2.3.4", "must be hex numbers or colons"},
    };
    for (const auto& [text, expected] : cases) EXPECT_EQ(round_trip(3, text), expected) << text;
}

TEST(Address, OtherFamiliesAndShortBuffersAreRefused) {
    char out[9];
    ip_addr address = net::ipv4(10, 0, 2, 2);
    EXPECT_EQ(net::inet_pton(10, "::1", out), -1);
    EXPECT_EQ(net::inet_pton(2, nullptr, out), 1);
    // The text has eight characters, and the ninth byte is for the terminator.
    EXPECT_EQ(net::inet_ntop(2, &address, out, 8), nullptr);
    EXPECT_STREQ(net::inet_ntop(2, &address, out, 9), "10.0.2.2");
    EXPECT_EQ(net_hex_parse(" \t0x1aF,"), 0x1AFu);
}

}  // namespace
