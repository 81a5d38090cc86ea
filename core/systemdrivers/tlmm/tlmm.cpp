#include "core/systemdrivers/tlmm/tlmm.h"

#include <algorithm>
#include <span>

#include "core/debugtools/ulog/ulog.h"
#include "core/kernel/mutexes.h"
#include "core/systemdrivers/chip/platform_info.h"
#include "core/systemdrivers/properties/properties.h"
#include "core/systemdrivers/tlmm/boards.h"
#include "platform/hw/pins.h"
#include "platform/hw/registers.h"

namespace {

constexpr std::uint32_t kLogSize = 1024;

struct {
    kron_mutex_t mutex;
    ULogHandle log;
    DalPropHandle properties;
    std::uint32_t base;
    std::uint32_t pin_count;  // 0 until the driver has started
    const TlmmPlatformGroup* board;
    std::uint16_t owners[hw::kPinCount];  // ids; 0: free
    std::uint8_t allocations;
} g;

std::uint32_t address(std::uint32_t word, hw::PinWord which) {
    return g.base + hw::pin_registers(tlmm_config(word).pin) + which;
}

bool exists(std::uint32_t word) { return tlmm_config(word).pin < g.pin_count; }

bool owns(std::uint16_t id, std::uint32_t pin) {
    return pin < g.pin_count && id != 0 && g.owners[pin] == id;
}

// ---- Levels and settings

void write_setting(std::uint32_t word, bool enable) {
    dxi_TLMM_Config config = tlmm_config(word);
    if (!enable) config = {.pin = config.pin, .pull = kTlmmPullDown};
    hw::write32(address(word, hw::kPinSetting),
                config.function | (config.direction == kTlmmOutput ? hw::kPinIsOutput : 0) |
                    config.pull << hw::kPinPullShift | config.drive << hw::kPinStrengthShift);
}

void write_level(std::uint32_t word, bool high) {
    hw::write32(address(word, hw::kPinLevel), high ? hw::kPinDrivesHigh : 0);
}

template <auto write>
int on_any(DalDeviceHandle*, std::uint32_t word, std::uint32_t flag) {
    if (!exists(word)) return kDalFailure;
    Lock lock(g.mutex);
    write(word, flag != 0);
    return kDalOk;
}

template <auto write>
int on_own(DalDeviceHandle*, std::uint32_t word, std::uint32_t flag, std::uint16_t id) {
    Lock lock(g.mutex);
    if (!owns(id, tlmm_config(word).pin)) return kDalFailure;
    write(word, flag != 0);
    return kDalOk;
}

int read(DalDeviceHandle*, std::uint32_t word, std::uint32_t* level) {
    if (level == nullptr || !exists(word)) return kDalFailure;
    *level = hw::read32(address(word, hw::kPinLevel)) & hw::kPinIsHigh;
    return kDalOk;
}

// ---- Owners

int allocate(const char* caller, std::uint32_t pin, std::uint16_t* id) {
    if (id == nullptr || pin >= g.pin_count) return kDalFailure;
    Lock lock(g.mutex);
    if (g.owners[pin] != 0) {
        *id = 0;
        ulog_print(g.log, "%s:  GPIO ID for GPIO %d is already allocated to another entity.",
                   caller, pin);
        return kDalFailure;
    }
    *id = g.owners[pin] = (~pin & 0xFF) << 8 | g.allocations++;
    return kDalOk;
}

const TlmmPinSetting* named_pin(const char* device, const char* name) {
    DalPropHandle board;
    DalPropVar setting;
    const bool found = DalSys_GetPropertyHandleByName(device, &board) == kDalOk &&
                       DalSys_GetPropertyValue(board, name, 0, &setting) == kDalOk;
    return found ? static_cast<const TlmmPinSetting*>(setting.structure) : nullptr;
}

int TLMM_GetGpioPinId(DalDeviceHandle*, std::uint32_t pin, std::uint16_t* id) {
    return allocate(__func__, pin, id);
}

// A client that has attached a variant by its name gets that one's pins.
int TLMM_GetGpioId(DalDeviceHandle* handle, const char* name, std::uint16_t* id) {
    const char* variant = handle->client->device->name;
    if (name == nullptr) return kDalFailure;
    const TlmmPinSetting* setting = named_pin(variant != nullptr ? variant : g.board->device, name);
    return setting != nullptr ? allocate(__func__, tlmm_config(setting->word).pin, id)
                              : kDalFailure;
}

int release_id(DalDeviceHandle*, std::uint16_t id, std::uint32_t pin) {
    Lock lock(g.mutex);
    if (!owns(id, pin)) return kDalFailure;
    g.owners[pin] = 0;
    return kDalOk;
}

// ---- Start

std::span<const TlmmPlatformGroup> groups(const char* property) {
    DalPropVar value;
    if (DalSys_GetPropertyValue(g.properties, property, 0, &value) != kDalOk) return {};
    return {static_cast<const TlmmPlatformGroup*>(value.structure),
            value.size / sizeof(TlmmPlatformGroup)};
}

const TlmmPlatformGroup* group_of_this_board() {
    DalDeviceHandle* platform;
    if (DalSys_DeviceAttach(kPlatformInfoId, &platform) != kDalOk) return nullptr;
    PlatformInfo info;
    const int result = dal_call(platform, &PlatformInfoInterface::platform, &info);
    DalSys_DeviceDetach(platform);
    if (result != kDalOk) return nullptr;
    const auto all = groups("TlmmPlatformGroups");
    const auto found = std::ranges::find(all, info.type, &TlmmPlatformGroup::platform);
    return found != all.end() ? &*found : nullptr;
}

int TLMM_InitPlatformIO(DalDeviceHandle*) {
    if (const TlmmPlatformGroup* group = group_of_this_board()) {
        g.board = group;
    } else {
        ulog_print(
            g.log,
            "TLMM_InitPlatformIO: No associated platform found.  Using default configs of %s.",
            g.board->device);
    }
    Lock lock(g.mutex);
    for (const char* name : std::span(g.board->pins, g.board->pin_count)) {
        const TlmmPinSetting* setting = named_pin(g.board->device, name);
        if (setting == nullptr || !exists(setting->word)) return kDalFailure;
        write_level(setting->word, setting->is_high != 0);  // first, or an output would glitch
        write_setting(setting->word, true);
    }
    return kDalOk;
}

// All ids and names lead to the one pin block, which stays started.
int TLMM_DeviceInit(DalDeviceHandle*) {
    if (g.pin_count != 0) return kDalOk;
    if (DalSys_GetPropertyHandle(kTlmmId, &g.properties) != kDalOk) return kDalFailure;
    const std::uint32_t base = dal_property_number(g.properties, "tlmm_base", 0);
    const std::uint32_t count = dal_property_number(g.properties, "tlmm_total_gpio", 0);
    const auto fallback = groups("TLMMDefaultPlatformGroup");
    if (base == 0 || count == 0 || count > hw::kPinCount || fallback.empty()) return kDalFailure;

    ULogFront_CreateLog(&g.log, "TLMM Log", kLogSize, 0, 0);
    ulog_header(g.log, "Content-Type: text/tagged-log-1.0;");
    if (DalPropVar ports;
        DalSys_GetPropertyValue(g.properties, "tlmm_ports", 0, &ports) != kDalOk) {
        ulog_print(g.log, "TLMM_DeviceInit:  No TLMM port configurations found on this device.");
    }
    kron_pimutex_init(&g.mutex);
    g.base = base + dal_property_number(g.properties, "tlmm_offset", 0);
    g.board = &fallback.front();
    g.pin_count = count;
    return kDalOk;
}

constexpr std::uint32_t kIds[] = {kTlmmId, 0x200002B};
DalDriverContext<std::size(kIds) + std::size(kTlmmGroups)> driver;
extern const TlmmInterface kInterface;
constexpr TlmmInterface kInterface = {
    .common = {.attach = dal_attach<driver, kInterface>, .init = TLMM_DeviceInit},
    .configure = on_any<write_setting>,
    .drive = on_any<write_level>,
    .read = read,
    .get_pin_id = TLMM_GetGpioPinId,
    .get_named_id = TLMM_GetGpioId,
    .release_id = release_id,
    .configure_own = on_own<write_setting>,
    .drive_own = on_own<write_level>,
    .init_platform_io = TLMM_InitPlatformIO,
};

}  // namespace

const DalDriverInfo tlmm_driver = {kInterface.common.attach, std::size(kIds), kIds};
