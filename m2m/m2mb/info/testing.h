// For tests that need a factory record. They start `flash_driver`.
#pragma once

#include <gtest/gtest.h>

#include <string>

#include "platform/flash/nand/nand.h"

namespace testing_info {

// Its item 3 is 11 22 ... 88.
inline std::string record(char version, char variant = 1) {
    std::string page(nand::kPageSize, '\0');
    page.replace(0, 2, "\xDC\xFE");
    page[2] = version;
    page.replace(7, 8, "\x11\x22\x33\x44\x55\x66\x77\x88");
    page[37] = variant;
    return page;
}

inline void install(const std::string& page) {
    EXPECT_EQ(nand::open("ico")->erase(0), nand::Result::kDone);
    EXPECT_EQ(nand::open("ico")->program(0, 1, page.data()), nand::Result::kDone);
}

}  // namespace testing_info
