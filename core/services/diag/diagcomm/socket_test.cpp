#include "core/services/diag/diagcomm/socket.h"

#include <gtest/gtest.h>

#include "core/buses/sio/testing.h"
#include "core/kernel/testing.h"
#include "core/mproc/ipc_router/router.h"
#include "core/services/diag/heaps/diag_heaps.h"
#include "core/services/timer/testing.h"

namespace {

using sio::testing::packet_of;
using sio::testing::text_of;
using testing_kernel::sleep_ms;

diagcomm_io_conn ports[7];

void run(void (*body)()) {
    testing_kernel::run([=] {
        testing_timer::start();
        dsm_init();
        ASSERT_EQ(ipc_router_init(), 0);
        diag_heaps_init();
        for (diagcomm_io_conn& port : ports) {
            port.type = kDiagIoSocket;
            port.parameters.rx_pool = &dsm_large_pool;
            port.socket.is_server = true;
            port.socket.instance = &port - ports;
            port.socket.buffer_size = 8;
        }
        body();
    });
}

ipc_socket_address name_of(std::uint32_t instance) {
    return {kFamilyIpc, kIpcService, 4097, instance, 0, 0, {}};
}

int client_of(std::uint32_t instance) {
    const int socket = nsocket(kFamilyIpc, kSocketDatagram);
    const ipc_socket_address name = name_of(instance);
    EXPECT_EQ(nconnect(socket, &name, sizeof name), 0);
    return socket;
}

std::string received(int socket) {
    char text[16];
    return {text, std::size_t(std::max(nrecv(socket, text, sizeof text, kReceiveNoWait), 0))};
}

std::string taken(diagcomm_io_conn& port) {
    sleep_ms(150);
    return text_of(diagcomm_io_dequeue(port));
}

TEST(DiagSocket, AServerTakesOneDatagramAtATimeAndAnswersWhoWroteLast) {
    run([] {
        ASSERT_TRUE(diagcomm_io_open(ports[0]));
        EXPECT_EQ(diagcomm_io_transmit(ports[0], packet_of("to nobody")), kDiagIoNotSent);
        const int first = client_of(0), second = client_of(0);
        nsend(first, "one", 3, 0);
        nsend(second, "longer than the buffer", 22, 0);
        EXPECT_EQ(taken(ports[0]), "one");
        EXPECT_EQ(taken(ports[0]), "longer t");
        EXPECT_EQ(diagcomm_io_transmit(ports[0], packet_of("back")), 0);
        EXPECT_EQ(received(second), "back");
        EXPECT_EQ(received(first), "");
    });
}

TEST(DiagSocket, AClientWaitsForItsServerAndClosesWithIt) {
    run([] {
        static int server;
        ports[1].socket.is_server = false;
        EXPECT_FALSE(diagcomm_socket_probe(ports[1]));
        testing_kernel::spawn("server", 100, [] {
            sleep_ms(100'000);
            server = nsocket(kFamilyIpc, kSocketDatagram);
            const ipc_socket_address name = name_of(1);
            nbind(server, &name, sizeof name);
        });
        ASSERT_TRUE(diagcomm_io_open(ports[1]));
        EXPECT_EQ(diagcomm_io_transmit(ports[1], packet_of("hello")), 0);
        EXPECT_EQ(received(server), "hello");
        nclose(server);
        sleep_ms(150);
        EXPECT_FALSE(diagcomm_io_status(ports[1]));
    });
}

TEST(DiagSocket, SixPortsFailOneByOne) {
    run([] {
        for (int i = 0; i < 6; ++i) ASSERT_EQ(diagcomm_socket_open(ports[i]), 0);
        EXPECT_EQ(diagcomm_socket_open(ports[6]), -10);
        const int client = client_of(5);
        nclose(ports[2].socket.descriptor);
        nsend(client, "still", 5, 0);
        EXPECT_EQ(taken(ports[5]), "still");
        EXPECT_FALSE(diagcomm_io_status(ports[2]));
        EXPECT_EQ(diagcomm_socket_open(ports[2]), 0);
    });
}

}  // namespace
