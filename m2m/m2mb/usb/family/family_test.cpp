/*
 * Drives the USB ports from both ends: a Program plays the host's side of a named link, while the
 * test, a loaded module or the serial layer holds the device's side. A common start brings up the
 * module manager, the services and the serial layer in turn before a test's body runs. The cases
 * cover lending /dev/USB0 and giving it back, writing without a host, and data that came before a
 * callback was set.
 */
#include "m2m/m2mb/usb/family/family.h"

#include "core/wiredconnectivity/hsusb/os/buffers.h"
#include "core/wiredconnectivity/hsusb/start/testing.h"
#include "m2m/m2mb/testing/testing.h"
#include "m2m/m2mb/usb/usb.h"
#include "m2m/serial/hw_asc.h"

namespace {

using testing_usb::Program;
using testing_usb::sleep_ms;

constexpr std::uint32_t kMdm = 3;  // of the serial layer

void run(const testing_usb::Start& start, const std::function<void()>& body) {
    testing_usb::run(start, [&] {
        constexpr kron_dxi_block kNone[] = {{0, 0, nullptr}};
        kron_dxi_init(kNone);
        kron_txm_module_manager();
        modules::set_request_hook(dxi_module_request_hook);
        m2mb_os_init();
        m2mb_usb_init();
        m2mb_usb_register();
        m2mb_rm_start();
        ASSERT_EQ(HW_ASC_Init(kMdm), 0);
        body();
    });
}

void expect_serial_layer_has_it(Program& program) {
    // Leftovers of earlier traffic are taken from both directions first, or they would mix with
    // the answer.
    program.received();
    char heard[8] = "";
    HW_ASC_Rx(kMdm, heard, sizeof heard);
    program.send("AT\r");
    EXPECT_EQ(std::string(heard, HW_ASC_Rx(kMdm, heard, sizeof heard)), "AT\r");
    HW_ASC_Tx(kMdm, "OK", 2);
    EXPECT_TRUE(program.received().ends_with("OK"));
}

TEST(UsbOfModule, IsGivenBackWhenItsWriterIsStopped) {
    run({}, [] {
        Program program("MDM");
        testing_m2mb::Module module(TALKER_IMAGE);
        // The talker's report: one character for each of /dev/USB0 to /dev/USB8, where just
        // /dev/USB1 opens, then one for the lender's context and one for a bad buffer.
        EXPECT_EQ(program.received(), "-1---------");

        program.send("!");
        std::string text;
        while (text.size() < 40'000) {
            const std::string more = program.received();
            ASSERT_NE(more, "") << "its own events hold it up";
            text += more;
        }
        // The module repeats ten digits, so position 23 must hold '3'; a lost or doubled byte
        // shifts the rest.
        for (std::size_t i = 0; i < text.size(); ++i) ASSERT_EQ(text[i], char('0' + i % 10)) << i;

        sleep_ms(100);  // it waits for room
        EXPECT_EQ(modules::stop(module.instance), kernel::kSuccess);
        sleep_ms(200);
        expect_serial_layer_has_it(program);
        EXPECT_NE(m2mb_usb_open("/dev/USB1", 1), -1) << "the other one is free, too";
    });
}

TEST(UsbDevice, EndsTheSerialLayersWriteWhileItIsLent) {
    run({}, [] {
        Program program("MDM");
        const std::string block(4096, 'x');
        // Fills the serial layer's buffer, so that it is still writing when the port is lent.
        while (HW_ASC_TxFreeSpace(kMdm) >= 4096) {
            HW_ASC_Tx(kMdm, block.data(), block.size());
            sleep_ms(10);
        }
        const int port = m2mb_usb_open("/dev/USB0", 1);
        // A borrowed port is not lent a second time.
        EXPECT_EQ(m2mb_usb_open("/dev/USB0", 1), -1);
        while (!program.received().empty()) continue;

        program.send("abc");
        program.send("de");
        char read[8];
        // The read fills the buffer while the arguments are evaluated, before the string copies
        // it.
        EXPECT_EQ(std::string(read, m2mb_usb_read(port, read, 2)), "ab");
        EXPECT_EQ(std::string(read, m2mb_usb_read(port, read, 8)), "cde");
        EXPECT_EQ(m2mb_usb_read(port, read, 8), 0);
        EXPECT_EQ(m2mb_usb_close(port), 0);
        EXPECT_EQ(m2mb_usb_close(port), -1);
        expect_serial_layer_has_it(program);
    });
}

TEST(UsbDevice, KeepsOneKilobyteWithoutAHostAndWaitsForNobody) {
    run({.cable = false}, [] {
        const int port = m2mb_usb_open("/dev/USB1", 1);
        // After 256 writes of 4 bytes the 1024 are full; the later ones are still reported as
        // written.
        for (int i = 0; i < 1000; ++i) ASSERT_EQ(m2mb_usb_write(port, "RING", 4), 4);
        EXPECT_EQ(hsu::serial_pool.free_count, 59);
        usb::pc::plug();
        sleep_ms(10);
        Program program("CSVT");
        EXPECT_EQ(program.received().size(), 1024u);

        testing_kernel::spawn("cable", 50, [] { sleep_ms(500), usb::pc::unplug(); });
        const std::string much(200'000, 'x');
        // The host does not read, so the write waits; once the cable is out, the remainder is
        // dropped and the full size returned.
        EXPECT_EQ(m2mb_usb_write(port, much.data(), much.size()), 200'000);
        EXPECT_TRUE(program.is_hung_up()) << "until then it has waited";
        EXPECT_EQ(m2mb_usb_close(port), 0);
    });
}

TEST(UsbDevice, TellsWhatCameBeforeThereWasACallback) {
    run({}, [] {
        static std::string told;
        Program program("CSVT");
        const int port = m2mb_usb_open("/dev/USB1", 1);
        program.send("hel");
        program.send("lo");
        const M2MB_USB_CFG_T listener = {
            [](int handle, std::uint32_t, std::uint16_t, void* waiting, void*) {
                char text[10];
                const int count =
                    m2mb_usb_read(handle, text, *static_cast<std::uint32_t*>(waiting));
                told.append(text, std::max(count, 0)) += '|';
            },
            nullptr};
        // The two packets make 3 + 2 = 5 waiting bytes, told in one event from within this call.
        m2mb_usb_ioctl(port, M2MB_USB_SET_CFG, reinterpret_cast<std::uint32_t>(&listener));
        EXPECT_EQ(told, "hello|");
        program.send("more");
        EXPECT_EQ(told, "hello|more|");
    });
}

}  // namespace
