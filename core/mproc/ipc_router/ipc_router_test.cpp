/*
 * Checks the sockets and the router against modem ports that live in the same process. Each body
 * runs in a thread of the test kernel, through run(), which starts the router first. Echo plays a
 * server or client on the modem's side: it returns each datagram to its sender and notes the ports
 * it hears have closed. The receive() helper turns a failure into "error" and the sign of a lost
 * peer into an empty string.
 */
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "core/kernel/testing.h"
#include "core/mproc/ipc_router/nsocket.h"
#include "core/mproc/ipc_router/router.h"
#include "platform/hw/clock.h"
#include "platform/modem/node/node.h"

namespace {

void run(std::function<void()> body) {
    testing_kernel::run([&] {
        ASSERT_EQ(0, ipc_router_init());
        body();
    });
}

// 19,200 counts make a millisecond, so 96,000,000 counts are 5000 ms.
std::uint64_t now_ms() { return hw::clock_now() / 19'200; }

ipc_socket_address service(std::uint32_t id, std::uint32_t instance) {
    return {kFamilyIpc, kIpcService, id, instance, 0, 0, {}};
}

std::string receive(int socket, int flags = 0, ipc_socket_address* from = nullptr) {
    char buffer[100];
    // sizeof does not follow the pointer, so this holds for a null `from` too.
    std::uint32_t length = sizeof *from;
    const int size = nrecvfrom(socket, buffer, sizeof buffer, flags, from, &length);
    return size < 0 ? "error" : std::string(buffer, size);
}

class Echo : public modem::Port {
  public:
    std::vector<ipc::Address> gone;

  private:
    void received(ipc::Address from, std::span<const std::uint8_t> datagram) override {
        send(from, datagram);
    }
    void closed(ipc::Address port) override { gone.push_back(port); }
};

TEST(Sockets, ServerAnswersWhoeverWrote) {
    run([] {
        const int server = nsocket(27, 1);
        const ipc_socket_address name = service(4097, 2);
        ASSERT_EQ(0, nbind(server, &name, sizeof name));
        // The list of servers refuses a port that serves already, whatever the name.
        EXPECT_EQ(-1, nbind(server, &name, sizeof name)) << "a socket is one server";

        ipc_socket_address found;
        ASSERT_EQ(1, ngetaddrinfo(4097, 2, &found));
        EXPECT_EQ(0, ngetaddrinfo(4097, 1, &found));
        const int client = nsocket(27, 1);
        // Not connected yet, so there is no destination.
        EXPECT_EQ(-1, nsend(client, "x", 1, 0));
        ASSERT_EQ(0, nconnect(client, &found, sizeof found));
        EXPECT_EQ(2, nsend(client, "hi", 2, 0));

        ipc_socket_address from;
        // The client never bound a name; the server learns its port from the datagram and answers
        // to that.
        EXPECT_EQ("hi", receive(server, 0, &from));
        EXPECT_EQ(5, nsendto(server, "hello", 5, 0, &from, sizeof from));
        // Room for "he"; the other three bytes go when the datagram is freed, so the next receive
        // finds nothing.
        char two[2];
        EXPECT_EQ(2, nrecv(client, two, sizeof two, 0));
        EXPECT_EQ("error", receive(client, kReceiveNoWait)) << "the rest is lost";

        nclose(server);
        // Closing the server's port puts an empty datagram into the inbox of each port that
        // follows it.
        EXPECT_EQ("", receive(client)) << "the server has gone";
        EXPECT_EQ(-1, nsend(client, "x", 1, 0));
        EXPECT_EQ(-1, nclose(server));
        EXPECT_EQ(0, ngetaddrinfo(4097, 2, &found));
    });
}

TEST(Sockets, ControlSocketTellsOfItsService) {
    run([] {
        const int control = nsocket(27, 1);
        const std::uint32_t wanted = 7;
        ASSERT_EQ(0, nsetsockopt(control, 0, 1, nullptr, 0));
        // Replaces the watch on everything that the line before has set.
        ASSERT_EQ(0, nsetsockopt(control, 0, 2, &wanted, sizeof wanted));

        ipc_poll_entry entry{control, 0};
        const std::uint64_t begin = now_ms();
        // Nothing has been announced since the watch began, so the whole time passes.
        EXPECT_EQ(0, npoll(&entry, 1, 100));
        EXPECT_EQ(100u, now_ms() - begin);

        Echo other, seven;
        // Service 8 must leave no notice behind; the last check of this test would find it.
        other.announce({8, 0});
        seven.announce({7, 3});
        EXPECT_EQ(1, npoll(&entry, 1, -1));
        EXPECT_EQ(1u, entry.ready);
        const std::string node(1, static_cast<char>(ipc::kModemNode));
        const std::string port(1, static_cast<char>(seven.address().port));
        const std::string zeros(3, '\0');
        // Five words of four bytes, the lowest byte first: event 1, service 7, instance 3, node
        // and port, 20 bytes in all. The port's number has to be below 256 for this string to
        // match.
        EXPECT_EQ("\1" + zeros + "\7" + zeros + "\3" + zeros + node + zeros + port + zeros,
                  receive(control));
        EXPECT_EQ("error", receive(control, kReceiveNoWait));
    });
}

TEST(Sockets, ReceiveTimeOut) {
    run([] {
        const int socket = nsocket(27, 1);
        const std::uint32_t ms = 5000;
        // Level 1, option 2 is the receive timeout.
        ASSERT_EQ(0, nsetsockopt(socket, 1, 2, &ms, sizeof ms));
        const std::uint64_t begin = now_ms();
        EXPECT_EQ("error", receive(socket));
        EXPECT_EQ(5000u, now_ms() - begin);
    });
}

TEST(Router, ModemsServersAreKnownAndAnswer) {
    Echo echo;
    echo.announce({9, 1});  // before the firmware runs
    run([&] {
        // Lets the modem's news of its server reach the router before the name is looked up.
        testing_kernel::sleep_ms(10);
        const ipc_socket_address name = service(9, 0xFFFF);
        const int client = nsocket(27, 1);
        ASSERT_EQ(0, nconnect(client, &name, sizeof name));
        EXPECT_EQ(4, nsend(client, "ping", 4, 0));
        EXPECT_EQ("ping", receive(client));

        echo.withdraw();
        // The client follows the server's address, so the withdrawal reaches it as an empty
        // datagram.
        EXPECT_EQ("", receive(client));
        EXPECT_EQ(0, ngetaddrinfo(9, 0xFFFF, nullptr));

        nclose(client);
        testing_kernel::sleep_ms(10);
        // The modem hears of each closed port of the firmware, not just of servers.
        EXPECT_EQ(1u, echo.gone.size());
    });
}

TEST(Router, ModemFindsTheFirmwaresServers) {
    run([] {
        const int server = nsocket(27, 1);
        const ipc_socket_address name = service(4097, 2);
        nbind(server, &name, sizeof name);
        testing_kernel::sleep_ms(10);
        const auto found = modem::find_server({4097, 2});
        ASSERT_TRUE(found);
        Echo client;
        client.send(*found, std::vector<std::uint8_t>{'a'});
        EXPECT_EQ("a", receive(server));

        nclose(server);
        testing_kernel::sleep_ms(10);
        EXPECT_FALSE(modem::find_server({4097, 2}));
    });
}

TEST(Router, DropsWhatPilesUp) {
    run([] {
        const int socket = nsocket(27, 1);
        const ipc_socket_address name = service(1, 0);
        nbind(socket, &name, sizeof name);
        // The socket writes to itself and reads nothing; the bound of 1000 ends the loop should no
        // send be refused.
        int sent = 0;
        while (sent < 1000 && nsendto(socket, "x", 1, 0, &name, sizeof name) == 1) ++sent;
        EXPECT_EQ(256, sent);
        EXPECT_EQ("x", receive(socket));
        // One was taken, so 255 wait and there is room for one more; after this the inbox is full
        // again.
        EXPECT_EQ(1, nsendto(socket, "y", 1, 0, &name, sizeof name));

        nsetsockopt(socket, kRouterLevel, kRouterControl, nullptr, 0);
        Echo server;
        server.announce({7, 0});
        testing_kernel::sleep_ms(10);
        // Removes the 255 "x" and the "y". The notice came when 256 were waiting, so it is there
        // only because notices have a higher limit.
        for (int i = 0; i < 256; ++i) receive(socket);
        EXPECT_EQ('\1', receive(socket, kReceiveNoWait)[0]) << "a notice";
    });
}

}  // namespace
