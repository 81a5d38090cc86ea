/*
 * Serves I2C transfers to clients of the device access layer. Attaching yields a handle whose
 * client record holds its own frequency and time limit; configure replaces them, and read and
 * write pass through check before the hardware is asked. The device id doubles as the bus number.
 */
#include "core/buses/i2c/i2c.h"

#include <iterator>

#include "platform/hw/i2c/i2c.h"

namespace {

constexpr std::uint32_t kIds[] = {
    0x2000021, 0x2000022, 0x2000023, 0x2000024, 0x2000025, 0x2000064,
    0x20000C6, 0x20000C7, 0x20000C8, 0x20000C9, 0x20000CA, 0x20000CB,
};
constexpr std::uint32_t kHighestFrequency = 1000;
constexpr std::uint32_t kHighestAddress = 0x7F;
constexpr std::uint32_t kBitsPerByte = 9;  // the acknowledgement is one

struct I2cClient : DalClientCtx {
    I2cConfig config;
};

DalDriverContext<std::size(kIds)> driver;

I2cConfig& config_of(DalDeviceHandle* handle) {
    return static_cast<I2cClient&>(*handle->client).config;
}

int configure(DalDeviceHandle* handle, const I2cConfig* config) {
    // check divides by the frequency, so 0 must not get in.
    if (config == nullptr || config->frequency == 0 || config->frequency > kHighestFrequency) {
        return kDalFailure;
    }
    config_of(handle) = *config;
    return kDalOk;
}

int check(DalDeviceHandle* handle, std::uint32_t address, const void* buffer,
          std::uint32_t length) {
    if (buffer == nullptr || length == 0 || address > kHighestAddress) return kDalFailure;
    const I2cConfig& config = config_of(handle);
    // 64 bits wide, so that the largest length does not overflow.
    const std::uint64_t bits = (std::uint64_t{length} + 1) * kBitsPerByte;  // and the address
    // Bits times 1000 over kHz gives microseconds, estimated before the bus is touched. At 100
    // kHz, 26 bytes are 243 bits or 2430 us and pass the default 2500; 27 bytes need 2520 and
    // fail.
    return bits * 1000 / config.frequency > config.timeout ? kI2cTimeout : kDalOk;
}

int write(DalDeviceHandle* handle, std::uint32_t address, const void* data, std::uint32_t length) {
    const int result = check(handle, address, data, length);
    if (result != kDalOk) return result;
    const std::uint32_t bus = handle->client->device->id;
    const auto* bytes = static_cast<const std::uint8_t*>(data);
    return hw::i2c_write(bus, address, {bytes, length}) ? kDalOk : kI2cNoAnswer;
}

int read(DalDeviceHandle* handle, std::uint32_t address, void* buffer, std::uint32_t length) {
    const int result = check(handle, address, buffer, length);
    if (result != kDalOk) return result;
    const std::uint32_t bus = handle->client->device->id;
    auto* bytes = static_cast<std::uint8_t*>(buffer);
    return hw::i2c_read(bus, address, {bytes, length}) ? kDalOk : kI2cNoAnswer;
}

int attach(const char* name, std::uint32_t id, DalDeviceHandle** handle);

constexpr I2cInterface kInterface = {
    .common = {.attach = attach},
    .configure = configure,
    .write = write,
    .read = read,
};

int attach(const char* name, std::uint32_t id, DalDeviceHandle** handle) {
    // The size makes room for the config behind the DalClientCtx, which config_of relies on in its
    // downcast.
    const int result =
        dal_client_attach(name, id, driver, kInterface.common, handle, sizeof(I2cClient));
    // A new client starts at 100 kHz and 2500 us.
    if (result == kDalOk) config_of(*handle) = {};
    return result;
}

}  // namespace

const DalDriverInfo i2c_driver = {attach, std::size(kIds), kIds};
