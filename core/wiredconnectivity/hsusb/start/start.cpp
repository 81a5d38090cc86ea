#include "core/wiredconnectivity/hsusb/start/start.h"

#include <cstdio>
#include <cstring>
#include <utility>

#include "core/systemdrivers/properties/properties.h"
#include "core/wiredconnectivity/hsusb/bam/bam.h"
#include "core/wiredconnectivity/hsusb/bus/bus.h"
#include "core/wiredconnectivity/hsusb/bus/phy.h"
#include "core/wiredconnectivity/hsusb/bus/power.h"
#include "core/wiredconnectivity/hsusb/config/config.h"
#include "core/wiredconnectivity/hsusb/ecm/ecm.h"
#include "core/wiredconnectivity/hsusb/log/log.h"
#include "core/wiredconnectivity/hsusb/os/buffers.h"
#include "core/wiredconnectivity/hsusb/os/memory.h"
#include "core/wiredconnectivity/hsusb/os/os.h"
#include "core/wiredconnectivity/hsusb/os/records.h"
#include "core/wiredconnectivity/hsusb/os/task.h"
#include "core/wiredconnectivity/hsusb/serial/serial.h"
#include "core/wiredconnectivity/hsusb/start/health.h"
#include "platform/hw/registers.h"
#include "platform/hw/usb.h"

using namespace hsu;

