// A customer module is stopped in the middle of whatever may wait, and started again.
#include <random>

#include "core/kernel/module/testing.h"
#include "core/kernel/time_counts.h"
#include "core/services/timer/requests/requests.h"
#include "core/services/timer/timer.h"
#include "dataservices/iot_app/device_info/device_info.h"
#include "dataservices/iot_app/device_info/requests.h"
#include "m2m/m2mb/gnss/gnss.h"
#include "m2m/m2mb/pdp/testing.h"
#include "m2m/m2mb/sms/sms.h"
#include "platform/hw/clock.h"

namespace {

using testing_kernel::sleep_ms;
using testing_module::Guest;

void read_imei(Guest& guest) {
    // The handle is kept in the guest's memory, and its value is read there after the first
    // request has filled it in.
    auto* handle = guest.put<device_info_handle>(0);
    guest.request(kDxiInfoInit, handle);
    guest.request(kDxiInfoGet, *handle, 1, guest.put(device_info_record{}));
}

void receive(Guest&) {
    const testing_inet::Socket socket(sock::kInet, sock::kDatagram);
    char byte;
    // Nobody sends to this socket, so the call waits until the module is stopped.
    dxi_recv(socket, &byte, 1, 0);
}

void activate(Guest&) { testing_pdp::Client().request(2); }

void call(Guest&) {
    testing_dss::Call call("internet");
    dxi_DSS_Start_Data_Call(call);
}

void open_messages(Guest&) {
    M2MB_SMS_T* handle = nullptr;
    // There is something to give back only when the start succeeded, which a lost answer may
    // prevent.
    if (m2mb_sms_init(
            &handle, [](auto...) {}, nullptr) == 1)
        m2mb_sms_deinit(handle);
}

void locate(Guest&) {
    M2MB_GNSS_T* handle = nullptr;
    if (m2mb_gnss_init(
            &handle, [](auto...) {}, nullptr) != 1)
        return;
    m2mb_gnss_enable(handle, 1);
    m2mb_gnss_start(handle);
    m2mb_gnss_stop(handle);
    m2mb_gnss_release(handle);
}

// Counts the free data calls by taking them until none is left. They all have to be given back
// afterwards, or later rounds would find none.
int free_calls() {
    std::vector<dss_handle> taken;
    while (const dss_handle one = dss_wrap_get_data_srvc_hndl([](auto...) {}, nullptr)) {
        taken.push_back(one);
    }
    for (const dss_handle one : taken) dxi_DSS_Rel_Data_Srvc_Hndl(one);
    return static_cast<int>(taken.size());
}

// One way to wait: a script for the modem, the request that then waits, and a script that mends
// the modem after the stop. The stop must take less than patience_ms, which is 100 unless the
// entry says otherwise.
const struct Kind {
    const char* name;
    void (*request)(Guest& guest);
    const char* mishap;  // at the modem, before it
    const char* mended = "";
    std::uint32_t patience_ms = 100;
} kKinds[] = {
    {"a late answer", read_imei, "late dms 37 1500"},
    {"a lost answer", read_imei, "lose dms 37"},
    {"a service that is to come", read_imei, "down nas", "up nas"},
    {"a sleep", [](Guest& guest) { guest.request(kDxiTimerSleep, 1ull, 5, 0); }, ""},
    {"a datagram that does not come", receive, ""},
    {"a context", activate, "late wds 0x20 1500"},
    {"a data call", call, "late wds 0x20 1500"},
    {"the list of messages", open_messages, "lose wms 1"},
    {"a position", locate, "late loc 35 900", "", 1000},
};

TEST(StoppedModule, LeavesNothingBehindWhateverItWaitsFor) {
    testing_m2mb::run({.modem = true, .starts = {testing_pdp::start}}, [] {
        register_dxi_device_info_txm2();
        kron_dxi_register(dxi::kTimerIds, dxi_timer_request);
        testing_module::admit();
        Guest guest;
        // A fixed seed repeats the same order of kinds and waits on each run, so a failure can be
        // found again.
        std::mt19937 random(1);
        const auto round = [&](const Kind& kind) {
            SCOPED_TRACE(kind.name);
            testing_modem::run(kind.mishap);
            guest.begin([&] { kind.request(guest); });
            // Waits 0 to 1199 ms, so the stop may fall early or late in the request. That is below
            // the 1500 ms of the late answers, which therefore arrive after the module was
            // stopped.
            sleep_ms(random() % 1200);
            const std::uint64_t before = hw::clock_now();
            guest.stop();
            // The difference is in clock counts; the division gives whole milliseconds, rounded
            // down.
            EXPECT_LT((hw::clock_now() - before) / kKronCountsPerMs, kind.patience_ms);
            testing_modem::run(kind.mended);
            sleep_ms(random() % 2 *
                     3000);  // the next one is served at once, or after a late answer
            guest.start();
            // Starts at -1 so that a body which did not run fails the check. The results are
            // joined with |=, which stays 0 only if both requests gave 0.
            std::int32_t result = -1;
            guest.run([&] {
                auto* handle = guest.put<device_info_handle>(0);
                result = guest.request(kDxiInfoInit, handle);
                result |= guest.request(kDxiInfoRelease, *handle);
            });
            EXPECT_EQ(result, 0);
        };
        const auto state = [] {
            // Late answers and whatever is cleaned up after a delay must be over before anything
            // is counted.
            sleep_ms(30'000);
            return std::tuple(testing_pdp::heaps_used(), timer_free_count(), free_calls());
        };
        // Each kind runs once before the first count, so that what is set up at first use and then
        // kept does not look like a leak.
        for (const Kind& kind : kKinds) round(kind);
        const auto before = state();
        for (int i = 0; i < 300; ++i) round(kKinds[random() % std::size(kKinds)]);
        // Heaps, timers and data calls must be as they were; over 300 rounds even a small loss
        // would add up.
        EXPECT_EQ(state(), before);
        // After all the stops a context can still be activated.
        testing_pdp::Client().activate(2);
    });
}

}  // namespace
