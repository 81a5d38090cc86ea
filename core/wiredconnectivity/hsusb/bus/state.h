// Between the sources of this folder.
#pragma once

#include "core/kernel/mutexes.h"
#include "core/wiredconnectivity/hsusb/bus/bus.h"
#include "core/wiredconnectivity/hsusb/config/config.h"
#include "core/wiredconnectivity/hsusb/log/log.h"
#include "core/wiredconnectivity/hsusb/os/timers.h"

namespace hsu {

inline constexpr std::uint32_t kExitForWakeup = 4;  // beside the votes, on exit only

struct LowPower {
    kron_mutex_t mutex;  // held through an entry or exit; taken after the giant lock

    bool feature_is_active = true;
    bool is_enabled = true;
    bool is_in = false;
    bool by_software_vote = false;  // while it is in: the bus was suspended, not unplugged
    bool entry_is_scheduled = false;
    bool exits_for_remote_wakeup = false;

    // Both make an entry.
    bool l2_seen = false;
    bool l2_enabled = false;
    bool p3 = false;

    hsu_timer entry_timer;
    hsu_timer reentry_timer;
    bool reentry_is_armed = true;
};
extern LowPower lpm;

inline void require_core(std::uint32_t core) { HSU_ASSERT(core == kPrimaryCore); }

// Whether low power is, or would be, that of a suspended bus.
bool lpm_mode_is_suspend();

void init_schedule();
void start_reentry_timer();
void stop_reentry_timer();

bool has_isrs();
void dispatch_core_isrs();
void inject_vbus_event(std::uint32_t core, usb_vbus_event event);

}  // namespace hsu

void hsu_lpm_snps_enter(std::uint32_t core, std::uint32_t vote);
void hsu_lpm_snps_exit(std::uint32_t core, std::uint32_t vote);
