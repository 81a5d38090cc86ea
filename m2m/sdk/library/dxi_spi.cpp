// The platform's SPI service.
#include "core/buses/spi/dxi_spi.h"
#include "m2m/sdk/library/module.h"

int dxi_SPIM_Open(std::uint32_t bus, dxi_spim_handle* out) {
    return module::request(kDxiSpiOpen, bus, out);
}

int dxi_SPIM_Power_On(dxi_spim_handle handle) { return module::request(kDxiSpiPowerOn, handle); }

int dxi_SPIM_Power_Off(dxi_spim_handle handle) { return module::request(kDxiSpiPowerOff, handle); }

int dxi_SPIM_Full_Duplex(dxi_spim_handle handle, const dxi_spim_config* config,
                         const dxi_spim_descriptor* descriptors, std::uint32_t count,
                         dxi_spim_callback done, void* context) {
    return module::request(kDxiSpiFullDuplex, handle, config, descriptors, count, done, context);
}
