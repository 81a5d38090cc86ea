// What the module is on the bus: its platform, its settings and its composition. All of it is
// fixed once `hsusb` has run.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

namespace hsu {

inline constexpr std::uint32_t kPrimaryCore = 0;  // the only one, hence the current one too

// ---- The platform

enum PlatformKind : std::uint8_t { kProduction = 0, kZizi = 4, kSecondEmulator = 5 };

struct Platform {
    std::uint8_t kind;
    std::uint8_t secondary_state = 0;
    bool supports_bam = true;
    std::uint32_t chip_version = 0;
    std::uint32_t wakeup_pin = 53;      // in the low 10 bits
    std::uint32_t vdd_logging_pin = 0;  // 0: none
    std::array<std::uint8_t, 4> phy = {};
    std::uint32_t unused = 0;
    std::uint8_t default_composition = 0;  // as an NV value
    std::array<std::uint8_t, 3> unused_25 = {};
    bool disables_ss_phy = false;
    std::uint8_t cleared_at_start = 0;
    bool forbids_nv = false;
};
static_assert(sizeof(Platform) == 32 && offsetof(Platform, default_composition) == 24 &&
              offsetof(Platform, forbids_nv) == 30);

void detect_platform();

// ---- Settings: files in /nv/item_files/hsusb. One of the wrong length counts as missing.

enum class Nv : std::uint32_t {
    kCoreSelect,
    kHideFtl,
    kRemoteWakeupDelay,
    kDisableLpm,
    kReconnectOnResetDuringSuspend,
    kDisableSleepVoting,
    kPhyConfig,
    kDeviceComposition,
    kLdoPowerCollapse,
    kGpioRemoteWakeupTimeout,
    kAggressiveEp0ErrorCapturing,
    kDisableA2PcForSuspend,
    kA2PcDebounceTimeForSuspend,
    kAhb2AhbBypass,
    kIgnoreDtrDrop,
    kPerformanceSettings,
    kUlBamBypass,
    kEcmRxItemSize,
    kEcmRxItemCount,
    kEcmRxTimeoutMs,
    kDunLogEnabled,
    kAudioSelfLoopbackEnabled,
    kComplianceTestModeEnabled,
    kSsPhyDisabled,
};

void write_nv_list();
void read_nv_items();
std::uint32_t nv(Nv item);
void use_nv_default(Nv item);  // for a value that its user cannot work with

// ---- The composition

enum class Function : std::uint8_t {
    kNone = 0,
    DIAG = 2,
    NMEA,
    SER3,
    SER4,
    SER5,
    SER6,
    DCI,
    DBGSS,
    MDM = 11,
    CSVT,
    ACM3,
    NET1 = 15,
    NET2,
    NET3,
    NET4,
    NET5,
    NET6,
    NET7,
    NET8,
    NETX1,
    NETX2,
    NET9,
    NET10,
    NET11,
};

// Also the indexes of a composition's counts.
enum FunctionClass : std::uint8_t {
    kNoClass,
    kSerialClass,
    kModemClass,
    kNetworkClass,
    kFifthClass
};

const char* function_name(Function function);
FunctionClass class_of(Function function);

inline constexpr std::uint8_t kCommunicationsKind = 1;
inline constexpr std::uint8_t kAlternativeKind = 6;  // has another product string

struct Composition {
    std::uint8_t id;
    std::uint8_t nv_value;  // what `device_composition` holds to select it
    std::uint16_t product;
    std::uint8_t kind;
    std::array<std::uint8_t, 9> counts;
    std::array<Function, 30> functions;  // in interface order
    std::array<std::uint8_t, 14> class_parameters;
    bool is_selectable;

    std::span<const Function> listed() const;
};
static_assert(sizeof(Composition) == 60 && offsetof(Composition, is_selectable) == 58);

// A stored value that is missing or cannot be used is replaced by the default.
void choose_composition();

inline constexpr std::uint8_t kNoSlot = 0xFF;

bool waits_for_network_port();  // the device appears only when that port is open
bool is_composition_24();
std::uint32_t network_instances();  // without NET9 and NET10
bool is_netx2_or_net9_slot(std::uint8_t slot);
bool is_net11_slot(std::uint8_t slot);
bool has_trace_port();

// ---- The stack

void mark_stack_started();
bool stack_is_started();
void announce_ready(std::uint32_t core);

}  // namespace hsu

hsu::Platform* hsu_platform_get_info();

// Sleeps of the chip without its crystal: without, and with, the minimum voltage.
std::uint32_t hsu_platform_get_counter_xo_shutdown();
std::uint32_t hsu_platform_get_counter_vddmin();
void hsu_platform_log_xosd_and_vddmin_info();

const hsu::Composition* hsu_conf_sel_get_cur_comp();  // fatal before one is chosen

// The function's place among those of its class, or `kNoSlot`.
std::uint8_t hsu_conf_sel_get_iface_slot(hsu::Function function);
hsu::Function hsu_conf_sel_port_to_iface(std::uint16_t port);

void hsu_conf_sel_comp_utils_update_default_comp_nv_value(std::uint32_t value);

// Called when the stack of that core is ready; at once if it is. 0: all ten places are taken.
int hsu_conf_sel_register_ready_cb(void (*callback)(std::uint32_t core), std::uint32_t core);
