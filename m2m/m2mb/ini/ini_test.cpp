#include "m2m/m2mb/ini/ini.h"

#include <gtest/gtest.h>

#include <string>

namespace {

std::string seen;

int parse(std::string_view text, M2MB_INI_DIALECT dialect = M2MB_INI_PLAIN) {
    seen.clear();
    return m2mb_ini_parse_fd(
        text,
        [](void*, const char* section, const char* key, const char* value) {
            seen += std::string(section) + "|" + key + "|" + value + "\n";
            return std::string_view(key) != "bad";
        },
        nullptr, dialect);
}

TEST(Ini, UnderstandsLines) {
    const struct {
        std::string text;
        const char* seen;
        int first_bad = 0;
    } kCases[] = {
        {"name = app.bin  ; remark", "|name|app.bin\n"},
        {"\r\n# x\r\n ; y=1\r\n[exe]\r\na:b;c\r\n", "exe|a|b;c\n"},
        {"[m2m\nx\ny=", "|y|\n", 1},
        {"a=1\nbad=2\n=\n\nworse", "|a|1\n|bad|2\n||\n", 2},
        {"[" + std::string(30, 's') + "]\n" + std::string(50, 'k') + "=v",
         "sssssssssssssssssss|kkkkkkkkkkkkkkkkkkkkkkkkkkkkkkkkkkkkkkk|v\n"},
    };
    for (const auto& one : kCases) {
        EXPECT_EQ(one.first_bad, parse(one.text)) << one.text;
        EXPECT_EQ(one.seen, seen) << one.text;
    }
    parse("a=" + std::string(147, '1') + "b=2");
    EXPECT_EQ("|a|" + std::string(147, '1') + "\n|b|2\n", seen) << "a line too long is two";
}

TEST(Ini, DialectsDifferInMarkIndentationAndLength) {
    const std::string kLong(198, '1');
    const struct {
        std::string text, plain, extended;
    } kCases[] = {
        {"\xEF\xBB\xBF[s]\na=1", "|a|1\n", "s|a|1\n"},
        {"a=1\n\xEF\xBB\xBF[s]\nb=2", "|a|1\n|b|2\n", "|a|1\n|b|2\n"},
        {"a=1\r\n\t b=2\r\n ; x\r\n c", "|a|1\n|b|2\n", "|a|1\n|a|1b=2\n|a|1b=2c\n"},
        {"a=1\n[s]\n b=2", "|a|1\ns|b|2\n", "|a|1\ns|b|2\n"},
        {"a=" + kLong + "\r\n", "|a|" + kLong.substr(51) + "\n", "|a|" + kLong + "\n"},
    };
    for (const auto& one : kCases) {
        parse(one.text);
        EXPECT_EQ(one.plain, seen) << one.text;
        parse(one.text, M2MB_INI_EXTENDED);
        EXPECT_EQ(one.extended, seen) << one.text;
    }
}

}  // namespace
