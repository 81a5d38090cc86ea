// The LwM2M agent for customer modules.
#pragma once

void m2mb_lwm2m_register();  // once, at start
