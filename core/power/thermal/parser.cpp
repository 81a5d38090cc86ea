// The configuration file: keys with the rest of their line, in sections that begin with "[name]".
#include <algorithm>
#include <charconv>
#include <optional>

#include "core/power/thermal/config.h"
#include "core/power/thermal/devices.h"
#include "core/power/thermal/sensors.h"

namespace thermal {
namespace {

using Text = std::string_view;

constexpr Text kBlanks = " \t\r\n";
// Applies to periods from the file only; the 100 ms of some built-in sections is below it.
constexpr std::int32_t kLeastSamplingMs = 250;
constexpr std::int32_t kDefaultWindow = 11;

// Takes what stands before the first of `ends`, which stays.
Text take_until(Text& text, Text ends) {
    // If none of `ends` occurs, `find_first_of` gives npos and the whole rest is taken.
    const Text taken = text.substr(0, text.find_first_of(ends));
    text.remove_prefix(taken.size());
    return taken;
}

// Empty at the end.
Text take_word(Text& text, Text separators = kBlanks) {
    // With nothing but separators left, npos is cut to the size, as `remove_prefix` must not go
    // past the end.
    text.remove_prefix(std::min(text.find_first_not_of(separators), text.size()));
    return take_until(text, separators);
}

template <typename Number = std::int32_t>
std::optional<Number> take_number(Text& text, Text separators = kBlanks) {
    // The word is used up even when it is no number, so a list stays in step. Only its beginning
    // has to be one: "95000x" gives 95000, while "x" or a number out of range gives nothing.
    const Text word = take_word(text, separators);
    Number number;
    const auto result = std::from_chars(word.data(), word.data() + word.size(), number);
    if (result.ec != std::errc()) return {};
    return number;
}

template <typename... Arguments>
bool refuse(const char* format, Arguments... arguments) {
    complain(format, arguments...);
    return false;
}

// These give the name that lives on, or null.
const char* known_sensor(Text name) {
    // Starts as nulls, because the search below passes over entries that the list left unfilled.
    const char* names[16] = {};
    sensors_manager_get_list(names);
    const auto found =
        std::ranges::find_if(names, [&](auto* each) { return each && name == each; });
    return found != std::end(names) ? *found : nullptr;
}

const char* known_device(Text name) {
    const device_info* devices[16] = {};
    devices_manager_get_list(devices);
    for (const device_info* device : devices) {
        if (device != nullptr && name == device->name) return device->name;
    }
    return nullptr;
}

// ---- The values of keys. False is a fault, which ends the file.

bool read_period(std::int32_t& period_ms, Text values) {
    // A missing, unreadable or too small period becomes 250 and is no fault.
    period_ms = take_number(values).value_or(0);
    if (period_ms < kLeastSamplingMs) {
        period_ms = kLeastSamplingMs;
        log(kInfo, "Sampling time specified too low, using %d ms", period_ms);
    }
    return true;
}

bool read_sampling(setting_info& section, Text values) {
    return read_period(section.sampling_ms, values);
}

// Writes one field of the thresholds in turn, up to the first word that is no number or the eighth
// value: "95000 97000 x 99000" changes two thresholds and gives 2.
int read_temperatures(setting_info& section, std::int32_t Threshold::*field, Text values) {
    int count = 0;
    for (; count < kMostThresholds; ++count) {
        const auto number = take_number(values);
        if (!number) break;
        section.thresholds[count].*field = *number;
    }
    return count;
}

// A key without values leaves what the section had, so that no fault disarms a built-in one.
bool counted(int& given, int count) {
    if (count != 0) given = count;
    return count != 0;
}

bool read_triggers(setting_info& section, Text values) {
    return counted(section.given.triggers, read_temperatures(section, &Threshold::trigger, values));
}

bool read_clears(setting_info& section, Text values) {
    return counted(section.given.clears, read_temperatures(section, &Threshold::clear, values));
}

const char* action_named(Text name) {
    if (name == kShutdown) return kShutdown;
    if (const char* device = known_device(name)) return device;
    complain("Unknown action '%s'", kept(name));
    // This is no fault: the empty name keeps the action's place, so that the numbers of
    // `action_info` still fit the others.
    return "";
}

// Blanks part the levels, and "+" parts the actions of one level: "cpu+vdd_restriction cpu" gives
// the first level two actions and the second level one.
bool read_actions(setting_info& section, Text values) {
    int level = 0;
    for (Text group; level < kMostThresholds && !(group = take_word(values)).empty(); ++level) {
        Threshold& threshold = section.thresholds[level];
        // A reference into the threshold: the count restarts at 0, so the new list replaces that
        // of a built-in section.
        int& count = threshold.action_count = 0;
        for (Text name; count < kMostActions && !(name = take_word(group, "+")).empty(); ++count) {
            const char* device = threshold.actions[count].device = action_named(name);
            log(kDebug, "Threshold %d Action[%d] : %s", level, count, device);
        }
    }
    return counted(section.given.actions, level);
}

bool read_infos(setting_info& section, Text values) {
    int level = 0;
    for (Text group; level < kMostThresholds && !(group = take_word(values)).empty(); ++level) {
        // Goes through all eight whatever `action_count` is, so `action_info` may come before
        // `actions`. Those without a number get 0: "1+x" gives 1, then zeros.
        for (Action& action : section.thresholds[level].actions) {
            action.info = take_number(group, "+").value_or(0);
        }
    }
    return counted(section.given.infos, level);
}

bool read_disable(setting_info& section, Text values) {
    // Any readable number will do; its value is not used.
    if (!take_number(values)) return false;
    section.disabled = true;
    return true;
}

bool read_sensor(setting_info& section, Text values) {
    const Text name = take_word(values);
    const char* sensor = known_sensor(name);
    if (sensor == nullptr) return refuse("%s: Unknown sensor %s", __func__, kept(name));
    section.sensor = sensor;
    return true;
}

// The key alone is enough, and no key sets the section back to ascending.
bool read_descending(setting_info& section, Text) {
    log(kDebug, "Descending threshold triggers");
    section.descending = true;
    return true;
}

bool read_device(setting_info& section, Text values) {
    const char* device = known_device(take_word(values));
    if (device != nullptr) section.device = device;
    return device != nullptr;
}

// The field is a template argument, so that each instance is a plain function that fits
// `Key::read`.
template <std::int32_t setting_info::*Field>
bool read_integer(setting_info& section, Text values) {
    const auto number = take_number(values);
    if (number) section.*Field = *number;
    return number.has_value();
}

template <float setting_info::*Field>
bool read_real(setting_info& section, Text values) {
    // Unlike in `read_integer`, an unreadable number is no fault and gives 0.
    section.*Field = take_number<float>(values).value_or(0);
    log(kDebug, "%s: %f", section.desc, double{section.*Field});
    return true;
}

bool read_window(setting_info& section, Text values) {
    section.i_samples = take_number(values).value_or(0);
    if (section.i_samples <= 0) {
        section.i_samples = kDefaultWindow;
        log(kInfo, "Sampling window invalid, using %d", kDefaultWindow);
    }
    return true;
}

bool read_time_constant(setting_info& section, Text values) {
    if (!read_integer<&setting_info::time_constant>(section, values)) return false;
    // This only complains; the negative value stays in the section and reading goes on.
    if (section.time_constant < 0) complain("Invalid TC specified %d ms", section.time_constant);
    return true;
}

// `read_key` shifts by the value of `Algorithm`, so both must keep the same order: `kPid` is 1
// there, and 1 << 1 is 2 here.
enum : unsigned { kMonitor = 1, kPid = 2, kSs = 4, kAll = 7 };  // a bit for each `Algorithm`

struct Key {
    Text name;
    unsigned algorithms;
    bool (*read)(setting_info& section, Text values);
    // Empty for readers that never give false.
    const char* complaint = "";
};
// A key that does not suit the section's algorithm counts as unknown, so "p_const" in a monitor
// section is passed over with a complaint.
constexpr Key kKeys[] = {
    {"sampling", kAll, read_sampling},
    {"disable", kAll, read_disable, "Invalid disable value"},
    {"sensor", kAll, read_sensor, "Invalid sensor"},
    {"thresholds", kMonitor, read_triggers, "Invalid thresholds"},
    {"thresholds_clr", kMonitor, read_clears, "Invalid thresholds_clr"},
    {"actions", kMonitor, read_actions, "Invalid actions"},
    {"action_info", kMonitor, read_infos, "Invalid action info"},
    {"descending", kMonitor, read_descending},
    {"device", kPid | kSs, read_device, "Invalid device"},
    {"set_point", kPid | kSs, read_integer<&setting_info::set_point>, "Invalid set_point value"},
    {"set_point_clr", kPid | kSs, read_integer<&setting_info::set_point_clr>,
     "Invalid set_point_clr value"},
    {"p_const", kPid, read_real<&setting_info::p_const>},
    {"i_const", kPid, read_real<&setting_info::i_const>},
    {"d_const", kPid, read_real<&setting_info::d_const>},
    {"err_weight", kPid, read_real<&setting_info::err_weight>},
    {"i_samples", kPid, read_window},
    {"dev_units_per_calc", kPid, read_integer<&setting_info::dev_units_per_calc>,
     "Invalid units per C value"},
    {"time_constant", kSs, read_time_constant, "Invalid Time Constant value"},
};

// ---- Lines and sections

bool ignore(Text key) {
    complain("Ignoring unknown field '%s'", kept(key));
    return true;
}

template <typename Read>
bool read_lines(Text body, Read read) {
    // Empty lines vanish here, since `take_word` skips line ends as well as blanks.
    for (Text key; !(key = take_word(body)).empty();) {
        // The text may not end right after a key: "descending" as the last line needs its line
        // end, whereas "sampling 500" does not.
        if (body.empty()) return refuse("Error in file");
        // The values stop at the line end, which keeps a list from running on into the next key.
        if (!read(key, take_until(body, "\r\n"))) return false;
    }
    return true;
}

bool read_global_key(Configuration& root, Text key, Text values) {
    if (key == "sampling") return read_period(root.sampling_ms, values);
    if (key != "debug") return ignore(key);
    log(kInfo, "Debug output enabled from config");
    root.debug = true;
    return true;
}

bool read_algorithm(setting_info& section, Text key, Text values) {
    static constexpr Text kNames[] = {"monitor", "pid", "ss"};
    // The algorithm decides which keys `read_key` accepts, so it has to be known before them.
    if (key != "algo_type")
        return refuse("%s: algo_type field not first field in section", __func__);
    const Text name = take_word(values);
    const auto found = std::ranges::find(kNames, name);
    if (found == std::end(kNames)) {
        complain("Unknown algo '%s'", kept(name));
        return refuse("%s: Uknown algo type for section %s", __func__, section.desc);
    }
    log(kDebug, "Algo Type '%s'", found->data());
    // Relies on `kNames` having the order of `Algorithm`: "pid" stands at 1, which is `kPid`.
    section.algorithm = static_cast<Algorithm>(found - kNames);
    return true;
}

bool read_key(setting_info& section, Text name, Text values) {
    for (const Key& key : kKeys) {
        if (key.name != name || (key.algorithms >> int(section.algorithm) & 1) == 0) continue;
        return key.read(section, values) || refuse(key.complaint);
    }
    return ignore(name);
}

setting_info* section_named(Configuration& root, Text name) {
    for (setting_info* section = root.sections; section != nullptr; section = section->next) {
        // Cut as `append` cuts it, so that a name longer than 32 characters finds its section
        // again.
        if (name.substr(0, kNameLength) != section->desc) continue;
        log(kDebug, "Found section '%s'", section->desc);
        return section;
    }
    setting_info* section = root.append(name);
    if (section == nullptr) return nullptr;
    log(kDebug, "Create section '%s'", section->desc);
    // Makes `read_section` ask for "algo_type" first; a built-in section already has its
    // algorithm.
    section->dynamic = true;
    return section;
}

bool read_section(setting_info& section, Text body) {
    // Starts anew with each body, so a section of the file that is opened twice needs "algo_type"
    // both times.
    bool needs_algorithm = section.dynamic;
    return read_lines(body, [&](Text key, Text values) {
        if (!needs_algorithm) return read_key(section, key, values);
        needs_algorithm = false;
        return read_algorithm(section, key, values);
    });
}

}  // namespace

bool parse(Configuration& root, Text text) {
    text = text.substr(0, text.find('\0'));
    const auto global = [&](Text key, Text values) { return read_global_key(root, key, values); };
    if (!read_lines(take_until(text, "["), global)) return false;
    // The text begins with "[" on each pass. The name runs up to "]", and the body from there to
    // the next "[", even one in the middle of a line. What was read before a fault stays in
    // `root`.
    while (!text.empty()) {
        const Text name = take_until(text, "]").substr(1);
        if (text.empty()) return refuse("Error in file");
        setting_info* section = section_named(root, name);
        if (section == nullptr || !read_section(*section, take_until(text, "[").substr(1)))
            return false;
    }
    return true;
}

}  // namespace thermal
