#include "m2m/serial/tal_io.h"

#include <array>
#include <string_view>

namespace {

std::array<const tal_io_driver*, 4> drivers;
std::size_t driver_count = 0;

}  // namespace

bool TalIoRegister(const tal_io_driver* driver) {
    if (driver == nullptr || driver_count == drivers.size()) return false;
    drivers[driver_count++] = driver;
    return true;
}

tal_io_device TalIoOpen(const char* path, std::uint32_t context) {
    if (path == nullptr) return {};
    for (std::size_t i = 0; i < driver_count; ++i) {
        const tal_io_driver& driver = *drivers[i];
        if (!std::string_view(path).starts_with(driver.prefix)) continue;
        const int handle = driver.open(path, context);
        return handle == -1 ? tal_io_device{} : tal_io_device{&driver, handle};
    }
    return {};
}
