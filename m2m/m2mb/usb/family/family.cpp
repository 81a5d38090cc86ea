#include "m2m/m2mb/usb/family/family.h"

#include <algorithm>
#include <utility>

#include "core/kernel/module/module.h"
#include "core/kernel/timers.h"
#include "m2m/m2mb/rm/family.h"
#include "m2m/m2mb/usb/family/records.h"
#include "m2m/m2mb/usb/usb.h"
#include "m2m/serial/tal_io.h"

namespace {

// ---- Events. Nobody waits for a module: the adaptation task serves all ports, and a write may
// come from the very callback that would have to return. While a module is behind, the bytes of its
// events add up, and it is told a moment later.

struct Untold {
    int usb = 0;  // 0: the place is free
    void* client = nullptr;
    std::array<std::uint32_t, 2> bytes = {};  // by event
};
std::array<Untold, 8> untold;  // as many as there are devices
kron_timer_t reminder;

void tell(Untold& one) {
    for (const M2MB_USB_EVENT event : {M2MB_USB_RECEIVED, M2MB_USB_TRANSMITTED}) {
        const int usb = one.usb;
        const std::uint32_t count = std::exchange(one.bytes[event], 0);
        if (count == 0 ||
            m2mb_rm_try_event(M2MB_FAMILY_USB, usb, event, sizeof count, &count, one.client)) {
            continue;
        }
        if (one.usb == usb) one.bytes[event] += count;
        kron_timer_restart(reminder, kernel::kCountsPerTick);
    }
}

void forward(int usb, std::uint32_t event, std::uint16_t, void* count, void* client) {
    Untold* one = std::ranges::find(untold, usb, &Untold::usb);
    if (one == untold.end()) return;
    one->client = client;
    one->bytes[event] += *static_cast<std::uint32_t*>(count);
    tell(*one);
}

int release(int usb) {
    for (Untold& one : untold) {
        if (one.usb == usb) one = {};
    }
    return m2mb_usb_close(usb);
}

// ---- Requests

using Handles = rm::Handles<M2MB_FAMILY_USB, int, release>;
using Transfer = M2MB_USB_TRANSFER_T;

int open(rm::Call& call, const M2MB_USB_OPEN_T& request) {
    // The serial layer's alone: a port that a module had lent would come back after its stop.
    if (request.context == kTalIoLendable) return m2mb::kDeviceError;
    const int usb = m2mb_usb_open(request.path, request.context);
    if (usb == m2mb::kDeviceError) return usb;
    std::ranges::find(untold, 0, &Untold::usb)->usb = usb;
    return Handles::adopt(call, request.handle, usb) ? usb : m2mb::kDeviceError;
}

int close(rm::Call& call, const M2MB_REQUEST_T& request) {
    return Handles::close(call, request.handle, release, m2mb::kDeviceOk);
}

// The module's callback stays in the module: its library gets the events.
int listen(const rm::Call& call, int usb, bool wanted) {
    const M2MB_USB_CFG_T listener = {wanted ? forward : nullptr, wanted ? call.client : nullptr};
    return m2mb_usb_ioctl(usb, M2MB_USB_SET_CFG, rm::to_word(&listener));
}

int control(rm::Call& call, const M2MB_USB_IOCTL_T& request) {
    const int usb = Handles::find(call, request.handle);
    if (request.request == M2MB_USB_SET_CALLBACK)
        return listen(call, usb, request.argument != nullptr);
    if (request.request != M2MB_USB_SET_CFG) return call.refuse(M2MB_RESULT_SUCCESS);
    if (request.argument == nullptr) return m2mb::kDeviceError;
    M2MB_USB_CFG_T wanted;
    if (kron_copy_from_user(&wanted, sizeof wanted, request.argument, sizeof wanted) != 0) {
        return call.refuse();
    }
    return listen(call, usb, wanted.callback != nullptr);
}

int read(rm::Call& call, const Transfer& request) {
    return m2mb_usb_read(Handles::find(call, request.handle), request.buffer, request.length);
}

int write(rm::Call& call, const Transfer& request) {
    return m2mb_usb_write(Handles::find(call, request.handle), request.buffer, request.length);
}

constexpr rm::Operation kOperations[] = {
    rm::operation<open>(M2MB_USB_OPEN, rm::text(&M2MB_USB_OPEN_T::path)),
    rm::operation<close>(M2MB_USB_CLOSE),
    rm::operation<control>(M2MB_USB_IOCTL),
    rm::operation<read>(M2MB_USB_READ, rm::writes(&Transfer::buffer, &Transfer::length)),
    rm::operation<write>(M2MB_USB_WRITE, rm::reads(&Transfer::buffer, &Transfer::length)),
};
constexpr rm::Family m2mb_usb_dispatcher_req_priv = {M2MB_FAMILY_USB, kOperations};

}  // namespace

void m2mb_usb_register() {
    kron_timer_attr_t attr{};
    kron_timer_attr_set_type(&attr, kTimerNoReload | kTimerStopped);
    kron_timer_attr_set_duration(&attr, kernel::kCountsPerTick);
    kron_timer_attr_set_callback(
        &attr, [](std::uint32_t) { std::ranges::for_each(untold, tell); }, 0);
    kron_timer_create(&reminder, &attr);
    rm::serve<m2mb_usb_dispatcher_req_priv>();
}
