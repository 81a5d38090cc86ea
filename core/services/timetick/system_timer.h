// The device "SystemTimer": the 19.2 MHz counter and its compare interrupt.
//
// Units: 0 ticks (counts of the counter), 1 microseconds, 2 milliseconds, 3 seconds, 4 minutes,
// 5 hours. A conversion with another unit logs a line and hands the value on unchanged.
#pragma once

#include <cstdint>

#include "core/systemdrivers/dal/driver.h"

struct SystemTimerInterface {
    DalDeviceInterface common;
    int (*min_rearm)(DalDeviceHandle*);
    int (*Timetick_CvtToTimetick32)(DalDeviceHandle*, std::uint32_t value, std::uint32_t unit,
                                    std::uint32_t* ticks);
    int (*Timetick_CvtFromTimetick32)(DalDeviceHandle*, std::uint32_t ticks, std::uint32_t unit,
                                      std::uint32_t* value);
    int (*get_count_low)(DalDeviceHandle*, std::uint32_t* count);
    int (*get_count_low_2)(DalDeviceHandle*, std::uint32_t* count);
    int (*elapsed)(DalDeviceHandle*, std::uint32_t start, std::uint32_t unit, std::uint32_t* value);
    int (*difference)(DalDeviceHandle*, std::uint32_t start, std::uint32_t end, std::uint32_t unit,
                      std::uint32_t* value);
    int (*nothing_8)(DalDeviceHandle*);
    int (*get_count)(DalDeviceHandle*, std::uint64_t* count);  // no lock; also in interrupts
    int (*get_ms)(DalDeviceHandle*, std::uint64_t* ms);        // since power-on
    int (*nothing_11)(DalDeviceHandle*);
    int (*second_stamp)(DalDeviceHandle*);
    int (*set_compare_low)(DalDeviceHandle*, std::uint32_t value, std::uint32_t* read_back);
    int (*enable)(DalDeviceHandle*, std::uint32_t on);  // no lock; also in interrupts
    int (*get_frequency)(DalDeviceHandle*, std::uint32_t* hertz);
    int (*Timetick_CvtToTimetick64)(DalDeviceHandle*, std::uint64_t value, std::uint32_t unit,
                                    std::uint64_t* ticks);
    int (*Timetick_CvtFromTimetick64)(DalDeviceHandle*, std::uint64_t ticks, std::uint32_t unit,
                                      std::uint64_t* value);
    int (*set_context_word)(DalDeviceHandle*, std::uint32_t word);
    int (*Timetick_CvtToUsec)(DalDeviceHandle*, std::uint64_t value, std::uint32_t unit,
                              std::uint64_t* us);
    int (*Timetick_CvtFromUsec)(DalDeviceHandle*, std::uint64_t us, std::uint32_t unit,
                                std::uint64_t* value);
    int (*get_last_compare)(DalDeviceHandle*, std::uint64_t* value);  // as it was programmed
    int (*ticks_to_us)(DalDeviceHandle*, std::uint64_t ticks, std::uint64_t* us);
    int (*set_next_interrupt)(DalDeviceHandle*, std::uint64_t match, std::uint64_t now,
                              std::uint64_t* programmed);
    int (*get_compare)(DalDeviceHandle*, std::uint64_t* value);  // as the hardware has it
    int (*get_interrupt)(DalDeviceHandle*, std::uint32_t* vector);
};
static_assert(sizeof(SystemTimerInterface) == (9 + 25) * sizeof(void*));

extern const DalDriverInfo system_timer_driver;
