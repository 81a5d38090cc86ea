#include "m2m/m2mb/i2c/family/family.h"

#include "m2m/m2mb/device/records.h"
#include "m2m/m2mb/i2c/i2c.h"
#include "m2m/m2mb/rm/family.h"

namespace {

using Handles = rm::Handles<M2MB_FAMILY_I2C, int, m2mb_i2c_close,
                            rm::Places{.most = 128, .of_all = 128, .for_newcomers = 16}>;
using Transfer = M2MB_DEVICE_TRANSFER_T;

int open(rm::Call& call, const M2MB_DEVICE_OPEN_T& request) {
    const int i2c = m2mb_i2c_open(request.name);
    if (i2c == m2mb::kDeviceError) return i2c;
    return Handles::adopt(call, request.handle, i2c) ? i2c : m2mb::kDeviceError;
}

int close(rm::Call& call, const M2MB_REQUEST_T& request) {
    return Handles::close(call, request.handle, m2mb_i2c_close, m2mb::kDeviceOk);
}

int control(rm::Call& call, const M2MB_DEVICE_IOCTL_T& request) {
    auto* record = static_cast<M2MB_I2C_CFG_T*>(request.argument);
    const bool writes = request.command == M2MB_I2C_GET_CFG && record != nullptr;
    if (writes && !call.may_write(record, sizeof *record)) return call.refuse();
    return m2mb_i2c_ioctl(Handles::find(call, request.handle), request.command, record);
}

int read(rm::Call& call, const Transfer& request) {
    return m2mb_i2c_read(Handles::find(call, request.handle), request.buffer, request.length);
}

int write(rm::Call& call, const Transfer& request) {
    return m2mb_i2c_write(Handles::find(call, request.handle), request.buffer, request.length);
}

constexpr rm::Operation kOperations[] = {
    rm::operation<open>(M2MB_DEVICE_OPEN, rm::text(&M2MB_DEVICE_OPEN_T::name)),
    rm::operation<close>(M2MB_DEVICE_CLOSE),
    rm::operation<control>(M2MB_DEVICE_IOCTL,
                           rm::reads(&M2MB_DEVICE_IOCTL_T::argument, sizeof(M2MB_I2C_CFG_T))),
    rm::operation<read>(M2MB_DEVICE_READ, rm::writes(&Transfer::buffer, &Transfer::length)),
    rm::operation<write>(M2MB_DEVICE_WRITE, rm::reads(&Transfer::buffer, &Transfer::length)),
};
constexpr rm::Family m2mb_i2c_dispatcher_req_priv = {M2MB_FAMILY_I2C, kOperations};

}  // namespace

void m2mb_i2c_register() { rm::serve<m2mb_i2c_dispatcher_req_priv>(); }
