/*
 * Holds an update up until something is ready, or until five periods of five seconds have passed.
 * `wait_until` starts a timer and sleeps on a semaphore; each expiry asks `is_over`, then either
 * starts the timer again or wakes the caller. Where the semaphore or the timer is not to be had,
 * the same question is asked from a loop in the calling task. Running out of tries is not
 * reported, so callers go on either way.
 */
#include "m2m/fota/start/waits.h"

#include <cstdio>

#include "m2m/fota/api/fota.h"
#include "m2m/m2mb/atp/atp.h"
#include "m2m/m2mb/os/making.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("fota_main.c", TC_FOTA);

namespace fota {
namespace {

constexpr std::uint32_t kPeriodMs = 5000;
constexpr int kTries = 5;

struct Wait {
    bool (*is_over)(int tries_left);
    M2MB_OS_SEM_T* semaphore;
    int tries_left = kTries;

    // Asks before it counts down, so `is_over` sees 5, 4, 3, 2 and 1, and the wait ends after 25
    // seconds at the latest.
    bool expire() { return is_over(tries_left) || --tries_left == 0; }
};

void on_expiry(M2MB_OS_TMR_T* timer, void* argument) {
    Wait& wait = *static_cast<Wait*>(argument);
    // A timer that cannot be started again also wakes the caller, which would otherwise sleep for
    // ever.
    if (wait.expire() || m2mb_os_tmr_start(timer) != M2MB_OS_SUCCESS) {
        m2mb_os_sem_put(wait.semaphore);
    }
}

void wait_until(const char* timer_name, const char* semaphore_name, bool (*is_over)(int)) {
    Wait wait{is_over, m2mb::make_semaphore(semaphore_name)};
    M2MB_OS_TMR_T* const timer = m2mb::make_timer(timer_name, kPeriodMs, on_expiry, &wait);
    if (wait.semaphore != nullptr && m2mb_os_tmr_start(timer) == M2MB_OS_SUCCESS) {
        m2mb_os_sem_get(wait.semaphore, M2MB_OS_WAIT_FOREVER);
    } else {
        do sleep_ms(kPeriodMs);
        while (!wait.expire());
    }
    // The timer goes first, since its callback uses the semaphore and `wait`, which lives on this
    // stack.
    m2mb_os_tmr_deinit(timer);
    m2mb_os_sem_deinit(wait.semaphore);
}

void atpCallback_Fota(M2MB_ATP_T*, std::uint32_t event, std::uint32_t, const void*, void*) {
    TRACE(DEBUG, "atpCallback_Fota: event [%d]", int(event));
}

}  // namespace

void wait_for_parser() {
    M2MB_ATP_T* started = nullptr;
    m2mb_atp_init(&started, atpCallback_Fota, nullptr);
    wait_until("mytmrFotaDelayParser", "SleepFotaParser", [](int tries_left) {
        M2MB_ATP_T* parser = nullptr;
        const int result = m2mb_atp_get_atp_handle(&parser);
        TRACE(LOG, "timerFotaDelayCb ret: %d, retry: %d", result, tries_left);
        return result == m2mb::kDone;
    });
}

void wait_for_parameters() {
    wait_until("mytmrFotaParameters", "SleepFotaSemParameters", [](int tries_left) {
        TRACE(LOG, "timerFotaParametersCb ret: %d", tries_left);
        // There is nothing to ask for, so this wait lasts the full five periods.
        return false;
    });
}

void announce_new_firmware() {
    wait_until("mytmrFota", "SleepFotaSem", [](int tries_left) {
        M2MB_ATP_T* parser = nullptr;
        int result = m2mb_atp_get_atp_handle(&parser);
        if (result == m2mb::kDone) {
            // A broadcast that fails is tried again at the next expiry, just like a parser that is
            // not there yet.
            result = m2mb_atp_unsolicited_broadcast(parser, "#OTAEV: Module Upgraded To New Fw", 0);
        }
        TRACE(LOG, "timerFotaCb ret: %d, retry: %d", result, tries_left);
        return result == m2mb::kDone;
    });
}

void announce_refusal() {
    char line[24];
    std::snprintf(line, sizeof line, "#OTAUP: error %d", M2MB_FOTA_WRONG_DIGEST);
    M2MB_ATP_T* parser = nullptr;
    if (m2mb_atp_get_atp_handle(&parser) != m2mb::kDone ||
        m2mb_atp_unsolicited_broadcast(parser, line, 0) != m2mb::kDone) {
        TRACE(ERROR, "Fota: refusal not announced");
    }
}

void sleep_ms(std::uint32_t ms) { m2mb_os_taskSleep(m2mb_os_ms2ticks(ms)); }

void wait_for_ever() {
    for (;;) sleep_ms(60'000);
}

}  // namespace fota
