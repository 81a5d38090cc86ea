// Between the sources of this component.
#pragma once

#include "m2m/m2mb/modem/handles.h"
#include "m2m/m2mb/sim/sim.h"

struct M2MB_SIM_T : m2mb::ModemHandle<M2MB_SIM_CALLBACK> {
    M2MB_SIM_APDU_T command;
    std::uint32_t watchdog;
};

namespace sim {

M2MB_SIM_T* current();  // null: there is none

// False: the context has been released.
bool tell(M2MB_SIM_T* context, M2MB_SIM_EVENT event, std::uint16_t size = 0,
          const void* record = nullptr);

// Ends a crypto request that waits for this context.
void abandon_crypto(const M2MB_SIM_T* context);

}  // namespace sim
