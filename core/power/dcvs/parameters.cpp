#include "core/power/dcvs/parameters.h"

#include <cstdio>
#include <optional>
#include <string_view>

#include "core/storage/efs/efs.h"
#include "platform/bytes/bytes.h"

namespace dcvs {
namespace {

constexpr Parameters kDefaults;
constexpr std::uint32_t kMostLogBytes = 256 * 1024;  // more would starve the rest of the start
constexpr std::uint32_t kMostSamples = 16;           // that the history word holds
constexpr std::size_t kComparedLetters = 5;
constexpr std::size_t kWrittenLetters = 6;

constexpr const char* kSections[] = {"Core0", "CoreAll", "Default"};

struct Number {
    const char* name;
    std::uint32_t Parameters::*value;
    std::uint32_t least, most;
    bool is_in_core_all;
};
constexpr Number kNumbers[] = {
    {"Startup/LogSize.uint", &Parameters::log_bytes, 0, kMostLogBytes, true},
    {"Startup/AVSEnable.uint", &Parameters::avs_enable, 0, UINT32_MAX, true},
    {"Classic/SamplePeriod.uint", &Parameters::period_ms, 1, UINT32_MAX, true},
    {"Classic/SamplesToRaise.uint", &Parameters::samples_to_raise, 1, kMostSamples, true},
    {"Classic/SamplesToLower.uint", &Parameters::samples_to_lower, 1, kMostSamples, true},
    {"Fixed/MIPS.uint", &Parameters::fixed_mips, 0, UINT32_MAX, false},
    {"Monitor/SamplePeriod.uint", &Parameters::monitor_period_ms, 1, UINT32_MAX, false},
    {"Monitor/AutoEnable.uint", &Parameters::monitor_auto_enable, 0, UINT32_MAX, false},
    {"Monitor/LogSize.uint", &Parameters::monitor_log_bytes, 0, kMostLogBytes, false},
};
constexpr char kAlgorithmFile[] = "Startup/Algorithm.txt";

struct Path {
    Path(const char* section, const char* name) {
        std::snprintf(text, sizeof text, "/nv/item_files/apps_dcvs/CoreCpu/%s/%s", section, name);
    }
    char text[96];
};

void put(const Path& path, const void* data, std::int32_t size) {
    efs_put(path.text, data, size, kEfsWrite | kEfsCreate | kEfsDirectories, 0777);
}

std::optional<std::uint32_t> read_number(const Path& path) {
    std::uint8_t bytes[4];
    if (efs_get(path.text, bytes, sizeof bytes) != sizeof bytes) return {};
    return ByteReader(bytes, sizeof bytes).le32();
}

std::optional<Algorithm> read_algorithm(const Path& path) {
    const int file = efs_open(path.text, 0);
    if (file < 0) return {};
    char letters[kComparedLetters];
    const int count = efs_read(file, letters, sizeof letters);
    efs_close(file);
    if (count <= 0) return {};
    const auto is = [&](std::string_view name) {
        return name.substr(0, kComparedLetters) == std::string_view(letters, count);
    };
    if (is("Classic")) return Algorithm::kClassic;
    return is("Fixed") ? Algorithm::kFixed : Algorithm::kDisabled;
}

void write_missing(const char* section, bool all_groups) {
    const Path algorithm(section, kAlgorithmFile);
    if (!read_algorithm(algorithm)) put(algorithm, "Disabled", kWrittenLetters);
    for (const Number& number : kNumbers) {
        const Path path(section, number.name);
        if ((!all_groups && !number.is_in_core_all) || read_number(path)) continue;
        std::uint8_t bytes[4];
        ByteWriter(bytes, sizeof bytes).le32(kDefaults.*number.value);
        put(path, bytes, sizeof bytes);
    }
}

template <typename Value>
std::optional<Value> first_of_sections(const char* name, std::optional<Value> read(const Path&)) {
    for (const char* section : kSections) {
        if (const auto value = read(Path(section, name))) return value;
    }
    return {};
}

}  // namespace

Parameters load_parameters() {
    write_missing("CoreAll", false);
    write_missing("Default", true);

    Parameters parameters;
    parameters.algorithm =
        first_of_sections(kAlgorithmFile, read_algorithm).value_or(kDefaults.algorithm);
    for (const Number& number : kNumbers) {
        const auto value = first_of_sections(number.name, read_number);
        if (value && *value >= number.least && *value <= number.most) {
            parameters.*number.value = *value;
        }
    }
    return parameters;
}

}  // namespace dcvs
