#include "m2m/m2mb/i2c/i2c.h"

#include "m2m/sdk/library/device.h"

using I2c = module::Device<M2MB_FAMILY_I2C>;

int m2mb_i2c_open(const char* name) { return I2c::open(name); }

int m2mb_i2c_close(int handle) { return I2c::close(handle); }

int m2mb_i2c_ioctl(int handle, std::uint32_t command, M2MB_I2C_CFG_T* configuration) {
    return I2c::control(handle, command, configuration);
}

int m2mb_i2c_read(int handle, void* buffer, std::uint32_t length) {
    return I2c::read(handle, buffer, length);
}

int m2mb_i2c_write(int handle, const void* data, std::uint32_t length) {
    return I2c::write(handle, data, length);
}
