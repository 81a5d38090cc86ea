/*
 * Turns a module's requests into calls of the USB port functions. The table at the end ties a
 * request number to a function and names the fields that point into the module's memory. Open
 * records the new port under the module's own handle, and the later requests find the port by that
 * handle. Events go through a common forwarder, with the client as user data to say whose they
 * are.
 */
#include "m2m/m2mb/usb/family/family.h"

#include "core/kernel/module/module.h"
#include "m2m/m2mb/rm/family.h"
#include "m2m/m2mb/usb/family/records.h"
#include "m2m/m2mb/usb/usb.h"
#include "m2m/serial/tal_io.h"

namespace {

using Handles = rm::Handles<M2MB_FAMILY_USB, int, m2mb_usb_close>;
using Transfer = M2MB_USB_TRANSFER_T;

int open(rm::Call& call, const M2MB_USB_OPEN_T& request) {
    // The serial layer's alone: a port that a module had lent would come back after its stop.
    if (request.context == kTalIoLendable) return m2mb::kDeviceError;
    const int usb = m2mb_usb_open(request.path, request.context);
    if (usb == m2mb::kDeviceError) return usb;
    return Handles::adopt(call, request.handle, usb) ? usb : m2mb::kDeviceError;
}

int close(rm::Call& call, const M2MB_REQUEST_T& request) {
    return Handles::close(call, request.handle, m2mb_usb_close, m2mb::kDeviceOk);
}

// The module's callback stays in the module: its library gets the events.
constexpr M2MB_USB_CALLBACK kForward = Handles::forward;

int listen(const rm::Call& call, int usb, bool wanted) {
    // A local is enough: the ioctl copies it before it returns.
    const M2MB_USB_CFG_T listener = {wanted ? kForward : nullptr, wanted ? call.client : nullptr};
    return m2mb_usb_ioctl(usb, M2MB_USB_SET_CFG, rm::to_word(&listener));
}

int control(rm::Call& call, const M2MB_USB_IOCTL_T& request) {
    const int usb = Handles::find(call, request.handle);
    // Here the argument is the callback itself, and null switches events off. With
    // M2MB_USB_SET_CFG it is the address of a record.
    if (request.request == M2MB_USB_SET_CALLBACK)
        return listen(call, usb, request.argument != nullptr);
    if (request.request != M2MB_USB_SET_CFG) return call.refuse(M2MB_RESULT_SUCCESS);
    if (request.argument == nullptr) return m2mb::kDeviceError;
    M2MB_USB_CFG_T wanted;
    // The record lies in the module's memory, so it is copied, not read in place. Of it just the
    // presence of a callback counts.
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
// The mask has one bit for an event number. These two events pass a pointer to a byte count.
constexpr rm::Family m2mb_usb_dispatcher_req_priv = {
    .id = M2MB_FAMILY_USB,
    .operations = kOperations,
    .counted_events = 1u << M2MB_USB_RECEIVED | 1u << M2MB_USB_TRANSMITTED,
};

}  // namespace

void m2mb_usb_register() { rm::serve<m2mb_usb_dispatcher_req_priv>(); }
