// The time of day, the uptime, and the 13 time bases they are kept in.
//
// A base is an offset in milliseconds to the time since start. Base 0 is the real-time clock; all
// others count on from it. Base 1 is the time of day. Its epoch is 1980-01-06 00:00:00.
#pragma once

#include <cstdint>

#include "core/services/time/calendar/calendar.h"

// ---- Time of day and uptime; 0 before the time services have started

// Time stamp: 1.25 ms units in the upper 48 bits, 1/49,152 of a unit in the lower 16.
std::uint64_t time_get_ts();
void time_get_ms(std::uint64_t* ms);
std::uint64_t time_get_ms_u64();
std::uint32_t time_get_secs();
void time_get_julian(time_julian_type* record);
// False, and the clock is left alone, when the record is no time since 1980-01-06, or before the
// time services have started.
bool time_set_julian(const time_julian_type* record);
bool time_set_ms(std::uint64_t ms);
std::uint32_t time_set_count();  // how often a base was set
// When this firmware was built. As long as the time of day lies before, nobody has set it.
std::uint32_t time_of_build();

void time_get_uptime_ms(std::uint64_t* ms);
std::uint32_t time_get_uptime_secs();

// ---- The clock for ages and waits that are stored: nobody sets it, and it goes on over restarts
// and power saving

// Without a battery the chip's clock begins anew with each power-on. This one then goes on up to a
// day later than it was: a wait comes to its end, though nobody knows how long the power was off.
std::uint32_t time_get_rtc_secs();
// Of a time that was stored. False when the clock has begun anew since: whoever goes by its age
// takes the safe side.
bool time_knows_age(std::uint32_t rtc_secs);

// ---- Time stamps

inline constexpr std::uint32_t kTimeStampFractions = 49'152;  // per 1.25 ms

std::uint64_t time_ts_add_ticks(std::uint64_t ts, std::uint64_t ticks);  // 19.2 MHz
std::uint64_t time_ts_add_ms(std::uint64_t ts, std::uint64_t ms);
std::uint64_t time_ts_add_sclk(std::uint64_t ts, std::uint64_t sclk);  // 32.768 kHz
std::uint64_t time_ts_to_ms(std::uint64_t ts);
std::uint64_t time_ts_to_secs(std::uint64_t ts);
std::uint64_t time_ts_from_ms(std::uint64_t ms);
std::uint64_t time_ts_from_secs(std::uint64_t secs);

// ---- Time bases

inline constexpr std::uint32_t kTimeBases = 13;
inline constexpr std::uint32_t kTimeBaseRtc = 0;
inline constexpr std::uint32_t kTimeBaseTod = 1;
inline constexpr std::uint32_t kTimeBaseExternal = 0x1000000;
inline constexpr std::uint32_t kTimeNoSync = 0x10000000;
inline constexpr unsigned kTimeUpdateCallbacks = 16;

using time_init_cb = void (*)(struct time_genoff* base);
using time_update_cb = void (*)(std::uint32_t data, std::int64_t delta_ms);

struct time_genoff {
    alignas(8) std::int64_t offset;  // milliseconds added to the parents'
    alignas(8) std::int64_t sum;     // with those of all parents
    std::uint8_t initialised;
    std::uint8_t updated;
    std::uint32_t base_id;
    time_init_cb init_cb;
    std::uint32_t has_parent;
    std::uint32_t parent;
    time_update_cb update_cb[kTimeUpdateCallbacks];
    std::uint32_t update_data[kTimeUpdateCallbacks];
    std::uint8_t cb_count;
    std::uint8_t persist;
    char item_name[16];
    alignas(8) std::int64_t persist_threshold;  // milliseconds
    std::uint8_t remote_flags[2];
    std::uint32_t sync_to;  // the base that gets the same offset, or kTimeNoSync
};
static_assert(sizeof(time_genoff) == 200);

