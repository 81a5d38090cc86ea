// The families gpio, spi, i2c and info, through a loaded module.
#include <gtest/gtest.h>

#include <map>
#include <numeric>

#include "m2m/m2mb/device/testing.h"
#include "platform/hw/pins.h"

namespace {

using namespace testing_device;
using testing_device::open;

std::uint32_t foreign[16];  // the firmware's memory

void pulse(std::uint32_t chip_pin, int times = 1) {
    for (; times != 0; --times) {
        for (const auto level : {hw::PinHold::kHigh, hw::PinHold::kLow}) {
            hw::pin_hold(chip_pin, level);
            settle();
        }
    }
}

template <typename Value = int>
int set(int pin, std::uint32_t command, Value value = 0) {
    return call(user->gpio_ioctl, pin, command, value);
}

std::uint32_t get(int pin, std::uint32_t command) {
    EXPECT_EQ(set(pin, command, user->words), 0);
    return user->words[0];
}

std::uint32_t free_bytes() {
    std::uint32_t bytes = 0;
    m2mb_os_getMemInfo(1, &bytes);
    return bytes;
}

TEST(Devices, Names) {
    run([] {
        const std::tuple<int (*)(const char*), const char*, bool> cases[] = {
            {user->gpio_open, "/dev/GPIO1", true},
            {user->gpio_open, "/dev/gpio1", false},  // it is open
            {user->gpio_open, "/dev/gpio10", true},
            {user->gpio_open, "/dev/GPIO0", false},
            {user->gpio_open, "/dev/gpio11", false},
            {user->gpio_open, "/dev/GPIO002", false},
            {user->gpio_open, "/dev/GPIO", false},
            {user->spi_open, "/dev/spidev", true},
            {user->spi_open, "/dev/SPIDEV5.0", false},  // the same
            {user->spi_open, "/dev/spidev1", true},
            {user->spi_open, "/dev/spidev1.0", false},  // the same
            {user->spi_open, "/dev/spidev6.6", true},
            {user->spi_open, "/dev/spidev7.0", false},
            {user->spi_open, "/dev/spidev1.7", false},
            {user->spi_open, "/dev/spidev4294967298", false},
            {user->i2c_open, "/dev/I2C-65535", true},
            {user->i2c_open, "/dev/i2c-65535", false},  // it is open
            {user->i2c_open, "/dev/i2c-65616", false},
            {user->i2c_open, "/dev/i2c-4294967376", false},
            {user->i2c_open, "/dev/i2c-0", false},
        };
        for (const auto& [function, name, opens] : cases) {
            EXPECT_EQ(open(function, name) != -1, opens) << name;
        }
    });
}

TEST(Gpio, DrivesAndReads) {
    run([] {
        const int pin = open(user->gpio_open, "/dev/GPIO7");
        EXPECT_EQ(call(user->gpio_write, pin, 1), -1) << "an input";
        EXPECT_EQ(set(pin, 2, 4), -1);
        EXPECT_EQ(set(pin, 2, M2MB_GPIO_PULL_UP), 0);
        EXPECT_EQ(call(user->gpio_read, pin, user->words), 0);
        EXPECT_EQ(user->words[0], 1u);
        EXPECT_EQ(call(user->gpio_read, pin, foreign), -1);

        EXPECT_EQ(set(pin, 0, 2), -1);
        EXPECT_EQ(call(user->gpio_multi_ioctl, pin, 1, 1, 1), -1) << "no command that sets";
        EXPECT_EQ(call(user->gpio_multi_ioctl, pin, 1, 0, M2MB_GPIO_OUTPUT), 0);
        EXPECT_EQ(get(pin, 3), M2MB_GPIO_PULL_UP);
        EXPECT_EQ(call(user->gpio_read, pin, user->words), -1) << "an output";
        for (const int level : {1, 2, 1, 0}) {
            EXPECT_EQ(call(user->gpio_write, pin, level), 0);
            EXPECT_EQ(hw::pin_is_high(59), level == 1);
        }
        for (const std::uint32_t command : {1, 17, 18, 500}) {
            EXPECT_EQ(set(pin, command, foreign), -1) << command;
        }
        EXPECT_EQ(call(user->gpio_write, pin, 1), 0);
        EXPECT_EQ(call(user->gpio_close, pin), 0);
        EXPECT_EQ(call(user->gpio_close, pin), -1);

        hw::pin_hold(59, hw::PinHold::kLow);
        EXPECT_EQ(call(user->gpio_read, open(user->gpio_open, "/dev/GPIO7"), user->words), 0);
        EXPECT_EQ(user->words[0], 0u) << "an input again, which nobody drives here";
    });
}

TEST(Gpio, TwoPinsOfAVariantShareAChipPin) {
    run(
        [] {
            const int ninth = open(user->gpio_open, "/dev/GPIO9");
            EXPECT_EQ(open(user->gpio_open, "/dev/GPIO10"), -1);
            EXPECT_EQ(call(user->gpio_close, ninth), 0);
            EXPECT_NE(open(user->gpio_open, "/dev/GPIO10"), -1);
            EXPECT_EQ(set(open(user->gpio_open, "/dev/GPIO1"), 2, M2MB_GPIO_PULL_UP), 0);
            EXPECT_TRUE(hw::pin_is_high(25));
        },
        20);
}

TEST(Gpio, InterruptsCallOrCount) {
    run([] {
        const int pin = open(user->gpio_open, "/dev/GPIO2");
        EXPECT_EQ(set(pin, 10, user->on_pin), 0);
        EXPECT_EQ(set(pin, 12, 77), 0);
        EXPECT_EQ(set(pin, 14, 3), -1);
        EXPECT_EQ(set(pin, 6), 0);
        EXPECT_EQ(set(pin, 6), -1);
        EXPECT_EQ(set(pin, 10, user->close_pin), -1);
        EXPECT_EQ(set(pin, 12, 78), -1);
        pulse(6, 3);
        EXPECT_EQ(user->calls, 3u);
        EXPECT_EQ(user->handle, pin);
        EXPECT_EQ(rm::to_word(user->argument), 77u);

        const std::uint32_t own = rm::to_word(user->on_pin);
        EXPECT_EQ(get(pin, 11), own);
        EXPECT_EQ(get(pin, 13), 77u);
        get(pin, 500);
        EXPECT_EQ(std::vector(user->words, user->words + 9),
                  (std::vector<std::uint32_t>{0, 0, 0, 0, own, 77, 0, 0, 1}));
        EXPECT_EQ(set(pin, 501, user->words), -1) << "it is on";
        EXPECT_EQ(call(user->gpio_multi_ioctl, pin, 1, 8, 1), -1) << "counting, while it stays on";

        EXPECT_EQ(set(pin, 8, 1), 0);
        EXPECT_EQ(set(pin, 14, M2MB_GPIO_BOTH_EDGES), 0);
        pulse(6, 2);
        EXPECT_EQ(set(pin, 7), 0);
        pulse(6);
        EXPECT_EQ(get(pin, 17), 4u);
        EXPECT_EQ(user->calls, 3u);
    });
}

// As of a flow meter, while a more urgent task computes.
TEST(Gpio, CountsAlsoWhileItsTaskHasNoTurn) {
    run([] {
        const int pin = open(user->gpio_open, "/dev/GPIO2");
        EXPECT_EQ(set(pin, 8, 1), 0);
        EXPECT_EQ(set(pin, 6), 0);
        for (int i = 0; i < 100; ++i) {
            const kernel::InterruptLock taken_at_its_end;
            for (const auto level : {hw::PinHold::kHigh, hw::PinHold::kLow}) hw::pin_hold(6, level);
        }
        EXPECT_EQ(get(pin, 17), 100u);
    });
}

TEST(Gpio, AClosedPinsInterruptCallsNobody) {
    run([] {
        static int calls;
        const auto watch = [] {
            const M2MB_GPIO_CALLBACK count = [](int, void*) { ++calls; };
            const int pin = m2mb_gpio_open("/dev/GPIO3");
            EXPECT_EQ(m2mb_gpio_multi_ioctl(pin, 2, 10, count, 6, 0), 0);
            return pin;
        };
        ASSERT_NE(m2mb_gpio_open("/dev/GPIO1"), -1) << "it keeps the pins' task and queue";
        const int first = watch();
        hw::pin_hold(35, hw::PinHold::kHigh);  // that task is less urgent than this one
        EXPECT_EQ(m2mb_gpio_close(first), 0);
        hw::pin_hold(35, hw::PinHold::kLow);
        watch();
        settle();
        EXPECT_EQ(calls, 0);
        pulse(35);
        EXPECT_EQ(calls, 1);
    });
}

TEST(Gpio, APinThatNeverRestsLeavesTheOthersTheirInterrupts) {
    run([] {
        static std::map<int, int> calls;
        const auto watch = [](const char* name) {
            const M2MB_GPIO_CALLBACK count = [](int pin, void*) { ++calls[pin]; };
            const int pin = m2mb_gpio_open(name);
            EXPECT_EQ(m2mb_gpio_multi_ioctl(pin, 2, 10, count, 6, 0), 0);
            return pin;
        };
        const int restless = watch("/dev/GPIO3"), quiet = watch("/dev/GPIO2");
        const auto rise = [](std::uint32_t chip_pin) {  // their task is less urgent than this one
            const kernel::InterruptLock taken_at_its_end;
            for (const auto level : {hw::PinHold::kHigh, hw::PinHold::kLow}) {
                hw::pin_hold(chip_pin, level);
            }
        };
        settle();
        for (int round = 1; round <= 3; ++round) {
            for (int i = 0; i < 100; ++i) rise(35);
            rise(6);
            settle();
            EXPECT_EQ(calls[restless], 41 * round) << "one at once, and 40 that waited";
            EXPECT_EQ(calls[quiet], round);
        }
    });
}

TEST(Gpio, AStopOrACallbackClosesTheLastPin) {
    run([] {
        const auto watch = [](M2MB_GPIO_CALLBACK callback) {
            const int pin = open(user->gpio_open, "/dev/GPIO3");
            EXPECT_EQ(set(pin, 10, callback), 0);
            EXPECT_EQ(set(pin, 6), 0);
        };
        watch(user->on_pin);
        EXPECT_EQ(modules::stop(*instance), kernel::kSuccess);
        EXPECT_EQ(modules::start(*instance), kernel::kSuccess);
        settle();
        for (const std::uint32_t calls : {1, 2}) {
            watch(user->close_pin);
            pulse(35, 2);
            EXPECT_EQ(user->calls, calls);
            EXPECT_EQ(user->handle, 0) << "what the close answered";
        }
    });
}

TEST(Spi, TransfersAndTellsTheModule) {
    run([] {
        const int spi = open(user->spi_open, "/dev/spidev1.0");
        const auto put = [=](std::uint32_t command, auto value) {
            user->words[0] = rm::to_word(value);
            return call(user->spi_ioctl, spi, command, user->words);
        };
        const auto transfer = [=](const void* out, void* in, std::uint32_t length) {
            return call(user->spi_write_read, spi, out, in, length);
        };
        EXPECT_EQ(put(10, settle), -1) << "a function of the firmware";
        EXPECT_EQ(put(10, user->on_transfer), 0);
        EXPECT_EQ(put(12, 5), 0);
        EXPECT_EQ(put(20, 0x1234), 0);
        EXPECT_EQ(put(24, 0), -1);
        EXPECT_EQ(put(14, 959'999), -1);
        EXPECT_EQ(transfer(user->out, user->in, 1), -1) << "no frequency";
        EXPECT_EQ(put(14, 960'000), 0);
        EXPECT_EQ(put(1, 0), 0);
        EXPECT_EQ(
            std::vector(user->words + 4, user->words + 8),
            (std::vector<std::uint32_t>{rm::to_word(user->on_transfer), 5, 960'000, 0x340000}));

        std::iota(std::begin(user->out), std::end(user->out), 1);
        EXPECT_EQ(transfer(user->out, user->in, 4096), 4096);
        EXPECT_EQ(std::memcmp(user->out, user->in, 4096), 0);
        EXPECT_EQ(transfer(user->out, user->in, 0), 0);
        EXPECT_EQ(transfer(foreign, user->in, 4), -1);
        EXPECT_EQ(transfer(user->out, user->in, ~0u), -1);
        EXPECT_EQ(transfer(nullptr, nullptr, 4), -1);
        EXPECT_EQ(call(user->spi_read, spi, foreign, 4), -1);
        EXPECT_EQ(call(user->spi_ioctl, spi, 1, foreign), -1);
        settle();
        EXPECT_EQ(user->calls, 1u);
        EXPECT_EQ(user->handle, spi);
        EXPECT_EQ(rm::to_word(user->argument), 5u);
    });
}

TEST(I2c, RegistersAndOddAnswers) {
    run([] {
        const int i2c = open(user->i2c_open, "/dev/I2C-80");
        const auto read = [=](std::uint32_t length) {
            const int count = call(user->i2c_read, i2c, user->in, length);
            return count == -1 ? "(fails)" : std::string(user->in, user->in + count);
        };
        std::memcpy(user->out, "\xDE\xAD", 2);
        user->words[0] = 0x100302;
        EXPECT_EQ(call(user->i2c_ioctl, i2c, 0, user->words), 0);
        EXPECT_EQ(call(user->i2c_write, i2c, user->out, 2), 2);
        EXPECT_EQ(read(2), "\xDE\xAD");
        EXPECT_EQ(read(20).size(), 16u);
        EXPECT_EQ(read(0x8000'0001), "(fails)");
        EXPECT_EQ(call(user->i2c_write, i2c, user->out, 117), -1) << "the command is too long";
        EXPECT_EQ(call(user->i2c_write, i2c, user->out, 116), 116);
        EXPECT_EQ(call(user->i2c_ioctl, i2c, 1, foreign), -1);
        EXPECT_EQ(call(user->i2c_read, open(user->i2c_open, "/dev/I2C-81"), user->in, 2), -1);

        const std::pair<std::string, std::string> answers[] = {
            {"0A0b0C", "\x0A\x0B\x0C"}, {"0A0", "(fails)"}, {"0G", "(fails)"}};
        for (const auto& [text, bytes] : answers) {
            testing_m2mb::script("answer 2 " + text);
            EXPECT_EQ(read(4), bytes) << text;
        }
    });
}

TEST(Info, ModulesGetItemsButNotEveryClient) {
    run([] {
        ASSERT_EQ(call(user->info_init, user->words), 1);
        const std::uint32_t info = user->words[0];
        EXPECT_EQ(call(user->info_get, info, 4, user->words), 1);
        EXPECT_STREQ(rm::from_word<const char*>(user->words[0]), "NX510");
        EXPECT_EQ(call(user->info_get, info, 4, foreign), 0);
        EXPECT_EQ(call(user->info_get, info, 260, user->words), 0);

        int more = 0;
        while (more < 100 && call(user->info_init, user->words) == 1) ++more;
        EXPECT_EQ(more, 23);
        EXPECT_EQ(call(user->info_deinit, info), 1);
        EXPECT_EQ(call(user->info_init, user->words), 1);
    });
}

TEST(Devices, AThousandOpensLeaveNothing) {
    run([] {
        const auto open_and_close = [] {
            return call(user->gpio_close, open(user->gpio_open, "/dev/GPIO1")) == 0 &&
                   call(user->spi_close, open(user->spi_open, "/dev/spidev")) == 0 &&
                   call(user->i2c_close, open(user->i2c_open, "/dev/I2C-80")) == 0 &&
                   call(user->info_init, user->words) == 1 &&
                   call(user->info_deinit, user->words[0]) == 1;
        };
        // Tasks take their stacks from the first heap, the modem's clients are in the second.
        const auto heaps = [] {
            settle();
            std::uint32_t total = 0, available = 0;
            m2mb_os_getRamInfo(&total, &available);
            return std::pair(free_bytes(), available);
        };
        const std::uint32_t at_first = free_bytes();
        ASSERT_TRUE(open_and_close());
        const auto before = heaps();
        EXPECT_LT(at_first - before.first, 2048u) << "the pins' task has gone";
        for (int i = 0; i < 1000; ++i) ASSERT_TRUE(open_and_close());
        EXPECT_EQ(heaps(), before);
    });
}

}  // namespace
