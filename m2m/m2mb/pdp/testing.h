// For tests of what needs a context. Their TEST_NEEDS are those of this component.
//
//     testing_m2mb::run({.modem = true, .starts = {testing_pdp::start}}, [] {
//         testing_pdp::Client client;
//         client.activate(1);
//     });
#pragma once

#include <functional>
#include <string>
#include <utility>

#include "dataservices/iot_app/dss/testing.h"
#include "dataservices/netservice/inet/testing.h"
#include "m2m/m2mb/pdp/pdp.h"
#include "m2m/m2mb/testing/testing.h"

namespace testing_pdp {

// The stack with its sockets, and the data-call manager.
inline void start() {
    testing_inet::fill_hooks();
    testing_net::start_stack();
    testing_dss::start_manager();
}

// What is taken of the firmware's heap, and of the module layer's.
inline std::pair<std::uint32_t, std::uint32_t> heaps_used() {
    std::uint32_t free = 0;
    m2mb_os_getMemInfo(1, &free);
    return {testing_dss::heap_used(), M2MB_OS_HEAP_SIZE - free};
}

class Client {
  public:
    Client() { EXPECT_EQ(m2mb_pdp_init(&handle_, on_event, this), 1); }
    Client(const Client&) = delete;
    ~Client() { m2mb_pdp_deinit(handle_); }
    operator M2MB_PDP_T*() const { return handle_; }

    // "up" or "down" for each event since it was last asked, once all has settled.
    std::string events() {
        testing_dss::settle();
        return std::exchange(events_, "");
    }
    int request(std::uint8_t cid, std::uint8_t type = M2MB_PDP_IPV4) {
        return m2mb_pdp_activate(handle_, cid, nullptr, nullptr, nullptr, type);
    }
    void activate(std::uint8_t cid, std::uint8_t type = M2MB_PDP_IPV4) {
        EXPECT_EQ(request(cid, type), 1);
        EXPECT_EQ(events(), "up");
    }

    std::function<void(std::uint32_t event)> hears;  // runs in the callback

  private:
    static void on_event(M2MB_PDP_T*, std::uint32_t event, std::uint8_t, void* self) {
        auto& client = *static_cast<Client*>(self);
        client.events_ += event == M2MB_PDP_UP ? "up" : "down";
        if (client.hears) client.hears(event);
    }

    M2MB_PDP_T* handle_ = nullptr;
    std::string events_;
};

}  // namespace testing_pdp
