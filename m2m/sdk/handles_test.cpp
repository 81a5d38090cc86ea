// A module closes and opens handles of every family while their events are on the way.
#include <random>

#include "core/buses/uart/uart.h"
#include "core/storage/flash/flash_device.h"
#include "core/systemdrivers/gpioint/testing.h"
#include "core/wiredconnectivity/hsusb/start/testing.h"
#include "dataservices/netservice/start/testing_mirror.h"
#include "m2m/fota/api/downloads.h"
#include "m2m/lwm2m/session/testing.h"
#include "m2m/m2mb/ati/ati.h"
#include "m2m/m2mb/ati/family/family.h"
#include "m2m/m2mb/atp/family/family.h"
#include "m2m/m2mb/atp/testing.h"
#include "m2m/m2mb/fota/family/family.h"
#include "m2m/m2mb/gnss/family/family.h"
#include "m2m/m2mb/gpio/family/family.h"
#include "m2m/m2mb/ipraw/family/family.h"
#include "m2m/m2mb/lwm2m/family/family.h"
#include "m2m/m2mb/net/family/family.h"
#include "m2m/m2mb/os/family/family.h"
#include "m2m/m2mb/pdp/family/family.h"
#include "m2m/m2mb/pdp/testing.h"
#include "m2m/m2mb/sms/family/family.h"
#include "m2m/m2mb/spi/family/family.h"
#include "m2m/m2mb/trace/family/family.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/m2mb/uart/family/family.h"
#include "m2m/m2mb/uart/uart.h"
#include "m2m/m2mb/usb/family/family.h"
#include "m2m/m2mb/usb/usb.h"
#include "m2m/sdk/testing/lines.h"
#include "platform/hw/uart/testing.h"

namespace {

using Lines = std::vector<std::string>;
using testing_kernel::sleep_ms;

void prints() { m2mb_trace_enable(TC_M2M_USER); }

// The module's lines, when it has done. Until then `happen()` brings events.
Lines run_reopener(const std::function<void()>& happen) {
    testing_module::keep_lines();
    const testing_m2mb::Module reopener(REOPENER_IMAGE);
    for (int i = 0; i < 40'000; ++i) {
        if (!testing_module::lines.empty() && testing_module::lines.back() == "done") break;
        happen();
        sleep_ms(10);
    }
    return testing_module::lines;
}

int download(const fota::Download&, M2MB_OS_TASK_T**) {
    testing_kernel::spawn("download", 220, [] {
        sleep_ms(30);
        fota::end_download(M2MB_FOTA_HTTP_ENDED, M2MB_FOTA_DOWNLOADED);
    });
    return 1;
}

TEST(ReopenedHandles, OfServicesHearOnlyTheirOwnEvents) {
    const auto start_pins = [] {
        npa_init();
        testing_gpioint::start();
        dxi_tlmm();
    };
    const testing_m2mb::Ground ground{
        .modem = true,
        .devices = {&flash_driver, &gpioint_driver, &tlmm_driver},
        .starts = {start_pins, testing_pdp::start, testing_atp::start_services, m2mb_os_register,
                   m2mb_hwTmr_register, m2mb_trace_register, m2mb_net_register, m2mb_sms_register,
                   m2mb_gnss_register, m2mb_pdp_register, m2mb_ipraw_register, m2mb_fota_register,
                   m2mb_lwm2m_register, m2mb_ati_register, m2mb_atp_register_family,
                   m2mb_gpio_register, m2mb_spi_register, prints}};
    testing_m2mb::run(ground, [] {
        testing_atp::start_parser();
        m2mb_ati_start();
        const testing_net::Mirror mirror;
        testing_pdp::Client client;
        client.activate(1);
        fota::register_download(M2MB_FOTA_HTTP, download);
        const testing_session::Agent agent;

        testing_atp::host.send("AT#ASK\r");
        const auto happen = [] {
            if (testing_atp::host.received().ends_with("\r\n")) testing_atp::host.send("AT#ASK\r");
            for (const auto level : {hw::PinHold::kHigh, hw::PinHold::kLow}) hw::pin_hold(6, level);
        };
        EXPECT_EQ(run_reopener(happen),
                  (Lines{"net", "sms", "gnss", "pdp", "ipraw", "fota", "lwm2m", "ati", "atp",
                         "timer", "pin", "spi", "done"}));
    });
}

TEST(ReopenedHandles, OfPortsHearOnlyTheirOwnEvents) {
    testing_usb::run({}, [] {
        constexpr kron_dxi_block kNone[] = {{0, 0, nullptr}};
        kron_dxi_init(kNone);
        kron_txm_module_manager();
        modules::set_request_hook(dxi_module_request_hook);
        sio::byte_ports_init();
        testing_uart::Host uart(0), quiet(1);
        uart_init();
        m2mb_os_init();
        m2mb_uart_init();
        m2mb_usb_init();
        for (const auto add : {m2mb_os_register, m2mb_hwTmr_register, m2mb_trace_register,
                               m2mb_uart_register, m2mb_usb_register}) {
            add();
        }
        m2mb_rm_start();
        prints();
        testing_usb::Program program("MDM");
        const auto happen = [&] {
            uart.send("x");
            program.send("x");
        };
        EXPECT_EQ(run_reopener(happen), (Lines{"timer", "uart", "usb", "done"}));
    });
}

}  // namespace
