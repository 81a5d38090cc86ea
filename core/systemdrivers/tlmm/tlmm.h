// Device 0x2000020: what each pin is used for, its level, and who owns it.
//
// dxi_tlmm.h has the same as plain calls, requests.h for customer modules; boards.h lists the pins
// that are set up at the start.
#pragma once

#include "core/systemdrivers/dal/driver.h"
#include "core/systemdrivers/tlmm/dxi_tlmm.h"

inline constexpr std::uint32_t kTlmmId = 0x2000020;

// The configuration word. To drive and to read, only its pin matters.
constexpr std::uint32_t tlmm_word(const dxi_TLMM_Config& config) {
    return 0x20000000 | (config.function & 0xF) | (config.pin & 0x3FF) << 4 |
           (config.direction & 1) << 14 | (config.pull & 3) << 15 | (config.drive & 0xF) << 17;
}
constexpr dxi_TLMM_Config tlmm_config(std::uint32_t word) {
    return {word >> 4 & 0x3FF, word & 0xF, word >> 14 & 1, word >> 15 & 3, word >> 17 & 0xF};
}

// The upper byte of an id is the complement of its pin.
constexpr std::uint32_t tlmm_pin_of(std::uint16_t id) { return ~id >> 8 & 0xFF; }

// All answer 0, or -1 for a pin that does not exist and an id that is not the pin's. Not for
// interrupts.
struct TlmmInterface {
    DalDeviceInterface common;

    // For drivers whose pins the board has fixed: these do not ask who owns the pin. `enable` 0
    // puts the pin to rest instead, as an input that is pulled down.
    int (*configure)(DalDeviceHandle*, std::uint32_t word, std::uint32_t enable);
    int (*drive)(DalDeviceHandle*, std::uint32_t word, std::uint32_t high);
    int (*read)(DalDeviceHandle*, std::uint32_t word, std::uint32_t* level);

    // A pin has one owner at a time; the second gets -1 and the id 0. A name is one of the board's,
    // such as "blsp_uart_tx[1]". A released pin stays as it was configured.
    int (*get_pin_id)(DalDeviceHandle*, std::uint32_t pin, std::uint16_t* id);
    int (*get_named_id)(DalDeviceHandle*, const char* name, std::uint16_t* id);
    int (*release_id)(DalDeviceHandle*, std::uint16_t id, std::uint32_t pin);
    int (*configure_own)(DalDeviceHandle*, std::uint32_t word, std::uint32_t enable,
                         std::uint16_t id);
    int (*drive_own)(DalDeviceHandle*, std::uint32_t word, std::uint32_t high, std::uint16_t id);

    // Finds out which board this is and sets up its pins. `dxi_tlmm` calls it.
    int (*init_platform_io)(DalDeviceHandle*);
};

extern const DalDriverInfo tlmm_driver;

int dxi_tlmm();  // start-up row: 1 when the calls of dxi_tlmm.h are ready, else 0
bool dxi_tlmm_is_ready();
