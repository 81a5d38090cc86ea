// The main task's part in the LwM2M agent.
#pragma once

#include <cstdint>

namespace m2m_main {

// Starts the task "lwm2m", and opens the handle whose events become lines for the host.
void start_agent();
// For each second of the loop, of which those after `kResumeSecond` may last longer: enables the
// agent once, if it has begun an update that succeeded.
inline constexpr std::uint32_t kResumeSecond = 15;
void resume_agent_after_update(std::uint32_t seconds);

}  // namespace m2m_main
