// What any thread, and where a line says so any interrupt, may ask of the diagnostic task. Before
// the task has started, requests do nothing: it begins by serving everything.
#pragma once

#include <cstdint>

#include "core/services/diag/osal/osal.h"

// The bits of the task's signal word.
enum : std::uint32_t {
    kDiagWatchdog = 0x1,
    kDiagReceived = 0x2,
    kDiagPortEvent = 0x8,  // the host came or went
    kDiagFlowOn = 0x10,    // the port takes data again
    kDiagDrain = 0x80,
    kDiagTaskTimer = 0x100,
    kDiagResponses = 0x200,
    kDiagPortOpen = 0x800,
    kDiagLinksClose = 0x1000,  // the host's socket has failed
    kDiagPortClose = 0x10000,
    kDiagInternal = 0x20000,
    kDiagFlushed = 0x40000,
    kDiagControlEvent = 0x80000,  // on the modem's control channel
    kDiagPeriodicDrain = 0x200000,
};
extern osal_thread diag_thread;
void diag_signal(std::uint32_t bits);  // also from interrupts

// The same for the task that forwards what the modem sends.
enum : std::uint32_t {
    kDiagFwdFlow = 0x10,
    kDiagFwdCommand = 0x20,
    kDiagFwdHost = 0x80000,  // came or went
    kDiagFwdData = 0x800000,
};
extern osal_thread diag_fwd_thread;
void diag_fwd_signal(std::uint32_t bits);

// The output ring and the events, at once or after the drain period. Also from interrupts and with
// interrupts masked; both are at once there, since a timer cannot be set.
void diag_request_drain();
void diag_request_drain_later();

void diag_request_rsp_drain();
void diag_rx_notify();  // a transport has queued received data

// Masks were changed. Whoever waits for the named event of that kind is told a little later.
enum diag_mask_kind : std::uint8_t { kDiagEventMasks = 1, kDiagLogMasks = 2, kDiagMsgMasks = 4 };
void diag_masks_changed(diag_mask_kind kind);

// A second word, whose bits the task serves one a turn. The first call returns the word before.
enum : std::uint32_t {
    kDiagSendMasks = 0x2,  // to the modem, as the next
    kDiagSendFeatures = 0x4,
    kDiagMoreControl = 0x10,  // may have come from it
    kDiagStartDrainTimer = 0x200,
    kDiagTellMaskChange = 0x400,
    kDiagSendControlState = 0x100000,
    kDiagControlFlowOpen = 0x1000000,
};
std::uint32_t diag_set_internal_sigs(std::uint32_t bits);
void diag_clear_internal_sigs(std::uint32_t bits);
std::uint32_t diag_get_internal_sigs();

// ---- For the diagnostic task

void diag_signals_init();  // of the calling thread; defines the timers

// Reports to the watchdog when that is due, and returns the signals of `mask` that wait.
std::uint32_t diag_signal_waits(std::uint32_t mask);
// Waits for one and returns the signal word; reports to the watchdog meanwhile.
std::uint32_t diag_signal_wait(std::uint32_t mask);
// Returns earlier when a signal of `mask` comes; 0 ms does not wait.
void diag_timed_wait(std::uint32_t ms, std::uint32_t mask = 0);

// 0 stops the periodic drain, which otherwise follows each commit by that time.
void diag_set_drain_timer(std::uint32_t period_ms);
void diag_start_drain_timer();
void diag_drain_timer_expired();

// The kinds whose masks changed since the last call.
std::uint8_t diag_take_mask_changes();
