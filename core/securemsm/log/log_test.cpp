/*
 * Plays the secure world's part on a ring of its own and checks which messages the log thread
 * makes of it. Each call of `log` writes text, moves the header on, and captures messages for
 * longer than the reader's pause. The tests cover line ends, long lines, wraps, an overtaken
 * reader and rings the driver refuses.
 */
#include "core/securemsm/log/log.h"

#include <gtest/gtest.h>

#include <sstream>

#include "core/services/msg/testing.h"
#include "core/services/timer/testing.h"
#include "platform/bytes/bytes.h"

namespace {

using Lines = std::vector<std::string>;

class Ring {
  public:
    Ring() {
        testing_timer::start();
        EXPECT_EQ(create_scm_buffer(ring_), 0);
        trix_log_set_ring(&ring_);
        EXPECT_EQ(trix_log_driver_init(), 0);
    }

    // Writes as the secure world does, and gives the messages that follow.
    Lines log(const std::string& text) {
        // The text begins behind the four header bytes. The count runs on over all calls, and its
        // quotient and remainder by 4096 become rounds and offset.
        for (const char c : text) ring_.address[4 + written_++ % 4096] = c;
        ByteWriter header(ring_.bytes());
        header.le16(written_ / 4096);
        header.le16(written_ % 4096);

        std::string all;
        testing_msg::capture(&all);
        // Longer than the 100 ms between two looks of the reader.
        testing_kernel::sleep_ms(110);
        testing_msg::capture(nullptr);
        Lines lines;
        std::istringstream in(all);
        for (std::string line; std::getline(in, line);) {
            // Drops the reader's own messages about each pass.
            if (!line.starts_with("=== Log")) lines.push_back(line);
        }
        return lines;
    }

  private:
    scm_buffer ring_{4100};
    std::uint32_t written_ = 0;
};

TEST(SecureLog, CutsTheTextIntoLines) {
    testing_kernel::run([] {
        Ring ring;
        const std::string full(99, 'x');
        EXPECT_EQ(ring.log("a\nb\r\nc\rd"), (Lines{"a", "b", "c", "d"}));
        EXPECT_EQ(ring.log(""), Lines{});
        EXPECT_EQ(ring.log(full + "\n"), Lines{full});
        // 250 is 99 + 99 + 52.
        EXPECT_EQ(ring.log(std::string(250, 'x')), (Lines{full, full, std::string(52, 'x')}));
    });
}

TEST(SecureLog, FollowsAWrapAndGoesOnBehindAWriterThatHasPassedIt) {
    testing_kernel::run([] {
        Ring ring;
        ring.log(std::string(4090, 'x'));
        // 13 characters from offset 4090: six fit before the end, seven go to the start.
        EXPECT_EQ(ring.log("over the end\n"), Lines{"over the end"});
        // 512 lines of 8 bytes fill the ring exactly, the others overrun it. The reader resumes
        // one byte past the writer, so the first line lacks its "1".
        for (const int eights : {512, 600, 1100}) {
            std::string text;
            for (int i = 0; i < eights; ++i) text += "1234567\n";
            Lines expected(512, "1234567");
            expected[0] = "234567";
            EXPECT_EQ(ring.log(text), expected) << eights;
        }
    });
}

TEST(SecureLog, NeedsARingOfTheRightSize) {
    testing_kernel::run([] {
        EXPECT_EQ(trix_log_driver_init(), -1);
        // Room for the text, but not for the header.
        scm_buffer small(4096);
        ASSERT_EQ(create_scm_buffer(small), 0);
        trix_log_set_ring(&small);
        EXPECT_EQ(trix_log_driver_init(), -1);
    });
}

}  // namespace
