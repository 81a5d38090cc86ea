#include "image/factory_files.h"

#include <gtest/gtest.h>

#include "platform/flash/nand/nand.h"
#include "platform/flash/testing.h"

namespace {

std::string first_page() {
    std::string page(nand::kPageSize, '\0');
    EXPECT_EQ(nand::open("ico")->read(0, 1, page.data()), nand::Result::kDone);
    return page;
}

TEST(FactoryFiles, TheRecordIsWrittenOnlyIntoANewPartition) {
    const testing_flash::Folder folder;
    factory_files_provision();
    const std::string made = first_page();
    EXPECT_EQ(made.substr(0, 3), "\xDC\xFE\x02");
    EXPECT_NE(made.substr(7, 8), std::string(8, '\0'));
    EXPECT_EQ(made[37], 1);

    factory_files_provision();
    EXPECT_EQ(first_page(), made);

    ASSERT_EQ(nand::open("ico")->erase(0), nand::Result::kDone);
    factory_files_provision();
    EXPECT_EQ(first_page(), std::string(nand::kPageSize, '\xFF'));
}

}  // namespace
