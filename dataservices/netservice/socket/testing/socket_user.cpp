// A module that uses sockets and names, first as it should and then with what is not its own. It
// reports each check that fails by its line, and at last waits in five tasks.
#include <cstring>

#include "dataservices/netservice/dns/dxi_dns.h"
#include "dataservices/netservice/socket/dxi_socket.h"
#include "dataservices/netservice/socket/requests.h"
#include "m2m/sdk/library/module.h"
#include "platform/kernel/kernel.h"

namespace {

using namespace sock;

// Lines 0 and 1 are no failures: the test answers them with a socket of the firmware, as record
// and as descriptor.
std::int32_t report(std::uint32_t line) { return module::request(dxi::kReservedIds.first, line); }

#define CHECK(condition) \
    if (!(condition)) report(__LINE__)

constexpr dxi_sockaddr_in kHere{.port = swap16(7), .address = swap32(0x7F000001)};
int listener, client, server, datagrams;

void converse() {
    listener = dxi_socket(kInet, kStream, 0);
    client = dxi_socket(kInet, kStream, 0);
    CHECK(dxi_bind(listener, &kHere, sizeof kHere) == 0 && dxi_listen(listener, 1) == 0);
    CHECK(dxi_connect(client, &kHere, sizeof kHere) == 0);
    dxi_sockaddr_in peer, own;
    int length = sizeof peer;
    server = dxi_accept(listener, &peer, &length);
    CHECK(dxi_getsockname(client, &own, &length) == 0 && own.port == peer.port);
    CHECK(dxi_getpeername(client, &peer, &length) == 0 && peer.port == kHere.port);

    dxi_fdset set;
    char text[8] = "";
    int waiting = 0;
    CHECK(dxi_send(client, "hello", 6, 0) == 6);
    CHECK(dxi_fd_zero(&set) == 0 && dxi_fd_set(client, &set) == 0 && dxi_fd_set(server, &set) == 0);
    CHECK(dxi_select(&set, nullptr, nullptr, 100) == 1 && dxi_fd_isset(server, &set) == 1);
    CHECK(dxi_fd_clr(server, &set) == 0 && dxi_fd_isset(server, &set) == 0);
    const int brief = dxi_socket(kInet, kDatagram, 0);
    CHECK(dxi_fd_set(brief, &set) == 0 && dxi_fd_set(client, &set) == 0 && set.count == 2);
    CHECK(dxi_socketclose(brief) == 0 && dxi_fd_clr(brief, &set) == -1 && set.count == 1);
    CHECK(dxi_getsockopt(server, kSocketLevel, kBytesToReceive, &waiting, 4) == 0 && waiting == 6);
    CHECK(dxi_recv(server, text, sizeof text, 0) == 6 && std::strcmp(text, "hello") == 0);

    datagrams = dxi_socket(kInet, kDatagram, 0);
    CHECK(dxi_bind(datagrams, &kHere, sizeof kHere) == 0);
    CHECK(dxi_sendto(datagrams, "hi", 3, 0, &kHere, sizeof kHere) == 3);
    CHECK(dxi_recvfrom(datagrams, text, sizeof text, 0, &own, &length) == 3 &&
          own.port == kHere.port);
    CHECK(dxi_shutdown(datagrams, kStopSending) == -1 && dxi_errno(datagrams) == kNotSupported);
}

void names() {
    static dxi_hostent entry;
    CHECK(dxi_gethostbyname("10.1.2.3", &entry) == 0 && entry.name == entry.storage.name);
    CHECK(entry.addresses[0][3] == 3 && entry.addresses[1] == nullptr &&
          entry.aliases[0] == nullptr);
    CHECK(dxi_Net_DNSc_Command(dns::kStop) == 0 && dxi_Net_DNSc_Is_Started() == 1);
    CHECK(dxi_Net_DNSc_Command(dns::kStart) == 0 && dxi_Net_DNSc_Command(3) == -1);
    dxi_ip_address list[DNS_SLOTS];
    CHECK(dxi_Net_DNSc_Add_Server("10.0.2.3", 3) == 0 &&
          dxi_Net_DNSc_Set_Client_Timeout(60000) == 0);
    CHECK(dxi_Net_DNSc_Get_Server_List_on_iface(list, 0) == 0 && list[3].address[3] == 3);
}

void trespass(void* foreign, int foreign_descriptor) {
    char text[8];
    dxi_fdset set{1, {foreign}};
    CHECK(dxi_select(&set, nullptr, nullptr, 0) == -1);
    set = {1, {text}};
    CHECK(dxi_select(&set, nullptr, nullptr, 0) == 0);
    set.count = 17;
    CHECK(dxi_select(&set, nullptr, nullptr, 0) == -1 && dxi_fd_set(client, &set) == -1);
    CHECK(dxi_socketclose(foreign_descriptor) == -1 && dxi_errno(foreign_descriptor) == -1);
    CHECK(dxi_send(client, foreign, 4, 0) == -1 && dxi_recv(server, foreign, 4, kDoNotWait) == -1);
    CHECK(dxi_getsockopt(client, kSocketLevel, kSocketType, foreign, 4) == -1);
    CHECK(dxi_send(client, text, 4, kPacketChain) == -1);
    CHECK(dxi_setsockopt(client, kSocketLevel, kTlsUpcall, text, 4) == -1);
    CHECK(dxi_setsockopt(datagrams, kSocketLevel, kDtlsHook, text, 4) == -1);
    CHECK(dxi_socket(kInet, kRaw, kAllProtocols) == -1);
    CHECK(dxi_gethostbyname("10.1.2.3", static_cast<dxi_hostent*>(foreign)) == -1);
    CHECK(module::request(kDxiShutdown + 1) == -1);

    int more = 0;
    while (dxi_socket(kInet6, kDatagram, 0) != -1) ++more;
    CHECK(more == 4);
}

void spawn(kernel::Entry entry) {
    static struct {
        kernel::Thread thread;
        alignas(16) std::uint8_t stack[4096];
    } tasks[4];
    static unsigned used;
    auto& task = tasks[used++];
    kernel::ThreadSetup setup;
    setup.name = "waiter";
    setup.entry = entry;
    setup.stack = task.stack;
    setup.stack_size = sizeof task.stack;
    setup.priority = setup.threshold = 200;
    CHECK(kernel::thread_create(&task.thread, setup, sizeof task.thread) == 0);
}

}  // namespace

void module_main() {
    converse();
    names();
    trespass(reinterpret_cast<void*>(report(0)), report(1));

    spawn([](std::uint32_t) { dxi_accept(listener, nullptr, nullptr); });
    spawn([](std::uint32_t) {
        char byte;
        dxi_recv(server, &byte, 1, 0);
    });
    spawn([](std::uint32_t) { dxi_select(nullptr, nullptr, nullptr, 3'600'000); });
    spawn([](std::uint32_t) {
        dxi_ip_address address{kInet, 0, {}};
        dxi_Net_DNSc_Reshost("a.test", &address);
    });
    dxi_fdset set{};
    dxi_fd_set(datagrams, &set);
    dxi_select(&set, nullptr, nullptr, kForever);
}
