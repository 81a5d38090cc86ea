// A module that ends its own tasks while they wait for sockets and names. It reports each check
// that fails by its line, and 1 when it is through.
#include "core/kernel/dxi/ids.h"
#include "dataservices/netservice/dns/dxi_dns.h"
#include "dataservices/netservice/socket/dxi_socket.h"
#include "m2m/sdk/library/module.h"
#include "platform/kernel/kernel.h"

namespace {

using namespace sock;

void report(std::uint32_t line) { module::request(dxi::kReservedIds.first, line); }

#define CHECK(condition) \
    if (!(condition)) report(__LINE__)

int datagrams;

int receive() {
    char byte;
    return dxi_recv(datagrams, &byte, 1, 0);
}

constexpr kernel::Entry kWaits[] = {
    [](std::uint32_t) { receive(); },
    [](std::uint32_t) {
        dxi_fdset set{};
        dxi_fd_set(datagrams, &set);
        dxi_select(&set, nullptr, nullptr, kForever);
    },
    [](std::uint32_t) { dxi_select(nullptr, nullptr, nullptr, 3'600'000); },
    [](std::uint32_t) {
        dxi_ip_address address{kInet, 0, {}};
        dxi_Net_DNSc_Reshost("a.test", &address);
    },
};

void start_and_end(kernel::Entry entry) {
    static kernel::Thread thread;
    alignas(16) static std::uint8_t stack[4096];
    kernel::ThreadSetup setup;
    setup.name = "waiter";
    setup.entry = entry;
    setup.stack = stack;
    setup.stack_size = sizeof stack;
    setup.priority = setup.threshold = 200;
    CHECK(kernel::thread_create(&thread, setup, sizeof thread) == 0);
    kernel::thread_sleep(2);
    CHECK(kernel::thread_terminate(&thread) == 0 && kernel::thread_delete(&thread) == 0);
}

}  // namespace

void module_main() {
    datagrams = dxi_socket(kInet, kDatagram, 0);
    for (const kernel::Entry wait : kWaits) start_and_end(wait);

    const dxi_timeval patience{0, 50'000};
    dxi_setsockopt(datagrams, kSocketLevel, kReceiveTimeout, &patience, sizeof patience);
    CHECK(receive() == -1 && dxi_errno(datagrams) == kWouldBlock);
    report(1);
}
