// The network function of the USB device. Its Ethernet frames go to the modem, over channel 8 of
// the data multiplexer, or, in compositions 6 and 65, to the local IP stack. Its control messages
// go to whoever has the control stream of its port; that open also starts the frames.
//
//     driver.cpp    the entries for the serial framework
//     function.cpp  creation, enabling and disabling, and what the host is told
//     receive.cpp   frames from the host, in batches of eight buffers
//     transmit.cpp  frames to the host, five at a time and where they lie
//     control.cpp   encapsulated commands and their responses
//
// No call may come from an interrupt. Receive functions run in the adaptation task; all other
// callbacks under the giant lock.
#pragma once

#include <cstdint>

#include "platform/usb/usb.h"

// A control open needs stream mode 4, both bit rates 0x7FFE, a transmit queue, and a receive queue
// or function.
inline constexpr std::uint32_t kHsuEcmStreamMode = 4;
inline constexpr std::uint16_t kHsuEcmBitRate = 0x7FFE;

void hsu_al_ecm_register();  // its eleven ports, with the serial framework, at any time

// For the start. There is one instance.
cdc_client* hsu_al_ecm_init(std::uint32_t index, cdc_function* function,
                            cdc_attributes* attributes);

bool hsu_al_ecm_is_configured();

// For the local IP stack, at any time. A received frame is the stack's until it calls what it gets
// in `receive_done`. A packet given to `transmit` comes back through `release`, sent or not,
// perhaps within that call. Returns 1.
int hsu_al_ecm_usb_iNiche_cb_reg(void (*receive)(void* frame, std::uint32_t length),
                                 void (**receive_done)(void* frame),
                                 void (**transmit)(void* data, void* packet, std::uint32_t length),
                                 void (*release)(void* packet));

struct hsu_ecm_statistics {
    std::uint32_t empty_frames, received_bytes, read_batches, receive_errors;
    std::uint32_t sent_bytes, most_in_flight, dropped, transmit_errors, writes;
    std::uint32_t responses_queued, responses_deferred, response_errors, responses_discarded;
    std::uint32_t core_busy, notices_resent, commands_without_item;
};
const hsu_ecm_statistics& hsu_al_ecm_statistics();
