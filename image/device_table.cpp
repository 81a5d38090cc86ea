// Every driver, in the order in which a device id is looked up, and the devices attached by name.
//
// A row without a driver keeps its place; attaching its devices fails.
#include "image/device_table.h"

#include <iterator>

#include "core/buses/i2c/i2c.h"
#include "core/debugtrace/blocks/blocks.h"
#include "core/services/timetick/system_timer.h"
#include "core/storage/flash/flash_device.h"
#include "core/systemdrivers/adc/adc.h"
#include "core/systemdrivers/chip/chip_info.h"
#include "core/systemdrivers/chip/chip_power.h"
#include "core/systemdrivers/chip/interrupt_controller.h"
#include "core/systemdrivers/chip/platform_info.h"
#include "core/systemdrivers/chip/register_mapping.h"
#include "core/systemdrivers/clock/clock.h"
#include "core/systemdrivers/gpioint/gpioint.h"
#include "core/systemdrivers/tlmm/tlmm.h"
#include "core/systemdrivers/tsens/tsens.h"
#include "core/systemdrivers/vcs/vcs.h"

namespace {

constexpr const DalDriverInfo* kNone = nullptr;

constexpr const DalDriverInfo* kDrivers[] = {
    kNone,  // SPMI bus
    &i2c_driver,
    kNone,  // UART ports: never attached, here for their properties
    kNone,  // SPI buses
    &cti_driver,
    &hwevent_driver,
    &trace_source_driver,
    &trace_ports_driver,
    &trace_funnel_driver,
    &tmc_driver,
    &tpda_driver,
    &tpdm_driver,
    &adc_driver,
    kNone,  // VAdc
    &tsens_driver,
    &flash_driver,
    &gpioint_driver,
    &interrupt_controller_driver,
    &chip_info_driver,
    &chip_power_driver,
    &clock_driver,
    &register_mapping_driver,
    kNone,  // bus arbiter
    kNone,  // IPC interrupt
    &platform_info_driver,
    kNone,  // PWM
    &system_timer_driver,
    &tlmm_driver,
    &vcs_driver,
};

constexpr DalStringDevice kNames[] = {
    dal_named_device("DALDEVICEID_SPMI_DEVICE", kNone),
    dal_named_device("uart_build_props", kNone),
    dal_named_device("dxi_uart_props", kNone),
    dal_named_device("DALDEVICEID_CTI", &cti_driver),
    dal_named_device("DALDEVICEID_HWEVENT", &hwevent_driver),
    dal_named_device("DALDEVICEID_TMC", &tmc_driver),
    dal_named_device("DALDEVICEID_TPDA", &tpda_driver),
    dal_named_device("DALDEVICEID_TPDM", &tpdm_driver),
    dal_named_device("DALDEVICEID_VADC", kNone),
    dal_named_device("/core/buses/icb/arb", kNone),
    dal_named_device("PWM_0", kNone),
    dal_named_device("SystemTimer", &system_timer_driver),
    dal_named_device("TLMMPlatformIO_IDP", &tlmm_driver),
    dal_named_device("TLMMPlatformIO_CDP", &tlmm_driver),
    dal_named_device("TLMMPlatformIO_QRD", &tlmm_driver),
    dal_named_device("VCS", &vcs_driver),
};
static_assert(dal_hashes_differ(kNames));

}  // namespace

void device_table_install() {
    dal_image_devices({std::size(kDrivers), kDrivers}, {{}, std::size(kNames), kNames});
}