time_genoff* time_genoff_get_base(std::uint32_t id);    // above 12: fatal
std::int64_t time_genoff_get_offset(std::uint32_t id);  // above 12: 0
// Sets the offset and calls the update callbacks; nothing is saved or sent.
void time_genoff_apply_offset(time_genoff* base, std::int64_t offset);

// Callbacks run in the thread that changed the base, which may read and set the time. A 17th is
// ignored.
void time_genoff_add_update_cb(time_genoff* base, time_update_cb callback, std::uint32_t data);
// Before the base is initialised.
void time_genoff_set_init_cb(time_genoff* base, time_init_cb callback);
void time_genoff_set_parent(time_genoff* base, std::uint32_t parent);
void time_genoff_set_sync(time_genoff* base, std::uint32_t sync_to);
void time_genoff_set_persistence(time_genoff* base, const char* item_name,
                                 std::int64_t threshold_ms);
// Bit n: base n lost its stored offset because the real-time clock was not set at start.
std::uint32_t time_genoff_reset_mask();

// What `time_genoff_args::value` points at.
enum : std::uint8_t {
    kTimeUnitStamp = 0,   // 64 bits
    kTimeUnitMs = 1,      // 64 bits
    kTimeUnitSecs = 2,    // 64 bits
    kTimeUnitJulian = 3,  // a calendar record
    kTimeUnitUptime = 4,  // the time since start as a stamp, 64 bits; cannot be set
};
enum : std::uint16_t {
    kTimeSet = 0x01,
    kTimeGet = 0x02,
    kTimeInitExternal = 0x100,
    // Added when `record` and not `base_id` names the base.
    kTimeSetRecord = 0x10,
    kTimeGetRecord = 0x20,
};
inline constexpr std::uint32_t kTimeUptimeGiven = 0x5E15E15E;

struct time_genoff_args {
    std::uint32_t base_id;
    void* value;
    std::uint8_t unit;
    std::uint16_t operation;
    time_genoff* record;
    std::uint32_t marker;             // kTimeUptimeGiven: `uptime` is used instead of the counter
    alignas(8) std::uint64_t uptime;  // time stamp
};
void time_genoff_opr(time_genoff_args* args);

// By so much a base may differ from its item file and from the modem's.
inline constexpr std::int64_t kTimeLeastChangeMs = 10;

// ---- What the time services hand on. Each place is filled by the component that serves it, and
// null until that has started.

struct time_outlets {
    // Whole files by path: 0, or an error. What is put replaces the file.
    int (*get_file)(const char* path, void* data, std::uint32_t size);
    int (*put_file)(const char* path, const void* data, std::uint32_t size);
    // Offsets wait for `time_write_items`, which a task that may wait for the file system calls.
    void (*items_wait)();
    // A base was set here: for the time service of the modem processor.
    void (*base_set)(std::uint32_t base_id, std::int64_t offset_ms);
    // The bases have read their item files.
    void (*bases_ready)();
    // The time of day was set: the body of diagnostic log 0x15A8.
    void (*log_change)(const std::uint8_t* record, std::uint32_t size);
};
extern time_outlets time_outlet;

void time_write_items();

// ---- Configuration: the numbers of the device "time", 0 where it has none.

struct time_config {
    std::uint32_t os, processor, image;
    std::uint32_t cdma_1x, hdr, gsm, gps_one, mflo;
    std::uint32_t multiproc_sync, tod_multiproc_sync;
    std::uint32_t wince_oal, wince_bootloader;
    std::uint32_t htorpc, oncrpc, export_time_remote_atom, oncrpc_server_cleanup_support;
    std::uint32_t sec_time, sec_time_v2;
    std::uint32_t tod_sync_pmic_rtc, time_tod_as_rtc_offset, use_pmic_rtc;
    std::uint32_t time_dem_sync, use_timer_task, use_os_memory_protection, timer_trace_enabled;
};
const time_config& time_get_config();

// ---- Rows of the start-up table. A second `time_init` does nothing.

void time_init();
void time_init_conf();
