// The rules: the built-in sections, extended and overridden by a text file.
#pragma once

#include <cstdint>

#include "core/power/thermal/common.h"

namespace thermal {

inline constexpr int kMostThresholds = 8;
inline constexpr int kMostActions = 8;
inline constexpr char kShutdown[] = "shutdown";  // an action of the file that has no device

enum class Algorithm { kMonitor = 0, kPid = 1, kSs = 2 };  // only the first is run

struct Action {
    const char* device = "";  // empty: unknown
    std::int32_t info = 0;
};

struct Threshold {
    std::int32_t trigger = 0, clear = 0;  // millidegrees
    Action actions[kMostActions];
    int action_count = 0;
};

// A section. It lives for ever, so the logs may name it.
struct setting_info {
    char desc[kNameLength + 1] = "";
    Algorithm algorithm = Algorithm::kMonitor;
    bool disabled = false;
    bool dynamic = false;  // from the file
    setting_info* next = nullptr;
    const char* sensor = "";
    std::int32_t sampling_ms = -1;

    // Of "monitor" sections.
    int threshold_count = 0;  // in use
    bool descending = false;
    Threshold thresholds[kMostThresholds];
    struct {
        int triggers, clears, actions, infos;
    } given = {};

    // Of the others.
    const char* device = "";
    std::int32_t set_point = 0, set_point_clr = 0;
    std::int32_t i_samples = 0, dev_units_per_calc = 0, time_constant = 0;
    float p_const = 0, i_const = 0, d_const = 0, err_weight = 0;
};

struct Configuration {
    std::int32_t sampling_ms = -1;  // for sections without their own
    bool debug = false;
    setting_info* sections = nullptr;

    setting_info* append(std::string_view name);  // null without memory
};

void add_built_in_sections(Configuration& root);  // fatal on a chip that they are not made for

// Null is the usual file. 0, `kNotRead`, or `kInvalid`: what stood before the fault is in force.
// The managers must know their sensors and devices.
int load_configuration(Configuration& root, const char* path = nullptr);

[[nodiscard]] bool parse(Configuration& root, std::string_view text);  // a step of the above

}  // namespace thermal
