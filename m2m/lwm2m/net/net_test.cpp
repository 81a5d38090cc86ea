/*
 * Exercises address resolution, the UDP sockets and the DTLS session slots from within an agent
 * task that testing_agent::run provides. The address and session tests need no modem: the latter
 * replaces the raw send function and looks only at which handshakes begin. The socket tests also
 * start the PDP service, activate a context, let the modem settle, tie the socket to the context
 * and then exchange datagrams with server programs. Activation has to come before the binding in
 * each round, as the context's address family decides which sockets are needed.
 */
#include "m2m/lwm2m/net/net.h"

#include "m2m/lwm2m/base/testing.h"
#include "m2m/m2mb/pdp/testing.h"
#include "platform/modem/data/testing.h"

namespace {

using namespace lwm2m;

// Gives the address as text, or "none" when the URI yields no record, so one string comparison
// covers both outcomes.
std::string resolved(std::string_view uri) {
    const AddressPtr record = NetworkAddress_Resolve(uri);
    char text[64] = "none";
    if (record != nullptr) Lwm2mCore_FormatUriOfAddress(text, sizeof text, &record->address);
    return text;
}

TEST(AgentAddresses, AreReadFromUris) {
    testing_agent::run([] {
        // The scheme picks the default port: 5683 for coap, 5684 for coaps. A colon in the query
        // is no port, and a port with a letter in it falls back to the default as a whole, not to
        // 56. 71219 is there because 71219 - 65536 = 5683: cut to 16 bits it would pass for the
        // default port.
        const std::pair<const char*, const char*> kCases[] = {
            {"coap://10.0.2.2", "coap://10.0.2.2:5683"},
            {"coaps://10.0.2.2/rd?x=:7", "coaps://10.0.2.2:5684"},
            {"coaps://[fd00::2]:5999/rd", "coaps://[FD00::2]:5999"},
            {"coap://[fd00::2]", "coap://[FD00::2]:5683"},
            {"coap://10.0.2.2:56x83", "coap://10.0.2.2:5683"},
            {"http://10.0.2.2", "none"},
            {"coap://", "none"},
            {"coap://:5683", "none"},
            {"coap://10.0.2.2:0", "none"},
            {"coap://10.0.2.2:71219", "none"},
            {"coap://[fd00::2", "none"},
            {"", "none"},
        };
        for (const auto& [uri, expected] : kCases) EXPECT_EQ(expected, resolved(uri)) << uri;
    });
}

TEST(AgentAddresses, FiveAreSharedWithinATaskAndAllGoWithTheirLastHolder) {
    testing_agent::run([] {
        // Both tasks ask for their index before the heap is measured, so whatever a first call
        // sets up does not count as a leak at the end.
        testing_agent::Task other;
        other.run([] { brant_lwm2m_task_index(nullptr); });
        brant_lwm2m_task_index(nullptr);
        const std::uint32_t before = testing_agent::free_heap();
        {
            std::vector<AddressPtr> held;
            for (int port = 1; port <= 6; ++port) {
                const std::string uri = "coap://[::1]:" + std::to_string(port);
                held.push_back(NetworkAddress_Resolve(uri));
                // For ports 1 to 5 the second call returns the very record that is held, whatever
                // the path. The sixth address finds no room to be shared, so each call makes a
                // record of its own.
                EXPECT_EQ(port <= 5, held.back() == NetworkAddress_Resolve(uri + "/rd"));
            }
            // The cache belongs to a task: another one does not find a record that is still held
            // here.
            other.run([&] { EXPECT_EQ(nullptr, cached_address(held[0]->address)); });
        }
        EXPECT_EQ(before, testing_agent::free_heap());
    });
}

TEST(AgentSocket, FollowsItsContextBetweenTheIpFamilies) {
    const auto body = [] {
        testing_data::Program names(true), server4, server6(true);
        testing_dss::script("set dns " + std::to_string(names.port()));
        const testing_pdp::Client pdp;
        // open_bound ties each new socket to the task's context, so the context is chosen before
        // listening starts.
        setTaskLwm2mCid(nullptr, 1);
        // The local address is an IPv4 one, so listening opens just the IPv4 socket. The IPv6
        // socket has to join on demand in the second round.
        NetworkSocket* socket = NetworkSocket_Create("0.0.0.0", NetworkSocket::kUdp, 6001);
        ASSERT_TRUE(NetworkSocket_StartListening(socket));
        // The return to IPv4 matters: by then an IPv6 socket shares port 6001, and the IPv4 socket
        // must still follow the context to its new address.
        for (const M2MB_PDP_IP_TYPE type : {M2MB_PDP_IPV4, M2MB_PDP_IPV6, M2MB_PDP_IPV4}) {
            const bool is_ipv6 = type == M2MB_PDP_IPV6;
            testing_data::Program& server = is_ipv6 ? server6 : server4;
            ASSERT_EQ(1, m2mb_pdp_activate(pdp, 1, nullptr, nullptr, nullptr, type));
            testing_dss::settle();
            EXPECT_TRUE(NetworkSocket_BindCid(socket, 1));
            const AddressPtr peer = NetworkAddress_Resolve(
                (is_ipv6 ? "coap://[2001:db8:0:2::2]:" : "coap://10.0.2.2:") +
                std::to_string(server.port()));
            const std::array<std::uint8_t, 3> kAsk = {'a', 's', 'k'};
            EXPECT_EQ(NetworkSocket::kSent, NetworkSocket_Send(socket, peer.get(), kAsk));
            // The sockets do not block, so the datagram gets time to arrive before it is read.
            testing_kernel::sleep_ms(100);
            EXPECT_EQ("ask", server.receive());
            server.answer("yes");
            testing_kernel::sleep_ms(100);
            std::uint8_t answer[8];
            AddressPtr sender;
            std::size_t length = 0;
            EXPECT_TRUE(NetworkSocket_Receive(socket, answer, &sender, &length));
            EXPECT_EQ(3u, length);
            // The same record, not just an equal address: the peer is still held, so record_of
            // finds it in the cache.
            EXPECT_EQ(peer, sender);
            if (is_ipv6) {
                NetworkAddress_Resolve("coap://server.test");
                testing_kernel::sleep_ms(3000);
                const std::string question = names.receive();
                // A DNS question ends with two bytes of type and two of class, so the third byte
                // from the end is the low byte of the type. 28 is AAAA.
                EXPECT_EQ(28, question.at(question.size() - 3)) << "its IPv4 address is of no use";
            }
            m2mb_pdp_deactivate(pdp, 1);
            testing_dss::settle();
        }
        // Another context is up now, while the socket stays tied to the first one, which is down.
        ASSERT_EQ(1, m2mb_pdp_activate(pdp, 3, nullptr, nullptr, nullptr, M2MB_PDP_IPV4));
        testing_dss::settle();
        const AddressPtr peer = NetworkAddress_Resolve("coap://10.0.2.2:5683");
        EXPECT_EQ(NetworkSocket::kNotSent, NetworkSocket_Send(socket, peer.get(), {{1}}));
        // sendUDP sets kSendFailed where it gives up at once. Running out of retries would leave
        // kNoError, so this value tells the two apart.
        EXPECT_EQ(NetworkSocket::kSendFailed, socket->last_error) << "it has tried 6,000 times";
        NetworkSocket_Destroy(&socket);
    };
    testing_agent::run(body, {.modem = true, .starts = {testing_pdp::start}});
}

TEST(AgentSocket, ReachesAServerThatHasOnlyIpv6WhereTheContextHasBoth) {
    const auto body = [] {
        testing_data::Program server(true);
        const testing_pdp::Client pdp;
        setTaskLwm2mCid(nullptr, 1);
        NetworkSocket* socket = NetworkSocket_Create("0.0.0.0", NetworkSocket::kUdp, 6001);
        ASSERT_TRUE(NetworkSocket_StartListening(socket));
        const AddressPtr peer =
            NetworkAddress_Resolve("coap://[2001:db8:0:2::2]:" + std::to_string(server.port()));
        // With IPv4 alone there is no way to the server. With both families NetworkSocket_BindCid
        // adds no socket, as the context does not have IPv6 alone; sendUDP adds it when it sees
        // the IPv6 destination.
        for (const M2MB_PDP_IP_TYPE type : {M2MB_PDP_IPV4, M2MB_PDP_IPV4V6}) {
            ASSERT_EQ(1, m2mb_pdp_activate(pdp, 1, nullptr, nullptr, nullptr, type));
            testing_dss::settle();
            EXPECT_TRUE(NetworkSocket_BindCid(socket, 1));
            const bool has_both = type == M2MB_PDP_IPV4V6;
            EXPECT_EQ(has_both ? NetworkSocket::kSent : NetworkSocket::kNotSent,
                      NetworkSocket_Send(socket, peer.get(), {{'a', 's', 'k'}}));
            testing_kernel::sleep_ms(100);
            EXPECT_EQ(has_both ? "ask" : "", has_both ? server.receive() : "");
            m2mb_pdp_deactivate(pdp, 1);
            testing_dss::settle();
        }
        NetworkSocket_Destroy(&socket);
    };
    testing_agent::run(body, {.modem = true, .starts = {testing_pdp::start}});
}

TEST(AgentSessions, ANinthPeerTakesThePlaceOfTheOneThatIsIdleForLongest) {
    // Static, so that the send function below can reach it without a capture.
    static std::vector<int> begun;
    testing_agent::run([] {
        DtlsLevel_SetRawSend([](NetworkSocket*, const NetworkAddress* peer, auto) {
            begun.push_back(peer->address.host_port());
            return true;
        });
        NetworkSocket socket;
        const auto send_to = [&](int port) {
            const AddressPtr peer =
                NetworkAddress_Resolve("coaps://10.0.2.2:" + std::to_string(port));
            NetworkAddress_StorePSK(peer.get(), "me", std::array<std::uint8_t, 3>{1, 2, 3});
            std::uint8_t record[64];
            std::size_t length = 0;
            DtlsLevel_Encrypt(peer.get(), std::array<std::uint8_t, 1>{}, record, &length, &socket);
        };
        // Peers 1 to 8 fill the slots. The second 1 begins nothing but renews its last use, so 9
        // takes the place of 2. Then 1 still has its slot, while 2 must begin again.
        for (const int port : {1, 2, 3, 4, 5, 6, 7, 8, 1, 9, 1, 2}) send_to(port);
        EXPECT_EQ((std::vector{1, 2, 3, 4, 5, 6, 7, 8, 9, 2}), begun);
        // The sessions may send through the socket as they close, so they go while it still
        // exists.
        DtlsLevel_FreeTaskSessions(&socket);
    });
}

}  // namespace
