// The serial functions of the USB device, as ports of the serial framework.
//
//     driver.cpp    the entries below, and which instance serves which port
//     port.h        one instance: port.cpp opens and closes, receive.cpp and transmit.cpp move data
//     acm.h         what the two modem ports have besides: lines, line coding, the escape
//     obex.h        what the others have: a DTR that follows the function, and the trace's BAM mode
//
// No call may come from an interrupt. Close, transmit and flush are fatal on a port that is not
// open. Receive functions run in the adaptation task; the other callbacks under the giant lock,
// where they must not wait for the port.
#pragma once

#include <cstdint>

#include "core/buses/sio/sio.h"
#include "platform/usb/usb.h"

void hsu_al_ser_register();  // with the serial framework, at any time

enum hsu_al_ser_open_result : int {
    kHsuOpened = 0,
    kHsuOpenFailed = 1,
    kHsuNoModemPort = 2,  // the composition has none, or it is open
    kHsuNotStarted = 3,
};
// DIAG, SER4, DCI and DBGSS receive into the pool of the open parameters; SER3 does if it has one.
int hsu_al_ser_open(sio_open_type* record);

// With a callback, what waits is sent first. Without, it is dropped and the call waits.
void hsu_al_ser_close(sio_port_id port, sio_done_callback done);
void hsu_al_ser_transmit(sio_port_id port, dsm_item_type* chain);
void hsu_al_ser_flush_tx(sio_port_id port, sio_done_callback done);  // drops the rest after 200 ms
int hsu_al_ser_ioctl(sio_port_id port, std::uint32_t command, void* parameter);

// The function is enabled and, on a modem port, DTR is on.
bool hsu_al_ser_has_host(sio_port_id port);

// Commands besides those of core/buses/sio/commands.h; all but the second for modem ports only.
enum hsu_al_ser_command : std::uint32_t {
    kHsuAcceptedByModem = 16,  // without effect, as the next
    kHsuAccepted = 20,
    kHsuEscapeNotify = 17,    // sio_line_callback; in raw-data mode
    kHsuReceiveSizeGet = 25,  // std::uint32_t, as the next three
    kHsuReceiveSizeSet = 26,
    kHsuWordGet = 27,  // the user's own
    kHsuWordSet = 28,
};

enum hsu_al_ser_stream_mode : std::uint32_t {
    kHsuCommandMode = 0,
    kHsuRawDataMode = 1,  // "+++" between two silences is reported
    kHsuSecondPoolMode = 3,
};

// ---- For the start

void hsu_al_ser_init();
cdc_client* hsu_al_ser_acm_initialise(std::uint32_t index, cdc_function* function,
                                      cdc_attributes* attributes);
cdc_client* hsu_al_ser_obex_initialise(std::uint32_t index, cdc_function* function,
                                       cdc_attributes* attributes);