namespace {

constexpr std::uint32_t kStackBytes = 0x120D0;
constexpr std::uint32_t kCaptureBytes = 0x4000;
constexpr std::uint8_t kCommunicationsClass = 2;
constexpr std::uint8_t kSelfPoweredAndWakes = 3;
constexpr std::uint8_t kMaxPower = 250;  // 500 mA
constexpr std::uint32_t kProductIsValid = 0x71432909;
constexpr std::uint32_t kSerialIsValid = 0x61945374;

// By the class of a function, from the serial one on.
constexpr usb_function_type kTypes[] = {usb_function_type::kObex, usb_function_type::kAcm,
                                        usb_function_type::kEcm, usb_function_type::kOther};

// The device core keeps all of it in use.
struct {
    usb_stack_memory memory;
    usb_core_info core;
    char serial[128];
    std::array<usb_function_class, 4> classes;
    std::array<usb_interface, 30> interfaces;
    void (*restarted)();
} g;

void allocate_stack_memory() {
    g.memory.size = kStackBytes + (nv(Nv::kDunLogEnabled) != 0 ? kCaptureBytes : 0);
    HSU_ASSERT(usb_alloc_memory(g.memory.size, &g.memory.address, &g.memory.physical) != 0);
}

DalPropVar property(const char* name) {
    DalPropHandle device;
    DalPropVar value;
    HSU_ASSERT(DalSys_GetPropertyHandleByName("hsusb", &device) == kDalOk);
    HSU_ASSERT(DalSys_GetPropertyValue(device, name, 0, &value) == kDalOk);
    return value;
}

usb_device_info describe_device(const Composition& composition) {
    std::snprintf(g.serial, sizeof g.serial, "%lx",
                  static_cast<unsigned long>(hw::read32(hw::kChipSerial)));
    return {
        .vendor = static_cast<std::uint16_t>(property("vendor_id").number),
        .product = composition.product,
        .release = 0,
        .device_class =
            composition.kind == kCommunicationsKind ? kCommunicationsClass : std::uint8_t{0},
        .subclass = 0,
        .protocol = 0,
        .manufacturer = "Brant",
        .name = composition.kind == kAlternativeKind ? property("alternative_product").text
                                                     : "Brant NX510",
        .serial = g.serial,
    };
}

usb_configuration describe_configuration(const Composition& composition) {
    const decltype(usb_function_class::initialise) drivers[] = {
        hsu_al_ser_obex_initialise, hsu_al_ser_acm_initialise, hsu_al_ecm_init, nullptr};
    std::size_t classes = 0;
    for (std::size_t i = 0; i < g.classes.size(); ++i) {
        const std::uint8_t count = composition.counts[kSerialClass + i];
        if (count != 0) g.classes[classes++] = {kTypes[i], count, drivers[i]};
    }
    HSU_ASSERT(composition.counts[kNoClass] == 0 && classes != 0);
    std::size_t interfaces = 0;
    for (const Function function : composition.listed()) {
        g.interfaces[interfaces++] = {kTypes[class_of(function) - kSerialClass],
                                      function_name(function)};
    }
    return {"Brant Configuration", kSelfPoweredAndWakes, kMaxPower,
            std::span(g.classes).first(classes), std::span(g.interfaces).first(interfaces)};
}

void hand_over_to_boot_loader(const Composition& composition) {
    if (composition.kind == kAlternativeKind) return;
    hw::UsbHandOver& record = hw::usb_hand_over();
    record.product = composition.product;
    record.product_is_valid = kProductIsValid;
    std::memcpy(record.serial, g.serial, sizeof record.serial);
    record.serial_is_valid = kSerialIsValid;
}

void hsu_conf_sel_stack_utils_setup_stack() {
    const Composition& composition = *hsu_conf_sel_get_cur_comp();
    g.core = {true, describe_device(composition), describe_configuration(composition)};
    hand_over_to_boot_loader(composition);
    const int result = jstart_stack(g.memory, {&g.core, 1}, hsu_os_bus_ops());
    if (result != kUsbOk) HSU_LOG(kFailures, "%s, jstart_stack %d", result);
    HSU_ASSERT(result != kUsbStackTooSmall);
    HSU_ASSERT(result == kUsbOk);
    hsu_os_giant_unlock();
    hsu_os_bus_stack_is_up(kPrimaryCore);
}

void bring_up_controller() {
    hsu_prepare_emulated_phy();
    hsu_init_snps_usb();
}

void hsu_conf_sel_stack_utils_device_restart_core(void*) {
    core_disallow_enumeration(kPrimaryCore);
    {
        const GiantLock lock;
        HSU_LOG(kEngineering, "%s, core_index %u", kPrimaryCore);
        const usb_controller_ops& controller = *core_get_controller(kPrimaryCore);
        controller.free_requests();
        hsu_os_bus_core_stopped(kPrimaryCore);
        HSU_ASSERT(controller.stop() == kUsbOk);
        bring_up_controller();
        HSU_ASSERT(controller.start() == kUsbOk);
        hsu_os_bus_core_enabled(kPrimaryCore);
    }
    if (const auto done = std::exchange(g.restarted, nullptr)) done();
    core_allow_enumeration(kPrimaryCore);
}

}  // namespace

void hsusb() {
    detect_platform();
    write_nv_list();
    read_nv_items();
    hsu_os_bus_set_lpm_feature(nv(Nv::kDisableLpm) == 0);
    choose_composition();

    start_text_logs();
    start_records();
    allocate_stack_memory();
    hsu_health_diag_register();
    init_pools();
    hsu_al_ser_init();

    HSU_ASSERT(hsu_os_init(hsu_os_bus_init) == kUsbOk);
    hsu_os_bus_power_up();
    bring_up_controller();
    hsu_al_bam_init();
    hsu_no_ecm_bam_sm_init();
    hsu_conf_sel_stack_utils_setup_stack();

    hsu_vregmgr_pmic_vbus_register();
    mark_stack_started();
    HSU_ASSERT(err_crash_cb_register(hsu_err_fatal) != 0);
    announce_ready(kPrimaryCore);
}

bool hsu_request_core_restart(std::uint32_t core, void (*done)()) {
    HSU_ASSERT(core == kPrimaryCore && stack_is_started());
    const BusLock lock;  // the task begins when the request is whole
    if (!hsu_al_task_enqueue_cmd(hsu_conf_sel_stack_utils_device_restart_core, nullptr, false)) {
        return false;
    }
    g.restarted = done;
    hsu_os_bus_restart_pending(core);
    return true;
}
