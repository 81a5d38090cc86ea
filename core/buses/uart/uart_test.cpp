#include "core/buses/uart/uart.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <string>

#include "core/buses/sio/bit_rates.h"
#include "core/buses/sio/byte_port.h"
#include "core/buses/sio/testing.h"
#include "core/buses/uart/dxi_uart.h"
#include "core/kernel/dxi/module_access.h"
#include "core/kernel/testing.h"
#include "platform/hw/uart/testing.h"

namespace {

using sio::testing::packet_of;
using sio::testing::QueuedStream;
using testing_kernel::sleep_ms;

// Runs in the kernel with the ports served and a host program at UART 1.
void with_host(void (*body)(testing_uart::Host& host)) {
    testing_kernel::run([body] {
        dsm_init();
        sio::byte_ports_init();
        testing_kernel::spawn("ports", 47, [] { sio::serve_byte_ports(); });
        testing_uart::Host host(0);
        uart_init();
        body(host);
    });
}

constexpr dxi_uart_config kConfig;

std::string pattern(std::size_t size) {
    std::string all(size, '\0');
    for (std::size_t i = 0; i < size; ++i) all[i] = static_cast<char>(i * 31 >> 4);
    return all;
}

TEST(Uart, Stream) {
    with_host([](testing_uart::Host& host) {
        QueuedStream port(kSioUart1);
        ASSERT_NE(port.id(), SIO_NO_STREAM_ID);
        EXPECT_EQ(QueuedStream(kSioUart1).id(), SIO_NO_STREAM_ID);
        EXPECT_EQ(QueuedStream(kSioUart2).id(), SIO_NO_STREAM_ID) << "this board has none";

        sio_transmit(port.id(), packet_of("hello"));
        host.send("AT\r");
        sleep_ms(20);
        EXPECT_EQ(host.received(), "hello");
        EXPECT_EQ(port.read(), "AT\r");

        static int changes;
        sio_line_callback changed = {[](void*) { ++changes; }, nullptr};
        std::uint8_t dtr = 0;
        EXPECT_EQ(sio_ioctl(port.id(), kSioDtrNotify, &changed), 0);
        sleep_ms(20);
        const int before = changes;
        EXPECT_EQ(sio_ioctl(port.id(), kSioDtrGet, &dtr), 0);
        EXPECT_EQ(dtr, 1);
        host.hang_up();
        sleep_ms(100);
        EXPECT_EQ(changes, before + 1);
        EXPECT_EQ(sio_ioctl(port.id(), kSioDtrGet, &dtr), 0);
        EXPECT_EQ(dtr, 0);
    });
}

TEST(Uart, StreamSettings) {
    with_host([](testing_uart::Host&) {
        QueuedStream port(kSioUart1);
        const auto set = [&](std::uint16_t code) {
            return sio_ioctl(port.id(), kSioBitRateSet, &code);
        };
        EXPECT_EQ(set(sio_bit_rate_code(9600)), 0);
        EXPECT_NE(set(5), 0);
        std::uint16_t code = 0;
        EXPECT_EQ(sio_ioctl(port.id(), kSioBitRateGet, &code), 0);
        EXPECT_EQ(code, 11);

        // Each line that this side drives has its own pin.
        constexpr struct {
            std::uint32_t on, off, pin;
        } kLines[] = {{kSioDtrOn, kSioDtrOff, UART_DSR},
                      {kSioCdOn, kSioCdOff, UART_CD},
                      {kSioRiOn, kSioRiOff, UART_RI}};
        for (const auto& line : kLines) {
            EXPECT_EQ(sio_ioctl(port.id(), line.on, nullptr), 0);
            EXPECT_EQ(hw::uart_driven_lines(0), line.pin);
            EXPECT_EQ(sio_ioctl(port.id(), line.off, nullptr), 0);
            EXPECT_EQ(hw::uart_driven_lines(0), 0u);
        }
        port.close();

        // Whoever stands in for the port changes its rate although the stream is gone.
        code = 17;
        EXPECT_EQ(sio_port_ioctl(kSioUart1, kSioBitRateSet, &code), 0);
        dxi_uart_handle handle;
        EXPECT_EQ(dxi_UART_Open(&handle, 0, &kConfig), 0);
        code = 12;
        EXPECT_EQ(sio_port_ioctl(kSioUart1, kSioBitRateSet, &code), 0);
        std::uint32_t rate = 0;
        dxi_UART_Power_On(handle);
        EXPECT_EQ(dxi_UART_Ioctl(handle, DXI_UART_GET_BAUD_RATE, &rate), 0);
        EXPECT_EQ(rate, 14400u);
    });
}

TEST(Uart, OneRoadAtATime) {
    with_host([](testing_uart::Host&) {
        dxi_uart_handle handle, other;
        {
            QueuedStream port(kSioUart1);
            EXPECT_EQ(dxi_UART_Open(&handle, 0, &kConfig), DXI_UART_ALREADY_OPEN);
        }
        EXPECT_EQ(dxi_UART_Open(&handle, 0, &kConfig), 0);
        EXPECT_EQ(dxi_UART_Open(&other, 0, &kConfig), DXI_UART_ALREADY_OPEN);
        EXPECT_EQ(QueuedStream(kSioUart1).id(), SIO_NO_STREAM_ID);
        EXPECT_EQ(dxi_UART_Close(handle), 0);
        EXPECT_EQ(dxi_UART_Close(handle), -1);
        EXPECT_EQ(dxi_UART_Open(&other, 0, &kConfig), 0);
        EXPECT_EQ(dxi_UART_Power_On(handle), -1) << "an old handle";

        for (const std::uint32_t none : {1u, 2u, 23u, 24u}) {
            EXPECT_EQ(dxi_UART_Open(&handle, none, &kConfig), -1) << none;
        }
    });
}

// A user of the calls that gathers what it receives and is told what has left.
struct User {
    dxi_uart_handle handle = 0;
    char buffer[1000];
    std::string received;
    std::uint32_t transmitted = 0;
    bool takes_more = true;

