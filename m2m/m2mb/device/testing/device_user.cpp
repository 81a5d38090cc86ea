#include "m2m/m2mb/device/testing/device_user.h"

#include "m2m/m2mb/os/family/records.h"
#include "m2m/sdk/library/client.h"
#include "m2m/sdk/library/module.h"

namespace {

using device_user::Loop;

int repeat(Loop what, int handle, std::uint32_t times);
void note(int handle, void* argument);

device_user::Memory memory = {
    m2mb_gpio_open,
    m2mb_gpio_close,
    m2mb_gpio_ioctl,
    m2mb_gpio_multi_ioctl,
    m2mb_gpio_read,
    m2mb_gpio_write,
    m2mb_spi_open,
    m2mb_spi_close,
    m2mb_spi_ioctl,
    m2mb_spi_read,
    m2mb_spi_write_read,
    m2mb_i2c_open,
    m2mb_i2c_close,
    m2mb_i2c_ioctl,
    m2mb_i2c_read,
    m2mb_i2c_write,
    m2mb_info_init,
    m2mb_info_deinit,
    m2mb_info_get,
    repeat,
    note,
    [](int handle, void*) { note(m2mb_gpio_close(handle), nullptr); },
    [](int handle, std::uint32_t, std::uint32_t, void* data) { note(handle, data); },
    0,
    0,
    nullptr,
    {},
    {},
    {},
    {},
};

void note(int handle, void* argument) {
    ++memory.calls;
    memory.handle = handle;
    memory.argument = argument;
}

int once(Loop what, int handle, std::uint32_t turn) {
    if (what == Loop::kPinWrite) return m2mb_gpio_write(handle, turn & 1);
    if (what == Loop::kSpiTransfer) {
        return m2mb_spi_write_read(handle, memory.out, memory.in, sizeof memory.in);
    }
    return module::ask(M2MB_FAMILY_OS, M2MB_OS_GET_TICK_DURATION, std::uint16_t{}, ~0u).result;
}

int repeat(Loop what, int handle, std::uint32_t times) {
    int result = 0;
    while (times-- != 0) result = once(what, handle, times);
    return result;
}

}  // namespace

void module_main() { module::request(device_user::kHandOver, &memory); }
