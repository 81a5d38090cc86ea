// The same transfers by lwIP, to an interface's own address. It runs a thread of its own.
#include <benchmark/benchmark.h>

#include <csignal>

extern "C" {
#include <lwip/netif.h>
#include <lwip/sockets.h>
#include <lwip/tcpip.h>
}

namespace {

char buffer[8192];

const sockaddr* own_address(std::uint16_t port) {
    static sockaddr_in address{AF_INET, 0, {htonl(0x0A090001)}, {}};
    static netif iface;
    if (iface.input == nullptr) {
        // The kernel's signals are not for that thread.
        sigset_t all, before;
        sigfillset(&all);
        pthread_sigmask(SIG_SETMASK, &all, &before);
        tcpip_init(nullptr, nullptr);
        pthread_sigmask(SIG_SETMASK, &before, nullptr);

        const ip4_addr_t own{address.sin_addr.s_addr}, mask{htonl(0xFFFFFF00)};
        LOCK_TCPIP_CORE();
        netif_add(
            &iface, &own, &mask, &own, nullptr,
            [](netif* made) { return made->mtu = 1500, err_t{ERR_OK}; }, tcpip_input);
        netif_set_link_up(&iface);
        netif_set_up(&iface);
        UNLOCK_TCPIP_CORE();
    }
    address.sin_port = htons(port);
    return reinterpret_cast<const sockaddr*>(&address);
}

// A socket that is bound to a new port, and one that is connected to it.
std::pair<int, int> two_sockets(int type) {
    static std::uint16_t port = 7000;
    const sockaddr* address = own_address(++port);
    const int bound = lwip_socket(AF_INET, type, 0), connected = lwip_socket(AF_INET, type, 0);
    lwip_bind(bound, address, sizeof(sockaddr_in));
    if (type == SOCK_STREAM) lwip_listen(bound, 1);
    lwip_connect(connected, address, sizeof(sockaddr_in));
    return {bound, connected};
}

void lwip_stream(benchmark::State& state) {
    const auto [listener, client] = two_sockets(SOCK_STREAM);
    const int server = lwip_accept(listener, nullptr, nullptr), on = 1;
    lwip_setsockopt(client, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    for (auto _ : state) {
        lwip_send(client, buffer, sizeof buffer, 0);
        for (int left = sizeof buffer; left > 0;) left -= lwip_recv(server, buffer, left, 0);
    }
    state.SetBytesProcessed(state.iterations() * sizeof buffer);
    for (const int s : {client, server, listener}) lwip_close(s);
}
BENCHMARK(lwip_stream)->MeasureProcessCPUTime();

void lwip_datagrams(benchmark::State& state) {
    const auto [receiver, sender] = two_sockets(SOCK_DGRAM);
    for (auto _ : state) {
        lwip_send(sender, buffer, state.range(0), 0);
        lwip_recv(receiver, buffer, sizeof buffer, 0);
    }
    state.SetBytesProcessed(state.iterations() * state.range(0));
    for (const int s : {sender, receiver}) lwip_close(s);
}
BENCHMARK(lwip_datagrams)->Arg(64)->Arg(1400)->MeasureProcessCPUTime();

}  // namespace
