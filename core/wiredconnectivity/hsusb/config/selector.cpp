/*
 * Turns the stored setting into the composition in use and answers questions about it.
 * `choose_composition` takes the stored value if it passes the checks, otherwise the default, and
 * then numbers the functions within their classes. The slot queries read that map, so the choice
 * must be made first; until then the map is all zeros, which would read as slot 0. The same state
 * carries the stack's start and ready marks and the listeners waiting for the latter.
 */
#include <algorithm>
#include <optional>

#include "core/wiredconnectivity/hsusb/config/tables.h"
#include "core/wiredconnectivity/hsusb/log/log.h"
#include "platform/hw/registers.h"
#include "platform/hw/usb.h"

namespace hsu {
namespace {

using enum Function;

struct FunctionRow {
    Function code;
    const char* name;
    std::uint16_t port;  // 0: none
};
constexpr FunctionRow kFunctions[] = {
    {DIAG, "DIAG", 0x202}, {NMEA, "NMEA", 0x203}, {SER3, "SER3", 0x204},   {SER4, "SER4", 0x20F},
    {SER5, "SER5", 0x21C}, {SER6, "SER6", 0x21D}, {DCI, "DCI", 0x217},     {DBGSS, "DBGSS", 0x214},
    {MDM, "MDM", 0x201},   {CSVT, "CSVT", 0x21B}, {ACM3, "ACM3", 0},       {NET1, "NET1", 0x307},
    {NET2, "NET2", 0x308}, {NET3, "NET3", 0x309}, {NET4, "NET4", 0x30D},   {NET5, "NET5", 0x30E},
    {NET6, "NET6", 0x311}, {NET7, "NET7", 0x312}, {NET8, "NET8", 0x313},   {NETX1, "NETX1", 0},
    {NETX2, "NETX2", 0},   {NET9, "NET9", 0x316}, {NET10, "NET10", 0x318}, {NET11, "NET11", 0x319},
};

constexpr std::uint32_t kRefusedValues[] = {79, 84};
constexpr std::uint8_t kStrappedValue = 66;  // the default of a board that is strapped for it

using SlotMap = std::array<std::uint8_t, 30>;

struct Listener {
    void (*callback)(std::uint32_t core);
    std::uint32_t core;
};

struct {
    std::uint8_t default_value = 0;
    const Composition* composition = nullptr;
    SlotMap slots{};
    bool is_started = false;
    bool is_ready = false;
    std::array<Listener, 10> listeners{};
} g;

// Nothing when the functions that get a slot are not as many as the composition counts.
std::optional<SlotMap> map_slots(const Composition& composition) {
    SlotMap slots;
    slots.fill(kNoSlot);
    std::array<std::uint8_t, kFifthClass> next{};
    for (const Function function : composition.listed()) {
        // Each function takes the next number of its class. Value 57 lists DIAG, SER4, MDM, NET1,
        // NET2 and NET10: serial slots 0 and 1, modem slot 0, network slots 0 to 2.
        if (function != ACM3)
            slots[static_cast<std::size_t>(function)] = next[class_of(function)]++;
    }
    // Only the first four counts take part. A function without a class would raise the number at
    // index 0, where the table has 0, and so fail the row.
    if (!std::equal(next.begin(), next.end(), composition.counts.begin())) return {};
    return slots;
}

// Platform kinds 2 and 3 each accept a single composition kind, 3 and 5 respectively; the others
// take any.
bool suits_platform(const Composition& composition) {
    const std::uint8_t platform = hsu_platform_get_info()->kind;
    return (platform != 2 || composition.kind == 3) && (platform != 3 || composition.kind == 5);
}

const Composition* stored_composition() {
    // A missing setting reads as 0xFFFFFFFF and finds no row.
    const std::uint32_t value = nv(Nv::kDeviceComposition);
    if (std::ranges::count(kRefusedValues, value) != 0) return nullptr;
    const Composition* found = find_composition(value);
    return found != nullptr && suits_platform(*found) && map_slots(*found) ? found : nullptr;
}

const Composition* fall_back() {
    // Bits 1 to 5 of the register must equal 1, whatever the others are: 0x43 and 0x02 both
    // qualify.
    const bool is_strapped = (hw::read32(hw::kBootConfiguration) >> 1 & 0x1F) == 1;
    const Composition* found = find_composition(is_strapped ? kStrappedValue : g.default_value);
    HSU_ASSERT(found != nullptr);
    // Stored so that the next start finds a usable value. If the write fails, the composition
    // returned here is used all the same.
    store_composition(found->nv_value);
    return found;
}

bool has(Function function) { return hsu_conf_sel_get_iface_slot(function) != kNoSlot; }

bool has_slot(Function function, std::uint8_t slot) {
    // Without the first test, an absent function would match a `slot` of `kNoSlot`.
    return has(function) && hsu_conf_sel_get_iface_slot(function) == slot;
}

}  // namespace

const char* function_name(Function function) {
    const auto* row = std::ranges::find(kFunctions, function, &FunctionRow::code);
    return row != std::end(kFunctions) ? row->name : "";
}

FunctionClass class_of(Function function) {
    // The ranges rely on the order of the enum; NETX1 and NETX2 fall within the network range.
    if (function >= DIAG && function <= DBGSS) return kSerialClass;
    if (function >= MDM && function <= ACM3) return kModemClass;
    return function >= NET1 && function <= NET11 ? kNetworkClass : kNoClass;
}

std::span<const Function> Composition::listed() const {
    return {functions.begin(), std::ranges::find(functions, kNone)};
}

void choose_composition() {
    g.composition = stored_composition();
    // The fallback is not checked against the platform, but its counts must still agree, or the
    // assertion below fails.
    if (g.composition == nullptr) g.composition = fall_back();
    const auto slots = map_slots(*g.composition);
    HSU_ASSERT(slots.has_value());
    g.slots = *slots;
}

bool waits_for_network_port() {
    const std::uint8_t id = hsu_conf_sel_get_cur_comp()->id;
    // These are ids, not stored values: 15 and 131 select them.
    return id == 6 || id == 65;
}

bool is_composition_24() { return hsu_conf_sel_get_cur_comp()->id == 24; }

std::uint32_t network_instances() {
    return hsu_conf_sel_get_cur_comp()->counts[kNetworkClass] - has(NET9) - has(NET10);
}

bool is_netx2_or_net9_slot(std::uint8_t slot) {
    return has_slot(NETX2, slot) || has_slot(NET9, slot);
}
bool is_net11_slot(std::uint8_t slot) { return has_slot(NET11, slot); }
bool has_trace_port() { return has(DBGSS); }

void mark_stack_started() { g.is_started = true; }
bool stack_is_started() { return g.is_started; }

void announce_ready(std::uint32_t core) {
    // Set before the calls, so that a listener registered from inside a callback is itself called
    // at once.
    g.is_ready = true;
    // Who registers meanwhile is called by the registration.
    for (const Listener& listener : std::array(g.listeners)) {
        if (listener.callback != nullptr && listener.core == core) listener.callback(core);
    }
}

}  // namespace hsu

