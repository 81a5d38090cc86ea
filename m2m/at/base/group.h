// What plain groups share.
#pragma once

#include "m2m/at/task/atptask.h"

namespace at_base {

// With a task of its own. Without one, the command stays the modem's.
void start_group(M2MB_ATP_T* parser, const char* name, atptask_command command);

// The command that runs; null: there is none.
const M2MB_ATP_PARAM_T* input_of(M2MB_ATP_T* parser, std::uint16_t instance);

void finish(M2MB_ATP_T* parser, std::uint16_t instance, bool success);  // or "not supported"

inline constexpr char kFlowParameter[] = "nKset";
inline constexpr std::uint8_t kFlowOff = 0;
inline constexpr std::uint8_t kFlowOn = 3;

}  // namespace at_base
