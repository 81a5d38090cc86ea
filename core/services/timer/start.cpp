/*
 * Brings the timer service up: `timer_init` attaches the clock device and prepares the shared
 * state, and the two task functions start the threads that serve expiries and callbacks.
 */
#include "core/debugtools/err.h"
#include "core/kernel/rcinit/rcinit.h"
#include "core/services/timer/expiry.h"
#include "core/services/timer/match.h"
#include "core/services/timer/module_queue.h"
#include "core/services/timer/schedule.h"
#include "core/services/timer/slave.h"
#include "core/services/timer/system_clock.h"

void timer_init() {
    // Comes first because every reading of the clock goes through this handle.
    if (DalSys_DeviceAttachByName("SystemTimer", &timer_device) != kDalOk) {
        ERR_FATAL("timer.c", __LINE__, 0, 0, 0);
    }
    kron_pimutex_init(&timer_mutex);
    expiry_init();
    slave_init();
    match_init();
    timer_notify_modules(kTimerModuleNotifier);
    // Comes last, when the mutex, the records and the match are ready.
    dal_call(timer_device, &SystemTimerInterface::enable, 1);
}

void timer_task() { rcinit_start_task(rcinit_lookup("timer"), expiry_serve); }

void timer_slave1() { rcinit_start_task(rcinit_lookup("tmr_slave1"), slave_serve); }
