// The AT parser at a USB port, whatever happens to the bus.
#include "core/wiredconnectivity/hsusb/start/testing.h"
#include "m2m/m2mb/atp/testing.h"
#include "m2m/m2mb/usb/usb.h"

namespace {

using testing_usb::Program;
using testing_usb::sleep_ms;

constexpr char kAnswer[] = "\r\nOK\r\n";

// The modem and the router are up before the parser, and the USB devices are registered before it
// starts.
void run(const std::function<void()>& body, const testing_usb::Start& start = {}) {
    testing_usb::run(start, [&] {
        ASSERT_TRUE(modem::start());
        constexpr kron_dxi_block kNone[] = {{0, 0, nullptr}};
        kron_dxi_init(kNone);
        m2mb_os_init();
        ASSERT_EQ(ipc_router_init(), 0);
        ASSERT_EQ(pcx_fw_init(), 0);
        testing_atp::join_modem();
        m2mb_usb_init();
        // E0 switches the echo off, so that an answer is just kAnswer without the command before
        // it.
        m2mb_atp_at_command_conf(testing_atp::start_parser(), 1, "E0", 0, nullptr);
        sleep_ms(100);
        body();
    });
}

// Reads after 200 ms, so an empty result means that nobody answered in that time.
std::string ask(Program& program) {
    program.send("AT\r");
    sleep_ms(200);
    return program.received();
}

TEST(UsbParser, AnswersWhenTheCableIsBack) {
    run([] {
        Program before("MDM");
        EXPECT_EQ(ask(before), kAnswer);
        usb::pc::unplug();
        sleep_ms(2000);
        EXPECT_TRUE(before.is_hung_up());
        usb::pc::plug();
        sleep_ms(10);
        // The first program was hung up with the cable, so a new one opens the link.
        Program after("MDM");
        EXPECT_EQ(ask(after), kAnswer);
    });
}

TEST(UsbParser, AnswersAfterAWriteWasRefusedOnTheSuspendedBus) {
    run([] {
        constexpr std::uint32_t kMdm = 3;  // of the serial layer
        Program program("MDM");
        usb::pc::suspend();
        sleep_ms(100);
        // This is refused on the suspended bus. The answer after the resume must hold nothing of
        // it and show that the port still sends.
        HW_ASC_Tx(kMdm, "lost", 4);
        sleep_ms(2000);
        usb::pc::resume();
        sleep_ms(10);
        EXPECT_EQ(ask(program), kAnswer);
    });
}

TEST(UsbParser, LeavesTheSerialClassPortsToWhoeverOpensThem) {
    const auto body = [] {
        for (const auto& [path, link] : {std::pair{"/dev/USB3", "NMEA"}, {"/dev/USB4", "SER3"}}) {
            const int port = m2mb_usb_open(path, 0);
            Program program(link);
            // No parser has these ports: the command stays unanswered, and its 3 bytes wait for
            // the read below, after which they are sent back.
            EXPECT_EQ(ask(program), "");
            char typed[4] = "";
            EXPECT_EQ(m2mb_usb_read(port, typed, 3), 3);
            EXPECT_EQ(m2mb_usb_write(port, typed, 3), 3);
            EXPECT_EQ(program.received(), "AT\r");
            m2mb_usb_close(port);
        }
    };
    run(body, {.items = {{"device_composition", "\x0A"}}});
}

}  // namespace
