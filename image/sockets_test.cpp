// Sockets in the running image.
#include <gtest/gtest.h>

#include "image/testing/module.h"

namespace {

TEST(Sockets, TheSampleEchoes) {
    const testing_image::Folder folder;
    testing_image::install(folder, {ONLINE_IMAGE});
    testing_image::Module module(folder);
    // Five echoed characters and six of "\r\nOK\r\n" make eleven. Later answers come without an
    // echo, as the comparisons below expect.
    ASSERT_EQ(module.talk("ATE0\r", 11), "ATE0\r\r\nOK\r\n");
    ASSERT_TRUE(testing_host::eventually(
        [&] { return module.ask(R"(AT#NETECHO="::1",7,2,1)").starts_with("\r\n#NETECHO: 1,0"); }));

    // The pair 1980 and 1981 tests both sides of a limit: the first comes back whole, the second
    // gives 0 bytes and 12. Such failures still end in OK, unlike the third parameter 3 below.
    const std::pair<std::string, std::string> exchanges[] = {
        {R"("127.0.0.1",7,1,200000)", "200000,0"}, {R"("::1",7,1,200000)", "200000,0"},
        {R"("::1",7,2,1000)", "1000,0"},           {R"("127.0.0.1",7,2,1980)", "1980,0"},
        {R"("127.0.0.1",7,2,1981)", "0,12"},       {R"("127.0.0.1",9,1,10)", "0,7"},
        {R"("127.0.0.1",9,2,10)", "0,7"},
    };
    for (const auto& [parameters, answer] : exchanges) {
        EXPECT_EQ(module.ask("AT#NETECHO=" + parameters),
                  "\r\n#NETECHO: " + answer + "\r\n\r\nOK\r\n");
    }
    EXPECT_EQ(module.ask(R"(AT#NETECHO="::1",7,3,10)"), "\r\nERROR\r\n");
}

}  // namespace
