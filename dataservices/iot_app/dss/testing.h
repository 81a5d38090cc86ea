// For tests of everything that makes data calls: the modem, the IP stack and the data-call manager,
// and a client that keeps its events.
//
//     testing_dss::run([] {
//         testing_dss::Call call("internet");
//         EXPECT_EQ(call.start(), Events{DSS_EVT_NET_IS_CONN});
//     });
#pragma once

#include <cstring>
#include <functional>
#include <string>
#include <vector>

#include "core/memory/heap.h"
#include "core/mproc/ipc_router/router.h"
#include "core/mproc/pcx/pcx.h"
#include "dataservices/iot_app/dss/dss.h"
#include "dataservices/iot_app/dss/requests.h"
#include "dataservices/netmgr/calls/netmgr.h"
#include "dataservices/netservice/start/testing.h"
#include "platform/modem/modem.h"
#include "platform/modem/services/testing.h"

namespace testing_dss {

using Events = std::vector<int>;

// Long enough for the modem's answers and all that follows from them.
inline void settle() { testing_kernel::sleep_ms(300); }

inline void script(const std::string& steps) {
    testing_modem::run(steps);
    settle();
}

// In the kernel, with the stack and the way to the modem started.
inline void start_manager() {
    netmgr_dss(dxi_DSS_Handler, [] {});
}

inline void run(const std::function<void()>& body, hw::ClockMode clock = hw::ClockMode::kVirtual) {
    if (net::hooks.random == nullptr) {
        net::hooks.random = [] {
            static std::uint32_t last = 0x1000;
            return ++last;
        };
    }
    const testing_flash::Folder folder;
    hw::clock_mode(clock);
    ASSERT_TRUE(modem::start());
    testing_kernel::run([&] {
        constexpr kron_dxi_block kNone[] = {{}};
        kron_dxi_init(kNone);
        testing_timer::start();
        ASSERT_EQ(ipc_router_init(), 0);
        ASSERT_EQ(pcx_fw_init(), 0);
        testing_net::start_stack();
        start_manager();
        body();
    });
}

// Modem clients and commands lie there too.
inline std::uint32_t heap_used() {
    memheap_stats_type stats;
    memheap_get_stats(&heap::record(), &stats);
    return stats.used;
}

class Call {
  public:
    explicit Call(const char* apn, dss_ip_version version = kDssIpv4)
        : handle_(dss_wrap_get_data_srvc_hndl(on_event, this)) {
        EXPECT_TRUE(*apn == '\0' || set(kDssApn, std::strlen(apn), apn) == 0);
        EXPECT_EQ(version == kDssNonIp ? set(kDssExtendedTechnology, kDssNonIpTechnology)
                                       : set(kDssIpVersion, version),
                  0);
    }
    Call(const Call&) = delete;
    ~Call() { release(); }

    operator dss_handle() const { return handle_; }
    int release() { return dxi_DSS_Rel_Data_Srvc_Hndl(handle_); }
    int set(std::uint8_t parameter, int number, const char* text = nullptr) const {
        const dss_value value{text, number};
        return dxi_DSS_Set_Data_Call_Param(handle_, parameter, &value);
    }

    // Those since it was last asked, once all has settled.
    Events events() {
        settle();
        return std::exchange(events_, {});
    }
    Events start() {
        EXPECT_EQ(dxi_DSS_Start_Data_Call(handle_), 0);
        return events();
    }
    Events stop() {
        EXPECT_EQ(dxi_DSS_Stop_Data_Call(handle_), 0);
        return events();
    }

    std::string device() const {
        char name[20] = "";
        dxi_DSS_Get_Device_Name(handle_, name, sizeof name);
        return name;
    }
    netmgr_addr_info addresses(dss_ip_version version = kDssIpv4) const {
        netmgr_addr_info record{};
        dxi_DSS_Get_IP_Addr_per_family(handle_, &record, version);
        return record;
    }

    std::function<void(dss_event)> hears;  // runs in the callback
    std::vector<std::string> received;     // non-IP data

  private:
    static void on_event(dss_handle, void* self, dss_event event, dss_payload* payload) {
        auto& call = *static_cast<Call*>(self);
        call.events_.push_back(event);
        if (payload->data != nullptr) {
            call.received.emplace_back(payload->data, payload->data + payload->length);
        }
        if (call.hears) call.hears(event);
    }

    const dss_handle handle_;
    Events events_;
};

}  // namespace testing_dss
