// The devices and their requests, for the test and the benchmarks of the module `holder`.
#pragma once

#include <fstream>
#include <sstream>
#include <vector>

#include "core/kernel/module/module.h"
#include "core/memory/heap.h"
#include "core/services/timer/requests/requests.h"
#include "core/services/timer/testing.h"
#include "core/systemdrivers/adc/adc.h"
#include "core/systemdrivers/adc/requests.h"
#include "core/systemdrivers/gpioint/requests.h"
#include "core/systemdrivers/gpioint/testing.h"
#include "core/systemdrivers/pm/requests/requests.h"
#include "core/systemdrivers/tlmm/requests.h"
#include "core/systemdrivers/tlmm/tlmm.h"
#include "core/systemdrivers/tsens/requests.h"
#include "core/systemdrivers/tsens/tsens.h"
#include "platform/flash/files.h"

namespace testing_devices {

// Inside `testing_kernel::run`, once.
inline void start(std::vector<kron_dxi_block> blocks = {}) {
    // Entries without a name carry just their driver; the timer's is the one with a name.
    testing_dal::start({{"SystemTimer", &system_timer_driver},
                        {nullptr, &interrupt_controller_driver},
                        {nullptr, &register_mapping_driver},
                        {nullptr, &tlmm_driver},
                        {nullptr, &gpioint_driver},
                        {nullptr, &adc_driver},
                        {nullptr, &tsens_driver}});
    testing_timer::start_service();
    npa_init();
    pm_init();
    testing_gpioint::start();
    dxi_tlmm();
    // The caller's blocks stay in front of the standard ones. The empty block has to be last:
    // kron_dxi_init gets a bare pointer and no length.
    blocks.insert(blocks.end(), {{dxi::kTimerIds, dxi_timer_request},
                                 {dxi::kPinIds, dxi_tlmm_request},
                                 {dxi::kGpioInterruptIds, dxi_gpioint_request},
                                 {dxi::kAdcIds, dxi_adc_request},
                                 {dxi::kSensorIds, dxi_tsens_request},
                                 {dxi::kPmicClockIds, dxi_rtc_request},
                                 {}});
    kron_dxi_init(blocks.data());
    kron_txm_module_manager();
    // Without this pause, a first stock() could count stacks that are about to be freed, and a
    // later comparison would be off.
    testing_kernel::sleep_ms(20);  // threads of the start give their stacks back
}

// Copies a module image from the host into the flash file and loads it from there. An image that
// cannot be opened gives empty bytes and no error at this point. The load is tried only if the
// write succeeded.
inline bool load(modules::Instance& instance, const char* image) {
    const std::string bytes = (std::ostringstream() << std::ifstream(image).rdbuf()).str();
    modules::set_request_hook(kron_dxi_dispatch);
    return flash::replace(flash::Path("/module.bin"), bytes.data(), bytes.size(),
                          {.missing = true}) == fs_error::kNone &&
           modules::load(instance, "module", "/module.bin") == kernel::kSuccess;
}

// False when the holder has not got everything.
inline bool start_and_stop_holder(modules::Instance& holder) {
    modules::start(holder);
    // Time for the holder to take its things and raise pin 11.
    testing_kernel::sleep_ms(20);
    // Must be read while the holder still runs. It is to have 16 of 64 timers, so 48 have to be
    // free.
    const bool holds = hw::pin_is_high(11) && timer_free_count() == 64 - 16;
    // The stop stands first in the condition, so the holder is stopped even when it did not hold
    // everything.
    return modules::stop(holder) == kernel::kSuccess && holds;
}

// The heap in use, and the free timers.
inline std::pair<std::uint32_t, std::uint32_t> stock() {
    // Taken before and after a module's life, two equal pairs mean that neither heap nor timers
    // were kept.
    memheap_stats_type stats;
    memheap_get_stats(&heap::record(), &stats);
    return {stats.used, timer_free_count()};
}

}  // namespace testing_devices
