#include "m2m/m2mb/spi/family/family.h"

#include "m2m/m2mb/device/records.h"
#include "m2m/m2mb/rm/family.h"
#include "m2m/m2mb/spi/settings.h"
#include "m2m/m2mb/spi/spi.h"

namespace {

using Handles = rm::Handles<M2MB_FAMILY_SPI, int, m2mb_spi_close>;
using Transfer = M2MB_DEVICE_TRANSFER_T;
using Exchange = M2MB_DEVICE_EXCHANGE_T;

int open(rm::Call& call, const M2MB_DEVICE_OPEN_T& request) {
    const int spi = m2mb_spi_open(request.name);
    if (spi == m2mb::kDeviceError) return spi;
    m2mb_spi_set_user_handle(spi, static_cast<int>(request.handle));
    return Handles::adopt(call, request.handle, spi) ? spi : m2mb::kDeviceError;
}

int close(rm::Call& call, const M2MB_REQUEST_T& request) {
    return Handles::close(call, request.handle, m2mb_spi_close, m2mb::kDeviceOk);
}

int control(rm::Call& call, const M2MB_DEVICE_IOCTL_T& request) {
    const std::uint32_t size = spi::field_of(request.command).size;
    if (size == 0 || request.argument == nullptr) return m2mb::kDeviceError;
    const bool is_own = spi::sets(request.command) ? call.may_read(request.argument, size)
                                                   : call.may_write(request.argument, size);
    if (!is_own) return call.refuse();
    return m2mb_spi_ioctl(Handles::find(call, request.handle), request.command, request.argument);
}

int read(rm::Call& call, const Transfer& request) {
    return m2mb_spi_read(Handles::find(call, request.handle), request.buffer, request.length);
}

int write(rm::Call& call, const Transfer& request) {
    return m2mb_spi_write(Handles::find(call, request.handle), request.buffer, request.length);
}

int write_read(rm::Call& call, const Exchange& request) {
    return m2mb_spi_write_read(Handles::find(call, request.handle), request.data, request.buffer,
                               request.length);
}

constexpr rm::Operation kOperations[] = {
    rm::operation<open>(M2MB_DEVICE_OPEN, rm::text(&M2MB_DEVICE_OPEN_T::name)),
    rm::operation<close>(M2MB_DEVICE_CLOSE),
    rm::operation<control>(M2MB_DEVICE_IOCTL),
    rm::operation<read>(M2MB_DEVICE_READ, rm::writes(&Transfer::buffer, &Transfer::length)),
    rm::operation<write>(M2MB_DEVICE_WRITE, rm::reads(&Transfer::buffer, &Transfer::length)),
    rm::operation<write_read>(M2MB_DEVICE_WRITE_READ, rm::reads(&Exchange::data, &Exchange::length),
                              rm::writes(&Exchange::buffer, &Exchange::length)),
};
constexpr rm::Family m2mb_spi_dispatcher_req_priv = {M2MB_FAMILY_SPI, kOperations};

}  // namespace

void m2mb_spi_register() { rm::serve<m2mb_spi_dispatcher_req_priv>(); }
