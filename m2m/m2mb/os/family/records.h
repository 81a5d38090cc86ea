// Requests of customer modules to the families os and hwTmr.
#pragma once

#include "m2m/m2mb/rm/records.h"

enum M2MB_OS_SUBFUNCTION : std::uint16_t {
    M2MB_OS_GET_TICK_DURATION = 0x106,  // the request's size only; response: `number`, in ms
    M2MB_OS_GET_RAM_INFO = 0x11A,       // response: M2MB_OS_RESULT_E
};

struct M2MB_OS_RAM_INFO_T {
    std::uint16_t size;
    std::uint16_t unused;
    std::uint32_t* total;
    std::uint32_t* available;
};
static_assert(sizeof(M2MB_OS_RAM_INFO_T) == 12);

// The response's word is an M2MB_HWTMR_RESULT. A timer's handle is the address of its record, which
// is the M2MB_HWTMR_T of os/hw_tmr.h.
enum M2MB_HWTMR_SUBFUNCTION : std::uint16_t {
    M2MB_HWTMR_INIT = 0,
    M2MB_HWTMR_DEINIT = 1,  // M2MB_REQUEST_T
    M2MB_HWTMR_START = 2,
    M2MB_HWTMR_STOP = 3,  // M2MB_REQUEST_T
    M2MB_HWTMR_SET_ITEM = 4,
    M2MB_HWTMR_TIME = 5,
};

struct M2MB_HWTMR_INIT_T {
    std::uint16_t size;
    std::uint16_t unused;
    std::uint32_t timer;
    std::uint32_t period;
    std::uint32_t has_flags;  // 1: the next two count, else those of the timer's record
    std::uint8_t auto_restart;
    std::uint8_t auto_start;
    std::uint16_t unused_18;
    std::uint32_t period_high;
};
static_assert(sizeof(M2MB_HWTMR_INIT_T) == 24);

struct M2MB_HWTMR_START_T {
    std::uint16_t size;
    std::uint16_t run;  // comes back with each expiry, so that those of an earlier start are known
    std::uint32_t timer;
};
static_assert(sizeof(M2MB_HWTMR_START_T) == 8);

struct M2MB_HWTMR_ITEM_T {
    std::uint16_t size;
    std::uint16_t unused;
    std::uint32_t timer;
    std::uint32_t selector;
    std::uint32_t value;
    std::uint32_t unused_16[2];
};
static_assert(sizeof(M2MB_HWTMR_ITEM_T) == 24);

struct M2MB_HWTMR_TIME_T {
    std::uint16_t size;
    std::uint16_t unused;
    std::uint32_t timer;
    std::uint32_t low, high;  // written by the firmware: milliseconds
};
static_assert(sizeof(M2MB_HWTMR_TIME_T) == 16);
