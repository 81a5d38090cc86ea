/*
 * Tests the time services from start to exit against a simulated kernel, timer and real-time
 * clock. `run` fills the outlets with functions that keep files in a map and record what is sent
 * or logged, starts the services and then calls the test's body. Files and the state of the
 * real-time clock have to be prepared before `run`, because the bases read them while starting.
 * `time_init` works once per process and no fixture resets the globals, so the expectations hold
 * for a fresh process.
 */
#include "core/services/time/time.h"

#include <gtest/gtest.h>

#include <cstring>
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "core/kernel/rcinit/rcecb.h"
#include "core/services/time/dxi_time.h"
#include "core/services/timer/testing.h"
#include "core/systemdrivers/pm/rtc.h"
#include "core/systemdrivers/pm/rtc_hal.h"
#include "platform/hw/clock.h"

namespace {

constexpr std::uint32_t kRtcAtPowerOn = 1'388'102'400;  // 2024-01-01, of the board under test

std::map<std::string, std::string> files;
std::vector<std::uint32_t> sent_bases;
std::string change_record;

int get_file(const char* path, void* data, std::uint32_t size) {
    const auto file = files.find(path);
    // A file of another size fails like a missing one, so a test cannot pass on half an offset.
    if (file == files.end() || file->second.size() != size) return -1;
    std::memcpy(data, file->second.data(), size);
    return 0;
}

int put_file(const char* path, const void* data, std::uint32_t size) {
    files[path] = std::string(static_cast<const char*>(data), size);
    return 0;
}

void run(std::function<void()> body) {
    testing_kernel::run([&] {
        testing_timer::start();
        pm_init();
        // The file functions have to be in place before `time_init_conf`, or no stored offset
        // would be found.
        time_outlet.get_file = get_file;
        time_outlet.put_file = put_file;
        // Keeps the base's number only; the tests check who was told about, not the offset.
        time_outlet.base_set = [](std::uint32_t base, std::int64_t) { sent_bases.push_back(base); };
        time_outlet.log_change = [](const std::uint8_t* record, std::uint32_t size) {
            change_record.assign(reinterpret_cast<const char*>(record), size);
        };
        time_init();
        time_init_conf();
        body();
    });
}

// 2024-03-01 00:00:00, in milliseconds since 1980-01-06.
constexpr std::uint64_t kMarchMs = 1'393'286'400'000;

// From the real-time clock to there: 5,184,000,000, as a file keeps it.
const std::string kStored("\x00\x90\xFD\x34\x01\x00\x00\x00", 8);

// Goes to `time_genoff_opr` directly, since `time_set_ms` reaches base 1 only.
void set_ms(std::uint32_t base, std::uint64_t ms) {
    time_genoff_args args{};
    args.base_id = base;
    args.value = &ms;
    args.unit = kTimeUnitMs;
    args.operation = kTimeSet;
    time_genoff_opr(&args);
}

TEST(Time, LeapDayPassesIntoMarch) {
    run([] {
        EXPECT_EQ(time_get_secs(), kRtcAtPowerOn);
        const time_julian_type set = {2024, 2, 29, 23, 59, 59, 0};
        ASSERT_TRUE(time_set_julian(&set));
        // One second carries the clock over midnight, from the leap day to 1 March.
        hw::busy_wait(hw::kCountsPerSecond);
        time_julian_type now;
        time_get_julian(&now);
        // The last field is the weekday with Monday as 0: 2024-03-01 is a Friday, hence 4,
        // although the record that was set held 0 there.
        const time_julian_type expected = {2024, 3, 1, 0, 0, 0, 4};
        EXPECT_EQ(std::memcmp(&now, &expected, sizeof now), 0);
        // 31 days of January and 29 of February are 5,184,000 s on top of 1,388,102,400.
        EXPECT_EQ(time_get_secs(), 1'393'286'400u);
        EXPECT_EQ(time_get_ms_u64(), kMarchMs);
        EXPECT_EQ(time_ts_to_ms(time_get_ts()), kMarchMs);
        EXPECT_EQ(time_get_uptime_secs(), 1u);

        time_init();  // from the agent's start, much later
        EXPECT_EQ(time_get_uptime_secs(), 1u);
        EXPECT_EQ(time_get_secs(), 1'393'286'400u);

        // A record with no valid month is refused before it reaches the base, so the clock stays
        // where it was.
        const time_julian_type no_month = {2025, 13, 1, 0, 0, 0, 0};
        EXPECT_FALSE(time_set_julian(&no_month));
        EXPECT_EQ(time_get_secs(), 1'393'286'400u);
    });
}

// Works without `run`: the base is not initialised, so the setter refuses, and with no timer
// attached the uptime is 0.
TEST(Time, BeforeTheStartThereIsNone) {
    const time_julian_type set = {2024, 2, 29, 23, 59, 59, 0};
    EXPECT_FALSE(time_set_julian(&set));
    EXPECT_EQ(time_get_secs(), 0u);
    EXPECT_EQ(time_get_uptime_secs(), 0u);
}

TEST(Time, OffsetsAreKeptAndComeBack) {
    run([] {
        set_ms(1, kMarchMs);
        EXPECT_EQ(files.size(), 0u) << "the setter does not wait for the file system";
        time_write_items();
        // The file holds the distance to base 0, not the time itself.
        EXPECT_EQ(files["/nvm/alpha/item_file/time/ats_1"], kStored);
        EXPECT_EQ(sent_bases, std::vector<std::uint32_t>{1});

        ASSERT_EQ(change_record.size(), 49u);
        // The length is given because the bytes contain zeros, at the first of which a plain
        // literal would end.
        const std::string times(
            "\x00"
            "\x00\xB8\x59\x31\x43\x01\x00\x00"
            "\x00\x48\x57\x66\x44\x01\x00\x00",
            17);
        // The 17 bytes of times are followed by the offset, in the same 8 bytes as in the file.
        EXPECT_EQ(change_record.substr(0, 25), times + kStored);
        EXPECT_STREQ(change_record.c_str() + 29, "test");

        files.clear();
        sent_bases.clear();
        // The difference has to exceed the threshold of 10 ms; exactly 10 is neither queued nor
        // sent.
        set_ms(1, kMarchMs + 10);
        time_write_items();
        EXPECT_EQ(files.size() + sent_bases.size(), 0u) << "10 ms are no change";
        // The exit callback knows no threshold: it writes a file for each of the 13 bases, base 0
        // included.
        rcecb_run("termgroups");
        EXPECT_EQ(files.size(), 13u);
    });
}

TEST(Time, StoredOffsetCountsOnFromTheRealTimeClock) {
    files["/nvm/alpha/item_file/time/ats_1"] = kStored;
    run([] {
        // 1,388,102,400,000 ms from the real-time clock and 5,184,000,000 from the file make
        // 1,393,286,400,000.
        EXPECT_EQ(time_get_ms_u64(), kMarchMs);
        EXPECT_EQ(time_genoff_reset_mask(), 0u);
        // With base 0 at 0 only the stored offset of base 1 is left.
        time_genoff_apply_offset(time_genoff_get_base(0), 0);
        EXPECT_EQ(time_get_ms_u64(), 5'184'000'000u) << "all bases follow base 0";
    });
}

TEST(Time, WithoutARealTimeClockStoredOffsetsAreDropped) {
    files["/nvm/alpha/item_file/time/ats_1"] = kStored;
    pm_rtc_stop(0);
    run([] {
        EXPECT_EQ(time_get_secs(), 0u);
        // Bits 1 to 12: each base that hangs on base 0 is marked, base 0 itself is not.
        EXPECT_EQ(time_genoff_reset_mask(), 0x1FFEu);
        time_write_items();
        // The dropped offset does not stay in the file either, or a later start with a running
        // clock would add it again.
        EXPECT_EQ(files["/nvm/alpha/item_file/time/ats_1"], std::string(8, '\0'));
    });
}

TEST(Time, StoredAgesOverAClockThatBeginsAnew) {
    constexpr std::uint32_t kNext = 400'000'000;
    std::string& item = files["/nvm/alpha/item_file/time/rtc_beginnings"];
    item = std::string("\x00\xA3\xE1\x11\x00\x84\xD7\x17", 8);
    pm_rtc_stop(0);
    run([&] {
        EXPECT_EQ(time_get_rtc_secs(), kNext);
        // Right after a new beginning only the present second has a known age: a second earlier
        // lies before the beginning, a second later has not come yet.
        EXPECT_FALSE(time_knows_age(kNext - 1));
        EXPECT_TRUE(time_knows_age(kNext));
        EXPECT_FALSE(time_knows_age(kNext + 1));
        time_write_items();
        EXPECT_EQ(item, std::string("\x00\x84\xD7\x17\x80\xD5\xD8\x17", 8));

        // 50,000,000 ms are 50,000 s, by which the clock goes on from `kNext`; the file has to
        // move along with it.
        testing_kernel::sleep_ms(50'000'000);
        EXPECT_EQ(time_get_rtc_secs(), kNext + 50'000);
        time_write_items();
        EXPECT_EQ(item, std::string("\x00\x84\xD7\x17\xD0\x98\xD9\x17", 8));
    });
}

TEST(Time, StoredAgesAfterThousandsOfBeginnings) {
    // Only 256 s below the end of 32 bits, so that the day added for the next beginning runs over.
    constexpr std::uint32_t kLast = 0xFFFFFF00;
    std::string& item = files["/nvm/alpha/item_file/time/rtc_beginnings"];
    item = std::string("\0\0\0\0\x00\xFF\xFF\xFF", 8);
    pm_rtc_stop(0);
    run([&] {
        EXPECT_EQ(time_get_rtc_secs(), kLast);
        time_write_items();
        // 0xFFFFFF00 + 86,400 leaves 86,144 in 32 bits.
        EXPECT_EQ(item, std::string("\x00\xFF\xFF\xFF\x80\x50\x01\x00", 8)) << "a day later";
    });
}

// The real-time clock is not stopped here, so the stored beginning still holds and ages are
// counted from it.
TEST(Time, AWakeUpIsNoNewBeginning) {
    files["/nvm/alpha/item_file/time/rtc_beginnings"] =
        std::string("\x00\x84\xD7\x17\x80\xD5\xD8\x17", 8);
    run([&] {
        // The sum, 1,788,102,400, still fits in 32 bits.
        EXPECT_EQ(time_get_rtc_secs(), 400'000'000 + kRtcAtPowerOn);
        EXPECT_FALSE(time_knows_age(399'999'999));
        EXPECT_TRUE(time_knows_age(400'000'020));
    });
}

TEST(Time, BasesThatSync) {
    run([] {
        // Base 2 lies below the first base that syncs, so the time of day keeps its value. Only
        // the stamp changes, as `time_get_ts` falls back on base 2 while the offset of base 1 is
        // 0.
        set_ms(2, kMarchMs);
        EXPECT_EQ(time_get_secs(), kRtcAtPowerOn);
        EXPECT_EQ(time_ts_to_ms(time_get_ts()), kMarchMs) << "stands in while base 1 is not set";
        // Base 9 syncs, so base 1 gets the same offset.
        set_ms(9, kMarchMs + 5000);
        EXPECT_EQ(time_get_ms_u64(), kMarchMs + 5000);
        set_ms(8, kMarchMs);
        EXPECT_EQ(time_get_ms_u64(), kMarchMs);
        set_ms(12, kMarchMs + 9000);
        EXPECT_EQ(time_get_ms_u64(), kMarchMs) << "base 8 has taken over from base 12";
        // A set request for base 0 has no effect; its offset stays that of the real-time clock.
        set_ms(0, kMarchMs);
        EXPECT_EQ(time_genoff_get_offset(0), std::int64_t{kRtcAtPowerOn} * 1000);
    });
}

TEST(Time, ChangesAreToldToSixteenCallbacks) {
    // Static, because a lambda that is passed as a plain function pointer cannot capture.
    static std::vector<std::int64_t> deltas;
    run([] {
        for (std::uint32_t i = 0; i < 17; ++i) {
            time_genoff_add_update_cb(
                time_genoff_get_base(1),
                [](std::uint32_t data, std::int64_t delta) {
                    deltas.push_back(delta);
                    // The new time can already be read here, which the check of `deltas[1]` relies
                    // on.
                    if (data == 0) deltas.push_back(time_get_ms_u64());  // may call back
                },
                i);
        }
        set_ms(1, kMarchMs);
        // 16 callbacks leave one value each and the first leaves a second one; the 17th was not
        // taken.
        EXPECT_EQ(deltas.size(), 17u);
        EXPECT_EQ(deltas[0], 5'184'000'000);
        EXPECT_EQ(deltas[1], std::int64_t{kMarchMs});
        // Setting the same time again still calls all 16, with a difference of 0, which doubles
        // the count to 34.
        set_ms(1, kMarchMs);
        EXPECT_EQ(deltas.back(), 0);
        EXPECT_EQ(deltas.size(), 34u);
    });
}

TEST(Time, ExternalBaseWithGivenUptime) {
    run([] {
        // A record owned by the caller and outside the 13 bases, hence named by `record` rather
        // than `base_id`.
        static time_genoff secure;
        std::uint64_t value = 7;
        time_genoff_args args{};
        args.record = &secure;
        args.operation = kTimeInitExternal;
        time_genoff_opr(&args);
        args.value = &value;
        args.unit = kTimeUnitSecs;
        args.operation = kTimeGetRecord;
        args.marker = kTimeUptimeGiven;
        // The given stamp takes the place of the counter, so the result is exactly 100 s after the
        // real-time clock.
        args.uptime = time_ts_from_secs(100);
        time_genoff_opr(&args);
        EXPECT_EQ(value, kRtcAtPowerOn + 100u);
        // An unknown unit leaves the caller's value untouched.
        args.unit = 9;
        time_genoff_opr(&args);
        EXPECT_EQ(value, kRtcAtPowerOn + 100u);
        args.unit = kTimeUnitUptime;
        time_genoff_opr(&args);
        EXPECT_EQ(value, args.uptime);
    });
}

TEST(Time, StampArithmetic) {
    constexpr std::uint64_t kUnit = 1 << 16;
    EXPECT_EQ(time_ts_add_ticks(0, 24'000), kUnit);
    EXPECT_EQ(time_ts_add_ticks(0, 23'999), 49'149u);
    // One tick adds 2 fractions: 49,151 + 2 = 49,153, which is one unit and 1 over.
    EXPECT_EQ(time_ts_add_ticks(49'151, 1), kUnit + 1);
    EXPECT_EQ(time_ts_add_ms(0, 5), 4 * kUnit);
    // 12,000 * 586 = 7,032,000 ticks, or 293 units.
    EXPECT_EQ(time_ts_add_sclk(0, 12'000), 586 * kUnit / 2);
    EXPECT_EQ(time_ts_to_ms(time_ts_from_ms(kMarchMs)), kMarchMs);
    EXPECT_EQ(time_ts_to_secs(time_ts_from_secs(1'393'286'400)), 1'393'286'400u);
}

TEST(DxiTime, WritesNoMoreThanTheValue) {
    run([] {
        set_ms(1, kMarchMs);
        struct Case {
            std::uint32_t type;
            std::int32_t result;
            std::size_t size;
        };
        // Type, expected result and the number of bytes written; the types at both ends are
        // refused and must write nothing.
        constexpr Case kCases[] = {{15, -2, 0}, {16, 0, 8},  {17, 0, 8},
                                   {18, 0, 4},  {19, 0, 14}, {20, -2, 0}};
        for (const Case& c : kCases) {
            SCOPED_TRACE(c.type);
            // 17 bytes are more than the largest value, 14, so a write past the end of a value
            // shows in the filling.
            std::string buffer(17, '\xAA');
            EXPECT_EQ(dxi_time_get_kernel(c.type, buffer.data()), c.result);
            EXPECT_EQ(buffer.substr(c.size), std::string(17 - c.size, '\xAA'));
        }
        std::uint64_t ms;
        dxi_time_get_kernel(kDxiTimeMs, &ms);
        EXPECT_EQ(ms, kMarchMs);
        // A null buffer gives the same error as an unknown type.
        EXPECT_EQ(dxi_time_get_kernel(kDxiTimeMs, nullptr), -2);
    });
}

}  // namespace
