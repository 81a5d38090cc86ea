/*
 * Keeps the USB settings in memory, loaded from one small file each, with a fallback for what
 * cannot be read. `items` is the shared state, indexed directly by `Nv`. `read_nv_items` fills it
 * and has to run before `nv`, which until then returns 0xFFFFFFFF. Platform detection must come
 * earlier still, since it decides whether files may be read and sets one of the fallbacks.
 */
#include <cstdio>
#include <cstring>
#include <iterator>
#include <string_view>

#include "core/services/msg/msg.h"
#include "core/storage/efs/efs.h"
#include "core/wiredconnectivity/hsusb/config/tables.h"
#include "platform/bytes/bytes.h"

namespace hsu {
namespace {

constexpr std::uint32_t kUnset = 0xFFFFFFFF;
constexpr std::size_t kListSize = 1024;

struct Item {
    Nv index;
    const char* path;
    std::int32_t size;
    // Used when the file is missing or may not be read. 0xFFFFFFFF here leaves it to the setting's
    // user to notice that nothing was stored.
    std::uint32_t otherwise;
    std::uint32_t value = kUnset;
};

#define ITEM(name) "/nv/item_files/hsusb/" name
constexpr Item kItems[] = {
    {Nv::kCoreSelect, ITEM("usb_core_select"), 1, 0},
    {Nv::kHideFtl, ITEM("hide_ftl"), 1, 0},
    {Nv::kRemoteWakeupDelay, ITEM("remote_wakeup_delay"), 4, 0},
    {Nv::kDisableLpm, ITEM("disable_lpm"), 1, 0},
    {Nv::kReconnectOnResetDuringSuspend, ITEM("reconnect_on_reset_during_suspend"), 1, 0},
    {Nv::kDisableSleepVoting, ITEM("disable_sleep_voting"), 1, 1},
    {Nv::kPhyConfig, ITEM("phy_config"), 4, kUnset},
    {Nv::kDeviceComposition, ITEM("device_composition"), 1, kUnset},
    {Nv::kLdoPowerCollapse, ITEM("ldo_power_collapse"), 1, 1},
    {Nv::kGpioRemoteWakeupTimeout, ITEM("gpio_remote_wakeup_timeout"), 4, 0},
    {Nv::kAggressiveEp0ErrorCapturing, ITEM("aggressive_ep0_error_capturing"), 1, 0},
    {Nv::kDisableA2PcForSuspend, ITEM("disable_a2_pc_for_suspend"), 1, 0},
    {Nv::kA2PcDebounceTimeForSuspend, ITEM("a2_pc_debounce_time_for_suspend"), 4, kUnset},
    {Nv::kAhb2AhbBypass, ITEM("ahb2ahb_bypass"), 1, 0},
    {Nv::kIgnoreDtrDrop, ITEM("ignore_dtr_drop"), 1, 0},
    {Nv::kPerformanceSettings, ITEM("performance_settings"), 1, 1},
    {Nv::kUlBamBypass, ITEM("ul_bam_bypass"), 1, 1},
    {Nv::kEcmRxItemSize, ITEM("ecm_rx_dsm_item_size"), 4, 16384},
    {Nv::kEcmRxItemCount, ITEM("ecm_rx_dsm_item_cnt"), 4, 25},
    {Nv::kEcmRxTimeoutMs, ITEM("ecm_rx_timeout_ms"), 4, 0},
    {Nv::kDunLogEnabled, ITEM("dun_log_enabled"), 4, 0},
    {Nv::kAudioSelfLoopbackEnabled, ITEM("audio_self_loopback_enabled"), 1, 0},
    {Nv::kComplianceTestModeEnabled, ITEM("compliance_test_mode_enabled"), 1, 0},
    {Nv::kSsPhyDisabled, ITEM("ss_phy_disabled"), 1, 0},
};
#undef ITEM

consteval bool is_sound() {
    std::uint32_t position = 0;
    for (const Item& item : kItems) {
        // `item_of` indexes by the enum value, so rows and enum must have the same order. `read`
        // has a four-byte buffer, hence the size limit.
        if (item.index != Nv{position++} || item.size > 4) return false;
    }
    return true;
}
static_assert(is_sound());

std::array items = std::to_array(kItems);

Item& item_of(Nv index) { return items[static_cast<std::uint32_t>(index)]; }

void read(Item& item) {
    std::array<std::uint8_t, 4> bytes{};
    // The core selection is never taken from its file and so gets its fallback, 0.
    const bool may_read = !hsu_platform_get_info()->forbids_nv && item.index != Nv::kCoreSelect;
    const bool is_there = may_read && efs_get(item.path, bytes.data(), item.size) == item.size;
    // Bytes that the file does not fill stay zero: a one-byte file holding 0x23 reads as 35, and a
    // four-byte file holding 10 27 00 00 reads as 10000.
    item.value = is_there ? ByteReader(bytes).le32() : item.otherwise;
}

// A file system that is full must not keep the module from starting.
void write(const char* path, const void* data, std::int32_t size) {
    constexpr std::uint32_t kFlags = kEfsWrite | kEfsCreate | kEfsTruncate | kEfsDirectories;
    if (efs_put(path, data, size, kFlags, 0777) == 0) return;
    MSG_ERROR("a USB setting cannot be written, error %d", *efs_errno_ptr());
}

void write_list(int number, std::string_view text) {
    char path[48];
    char there[kListSize];
    const auto size = static_cast<std::int32_t>(text.size());
    std::snprintf(path, sizeof path, "%s%d.%s", "/nv/item_files/conf/hsusb", number, "conf");
    // The list is written only if reading it does not give the expected number of bytes; its text
    // is not compared.
    if (efs_get(path, there, size) != size) write(path, text.data(), size);
}

}  // namespace

void write_nv_list() {
    if (hsu_platform_get_info()->forbids_nv) return;
    char text[kListSize];
    std::size_t used = 0;
    int number = 0;
    for (const Item& item : items) {
        const std::string_view path = item.path;
        // A path and its newline are never split between two files. The 24 paths take 995 bytes,
        // so they all fit in file 0; another entry of more than 29 bytes would open file 1.
        if (used + path.size() + 1 > sizeof text) {
            write_list(number++, {text, used});
            used = 0;
        }
        used += path.copy(text + used, path.size());
        text[used++] = '\n';
    }
    write_list(number, {text, used});
}

void read_nv_items() {
    // This has to precede the loop, which copies the fallback into the value when there is no
    // file.
    if (hsu_platform_get_info()->disables_ss_phy) item_of(Nv::kSsPhyDisabled).otherwise = 1;
    for (Item& item : items) read(item);
}

std::uint32_t nv(Nv item) { return item_of(item).value; }

// Changes the value in memory only; the file stays as it is.
void use_nv_default(Nv item) { item_of(item).value = item_of(item).otherwise; }

void store_composition(std::uint8_t nv_value) {
    Item& item = item_of(Nv::kDeviceComposition);
    write(item.path, &nv_value, sizeof nv_value);
    // The value is taken from the file again instead of from the argument, so `nv` does not claim
    // a write that failed.
    read(item);
}

}  // namespace hsu
