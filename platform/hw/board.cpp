/*
 * Builds the register map by running each device group's claim function in turn.
 */
#include "platform/hw/board.h"

namespace hw {

void claim_board() {
    claim_chip();
    claim_download();
    claim_boot();
    claim_timer();
    claim_watchdog();
    claim_buses();
    claim_clocks();
    claim_pins();
    claim_sensors();
    claim_usb();
}

}  // namespace hw
