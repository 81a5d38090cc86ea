// A module that makes every network request, first as it should and then with memory that is not
// its own. It reports each check that fails by its line, and at last waits for a ping.
#include <cstring>

#include "dataservices/netservice/start/dxi_net.h"
#include "m2m/sdk/library/module.h"
#include "m2m/sdk/library/region.h"

namespace {

// Line 0 is no failure: the test answers it with an address of the firmware.
std::int32_t report(std::uint32_t line) {
    return module::request(dxi::kReservedIds.first, line, 0);
}

#define CHECK(condition) \
    if (!(condition)) report(__LINE__)

constexpr ip_addr kMask = net::ipv4(255, 255, 255, 0);
constexpr ip6_addr kPrefix = net::ipv6({0x2001, 0xDB8});

module::Region<256> region;
dxi_net_ipv4_routes routes4;
dxi_net_ipv6_routes routes6;

void interfaces() {
    dxi_net_interfaces list;
    CHECK(dxi_Net_Interface_List(&list) == 6);
    CHECK(std::strcmp(list.entries[3].name, "rmnet_data3") == 0 && !list.entries[3].is_up);
    CHECK(list.entries[5].index == 6 && list.entries[5].is_up);
    CHECK(dxi_Net_Interface_Exists("lo") == 1 && dxi_Net_Interface_Exists("eth0") == 0);
    std::uint32_t number = 0;
    CHECK(dxi_Net_Interface_Index("lo", &number) == 0 && number == 5);
    CHECK(dxi_Net_Interface_Index("eth0", &number) == -2);

    std::uint8_t mac[8];
    CHECK(dxi_Net_Hardware_Address("ecm5", mac, &number) == 0 && number == 6 && mac[5] == 0x55);
    CHECK(dxi_Net_Hardware_Address("lo", mac, &number) == 0 && number == 8);
    CHECK(dxi_Net_Hardware_Address("rmnet_data0", mac, &number) == -2);
    CHECK(dxi_Net_Hardware_Address("eth0", mac, &number) == -3);

    ip_addr address = net::ipv4(192, 168, 7, 1), mask = kMask, gateway = address;
    CHECK(dxi_Net_IPv4_Config("ecm5", kDxiNetSet, &address, &mask, &gateway) == -20021);
    CHECK(dxi_Net_IPv4_Config("ecm5", kDxiNetSet, &address, nullptr, nullptr) == -20021);
    CHECK(dxi_Net_IPv4_Config("ecm5", kDxiNetSet, &address, &mask, nullptr) == 0);
    CHECK(dxi_Net_IPv4_Config("rmnet_data3", kDxiNetSet, &address, &mask, nullptr) == 0);
    address = 0;
    CHECK(dxi_Net_IPv4_Config("rmnet_data3", kDxiNetGet, &address, &mask, nullptr) == 0 &&
          address == 0);
    CHECK(dxi_Net_IPv4_Config("ecm5", kDxiNetGet, &address, &mask, nullptr) == 0);
    CHECK(address == net::ipv4(192, 168, 7, 1));

    dxi_net_ipv6_addresses addresses;
    CHECK(dxi_Net_IPv6_Addresses("lo", &addresses) == 0);
    CHECK(addresses.addresses[1] == net::kLoopback6 && addresses.prefix_lengths[1] == 128);

    dxi_net_pools pools;
    std::uint32_t profile = 0;
    CHECK(dxi_Net_Pool_Profile(&pools, &number, &profile) == 0 && number == 3 && profile == 1);
    CHECK(pools.classes[2].count == 32 && pools.classes[2].size == 2020);
}

void routes() {
    const ip_addr far = net::ipv4(192, 0, 2, 0), gateway = net::ipv4(10, 0, 2, 9);
    const auto route4 = [&](std::uint32_t operation) {
        return dxi_Net_IPv4_Route("rmnet_data0", operation, &far, &kMask, &gateway, &routes4);
    };
    CHECK(route4(kDxiRouteAdd) == 0 && route4(kDxiRouteList) == 0 && routes4.count == 1);
    CHECK(routes4.entries[0].gateway == gateway);
    CHECK(route4(kDxiRouteDelete) == 0 && route4(kDxiRouteDelete) == -1 && route4(3) == -1);

    dxi_net_ipv6_route route{kPrefix, {}, 48, {}, ""};
    const auto route6 = [&](std::uint32_t operation) {
        return dxi_Net_IPv6_Route("ecm5", operation, &route, &routes6);
    };
    CHECK(route6(kDxiRouteAdd) == 0 && route6(kDxiRouteList) == 0 && routes6.count == 1);
    CHECK(std::strcmp(routes6.entries[0].name, "ecm5") == 0);
    CHECK(route6(kDxiRouteDelete) == 0 && route6(kDxiRouteDelete) == -1);
    CHECK(route4(kDxiRouteAdd) == 0 && route6(kDxiRouteAdd) == 0);  // until it ends
    route.prefix_length = 129;
    CHECK(route6(kDxiRouteAdd) == -1);
    constexpr ip6_addr kOnLink = net::ipv6({0x2001, 0xDB9});
    CHECK(dxi_Net_IPv6_Prefix("ecm5", &kOnLink, 64, 60, 30) == 0);  // likewise
    CHECK(dxi_Net_IPv6_Prefix("ecm5", &kOnLink, 64, 30, 60) == -1);
}

void texts_and_pings() {
    ip6_addr address;
    char text[12];
    CHECK(net::inet_pton(net::kIpv6, "2001:db8::", &address) == 0 && address == kPrefix);
    CHECK(net::inet_ntop(net::kIpv6, &address, text, 10) == nullptr);
    CHECK(net::inet_ntop(net::kIpv6, &address, text, 11) == text &&
          std::strcmp(text, "2001:DB8::") == 0);
    CHECK(net::inet_addr("127.1") == net::kLoopback);

    const dxi_ping4 ping4{net::kLoopback, 0, 0, 100};
    const dxi_ping6 ping6{net::kLoopback6, {}, 0, 100, "lo"};
    dxi_ping_result result;
    CHECK(dxi_Net_Ping(net::kLoopback, 8) == 0 && dxi_Net_Ping6(nullptr, &net::kLoopback6, 8) == 0);
    CHECK(dxi_Net_Ping_Result(&ping4, &result) == 0 && std::strcmp(result.text, "Ping Reply") == 0);
    CHECK(dxi_Net_Ping6_Result(&ping6, &result) == 0 && result.type == 129);
    CHECK(module::request(kDxiNetBufferAllocate, 0, 0) == -1 && module::request(66214, 0, 0) == -1);
}

struct Foreign {
    template <typename T>
    operator T*() const {
        return reinterpret_cast<T*>(address);
    }
    std::int32_t address;
};

void foreign_memory(const Foreign foreign) {
    std::uint32_t word;
    ip6_addr address{};
    const dxi_ping6 named{net::kLoopback6, {}, 0, 100, foreign};
    const dxi_ping6_options options{3, named, 0};
    dxi_ping_long_result result;
    CHECK(dxi_Net_Interface_List(foreign) == -1);
    CHECK(dxi_Net_Interface_Exists(foreign) == -1);
    CHECK(dxi_Net_Hardware_Address("ecm5", foreign, &word) == -1);
    CHECK(dxi_Net_IPv4_Config("lo", kDxiNetGet, &word, foreign, nullptr) == -1);
    CHECK(dxi_Net_IPv6_Addresses("lo", foreign) == -1);
    CHECK(dxi_Net_IPv4_Route("lo", kDxiRouteList, nullptr, nullptr, nullptr, foreign) == -1);
    CHECK(dxi_Net_IPv6_Route("lo", kDxiRouteList, nullptr, foreign) == -1);
    CHECK(dxi_Net_Pool_Profile(foreign, &word, &word) == -1);
    CHECK(net::inet_pton(net::kIpv6, "::1", foreign) == -1);
    CHECK(net::inet_ntop(net::kIpv6, &address, foreign, 40) == nullptr);
    CHECK(net::inet_ntop(net::kIpv6, foreign, result.text, 40) == nullptr);
    CHECK(dxi_Net_Ping6_Result(&named, &result) == -1);
    CHECK(dxi_Net_Ping6_Options(&options, &result) == -1);
    CHECK(net_utils_add_shm_region(9, 0, foreign, 0) == -1);
}

void regions() {
    static net_region_record without_pool{{}, &routes4};
    void* record = nullptr;
    CHECK(net_utils_get_shm_region(7, net::kRegionCoap, &record) == -1);  // it is not ours
    CHECK(region.offer(1, net::kRegionCoap) == 0 && region.offer(1, 11) == -2);
    CHECK(net_utils_get_shm_region(1, net::kRegionCoap, &record) == 0 && record == &region);
    CHECK(net_utils_add_shm_region(2, net::kRegionCoap, &without_pool, 0) == 0);
}

}  // namespace

void module_main() {
    interfaces();
    routes();
    texts_and_pings();
    regions();
    foreign_memory({report(0)});

    const dxi_ping4 silent{net::ipv4(10, 0, 2, 99), 0, 0, 3'600'000};
    dxi_ping_result result;
    dxi_Net_Ping_Result(&silent, &result);
}
