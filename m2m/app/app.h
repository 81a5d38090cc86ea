// The module layer's main task: starts its services, the AT commands, the customers'
// applications and the LwM2M agent, and then counts seconds.
#pragma once

void m2m_app();  // start-up row `m2m_app`
