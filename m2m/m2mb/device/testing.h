// For tests and benchmarks: the four families, and a loaded module whose calls the test makes.
#pragma once

#include <cstring>

#include "core/storage/flash/flash_device.h"
#include "core/systemdrivers/gpioint/testing.h"
#include "core/systemdrivers/tlmm/tlmm.h"
#include "m2m/m2mb/device/testing/device_user.h"
#include "m2m/m2mb/gpio/family/family.h"
#include "m2m/m2mb/i2c/family/family.h"
#include "m2m/m2mb/info/family/family.h"
#include "m2m/m2mb/info/testing.h"
#include "m2m/m2mb/os/family/family.h"
#include "m2m/m2mb/rm/fields.h"
#include "m2m/m2mb/spi/family/family.h"
#include "m2m/m2mb/testing/testing.h"

namespace testing_device {

inline device_user::Memory* user;
inline modules::Instance* instance;

// In the module's callback thread.
template <typename Function, typename... Arguments>
int call(Function function, Arguments... arguments) {
    std::uint32_t result = 0;
    EXPECT_TRUE(
        modules::call(instance->id, rm::to_word(function), {rm::to_word(arguments)...}, &result));
    return static_cast<int>(result);
}

inline int open(int (*function)(const char*), const char* name) {
    return call(function, std::strcpy(user->name, name));
}

inline void settle() { testing_kernel::sleep_ms(100); }

inline std::int32_t serve(std::uint32_t index, std::uint32_t p0, std::uint32_t p1,
                          std::uint32_t p2) {
    if (index != device_user::kHandOver - 0x10000)
        return dxi_module_request_hook(index, p0, p1, p2);
    user = reinterpret_cast<device_user::Memory*>(p0);
    return 0;
}

inline void run(const std::function<void()>& body, char variant = 1) {
    const auto start_pins = [] {
        npa_init();
        testing_gpioint::start();
        dxi_tlmm();
    };
    const testing_m2mb::Ground ground{
        .modem = true,
        .devices = {&flash_driver, &gpioint_driver, &tlmm_driver},
        .starts = {start_pins, m2mb_os_register, m2mb_info_register, m2mb_gpio_register,
                   m2mb_spi_register, m2mb_i2c_register}};
    testing_m2mb::run(ground, [&] {
        testing_info::install(testing_info::record(2, variant));
        modules::set_request_hook(serve);
        testing_m2mb::Module module(DEVICE_USER_IMAGE);
        instance = &module.instance;
        settle();
        ASSERT_NE(user, nullptr);
        body();
    });
}

}  // namespace testing_device
