/*
 * Runs a thread that turns sensor readings into levels and levels into requests to devices.
 * `start` brings up the managers, loads the rules and makes an `Instance` for each section that
 * can run; the thread evaluates them all once, then sleeps on `pending`. For each instance `arm`
 * sets a window around the present level; when the sensor leaves it, `window_left` sets the
 * instance's bit, and the thread reads again, moves the level, arms the next window and applies
 * the actions. The shared state is in `g`, whose instances `start` fills before the thread exists.
 */
#include "core/power/thermal/monitor.h"

#include <algorithm>
#include <cstdlib>
#include <span>
#include <utility>

#include "core/kernel/signals.h"
#include "core/kernel/start_thread.h"
#include "core/power/thermal/config.h"
#include "core/power/thermal/devices.h"
#include "core/power/thermal/sensors.h"

namespace thermal {
namespace {

constexpr const char* kHeldAtStart[] = {"vdd_restriction", "mx_min_request", "cx_min_request"};

// One for each known device that the section names. Its thresholds share the client, so the
// request of a new level replaces the former one.
struct Slot {
    const device_info* device;  // null: free
    DeviceClient* client;
    bool is_active;
};

// A section that runs. The thresholds below `level` are raised.
struct Instance {
    const setting_info* section;
    SensorClient* sensor;
    Slot slots[16];
    int level;
};

struct {
    Configuration root;
    // Not more than the 32 bits of `pending`, and never moved, because a callback finds its bit
    // from the element's address.
    Instance instances[32];
    std::size_t count;
    kron_signal_t pending;  // a bit for each instance
    DeviceClient* held[std::size(kHeldAtStart)];
    kron_thread_t thread;
    bool exits;
} g;

std::span<const Action> actions_of(const Threshold& threshold) {
    return std::span(threshold.actions).first(threshold.action_count);
}

Slot* slot_of(Instance& instance, std::string_view device) {
    for (Slot& slot : instance.slots) {
        if (slot.device != nullptr && slot.device->name == device) return &slot;
    }
    return nullptr;
}

// ---- Thresholds

bool triggers(const setting_info& section, int index, std::int32_t reading) {
    const std::int32_t trigger = section.thresholds[index].trigger;
    return section.descending ? reading <= trigger : reading >= trigger;
}

// A clear value on the wrong side of its threshold would raise and clear it without end.
std::int32_t clear_of(const setting_info& section, int index) {
    const Threshold& threshold = section.thresholds[index];
    // In 64 bits, as a step of 1 from the trigger may leave the range of 32. Ascending, trigger
    // 95000 with clear 96000 gives 94999; descending, 5000 with 4000 gives 5001.
    const std::int64_t trigger = threshold.trigger, clear = threshold.clear;
    return std::clamp<std::int64_t>(
        section.descending ? std::max(clear, trigger + 1) : std::min(clear, trigger - 1), INT32_MIN,
        INT32_MAX);
}

bool clears(const setting_info& section, int index, std::int32_t reading) {
    const std::int32_t clear = clear_of(section, index);
    return section.descending ? reading >= clear : reading <= clear;
}

// Raising is tried first and from the top, so a level can jump. With trigger/clear pairs
// 95000/93000, 97000/94000 and 99000/96000, a reading of 97500 takes level 0 to 2; 95000 then
// keeps 2, 94000 gives 1 and 93000 gives 0.
int level_at(const Instance& instance, std::int32_t reading) {
    const setting_info& section = *instance.section;
    for (int index = section.threshold_count - 1; index >= instance.level; --index) {
        if (triggers(section, index, reading)) return index + 1;
    }
    for (int index = 0; index < instance.level; ++index) {
        if (clears(section, index, reading)) return index;
    }
    return instance.level;
}

void window_left(SensorClient*, SensorEvent, std::int32_t, void* instance) {
    // Only marks the instance and leaves the reading and the actions to the thread. The fourth
    // instance sets bit 3, the value 8.
    kron_signal_set(&g.pending, 1u << (static_cast<Instance*>(instance) - g.instances));
}

void arm(Instance& instance) {
    const setting_info& section = *instance.section;
    ThresholdRequest request{{{}, {}, section.sampling_ms}, window_left, &instance};
    Window& window = request.window;
    // The next threshold to raise bounds one side, the clear value of the last one raised the
    // other: with pairs 95000/93000 and 97000/94000, level 1 ends at 97000 or 93000. At level 0
    // and at the highest level a side stays unset.
    if (instance.level < section.threshold_count) {
        window.high = section.thresholds[instance.level].trigger;
    }
    if (instance.level > 0) window.low = clear_of(section, instance.level - 1);
    // Descending thresholds trigger below and clear above, so the sides change places.
    if (section.descending) std::swap(window.high, window.low);
    sensors_manager_set_thresh_lvl(instance.sensor, &request);
}

// ---- Actions

void apply_level(Instance& instance, std::int32_t reading, bool is_raise) {
    // The level must be at least 1. Only the highest raised threshold acts: a jump from 0 to 2
    // skips the actions of the first, and after a fall from 3 to 2 a device that only the third
    // names keeps its request until `clear_all`.
    const setting_info& section = *instance.section;
    for (const Action& action : actions_of(section.thresholds[instance.level - 1])) {
        Slot* slot = slot_of(instance, action.device);
        if (slot == nullptr) {
            log(kError, "Unknown action %s", action.device);
            continue;
        }
        slot->is_active = true;
        if (slot->device->type == DeviceType::kDirect) {
            const Report report = {section.sensor, reading, instance.level, true};
            if (is_raise) devices_manager_set_direct_action(slot->client, report);
        } else if (slot->device->type != DeviceType::kNone) {
            device_clnt_request(slot->client, action.info);
        }
    }
}

void clear_all(Instance& instance, std::int32_t reading) {
    log(kInfo, "Clearing all alarms");
    for (Slot& slot : instance.slots) {
        if (!std::exchange(slot.is_active, false)) continue;
        const DeviceType type = slot.device->type;
        if (type == DeviceType::kLevel || type == DeviceType::kOperatingValue) {
            device_clnt_cancel_request(slot.client);
        } else {
            log(kDebug, "%s: No clearing of action %s", __func__, slot.device->name);
        }
    }
    // Tells one direct device, the first that the lowest threshold names, that the alarm is over.
    for (const Action& action : actions_of(instance.section->thresholds[0])) {
        const Slot* slot = slot_of(instance, action.device);
        if (slot == nullptr || slot->device->type != DeviceType::kDirect) continue;
        devices_manager_set_direct_action(slot->client,
                                          {instance.section->sensor, reading, 1, false});
        return;
    }
}

void evaluate(Instance& instance) {
    const setting_info& section = *instance.section;
    const auto reading = sensors_manager_read(instance.sensor);
    // Without a reading the level stays, and the window for it is set again.
    if (!reading) return arm(instance);
    const int degrees = *reading / 1000, tenths = std::abs(*reading % 1000) / 100;
    log(kDebug, "TM Id %s Sensor %s Reading %d.%d", section.desc, section.sensor, degrees, tenths);

    // `level_at` is worked out before the exchange, so it still sees the old level.
    const int before = std::exchange(instance.level, level_at(instance, *reading));
    const bool is_raise = instance.level > before;
    const auto [lower, higher] = std::minmax(before, instance.level);
    // Gives a line for each threshold crossed: a rise from 0 to 2 logs 2, then 1.
    for (int level = higher; level > lower; --level) {
        log(kInfo,
            is_raise ? "TM Id '%s' Sensor '%s' - alarm raised %d at %d.%d degC"
                     : "TM Id '%s' Sensor '%s' - alarm cleared %d at %d.%d degC",
            section.desc, section.sensor, level, degrees, tenths);
    }
    arm(instance);
    if (instance.level == before) return;
    instance.level > 0 ? apply_level(instance, *reading, is_raise) : clear_all(instance, *reading);
}

// ---- The start

void add_device(Instance& instance, const char* name) {
    if (slot_of(instance, name) != nullptr) return;
    Slot* slot = std::ranges::find(instance.slots, nullptr, &Slot::device);
    if (slot == std::end(instance.slots))
        return complain("%s: No room for device %s", __func__, name);
    // An unknown name gives null for both, so the slot stays free and `apply_level` logs the
    // action as unknown.
    slot->client = devices_manager_reg_clnt(name);
    slot->device = devices_manager_get_info(name);
}

void import(const setting_info& section) {
    if (section.algorithm != Algorithm::kMonitor || section.disabled) return;
    if (g.count == std::size(g.instances)) {
        return complain("%s: No room for section %s", __func__, section.desc);
    }
    SensorClient* sensor = sensors_manager_reg_clnt(section.sensor);
    if (sensor == nullptr)
        return log(kError, "%s: Can't create client for %s.\n", __func__, section.sensor);
    Instance& instance = g.instances[g.count++] = {&section, sensor, {}, 0};
    for (const Threshold& threshold :
         std::span(section.thresholds).first(section.threshold_count)) {
        for (const Action& action : actions_of(threshold)) add_device(instance, action.device);
    }
}

void hold_rails() {
    for (std::size_t i = 0; i < std::size(kHeldAtStart); ++i) {
        if (devices_manager_get_info(kHeldAtStart[i]) == nullptr) continue;
        g.held[i] = devices_manager_reg_clnt(kHeldAtStart[i]);
        device_clnt_request(g.held[i], 1);
    }
}

void let_rails_go() {
    for (DeviceClient*& client : g.held) {
        if (client != nullptr) devices_manager_dereg_clnt(std::exchange(client, nullptr));
    }
}

void evaluate_each(std::uint32_t bits) {
    for (std::size_t i = 0; i < g.count && !g.exits; ++i) {
        if ((bits >> i & 1) != 0) evaluate(g.instances[i]);
    }
}

void monitor(void*) {
    // With all bits set, each instance makes its requests and arms its window before the rails are
    // let go, so no request lapses in between. Afterwards only instances whose bit was set are
    // evaluated.
    evaluate_each(~0u);
    let_rails_go();
    while (!g.exits) evaluate_each(kron_signal_wait(&g.pending, ~0u, kSignalClear));
}

}  // namespace

void start() {
    create_logs();
    enable_logs(kStats);
    kron_signal_init(&g.pending);
    // The order matters: `hold_rails` finds only devices that were added, and the parser checks
    // the file's names against both managers.
    devices_manager_init();
    add_board_devices();
    hold_rails();
    sensors_manager_init();
    add_board_sensors();

    add_built_in_sections(g.root);
    load_configuration(g.root);
    for (const setting_info* each = g.root.sections; each != nullptr; each = each->next)
        import(*each);
    if (g.count == 0) log(kError, "Failed to setup at least one sensor for monitoring");
    if (g.count == 0 || start_thread(&g.thread, "thermMon", kPriority, kStackBytes, monitor) != 0) {
        // No thread runs that would do it, and the rails would stay held.
        let_rails_go();
    }
}

void stop() {
    // Set before the signal, or the woken thread could go back to waiting. The join must come
    // before the managers are released, as the thread uses their clients.
    g.exits = true;
    kron_signal_set(&g.pending, 1);
    if (g.thread != nullptr) kron_thread_join(g.thread, nullptr);
    sensors_manager_release();
    devices_manager_release();
}

}  // namespace thermal
