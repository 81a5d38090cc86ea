// The same transfers by lwIP, to an interface's own address. It runs a thread of its own.
#include <benchmark/benchmark.h>

#include <csignal>
#include <semaphore>
#include <utility>

extern "C" {
#include <lwip/netif.h>
#include <lwip/sockets.h>
#include <lwip/tcpip.h>
}

namespace {

char buffer[8192];

constexpr std::uint32_t kOwnAddress = 0x0A090001;

// In lwIP's thread, which alone may do this.
void add_interface(void* added) {
    // Static, because lwIP keeps the interface in its list after this function has returned.
    static netif iface;
    const ip4_addr_t own{htonl(kOwnAddress)}, mask{htonl(0xFFFFFF00)};
    netif_add(
        &iface, &own, &mask, &own, nullptr,
        [](netif* made) { return made->mtu = 1500, err_t{ERR_OK}; }, tcpip_input);
    netif_set_link_up(&iface);
    netif_set_up(&iface);
    // Released only when the interface is up, so own_address cannot hand out the address too
    // early.
    static_cast<std::binary_semaphore*>(added)->release();
}

const sockaddr* own_address(std::uint16_t port) {
    static sockaddr_in address{AF_INET, 0, {htonl(kOwnAddress)}, {}};
    static bool is_started;
    if (!std::exchange(is_started, true)) {
        // The kernel's signals are not for that thread.
        sigset_t all, before;
        // A new thread inherits the signal mask of its creator, so all signals are blocked while
        // lwIP's thread is made, and the old mask is put back afterwards.
        sigfillset(&all);
        pthread_sigmask(SIG_SETMASK, &all, &before);
        std::binary_semaphore added(0);
        tcpip_init(add_interface, &added);
        // The semaphore lies on this stack and the other thread uses it, so the function has to
        // wait here.
        added.acquire();
        pthread_sigmask(SIG_SETMASK, &before, nullptr);
    }
    // The one static address is shared: the next call changes the port in it.
    address.sin_port = htons(port);
    return reinterpret_cast<const sockaddr*>(&address);
}

// A socket that is bound to a new port, and one that is connected to it.
std::pair<int, int> two_sockets(int type) {
    // The benchmark library may run a function several times. A new port for each run, from 7001
    // up, avoids a bind to one that a closed connection still occupies.
    static std::uint16_t port = 7000;
    const sockaddr* address = own_address(++port);
    const int bound = lwip_socket(AF_INET, type, 0), connected = lwip_socket(AF_INET, type, 0);
    lwip_bind(bound, address, sizeof(sockaddr_in));
    // The backlog of 1 lets the connection complete before anyone accepts it, so one thread can do
    // both.
    if (type == SOCK_STREAM) lwip_listen(bound, 1);
    lwip_connect(connected, address, sizeof(sockaddr_in));
    return {bound, connected};
}

void lwip_stream(benchmark::State& state) {
    const auto [listener, client] = two_sockets(SOCK_STREAM);
    const int server = lwip_accept(listener, nullptr, nullptr), on = 1;
    // Keeps the last, short segment of a buffer from waiting for an acknowledgement.
    lwip_setsockopt(client, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    for (auto _ : state) {
        lwip_send(client, buffer, sizeof buffer, 0);
        // A stream may deliver the 8192 bytes in pieces, so this reads until none are left.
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
// Both sizes fit into one packet: 1400 bytes and 28 of IPv4 and UDP headers make 1428, below the
// MTU of 1500.
BENCHMARK(lwip_datagrams)->Arg(64)->Arg(1400)->MeasureProcessCPUTime();

}  // namespace
