#include "image/factory_files.h"

#include <gtest/gtest.h>

#include <regex>

#include "platform/flash/files.h"
#include "platform/flash/nand/nand.h"
#include "platform/flash/testing.h"
#include "platform/testing/host.h"

namespace {

std::string record_page(std::uint32_t offset) {
    std::string page(nand::kPageSize, '\0');
    EXPECT_EQ(nand::open("ico")->read(offset / nand::kPageSize, 1, page.data()),
              nand::Result::kDone);
    return page;
}

TEST(FactoryFiles, TheRecordIsWrittenOnlyIntoANewPartition) {
    const testing_flash::Folder folder;
    factory_files_provision();
    const std::string made = record_page(0);
    EXPECT_EQ(made.substr(0, 3), "\xDC\xFE\x02");
    EXPECT_NE(made.substr(7, 8), std::string(8, '\0'));
    EXPECT_EQ(made[37], 1);
    EXPECT_EQ(record_page(0x100000).substr(0, 8), std::string("\xEF\xBE\xA5\xA5\1\0\0\0", 8));

    factory_files_provision();
    EXPECT_EQ(record_page(0), made);

    ASSERT_EQ(nand::open("ico")->erase(0), nand::Result::kDone);
    factory_files_provision();
    EXPECT_EQ(record_page(0), std::string(nand::kPageSize, '\xFF'));
}

TEST(FactoryFiles, AFirstStartThatIsCutShortIsMadeGoodByTheNext) {
    for (const auto torn : {flash::TornWrite::kHalf, flash::TornWrite::kUnreadable}) {
        int end = hw::kResetStatus;
        for (unsigned cut = 1; end == hw::kResetStatus; ++cut) {
            SCOPED_TRACE(cut);
            const testing_flash::Folder folder;
            end = folder.start([&] {
                flash::cut_power_at(cut, torn);
                factory_files_provision();
            });
            EXPECT_EQ(0, folder.start([] {
                factory_files_provision();
                EXPECT_EQ(record_page(0).substr(0, 3), "\xDC\xFE\x02");
                EXPECT_EQ(record_page(0x100000).substr(0, 8),
                          std::string("\xEF\xBE\xA5\xA5\1\0\0\0", 8));
            }));
        }
        EXPECT_EQ(0, end);
    }
}

TEST(FactoryFiles, AFirstStartOnAFullDiskIsMadeGoodByTheNext) {
    constexpr int kHadRoom = 3;
    int end = 0;
    for (unsigned growth = 1; end == 0; ++growth) {
        SCOPED_TRACE(growth);
        const testing_flash::Folder folder;
        end = folder.start([&] {
            if (!testing_flash::fills_up(growth, factory_files_provision))
                std::quick_exit(kHadRoom);
        });
        EXPECT_EQ(0, folder.start([] {
            factory_files_provision();
            EXPECT_EQ(record_page(0).substr(0, 3), "\xDC\xFE\x02");
        }));
        for (const char* name :
             {"safe/lwm2m_factory.ini", "datatx/bootstrap.ini", "datatx/lwm2m_cfg"})
            EXPECT_NE("", testing_host::read_file(folder.path() + "/files/" + name)) << name;
    }
    EXPECT_EQ(kHadRoom, end);
}

TEST(FactoryFiles, TheAgentsSecretsAreAddedToAnOlderFileAndThenKept) {
    const testing_flash::Folder folder;
    const auto secrets = [&] {
        factory_files_provision();
        return testing_host::read_file(folder.path() + "/files/safe/lwm2m_factory.ini");
    };
    const std::string first = secrets();
    EXPECT_TRUE(std::regex_search(first, std::regex("\nSTORAGE_CIPHER=[0-9A-Za-z]{35}\n")))
        << first;
    EXPECT_EQ(first, secrets());

    const std::string older = "[LWM2M]\nMINE=1";
    ASSERT_EQ(
        flash::replace(flash::Path("/safe/lwm2m_factory.ini"), older.data(), older.size(), {}),
        fs_error::kNone);
    const std::string second = secrets();
    EXPECT_TRUE(second.starts_with(older + "\nSTORAGE_CIPHER=")) << second;
    EXPECT_EQ(second.find(first.substr(first.find('='), 36)), second.npos);
}

TEST(FactoryFiles, TheLwm2mClientIsSetUpAndStaysOff) {
    const testing_flash::Folder folder;
    factory_files_provision();
    const std::string datatx = folder.path() + "/files/datatx/";
    EXPECT_EQ(
        testing_host::read_file(datatx + "bootstrap.ini"),
        R"({"bn":"/0/0/","e":[{"n":"0","sv":"coap://10.0.2.2:5683"},{"n":"1","bv":false},{"n":"2","v":3},{"n":"10","v":101}]}
{"bn":"/1/0/","e":[{"n":"0","v":101},{"n":"1","v":200},{"n":"6","bv":true},{"n":"7","sv":"UQ"}]}
)");
    EXPECT_TRUE(std::regex_match(
        testing_host::read_file(datatx + "lwm2m_cfg"),
        std::regex("\\{ACK_TIMEOUT=300;PER_REGSTATUS_FEAT=0;WAIT_TIME_TO_TRIGGER_NEXT_REG_CYCLE=30;"
                   "APN_SECRET=[0-9A-Za-z]{8};\\}\n")));
    EXPECT_FALSE(std::filesystem::exists(datatx + "lwm2m_app_autostart"));
}

}  // namespace
