// The module of the benchmarks: tells the firmware its functions, which do each thing by two roads.
#include "m2m/m2mb/os/family/records.h"
#include "m2m/m2mb/socket/socket.h"
#include "m2m/sdk/library/client.h"
#include "m2m/sdk/library/module.h"

namespace {

constexpr std::uint32_t kReport = 0x20000;
constexpr std::uint32_t kGateway = 0x0202000A;
constexpr char kRequest[] = "GET /file HTTP/1.0\r\n\r\n";

char buffer[8192];

// The number of bytes.
template <typename Address, auto kOpen, auto kConnect, auto kSend, auto kReceive, auto kClose>
std::uint32_t download_by(std::uint16_t port) {
    const Address server{.port = sock::swap16(port), .address = kGateway};
    const int s = kOpen(sock::kInet, sock::kStream, 0);
    kConnect(s, &server, sizeof server);
    kSend(s, kRequest, sizeof kRequest - 1, 0);
    std::uint32_t total = 0;
    for (int count; (count = kReceive(s, buffer, sizeof buffer, 0)) > 0;) total += count;
    kClose(s);
    return total;
}

std::uint32_t download(std::uint32_t by_family, std::uint32_t port) {
    if (!by_family) {
        return download_by<dxi_sockaddr_in, dxi_socket, dxi_connect, dxi_send, dxi_recv,
                           dxi_socketclose>(port);
    }
    return download_by<M2MB_SOCKADDR_IN_T, m2mb_socket_bsd_socket, m2mb_socket_bsd_connect,
                       m2mb_socket_bsd_send, m2mb_socket_bsd_recv, m2mb_socket_bsd_close>(port);
}

void idle(std::uint32_t of_sockets, std::uint32_t count) {
    while (count-- != 0) {
        of_sockets
            ? void(m2mb_socket_errno())
            : void(module::ask(M2MB_FAMILY_OS, M2MB_OS_GET_TICK_DURATION, M2MB_REQUEST_T{}, 0, 2));
    }
}

}  // namespace

void module_main() {
    module::kernel_call(kReport, reinterpret_cast<std::uint32_t>(download),
                        reinterpret_cast<std::uint32_t>(idle), 0);
}
