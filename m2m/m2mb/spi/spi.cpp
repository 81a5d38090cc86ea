#include "m2m/m2mb/spi/spi.h"

#include <cstdlib>
#include <cstring>

#include "core/buses/spi/dxi_spi.h"
#include "core/kernel/dxi/module_access.h"
#include "core/kernel/module/module.h"
#include "m2m/m2mb/device/device.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/spi/settings.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_spi", TC_SPI);

#define TRACED(result) traced(__func__, __LINE__, result)

namespace {

using m2mb::kDeviceError;
using m2mb::kDeviceOk;

constexpr long kLastBus = 6, kLastChipSelect = 6, kUsualBus = 5;

// For a M2MB_SPI_CALLBACK, which may be a module's. The descriptor is for `is_still_open`.
using Callable = void (*)(int handle, std::uint32_t event, std::uint32_t size, void* user_data,
                          int descriptor);

struct Spi {
    std::uint8_t bus, chip_select;
    M2MB_SPI_CFG_T configuration;
    Callable callable;
    int descriptor, user_handle;

    bool is_same(const Spi& other) const {
        return bus == other.bus && chip_select == other.chip_select;
    }
};

struct {
    m2mb::Devices<Spi> devices;
    dxi_spim_handle buses[kLastBus + 1] = {};  // 0: not opened yet; they stay open
} g;

int traced(const char* name, int line, int result) {
    TRACE(LOG, "%s@%d: return %d", name, line, result);
    return result;
}

// As "%d.%d" reads, except that a number cannot wrap.
bool read_name(const char* name, Spi& out) {
    const char* numbers = m2mb::name_behind(name, "/dev/SPIDEV", "/dev/spidev");
    if (numbers == nullptr) return false;
    char* end = nullptr;
    const long first = std::strtol(numbers, &end, 10);
    const bool has_bus = end != numbers;
    const long bus = has_bus ? first : kUsualBus;
    const long chip_select = has_bus && *end == '.' ? std::strtol(end + 1, nullptr, 10) : 0;
    out.bus = static_cast<std::uint8_t>(bus);
    out.chip_select = static_cast<std::uint8_t>(chip_select);
    return bus >= 1 && bus <= kLastBus && chip_select >= 0 && chip_select <= kLastChipSelect;
}

int open(const char* name) {
    Spi wanted{};
    if (!read_name(name, wanted)) return kDeviceError;
    const Lock lock(g.devices.mutex());
    dxi_spim_handle& bus = g.buses[wanted.bus];
    if (bus == 0 && dxi_SPIM_Open(wanted.bus, &bus) != 0) return kDeviceError;
    if (g.devices.is_open(wanted)) {
        TRACE(ERROR, "%s@%d: Handle already present ", __func__, __LINE__);
        return kDeviceError;
    }
    Spi* spi = g.devices.open(wanted);
    if (spi == nullptr) return kDeviceError;
    spi->user_handle = spi->descriptor;
    return spi->descriptor;
}

// ---- Settings

// Asked when a call's turn has come in the module's callback thread.
bool is_still_open(const std::uint32_t (&words)[5]) {
    const Lock lock(g.devices.mutex());
    return g.devices.find(static_cast<int>(words[4])) != nullptr;
}

bool make_callable(std::uint32_t& function) {
    if (function == 0 || dxi_calling_module() == 0) return true;
    function = kron_module_callable(
        {.function = function, .dispatcher = 0, .clean_up = nullptr, .is_wanted = is_still_open});
    return function != 0;
}

std::uint8_t* place_of(M2MB_SPI_CFG_T& configuration, spi::Field field) {
    return reinterpret_cast<std::uint8_t*>(&configuration) + field.offset;
}

int set(Spi& spi, std::uint32_t command, const M2MB_SPI_CFG_T& wanted) {
    const bool is_whole = command == M2MB_SPI_SET_CFG;
    const bool has_frequency = is_whole || command == M2MB_SPI_SET_FREQUENCY;
    if (has_frequency && wanted.frequency < M2MB_SPI_LEAST_FREQUENCY) return kDeviceError;
    if (is_whole || command == M2MB_SPI_SET_CALLBACK) {
        auto function = reinterpret_cast<std::uint32_t>(wanted.callback);
        if (!make_callable(function)) return kDeviceError;
        spi.callable = reinterpret_cast<Callable>(function);
    }
    spi.configuration = wanted;
    return kDeviceOk;
}

int control(int handle, std::uint32_t command, void* argument) {
    const spi::Field field = spi::field_of(command);
    const Lock lock(g.devices.mutex());
    Spi* spi = g.devices.find(handle);
    if (spi == nullptr || argument == nullptr || field.size == 0) return kDeviceError;
    if (!spi::sets(command)) {
        std::memcpy(argument, place_of(spi->configuration, field), field.size);
        return kDeviceOk;
    }
    M2MB_SPI_CFG_T wanted = spi->configuration;
    std::memcpy(place_of(wanted, field), argument, field.size);
    return set(*spi, command, wanted);
}

// ---- Transfers

dxi_spim_config spi_set_dxi_spim_config(const Spi& spi) {
    const M2MB_SPI_CFG_T& own = spi.configuration;
    return {.setting_1 = own.setting_1,
            .setting_2 = own.setting_2,
            .setting_4 = own.setting_4,
            .setting_5 = own.setting_5,
            .chip_select = spi.chip_select,
            .frequency = own.frequency,
            .setting_6 = own.setting_6,
            .setting_7 = own.setting_7,
            .setting_3 = own.setting_3,
            .setting_8 = own.setting_8};
}

// A copy: the handle may be closed before the driver tells of the transfer's end.
struct Completion {
    Callable callback;
    int handle;
    void* user_data;
    int descriptor;
};

void complete(std::uint32_t, void* context) {
    constexpr std::uint32_t kEvent = 0, kSize = 4;
    const m2mb::Ptr<Completion> completion(static_cast<Completion*>(context));
    completion->callback(completion->handle, kEvent, kSize, completion->user_data,
                         completion->descriptor);
}

bool exchange(const Spi& spi, const dxi_spim_descriptor& descriptor) {
    m2mb::Ptr<Completion> completion;
    if (spi.callable != nullptr) {
        completion = m2mb::make<Completion>();
        if (completion == nullptr) return false;
        *completion = {spi.callable, spi.user_handle, spi.configuration.user_data, spi.descriptor};
    }
    const dxi_spim_config configuration = spi_set_dxi_spim_config(spi);
    if (dxi_SPIM_Full_Duplex(g.buses[spi.bus], &configuration, &descriptor, 1,
                             completion != nullptr ? complete : nullptr, completion.get()) != 0) {
        return false;
    }
    completion.release();
    return true;
}

bool copy_of(int handle, Spi& out) {
    const Lock lock(g.devices.mutex());
    const Spi* spi = g.devices.find(handle);
    if (spi != nullptr) out = *spi;
    return spi != nullptr;
}

int spi_transfer(int handle, const dxi_spim_descriptor& descriptor) {
    Spi spi;
    if (!copy_of(handle, spi)) return kDeviceError;
    if (descriptor.length == 0) return 0;
    if (descriptor.send == nullptr && descriptor.receive == nullptr) return kDeviceError;
    if (dxi_SPIM_Power_On(g.buses[spi.bus]) != 0) return kDeviceError;
    const bool is_done = exchange(spi, descriptor);
    const bool is_off = dxi_SPIM_Power_Off(g.buses[spi.bus]) == 0;
    return is_done && is_off ? static_cast<int>(descriptor.length) : kDeviceError;
}

}  // namespace

int m2mb_spi_open(const char* name) { return TRACED(open(name)); }

int m2mb_spi_close(int handle) {
    const Lock lock(g.devices.mutex());
    return TRACED(g.devices.close(handle));
}

int m2mb_spi_ioctl(int handle, std::uint32_t command, void* argument) {
    return TRACED(control(handle, command, argument));
}

int m2mb_spi_read(int handle, void* buffer, std::uint32_t length) {
    return TRACED(spi_transfer(handle, {nullptr, buffer, length}));
}

int m2mb_spi_write(int handle, const void* data, std::uint32_t length) {
    return TRACED(spi_transfer(handle, {data, nullptr, length}));
}

int m2mb_spi_write_read(int handle, const void* data, void* buffer, std::uint32_t length) {
    return TRACED(spi_transfer(handle, {data, buffer, length}));
}

void m2mb_spi_set_user_handle(int handle, int user_handle) {
    const Lock lock(g.devices.mutex());
    if (Spi* spi = g.devices.find(handle)) spi->user_handle = user_handle;
}
