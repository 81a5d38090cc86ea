/*
 * Compares the ring's bytes with records put together by hand. The tests send messages or call
 * f3_trace_save() directly, then read the ring through f3_trace_header. Each expects its first
 * record at offset 0, so each needs the trace in its initial state and not as another test left
 * it.
 */
#include "core/services/diag/f3_trace/f3_trace.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "core/services/msg/msg.h"
#include "core/storage/efs/efs.h"
#include "platform/bytes/bytes.h"
#include "platform/flash/testing.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

constexpr msg_const_rec kHigh{1, 5, kMsgHigh, "high", "a.cpp"};
constexpr msg_const_rec kLow{2, 5, kMsgLow, "low", "a.cpp"};

constexpr std::uint8_t kHighAndMore = (kMsgHigh | kMsgError | kMsgFatal) << 3;

// Wraps as the trace does, so `from` may lie beyond the end: 65540 reads from 4.
Bytes ring(std::size_t from, std::size_t count) {
    Bytes bytes;
    for (std::size_t i = 0; i < count; ++i) {
        bytes.push_back(f3_trace_header->ring[(from + i) % sizeof f3_trace_header->ring]);
    }
    return bytes;
}

Bytes record(std::uint16_t descriptor, const msg_const_rec& site, const Bytes& rest = {}) {
    Bytes bytes(10);
    ByteWriter out(bytes);
    out.le32(0xA55A6BB6);
    out.le16(descriptor);
    out.le32(err_word(&site));
    bytes.insert(bytes.end(), rest.begin(), rest.end());
    return bytes;
}

// Four of the eight messages are kept. 0x200C has no arguments although 7 was sent, as `detail`
// did not ask for them; 0x202F is kind 2 with a time; 0x220B has two arguments of two bytes. The
// last kLow is kept despite its level because it comes with a time. The four zeros show that
// nothing follows.
TEST(F3Trace, KeepsWhatItsLevelsName) {
    const std::uint64_t time = 0x99887766'55443322;
    msg_send(&kHigh);  // the trace is off
    f3_trace_set_control(kF3TraceOn, kHighAndMore);
    msg_send(&kLow);
    msg_send_1(&kHigh, 7);
    f3_trace_set_control(kF3TraceOn, kHighAndMore | kF3TraceArguments | kF3TraceTime);
    f3_trace_save(&kHigh, nullptr, 0, &time, 2);
    const std::uint32_t words[] = {0x12, 0x1234};
    f3_trace_save(&kHigh, words, 2, &time, 0);
    f3_trace_save(&kHigh, words, 2, &time, 3);  // no such kind
    f3_trace_set_control(kF3TraceOn | kF3TraceOnlySent, 0);
    msg_send(&kHigh);
    f3_trace_save(&kLow, nullptr, 0, &time, 0);

    Bytes expected;
    for (const Bytes& part : {
             record(0x200C, kHigh),
             record(0x202F, kHigh, {0x22, 0x33, 0x44, 0x55, 0x66, 0x77}),
             record(0x220B, kHigh, {0x22, 0x33, 0x44, 0x55, 0x66, 0x77, 0x12, 0, 0x34, 0x12}),
             record(0x200C, kLow),
             Bytes{0, 0, 0, 0},
         }) {
        expected.insert(expected.end(), part.begin(), part.end());
    }
    EXPECT_EQ(ring(0, expected.size()), expected);
    EXPECT_EQ(f3_trace_header->self, f3_trace_header);
    EXPECT_EQ(f3_trace_init(), 0);
}

// 6553 records of 10 bytes reach offset 65530. The next lies across the end, and the one after it
// begins at 4.
TEST(F3Trace, GoesOnAtItsBegin) {
    f3_trace_set_control(kF3TraceOn, kHighAndMore);
    for (int i = 0; i < 6553; ++i) msg_send(&kHigh);
    f3_trace_set_control(kF3TraceOn, kMsgLow << 3);
    msg_send(&kLow);
    msg_send(&kLow);
    EXPECT_EQ(ring(65530, 10), record(0x200C, kLow));
    EXPECT_EQ(ring(65540, 10), record(0x200C, kLow));
}

TEST(F3Trace, FilesOverrideTheBoard) {
    const testing_flash::Folder folder;
    f3_trace_devcfg_init();
    msg_send(&kHigh);
    // The record's first word, lowest byte first.
    ASSERT_EQ(ring(0, 4), (Bytes{0xB6, 0x6B, 0x5A, 0xA5}));

    const std::string item = "/nv/item_files/f3_trace/config/f3_trace_control";
    // A control byte of zero lacks kF3TraceOn, so the outlet is removed again.
    efs_put(item.c_str(), "\0", 1, kEfsCreate | kEfsDirectories, 0777);
    f3_trace_nv_init();
    EXPECT_EQ(msg::outlets.trace, nullptr);
    char listed[48];
    // The path has 47 characters, and the line break makes 48.
    EXPECT_EQ(efs_get("/nv/item_files/conf/f3_trace0.conf", listed, 48), 48);
    EXPECT_EQ(std::string(listed, 48), item + "\n");
}

}  // namespace
