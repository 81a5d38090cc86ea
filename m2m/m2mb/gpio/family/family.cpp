// A module's callback and its argument stay with the module. Here each interrupt becomes event 0.
#include "m2m/m2mb/gpio/family/family.h"

#include "m2m/m2mb/device/records.h"
#include "m2m/m2mb/gpio/gpio.h"
#include "m2m/m2mb/gpio/settings.h"
#include "m2m/m2mb/rm/family.h"

namespace {

using Handles = rm::Handles<M2MB_FAMILY_GPIO, int, m2mb_gpio_close>;
using gpio::Record;
using rm::to_word;

// Set as the pin's callback in place of the module's function, which is never called from here.
// The module learns of the interrupt by an event that carries the pin.
void defer(int pin, void* client) { m2mb_rm_event(M2MB_FAMILY_GPIO, pin, 0, 0, nullptr, client); }

int open(rm::Call& call, const M2MB_DEVICE_OPEN_T& request) {
    const int pin = m2mb_gpio_open(request.name);
    if (pin == m2mb::kDeviceError) return pin;
    return Handles::adopt(call, request.handle, pin) ? pin : m2mb::kDeviceError;
}

int close(rm::Call& call, const M2MB_REQUEST_T& request) {
    return Handles::close(call, request.handle, m2mb_gpio_close, m2mb::kDeviceOk);
}

// The argument goes first: once a callback is set and the interrupt is on, gpio.cpp refuses
// another argument. Repeating both calls for the same client passes, as the values are equal.
int lead_to_client(const rm::Call& call, int pin) {
    const int result = m2mb_gpio_ioctl(pin, M2MB_GPIO_IOCTL_SET_INTR_ARG, to_word(call.client));
    if (result != m2mb::kDeviceOk) return result;
    return m2mb_gpio_ioctl(pin, M2MB_GPIO_IOCTL_SET_INTR_CB, to_word(defer));
}

// Reads the whole record even for a single word, so that one place hides the callback and its
// argument. For a null `out`, a request for the whole record is refused, while one for a word just
// fails.
int get(rm::Call& call, int pin, std::uint32_t command, void* out) {
    Record record;
    const bool is_whole = command == M2MB_GPIO_IOCTL_GET_CFG;
    if (out == nullptr) return is_whole ? call.refuse(M2MB_REQIND_NO_RESPONSE) : m2mb::kDeviceError;
    const int result = m2mb_gpio_ioctl(pin, M2MB_GPIO_IOCTL_GET_CFG, to_word(&record));
    if (result != m2mb::kDeviceOk) return result;
    if (!call.may_write(out, is_whole ? sizeof record : sizeof(std::uint32_t)))
        return call.refuse();
    // The pin holds `defer` and the client here, which are the firmware's addresses and not what
    // the module set.
    record.callback = nullptr;
    record.argument = nullptr;
    if (!is_whole) return gpio::get_word(record, command, to_word(out));
    std::memcpy(out, &record, sizeof record);
    return result;
}

int set_record(rm::Call& call, int pin, const void* of_module) {
    Record record;
    if (of_module == nullptr) return call.refuse(M2MB_REQIND_NO_RESPONSE);
    if (!call.may_read(of_module, sizeof record)) return call.refuse();
    // All further work is on the copy; the module's memory is not read again. The module's own
    // callback and argument are replaced in it before the pin sees them.
    std::memcpy(&record, of_module, sizeof record);
    record.callback = defer;
    record.argument = call.client;
    return m2mb_gpio_ioctl(pin, M2MB_GPIO_IOCTL_SET_CFG, to_word(&record));
}

int control(rm::Call& call, const M2MB_DEVICE_IOCTL_T& request) {
    const int pin = Handles::find(call, request.handle);
    switch (request.command) {
        case M2MB_GPIO_IOCTL_ENABLE_INTR:
            // The callback has to be in place before the interrupt is on, or the first ones would
            // reach nobody.
            if (lead_to_client(call, pin) != m2mb::kDeviceOk) return m2mb::kDeviceError;
            return m2mb_gpio_ioctl(pin, request.command);
        case M2MB_GPIO_IOCTL_SET_INTR_CB:
        case M2MB_GPIO_IOCTL_SET_INTR_ARG:
            // The value in the request is ignored: the module keeps its own, and the pin gets
            // `defer` and the client for either command.
            return lead_to_client(call, pin);
        case M2MB_GPIO_IOCTL_GET_CFG:
            return get(call, pin, request.command, request.argument);
        case M2MB_GPIO_IOCTL_SET_CFG:
            return set_record(call, pin, request.argument);
    }
    // These commands write through the argument, so they must take the way through `get`, which
    // checks the module's address.
    if (gpio::gets_word(request.command)) return get(call, pin, request.command, request.argument);
    return m2mb_gpio_ioctl(pin, request.command, to_word(request.argument));
}

int read(rm::Call& call, const M2MB_DEVICE_GET_LEVEL_T& request) {
    return m2mb_gpio_read(Handles::find(call, request.handle), request.out);
}

int write(rm::Call& call, const M2MB_DEVICE_SET_LEVEL_T& request) {
    return m2mb_gpio_write(Handles::find(call, request.handle), request.level);
}

// The pointers in the requests for open and read are declared here. That of control is not, since
// its meaning depends on the command; `get` and set_record check it.
constexpr rm::Operation kOperations[] = {
    rm::operation<open>(M2MB_DEVICE_OPEN, rm::text(&M2MB_DEVICE_OPEN_T::name)),
    rm::operation<close>(M2MB_DEVICE_CLOSE),
    rm::operation<control>(M2MB_DEVICE_IOCTL),
    rm::operation<read>(M2MB_DEVICE_READ, rm::writes(&M2MB_DEVICE_GET_LEVEL_T::out)),
    rm::operation<write>(M2MB_DEVICE_WRITE),
};
constexpr rm::Family m2mb_gpio_dispatcher_req_priv = {
    .id = M2MB_FAMILY_GPIO, .operations = kOperations, .can_miss_events = true};

}  // namespace

void m2mb_gpio_register() { rm::serve<m2mb_gpio_dispatcher_req_priv>(); }
