// The time bases: initialising, reading and setting them.
#include "core/services/time/bases.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "core/debugtools/err.h"
#include "core/kernel/static_mutex.h"
#include "core/kernel/threads.h"
#include "core/services/msg/msg.h"
#include "core/services/time/items.h"
#include "core/services/time/uptime.h"
#include "platform/bytes/bytes.h"
#include "platform/log/log.h"

namespace {

constexpr std::int64_t kRtcUnset = 60'000;  // ms; a real-time clock that was set is past this
constexpr std::uint32_t kChangeRecordSize = 49;

time_genoff bases[kTimeBases];
std::int64_t small_changes[kTimeBases];  // what waits, added up
std::uint32_t reset_mask;
std::uint32_t sets;
StaticMutex mutex;  // one offset changes at a time

void compute_sum(time_genoff& base) {
    base.sum = base.offset;
    if (base.has_parent != 0) base.sum += time_genoff_get_base(base.parent)->sum;
}

void parent_changed(std::uint32_t base, std::int64_t) {
    compute_sum(*reinterpret_cast<time_genoff*>(base));
}

std::uint64_t uptime_of(const time_genoff_args& args) {
    return args.marker == kTimeUptimeGiven ? args.uptime : time_uptime();
}

// A thread that changes the sum may come in while the counter is read.
std::int64_t now_ms(const time_genoff& base, const time_genoff_args& args) {
    for (;;) {
        const std::int64_t sum = base.sum;
        const std::uint64_t uptime = uptime_of(args);
        if (base.sum == sum) return static_cast<std::int64_t>(time_ts_to_ms(uptime)) + sum;
    }
}

std::uint64_t number(const void* value) {
    std::uint64_t number;
    std::memcpy(&number, value, sizeof number);
    return number;
}

void get(const time_genoff& base, const time_genoff_args& args) {
    const bool serves = base.initialised != 0;
    const std::uint64_t ms = serves ? std::max<std::int64_t>(now_ms(base, args), 0) : 0;
    std::uint64_t result;
    switch (args.unit) {
        case kTimeUnitStamp:
            result = time_ts_from_ms(ms);
            break;
        case kTimeUnitMs:
            result = ms;
            break;
        case kTimeUnitSecs:
            result = ms / 1000;
            break;
        case kTimeUnitUptime:
            result = serves ? uptime_of(args) : 0;
            break;
        case kTimeUnitJulian: {
            time_julian_type record{};
            if (serves) time_jul_from_secs_ms(ms, &record);
            std::memcpy(args.value, &record, sizeof record);
            return;
        }
        default:
            MSG(kMsgHigh, "no unit %u to read a base in", args.unit);
            return;
    }
    std::memcpy(args.value, &result, sizeof result);
}

// False when it is no time.
bool wanted_ms(const time_genoff_args& args, std::int64_t* ms) {
    switch (args.unit) {
        case kTimeUnitStamp:
            *ms = time_ts_to_ms(number(args.value));
            return true;
        case kTimeUnitMs:
            *ms = number(args.value);
            return true;
        case kTimeUnitSecs:
            *ms = number(args.value) * 1000;
            return true;
        case kTimeUnitJulian: {
            time_julian_type record;
            std::memcpy(&record, args.value, sizeof record);
            *ms = std::int64_t{time_jul_to_secs(&record)} * 1000;
            return time_jul_has_secs(&record);
        }
        default:
            return false;
    }
}

void log_change(std::int64_t old_ms, std::int64_t new_ms) {
    if (time_outlet.log_change == nullptr) return;
    char task[20] = "";
    kron_thread_get_name(task, sizeof task);
    std::uint8_t record[kChangeRecordSize];
    ByteWriter out(record, sizeof record);
    out.u8(0);
    out.le64(old_ms);
    out.le64(new_ms);
    out.le64(std::llabs(new_ms - old_ms));
    out.le32(reinterpret_cast<std::uintptr_t>(kron_thread_get_id()));
    out.bytes(task, sizeof task);
    time_outlet.log_change(record, sizeof record);
}

// Who keeps a clock right moves it by little each time, but always one way.
std::int64_t with_small_changes(const time_genoff& base, std::int64_t delta) {
    if (base.base_id >= kTimeBases) return delta;
    std::int64_t& small = small_changes[base.base_id];
    const std::int64_t sum = small + delta;
    small = std::llabs(sum) > kTimeLeastChangeMs ? 0 : sum;
    return sum;
}

// Gives the base an offset that was set here, and tells who is concerned.
void change(time_genoff& base, std::int64_t offset, const time_genoff_args& args) {
    const std::int64_t delta = offset - base.offset;
    const std::int64_t old_ms = now_ms(base, args);
    time_genoff_apply_offset(&base, offset);

    if (std::llabs(delta) > kTimeLeastChangeMs && base.base_id == kTimeBaseTod)
        log_change(old_ms, old_ms + delta);
    const std::int64_t untold = with_small_changes(base, delta);
    if (base.persist != 0 && std::llabs(untold) > base.persist_threshold)
        item_queue(base.base_id, base.item_name, base.offset);
    if (std::llabs(untold) > kTimeLeastChangeMs && base.remote_flags[1] != 0 &&
        time_outlet.base_set != nullptr) {
        time_outlet.base_set(base.base_id, offset);
    }
}

void set(time_genoff& base, const time_genoff_args& args) {
    if (base.initialised == 0 || base.base_id == kTimeBaseRtc) return;
    std::int64_t ms;
    if (!wanted_ms(args, &ms)) {
        MSG(kMsgHigh, "no time to set base %u to, unit %u", base.base_id, args.unit);
        return;
    }
    ++sets;
    const std::int64_t delta = ms - now_ms(base, args);
    if (delta < 0)
        MSG(kMsgHigh, "base %u goes back by %u s", base.base_id, std::uint32_t(-delta / 1000));
    change(base, base.offset + delta, args);
    if (base.base_id == 8) bases[12].sync_to = kTimeNoSync;
    if (base.sync_to != kTimeNoSync) {
        change(*time_genoff_get_base(base.sync_to), base.offset, args);
    }
}

}  // namespace

