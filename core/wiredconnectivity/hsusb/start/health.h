// The diagnostic commands of USB.
#pragma once

void hsu_health_diag_register();
