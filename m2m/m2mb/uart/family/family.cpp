/*
 * Serves the UART requests of customer modules by passing them to the m2mb_uart functions. The
 * table at the end ties each request to a handler and names the fields that point into module
 * memory. Handles translates the module's handle to the UART's own, which open enters and the
 * other handlers look up. Callback addresses from a module are not passed down: kForward is set in
 * their place, with the client as user data.
 */
#include "m2m/m2mb/uart/family/family.h"

#include "core/kernel/module/module.h"
#include "m2m/m2mb/rm/family.h"
#include "m2m/m2mb/uart/family/records.h"
#include "m2m/m2mb/uart/uart.h"
#include "m2m/serial/tal_io.h"

namespace {

using Handles = rm::Handles<M2MB_FAMILY_UART, int, m2mb_uart_close>;
using Transfer = M2MB_UART_TRANSFER_T;

// The module's callback stays in the module: its library gets the events.
constexpr M2MB_UART_CALLBACK kForward = Handles::forward;

// Answers the UART's own handle, or kDeviceError also when the UART did open but could not be
// adopted under the module's handle.
int open(rm::Call& call, const M2MB_UART_OPEN_T& request) {
    // The serial layer's alone: a port that a module had lent would come back after its stop.
    if (request.context == kTalIoLendable) return m2mb::kDeviceError;
    const int uart = m2mb_uart_open(request.path, request.context);
    if (uart == m2mb::kDeviceError) return uart;
    return Handles::adopt(call, request.handle, uart) ? uart : m2mb::kDeviceError;
}

int close(rm::Call& call, const M2MB_REQUEST_T& request) {
    return Handles::close(call, request.handle, m2mb_uart_close, m2mb::kDeviceOk);
}

int set_callback(const rm::Call& call, int uart, bool wanted) {
    // The client is stored before the callback is switched on, so that the first event already
    // finds it as user data.
    const std::uint32_t client = wanted ? rm::to_word(call.client) : 0;
    if (m2mb_uart_ioctl(uart, M2MB_UART_SET_USER_DATA, client) != m2mb::kDeviceOk) {
        return m2mb::kDeviceError;
    }
    return m2mb_uart_ioctl(uart, M2MB_UART_SET_CALLBACK, wanted ? rm::to_word(kForward) : 0);
}

int set_configuration(rm::Call& call, int uart, const void* address) {
    M2MB_UART_CFG_T wanted;
    // Works on a copy, so the module cannot change the record between the look at its callback and
    // its use.
    if (kron_copy_from_user(&wanted, sizeof wanted, address, sizeof wanted) != 0) {
        return call.refuse();
    }
    // Of the module's callback only its presence counts; its address and user data are replaced
    // before the settings go on.
    const bool has_callback = wanted.callback != nullptr;
    wanted.callback = has_callback ? kForward : nullptr;
    wanted.user_data = has_callback ? call.client : nullptr;
    return m2mb_uart_ioctl(uart, M2MB_UART_SET_CFG, rm::to_word(&wanted));
}

int get(rm::Call& call, int uart, const M2MB_UART_IOCTL_T& request) {
    if (request.address == nullptr) return m2mb::kDeviceError;
    // Zeroed, so that whatever the request does not fill in reaches the module as zeros and not as
    // old stack contents.
    M2MB_UART_CFG_T out{};
    const int result = m2mb_uart_ioctl(uart, request.request, rm::to_word(&out));
    if (result != m2mb::kDeviceOk) return result;
    // These would be kForward and the client, addresses from this side that mean nothing to the
    // module.
    out.callback = nullptr;
    out.user_data = nullptr;
    // Requests other than M2MB_UART_GET_CFG answer a single word, so the module need not provide
    // more than 4 bytes for them.
    const std::uint32_t size =
        request.request == M2MB_UART_GET_CFG ? sizeof out : sizeof(std::uint32_t);
    return kron_copy_to_user(request.address, size, &out, size) == 0 ? result : call.refuse();
}

int control(rm::Call& call, const M2MB_UART_IOCTL_T& request) {
    // M2MB_UART_SET_CALLBACK is the highest request served; anything above it is refused before
    // the handle is looked up.
    if (request.request > M2MB_UART_SET_CALLBACK) return call.refuse(M2MB_REQIND_NOT_SERVED);
    const int uart = Handles::find(call, request.handle);
    // These two are taken out first because their arguments hold module addresses, which must not
    // go down as plain values.
    if (request.request == M2MB_UART_SET_CFG) return set_configuration(call, uart, request.address);
    if (request.request == M2MB_UART_SET_CALLBACK) {
        return set_callback(call, uart, request.value != 0);
    }
    // Requests with odd numbers read a setting and answer through the address; the others carry
    // their new setting in value.
    const bool is_get = request.request % 2 != 0;
    return is_get ? get(call, uart, request)
                  : m2mb_uart_ioctl(uart, request.request, request.value);
}

int read(rm::Call& call, const Transfer& request) {
    return m2mb_uart_read(Handles::find(call, request.handle), request.buffer, request.length);
}

int write(rm::Call& call, const Transfer& request) {
    return m2mb_uart_write(Handles::find(call, request.handle), request.buffer, request.length);
}

// Directions are seen from this side: a read writes into the module's buffer, and a write reads
// from it.
constexpr rm::Operation kOperations[] = {
    rm::operation<open>(M2MB_UART_OPEN, rm::text(&M2MB_UART_OPEN_T::path)),
    rm::operation<close>(M2MB_UART_CLOSE),
    rm::operation<control>(M2MB_UART_IOCTL),
    rm::operation<read>(M2MB_UART_READ, rm::writes(&Transfer::buffer, &Transfer::length)),
    rm::operation<write>(M2MB_UART_WRITE, rm::reads(&Transfer::buffer, &Transfer::length)),
};
constexpr rm::Family m2mb_uart_dispatcher_req_priv = {M2MB_FAMILY_UART, kOperations};

}  // namespace

void m2mb_uart_register() { rm::serve<m2mb_uart_dispatcher_req_priv>(); }
