#include "dataservices/location/store/store.h"

#include <gtest/gtest.h>

#include "core/kernel/testing.h"
#include "core/services/msg/testing.h"
#include "core/storage/efs/testing.h"
#include "dataservices/location/store/loc_misc_utils.h"
#include "dataservices/location/task/testing.h"
#include "platform/flash/testing.h"

namespace {

using testing_efs::content;
using testing_efs::put;

void run(const std::function<void()>& body) {
    const testing_flash::Folder folder;
    testing_location::run_with_clocks(body);
}

TEST(LocationDatabase, FindsAValueOnlyOnAWholeLineOfItsKey) {
    const struct {
        const char *text, *value;
    } kCases[] = {
        {"ab=1\na=2\n", "2"},   {"\r\n \ta= \t2 3 \r\n", "2 3"},
        {"a=2", nullptr},       {"", nullptr},
        {"b=a=1\n", nullptr},   {"a =1\n", nullptr},
        {"a=\nb=2\n", nullptr}, {"junk\na=4\n", "4"},
    };
    run([&] {
        loc::List<char> value;
        EXPECT_EQ(LocDBIface::read("/db", "a", &value), -1);
        for (const auto& row : kCases) {
            put("/db", row.text);
            EXPECT_EQ(LocDBIface::read("/db", "a", &value), row.value ? 0 : -1) << row.text;
            EXPECT_TRUE(row.value == nullptr || loc::view(value) == row.value) << row.text;
        }
    });
}

TEST(LocationDatabase, ChangesAnEntryInItsPlace) {
    const struct {
        const char *before, *key, *value;
        int result;
        const char* after;
    } kCases[] = {
        {"a=1\nb=2\nc=3\n", "b", "5", 0, "a=1\nb=5\nc=3\n"},
        {"a=1\n", " b\t", " 22\n", 0, "a=1\nb=22\n"},
        {"a=1", "b", "2", 0, "a=1\nb=2\n"},
        {"a=1\nb=2", "b", "3", -1, "a=1\nb=3\n"},
        {"", "a", "1", 0, "a=1\n"},
        {"a=1\n", "a", "x=y", -1, "a=1\n"},
        {"a=1\n", "a\nb", "1", -1, "a=1\n"},
        {"a=1\n", "a", " ", -1, "a=1\n"},
    };
    run([&] {
        EXPECT_EQ(LocDBIface::write("/db", "new", "1"), 0);
        EXPECT_EQ(content("/db"), "new=1\n");
        for (const auto& row : kCases) {
            put("/db", row.before);
            EXPECT_EQ(LocDBIface::write("/db", row.key, row.value), row.result) << row.after;
            EXPECT_EQ(content("/db"), row.after);
        }
    });
}

TEST(LocationPcid, IsReadLowByteFirst) {
    run([] {
        put("/location/pcid.data", "\x01\x02\x03\x04\x05\x06\x07\x08");
        EXPECT_EQ(loc_get_pcid(), 0x0807060504030201u);
    });
}

TEST(LocationPcid, IsMadeAndStoredOnce) {
    run([] {
        std::string log;
        testing_msg::capture(&log);
        const std::uint64_t pcid = loc_get_pcid();
        testing_msg::capture(nullptr);
        EXPECT_NE(pcid, 0u);
        EXPECT_EQ(log.find("failed"), log.npos) << log;
        EXPECT_EQ(content("/location/pcid.data"),
                  std::string(reinterpret_cast<const char*>(&pcid), 8));
        testing_kernel::sleep_ms(1000);
        EXPECT_EQ(loc_get_pcid(), pcid);
    });
}

TEST(LocationClock, CountsUnixTimeFrom1970) {
    run([] {
        const time_julian_type now{2024, 1, 1, 0, 0, 0, 0};
        ASSERT_TRUE(time_set_julian(&now));
        EXPECT_TRUE(LocOSIface::isTimeValid());
        EXPECT_EQ(LocOSIface::unixTime().seconds, 1'704'067'200u);
        EXPECT_EQ(LocOSIface::timeOfDaySeconds(), 1'388'102'400u);
    });
}

TEST(LocationTexts, FindAHeaderAtTheStartOfALineOnly) {
    const struct {
        const char *header, *value;
    } kCases[] = {
        {"HTTP/1.1 302\r\nlOcAtIoN: \thttp://a/b c\r\n\r\n", "http://a/b"},
        {"HTTP/1.1 302\r\nContent-Location: x\r\n\r\n", "none"},
        {"HTTP/1.1 302\r\n\r\nLocation: x\r\n", "none"},
        {"Location:\r\nA: b\r\n", "none"},
        {"Location:x", "x"},
    };
    for (const auto& row : kCases) {
        EXPECT_EQ(loc_util_http_header_value("Location:", row.header).value_or("none"), row.value);
    }
}

TEST(LocationTexts, ReadNumbersAndFields) {
    EXPECT_EQ(loc_util_string_to_uint64("12345678901234567890"), 1234567890123456789u);
    EXPECT_EQ(loc_util_string_to_uint64("12x"), 0u);
    EXPECT_EQ(loc_util_string_to_double("-12.25"), -12.25);
    EXPECT_EQ(loc_util_string_to_double("1.2.3"), 0);
    EXPECT_EQ(loc_util_string_to_int(" -42x1"), -42);
    EXPECT_STREQ(loc_util_double_to_string(-0.5).text, "-0.5000000");
    std::string_view fields[3];
    EXPECT_EQ(loc_util_split_string("a,", fields, ','), 2);
    EXPECT_EQ(loc_util_split_string("a,,c,d", fields, ','), 3);
    EXPECT_EQ(fields[2], "c");
}

}  // namespace
