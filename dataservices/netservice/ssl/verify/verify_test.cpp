#include "dataservices/netservice/ssl/verify/verify.h"

#include <gtest/gtest.h>

#include "dataservices/netservice/ssl/verify/uri.h"

namespace {

using namespace ssl;
using namespace std::string_literals;
using Names = std::vector<std::string>;

// Before the time services have started, it is the first second of 1980-01-06.
constexpr tls::Time kBefore{1980, 1, 5, 23, 59, 59};
constexpr tls::Time kNow{1980, 1, 6, 0, 0, 0};
constexpr tls::Time kAfter{1980, 1, 6, 0, 0, 1};

tls::Certificate named(std::optional<std::string> common_name, Names dns_names = {},
                       Names uris = {}, std::vector<std::vector<std::uint8_t>> addresses = {}) {
    return {common_name, dns_names, uris, kBefore, kAfter, {}, {}, addresses};
}

tls::Certificate valid(tls::Time from, tls::Time to) { return {"a.b", {}, {}, from, to, {}, {}}; }

TEST(Verify, MatchesNames) {
    const std::tuple<tls::Certificate, const char*, bool> cases[] = {
        {named("Srv.Example"), "srv.EXAMPLE", true},
        {named("srv.example"), "srv.example.evil", false},
        {named("*.b.c"), "a.b.c", true},
        {named("*.b.c"), "b.c", true},
        {named("*.b.c"), "x.a.b.c", false},
        {named("*.b.c"), "ab.c", false},
        {named("*.0.0.1"), "10.0.0.1", false},
        {named("x", {"b.c", "*.B.c"}), "a.b.c", true},
        {named("x", {"*.b.c"}), "b.c", false},
        {named("x", {"*.b.c"}), ".b.c", false},
        {named("x", {"*.b.c"}), "x.a.b.c", false},
        {named("x", {"*.0.0.1"}), "10.0.0.1", false},
        {named("x", {"srv"}, {}, {{10, 0, 0, 1}}), "10.0.0.1", true},
        {named("x", {"srv"}, {}, {{10, 0, 0, 1}}), "10.0.0.2", false},
        {named("x", {}, {}, {{0x20, 1, 0xD, 0xB8, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1}}),
         "2001:db8::1", true},
        {named("10.0.0.1"), "10.0.0.1", true},
        {named("x", {"y", "A.b.c"}), "a.b.c", true},
        {named("x"), "", true},
        {named(std::nullopt, {"x"}), "", false},
        {named("coap://10.0.0.1"), "10.0.0.1", true},
        {named("coap://host"), "host", false},
        {named("x", {}, {"urn:dev:1"}), "urn:dev:1", true},
        {named("x", {}, {"coaps://10.0.0.1:5684"}), "10.0.0.1", true},
        {named("x", {}, {"coaps://10.0.0.11:5684"}), "10.0.0.1", false},
        {named("x", {}, {"https://10.0.0.1"}), "10.0.0.1", false},
        {named("x", {}, {"coaps://[2001:DB8::1]:5684"}), "2001:db8::1", true},
    };
    for (const auto& [certificate, name, matches] : cases) {
        EXPECT_EQ(ssl_cert_match_name(certificate, name), matches)
            << certificate.common_name.value_or("") << " for " << name;
    }
}

TEST(Verify, AUriIsCutToItsBuffer) {
    char buffer[64];
    EXPECT_EQ(connection_parse_uri(("coap://" + std::string(200, 'h')).c_str(), buffer),
              std::string(56, 'h'));
    for (const char* broken : {"coap://", "coaps://[::1", "coap:/host", ""}) {
        EXPECT_EQ(connection_parse_uri(broken, buffer), nullptr) << broken;
    }
}

TEST(Verify, TheFirstAndTheLastSecondCount) {
    EXPECT_TRUE(ssl_cert_check_validity(valid(kNow, kNow)));
    EXPECT_TRUE(ssl_cert_check_validity(valid({1950, 12, 31, 0, 0, 0}, {2050, 1, 1, 0, 0, 0})));
    EXPECT_FALSE(ssl_cert_check_validity(valid(kBefore, kBefore)));
    EXPECT_FALSE(ssl_cert_check_validity(valid(kAfter, kAfter)));
}

TEST(Verify, GivesOneResultAndTheAlertForIt) {
    const tls::Certificate good[] = {valid(kNow, kNow), valid(kNow, kNow)};
    const tls::Certificate expired[] = {valid(kNow, kNow), valid(kBefore, kBefore),
                                        valid(kNow, kNow)};
    const tls::Certificate young[] = {valid({2000, 1, 1, 0, 0, 0}, {2200, 1, 1, 0, 0, 0})};
    const tls::Certificate old[] = {valid(kBefore, {2020, 1, 1, 0, 0, 0})};
    const std::tuple<Peer, ssl_verify_policy, Result, int> cases[] = {
        {{false, young, true, true}, {1, 1, 1, "a.b"}, kBadValidity, 45},
        {{false, young, true, true}, {1, kTimeMayBeUnset, 1, "a.b"}, kAccepted, 0},
        {{false, young, true, false}, {1, kTimeMayBeUnset, 1, "a.b"}, kNotTrusted, 42},
        {{false, old, true, true}, {1, kTimeMayBeUnset, 1, "a.b"}, kBadValidity, 45},
        {{false, good, true, true}, {1, 1, 1, "a.b"}, kAccepted, 0},
        {{false, good, false, false}, {1, 1, 1, "a.b"}, kAccepted, 0},
        {{false, good, true, false}, {1, 1, 1, "a.b"}, kNotTrusted, 42},
        {{false, good, true, false}, {1, 1, 0, "a.b"}, kNotTrusted, 0},
        {{false, good, true, true}, {2, 1, 1, "other"}, kBadName, 42},
        {{false, expired, true, true}, {1, 1, 1, "a.b"}, kBadValidity, 45},
        {{false, expired, true, true}, {1, 1, 1, "other"}, kNotTrusted, 45},
        {{false, expired, true, true}, {0, 2, 1, "other"}, kAccepted, 0},
        {{false, {}, false, false}, {0, 0, 1, ""}, kNotTrusted, 42},
        {{true, {}, true, false}, {1, 1, 1, "other"}, kAccepted, 0},
    };
    for (int row = 0; const auto& [peer, policy, result, alert] : cases) {
        const Verdict verdict = ssl_cert_verify(peer, policy, policy.match_name);
        EXPECT_EQ(verdict.result, result) << "row " << row;
        EXPECT_EQ(verdict.alert ? *verdict.alert : 0, alert) << "row " << row;
        ++row;
    }
}

TEST(Verify, AnIdentifierIsTheFirstKindOfNameThatThereIs) {
    const std::pair<tls::Certificate, std::string> cases[] = {
        {named("cn", {"a", "bc"}, {"u"}), "\2a\0bc"s},
        {named("cn", {}, {"u"}), "\4u"},
        {named("cn"), "\1cn"},
        {named(std::string(70, 'x')), "\1" + std::string(64, 'x')},
    };
    ssl_identifier identifier;
    for (auto [certificate, bytes] : cases) {
        bytes.resize(65);
        ASSERT_EQ(ssl_cert_get_identifier(&certificate, &identifier), 0);
        EXPECT_EQ(std::string(reinterpret_cast<const char*>(&identifier), 65), bytes);
    }
    const tls::Certificate nameless = named(std::nullopt);
    EXPECT_EQ(ssl_cert_get_identifier(&nameless, &identifier), -1);
}

}  // namespace
