// The diagnostic service's link to the modem's (platform/modem/idl/diag.h). For the diagnostic
// task; its tests are in core/services/diag/task/modem_test.cpp.
//
//     control.cpp  the control channel: what the modem announces, and the queue of what it is sent
//     masks.cpp    the three kinds of masks as messages
//     frames.cpp   requests to the modem, and the task that brings its frames to the host
#pragma once

#include <cstdint>

void diag_fwd_init();  // after the host's port is set up; starts the task
// A channel that is open stays so, and one that the modem does not have stays closed.
void diag_fwd_open();
void diag_fwd_close();  // control and command

void diagcomm_ctrl_rx();  // the control channel has data, or its far end came or went
// The internal signals of that channel (diag_signals.h).
void diagcomm_ctrl_send_feature_mask();
void diagcomm_ctrl_flow_opened();
void diagcomm_ctrl_send_state();
void diagcomm_ctrl_send_masks();

// From any thread: the modem soon gets the masks of these kinds (`diag_mask_kind`); or all of them
// and then the preset in use.
void diagcomm_io_mask_update(std::uint8_t kinds);
void diagcomm_ctrl_announce_preset();
