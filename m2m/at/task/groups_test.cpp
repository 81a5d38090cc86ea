// Groups of commands: what one does while another one is busy.
#include <gtest/gtest.h>

#include <iterator>
#include <string>

#include "m2m/at/task/command.h"
#include "m2m/at/task/group.h"
#include "m2m/m2mb/atp/testing.h"

namespace {

using testing_atp::hosts;
using testing_kernel::sleep_ms;

constexpr std::uint32_t kAlways = M2MB_ATP_WITHOUT_SIM | M2MB_ATP_WITHOUT_PIN;
constexpr char kOk[] = "\r\nOK\r\n";

void finish(M2MB_ATP_T* parser, std::uint16_t instance) {
    m2mb_atp_release(parser, instance, M2MB_ATP_OK, 0);
}
void sleep_and_finish(M2MB_ATP_T* parser, std::uint16_t instance) {
    sleep_ms(1000);
    finish(parser, instance);
}

atptask_ctx* add_group(M2MB_ATP_T* parser, const char* name, atptask_command command) {
    atptask_ctx* group = nullptr;
    EXPECT_EQ(1, atptask_init(&group));
    EXPECT_EQ(1, atptask_cmd_register(parser, name, kAlways, command, nullptr, group));
    return group;
}

void run(void (*body)(M2MB_ATP_T* parser)) {
    testing_atp::run([body](M2MB_ATP_T* parser) {
        for (const int instance : {0, 1}) {
            m2mb_atp_at_command_conf(parser, instance, "E0", 0, nullptr);
        }
        body(parser);
    });
}

TEST(Groups, OneSleepsAndAnotherAnswers) {
    run([](M2MB_ATP_T* parser) {
        const atptask_ctx* slow = add_group(parser, "#SLOW", sleep_and_finish);
        EXPECT_EQ(1, atptask_cmd_register(parser, "#NEXT", kAlways, finish, nullptr, slow));
        EXPECT_EQ(-1, atptask_cmd_register(parser, "#next", kAlways, finish, nullptr, slow));
        add_group(parser, "#QUICK", finish);

        hosts[0].send("AT#SLOW\r");
        EXPECT_EQ(kOk, hosts[1].talk("AT#QUICK\r", 100));
        EXPECT_EQ("", hosts[1].talk("AT#NEXT\r", 500)) << "of the group that is busy";
        EXPECT_EQ("", hosts[0].received());
        sleep_ms(500);
        EXPECT_EQ(kOk, hosts[0].received());
        EXPECT_EQ(kOk, hosts[1].received());
    });
}

TEST(Groups, ACommandThatCannotBeQueuedEnds) {
    run([](M2MB_ATP_T* parser) {
        const atptask_ctx* group = add_group(parser, "#SLOW", sleep_and_finish);
        hosts[0].send("AT#SLOW\r");
        sleep_ms(100);
        const at_group::Command nothing{};
        const at_group::Message filler{
            .parser = parser, .event = 99, .size = 0, .data = nullptr, .command = &nothing};
        while (m2mb_os_q_tx(group->queue, &filler, M2MB_OS_NO_WAIT, 0) == M2MB_OS_SUCCESS) {
        }
        EXPECT_EQ("\r\nERROR\r\n", hosts[1].talk("AT#SLOW\r"));
        sleep_ms(1000);
        EXPECT_EQ(kOk, hosts[0].received());
        EXPECT_EQ(kOk, hosts[1].talk("AT#SLOW\r", 1200)) << "the port works on";
    });
}

// ---- One command

struct Parameter {
    std::optional<std::uint8_t> digit;
    std::optional<bool> choice;
    std::optional<std::uint32_t> number;
    bool operator==(const Parameter&) const = default;
} parameter;

at_task::Answer read_parameters(const at_task::Command& command) {
    parameter = {command.digit(0), command.choice(0), command.number(0, 300)};
    return at_task::kNotAllowed;
}
bool answer_much(const at_task::Command& command) {
    const std::string line(1000, 'x');
    for (int i = 0; i < 30; ++i) {
        if (!command.say("%d%s", i, line.c_str())) return false;
    }
    return command.input.type != M2MB_ATP_EXECUTE;
}
bool answer_long(const at_task::Command& command) {
    return command.say_bytes(std::string(10'000, 'x'));  // more than the port holds
}
constexpr easy_at_cmd kOwnCommands[] = {
    {"#READ", kAlways, at_task::serve<read_parameters>},
    {"#MUCH", kAlways, at_task::serve<answer_much, at_task::kNotSupported>},
    {"#LONG", kAlways, at_task::serve<answer_long, at_task::kNotSupported>},
};

TEST(Command, ReadsItsParameters) {
    static constexpr struct {
        const char* typed;
        Parameter expected;
    } kCases[] = {
        {"", {{}, false, {}}},
        {"=,1", {{}, false, {}}},
        {"=0", {0, false, 0}},
        {"=1", {1, true, 1}},
        {"=2", {2, {}, 2}},
        {"=01", {{}, {}, 1}},
        {"=300", {{}, {}, 300}},
        {"=301", {}},
        {"=+1", {}},
        {"=4294967297", {}},
    };
    run([](M2MB_ATP_T* parser) {
        ASSERT_NE(nullptr, at_task::start_group(parser, kOwnCommands));
        for (const auto& one : kCases) {
            EXPECT_EQ("\r\nERROR\r\n", hosts[0].talk(std::string("AT#READ") + one.typed + '\r'));
            EXPECT_TRUE(one.expected == parameter) << one.typed;
        }
    });
}

TEST(Command, WaitsForASlowHost) {
    run([](M2MB_ATP_T* parser) {
        ASSERT_NE(nullptr, at_task::start_group(parser, kOwnCommands));
        std::string lines;
        for (int i = 0; i < 30; ++i) lines += "\r\n" + std::to_string(i) + std::string(1000, 'x');
        hosts[0].stop_reading();
        hosts[0].send("AT#MUCH?\r");
        sleep_ms(30'000);
        hosts[0].go_on_reading();
        sleep_ms(2000);
        EXPECT_EQ(lines + "\r\n" + kOk, hosts[0].received());
    });
}

TEST(Command, BeginsNoLineAgainThatWasCutOff) {
    run([](M2MB_ATP_T* parser) {
        ASSERT_NE(nullptr, at_task::start_group(parser, kOwnCommands));
        hosts[0].stop_reading();
        hosts[0].send("AT#LONG\r");
        sleep_ms(70'000);
        hosts[0].go_on_reading();
        const std::string answer = hosts[0].talk("", 2000);
        EXPECT_LT(answer.size(), 10'000u);
        EXPECT_TRUE(answer.ends_with("xx\r\nERROR\r\n"));
    });
}

// ---- Groups from a table

easy_at_ctx* group;

void show_settings(M2MB_ATP_T* parser, std::uint16_t instance) {
    const easy_at_command command{parser, instance};
    std::int32_t echo = 9, cmee = 9;
    EXPECT_EQ(1, easy_at_get_echo(&command, &echo));
    EXPECT_EQ(1, easy_at_get_cmee(&command, &cmee));
    easy_at_release_cme(group, &command, 3, "echo %d, errors %d", int(echo), int(cmee));
}

constexpr easy_at_cmd kCommands[] = {
    {"#SETTINGS", kAlways, show_settings},
    {"#DONE", kAlways, finish, nullptr, 1},
};

TEST(Groups, FromATable) {
    run([](M2MB_ATP_T*) {
        group = easy_at_init("a group with a name of more than 31 characters", kCommands,
                             std::size(kCommands));
        ASSERT_NE(nullptr, group);
        EXPECT_EQ(nullptr, easy_at_init("again", kCommands, std::size(kCommands)));

        EXPECT_EQ(1, easy_at_send_urc(group, "#RING"));
        sleep_ms(100);
        EXPECT_EQ("\r\n#RING\r\n\r\n", hosts[0].received());
        EXPECT_EQ("\r\n#RING\r\n\r\n", hosts[1].received());

        EXPECT_EQ(kOk, hosts[0].talk("AT+CMEE=2\r"));
        EXPECT_EQ("\r\n+CME ERROR: echo 0, errors 2\r\n", hosts[1].talk("AT#SETTINGS\r"));
        easy_at_send_urc(group, "#RING");
        sleep_ms(100);
        EXPECT_EQ("", hosts[0].received());
        EXPECT_EQ("\r\n#RING\r\n\r\n", hosts[1].received()) << "where the latest command came from";
        EXPECT_EQ(kOk, hosts[0].talk("AT#DONE\r"));
    });
}

TEST(Groups, Numbers) {
    constexpr struct {
        const char* text;
        int result;
        std::int32_t value = 77;
    } kCases[] = {
        {"-12", 0, -12},
        {"+12", 0, 12},
        {"12a", EASY_AT_BAD_CHARACTER},
        {"", EASY_AT_NO_DIGITS},
        {"+-1", EASY_AT_NO_DIGITS},
        {"99999999999", EASY_AT_OUT_OF_RANGE},
        {nullptr, EASY_AT_MISSING},
    };
    for (const auto& one : kCases) {
        std::int32_t value = 77;
        EXPECT_EQ(one.result, easy_at_str_to_int(one.text, &value));
        EXPECT_EQ(one.value, value);
    }
    std::uint8_t byte = 0;
    EXPECT_EQ(0, easy_at_str_to_uint8("300", &byte));
    EXPECT_EQ(44, byte);
    std::uint32_t number = 0;
    EXPECT_EQ(0, easy_at_hex_to_uint("fF", &number));
    EXPECT_EQ(255U, number);
    EXPECT_EQ(EASY_AT_BAD_CHARACTER, easy_at_str_to_uint("-1", &number));
    char quoted[] = "\"a\"b", plain[] = "ab";
    easy_at_strip_quotes(quoted);
    EXPECT_STREQ("a", quoted);
    easy_at_strip_quotes(plain);
    EXPECT_STREQ("ab", plain);
}

}  // namespace
