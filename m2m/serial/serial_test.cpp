/*
 * Tests the HW_ASC calls on a test kernel, with two device families made for the purpose. The UART
 * family passes bytes through the dxi service to a host at the far end; the USB family keeps them
 * in two strings and finishes a write at once. with_host starts the services, registers both
 * families, opens port 1 and runs the body of a test. The callback adds to the text `events`,
 * which happened() hands out and empties, so that a test sees what has come since its last look.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <string>
#include <string_view>
#include <utility>

#include "core/buses/sio/byte_port.h"
#include "core/buses/uart/dxi_uart.h"
#include "core/buses/uart/uart.h"
#include "core/kernel/testing.h"
#include "core/memory/dsm/dsm.h"
#include "m2m/serial/hw_asc.h"
#include "m2m/serial/tal_io.h"
#include "platform/hw/uart/testing.h"

namespace {

using testing_kernel::sleep_ms;

// ---- Device families: a UART over the real service, and a USB port that takes everything at once

struct Uart {
    dxi_uart_handle service = 0;
    tal_io_callback callback = nullptr;
    void* user = nullptr;
    std::uint8_t buffer[4096];
    std::uint32_t count = 0, offset = 0;
    // While set, reads, writes and ioctls fail, as for a device that another program has borrowed.
    bool lent = false;

    void receive() {
        // With both at 0 there is nothing to read until the service reports the next bytes.
        count = offset = 0;
        dxi_UART_Receive(service, buffer, sizeof buffer, this);
    }
    void tell(std::uint32_t event, std::uint32_t size) {
        // 5 is what uart_open returns. The port uses only the event and the user pointer.
        if (callback != nullptr) callback(5, event, 4, &size, user);
    }
} uart;

int uart_open(const char* path, std::uint32_t context) {
    EXPECT_EQ(context, kTalIoLendable);
    const dxi_uart_config config{
        .transmitted = [](std::uint32_t count, void*) { uart.tell(0, count); },
        .received =
            [](std::uint32_t count, void*) {
                // Noted before the event goes out, since the port may read as soon as it hears of
                // it.
                uart.count = count;
                uart.tell(1, count);
            },
    };
    // The digit after "/dev/tty" picks the UART: 0 for port 1, 1 for port 2.
    if (dxi_UART_Open(&uart.service, path[8] - '0', &config) != 0) return -1;
    dxi_UART_Power_On(uart.service);
    uart.receive();
    return 5;
}

int uart_ioctl(int, std::uint32_t request, std::uint32_t argument) {
    // This refuses the question for power as well, by which the port tells a lent device from one
    // without power.
    if (uart.lent) return -1;
    // The argument is a plain value for some requests and an address for others; only the latter
    // may use this pointer.
    auto* value = reinterpret_cast<std::uint32_t*>(argument);
    // 4, 18, 20 and 27 are the numbers that kUarts gives to the port further down; 22, 23 and 25
    // come from hw_asc_request.
    switch (request) {
        case 4:
            return dxi_UART_Ioctl(uart.service, DXI_UART_SET_FLOW_CONTROL, &argument);
        case 18:
            uart.callback = reinterpret_cast<tal_io_callback>(argument);
            return 0;
        case 20:
            uart.user = reinterpret_cast<void*>(argument);
            return 0;
        case 22:
            return argument != 0 ? dxi_UART_Power_On(uart.service)
                                 : dxi_UART_Power_Off(uart.service);
        case 23:
            return dxi_UART_Get_Power_State(uart.service, value);
        case 25:
            return dxi_UART_Ioctl(uart.service, DXI_UART_GET_CTS, value);
        case 27:
            *value = uart.service;
            return 0;
        default:
            return -1;
    }
}

int uart_read(int, void* buffer, std::uint32_t size) {
    if (uart.lent) return -1;
    const std::uint32_t count = std::min(size, uart.count - uart.offset);
    std::memcpy(buffer, uart.buffer + uart.offset, count);
    uart.offset += count;
    // Once its last byte is read, the buffer goes back to the service. Count and offset are then
    // both 0, and without the test for `count` an empty read would start another receive on top of
    // the one that runs.
    if (count != 0 && uart.offset == uart.count) uart.receive();
    return static_cast<int>(count);
}

// The numbers differ from those of the USB family: `received` is 1 here and 0 there. The port
// therefore has to take them from the driver's table, and would fail with one family if it assumed
// the other's.
constexpr tal_io_driver kUarts = {
    .prefix = "/dev/tty",
    .open = uart_open,
    .close = [](int) { return dxi_UART_Close(uart.service); },
    .ioctl = uart_ioctl,
    .read = uart_read,
    .write = [](int, const void* data, std::uint32_t size) -> int {
        return uart.lent ? -1 : dxi_UART_Transmit(uart.service, data, size, nullptr);
    },
    .set_callback = 18,
    .set_user_data = 20,
    .get_device = 27,
    .set_flow = 4,
    .received = 1,
    .transmitted = 0,
};

struct Usb {
    tal_io_callback callback = nullptr;
    void* user = nullptr;
    // `in` is what the port will read, `out` is all that it has written.
    std::string in, out;
} usb;

// There is no .set_flow, so it is 0, and the port accepts a flow mode without asking the driver.
// Only the path with digit 0 opens, so port 3 works and port 4 does not.
constexpr tal_io_driver kUsbPorts = {
    .prefix = "/dev/USB",
    .open = [](const char* path, std::uint32_t) { return path[8] == '0' ? 7 : -1; },
    .close = [](int) { return 0; },
    .ioctl = [](int, std::uint32_t request, std::uint32_t argument) -> int {
        if (request == 2) usb.callback = reinterpret_cast<tal_io_callback>(argument);
        if (request == 4) usb.user = reinterpret_cast<void*>(argument);
        // All other requests fail, get_device among them, so the port has no handle to give.
        return request == 2 || request == 4 ? 0 : -1;
    },
    .read = [](int, void* buffer, std::uint32_t size) -> int {
        const std::size_t count = usb.in.copy(static_cast<char*>(buffer), size);
        usb.in.erase(0, count);
        return static_cast<int>(count);
    },
    .write = [](int, const void* data, std::uint32_t size) -> int {
        usb.out.append(static_cast<const char*>(data), size);
        // The end is reported before the write has returned. The port copes with it only because
        // it notes that it is sending before it calls.
        usb.callback(7, 1, 4, &size, usb.user);
        return static_cast<int>(size);
    },
    .set_callback = 2,
    .set_user_data = 4,
    .get_device = 6,
    .received = 0,
    .transmitted = 1,
};

// ---- Port 1 with a host program at its far end

std::string events;  // as "received 5, "

void note_event(std::uint32_t event, std::uint32_t value) {
    // Indexed by hw_asc_event, in which 1 and 2 are not used.
    constexpr const char* kNames[] = {"received", "?", "?", "sent", "dtr", "char"};
    events += std::string(kNames[event]) + " " + std::to_string(value) + ", ";
}
std::string happened() { return std::exchange(events, ""); }

// The families have to be registered before HW_ASC_Init, which opens the device by its path. A
// failed ASSERT leaves the inner function, so the body does not run on a port that is not ready.
void with_host(void (*body)(testing_uart::Host& host)) {
    testing_kernel::run([body] {
        dsm_init();
        sio::byte_ports_init();
        testing_uart::Host host(0);
        uart_init();
        ASSERT_TRUE(TalIoRegister(&kUarts));
        ASSERT_TRUE(TalIoRegister(&kUsbPorts));
        ASSERT_EQ(HW_ASC_Init(1), 0);
        ASSERT_EQ(HW_ASC_SetRxCallback(1, note_event), 0);
        body(host);
    });
}

int send(std::string_view text) {
    return HW_ASC_Tx(1, text.data(), static_cast<std::uint32_t>(text.size()));
}
int send_and_tell(std::string_view text) {
    return HW_ASC_Write(1, text.data(), static_cast<std::uint32_t>(text.size()));
}
// The default is more than the 8192 bytes of a queue, so one call empties it. The port must be
// open: the -1 of a refusal is no size for the text.
std::string read(std::uint32_t maximum = 10000) {
    std::string text(maximum, '\0');
    text.resize(static_cast<std::size_t>(HW_ASC_Rx(1, text.data(), maximum)));
    return text;
}

// The bytes begin 0, 1, 3, 4, 6, 8, 9, 11. Neighbours always differ, so one lost byte shifts the
// rest and a comparison fails.
std::string pattern(std::size_t size) {
    std::string all(size, '\0');
    for (std::size_t i = 0; i < size; ++i) all[i] = static_cast<char>(i * 13 >> 3);
    return all;
}

TEST(Serial, TalksToTheHost) {
    with_host([](testing_uart::Host& host) {
        EXPECT_EQ(HW_ASC_Init(1), 0) << "open already";
        host.send("AT\r");
        sleep_ms(20);
        EXPECT_EQ(happened(), "received 3, ");
        EXPECT_EQ(HW_ASC_RxPending(1), 3);
        EXPECT_EQ(read(2), "AT");
        EXPECT_EQ(read(), "\r");
        EXPECT_EQ(read(), "");

        // The read of 2 bytes left one, which is reported anew. That event is of no interest to
        // what follows.
        happened();
        EXPECT_EQ(send("\r\n"), 2);
        EXPECT_EQ(send_and_tell("OK\r\n"), 4);
        sleep_ms(20);
        EXPECT_EQ(host.received(), "\r\nOK\r\n");
        EXPECT_EQ(happened(), "sent 0, ") << "only for the second";
    });
}

TEST(Serial, LosesNothingWhenQueuesAreFull) {
    with_host([](testing_uart::Host& host) {
        static const std::string all = pattern(1'000'000);
        std::size_t given = 0, sent = 0;
        std::string at_host, at_module;

        // Nobody reads: either side has to wait at some time.
        for (int i = 0; i < 300; ++i) {
            // Either side may take less than it is offered; the sums say where the next round goes
            // on.
            given += host.send(std::string_view(all).substr(given));
            sent += static_cast<std::size_t>(send(std::string_view(all).substr(sent)));
            sleep_ms(10);
        }
        EXPECT_EQ(HW_ASC_RxPending(1), 8192);
        EXPECT_EQ(HW_ASC_TxFreeSpace(1), 0);
        EXPECT_LT(given, all.size());
        EXPECT_LT(sent, all.size());

        HW_ASC_SetMode(1, 1);
        // At most 5000 rounds of 10 ms, so that a transfer that stalls fails after 50 seconds of
        // sleep and does not run forever.
        for (int i = 0; i < 5000 && (at_host.size() < all.size() || at_module.size() < all.size());
             ++i) {
            given += host.send(std::string_view(all).substr(given));
            sent += static_cast<std::size_t>(send(std::string_view(all).substr(sent)));
            at_host += host.received();
            at_module += read();
            sleep_ms(10);
        }
        EXPECT_TRUE(at_host == all);
        EXPECT_TRUE(at_module == all);
        EXPECT_EQ(HW_ASC_TxFreeSpace(1), 8192) << "in every mode";
    });
}

// A user that leaves the bytes to a less urgent task resumes without having read.
TEST(Serial, ReportsBytesOnceUntilReadOrResumed) {
    with_host([](testing_uart::Host& host) {
        host.send("one");
        sleep_ms(20);
        host.send("two");
        sleep_ms(20);
        // "two" comes while told_ is still set, so it joins the queue without an event of its own.
        EXPECT_EQ(happened(), "received 3, ");
        // The bytes have been told and still wait, so this starts the reminder timer and not the
        // routine.
        HW_ASC_Rx_Resume(1);
        EXPECT_EQ(happened(), "") << "or the reader would never have its turn";
        sleep_ms(20);
        EXPECT_EQ(happened(), "received 6, ");
        // 4 of 6 bytes are taken. receive() clears told_ and requests the routine, which reports
        // the other 2 without the timer.
        EXPECT_EQ(read(4), "onet");
        EXPECT_EQ(happened(), "received 2, ") << "at once: somebody reads";
        EXPECT_EQ(read(), "wo");
        HW_ASC_Rx_Resume(1);
        sleep_ms(20);
        EXPECT_EQ(happened(), "");
    });
}

TEST(Serial, HoldsAndDiscardsOutput) {
    with_host([](testing_uart::Host& host) {
        std::uint32_t held = 9;
        EXPECT_EQ(HW_ASC_TxSuspend(1), 0);
        EXPECT_EQ(HW_ASC_TxIsSuspended(1, &held), 0);
        EXPECT_EQ(held, 1u);
        // A suspended port does not even move bytes to outgoing_, so all 3 still count against the
        // room.
        send_and_tell("old");
        sleep_ms(20);
        EXPECT_EQ(HW_ASC_TxFreeSpace(1), 8192 - 3);
        EXPECT_EQ(happened(), "");
        // No chunk is with the device, so nothing at all is left to send and the event owed to
        // send_and_tell falls due.
        EXPECT_EQ(HW_ASC_TxFlush(1), 0);
        EXPECT_EQ(HW_ASC_TxFreeSpace(1), 8192);
        EXPECT_EQ(happened(), "sent 0, ") << "whoever waits for it goes on";
        send("new");
        EXPECT_EQ(HW_ASC_TxResume(1), 0);
        sleep_ms(20);
        EXPECT_EQ(host.received(), "new");
    });
}

TEST(Serial, KeepsOutputWithoutPowerAndDropsItWhileLent) {
    with_host([](testing_uart::Host& host) {
        std::uint32_t power = 0;
        EXPECT_EQ(HW_ASC_Ioctl(1, 22, 1, &power), 0);
        // The write fails and the question for power answers 0, so the bytes stay in outgoing_,
        // and the event stays owed.
        send_and_tell("kept");
        sleep_ms(20);
        EXPECT_EQ(happened(), "");
        power = 1;
        // Setting the power requests the routine, which writes the kept chunk again.
        EXPECT_EQ(HW_ASC_Ioctl(1, 22, 1, &power), 0);
        sleep_ms(20);
        EXPECT_EQ(host.received(), "kept");
        EXPECT_EQ(happened(), "sent 0, ");

        uart.lent = true;
        // Now the question for power fails too, and the port discards the bytes. The event comes
        // all the same, for nothing is left to send.
        send_and_tell("dropped");
        sleep_ms(20);
        EXPECT_EQ(happened(), "sent 0, ");
        uart.lent = false;
        send("back");
        sleep_ms(20);
        EXPECT_EQ(host.received(), "back");
    });
}

TEST(Serial, Lines) {
    with_host([](testing_uart::Host& host) {
        // Opening the port has switched DSR on.
        EXPECT_EQ(hw::uart_driven_lines(0), UART_DSR);
        EXPECT_EQ(HW_ASC_SetMode(1, 1), 0);
        EXPECT_EQ(hw::uart_driven_lines(0), UART_DSR | UART_CD);
        // Without a callback the port leaves online mode, which switches CD off.
        EXPECT_EQ(HW_ASC_SetRxCallback(1, nullptr), 0);
        EXPECT_EQ(hw::uart_driven_lines(0), UART_DSR) << "the call has lost its user";
        EXPECT_EQ(HW_ASC_SetRxCallback(1, note_event), 0);

        // DSR and CTS go on, the 9 leaves CD off, and RI is off. The host's CTS appears as
        // UART_RTS, its name at the module's end.
        EXPECT_EQ(HW_ASC_SetLineState(1, 1, 1, 9, 0), 0);
        EXPECT_EQ(hw::uart_driven_lines(0), UART_DSR | UART_RTS);
        // The 9 leaves DSR on, CTS goes off, CD and RI go on.
        EXPECT_EQ(HW_ASC_SetLineState(1, 9, 0, 1, 1), 0);
        EXPECT_EQ(hw::uart_driven_lines(0), UART_DSR | UART_CD | UART_RI);

        std::uint32_t cts = 0;
        EXPECT_EQ(HW_ASC_Ioctl(1, 25, 1, &cts), 0);
        EXPECT_EQ(cts, 1u);
        EXPECT_EQ(HW_ASC_HasHungUp(1), 0);
        host.hang_up();
        sleep_ms(100);
        EXPECT_EQ(happened(), "dtr 0, ");
        EXPECT_EQ(HW_ASC_HasHungUp(1), 1);
        // A new host switches DTR on, which also takes back the hang-up.
        testing_uart::Host next(0);
        sleep_ms(100);
        EXPECT_EQ(happened(), "dtr 1, ");
        EXPECT_EQ(HW_ASC_HasHungUp(1), 0);
    });
}

TEST(Serial, Settings) {
    with_host([](testing_uart::Host& host) {
        hw_asc_config config;
        EXPECT_EQ(HW_ASC_SetFlowControl(1, 17, 19, HW_ASC_FLOW_HARDWARE, 0), 0);
        // Neither KEEP nor the refused mode 1 changes what the first call has set, as the
        // configuration shows below.
        EXPECT_EQ(HW_ASC_SetFlowControl(1, 17, 19, HW_ASC_FLOW_KEEP, 0), 0);
        EXPECT_EQ(HW_ASC_SetFlowControl(1, 17, 19, 1, 0), -1);
        EXPECT_EQ(HW_ASC_SetPrompt(1, 1), 0);
        EXPECT_EQ(HW_ASC_GetConfig(1, &config), 0);
        EXPECT_EQ(config.rate, 115200u);
        EXPECT_EQ(config.flow, HW_ASC_FLOW_HARDWARE);
        EXPECT_EQ(config.prompt, 1u);
        EXPECT_EQ(HW_ASC_GetDevHandle(1), uart.service);

        // The event character counts in online mode only.
        EXPECT_EQ(HW_ASC_SetRxEventChar(1, 1, '\r'), 0);
        host.send("a\r");
        sleep_ms(20);
        read();
        // The "\r" before this brought a received event only. The next one brings a character
        // event as well, after the count, with 13 as the value of "\r".
        HW_ASC_SetMode(1, 1);
        host.send("b\r");
        sleep_ms(20);
        EXPECT_EQ(happened(), "received 2, received 2, char 13, ");
    });
}

TEST(Serial, ADeviceThatSendsAtOnce) {
    with_host([](testing_uart::Host&) {
        ASSERT_EQ(HW_ASC_Init(3), 0);
        HW_ASC_SetRxCallback(3, note_event);
        // More than one chunk: the port writes 4096 bytes and then 904, and the single event comes
        // after the second write.
        const std::string all = pattern(5000);
        EXPECT_EQ(HW_ASC_Write(3, all.data(), 5000), 5000);
        sleep_ms(20);
        EXPECT_TRUE(usb.out == all);
        EXPECT_EQ(happened(), "sent 0, ");

        usb.in = "AT\r";
        std::uint32_t size = 3;
        // 0 is the number of `received` in this family. The event makes the port read `in`.
        usb.callback(7, 0, 4, &size, usb.user);
        sleep_ms(20);
        EXPECT_EQ(happened(), "received 3, ");
        hw_asc_config config;
        EXPECT_EQ(HW_ASC_GetConfig(3, &config), 0);
        EXPECT_EQ(config.rate, 0u);
        EXPECT_EQ(HW_ASC_SetFlowControl(3, 0, 0, HW_ASC_FLOW_HARDWARE, 0), 0);
        EXPECT_EQ(HW_ASC_Ioctl(3, 25, 1, &size), -1);
        EXPECT_EQ(HW_ASC_GetDevHandle(3), 0u);
    });
}

TEST(Serial, Refusals) {
    with_host([](testing_uart::Host&) {
        std::uint32_t value = 0;
        // Numbers beside the two ranges that are accepted, 1 to 4 and 10 to 13, and the largest
        // one.
        for (const std::uint32_t port : {0u, 5u, 9u, 14u, ~0u}) {
            EXPECT_EQ(HW_ASC_Init(port), -1) << port;
        }
        EXPECT_EQ(HW_ASC_Init(10), 0) << "a channel of the multiplexer";
        EXPECT_EQ(HW_ASC_Init(2), -1) << "this board has one UART";
        EXPECT_EQ(HW_ASC_Init(4), -1) << "its device refuses";
        // 0 and 5 have no port, 2 has one that could not be opened, and 10 was accepted without
        // one. All four must be refused alike.
        for (const std::uint32_t port : {0u, 2u, 5u, 10u}) {
            EXPECT_EQ(HW_ASC_Tx(port, "x", 1), -1);
            EXPECT_EQ(HW_ASC_Write(port, "x", 1), -2);
            EXPECT_EQ(HW_ASC_Rx(port, &value, 1), -1);
            EXPECT_EQ(HW_ASC_Rx_Resume(port), -1);
            EXPECT_EQ(HW_ASC_SetPrompt(port, 1), -1);
            EXPECT_EQ(HW_ASC_SetLineState(port, 1, 1, 1, 1), -1);
            EXPECT_EQ(HW_ASC_Ioctl(port, 23, 1, &value), -1);
            EXPECT_EQ(HW_ASC_GetDevHandle(port), 0u);
        }
        EXPECT_EQ(HW_ASC_Tx(1, nullptr, 1), -1);
        EXPECT_EQ(HW_ASC_Rx(1, nullptr, 1), -1);
        EXPECT_EQ(HW_ASC_Ioctl(1, 23, 2, &value), -1);
        EXPECT_EQ(HW_ASC_Ioctl(1, 23, 1, nullptr), -1);
        // 18 sets the callback in kUarts and lies below the requests that HW_ASC_Ioctl lets
        // through.
        EXPECT_EQ(HW_ASC_Ioctl(1, 18, 1, &value), -1) << "the layer's own callback";
        EXPECT_EQ(TalIoOpen("/dev/ram", 0).driver, nullptr);
        EXPECT_EQ(TalIoOpen(nullptr, 0).driver, nullptr);
    });
}

}  // namespace
