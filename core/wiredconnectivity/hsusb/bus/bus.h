// The bus side of the USB stack: what the device core's notifications mean, and when the controller
// sleeps.
//
//     bus.cpp         notifications, bus modes, remote wake-up, the enumeration gate
//     interrupts.cpp  the controller's interrupts, and VBUS on its way to the core
//     schedule.cpp    when low power is asked for, and register access that ends it
//     low_power.cpp   how it is entered and left
//     power.h         clocks, votes and regulators
//     phy.h, hal.h    the PHY, and the controller's registers
//     wakeup_pin.cpp  remote wake-up by a pin
//
// There is one core, 0; another is fatal unless a line says otherwise.
#pragma once

#include <cstdint>

#include "platform/usb/usb.h"

int hsu_os_bus_init();       // for `hsu_os_init`
void hsu_os_bus_power_up();  // clocks, regulators, crystal and the PHY's settings
void hsu_os_bus_set_lpm_feature(bool active);
void hsu_os_bus_stack_is_up(std::uint32_t core);
const usb_os_ops& hsu_os_bus_ops();  // what the device core is started with

// Around a restart of the controller: it stays awake meanwhile.
void hsu_os_bus_restart_pending(std::uint32_t core);
void hsu_os_bus_core_stopped(std::uint32_t core);
void hsu_os_bus_core_enabled(std::uint32_t core);

// ---- Bus modes

enum class hsu_bus_mode : std::uint8_t {
    kSuspended,
    kResumed,
    kResuming,
    kUnconfigured,
    kConfigured,
    kDisconnected,
    kConnected,
    kReset,
};

// Called at every change, in the core's task; it only queues work. There are ten places of each
// kind: 0 when they are taken, else 1.
using hsu_bus_mode_callback = void (*)(hsu_bus_mode mode, void* argument);
int hsu_bus_mode_register_cb(hsu_bus_mode_callback callback, void* argument);
void hsu_bus_mode_unregister_cb(hsu_bus_mode_callback callback, void* argument);
int hsu_bus_mode_register_core_cb(std::uint32_t core, hsu_bus_mode_callback callback,
                                  void* argument);
void hsu_bus_mode_unregister_core_cb(std::uint32_t core, hsu_bus_mode_callback callback,
                                     void* argument);
hsu_bus_mode hsu_bus_mode_get(std::uint32_t core);
void hsu_bus_mode_changed(std::uint32_t core, hsu_bus_mode mode);

// ---- Notifications of the device core

// A remote wake-up answers `kUsbTryAgain` within 10 ms of the suspend, and is then done by a timer.
int hsu_os_notify(std::uint32_t notification, std::uint32_t core_word);
int hsu_os_bus_suspend(std::uint32_t core, bool from_core);  // `kUsbInvalid` for another core
void hsu_os_bus_resume(std::uint32_t core, bool from_core);

// ---- The enumeration gate. Nothing happens for an unknown core.

void core_allow_enumeration(std::uint32_t core);
void core_disallow_enumeration(std::uint32_t core);
// For the network function: some compositions appear only from then on.
void hsu_os_bus_network_port_opened(std::uint32_t core);

// ---- The controller's BAM manager, where it has one

void core_dbm_init(std::uint32_t core);
void core_dbm_ep_init(std::uint32_t core, std::uint32_t endpoint);
void core_dbm_ep_reset(std::uint32_t core, std::uint32_t endpoint);
void core_set_bam_pipe_params_for_dbm(std::uint32_t core, const void* connection);

// ---- Interrupts. Installing or removing them again changes nothing.

void hsu_os_bus_interrupt_init(std::uint32_t core);
void hsu_os_bus_interrupt_uninit(std::uint32_t core);
void hsu_os_bus_lfps_interrupt_uninit();
void hsu_os_bus_pwr_evnt_interrupt_uninit();
void hsu_os_bus_usb2_phy_interrupt_uninit();

// At most two; only the last one may be removed.
int hsu_os_bus_register_isr(std::uint32_t core, usb_isr_check check, void* context,
                            usb_isr_routine routine);
void hsu_os_bus_unregister_isr(std::uint32_t core, usb_isr_check check);

// ---- Low power. Not from interrupts, nor with the bus lock held: clocks and votes wait.

void hsu_os_bus_schedule_lpm_entry(std::uint32_t core);
void hsu_os_bus_cancel_scheduled_lpm_entry(std::uint32_t core);
void hsu_os_bus_lpm_enable(std::uint32_t core, bool enable);
void hsu_os_bus_lpm_enter_req(std::uint32_t core, std::uint32_t vote);  // a usb_lpm_vote
void hsu_os_bus_lpm_exit_req(std::uint32_t core, std::uint32_t vote);

// Registers of 1, 2 or 4 bytes, at aligned offsets. A controller that sleeps is woken first.
std::uint32_t hsu_os_bus_read(std::uint32_t core, std::uint32_t offset, std::uint32_t bytes);
void hsu_os_bus_write(std::uint32_t core, std::uint32_t offset, std::uint32_t bytes,
                      std::uint32_t value);

// ---- Remote wake-up by a pin. With `gpio_remote_wakeup_timeout`, a PC that does not answer in
// that time is fatal.

void hsu_lpm_gpio_remote_wakeup_gpio_init();
void hsu_lpm_gpio_remote_wakeup_gpio_high();
void hsu_lpm_gpio_remote_wakeup_gpio_low();
void hsu_lpm_gpio_log_clear_feature_for_remote_wakeup();
