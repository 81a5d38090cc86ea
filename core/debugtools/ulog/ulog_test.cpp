/*
 * Checks the logs from creation to formatted text, inside the simulated kernel. text_of() reads a
 * whole log back as lines, which the tests compare with what was written, what the ring pushed out
 * and what was refused.
 */
#include "core/debugtools/ulog/ulog.h"

#include <gtest/gtest.h>

#include <string>

#include "core/kernel/testing.h"
#include "core/memory/heap.h"

namespace {

std::string text_of(ULogHandle log) {
    std::string text;
    ulog_read(
        log,
        [](void* out, std::uint64_t, const char* line) {
            *static_cast<std::string*>(out) += std::string(line) + "\n";
        },
        &text);
    return text;
}

TEST(ULog, ArgumentsOfAllWidthsComeBack) {
    testing_kernel::run([] {
        ULogHandle log, again;
        ASSERT_EQ(ULogFront_CreateLog(&log, "Test Log", 512, 0x10301, 1), 0);
        ASSERT_EQ(ULogFront_CreateLog(&again, "Test Log", 1024, 0x10301, 1), 0);
        EXPECT_EQ(log, again);
        EXPECT_EQ(ulog_find("Other"), nullptr);

        ulog_header(log, "Content-Type: text/tagged-log-1.0;");
        // Four words: one for the text's address, two for the 64-bit number and one for -5.
        EXPECT_EQ(ULogFront_Printf(log, 4, "%s %llu %d", "count", 1ull << 40, -5), 0);
        // Eleven words are one more than a record holds.
        EXPECT_EQ(ULogFront_Printf(log, 11, "%d", 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0), -1);
        EXPECT_EQ(ULogFront_Printf(nullptr, 0, "lost"), -1);
        EXPECT_EQ(text_of(log), "Content-Type: text/tagged-log-1.0;\ncount 1099511627776 -5\n");
    });
}

TEST(ULog, NewRecordsPushOutTheOldest) {
    testing_kernel::run([] {
        ULogHandle log;
        ASSERT_EQ(ULogFront_CreateLog(&log, "Ring", 63, 0, 0), 0);  // 15 words: three records
        // Each record takes 4 + 1 = 5 words, so the 15-word ring keeps the last three.
        for (int i = 0; i < 100; ++i) ASSERT_EQ(ULogFront_Printf(log, 1, "%d", i), 0);
        EXPECT_EQ(text_of(log), "97\n98\n99\n");
        // This record takes 10 words: 97 and 98 go, 99 stays.
        ASSERT_EQ(ULogFront_Printf(log, 6, "%d%d%d%d%d%d", 1, 2, 3, 4, 5, 6), 0);
        EXPECT_EQ(text_of(log), "99\n123456\n");
        // Takes 14 of the 15 words, so nothing else can stay; the empty format gives an empty
        // line.
        EXPECT_EQ(ULogFront_Printf(log, 10, "", 1, 2, 3, 4, 5, 6, 7, 8, 9, 10), 0);
        EXPECT_EQ(text_of(log), "\n");
    });
}

TEST(ULog, WithoutBufferNothingIsKept) {
    testing_kernel::run([] {
        ULogHandle log;
        ASSERT_EQ(ULogFront_CreateLog(&log, "therm Info", 0, 0, 0), 0);
        // Made with 0 bytes, the log exists but is not enabled, so the record is refused and not
        // stored for later.
        EXPECT_EQ(ULogFront_Printf(log, 0, "early"), -1);
        EXPECT_EQ(ULogCore_Enable(log), -1);
        ASSERT_EQ(ULogFront_CreateLog(&log, "therm Info", 2048, 0, 0), 0);
        EXPECT_EQ(ULogCore_Enable(log), 0);
        EXPECT_EQ(ULogFront_Printf(log, 0, "kept"), 0);
        EXPECT_EQ(text_of(log), "kept\n");
    });
}

TEST(ULog, TwoWhoGiveALogItsBufferAtOnceLeaveOne) {
    testing_kernel::run([] {
        static ULogHandle log;
        ASSERT_EQ(ULogFront_CreateLog(&log, "Shared", 0, 0, 0), 0);
        {
            Lock busy(heap::record().mutex);  // both wait for their memory
            for (const char* text : {"first", "second"}) {
                testing_kernel::spawn("user", 50, [text] {
                    ULogFront_CreateLog(&log, "Shared", 512, 0, 0);
                    ULogFront_Printf(log, 0, text);
                });
            }
        }
        // Had the second thread's buffer replaced the first one's, the line "first" would be
        // missing.
        EXPECT_EQ(text_of(log), "first\nsecond\n");
    });
}

}  // namespace
