#include "platform/bytes/bytes.h"

#include <gtest/gtest.h>

#include <vector>

TEST(ByteReader, ReadsBothOrdersAndStopsAtTheEnd) {
    const std::uint8_t data[] = {0x01, 0x02, 0x03, 0x04, 0x05, 0x06, 0x07, 0x08, 0x09};
    ByteReader in(data);
    EXPECT_EQ(in.u8(), 0x01);
    EXPECT_EQ(in.le16(), 0x0302);
    EXPECT_EQ(in.be32(), 0x04050607u);
    EXPECT_EQ(in.le32(), 0u);  // two bytes are left
    EXPECT_FALSE(in.ok());
    EXPECT_EQ(in.u8(), 0u);  // and stay unread: the record is broken
    EXPECT_TRUE(in.rest().empty());
}

TEST(ByteReader, ALengthBeyondTheEndGivesNothing) {
    const std::uint8_t data[] = {0xFF, 0xFF, 0xAA};
    ByteReader in(data);
    std::uint8_t kept = 0x55;
    EXPECT_TRUE(in.bytes(in.le16()).empty());
    EXPECT_FALSE(in.copy(&kept, 1));
    EXPECT_EQ(kept, 0x55);
}

TEST(ByteWriter, WritesBothOrdersAndNeverPastTheEnd) {
    std::uint8_t buffer[8] = {};
    ByteWriter out(buffer, 7);
    out.le16(0x0102);
    out.be32(0x03040506);
    EXPECT_TRUE(out.ok());
    out.le16(0xFFFF);
    EXPECT_FALSE(out.ok());
    EXPECT_EQ(out.size(), 6u);
    const std::vector<std::uint8_t> expected = {2, 1, 3, 4, 5, 6, 0, 0};
    EXPECT_EQ(std::vector<std::uint8_t>(buffer, buffer + 8), expected);
}
