#include "core/services/diag/diag.h"

#include <gtest/gtest.h>

#include "core/services/diag/testing.h"

using testing_diag::answer;
using testing_diag::bytes;
using testing_diag::hex;
using testing_diag::host;

namespace {

TEST(Diag, AnswersOverThePort) {
    testing_diag::run([] {
        std::string forty;
        for (char c = 1; c < 0x28; ++c) forty += c;
        const struct {
            std::string sent;
            const char* received;
        } cases[] = {
            {bytes("7D 5D 01 00 00 C8 77 7E"),
             "7D 5D 01 01 00 19 00 00 00 00 00 81 00 F4 01 FA 01 E8 03 EF 03 D0 07 D8 07 B8 0B C6 "
             "0B A0 0F AA 0F 94 11 E8 11 F8 11 08 12 88 13 AC 13 7C 15 8D 15 70 17 C1 17 64 19 79 "
             "19 58 1B 5B 1B BC 1B C7 1B 20 1C 21 1C 40 1F 40 1F 34 21 53 21 28 23 30 23 B8 24 D0 "
             "24 1C 25 31 25 D8 27 E2 27 0B 28 0F 28 3C 28 3C 28 6E 28 89 28 A0 28 AF 28 B6 CB 7E"},
            {bytes("4B 12 1A 9E 7E"), "15 4B 12 B9 EB 7E"},
            {bytes("C8") + forty + bytes("51 CA 7E"),
             "13 C8 01 02 03 04 05 06 07 08 09 0A 0B 0C 0D 0E 0F 7F AE 7E"},
            {bytes("7D 5D 01 00 00 C9 77 7E"), ""},
            {bytes("7E 7E 7E"), ""},
            {"", ""},
        };
        for (const auto& [sent, received] : cases) EXPECT_EQ(hex(answer(sent)), received);
    });
}

}  // namespace
