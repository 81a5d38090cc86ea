// What the USB device core needs of the system around it.
#pragma once

#include <compare>
#include <cstdint>

enum usb_notification : std::uint32_t {
    kUsbConnect = 0,
    kUsbDisconnect = 1,
    kUsbSuspend = 2,
    kUsbResume = 3,
    kUsbResumeComplete = 4,
    kUsbRemoteWakeup = 5,  // a question: 0 lets the core wake the PC
    kUsbConfigured = 6,
    kUsbUnconfigured = 7,
    kUsbReset = 8,
    kUsbSpeedChange = 9,
};

enum usb_vbus_event : std::uint32_t { kUsbVbusGone = 1, kUsbVbusPresent = 2 };

// Low power is entered when both have voted.
enum usb_lpm_vote : std::uint32_t { kUsbVoteBySoftware = 0, kUsbVoteByPowerEvent = 1 };

struct usb_time {
    std::uint32_t seconds = 0;
    std::uint32_t microseconds = 0;
    auto operator<=>(const usb_time&) const = default;
};

// Its callback runs in the core's task, under the giant lock.
struct usb_core_timer {
    void (*callback)(void* argument) = nullptr;
    void* argument = nullptr;
    bool has_minimum_delay = false;  // the task never waits less than 2 ms for it

    // The system's.
    std::uint8_t state = 0;
    usb_time due = {};
    usb_core_timer* next = nullptr;
};

// Runs in the interrupt and gets the VBUS events since its last call. 1 asks for the routine.
using usb_isr_check = int (*)(void* context, std::uint32_t vbus_events);
using usb_isr_routine = void (*)(void* context);

struct usb_os_ops {
    int (*start_timer_thread)();  // the core's task
    void (*timer_set)(usb_core_timer* timer, std::uint32_t ms);
    int (*register_isr)(std::uint32_t core, usb_isr_check check, void* context,
                        usb_isr_routine routine);
    int (*notify)(std::uint32_t notification, std::uint32_t core);
    void (*vote_low_power)(std::uint32_t core, std::uint32_t vote);
    void (*allow_enumeration)(std::uint32_t core);
    void (*remote_wakeup_cleared)();  // the PC has taken back its permission
};