void base_initialise(time_genoff& base) {
    if (base.init_cb != nullptr) base.init_cb(&base);
    if (base.persist != 0) item_read(base.item_name, &base.offset);
    if (&base != &bases[kTimeBaseRtc]) {
        // Offsets count on from the real-time clock: without it they are worth nothing.
        if (is_rtc_new()) {
            base.offset = 0;
            if (base.base_id < 32) reset_mask |= 1u << base.base_id;
            log_line("time: base %u starts anew, the real-time clock was not set", base.base_id);
            if (base.persist != 0) item_queue(base.base_id, base.item_name, base.offset);
        }
        time_genoff_add_update_cb(&bases[kTimeBaseRtc], parent_changed,
                                  reinterpret_cast<std::uintptr_t>(&base));
    }
    compute_sum(base);
    base.initialised = 1;
}

bool is_rtc_new() { return bases[kTimeBaseRtc].offset < kRtcUnset; }

time_genoff* time_genoff_get_base(std::uint32_t id) {
    if (id >= kTimeBases) ERR_FATAL("time.c", __LINE__, id, 0, 0);
    return &bases[id];
}

std::int64_t time_genoff_get_offset(std::uint32_t id) {
    return id < kTimeBases ? bases[id].offset : 0;
}

void time_genoff_apply_offset(time_genoff* base, std::int64_t offset) {
    std::int64_t delta;
    {
        Lock lock(mutex);
        delta = offset - base->offset;
        base->offset = offset;
        compute_sum(*base);
        base->updated = 1;
    }
    for (unsigned i = 0; i < base->cb_count; ++i) base->update_cb[i](base->update_data[i], delta);
}

void time_genoff_add_update_cb(time_genoff* base, time_update_cb callback, std::uint32_t data) {
    if (base->cb_count == kTimeUpdateCallbacks) return;
    base->update_cb[base->cb_count] = callback;
    base->update_data[base->cb_count] = data;
    ++base->cb_count;
}

void time_genoff_set_init_cb(time_genoff* base, time_init_cb callback) { base->init_cb = callback; }

void time_genoff_set_parent(time_genoff* base, std::uint32_t parent) {
    base->has_parent = 1;
    base->parent = parent;
}

void time_genoff_set_sync(time_genoff* base, std::uint32_t sync_to) { base->sync_to = sync_to; }

void time_genoff_set_persistence(time_genoff* base, const char* item_name,
                                 std::int64_t threshold_ms) {
    base->persist = 1;
    std::snprintf(base->item_name, sizeof base->item_name, "%s", item_name);
    base->persist_threshold = threshold_ms;
}

std::uint32_t time_genoff_reset_mask() { return reset_mask; }

std::uint32_t time_set_count() { return sets; }

void time_genoff_opr(time_genoff_args* args) {
    const std::uint16_t operation = args->operation;
    if (operation == kTimeInitExternal) {
        *args->record = {};
        args->record->base_id = kTimeBaseExternal;
        args->record->sync_to = kTimeNoSync;
        time_genoff_set_parent(args->record, kTimeBaseRtc);
        base_initialise(*args->record);
        return;
    }
    const bool by_record = (operation & (kTimeSetRecord | kTimeGetRecord)) != 0;
    time_genoff& base = by_record ? *args->record : *time_genoff_get_base(args->base_id);
    if ((operation & (kTimeGet | kTimeGetRecord)) != 0) get(base, *args);
    if ((operation & (kTimeSet | kTimeSetRecord)) != 0) set(base, *args);
}
