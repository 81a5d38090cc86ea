#include "dataservices/netservice/start/start.h"

#include <gtest/gtest.h>

#include <cstring>
#include <iterator>

#include "core/kernel/dxi/module_access.h"
#include "core/kernel/module/module.h"
#include "dataservices/netservice/ipv4/ipv4.h"
#include "dataservices/netservice/ipv6/ipv6.h"
#include "dataservices/netservice/regions/regions.h"
#include "dataservices/netservice/start/dxi_net.h"
#include "dataservices/netservice/start/testing.h"
#include "platform/flash/files.h"

namespace {

using namespace testing_net;
using testing_kernel::sleep_ms;

std::string calls;

template <char Letter, typename Result = int, auto Value = 0>
constexpr auto kNoted = [](auto...) -> Result {
    calls += Letter;
    return static_cast<Result>(Value);
};

TEST(Start, TheInterfacesAsTheyBegin) {
    run([] {
        using Row =
            std::tuple<std::string, unsigned, unsigned, unsigned, unsigned, unsigned, ip_addr>;
        const Row expected[] = {
            {"rmnet_data0", 209, 0x88, 0, 1500, 2, 0},
            {"rmnet_data1", 209, 0x88, 0, 1500, 2, 0},
            {"rmnet_data2", 209, 0x88, 0, 1500, 2, 0},
            {"rmnet_data3", 209, 0x88, 0, 1500, 2, 0},
            {"lo", 24, 0x108A, 0, 1500, 1, net::ipv4(127, 255, 255, 255)},
            {"ecm5", 6, 0xA3, 14, 1514, 1, net::ipv4(192, 168, 225, 255)},
        };
        for (int index = 0; index < 6; ++index) {
            const net_if& i = *net_if_get_by_index(index);
            EXPECT_EQ(Row(i.name, i.mib.ifType, i.flags, i.link_header, i.mtu, i.mib.ifOperStatus,
                          i.broadcast),
                      expected[index]);
            EXPECT_EQ(ip_mcast_find(net::kAllHosts, &i) != nullptr, index >= 4);
        }
        EXPECT_EQ(net_if_apply_ipv4("rmnet_data0", {net::kAllHosts, 0, 0, 0}), -20021);
        EXPECT_EQ(net_if_apply_ipv6("rmnet_data4", kModule6, 0), -1);
        EXPECT_EQ(kron_dxi_dispatch(66167 - 0x10000, 0, 0, kDxiNoWords), -1);
        EXPECT_EQ(kron_dxi_dispatch(66388 - 0x10000, 0, 0, kDxiNoWords), -8);
    });
}

void fill_starts() {
    net::hooks.tcp_start = [](const net::TcpSettings&) { return kNoted<'t'>(); };
    net::hooks.ssl_init = kNoted<'s'>;
    net::hooks.httpc_init = kNoted<'h'>;
    net::hooks.socket_tables = kNoted<'k'>;
    net::hooks.dns_start = kNoted<'d'>;
    net::hooks.dhcp_open = kNoted<'c', bool, true>;
    net::hooks.install_udp_rx_hook = kNoted<'u', void>;
    net::hooks.dns_proxy_start = kNoted<'p'>;
}

TEST(Start, TheLayersAboveAreStartedInTheirOrder) {
    fill_starts();
    run([] { EXPECT_EQ(calls, "tshkdcup"); });
}

TEST(Start, WithoutTlsAllButTheHttpClientStarts) {
    fill_starts();
    net::hooks.ssl_init = kNoted<'s', int, -1>;
    run([] { EXPECT_EQ(calls, "tskdcup"); });
}

TEST(Start, AFailedStepSkipsTheRestButReleasesTheNetworksTask) {
    fill_starts();
    net::hooks.socket_tables = kNoted<'k', int, -20>;
    testing_kernel::run([] {
        testing_timer::start();
        bam_dmux_init();
        EXPECT_EQ(data_nichestackinit(), -20);
        EXPECT_EQ(calls, "tshkp");
        EXPECT_EQ(dxi_Net_Ping(net::kLoopback, 8), 0);
    });
}

TEST(Start, ATickTaskRunsOnlyWhileItHasSomethingToTime) {
    net::hooks.tcp_tick = [] { return (calls += 't').size() < 3; };
    net::hooks.dns_tick = kNoted<'d', bool>;
    net::hooks.nat_age = kNoted<'n', void>;
    run([] {
        sleep_ms(60000);
        EXPECT_EQ(calls, "");
        for (const auto signal :
             {net::Signal::kTcpTick, net::Signal::kDnsTick, net::Signal::kArpNatTick}) {
            net::wake(signal);
        }
        sleep_ms(50);
        EXPECT_EQ(calls, "ttt");
        sleep_ms(60000);
        EXPECT_EQ(calls, "tttdn");
    });
}

// ---- Through a loaded module

bool module_is_through;

std::int32_t take_report(const dxi::Request& request) {
    static char of_the_firmware[4096] = "lo";
    const std::uint32_t line = request.words[0];
    if (line != 0) ADD_FAILURE_AT("prober.cpp", static_cast<int>(line));
    module_is_through |= line == 0;
    return reinterpret_cast<std::int32_t>(of_the_firmware);
}

void with_module(const std::function<void(modules::Instance&)>& body) {
    modules::set_request_hook(kron_dxi_dispatch);
    run([&] {
        Tap network;
        Cable cable;
        kron_txm_module_manager();
        kron_dxi_register(dxi::kReservedIds, dxi::handler<take_report>);
        net_region_record of_the_firmware{};
        net_utils_add_shm_region(7, net::kRegionCoap, &of_the_firmware, 0);

        std::ifstream file(PROBER_IMAGE, std::ios::binary);
        const Bytes image(std::istreambuf_iterator<char>(file), {});
        ASSERT_EQ(flash::replace(flash::Path("/prober.bin"), image.data(), image.size(),
                                 {.missing = true}),
                  fs_error::kNone);
        static modules::Instance instance;
        ASSERT_EQ(modules::load(instance, "prober", "/prober.bin"), kernel::kSuccess);
        ASSERT_EQ(modules::start(instance), kernel::kSuccess);
        sleep_ms(1000);
        ASSERT_TRUE(module_is_through);
        body(instance);
    });
}

TEST(Requests, AModuleThatIsStoppedInAPingEndsAtOnce) {
    with_module([](modules::Instance& instance) {
        const std::uint32_t before = net_cticks();
        EXPECT_EQ(modules::unload(instance), kernel::kSuccess);
        EXPECT_EQ(dxi_Net_Ping(net::kLoopback, 8), 0);
        EXPECT_LE(net_cticks() - before, net::ticks_of_ms(50));
        EXPECT_TRUE(pools_are_full());
    });
}

// Those that the module has added until it ends; the firmware needs them, too, if they are shared.
void expect_routes_to_stay(bool is_shared) {
    with_module([=](modules::Instance& instance) {
        const ip_addr far = net::ipv4(192, 0, 2, 0), mask = net::ipv4(255, 255, 255, 0);
        const ip_addr gateway = net::ipv4(10, 0, 2, 9);
        const dxi_net_ipv6_route far6{net::ipv6({0x2001, 0xDB8}), {}, 48, {}, ""};
        const ip6_addr on_link = net::ipv6({0x2001, 0xDB9});
        if (is_shared) {
            dxi_Net_IPv4_Route("rmnet_data0", kDxiRouteAdd, &far, &mask, &gateway, nullptr);
            dxi_Net_IPv6_Route("ecm5", kDxiRouteAdd, &far6, nullptr);
            dxi_Net_IPv6_Prefix("ecm5", &on_link, 64, 60, 30);
        }
        const net_if* cable = net_if_find_by_name("ecm5");
        EXPECT_NE(ip_route_find(far), nullptr);
        EXPECT_NE(ip6_find_if_by_prefix(far6.destination), nullptr);
        EXPECT_EQ(net::interface_for(on_link), cable);
        EXPECT_EQ(modules::unload(instance), kernel::kSuccess);
        EXPECT_EQ(ip_route_find(far) != nullptr, is_shared);
        EXPECT_EQ(ip6_find_if_by_prefix(far6.destination) != nullptr, is_shared);
        EXPECT_EQ(net::interface_for(on_link) == cable, is_shared);
    });
}
TEST(Requests, ARouteEndsWithTheModuleThatHasAddedIt) { expect_routes_to_stay(false); }
TEST(Requests, ARouteThatSomebodyElseHasAddedTooStays) { expect_routes_to_stay(true); }

// The cable stands for any interface.
void expect_address_behind_module(ip_addr of_next_call, ip_addr expected) {
    with_module([=](modules::Instance& instance) {
        const net_if& cable = *net_if_find_by_name("ecm5");
        EXPECT_EQ(cable.address, net::ipv4(192, 168, 7, 1)) << "the module's";
        if (of_next_call != 0) net_if_apply_ipv4("ecm5", {of_next_call, cable.mask, 0, 0});
        EXPECT_EQ(modules::unload(instance), kernel::kSuccess);
        EXPECT_EQ(cable.address, expected);
        EXPECT_EQ(cable.broadcast, expected | ~cable.mask);
    });
}
TEST(Requests, AnInterfaceHasItsAddressBackWhenTheModuleEndsThatHasChangedIt) {
    expect_address_behind_module(0, kModuleOnCable);
}
TEST(Requests, TheAddressOfANewCallStaysWhenAModuleEndsThatHasChangedTheOldOne) {
    expect_address_behind_module(net::ipv4(192, 168, 8, 1), net::ipv4(192, 168, 8, 1));
}

TEST(Requests, ServicesAllocateInARegionUntilItsModuleEnds) {
    with_module([](modules::Instance& instance) {
        EXPECT_FALSE(net_utils_find_shm_region(1, net::kRegionCoap, instance.id + 1));
        const net_shm_region region = net_utils_find_shm_region(1, net::kRegionCoap).value();
        const Bytes content = pattern(200);
        void *block, *second;
        ASSERT_EQ(net::region_allocate(region, 200, &block, content.data()), net::kRegionOk);
        EXPECT_EQ(std::memcmp(block, content.data(), 200), 0);
        EXPECT_EQ(net::region_allocate(region, 200, &second), net::kRegionNoMemory);
        net::region_release(region, block);
        EXPECT_EQ(net::region_allocate(region, 200, &second), net::kRegionOk);
        const net_shm_region false_one = net_utils_find_shm_region(2, net::kRegionCoap).value();
        EXPECT_EQ(net::region_allocate(false_one, 8, &block), net::kRegionNoPool);

        // Three are there.
        for (std::uint32_t handle = 100; handle < 149; ++handle) {
            EXPECT_EQ(net_utils_add_shm_region(handle, 0, nullptr, 0), handle < 148 ? 0 : -1);
        }
        modules::stop(instance);
        EXPECT_FALSE(net_utils_find_shm_region(1, net::kRegionCoap));
        EXPECT_EQ(net::region_allocate(region, 8, &block), net::kRegionNoPool);
        EXPECT_EQ(net_utils_del_shm_region(7, net::kRegionCoap), 0);
        EXPECT_EQ(net_utils_del_shm_region(7, net::kRegionCoap), -2);
    });
}

}  // namespace
