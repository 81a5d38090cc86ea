// For tests of the clients that download for the location engine: the modem, data calls, TLS and a
// clock that is set. Their build file says `TEST_APPLICATIONS keyrix32`.
#pragma once

#include <algorithm>

#include "core/storage/efs/efs.h"
#include "dataservices/iot_app/dss/testing.h"
#include "dataservices/location/api/api.h"
#include "dataservices/netservice/iface/address.h"
#include "dataservices/netservice/ssl/requests/testing.h"
#include "platform/log/log.h"
#include "platform/modem/data/links.h"

namespace testing_downloads {

using testing_kernel::sleep_ms;

inline void script(const std::string& steps) { testing_modem::run(steps); }

inline void put(const char* path, std::string_view content) {
    ASSERT_EQ(0, efs_put(path, content.data(), content.size(), kEfsCreate | kEfsDirectories, 0660));
}

// The host's log, where the engine says what it was given.
inline std::string& log() {
    static auto& lines = *new std::string;
    return lines;
}

inline int count(std::string_view text, std::string_view part) {
    int found = 0;
    for (auto at = text.find(part); at != text.npos; at = text.find(part, at + 1)) ++found;
    return found;
}

inline bool within(unsigned seconds, const std::function<bool()>& condition) {
    for (unsigned tenths = 0; tenths < seconds * 10 && !condition(); ++tenths) sleep_ms(100);
    return condition();
}

// Whether the first link has its address.
inline bool has_call() {
    return testing_inet::Socket(sock::kInet, sock::kDatagram)
               .bind(testing_inet::at(net::inet_addr("10.0.2.15"), 0)) == 0;
}

// While it lives, the module itself is every IPv4 host of the first link, so that a test's servers
// run in virtual time. Changing the two addresses over leaves the checksums right.
struct Mirror : modem::LinkFilter {
    Mirror() : LinkFilter(0) {}
    void from_module(std::span<const std::uint8_t> packet) override {
        if (is_lossy) return;
        const auto address = modem::link_subnet(0).module4();
        if (!std::ranges::equal(packet.subspan(12, 4), address)) return;  // of an earlier call
        std::vector<std::uint8_t> back(packet.begin(), packet.end());
        std::swap_ranges(&back[12], &back[16], &back[16]);
        if (back[0] >> 4 == 4) to_module(back);
    }

    bool is_lossy = false;
};

// A location client for single shots, which brings every adapter with it.
class Client {
  public:
    explicit Client(decltype(LocationCallbacks::singleShot) heard = [](auto...) {}) {
        LocationCallbacks callbacks;
        callbacks.capabilities = [](auto...) {};
        callbacks.response = [](auto...) {};
        callbacks.collectiveResponse = [](auto...) {};
        callbacks.singleShot = heard;
        api = LocationAPI::createInstance(callbacks);
    }
    Client(const Client&) = delete;
    ~Client() { api->destroy(); }

    LocationAPI* api;
};

// Once a process.
inline void run(const std::function<void()>& body, hw::ClockMode clock = hw::ClockMode::kVirtual) {
    const testing_flash::Folder folder;
    hw::clock_mode(clock);
    log_capture(&log());
    ASSERT_TRUE(modem::start());
    testing_clock_vote::run([&] {
        constexpr kron_dxi_block kNone[] = {{}};
        kron_dxi_init(kNone);
        testing_ssl::start();
        ASSERT_EQ(ipc_router_init(), 0);
        ASSERT_EQ(pcx_fw_init(), 0);
        testing_dss::start_manager();
        body();
    });
}

}  // namespace testing_downloads
