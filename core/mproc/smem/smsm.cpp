/*
 * Sets the start bit in this processor's word and reads the modem's.
 */
#include "core/mproc/smem/smsm.h"

#include "core/mproc/smem/smp2p.h"

void smsm_init() { smp2p_write(smem::kStartState, smem::kStarted, smem::kStarted, 0); }

bool smsm_modem_has_started() { return (smp2p_read(smem::kStartState) & smem::kStarted) != 0; }
