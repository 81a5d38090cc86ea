#include "core/debugtrace/tracer/board.h"

#include "core/kernel/static_mutex.h"
#include "core/power/npa/npa.h"
#include "core/systemdrivers/chip/chip_info.h"
#include "platform/hw/board.h"
#include "platform/hw/registers.h"

namespace {

StaticMutex mutex;
npa_client* client = nullptr;
std::uint8_t holders = 0;

void vote(std::uint8_t now) {
    if ((now != 0) != (holders != 0)) npa_issue_scalar_request(client, now != 0);
    holders = now;
}

// The page of the debug fuses and configuration words; 0: this chip has none.
std::uint32_t debug_page(std::uint32_t family, std::uint32_t version) {
    const bool is_early = version < 0x20000;
    switch (family) {
        case 32:
            return is_early ? 0xFC42B000 : 0xFE805000;
        case 34:
        case 38:
        case 40:
        case 45:
            return 0xFE805000;
        case 35:
            return is_early ? 0xFC42A800 : 0xFE807800;
        case 52:
        case 54:
        case 66:
            return 0x08600000;
        case 99:
            return hw::kBootPage;
        default:
            return 0;
    }
}

}  // namespace

bool dbgss_clock_create() {
    const Lock lock(mutex);
    if (client == nullptr) {
        client = npa_create_sync_client("/clk/dbgss", "dbgss", NPA_CLIENT_REQUIRED, 0, nullptr);
    }
    return client != nullptr;
}

bool dbgss_clock_hold(dbgss_clock_holder holder) {
    if (!dbgss_clock_create()) return false;
    const Lock lock(mutex);
    vote(holders | static_cast<std::uint8_t>(holder));
    return true;
}

void dbgss_clock_release(dbgss_clock_holder holder) {
    const Lock lock(mutex);
    vote(holders & ~static_cast<std::uint8_t>(holder));
}

bool dbgss_clock_is_held(dbgss_clock_holder holder) {
    return (holders & static_cast<std::uint8_t>(holder)) != 0;
}

std::uint32_t dbgss_boot_request() {
    std::uint32_t family = 0, version = 0;
    if (!chip_info_read(&ChipInfoInterface::family, &family) ||
        !chip_info_read(&ChipInfoInterface::version, &version)) {
        return 0;
    }
    const std::uint32_t page = debug_page(family, version);
    const std::uint32_t word = page == 0 ? 0 : hw::read32(page + hw::kTraceRequestOffset);
    return word >> 16 == hw::kTraceRequestMarker ? word : 0;
}
