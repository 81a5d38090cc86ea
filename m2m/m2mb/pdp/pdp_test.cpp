#include "m2m/m2mb/pdp/pdp.h"

#include <deque>

#include "m2m/m2mb/pdp/testing.h"
#include "platform/modem/services/calls.h"
#include "platform/modem/services/profiles.h"

namespace {

using testing_dss::script;
using testing_pdp::Client;

void run(const std::function<void()>& body) {
    testing_m2mb::run({.modem = true, .starts = {testing_pdp::start}}, body);
}

bool is_active(std::uint8_t cid) {
    std::uint8_t status = 9;
    EXPECT_EQ(m2mb_pdp_get_status(nullptr, cid, &status), 1);
    return status == 1;
}

TEST(Pdp, ACallThatDoesNotComeLeavesNothingBehind) {
    run([] {
        Client client;
        for (int i = 0; i < 25; ++i) {
            script("call refuse 33");
            ASSERT_EQ(client.request(1), 1);
            ASSERT_EQ(client.events(), "down");
        }
        script("down wds");
        for (int i = 0; i < 25; ++i) ASSERT_EQ(client.request(1), 0);
        EXPECT_EQ(client.events(), "");
        script("up wds");
        client.activate(1);
    });
}

TEST(Pdp, CallbacksMayEndHandlesAndActivateAgain) {
    run([] {
        Client first, ended, last;
        for (Client* client : {&first, &ended, &last}) ASSERT_EQ(client->request(1), 1);
        for (Client* client : {&first, &ended, &last}) EXPECT_EQ(client->events(), "up");
        first.hears = [&](std::uint32_t event) {
            if (event != M2MB_PDP_DOWN) return;
            EXPECT_EQ(m2mb_pdp_deinit(ended), 1);
            EXPECT_EQ(first.request(1), 1);
        };
        script("call drop 0 36");
        EXPECT_EQ(first.events(), "downup");
        EXPECT_EQ(ended.events(), "");
        EXPECT_EQ(last.events(), "down");
        EXPECT_TRUE(is_active(1));
    });
}

TEST(Pdp, AnActivationFailsWithoutAFreeHandle) {
    run([] {
        std::deque<testing_dss::Call> all;
        for (int i = 0; i < 20; ++i) all.emplace_back("a");
        Client client;
        EXPECT_EQ(client.request(1), 0);
        EXPECT_EQ(client.events(), "");
        all.clear();
        client.activate(1);
    });
}

TEST(Pdp, AContextIsItsHoldersAlone) {
    run([] {
        Client owner, other, stranger;
        owner.activate(1);
        EXPECT_EQ(m2mb_pdp_deactivate(stranger, 1), 1);
        other.activate(1);
        for (int i = 0; i < 2; ++i) EXPECT_EQ(m2mb_pdp_deactivate(other, 1), 1);
        EXPECT_EQ(owner.events(), "");
        EXPECT_TRUE(is_active(1));
        EXPECT_EQ(m2mb_pdp_deactivate(owner, 1), 1);
        EXPECT_EQ(owner.events(), "down");

        owner.request(1);
        other.request(1);
        EXPECT_EQ(m2mb_pdp_deactivate(other, 1), 1);
        other.events();
        EXPECT_EQ(owner.events(), "up");
        EXPECT_EQ(other.events(), "");
        EXPECT_EQ(m2mb_pdp_deactivate(owner, 1), 1);
        EXPECT_FALSE(is_active(1)) << "who left while it came up holds it no more";
    });
}

TEST(Pdp, UsersOfAContextMayWantAFamilyEach) {
    run([] {
        Client six, four, both;
        ip6_addr address;
        std::uint64_t sent = 0, received = 0;
        const auto has = [&](std::uint8_t version) {
            return m2mb_pdp_get_my_ip(nullptr, 1, version, &address) == 1;
        };
        six.activate(1, M2MB_PDP_IPV6);
        EXPECT_FALSE(has(M2MB_PDP_IPV4));
        four.activate(1, M2MB_PDP_IPV4);
        EXPECT_TRUE(has(M2MB_PDP_IPV4) && has(M2MB_PDP_IPV6));
        EXPECT_EQ(m2mb_pdp_get_traffic(1, &sent, &received), 1);
        both.activate(1, M2MB_PDP_IPV4V6);

        EXPECT_EQ(m2mb_pdp_deactivate(six, 1), 1);
        EXPECT_EQ(six.events(), "down");
        EXPECT_EQ(m2mb_pdp_deactivate(both, 1), 1);
        EXPECT_EQ(four.events(), "");
        EXPECT_TRUE(has(M2MB_PDP_IPV4) && is_active(1) && !has(M2MB_PDP_IPV6));
        six.activate(1, M2MB_PDP_IPV6);
        {
            Client brief;
            brief.activate(1, M2MB_PDP_IPV6);
        }
        EXPECT_EQ(m2mb_pdp_deactivate(six, 1), 1);
        EXPECT_EQ(six.events(), "down");
        EXPECT_FALSE(has(M2MB_PDP_IPV6)) << "the other one has let go too";
        six.activate(1, M2MB_PDP_IPV6);
        m2mb_pdp_deinit(six);
        EXPECT_EQ(m2mb_pdp_deactivate(both, 1), 1);
        EXPECT_TRUE(has(M2MB_PDP_IPV4) && !has(M2MB_PDP_IPV6)) << "who comes later may end it";
        EXPECT_EQ(m2mb_pdp_deactivate(four, 1), 1);
        EXPECT_FALSE(is_active(1));

        Client next;
        next.activate(1, M2MB_PDP_IPV6);
        four.events();
        four.activate(1, M2MB_PDP_IPV4);
        script("call drop 0 36");
        EXPECT_EQ(four.events() + next.events(), "downdown");
        EXPECT_FALSE(is_active(1));
        EXPECT_EQ(modem::calls().size(), 0u);
    });
}

TEST(Pdp, AContextStaysUpForWhoCannotHaveASecondFamily) {
    run([] {
        Client each, other;
        each.activate(1, M2MB_PDP_IPV4);
        script("call refuse 50");
        each.activate(1, M2MB_PDP_IPV6);
        EXPECT_EQ(modem::calls().size(), 1u);
        script("call refuse 50");
        EXPECT_EQ(other.request(1, M2MB_PDP_IPV6), 1);
        EXPECT_EQ(other.events(), "down");
        EXPECT_EQ(each.events(), "");

        each.activate(1, M2MB_PDP_IPV6);
        EXPECT_EQ(modem::calls().size(), 2u);
        EXPECT_EQ(m2mb_pdp_deactivate(each, 1), 1);
        EXPECT_EQ(each.events(), "down");
        EXPECT_EQ(modem::calls().size(), 0u);
    });
}

TEST(Pdp, AContextCanBeActivatedWhileItsEndOrStartIsUnanswered) {
    run([] {
        Client first, second;
        first.activate(1);
        script("late wds 0x21 3000");
        EXPECT_EQ(m2mb_pdp_deactivate(first, 1), 1);
        EXPECT_EQ(first.events(), "down");
        second.activate(1);
        testing_kernel::sleep_ms(20'000);
        EXPECT_EQ(second.events(), "");
        EXPECT_EQ(m2mb_pdp_deactivate(second, 1), 1);
        EXPECT_EQ(second.events(), "down");

        script("lose wds 0x20");
        EXPECT_EQ(first.request(1), 1);
        EXPECT_EQ(m2mb_pdp_deactivate(first, 1), 1);
        EXPECT_EQ(first.events(), "down");
        second.activate(1);
    });
}

TEST(Pdp, ActivationWritesTheProfileAndGivesAddresses) {
    run([] {
        Client client;
        const std::string apn(151, 'a'), password(128, 'p');
        EXPECT_EQ(m2mb_pdp_activate(client, 2, apn.c_str(), "", "", 0), 0);
        EXPECT_EQ(m2mb_pdp_activate(client, 2, "", "", password.c_str(), 0), 0);
        EXPECT_EQ(client.request(0) | client.request(20), 0);

        ASSERT_EQ(m2mb_pdp_activateProfile(client, 2, "own", "me", "secret", M2MB_PDP_IPV6, 2), 1);
        EXPECT_EQ(client.events(), "up");
        const modem::Profile profile = modem::profiles().at(2);
        EXPECT_EQ(std::tie(profile.apn, profile.user, profile.password, profile.pdp_type),
                  std::tuple("own", "me", "secret", 3u));
        ip6_addr address{};
        EXPECT_EQ(m2mb_pdp_get_my_ip(client, 2, M2MB_PDP_IPV4, &address), 0);
        EXPECT_EQ(m2mb_pdp_get_my_ip(client, 2, 2, &address), 0);
        EXPECT_EQ(m2mb_pdp_get_my_ip(client, 2, M2MB_PDP_IPV6, &address), 1);
        EXPECT_EQ(address, testing_net::kModule6);

        client.activate(1);
        ip_addr servers[2] = {1, 1};
        EXPECT_EQ(m2mb_pdp_get_DNS(client, 1, M2MB_PDP_IPV4, &servers[0], &servers[1]), 1);
        EXPECT_EQ(servers[0], testing_net::address_on(1, 3));
        EXPECT_EQ(servers[1], 0u);
    });
}

TEST(Pdp, AnActivationTakesNoIpFamilyFromTheOthers) {
    constexpr struct {
        wds_pdp_type before;
        M2MB_PDP_IP_TYPE wanted;
        wds_pdp_type after;
    } kCases[] = {
        {kWdsPdpIpv4v6, M2MB_PDP_IPV4, kWdsPdpIpv4v6},
        {kWdsPdpIpv4v6, M2MB_PDP_IPV6, kWdsPdpIpv4v6},
        {kWdsPdpIpv6, M2MB_PDP_IPV4, kWdsPdpIpv4v6},
        {kWdsPdpIpv4, M2MB_PDP_IPV6, kWdsPdpIpv4v6},
        {kWdsPdpIpv4, M2MB_PDP_IPV4V6, kWdsPdpIpv4v6},
        {kWdsPdpIpv4, M2MB_PDP_IPV4, kWdsPdpIpv4},
    };
    run([&] {
        Client client;
        for (const auto& [before, wanted, after] : kCases) {
            ASSERT_EQ(m2mb_pdp_type_set(client, 2, before), 1);
            client.activate(2, wanted);
            EXPECT_EQ(modem::profiles().at(2).pdp_type, after) << before << ' ' << int{wanted};
            EXPECT_EQ(modem::calls().size(), wanted == M2MB_PDP_IPV4V6 ? 2u : 1u);
            EXPECT_EQ(m2mb_pdp_deactivate(client, 2), 1);
            EXPECT_EQ(client.events(), "down");
        }
    });
}

TEST(Pdp, AContextIsUpOnItsOwnNetwork) {
    constexpr struct {
        const char* mishap;
        std::uint8_t cid;
        const char *apn, *expected;
    } kCases[] = {
        {"", 3, "internet",
         "internet"},           // of the type and APN of context 1, which the modem refuses
        {"", 6, "app", "app"},  // there is no such context
        {"lose wds 241\nat 1 lose wds 241", 4, nullptr, "app"},
        {"lose wds 241\nat 1 lose wds 241", 4, "admin", "admin"},
        {"fail wds 241 3\nat 0.1 fail wds 241 3", 4, nullptr, "app"},
        {"down wds\nat 6 up wds", 4, nullptr, "app"},
    };
    run([&] {
        for (const auto& [mishap, cid, apn, expected] : kCases) {
            SCOPED_TRACE(mishap);
            Client client;
            testing_modem::run(mishap);
            ASSERT_EQ(m2mb_pdp_activate(client, cid, apn, nullptr, nullptr, M2MB_PDP_IPV4V6), 1);
            testing_kernel::sleep_ms(10'000);
            EXPECT_EQ(client.events(), "up");
            for (const modem::Call& call : modem::calls()) EXPECT_EQ(call.apn, expected);
            EXPECT_EQ(m2mb_pdp_deactivate(client, cid), 1);
            testing_kernel::sleep_ms(2000);
        }
    });
}

TEST(Pdp, AnActivationAsItIsWaitsForTheProfilesType) {
    run([] {
        Client client;
        ASSERT_EQ(m2mb_pdp_type_set(client, 4, kWdsPdpIpv6), 1);
        script("lose wds 241");
        EXPECT_EQ(m2mb_pdp_activate_as_is(client, 4), 0);
        EXPECT_EQ(m2mb_pdp_activate_as_is(client, 4), 1);
        EXPECT_EQ(client.events(), "up");
        ASSERT_EQ(modem::calls().size(), 1u);
        EXPECT_EQ(modem::calls()[0].apn, "app");
        EXPECT_EQ(modem::calls()[0].family, kWdsIpv6);
        EXPECT_EQ(modem::profiles().at(4).pdp_type, unsigned{kWdsPdpIpv6});
    });
}

TEST(Pdp, ProfilesAreReadAndChanged) {
    run([] {
        char text[9] = "";
        std::uint8_t byte = 9;
        EXPECT_EQ(m2mb_pdp_APN_get(nullptr, 1, text, 8), 0);
        EXPECT_EQ(m2mb_pdp_APN_get(nullptr, 1, text, 9), 1);
        EXPECT_STREQ(text, "internet");
        EXPECT_EQ(m2mb_pdp_APN_set(nullptr, 1, "internet"), 1);
        EXPECT_EQ(m2mb_pdp_APN_set(nullptr, 1, "ims"), 0) << "that of context 2";
        EXPECT_EQ(m2mb_pdp_APN_set(nullptr, 19, "other"), 0);
        EXPECT_EQ(m2mb_pdp_APN_get(nullptr, 19, text, 9), 1);
        EXPECT_STREQ(text, "");
        EXPECT_EQ(m2mb_pdp_get_attach_APN(nullptr, text, 9), 1);
        EXPECT_STREQ(text, "internet");

        EXPECT_EQ(m2mb_pdp_type_set(nullptr, 3, 1), -1);
        EXPECT_EQ(m2mb_pdp_type_set(nullptr, 3, 2) & m2mb_pdp_type_get(nullptr, 3, &byte), 1);
        EXPECT_EQ(byte, 2);
        EXPECT_EQ(m2mb_pdp_authtype_set(nullptr, 3, 0x501), 1);
        EXPECT_EQ(m2mb_pdp_authtype_get(nullptr, 3, &byte), 1);
        EXPECT_EQ(byte, 1);

        EXPECT_EQ(m2mb_pdp_cid2Profile(nullptr, 6, &byte), 0);
        EXPECT_EQ(byte, 0);
        EXPECT_EQ(m2mb_pdp_createProfile(nullptr, 6, &byte), 1);
        EXPECT_EQ(m2mb_pdp_cid2Profile(nullptr, 6, &byte), 1);
        EXPECT_EQ(byte, 6);
        EXPECT_EQ(m2mb_pdp_apnclass2cid(nullptr, 5, &byte), 0);
        EXPECT_EQ(m2mb_pdp_apnclass2cid(nullptr, 6, &byte), 1);
        EXPECT_EQ(byte, 5);

        modem::Profile plain;
        plain.pdp_type = kWdsPdpIpv4;
        ASSERT_TRUE(modem::set_profile(1, plain) && modem::remove_profile(3));
        EXPECT_EQ(m2mb_pdp_APN_set(nullptr, 3, "my.apn"), 0) << "there is no context 3";
        EXPECT_EQ(modem::profiles().at(1).apn, "");

        script("lose wds 241");
        EXPECT_EQ(m2mb_pdp_type_get(nullptr, 3, &byte), 0);
        script("lose wds 241");
        EXPECT_EQ(m2mb_pdp_APN_get(nullptr, 4, text, 9), 0);
    });
}

}  // namespace
