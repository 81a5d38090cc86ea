#include "core/kernel/module/module.h"
#include "core/memory/heap.h"
#include "dataservices/netservice/dns/dxi_dns.h"
#include "dataservices/netservice/inet/testing.h"
#include "platform/flash/files.h"
#include "platform/testing/host.h"

namespace {

using namespace testing_inet;

int firmware_socket;
bool module_is_through;

std::int32_t take_report(const dxi::Request& request) {
    const std::uint32_t line = request.words[0];
    if (line > 1) ADD_FAILURE_AT("the module", static_cast<int>(line));
    module_is_through |= line == 1;
    return line == 0 ? dxi::to_word(net_sock_of(firmware_socket)) : firmware_socket;
}

void load(modules::Instance& instance, const char* path) {
    modules::set_request_hook(kron_dxi_dispatch);
    kron_txm_module_manager();
    kron_dxi_register(dxi::kReservedIds, dxi::handler<take_report>);
    const std::string image = testing_host::read_file(path);
    ASSERT_EQ(
        flash::replace(flash::Path("/user.bin"), image.data(), image.size(), {.missing = true}),
        fs_error::kNone);
    ASSERT_EQ(modules::load(instance, "user", "/user.bin"), kernel::kSuccess);
}

TEST(SocketRequests, AModuleThatIsStoppedWhileItsTasksWaitEndsAtOnceAndLeavesNothing) {
    run([] {
        const testing_net::Tap network;
        firmware_socket = dxi_socket(sock::kInet, sock::kDatagram, 0);
        static modules::Instance instance;
        load(instance, SOCKET_USER_IMAGE);
        ASSERT_EQ(modules::start(instance), kernel::kSuccess);
        testing_kernel::sleep_ms(1000);
        ASSERT_TRUE(module_is_through);
        EXPECT_NE(Socket(sock::kInet, sock::kStream), -1) << "the firmware's reserve";

        const double before = now_s();
        EXPECT_EQ(modules::unload(instance), kernel::kSuccess);
        EXPECT_LT(now_s() - before, 0.1);
        EXPECT_EQ(dxi_socketclose(firmware_socket), 0);
        testing_kernel::sleep_ms(5000);
        EXPECT_EQ(live_sockets(), 0u);
        for (int i = 0; i < 16; ++i) EXPECT_NE(dxi_socket(sock::kInet, sock::kStream, 0), -1);
        dxi_Net_DNSc_Command(dns::kStop);
        EXPECT_EQ(dxi_Net_DNSc_Is_Started(), 0) << "the module's start is taken back";
    });
}

TEST(SocketRequests, ATaskThatIsEndedLeavesItsWaitAndAModuleMayWaitAgainAfterARestart) {
    run([&] {
        const testing_net::Tap network;
        dxi_Net_DNSc_Add_Server("10.0.2.3", dns::kAnySlot);
        static modules::Instance instance;
        load(instance, TASK_ENDER_IMAGE);
        const std::uint32_t before = heap::record().used;
        for (int round = 0; round < 2; ++round) {
            ASSERT_EQ(modules::start(instance), kernel::kSuccess);
            testing_kernel::sleep_ms(1000);
            EXPECT_TRUE(std::exchange(module_is_through, false));
            testing_kernel::sleep_ms(10'000);
            ASSERT_EQ(modules::stop(instance), kernel::kSuccess);
            EXPECT_EQ(heap::record().used, before);
        }
    });
}

}  // namespace
