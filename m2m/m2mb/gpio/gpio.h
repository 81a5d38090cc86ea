// The module's ten general-purpose pins. Calls answer 0, or -1 for a failure. A pin that was just
// opened is an input without a pull.
//
//     const int pin = m2mb_gpio_open("/dev/GPIO1");
//     m2mb_gpio_ioctl(pin, M2MB_GPIO_IOCTL_SET_DIR, M2MB_GPIO_OUTPUT);
//     m2mb_gpio_write(pin, 1);
#pragma once

#include <cstdint>

#include "m2m/m2mb/result/result.h"

enum : std::uint32_t { M2MB_GPIO_INPUT, M2MB_GPIO_OUTPUT };
enum : std::uint32_t { M2MB_GPIO_NO_PULL, M2MB_GPIO_PULL_DOWN, M2MB_GPIO_KEEP, M2MB_GPIO_PULL_UP };
enum : std::uint32_t { M2MB_GPIO_RISING, M2MB_GPIO_FALLING, M2MB_GPIO_BOTH_EDGES };
enum : std::uint32_t { M2MB_GPIO_INTR_OFF, M2MB_GPIO_INTR_ON, M2MB_GPIO_INTR_AS_IT_IS };

// Runs in the pins' task; a customer module's in its task for events.
using M2MB_GPIO_CALLBACK = void (*)(int handle, void* argument);

struct M2MB_GPIO_CFG_T {
    std::uint32_t direction;
    std::uint32_t pull;
    std::uint32_t drive;  // 0 (weak) to 2
    std::uint32_t trigger;
    M2MB_GPIO_CALLBACK callback;  // it and its argument stay while the interrupt is on
    void* argument;
    std::uint32_t count;
    std::uint32_t counts;     // not 0: interrupts are counted, and nobody is called
    std::uint32_t interrupt;  // one that is on cannot be switched on again
};
static_assert(sizeof(M2MB_GPIO_CFG_T) == 36);

// The argument of a SET is the value; that of a GET the address of a word.
enum M2MB_GPIO_COMMAND : std::uint32_t {
    M2MB_GPIO_IOCTL_SET_DIR = 0,
    M2MB_GPIO_IOCTL_GET_DIR = 1,
    M2MB_GPIO_IOCTL_SET_PULL = 2,
    M2MB_GPIO_IOCTL_GET_PULL = 3,
    M2MB_GPIO_IOCTL_SET_DRIVE = 4,
    M2MB_GPIO_IOCTL_GET_DRIVE = 5,
    M2MB_GPIO_IOCTL_ENABLE_INTR = 6,
    M2MB_GPIO_IOCTL_DISABLE_INTR = 7,
    M2MB_GPIO_IOCTL_SET_INTR_TYPE = 8,  // `counts`
    M2MB_GPIO_IOCTL_GET_INTR_TYPE = 9,
    M2MB_GPIO_IOCTL_SET_INTR_CB = 10,
    M2MB_GPIO_IOCTL_GET_INTR_CB = 11,
    M2MB_GPIO_IOCTL_SET_INTR_ARG = 12,
    M2MB_GPIO_IOCTL_GET_INTR_ARG = 13,
    M2MB_GPIO_IOCTL_SET_INTR_TRIGGER = 14,
    M2MB_GPIO_IOCTL_GET_INTR_TRIGGER = 15,
    M2MB_GPIO_IOCTL_SET_INTR_COUNT = 16,
    M2MB_GPIO_IOCTL_GET_INTR_COUNT = 17,
    // The argument is the address of the record.
    M2MB_GPIO_IOCTL_GET_CFG = 500,
    M2MB_GPIO_IOCTL_SET_CFG = 501,
};

int m2mb_gpio_open(const char* name);  // "/dev/GPIO1" to "/dev/GPIO10", or "/dev/gpio...": a handle
int m2mb_gpio_close(int handle);
int m2mb_gpio_ioctl(int handle, std::uint32_t command, std::uint32_t argument = 0);
// `count` pairs of a command that sets, enables or disables, and its value: they change the pin's
// record, which is then set as a whole.
int m2mb_gpio_multi_ioctl(int handle, std::uint32_t count, ...);

int m2mb_gpio_read(int handle, std::uint32_t* level);  // of an input
int m2mb_gpio_write(int handle, std::uint32_t level);  // of an output; only 1 is high
