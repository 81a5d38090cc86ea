// The services that this firmware offers to other processors.
#pragma once

// Before the start-up groups run; the row `pcx_fw_service` starts them.
void pcx_services_install();
