#include "m2m/m2mb/uart/uart.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "core/buses/sio/byte_port.h"
#include "core/buses/uart/dxi_uart.h"
#include "core/buses/uart/uart.h"
#include "core/kernel/dxi/testing.h"
#include "m2m/m2mb/os/testing.h"
#include "m2m/serial/hw_asc.h"
#include "platform/hw/uart/testing.h"

namespace {

using testing_kernel::sleep_ms;

constexpr std::uint32_t kModule = 1;  // a customer module's context

void with_host(std::function<void(testing_uart::Host& host)> body) {
    testing_kernel::run([&] {
        testing_os::start();
        dsm_init();
        sio::byte_ports_init();
        testing_uart::Host host(0);
        uart_init();
        m2mb_uart_init();
        body(host);
    });
}

std::uint32_t get(int handle, std::uint32_t request) {
    std::uint32_t value = 0xEEEEEEEE;
    EXPECT_EQ(0, m2mb_uart_ioctl(handle, request, reinterpret_cast<std::uint32_t>(&value)));
    return value;
}

std::string read(int handle, std::uint32_t size) {
    std::string text(size, '\0');
    const int count = m2mb_uart_read(handle, text.data(), size);
    EXPECT_GE(count, 0);
    text.resize(count < 0 ? 0 : count);
    return text;
}

TEST(UartFamily, Paths) {
    with_host([](testing_uart::Host&) {
        for (const char* path : {"/dev/tty", "/dev/TTY", "/dev/tty0", "/dev/TTY0", "/dev/ttyx"}) {
            const int handle = m2mb_uart_open(path, kModule);
            EXPECT_NE(-1, handle) << path;
            EXPECT_EQ(-1, m2mb_uart_open(path, kModule)) << "it has a user";
            EXPECT_EQ(0, m2mb_uart_close(handle));
            EXPECT_EQ(-1, m2mb_uart_close(handle));
        }
        for (const char* path :
             {"/dev/tty1", "/dev/tty24", "/dev/tty4294967296", "/dev/Tty0", ""}) {
            EXPECT_EQ(-1, m2mb_uart_open(path, kModule)) << path;
        }
        EXPECT_EQ(-1, m2mb_uart_open(nullptr, kModule));
    });
}

TEST(UartFamily, ReadsAndWrites) {
    with_host([](testing_uart::Host& host) {
        const int handle = m2mb_uart_open("/dev/tty0", kModule);
        EXPECT_EQ(5, m2mb_uart_write(handle, "hello", 5));
        EXPECT_EQ("hello", host.received());
        EXPECT_EQ(0, m2mb_uart_write(handle, "", 0));
        EXPECT_EQ(-1, m2mb_uart_write(handle, nullptr, 1));

        host.send("first");
        sleep_ms(20);
        host.send("second");  // waits in the port
        sleep_ms(20);
        EXPECT_EQ("fi", read(handle, 2));
        EXPECT_EQ("rst", read(handle, 10));
        EXPECT_EQ("second", read(handle, 10));
        m2mb_uart_ioctl(handle, M2MB_UART_SET_READ_TIMEOUT, 100);
        EXPECT_EQ("", read(handle, 10)) << "in time";

        // The host reads nothing, and the data may go when the call has returned.
        m2mb_uart_ioctl(handle, M2MB_UART_SET_WRITE_TIMEOUT, 100);
        {
            const std::string much(2'000'000, 'x');
            const int left = m2mb_uart_write(handle, much.data(), much.size());
            EXPECT_LT(left, 2'000'000);
            std::string heard = host.received();
            sleep_ms(50);
            heard += host.received();
            EXPECT_EQ(left, int(heard.size()));
        }
        EXPECT_EQ(3, m2mb_uart_write(handle, "end", 3));
        EXPECT_TRUE(host.received().ends_with("end"));

        // Who switches it off in the meantime finds it off.
        static int shared;
        shared = handle;
        testing_os::task("saver", 50, [](void*) {
            sleep_ms(50);
            m2mb_uart_ioctl(shared, M2MB_UART_SET_POWER, 0);
        });
        const std::string much(2'000'000, 'x');
        EXPECT_GT(m2mb_uart_write(handle, much.data(), much.size()), 0);
        EXPECT_EQ(0U, get(handle, M2MB_UART_GET_POWER));
    });
}

struct Event {
    std::uint32_t event, size, value;
    bool operator==(const Event&) const = default;
};
std::vector<Event> events;

void keep(int, std::uint32_t event, std::uint16_t size, void* parameter, void* user) {
    EXPECT_EQ(&events, user);
    events.push_back({event, size, *static_cast<std::uint32_t*>(parameter)});
}

TEST(UartFamily, CallsBack) {
    with_host([](testing_uart::Host& host) {
        const int handle = m2mb_uart_open("/dev/tty0", kModule);
        host.send("early");
        sleep_ms(20);
        m2mb_uart_ioctl(handle, M2MB_UART_SET_USER_DATA, reinterpret_cast<std::uint32_t>(&events));
        m2mb_uart_ioctl(handle, M2MB_UART_SET_CALLBACK, reinterpret_cast<std::uint32_t>(keep));
        EXPECT_EQ((std::vector<Event>{{M2MB_UART_RECEIVED, 4, 5}}), events);
        EXPECT_EQ("early", read(handle, 10));

        events.clear();
        EXPECT_EQ(0, m2mb_uart_write(handle, "hello", 5));
        sleep_ms(20);
        host.send("abc");
        sleep_ms(20);
        EXPECT_EQ((std::vector<Event>{{M2MB_UART_TRANSMITTED, 4, 5}, {M2MB_UART_RECEIVED, 4, 3}}),
                  events);
        m2mb_uart_ioctl(handle, M2MB_UART_SET_POWER, 0);
        EXPECT_EQ("abc", read(handle, 10));
        EXPECT_EQ("", read(handle, 10)) << "does not wait";

        events.clear();
        m2mb_uart_ioctl(handle, M2MB_UART_SET_POWER, 1);
        host.send("on");
        sleep_ms(20);
        EXPECT_EQ((std::vector<Event>{{M2MB_UART_RECEIVED, 4, 2}}), events);
    });
}

// One task waits in a read, then one in a write, and another task sets a callback.
TEST(UartFamily, EndsTheWaitsOfOthersWhenThereIsACallback) {
    with_host([](testing_uart::Host& host) {
        static int handle, read_count = -2, written = -2, told;
        static const std::string much(2'000'000, 'x');
        const M2MB_UART_CALLBACK callback = [](auto...) { ++told; };
        const auto listen = [&](M2MB_UART_CALLBACK listener) {
            m2mb_uart_ioctl(handle, M2MB_UART_SET_CALLBACK,
                            reinterpret_cast<std::uint32_t>(listener));
        };
        handle = m2mb_uart_open("/dev/tty0", kModule);
        testing_os::task("reader", 100, [](void*) {
            char text[10];
            read_count = m2mb_uart_read(handle, text, sizeof text);
        });
        sleep_ms(20);
        listen(callback);
        host.send("hello");
        sleep_ms(20);
        EXPECT_EQ(5, read_count);
        EXPECT_EQ(1, told);

        listen(nullptr);
        testing_os::task("writer", 100, [](void*) {
            written = m2mb_uart_write(handle, much.data(), much.size());
        });
        sleep_ms(20);
        listen(callback);
        for (int i = 0; i < 1000 && written == -2; ++i) host.received(), sleep_ms(20);
        EXPECT_EQ(2'000'000, written);
        EXPECT_EQ(2, told);
    });
}

TEST(UartFamily, GoesOnWritingWhenAnotherTaskThatWaitsEnds) {
    with_host([](testing_uart::Host& host) {
        static int handle, written = -2;
        static const std::string much(2'000'000, 'x');
        testing_dxi::pretend_module();
        handle = m2mb_uart_open("/dev/tty0", kModule);
        testing_os::task("writer", 100, [](void*) {
            written = m2mb_uart_write(handle, much.data(), much.size());
        });
        sleep_ms(20);
        testing_dxi::caller.wake(testing_dxi::caller.context);
        for (int i = 0; i < 1000 && written == -2; ++i) host.received(), sleep_ms(20);
        EXPECT_EQ(2'000'000, written);
    });
}

// The host reads slowly, and one of them does not wait as long as it would take.
TEST(UartFamily, SendsWhatSeveralTasksWriteAtOnce) {
    with_host([](testing_uart::Host& host) {
        static int handle;
        static std::vector<int> written;
        constexpr int kSize = 500'000;
        handle = m2mb_uart_open("/dev/tty0", kModule);
        const auto write = [](void* letter) {
            const std::string text(kSize, *static_cast<const char*>(letter));
            written.push_back(m2mb_uart_write(handle, text.data(), text.size()));
        };
        static char letters[] = "abc";
        for (int i = 0; i < 3; ++i) testing_os::task("writer", 100 + i, write, &letters[i]);
        sleep_ms(20);
        const M2MB_UART_CALLBACK ignore = [](auto...) {};  // the data go when the calls return
        m2mb_uart_ioctl(handle, M2MB_UART_SET_CALLBACK, reinterpret_cast<std::uint32_t>(ignore));
        std::string heard;
        for (int i = 0; i < 1000 && written.size() < 3; ++i) heard += host.received(), sleep_ms(10);
        heard += host.received();
        EXPECT_EQ(std::vector<int>(3, kSize), written);
        EXPECT_EQ(std::string(kSize, 'a') + std::string(kSize, 'b') + std::string(kSize, 'c'),
                  heard);

        m2mb_uart_ioctl(handle, M2MB_UART_SET_CALLBACK, 0);
        testing_os::task("writer", 100, write, &letters[0]);
        sleep_ms(20);
        m2mb_uart_ioctl(handle, M2MB_UART_SET_WRITE_TIMEOUT, 50);
        EXPECT_EQ(0, m2mb_uart_write(handle, "x", 1));
        testing_os::task("writer", 100, write, &letters[1]);
        sleep_ms(20);
        EXPECT_EQ(0, m2mb_uart_close(handle));
        sleep_ms(20);
        EXPECT_EQ(std::vector<int>({kSize, kSize, kSize, -1, -1}), written);
    });
}

TEST(UartFamily, Settings) {
    with_host([](testing_uart::Host&) {
        const int handle = m2mb_uart_open("/dev/tty0", kModule);
        constexpr struct {
            std::uint32_t set, good, bad;
        } kCases[] = {
            {M2MB_UART_SET_BAUD_RATE, 9600, 0},
            {M2MB_UART_SET_BAUD_RATE, 57600, 12345},
            {M2MB_UART_SET_FLOW_CONTROL, 1, 2},
            {M2MB_UART_SET_FORMAT_1, 3, 4},
            {M2MB_UART_SET_FORMAT_2, 2, 4},
            {M2MB_UART_SET_FORMAT_3, 1, 0x103},
            {M2MB_UART_SET_LOOPBACK, 1, 2},
            {M2MB_UART_SET_WRITE_TIMEOUT, 65535, 65536},
            {M2MB_UART_SET_READ_TIMEOUT, 1, 0x80000000},
        };
        for (const auto& one : kCases) {
            EXPECT_EQ(0, m2mb_uart_ioctl(handle, one.set, one.good)) << one.set;
            EXPECT_EQ(-1, m2mb_uart_ioctl(handle, one.set, one.bad)) << one.set;
            EXPECT_EQ(one.good, get(handle, one.set + 1)) << one.set;
            EXPECT_EQ(-1, m2mb_uart_ioctl(handle, one.set + 1, 0)) << one.set;
        }

        // All of a configuration, or nothing of it.
        M2MB_UART_CFG_T config;
        const auto address = reinterpret_cast<std::uint32_t>(&config);
        EXPECT_EQ(0, m2mb_uart_ioctl(handle, M2MB_UART_GET_CFG, address));
        EXPECT_EQ(57600U, config.baud_rate);
        config.baud_rate = 115200;
        config.flow_control = 0;
        config.loopback = 7;
        EXPECT_EQ(-1, m2mb_uart_ioctl(handle, M2MB_UART_SET_CFG, address));
        EXPECT_EQ(57600U, get(handle, M2MB_UART_GET_BAUD_RATE));
        EXPECT_EQ(1U, get(handle, M2MB_UART_GET_FLOW_CONTROL));
        config.loopback = 0;
        EXPECT_EQ(0, m2mb_uart_ioctl(handle, M2MB_UART_SET_CFG, address));
        EXPECT_EQ(115200U, get(handle, M2MB_UART_GET_BAUD_RATE));

        EXPECT_EQ(1U, get(handle, M2MB_UART_GET_POWER));
        EXPECT_EQ(0, m2mb_uart_ioctl(handle, M2MB_UART_SET_POWER, 0));
        EXPECT_EQ(0U, get(handle, M2MB_UART_GET_POWER));
        EXPECT_EQ(-1, m2mb_uart_write(handle, "x", 1));
        std::uint32_t value;
        for (const std::uint32_t request : {M2MB_UART_GET_MODEM_LINE + 0U, 28U, 1000U}) {
            EXPECT_EQ(-1,
                      m2mb_uart_ioctl(handle, request, reinterpret_cast<std::uint32_t>(&value)));
        }
    });
}

TEST(UartFamily, TheSerialLayerLendsItsPort) {
    with_host([](testing_uart::Host& host) {
        EXPECT_EQ(0, HW_ASC_Init(1));
        EXPECT_EQ(0, HW_ASC_SetFlowControl(1, 0, 0, HW_ASC_FLOW_HARDWARE, 0));
        HW_ASC_Tx(1, "AT ", 3);
        sleep_ms(20);

        const int module = m2mb_uart_open("/dev/tty0", kModule);
        ASSERT_NE(-1, module);
        EXPECT_EQ(0U, get(module, M2MB_UART_GET_FLOW_CONTROL));
        EXPECT_EQ(-1, m2mb_uart_open("/dev/tty0", kModule)) << "one borrower";
        std::uint32_t line;
        EXPECT_EQ(-1, HW_ASC_Ioctl(1, 25, 1, &line));
        HW_ASC_Tx(1, "lost ", 5);
        m2mb_uart_write(module, "module ", 7);
        host.send("for the module");
        sleep_ms(20);
        EXPECT_EQ("for the module", read(module, 100));
        EXPECT_EQ(0, HW_ASC_RxPending(1));
        host.send("AT+UNREAD\r");
        sleep_ms(20);
        m2mb_uart_ioctl(module, M2MB_UART_SET_POWER, 0);

        EXPECT_EQ(0, m2mb_uart_close(module));
        sleep_ms(20);
        char left[20] = "";
        EXPECT_EQ(10, HW_ASC_Rx(1, left, sizeof left)) << "the parser gets it";
        EXPECT_STREQ("AT+UNREAD\r", left);
        EXPECT_EQ(0, HW_ASC_Ioctl(1, 25, 1, &line));
        HW_ASC_Tx(1, "AT", 2);
        host.send("for the parser");
        sleep_ms(20);
        EXPECT_EQ("AT module AT", host.received());
        EXPECT_EQ(14, HW_ASC_RxPending(1));
        std::uint32_t flow = 0;
        dxi_UART_Ioctl(HW_ASC_GetDevHandle(1), DXI_UART_GET_FLOW_CONTROL, &flow);
        EXPECT_EQ(1U, flow);
    });
}

TEST(UartFamily, NobodyGetsThePortOnItsWayBack) {
    with_host([](testing_uart::Host& host) {
        EXPECT_EQ(0, HW_ASC_Init(1));
        static int module, result;
        module = m2mb_uart_open("/dev/tty0", kModule);
        testing_os::task("reader", 1, [](void*) {
            char byte;
            EXPECT_EQ(-1, m2mb_uart_read(module, &byte, 1));
            const dxi_uart_config config{.baud_rate = 115200, .format = {0, 1, 3}};
            dxi_uart_handle port;
            result = dxi_UART_Open(&port, 0, &config);
        });
        sleep_ms(20);
        EXPECT_EQ(0, m2mb_uart_close(module));
        sleep_ms(20);
        EXPECT_EQ(DXI_UART_ALREADY_OPEN, result);
        HW_ASC_Tx(1, "AT", 2);
        sleep_ms(20);
        EXPECT_EQ("AT", host.received());
    });
}

// A borrower that closes while the host takes nothing leaves no buffer in use.
TEST(UartFamily, ClosesWhileItSends) {
    with_host([](testing_uart::Host& host) {
        EXPECT_EQ(0, HW_ASC_Init(1));
        sleep_ms(20);
        const int module = m2mb_uart_open("/dev/tty0", kModule);
        ASSERT_NE(-1, module);
        m2mb_uart_ioctl(module, M2MB_UART_SET_USER_DATA, reinterpret_cast<std::uint32_t>(&events));
        m2mb_uart_ioctl(module, M2MB_UART_SET_CALLBACK, reinterpret_cast<std::uint32_t>(keep));
        auto data = std::make_unique<std::string>(2'000'000, 'x');
        EXPECT_EQ(0, m2mb_uart_write(module, data->data(), data->size()));
        sleep_ms(20);
        EXPECT_EQ(0, m2mb_uart_close(module));
        data.reset();
        host.received();
        sleep_ms(20);
        HW_ASC_Tx(1, "AT", 2);
        sleep_ms(20);
        EXPECT_TRUE(host.received().ends_with("AT"));
        EXPECT_TRUE(events.empty());
    });
}

TEST(UartFamily, IsClosedBetweenTheWakingOfItsReaderAndItsTurn) {
    with_host([](testing_uart::Host& host) {
        static int handle, result;
        handle = m2mb_uart_open("/dev/tty0", kModule);
        M2MB_OS_TASK_T* reader = testing_os::task("reader", 200, [](void*) {
            char bytes[8];
            result = m2mb_uart_read(handle, bytes, sizeof bytes);
        });
        sleep_ms(20);
        m2mb_os_taskSuspend(reader);
        host.send("abc");
        sleep_ms(20);
        EXPECT_EQ(0, m2mb_uart_close(handle));
        m2mb_os_taskResume(reader);
        sleep_ms(20);
        EXPECT_EQ(-1, result);
    });
}

}  // namespace
