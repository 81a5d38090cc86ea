/*
 * Builds the list of rules in two steps and makes it ready to run. The built-in sections are
 * appended first, so that `parse` finds them by name and changes them in place; sections new in
 * the file go to the end of the same list. `finish` then derives how many thresholds count, their
 * order and the sampling period. If the file can't be read `finish` is not run, so the built-in
 * sections must be complete as they are added.
 */
#include "core/power/thermal/config.h"

#include <algorithm>
#include <new>
#include <span>

#include "core/debugtools/err.h"
#include "core/memory/heap.h"
#include "core/storage/efs/efs.h"

namespace thermal {
namespace {

constexpr char kFile[] = "/nv/item_files/thermal-engine/thermal-engine.conf";
constexpr std::int32_t kDefaultSamplingMs = 5000;
constexpr std::uint32_t kTargetOfBuiltIns = 6;

struct BuiltIn {
    const char *name, *sensor;
    std::int32_t sampling_ms;
    bool descending;
    std::int32_t trigger, clear;
    Action action;
};
constexpr BuiltIn kBuiltIns[] = {
    {"VDD_RSTR_MONITOR-TSENS0",
     "tsens_tz_sensor0",
     1000,
     true,
     5000,
     10000,
     {"vdd_restriction", 1}},
    {"VDD_RSTR_MONITOR-TSENS2",
     "tsens_tz_sensor2",
     1000,
     true,
     5000,
     10000,
     {"vdd_restriction", 1}},
    {"CPU-MONITOR0", "tsens_tz_sensor4", 100, false, 95000, 93000, {"cpu", 1190400}},
    {"CPU-MONITOR1", "tsens_tz_sensor4", 100, false, 97000, 94000, {"cpu", 1094400}},
    {"CPU-MONITOR2", "tsens_tz_sensor4", 100, false, 99000, 96000, {"cpu", 800000}},
};

// No section points into this after parsing: names are copied into the section, and sensors and
// devices are named by their managers' strings.
char text[2047];

// The section's own period comes first, then the file's global one, then 5000 ms; -1 marks a
// period that was not given.
void choose_sampling(const Configuration& root, setting_info& section) {
    if (section.sampling_ms > 0) return;
    const bool is_configured = root.sampling_ms > 0;
    section.sampling_ms = is_configured ? root.sampling_ms : kDefaultSamplingMs;
    log(kDebug,
        is_configured ? "Using configured default sampling period %dms for section[%s] sensor[%s]"
                      : "Using default sampling period  %dms for section[%s] sensor[%s]\n",
        section.sampling_ms, section.desc, section.sensor);
}

void finish(const Configuration& root, setting_info& section) {
    const auto& given = section.given;
    if (given.triggers == 0) section.disabled = true;
    // A threshold counts only with a value from each of the four lists: 3 triggers, 3 clears, 2
    // actions and 3 infos give 2.
    section.threshold_count = std::min({given.triggers, given.clears, given.actions, given.infos});
    const auto used = std::span(section.thresholds).first(section.threshold_count);
    // The monitor takes a level as a count of thresholds from the mildest on, so they must stand
    // in that order. Whole thresholds move, each with its clear value and actions.
    std::ranges::stable_sort(used, [&](const Threshold& a, const Threshold& b) {
        return section.descending ? a.trigger > b.trigger : a.trigger < b.trigger;
    });
    choose_sampling(root, section);

    log(kDebug, "Desc '%s' Sensor '%s' config:  sampling %d", section.desc, section.sensor,
        section.sampling_ms);
    for (Threshold& threshold : used) {
        const auto actions = std::span(threshold.actions).first(threshold.action_count);
        // Puts "shutdown" behind the other actions, which keep their order: a+shutdown+b becomes
        // a, b, shutdown.
        std::ranges::stable_partition(
            actions, [](const Action& each) { return std::string_view(each.device) != kShutdown; });
        for (const Action& action : actions) {
            log(kDebug, " %d %d %s %d", threshold.trigger, threshold.clear,
                *action.device != '\0' ? action.device : "unknown", action.info);
        }
    }
}

}  // namespace

setting_info* Configuration::append(std::string_view name) {
    void* block = heap::malloc(sizeof(setting_info));
    if (block == nullptr) {
        log(kError, "Failed to alloc tm struct setting_info");
        return nullptr;
    }
    setting_info** end = &sections;
    while (*end != nullptr) end = &(*end)->next;
    *end = new (block) setting_info;
    // At most 32 characters go into 33 zeros, so the end mark stays.
    name.copy((*end)->desc, kNameLength);
    return *end;
}

void add_built_in_sections(Configuration& root) {
    if (const std::uint32_t target = target_id(); target != kTargetOfBuiltIns) {
        log(kError, "%s: ERROR Uknown device", __func__);
        ERR_FATAL("thermal_config.c", __LINE__, target, 0, 0);
    }
    for (const BuiltIn& rule : kBuiltIns) {
        setting_info* section = root.append(rule.name);
        if (section == nullptr) return;
        section->sensor = rule.sensor;
        section->sampling_ms = rule.sampling_ms;
        section->descending = rule.descending;
        section->thresholds[0] = {rule.trigger, rule.clear, {rule.action}, 1};
        section->threshold_count = 1;
        // One of each, so that a file that changes only the triggers still finds the other lists
        // counted in `finish`.
        section->given = {1, 1, 1, 1};
    }
}

int load_configuration(Configuration& root, const char* path) {
    if (path == nullptr) path = kFile;
    efs_stat_buf status;
    // Kept apart from the other failures: an absent file is noted in the info log only, one that
    // is too large or can't be read in the host log too.
    const bool exists = efs_stat(path, &status) == 0;
    if (!exists || status.size > sizeof text || efs_get(path, text, status.size) < 0) {
        log(kInfo, "Unable to open config file '%s'", path);
        if (exists) log_line("thermal: %s is no file of at most %zu bytes", path, sizeof text);
        return kNotRead;
    }
    log(kDebug, "Config file read (%d bytes)", status.size);
    const bool parsed = parse(root, {text, status.size});
    if (!parsed) complain("Failed to parse config file '%s'", path);
    // Done after a fault as well, since the sections read before it need their counts and order.
    for (setting_info* section = root.sections; section != nullptr; section = section->next) {
        if (section->algorithm == Algorithm::kMonitor) finish(root, *section);
    }
    return parsed ? 0 : kInvalid;
}

}  // namespace thermal