    explicit User(std::uint32_t flow_control = 0) {
        const dxi_uart_config config = {
            .flow_control = flow_control,
            .transmitted = [](std::uint32_t count,
                              void* user) { static_cast<User*>(user)->transmitted += count; },
            .received = [](std::uint32_t count,
                           void* user) { static_cast<User*>(user)->take(count); },
        };
        EXPECT_EQ(dxi_UART_Open(&handle, 0, &config), 0);
        EXPECT_EQ(dxi_UART_Power_On(handle), 0);
        arm();
    }
    void arm() { EXPECT_EQ(dxi_UART_Receive(handle, buffer, sizeof buffer, this), 0); }
    void take(std::uint32_t count) {
        received.append(buffer, count);
        if (takes_more) arm();
    }
    int send(std::string_view data) {
        return dxi_UART_Transmit(handle, data.data(), static_cast<std::uint32_t>(data.size()),
                                 this);
    }
};

TEST(Uart, CallsMoveBytesBothWaysAndHoldBack) {
    with_host([](testing_uart::Host& host) {
        static User user;
        static const std::string all = pattern(1'000'000);
        EXPECT_EQ(user.send(all), 0);
        EXPECT_EQ(user.send("second"), -1) << "one at a time";
        sleep_ms(50);
        std::uint32_t busy = 0;
        EXPECT_EQ(dxi_UART_Ioctl(user.handle, DXI_UART_IS_TRANSMITTING, &busy), 0);
        EXPECT_EQ(busy, 1u) << "the host reads nothing";

        std::string got;
        std::size_t sent = 0;
        for (int i = 0; i < 1000 && (got.size() < all.size() || sent < all.size()); ++i) {
            got += host.received();
            sent += host.send(std::string_view(all).substr(sent));
            sleep_ms(10);
        }
        sleep_ms(20);
        EXPECT_TRUE(got == all);
        EXPECT_TRUE(user.received == all);
        EXPECT_EQ(user.transmitted, all.size());

        // Nobody asks for more: the host has to wait.
        user.takes_more = false;
        user.received.clear();
        for (sent = 0; sent < all.size();) {
            const std::size_t taken = host.send(std::string_view(all).substr(sent));
            if (taken == 0) break;
            sent += taken;
            sleep_ms(10);
        }
        EXPECT_LT(sent, all.size());
        EXPECT_LE(user.received.size(), sizeof user.buffer);
        user.takes_more = true;
        user.arm();
        sleep_ms(20);
        EXPECT_EQ(user.received.size(), sent);
    });
}

TEST(Uart, PowerAndFlowControlStopTheBytes) {
    with_host([](testing_uart::Host& host) {
        static User user(1);
        std::uint32_t on = 1;
        EXPECT_EQ(dxi_UART_Power_Off(user.handle), 0);
        EXPECT_EQ(dxi_UART_Get_Power_State(user.handle, &on), 0);
        EXPECT_EQ(on, 0u);
        EXPECT_EQ(user.send("x"), -1);
        EXPECT_EQ(dxi_UART_Ioctl(user.handle, DXI_UART_GET_CTS, &on), -1);
        host.send("wake up");
        sleep_ms(20);
        EXPECT_EQ(user.received, "");
        EXPECT_EQ(dxi_UART_Power_On(user.handle), 0);
        sleep_ms(20);
        EXPECT_EQ(user.received, "wake up");

        // The host goes: its RTS drops, so nothing leaves until flow control is off.
        EXPECT_EQ(dxi_UART_Ioctl(user.handle, DXI_UART_GET_CTS, &on), 0);
        EXPECT_EQ(on, 1u);
        host.hang_up();
        sleep_ms(100);
        EXPECT_EQ(dxi_UART_Ioctl(user.handle, DXI_UART_GET_CTS, &on), 0);
        EXPECT_EQ(on, 0u);
        EXPECT_EQ(user.send("held"), 0);
        sleep_ms(20);
        EXPECT_EQ(user.transmitted, 0u);
        hw::uart_attach(0, hw::uart_no_host());
        sleep_ms(20);
        EXPECT_EQ(user.transmitted, 0u);
        std::uint32_t off = 0;
        EXPECT_EQ(dxi_UART_Ioctl(user.handle, DXI_UART_SET_FLOW_CONTROL, &off), 0);
        sleep_ms(20);
        EXPECT_EQ(user.transmitted, 4u);
    });
}

TEST(Uart, Controls) {
    with_host([](testing_uart::Host& host) {
        static User user;
        constexpr struct {
            std::uint32_t command, value;
            int result;
        } kCases[] = {
            {DXI_UART_SET_FLOW_CONTROL, 1, 0}, {DXI_UART_SET_FLOW_CONTROL, 2, -1},
            {DXI_UART_SET_BAUD_RATE, 9600, 0}, {DXI_UART_SET_BAUD_RATE, 9601, -1},
            {DXI_UART_SET_FORMAT_1, 3, 0},     {DXI_UART_SET_FORMAT_2, 4, -1},
            {DXI_UART_SET_FORMAT_3, 0, 0},     {DXI_UART_SET_LOOPBACK, 2, -1},
            {DXI_UART_SET_LOOPBACK, 1, 0},     {11, 0, -1},
        };
        for (const auto& one : kCases) {
            std::uint32_t value = one.value;
            EXPECT_EQ(dxi_UART_Ioctl(user.handle, one.command, &value), one.result) << one.command;
        }
        std::uint32_t value = 0;
        EXPECT_EQ(dxi_UART_Ioctl(user.handle, DXI_UART_GET_FLOW_CONTROL, &value), 0);
        EXPECT_EQ(value, 1u);
        EXPECT_EQ(dxi_UART_Ioctl(user.handle, DXI_UART_GET_BAUD_RATE, &value), 0);
        EXPECT_EQ(value, 9600u);

        EXPECT_EQ(user.send("round"), 0);
        sleep_ms(20);
        EXPECT_EQ(user.received, "round");
        EXPECT_EQ(host.received(), "");
    });
}

TEST(Uart, FunctionalLevel) {
    with_host([](testing_uart::Host&) {
        static User user;
        std::uint32_t level = 0;
        EXPECT_EQ(dxi_UART_Get_Op_Mode(user.handle, &level), -1);
        dxi_uart_set_level_query([](std::uint32_t* now, std::uint32_t*) {
            *now = 1;
            return 0;
        });
        EXPECT_EQ(dxi_UART_Get_Op_Mode(user.handle, &level), 0);
        EXPECT_EQ(level, 1u);
        dxi_uart_level_changed(5, 1);
        dxi_uart_level_changed(-1, 0);
        EXPECT_EQ(dxi_UART_Get_Op_Mode(user.handle, &level), 0);
        EXPECT_EQ(level, 5u);
    });
}

TEST(Uart, WatcherLearnsTheLines) {
    with_host([](testing_uart::Host& host) {
        static User user;
        static std::string told;
        uart_watch_lines(0, [](std::uint32_t port, std::uint32_t lines) {
            told += std::to_string(port) + (lines == (UART_DTR | UART_CTS) ? " on " : " off ");
        });
        host.hang_up();
        sleep_ms(100);
        testing_uart::Host next(0);
        sleep_ms(100);
        EXPECT_EQ(told, "0 off 0 on ");
    });
}

std::int32_t request(std::uint32_t id, std::uint32_t p0, std::uint32_t p1 = 0, const void* w0 = {},
                     std::uint32_t w1 = 0) {
    return dxi_uart_request(id, p0, p1, reinterpret_cast<std::uint32_t>(w0), w1, 0, 0, 0, 0, 0, 0,
                            0, 0);
}

TEST(Uart, RequestsOfModules) {
    with_host([](testing_uart::Host& host) {
        static dxi_uart_handle handle;
        const auto out = reinterpret_cast<std::uint32_t>(&handle);
        {
            User firmware;
            EXPECT_EQ(request(66436, out, 0, &kConfig), DXI_UART_ALREADY_OPEN);
            EXPECT_EQ(request(66437, firmware.handle), -1) << "not a module's";
            EXPECT_EQ(dxi_UART_Close(firmware.handle), 0);
        }
        EXPECT_EQ(request(66436, 0, 0, &kConfig), -1);
        EXPECT_EQ(request(66436, out, 0, nullptr), -1);
        EXPECT_EQ(request(66436, out, 0, &kConfig), 0);
        EXPECT_EQ(request(66440, handle), 0);
        const char text[] = "from a module";
        const std::string huge(6 << 20, 'h');
        EXPECT_EQ(request(66438, handle, reinterpret_cast<std::uint32_t>(huge.data()),
                          reinterpret_cast<void*>(huge.size())),
                  -1);
        for (int time : {1, 2}) {
            EXPECT_EQ(request(66438, handle, reinterpret_cast<std::uint32_t>(text),
                              reinterpret_cast<void*>(sizeof text - 1)),
                      0)
                << time;
            sleep_ms(20);
            EXPECT_EQ(host.received(), text);
        }
        EXPECT_EQ(request(66438, handle, 0xFFFFFFF0, reinterpret_cast<void*>(100)), -1);
        std::uint32_t on = 0;
        EXPECT_EQ(request(66442, handle, reinterpret_cast<std::uint32_t>(&on)), 0);
        EXPECT_EQ(on, 1u);
        EXPECT_EQ(request(66443, handle, DXI_UART_GET_BAUD_RATE, &on), 0);
        EXPECT_EQ(on, 115200u);
        EXPECT_EQ(request(66437, handle), 0);
        EXPECT_EQ(request(66440, handle), -1);
        EXPECT_EQ(request(66444, handle), -1);
    });
}

void (*g_ended)(std::uint32_t module);
std::string g_told;

TEST(Uart, PortsOfModulesAreClosedAtTheirEnd) {
    with_host([](testing_uart::Host& host) {
        dxi_set_module_access({
            .caller = [] { return 7u; },
            .copy_to =
                [](std::uint32_t module, void* to, const void* from, std::uint32_t size) {
                    std::memcpy(to, from, size);
                    return module == 7;
                },
            .on_end = [](void (*ended)(std::uint32_t)) { g_ended = ended; },
        });
        static dxi_uart_handle handle;
        static char buffer[8];
        dxi_uart_config config;
        config.received = [](std::uint32_t count, void* argument) {
            g_told += std::string(buffer, count) + static_cast<const char*>(argument);
        };
        const auto word = [](const void* p) { return reinterpret_cast<std::uint32_t>(p); };
        const auto receive = [&] {
            return request(66439, handle, word(buffer), reinterpret_cast<void*>(sizeof buffer),
                           word("."));
        };
        EXPECT_EQ(request(66436, word(&handle), 0, &config), 0);
        EXPECT_EQ(request(66440, handle), 0);
        EXPECT_EQ(receive(), 0);
        EXPECT_EQ(receive(), 0) << "in place of the first";
        host.send("one");
        sleep_ms(20);
        EXPECT_EQ(g_told, "one.");
        host.send("two");
        sleep_ms(20);
        EXPECT_EQ(receive(), 0);  // what waits comes at once
        EXPECT_EQ(g_told, "one.two.");

        EXPECT_EQ(receive(), 0);
        g_ended(6);
        EXPECT_EQ(request(66440, handle), 0) << "another module's end";
        g_ended(7);
        host.send("three");
        sleep_ms(20);
        EXPECT_EQ(g_told, "one.two.");
        EXPECT_EQ(request(66440, handle), -1);
        EXPECT_EQ(dxi_UART_Open(&handle, 0, &kConfig), 0) << "the port is free";
    });
}

}  // namespace
