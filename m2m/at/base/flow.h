// The setting that &K and +IFC share.
#pragma once

#include <cstdint>

namespace at_base {

inline constexpr char kFlowParameter[] = "nKset";
inline constexpr std::uint8_t kFlowOff = 0;
inline constexpr std::uint8_t kFlowOn = 3;

}  // namespace at_base
