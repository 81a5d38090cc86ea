// Which processors have started.
#pragma once

void smsm_init();  // start-up row `smsm`: tells the modem that this one has

bool smsm_modem_has_started();
