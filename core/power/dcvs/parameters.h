// One item file each: /nv/item_files/apps_dcvs/CoreCpu/SECTION/GROUP/NAME.uint or .txt. The section
// "Core0" holds over "CoreAll", and that over "Default".
#pragma once

#include <cstdint>

namespace dcvs {

enum class Algorithm { kDisabled, kClassic, kFixed };

inline constexpr std::uint32_t kDefaultLogBytes = 16384;

struct Parameters {
    Algorithm algorithm = Algorithm::kDisabled;
    std::uint32_t log_bytes = kDefaultLogBytes;
    std::uint32_t avs_enable = 0;
    std::uint32_t period_ms = 50;
    std::uint32_t samples_to_raise = 1;
    std::uint32_t samples_to_lower = 1;
    std::uint32_t fixed_mips = 128;
    std::uint32_t monitor_period_ms = 50;
    std::uint32_t monitor_auto_enable = 1;
    std::uint32_t monitor_log_bytes = kDefaultLogBytes;  // 0: no monitor
};

// Writes the files that are missing first. A value that would stop the start gives the default.
Parameters load_parameters();

}  // namespace dcvs
