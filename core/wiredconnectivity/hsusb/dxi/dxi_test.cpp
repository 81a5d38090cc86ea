#include "core/wiredconnectivity/hsusb/dxi/dxi.h"

#include "core/kernel/module/testing.h"
#include "core/wiredconnectivity/hsusb/dxi/dxi_usb.h"
#include "core/wiredconnectivity/hsusb/os/buffers.h"
#include "core/wiredconnectivity/hsusb/os/os.h"
#include "core/wiredconnectivity/hsusb/start/testing.h"

namespace {

using namespace testing_usb;
using testing_module::Guest;

void with_channel(const std::function<void()>& body, const char* composition = "\x20",
                  bool cable = true) {
    run({.cable = cable, .items = {{"device_composition", composition}}}, [&] {
        testing_module::start({{dxi::kUsbIds, dxi_usb_request}});
        body();
    });
}

// The guest's routine serves as its own dispatcher.
int listen(Guest& guest, std::uint8_t type) {
    return guest.ask(kDxiUsbIoctl, type, guest.memory->routine, guest.memory->routine);
}

int read(Guest& guest, void* buffer, std::uint16_t size) {
    return guest.ask(kDxiUsbRead, guest.put(buffer), size);
}

TEST(UsbChannel, HoldsPacketsUntilTheyAreReadOrTheHostLeaves) {
    with_channel([] {
        Guest guest;
        std::uint8_t* buffer = guest.memory->buffer;
        const auto text = [=] { return std::string(buffer, buffer + 3); };
        EXPECT_EQ(read(guest, buffer, 3), -8);
        EXPECT_EQ(guest.ask(kDxiUsbWrite, buffer, 1), -8);
        EXPECT_EQ(listen(guest, 0), -8);
        ASSERT_EQ(guest.ask(kDxiUsbOpen), 0);
        EXPECT_EQ(guest.ask(kDxiUsbOpen), -160001);
        EXPECT_EQ(guest.ask(kDxiUsbIoctl + 1), -1);

        Program pc("SER3");
        pc.send("old");
        EXPECT_EQ(listen(guest, 2), -2);
        EXPECT_EQ(guest.ask(kDxiUsbIoctl, 0, &text, guest.memory->routine), -1);
        ASSERT_EQ(listen(guest, 0), 0);
        ASSERT_EQ(listen(guest, 1), 0);
        EXPECT_EQ(read(guest, buffer, 3), -160002);

        for (const char* packet : {"one", "two", "six", "ten"}) pc.send(packet);
        EXPECT_EQ(guest.calls.size(), 4u);
        EXPECT_EQ(read(guest, nullptr, 3), -2);
        EXPECT_EQ(read(guest, buffer, 2), -2);
        EXPECT_EQ(read(guest, buffer, 3), 0);
        EXPECT_EQ(text(), "one");
        char foreign[3];
        EXPECT_EQ(read(guest, foreign, 3), -1);
        EXPECT_EQ(read(guest, buffer, 100), 0);
        EXPECT_EQ(text(), "six");

        EXPECT_EQ(guest.ask(kDxiUsbWrite, buffer, 3), 0);
        EXPECT_EQ(guest.ask(kDxiUsbWrite, buffer, 20000), -3);
        EXPECT_EQ(guest.ask(kDxiUsbWrite, 0, 3), -2);
        EXPECT_EQ(guest.ask(kDxiUsbWrite, &foreign[0], 3), -1);
        EXPECT_EQ(pc.received(), "six");

        usb::pc::unplug();
        sleep_ms(100);
        EXPECT_EQ(guest.calls.size(), 5u);
        EXPECT_EQ(read(guest, buffer, 3), -160002);
    });
}

TEST(UsbChannel, IsItsOwnersAloneAndPassesOnWhenThatStops) {
    with_channel([] {
        Guest first, second;
        ASSERT_EQ(first.ask(kDxiUsbOpen), 0);
        ASSERT_EQ(listen(first, 0), 0);
        EXPECT_EQ(second.ask(kDxiUsbOpen), -160001);
        EXPECT_EQ(second.ask(kDxiUsbWrite, &second.memory->buffer[0], 1), -8);

        int written = 0;
        while (first.ask(kDxiUsbWrite, &first.memory->buffer[0], 1024) == 0) ++written;
        EXPECT_EQ(written, 16);
        Program pc("SER3");
        for (int i = 0; i < 40; ++i) pc.send("nobody reads this");
        EXPECT_EQ(hsu::serial_pool.free_count, hsu::serial_pool.item_count);
        std::size_t arrived = 0;
        EXPECT_TRUE(testing_host::eventually(
            [&] { return (arrived += pc.received().size()) == 16 * 1024; }));

        first.stop();
        ASSERT_EQ(second.ask(kDxiUsbOpen), 0);
        EXPECT_EQ(read(second, second.memory->buffer, 100), -160002);
        EXPECT_EQ(second.ask(kDxiUsbWrite, &second.memory->buffer[0], 5), 0);
        EXPECT_EQ(pc.received().size(), 5u);
    });
}

TEST(UsbChannel, RefusesAWriteThatWaitedWhileItsModuleWasStopped) {
    with_channel(
        [] {
            Guest guest;
            ASSERT_EQ(guest.ask(kDxiUsbOpen), 0);
            int result = 0;
            {
                const hsu::GiantLock lock;
                guest.begin(
                    [&] { result = guest.request(kDxiUsbWrite, &guest.memory->buffer[0], 1); });
                sleep_ms(30);
                testing_kernel::spawn("stops it", 10, [&] { guest.stop(); });
            }
            sleep_ms(1000);
            EXPECT_EQ(result, -8);
        },
        "\x20", false);
}

TEST(UsbChannel, DoesNotOpenInACompositionWithoutIt) {
    with_channel([] { EXPECT_EQ(Guest().ask(kDxiUsbOpen), -1); }, "\x80");
}

}  // namespace
