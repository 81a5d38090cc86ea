// The instructions that enter the monitor. Each gives the monitor's status.
#pragma once

#include "platform/secure/monitor/monitor.h"

// The result words come back in the first three registers.
inline int kron_smc_call(secure::Registers& registers) {
    int status;
    do {
        status = secure::monitor_call(registers);
    } while (status == secure::kInterrupted);
    return status;
}

inline int kron_smc_legacy_buffer(std::uint32_t physical) {
    return secure::legacy_buffer_call(physical);
}

inline int kron_smc_legacy_register(std::uint32_t id, std::uint32_t* out, std::uint32_t first,
                                    std::uint32_t second) {
    return secure::legacy_register_call(id, out, first, second);
}
