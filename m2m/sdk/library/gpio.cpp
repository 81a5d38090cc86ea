#include "m2m/m2mb/gpio/gpio.h"

#include "m2m/m2mb/gpio/settings.h"
#include "m2m/sdk/library/device.h"

namespace {

using Gpio = module::Device<M2MB_FAMILY_GPIO>;
using gpio::Record;
using m2mb::kDeviceError;
using m2mb::kDeviceOk;

// The callback and its argument stay here.
struct Pin {
    module::Listener listener;
    M2MB_GPIO_CALLBACK callback;
    void* argument;
};

Pin& of(int handle) { return *reinterpret_cast<Pin*>(handle); }

void on_event(std::uint32_t handle, const M2MB_RM_IND_T&) {
    const Pin& pin = of(static_cast<int>(handle));
    if (pin.callback != nullptr) pin.callback(static_cast<int>(handle), pin.argument);
}

// The handle is known to be open once this has succeeded.
int get(int handle, Record* out) {
    if (Gpio::control(handle, M2MB_GPIO_IOCTL_GET_CFG, out) != kDeviceOk) return kDeviceError;
    out->callback = of(handle).callback;
    out->argument = of(handle).argument;
    return kDeviceOk;
}

bool takes_callback_away(const Record& now, const Record& wanted) {
    return now.interrupt == M2MB_GPIO_INTR_ON && wanted.interrupt != M2MB_GPIO_INTR_OFF &&
           now.callback != nullptr &&
           (wanted.callback != now.callback || wanted.argument != now.argument);
}

void keep(int handle, const Record& record) {
    of(handle).callback = record.callback;
    of(handle).argument = record.argument;
}

// An interrupt may come before the answer does.
int set(int handle, std::uint32_t command, const Record& now, Record wanted) {
    if (takes_callback_away(now, wanted)) return kDeviceError;
    keep(handle, wanted);
    const int result = Gpio::control(handle, command, &wanted);
    if (result != kDeviceOk) keep(handle, now);
    return result;
}

}  // namespace

int m2mb_gpio_open(const char* name) {
    const int handle = Gpio::open(name, sizeof(Pin));
    if (handle == kDeviceError) return handle;
    of(handle).listener = {on_event, static_cast<std::uint32_t>(handle), nullptr};
    module::listen(of(handle).listener);
    return handle;
}

int m2mb_gpio_close(int handle) {
    return Gpio::close(handle, [](int closed) { module::ignore(of(closed).listener); });
}

int m2mb_gpio_ioctl(int handle, std::uint32_t command, std::uint32_t argument) {
    auto* record = reinterpret_cast<Record*>(argument);
    Record now;
    switch (command) {
        case M2MB_GPIO_IOCTL_GET_CFG:
            return get(handle, record);
        case M2MB_GPIO_IOCTL_SET_CFG:
            if (record == nullptr || get(handle, &now) != kDeviceOk) return kDeviceError;
            return set(handle, command, now, *record);
        case M2MB_GPIO_IOCTL_GET_INTR_CB:
        case M2MB_GPIO_IOCTL_GET_INTR_ARG:
            if (get(handle, &now) != kDeviceOk) return kDeviceError;
            return gpio::get_word(now, command, argument);
        case M2MB_GPIO_IOCTL_SET_INTR_CB:
        case M2MB_GPIO_IOCTL_SET_INTR_ARG: {
            if (get(handle, &now) != kDeviceOk) return kDeviceError;
            Record wanted = now;
            gpio::set_word(wanted, command, argument);
            return set(handle, command, now, wanted);
        }
        default:
            return Gpio::control(handle, command, record);
    }
}

int m2mb_gpio_multi_ioctl(int handle, std::uint32_t count, ...) {
    std::va_list pairs;
    va_start(pairs, count);
    const int result = gpio::set_pairs(handle, count, pairs);
    va_end(pairs);
    return result;
}

int m2mb_gpio_read(int handle, std::uint32_t* level) {
    return Gpio::ask<M2MB_DEVICE_GET_LEVEL_T>(M2MB_DEVICE_READ, handle, level);
}

int m2mb_gpio_write(int handle, std::uint32_t level) {
    return Gpio::ask<M2MB_DEVICE_SET_LEVEL_T>(M2MB_DEVICE_WRITE, handle, level);
}
