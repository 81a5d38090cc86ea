// How commands change a pin's record. Customer modules' library uses this, too.
#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstring>

#include "m2m/m2mb/gpio/gpio.h"

namespace gpio {

using Record = M2MB_GPIO_CFG_T;

// Whether the command is about one word of the record, and what it does with it.
constexpr bool has_word(std::uint32_t command) {
    return command <= M2MB_GPIO_IOCTL_GET_INTR_COUNT && command != M2MB_GPIO_IOCTL_ENABLE_INTR &&
           command != M2MB_GPIO_IOCTL_DISABLE_INTR;
}
constexpr bool sets_word(std::uint32_t command) { return has_word(command) && command % 2 == 0; }
constexpr bool gets_word(std::uint32_t command) { return has_word(command) && command % 2 == 1; }

inline char* word_of(Record& record, std::uint32_t command) {
    static constexpr std::uint8_t kOffsets[] = {
        offsetof(Record, direction), offsetof(Record, pull),    offsetof(Record, drive),
        offsetof(Record, interrupt), offsetof(Record, counts),  offsetof(Record, callback),
        offsetof(Record, argument),  offsetof(Record, trigger), offsetof(Record, count),
    };
    return reinterpret_cast<char*>(&record) + kOffsets[command / 2];
}

inline void set_word(Record& record, std::uint32_t command, std::uint32_t value) {
    std::memcpy(word_of(record, command), &value, sizeof value);
}

inline int get_word(Record record, std::uint32_t command, std::uint32_t address) {
    if (address == 0) return m2mb::kDeviceError;
    std::memcpy(reinterpret_cast<void*>(address), word_of(record, command), sizeof(std::uint32_t));
    return m2mb::kDeviceOk;
}

// `m2mb_gpio_multi_ioctl`, made of two other calls.
inline int set_pairs(int handle, std::uint32_t count, std::va_list pairs) {
    Record record{};
    const auto address = reinterpret_cast<std::uint32_t>(&record);
    if (m2mb_gpio_ioctl(handle, M2MB_GPIO_IOCTL_GET_CFG, address) != 0) return m2mb::kDeviceError;
    record.interrupt = M2MB_GPIO_INTR_AS_IT_IS;
    for (; count != 0; --count) {
        const auto command = va_arg(pairs, std::uint32_t);
        const auto value = va_arg(pairs, std::uint32_t);
        if (command == M2MB_GPIO_IOCTL_ENABLE_INTR) {
            record.interrupt = M2MB_GPIO_INTR_ON;
        } else if (command == M2MB_GPIO_IOCTL_DISABLE_INTR) {
            record.interrupt = M2MB_GPIO_INTR_OFF;
        } else if (sets_word(command)) {
            set_word(record, command, value);
        } else {
            return m2mb::kDeviceError;
        }
    }
    return m2mb_gpio_ioctl(handle, M2MB_GPIO_IOCTL_SET_CFG, address);
}

}  // namespace gpio
