/*
 * Sends TLS and buffer requests as modules would and checks the answers. Each test runs its body
 * in `run_with_modules`; a `Guest` is one module, `put` places data in its memory and `ask` makes
 * a request. The bare numbers count on from `kDxiSslObjNew`, which is 66227, so 66241 is
 * `kDxiSslCertConvertAndStore`; 66211 to 66213 belong to the buffers. The tests cover pointers and
 * handles that are not the module's, the shares of each module, and what a stop gives back.
 */
#include <gtest/gtest.h>

#include <array>

#include "core/kernel/module/testing.h"
#include "dataservices/netservice/socket/requests.h"
#include "dataservices/netservice/ssl/requests/testing.h"

namespace {

using namespace ssl;
using namespace testing_ssl;
using testing_module::Guest;

// Begins with the same text that the tests store with success from a module's memory, so a refusal
// is due to where it lies and not to what it says.
const char kForeign[128] = "id:01";  // memory of the firmware

void run_with_modules(const std::function<void()>& body) {
    testing_clock_vote::run([&] {
        testing_module::start({});
        start();
        body();
    });
}

// A datagram socket of the module's, connected to that one.
int socket_to(Guest& guest, const Socket& peer) {
    const int s = guest.ask(kDxiSocket, 2, 2, 0);
    // The record carries the port with its bytes swapped against what `name()` gives.
    dxi_sockaddr_in address{.port = sock::swap16(peer.name().port), .address = net::kLoopback};
    EXPECT_EQ(guest.ask(kDxiConnect, s, guest.put(address), sizeof address), 0);
    return s;
}

Socket bound_socket() {
    Socket socket(sock::kInet, sock::kDatagram);
    // Port 0 lets the stack choose a free one; `socket_to` reads it back from the socket.
    socket.bind(testing_inet::loopback(sock::kInet, 0));
    return socket;
}

TEST(SslRequests, StoreListAndDelete) {
    run_with_modules([] {
        Guest guest;
        const ssl_bytes_input input{5, guest.put("id:01")};
        const auto* name = guest.put("keys");
        EXPECT_EQ(guest.ask(66241, guest.put(ssl_store_request{3, guest.put(input)}), name), 0);
        // The type is one byte, so 0x103 counts as 3 and finds the table just stored.
        EXPECT_EQ(guest.ask(66243, name, 0x103), 0);
        EXPECT_EQ(guest.ask(66232, guest.ask(66227, 2), 3, name), 0);
        EXPECT_EQ(guest.ask(66230, name, 3), 0);
        // Any bytes will do for a plain store, here the name itself. The same request with length
        // 0 deletes them, after which the file is no longer found.
        EXPECT_EQ(guest.ask(66231, name, 2, name, 4), 0);
        EXPECT_EQ(guest.ask(66231, name, 2, name, 0), 0);
        EXPECT_EQ(guest.ask(66243, name, 2), -1);
        // The last TLS request is 66244, so these two have no row.
        EXPECT_EQ(guest.ask(66245), -1);
        EXPECT_EQ(guest.ask(66246), -1);
    });
}

TEST(SslRequests, FollowNoPointerIntoTheFirmware) {
    run_with_modules([] {
        Guest guest;
        const int object = guest.ask(66227, 2), con = guest.ask(66228, object, 0x102);
        const auto convert = [&](std::uint8_t type, const void* input) {
            return guest.ask(66241, guest.put(ssl_store_request{type, input}), guest.put("n"));
        };
        // The same text in the module's own memory. Each case below mixes it with `kForeign`, so
        // that just one pointer is wrong.
        const auto own = [&] { return reinterpret_cast<const char*>(guest.put("id:01")); };
        // The entry lies in the firmware while its data is the module's: only the pointer in the
        // list can be the reason for the refusal.
        static const ssl_ca_input foreign_entry{own(), 5};
        EXPECT_EQ(convert(3, kForeign), -2);
        EXPECT_EQ(convert(3, guest.put(ssl_bytes_input{5, kForeign})), -2);
        // The start is the module's, but four gigabytes from there are not. The range is refused
        // before memory is taken for it.
        EXPECT_EQ(convert(4, guest.put(ssl_bytes_input{0xFFFF'FFFF, own()})), -2);
        EXPECT_EQ(convert(1, guest.put(ssl_certificate_input{kForeign, 5, own(), 5, nullptr})), -2);
        EXPECT_EQ(convert(1, guest.put(ssl_certificate_input{own(), 5, kForeign, 5, nullptr})), -2);
        EXPECT_EQ(convert(1, guest.put(ssl_certificate_input{own(), 5, own(), 5, kForeign})), -2);
        // All three pointers are good, so the input gets as far as the converter, whose own code
        // shows that the text is no certificate.
        EXPECT_EQ(convert(1, guest.put(ssl_certificate_input{own(), 5, own(), 5, own()})), -2995);
        EXPECT_EQ(convert(2, guest.put(ssl_ca_list_input{1, {&foreign_entry}})), -2);
        EXPECT_EQ(
            convert(2, guest.put(ssl_ca_list_input{1, {guest.put(ssl_ca_input{kForeign, 5})}})),
            -2);
        EXPECT_EQ(convert(2, guest.put(ssl_ca_list_input{1, {guest.put(ssl_ca_input{own(), 5})}})),
                  -1);
        EXPECT_EQ(guest.ask(66229, con, guest.put(ssl_config{0, {}, {}, 0, 0, 5, kForeign})), -2);
        // Without a server name there is no pointer to refuse.
        EXPECT_EQ(guest.ask(66229, con, guest.put(ssl_config{0xED, {}, {}, 0, 0, 0, nullptr})), 0);
        EXPECT_EQ(guest.ask(66231, guest.put("n"), 2, &kForeign, 5), -2);
        EXPECT_EQ(guest.ask(66233, 2, &kForeign), -2);
        EXPECT_EQ(guest.ask(66239, con, &kForeign, 5), -2);
        EXPECT_EQ(guest.ask(66240, con, &kForeign, 5), -2);
        EXPECT_EQ(guest.ask(66242, object, &kForeign, guest.put("n")), -2);
        EXPECT_EQ(guest.ask(66244, con, 0, &kForeign, 5), -2);
        EXPECT_EQ(guest.ask(66244, con, 1, &kForeign[8], 4), -2);
    });
}

TEST(SslRequests, ModulesLeaveSomeToTheNextAndFourToTheFirmware) {
    run_with_modules([] {
        Guest greedy, late;
        // Holds the object of whichever guest called `take_all` last, so the final request of this
        // test uses that of `late`.
        int own = 0;
        const auto take_all = [&](Guest& guest) {
            own = guest.ask(66227, 2);
            // The object just made counts as the first. Both loops end when a request answers 0.
            int objects = 1, connections = 0;
            while (guest.ask(66227, 2) != 0) ++objects;
            while (guest.ask(66228, own, 1) != 0) ++connections;
            return std::pair(objects, connections);
        };
        // The first module gets six of each and the next only five, yet the firmware still makes
        // four objects with a connection each. Once `greedy` stops, `late` gets a connection
        // again.
        EXPECT_EQ(take_all(greedy), std::pair(6, 6));
        EXPECT_EQ(take_all(late), std::pair(5, 5));
        for (int i = 0; i < 4; ++i) {
            EXPECT_NE(dxi_Net_SSL_Con_New(dxi_Net_SSL_Obj_New(kClient), kTls), 0u);
        }
        greedy.stop();
        EXPECT_NE(late.ask(66228, own, 1), 0);
    });
}

TEST(SslRequests, AModuleOnlyProvidesTheCredentialsOfTheLwM2mClients) {
    run_with_modules([] {
        Guest guest;
        // A module may store these names once. After that it can neither replace, load nor delete
        // them, while the firmware can.
        for (const char* text :
             {"101_psk.bin", "5_server_cert.bin", "lwm2m_ca_list.bin", "lwm2m_BRN_224475512"}) {
            const std::string padded = std::string(text) + std::string(1, 0);
            // Zeros fill the rest of the array, and its fixed size lets `put` take it as one
            // value.
            std::array<char, 32> room{};
            std::ranges::copy(padded, room.begin());
            const auto* name = guest.put(room);
            const auto* key = guest.put("id:01");
            EXPECT_EQ(guest.ask(66231, name, 3, key, 5), 0);
            EXPECT_EQ(guest.ask(66231, name, 3, key, 5), -1);
            EXPECT_EQ(guest.ask(66232, guest.ask(66227, 2), 3, name), -4);
            EXPECT_EQ(guest.ask(66230, name, 3), -1);
            EXPECT_EQ(dxi_Net_SSL_Cert_Delete(text, kPskTable), 0);
        }
        // Close to the names above but not among them: no digits after the prefix, or a letter
        // behind the digit. They stay the module's to store and to delete.
        for (const char* own : {"lwm2m_mine", "lwm2m_BRN_", "lwm2m_BRN_1a", "lwm2m_meter_1"}) {
            std::array<char, 32> room{};
            std::ranges::copy(std::string_view(own), room.begin());
            const auto* name = guest.put(room);
            EXPECT_EQ(guest.ask(66231, name, 3, guest.put("id:01"), 5), 0) << own;
            EXPECT_EQ(guest.ask(66230, name, 3), 0) << own;
        }
    });
}

TEST(SslRequests, AModuleNamesOnlyWhatItMade) {
    run_with_modules([] {
        Guest owner, thief;
        const int object = owner.ask(66227, 2), con = owner.ask(66228, object, 2);
        const Socket of_firmware = bound_socket();
        EXPECT_EQ(thief.ask(66228, object, 1), 0);
        EXPECT_EQ(thief.ask(66237, con), -2);
        // Answers 0 although nothing is freed: the owner makes another connection with the object
        // at the end.
        EXPECT_EQ(thief.ask(66238, object), 0);
        // The rule holds for sockets as well. One that the module made itself is accepted in the
        // next line.
        EXPECT_EQ(owner.ask(66234, con, int{of_firmware}), -2);
        EXPECT_EQ(owner.ask(66234, con, socket_to(owner, of_firmware)), 0);
        EXPECT_NE(owner.ask(66228, object, 1), 0);
    });
}

TEST(SslRequests, AStopEndsTheHandshakeAndFreesAllItsConnections) {
    run_with_modules([] {
        const Socket silent = bound_socket();
        const Object of_firmware(kClient);
        Guest guest;
        const int object = guest.ask(66227, 2);
        int con = 0;
        // Only the last of the five gets a socket and shakes hands; the others are just held.
        for (int i = 0; i < 5; ++i) con = guest.ask(66228, object, 2);
        ASSERT_EQ(guest.ask(66234, con, socket_to(guest, silent)), 0);

        int result = 0;
        // Runs in the module's task, since the peer never answers and the handshake would keep
        // this one waiting.
        guest.begin([&] { result = guest.request(66236, con); });
        // Time for the handshake to begin and to be waiting when the stop comes.
        testing_kernel::sleep_ms(500);
        const double start = testing_inet::now_s();
        guest.stop();
        // The stop itself must end the wait, and soon, without letting the handshake run out its
        // time.
        EXPECT_LT(testing_inet::now_s() - start, 0.4);
        EXPECT_LT(result, 0);
        for (int i = 0; i < 10; ++i) EXPECT_NE(dxi_Net_SSL_Con_New(of_firmware, kTls), 0u);
    });
}

TEST(SslRequests, BuffersKeepTheirBoundsAndGoWithTheModule) {
    run_with_modules([] {
        const Socket peer = bound_socket();
        Guest guest;
        const int block = guest.ask(66211, 8, 0), packet = guest.ask(66211, 5, 1);
        EXPECT_EQ(guest.ask(66211, 5, 3), 0);
        // Five bytes from offset 3 end at 8, the size of the block. From offset 4 they would end
        // at 9, which the next line has refused.
        EXPECT_EQ(guest.ask(66213, block, 3, guest.put("hello"), 5, 0), 5);
        EXPECT_EQ(guest.ask(66213, block, 4, guest.put("hello"), 5, 0), -1);
        // The last argument must fit the kind that the buffer was made with: this one was made
        // with 0.
        EXPECT_EQ(guest.ask(66213, block, 0, guest.put("hello"), 5, 1), -1);
        EXPECT_EQ(guest.ask(66212, block, 0), 0);
        EXPECT_EQ(guest.ask(66212, block, 0), -1);

        EXPECT_EQ(guest.ask(66213, packet, 0, guest.put("hello"), 5, 1), 5);
        EXPECT_EQ(guest.ask(kDxiSend, socket_to(guest, peer), packet, 5, 0x1000), 5);
        EXPECT_EQ(peer.receive(), "hello");
        int held = 0;
        while (guest.ask(66211, 1400, 1) != 0) ++held;
        EXPECT_EQ(held, 4);
        guest.stop();
        EXPECT_TRUE(testing_net::pools_are_full());
    });
}

}  // namespace