using namespace hsu;

const Composition* hsu_conf_sel_get_cur_comp() {
    HSU_ASSERT(g.composition != nullptr);
    return g.composition;
}

std::uint8_t hsu_conf_sel_get_iface_slot(Function function) {
    const auto code = static_cast<std::size_t>(function);
    HSU_ASSERT(code != 0 && code < g.slots.size());
    HSU_ASSERT(g.slots[code] == kNoSlot || g.slots[code] < g.slots.size());
    return g.slots[code];
}

Function hsu_conf_sel_port_to_iface(std::uint16_t port) {
    const auto* row = std::ranges::find(kFunctions, port, &FunctionRow::port);
    // Port 0 marks functions without a port, so it is excluded; otherwise ACM3 would be found.
    return port != 0 && row != std::end(kFunctions) ? row->code : Function::kNone;
}

// Only the range is checked here, but `fall_back` asserts that the value selects a row.
void hsu_conf_sel_comp_utils_update_default_comp_nv_value(std::uint32_t value) {
    if (value > 254) {
        return HSU_LOG(kFailures, "%s, nv_value_greater_than_limit, nv_value %u", value);
    }
    g.default_value = static_cast<std::uint8_t>(value);
}

int hsu_conf_sel_register_ready_cb(void (*callback)(std::uint32_t core), std::uint32_t core) {
    // A null callback marks a free place. Places are not given back.
    auto* place = std::ranges::find(g.listeners, nullptr, &Listener::callback);
    if (place == g.listeners.end()) return 0;
    *place = {callback, core};
    if (g.is_ready && core == kPrimaryCore) callback(core);
    return 1;
}
