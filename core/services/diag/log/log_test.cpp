#include "core/services/diag/log/log.h"

#include <gtest/gtest.h>

#include <functional>

#include "core/services/diag/diagbuf/testing.h"
#include "core/services/diag/diagpkt/diagpkt.h"
#include "core/services/diag/heaps/diag_heaps.h"
#include "core/services/time/time.h"
#include "core/services/timer/testing.h"
#include "platform/bytes/bytes.h"

namespace {

using testing_diagbuf::Bytes;
using testing_diagbuf::framed;
using testing_diagbuf::port;

// 0 when it is refused.
std::uint8_t command(const Bytes& request) {
    auto* response = static_cast<std::uint8_t*>(
        log_mask_command(request.data(), static_cast<std::uint16_t>(request.size())));
    const std::uint8_t operation = response[0] == request[0] ? response[6] : 0;
    diagpkt_free(response);
    return operation;
}
void all(std::uint8_t on) { command({115, 4, 0, 0, on, 0, 0, 0}); }

void run(std::function<void()> body) {
    testing_kernel::run([&] {
        testing_timer::start();
        testing_diagbuf::start();
        diag_heaps_init();
        log_init();
        body();
    });
}

Bytes sent() {
    EXPECT_EQ(diagbuf_drain(0), 0);
    return std::exchange(port.sent, {});
}

TEST(Log, SendsARecord) {
    run([] {
        EXPECT_EQ(log_alloc(0x1234, 16), nullptr);
        all(1);
        auto* record = static_cast<std::uint8_t*>(log_alloc(0x1234, 20));
        record[12] = 0xAB;
        log_shorten(record, 14);
        log_shorten(record, 18);
        log_commit(record);
        EXPECT_EQ(sent(),
                  framed({16, 0, 14, 0, 14, 0, 0x34, 0x12, 0, 0, 0, 0, 0, 0, 0, 0, 0xAB, 0}));

        log_free(log_alloc(0x1234, 20));
        EXPECT_TRUE(sent().empty());
    });
}

TEST(Log, SubmitsACopy) {
    run([] {
        all(1);
        const Bytes record{14, 0, 0x34, 0x12, 1, 2, 3, 4, 5, 6, 7, 8, 'o', 'k'};
        const std::uint32_t parameter = 0x01020304;
        EXPECT_EQ(log_submit_ext(record.data(), 1, &parameter), 1);
        Bytes packet{152, 1, 1, 0, 4, 3, 2, 1, 16, 0, 14, 0};
        packet.insert(packet.end(), record.begin(), record.end());
        EXPECT_EQ(sent(), framed(packet));

        EXPECT_EQ(log_submit_ext(record.data(), 1, nullptr), 0);
        EXPECT_EQ(log_submit_ext(record.data(), 2, &parameter), 0);
    });
}

TEST(Log, TellsWhenTheClockIsSet) {
    run([] {
        all(1);
        const std::uint8_t body[] = {1, 2};
        time_outlet.log_change(body, sizeof body);
        EXPECT_EQ(sent(), framed({16, 0, 14, 0, 14, 0, 0xA8, 0x15, 0, 0, 0, 0, 0, 0, 0, 0, 1, 2}));
    });
}

TEST(Log, RefusesOtherLengths) {
    run([] {
        all(1);
        EXPECT_EQ(log_alloc(1, 12), nullptr);
        EXPECT_EQ(log_alloc(1, 6173), nullptr);
        log_commit(log_alloc(1, 6172));
        EXPECT_EQ(sent().size(), 6180u);
    });
}

TEST(Log, TheHostChoosesCodes) {
    run([] {
        auto* refusal = static_cast<std::uint8_t*>(log_mask_command("\x73", 1));
        EXPECT_EQ(*refusal, kDiagBadParameters);
        diagpkt_free(refusal);
        all(1);
        EXPECT_EQ(command({115, 3, 0x34, 0x12, 0x34, 0x12, 0, 0, 0, 0, 0, 0}), 1);
        EXPECT_EQ(log_status(0x1234), 0);
        EXPECT_EQ(log_status(0x1235), 1);
        EXPECT_EQ(log_status(0x1F9F), 1);
        EXPECT_EQ(log_status(0x1FA0), 0);
        EXPECT_EQ(command({115, 3, 0xA0, 0x1F, 0xA0, 0x1F, 0, 0, 1, 0, 0, 0}), 0);
        EXPECT_EQ(log_status(0x1FA0), 0);
        all(0);
        EXPECT_EQ(log_status(0x1235), 0);
    });
}

}  // namespace
