#include "image/dxi_blocks.h"

#include "core/buses/spi/dxi_spi.h"
#include "core/buses/uart/dxi_uart.h"
#include "core/securemsm/trix/requests.h"
#include "core/services/timer/requests/requests.h"
#include "core/storage/dxi_fs/requests.h"
#include "core/systemdrivers/adc/requests.h"
#include "core/systemdrivers/gpioint/requests.h"
#include "core/systemdrivers/pm/requests/requests.h"
#include "core/systemdrivers/tlmm/requests.h"
#include "core/systemdrivers/tsens/requests.h"
#include "core/wiredconnectivity/hsusb/dxi/dxi.h"

// A block without a handler answers as unclaimed. Row numbers are bits of `kron_dxi_failures`.
const kron_dxi_block kDxiBlocks[] = {
    {dxi::kDiagnosticsIds, nullptr},  // has no requests: modules print through the trace family
    {dxi::kTimerIds, dxi_timer_request},
    {dxi::kFileIds, dxi_fs_request},
    {dxi::kPinIds, dxi_tlmm_request},
    {dxi::kGpioInterruptIds, dxi_gpioint_request},
    {dxi::kAdcIds, dxi_adc_request},
    {dxi::kSensorIds, dxi_tsens_request},
    {dxi::kUartIds, dxi_uart_request},
    {dxi::kSpiIds, dxi_spi_request},
    {dxi::kI2cIds, kron_dxi_unsupported},
    {dxi::kReservedIds, kron_dxi_unsupported},
    {dxi::kUsbIds, dxi_usb_request},
    {dxi::kPmicClockIds, dxi_rtc_request},
    {dxi::kPmicUtilityIds, nullptr},  // has no requests: the battery is device information
    {dxi::kSystemCounterIds, dxi_counter_request},
    {dxi::kSecureObjectIds, dxi_trix_request},
    {dxi::kPwmIds, nullptr},  // has no requests
    {},
};
