// The SPI master service for customer modules and the module layer.
//
// Every call answers 0, or -1: no such bus, a bad handle or argument, a bus without power.
#pragma once

#include <cstdint>

#include "core/kernel/dxi/dxi.h"

using dxi_spim_handle = std::uint32_t;  // never 0 or -1

// How a transfer is made. The numbered settings choose modes that this board's buses have not.
struct dxi_spim_config {
    std::uint32_t setting_1;
    std::uint32_t setting_2;
    std::uint8_t setting_4;
    std::uint8_t setting_5;
    std::uint8_t chip_select;
    std::uint32_t frequency;  // Hz
    std::uint8_t setting_6;
    std::uint8_t setting_7;
    std::uint32_t setting_3;
    std::uint8_t setting_8;
};
static_assert(sizeof(dxi_spim_config) == 28);

struct dxi_spim_descriptor {
    const void* send;  // null: zeros go out
    void* receive;     // null: what comes in is dropped
    std::uint32_t length;
};
static_assert(sizeof(dxi_spim_descriptor) == 12);

// Runs in a task of the driver's.
using dxi_spim_callback = void (*)(std::uint32_t status, void* context);

// Buses 1 to 24. A bus may be opened several times and gives the same handle.
int dxi_SPIM_Open(std::uint32_t bus, dxi_spim_handle* out);
int dxi_SPIM_Power_On(dxi_spim_handle handle);  // counted: as many offs switch the power off
int dxi_SPIM_Power_Off(dxi_spim_handle handle);

// Transfers the descriptors one after the other. The data is there on return; a callback, if given,
// is called once afterwards.
int dxi_SPIM_Full_Duplex(dxi_spim_handle handle, const dxi_spim_config* config,
                         const dxi_spim_descriptor* descriptors, std::uint32_t count,
                         dxi_spim_callback done, void* context);

// ---- Requests of customer modules; the arguments are those of the calls.

enum : std::uint32_t {
    kDxiSpiOpen = dxi::kSpiIds.first,
    kDxiSpiPowerOn,
    kDxiSpiPowerOff,
    kDxiSpiFullDuplex,
};
extern const kron_dxi_handler dxi_spi_request;
