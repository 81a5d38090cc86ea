#include "core/wiredconnectivity/hsusb/bus/bus.h"

#include "core/power/npa/query.h"
#include "core/services/diag/diagbuf/testing.h"
#include "core/services/diag/diagpkt/dispatch.h"
#include "core/services/diag/heaps/diag_heaps.h"
#include "core/wiredconnectivity/hsusb/bus/hal.h"
#include "core/wiredconnectivity/hsusb/bus/phy.h"
#include "core/wiredconnectivity/hsusb/os/buffers.h"
#include "core/wiredconnectivity/hsusb/os/os.h"
#include "core/wiredconnectivity/hsusb/os/records.h"
#include "core/wiredconnectivity/hsusb/os/timers.h"
#include "core/wiredconnectivity/hsusb/start/testing.h"
#include "platform/hw/clock.h"
#include "platform/hw/registers.h"
#include "platform/hw/usb.h"

namespace {

using namespace testing_usb;
using namespace std::string_literals;
namespace pc = usb::pc;
using Votes = std::array<std::uint32_t, 5>;

constexpr Votes kAwake = {100'000, 240'000, 2, 1, 1};
constexpr Votes kSuspended = {0, 0, 0, 0, 1};
constexpr Votes kOff = {};

Votes votes() {
    Votes all;
    std::size_t next = 0;
    for (const char* name :
         {"/clk/pcnoc", "/clk/bimc", "/xo/cxo", "/core/cpu/vdd", "/pmic/client/usb_hs1"}) {
        npa_query_result result{};
        EXPECT_EQ(npa_query_by_name(name, kNpaRequestState, &result), kNpaQueryOk) << name;
        all[next++] = result.value;
    }
    return all;
}

void pass_ms(std::uint32_t ms) { timer_sleep(ms, 2, true); }
bool is_visible() { return std::filesystem::exists(folder / "device"); }

TEST(UsbBus, WithoutACableIsOffAfterASecond) {
    run({.cable = false}, [] {
        sleep_ms(850);
        EXPECT_EQ(votes(), kAwake);
        sleep_ms(100);
        EXPECT_EQ(votes(), kOff);

        EXPECT_EQ(hsu_os_bus_read(0, hw::kUsbStatus, 4), 0u);
        EXPECT_EQ(votes(), kAwake) << "a register wakes it";
        sleep_ms(1050);
        EXPECT_EQ(votes(), kOff);

        static std::vector<hsu_bus_mode> modes;
        hsu_bus_mode_register_cb([](hsu_bus_mode mode, void*) { modes.push_back(mode); }, nullptr);
        pc::plug();
        sleep_ms(3000);
        using enum hsu_bus_mode;
        EXPECT_EQ(modes, (std::vector{kConnected, kResuming, kResumed, kReset, kConfigured}));
        EXPECT_EQ(votes(), kAwake);
        pc::unplug();
        sleep_ms(1050);
        EXPECT_EQ(votes(), kOff);
    });
}

TEST(UsbBus, SleepsWhileSuspendedAndWakesForWhateverComes) {
    run({}, [] {
        const std::function<void()> kWakers[] = {
            pc::resume,
            hsu_al_task_request_remote_wakeup,
            [] { pc::reset(), pc::configure(1); },
            [] { pc::unplug(), pc::plug(); },
            [] { pc::unplug(), sleep_ms(2000), pc::plug(); },
            [] { hsu_request_core_restart(0, nullptr); },
        };
        for (const auto& wake : kWakers) {
            SCOPED_TRACE(&wake - kWakers);
            pc::suspend();
            sleep_ms(50);
            EXPECT_EQ(votes(), kSuspended);
            wake();
            sleep_ms(2000);
            EXPECT_EQ(votes(), kAwake);
            EXPECT_EQ(core_get_device_state(0), usb_device_state::kConfigured);
        }
        EXPECT_NE(hsu::event_count(hsu::kVoteOutsideSuspend), 0u);
    });
}

TEST(UsbBus, KeepsItsClocksUntilThePowerEvent) {
    run({}, [] {
        pc::suspend();
        pass_ms(2);
        EXPECT_EQ(hsu_bus_mode_get(0), hsu_bus_mode::kSuspended);
        EXPECT_EQ(votes(), kAwake);
    });
}

TEST(UsbBus, NeverSleepsWhenTheSettingSaysSo) {
    run({.cable = false, .items = {{"disable_lpm", "\1"}}}, [] {
        sleep_ms(5000);
        EXPECT_EQ(votes(), kAwake);
    });
}

TEST(UsbBus, WakesTheHostNoSoonerThanTenMilliseconds) {
    run({}, [] {
        for (const auto& [asked_at, woken_at] : {std::pair{4, 10}, {12, 12}}) {
            const std::uint64_t start = hw::clock_now();
            pc::suspend();
            pass_ms(asked_at);
            hsu_al_task_request_remote_wakeup();
            sleep_ms(50);
            EXPECT_NEAR((pc::last_remote_wakeup().value_or(0) - start) / 19'200.0, woken_at, 0.9);
        }
        EXPECT_EQ(hsu::event_count(hsu::kRemoteWakeupEvent), 2u);
    });
}

TEST(UsbBus, WakesTheHostAfterTheSetDelayUnlessItResumes) {
    run({.items = {{"remote_wakeup_delay", "\xF4\x01\0\0"s}}}, [] {
        pc::suspend();
        sleep_ms(400);
        pc::resume();
        sleep_ms(50);
        pc::suspend();
        sleep_ms(480);
        EXPECT_FALSE(pc::last_remote_wakeup());
        sleep_ms(40);
        EXPECT_TRUE(pc::last_remote_wakeup());
    });
}

TEST(UsbBus, SomeCompositionsWaitForTheNetworkPort) {
    run({.items = {{"device_composition", "\x83"}}}, [] {
        EXPECT_FALSE(is_visible());
        hsu_os_bus_network_port_opened(0);
        EXPECT_TRUE(is_visible());
    });
}

TEST(UsbBus, TunesThePhyAndReachesItsRegisters) {
    run({.items = {{"phy_config", "\0\0\0\0"s}}}, [] {
        for (const auto& [address, value] :
             {std::pair{0x80, 0x44}, {0x81, 0x68}, {0x82, 0x24}, {0x83, 0x13}}) {
            EXPECT_EQ(hsu_phy_utils_read(0, address), value) << address;
        }
        EXPECT_EQ(hw::read8(0x6C074), 0x10);
        EXPECT_EQ(hw::read8(0x6C07C), 0xDB);

        const struct {
            std::uint32_t slot, a, b, offset, value;
        } kWrites[] = {{21, 1, 0, 0x98, 1u << 31}, {17, 2, 0, 0x98, 1u << 31 | 8},
                       {43, 1, 0, 0x9C, 1 << 13},  {73, 3, 1, 0x250, 1 << 19},
                       {91, 1, 0, 0x254, 1 << 4},  {98, 5, 0, 0x25C, 5 << 9}};
        for (const auto& write : kWrites) {
            hsu::hal::call(write.slot, 0, write.a, write.b);
            EXPECT_EQ(hw::read32(0x01A00000 + write.offset), write.value) << write.slot;
        }
        using hsu::hal::Result;
        for (const auto& [slot, a, result] : {std::tuple{12, 0, Result::kNotSupported},
                                              {72, 16, Result::kNotSupported},
                                              {2, 1, Result::kNoSuchPort},
                                              {20, 0, Result::kOk}}) {
            hsu::hal::call(slot, 0, a);
            EXPECT_EQ(hsu::hal::result(0), result) << slot;
        }
    });
}

TEST(UsbStart, TakesSettingsThatMakeNoPoolAsMissing) {
    run({.items = {{"ecm_rx_dsm_item_cnt", "\xFF\xFF\xFF\xFF"}, {"device_composition", "\x1E"}}},
        [] {
            EXPECT_EQ(hsu::network_pool.item_count, 25);
            EXPECT_EQ(hsu::network_pool.item_size, 16384);
            EXPECT_NE(testing_host::read_file(folder / "device").find("name Brant Sparrow Modem\n"),
                      std::string::npos);
            EXPECT_EQ(hw::usb_hand_over().product_is_valid, 0u) << "not for this kind";
        });
}

TEST(UsbStart, AnswersDiagnostics) {
    run({}, [] {
        testing_diagbuf::start();
        diag_heaps_init();
        const auto answer = [](const std::string& request) {
            diagpkt_process(request.data(), request.size());
            diagpkt_rsp_q_drain();
            const std::string frame = testing_diagbuf::sent_text();
            return frame.size() < 4 ? frame : frame.substr(3, frame.size() - 4);
        };
        pc::suspend();
        sleep_ms(20);
        hsu_al_task_request_remote_wakeup();
        sleep_ms(20);
        const std::string health = answer("KK\xD6\x08");
        EXPECT_EQ(health.size(), 28u);
        EXPECT_EQ(health.substr(0, 20), "KK\xD6\x08\0\0\0\0\1\0\0\0\2\0\0\0\1\0\1\0"s);
        EXPECT_EQ(answer("KK\xD5\x08\1"), "KK\xD5\x08\0"s);
        EXPECT_EQ(answer("KK\xD2\x08\1"), "\x15KK\xD2\x08\1") << "too short";
    });
}

TEST(UsbSystem, RefusesThe192ndCommand) {
    run({}, [] {
        static unsigned ran = 0;
        {
            const hsu::BusLock lock;
            for (unsigned i = 0; i < 192; ++i) {
                EXPECT_EQ(hsu_al_task_enqueue_cmd([](void*) { ++ran; }, nullptr), i < 191) << i;
            }
        }
        sleep_ms(10);
        EXPECT_EQ(ran, 191u);
        EXPECT_EQ(hsu_al_task_refused_commands(), 1u);
    });
}

TEST(UsbSystem, WaitsWithoutTheGiantLock) {
    run({}, [] {
        static unsigned fired = 0;
        const auto fire = [](void*) { ++fired; };
        hsu_timer timer = hsu_timer_init(99, kHsuTimerLocked, fire, nullptr);
        EXPECT_EQ(hsu_timer_init(99, kHsuTimerLocked, fire, nullptr).slot, timer.slot);
        const hsu::GiantLock once, twice;

        hsu_timer_set(&timer, 5);
        hsu_os_sleep_ms(20);
        hsu_timer_cancel(&timer);
        hsu_os_delay_ms(20);
        EXPECT_EQ(fired, 0u) << "its callback was waiting for the lock";
        hsu_timer_set(&timer, 5);
        hsu_os_delay_ms(20);
        EXPECT_EQ(fired, 1u);

        std::uint32_t event;
        ASSERT_EQ(hsu_os_event_alloc(&event), 0);
        hsu_os_event_signal(event);
        hsu_os_event_signal(event);
        EXPECT_EQ(hsu_os_event_wait(event, 50), 0);
        EXPECT_EQ(hsu_os_event_wait(event, 50), kHsuTimedOut);
        EXPECT_EQ(hsu_os_event_alloc(&event), kUsbNoMemory);
        EXPECT_TRUE(hsu_os_giant_is_mine());
    });
}

}  // namespace
