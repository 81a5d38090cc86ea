// The module layer's main task: starts its services, the AT commands and the customers'
// applications, and then only counts seconds.
#pragma once

void m2m_app();  // start-up row `m2m_app`
