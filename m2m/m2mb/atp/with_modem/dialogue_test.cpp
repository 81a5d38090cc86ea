// What a host's program reads for what it types.
#include <gtest/gtest.h>

#include <string>
#include <string_view>

#include "core/storage/efs/efs.h"
#include "m2m/m2mb/atp/with_modem/testing.h"

namespace {

using namespace std::string_literals;
using testing_atp::host;
using testing_atp::hosts;
using testing_atp::script;

std::string talk(std::string_view text) { return host.talk(text); }

// A command with a task of its own.
struct Handler {
    const char* name;
    std::uint32_t flags;
    void (*handle)(M2MB_ATP_T* parser, std::uint32_t instance, const M2MB_ATP_PARAM_T& input);
};

void on_event(M2MB_ATP_T* parser, std::uint32_t event, std::uint32_t size, const void* data,
              void* user) {
    if (event != M2MB_ATP_COMMAND) return;
    EXPECT_EQ(size, 2u);
    const std::uint16_t instance = *static_cast<const std::uint16_t*>(data);
    testing_kernel::spawn("handler", 231, [=] {
        M2MB_ATP_PARAM_T* input;
        EXPECT_EQ(1, m2mb_atp_get_input_data(parser, instance, &input));
        static_cast<const Handler*>(user)->handle(parser, instance, *input);
    });
}

constexpr std::uint32_t kAlways = M2MB_ATP_WITHOUT_SIM | M2MB_ATP_WITHOUT_PIN;

constexpr Handler kHandlers[] = {
    {"e", kAlways,
     [](M2MB_ATP_T* parser, std::uint32_t instance, const M2MB_ATP_PARAM_T& input) {
         const std::string setting = "E"s + (input.count != 0 ? input.parameters[0] : "0");
         const int set = m2mb_atp_at_command_conf(parser, instance, setting.c_str(), 0, nullptr);
         m2mb_atp_release(parser, instance, set == 1 ? M2MB_ATP_OK : M2MB_ATP_CME_ERROR, 4);
     }},
    {"+IFC", kAlways,
     [](M2MB_ATP_T* parser, std::uint32_t instance, const M2MB_ATP_PARAM_T& input) {
         const bool reads = input.type == M2MB_ATP_READ, tests = input.type == M2MB_ATP_TEST;
         if (reads) m2mb_atp_msgout(parser, instance, "+IFC: 0,0");
         if (tests) m2mb_atp_msgout(parser, instance, "+IFC: (0,2),(0,2)");
         m2mb_atp_release(parser, instance, reads || tests ? M2MB_ATP_OK : M2MB_ATP_CME_ERROR, 4);
     }},
    // Answers with what it got: "type:text|first|second".
    {"#SHOW", kAlways | M2MB_ATP_HIDDEN,
     [](M2MB_ATP_T* parser, std::uint32_t instance, const M2MB_ATP_PARAM_T& input) {
         std::string line =
             std::to_string(input.type) + ":" + std::string(input.text, input.length);
         for (int i = 0; i < input.count; ++i) line += "|"s + input.parameters[i];
         m2mb_atp_msgout(parser, instance, line.c_str());
         m2mb_atp_release(parser, instance, M2MB_ATP_OK, 0);
     }},
    {"+NEEDSSIM", 0,
     [](M2MB_ATP_T* parser, std::uint32_t instance, const M2MB_ATP_PARAM_T&) {
         m2mb_atp_release(parser, instance, M2MB_ATP_OK, 0);
     }},
    {"+SLOW", kAlways,
     [](M2MB_ATP_T* parser, std::uint32_t instance, const M2MB_ATP_PARAM_T&) {
         testing_kernel::sleep_ms(5000);
         m2mb_atp_release(parser, instance, M2MB_ATP_OK, 0);
     }},
};

void run(std::function<void(M2MB_ATP_T* parser)> body) {
    testing_atp::run([&](M2MB_ATP_T* parser) {
        for (const Handler& handler : kHandlers) {
            EXPECT_EQ(1, m2mb_atp_register(parser, handler.name, handler.flags, on_event,
                                           const_cast<Handler*>(&handler)));
        }
        for (const int instance : {0, 1}) {
            EXPECT_EQ(1, m2mb_atp_at_command_conf(parser, instance, "E0", 0, nullptr));
        }
        body(parser);
    });
}

constexpr char kOk[] = "\r\nOK\r\n";
constexpr char kError[] = "\r\nERROR\r\n";

TEST(Dialogue, OfAHostAndTheModule) {
    run([](M2MB_ATP_T* parser) {
        EXPECT_EQ(1, m2mb_atp_at_command_conf(parser, 0, "E1", 0, nullptr));
        EXPECT_EQ(talk("AT\r"), "AT\r\r\nOK\r\n");
        EXPECT_EQ(talk("ATE0\r"), "ATE0\r\r\nOK\r\n");
        EXPECT_EQ(talk("AT\r"), kOk);
        const std::string both = "\r\n+IFC: 0,0\r\n\r\n+IFC: (0,2),(0,2)\r\n\r\nOK\r\n";
        EXPECT_EQ(talk("AT+IFC?;+IFC=?\r"), both);
        EXPECT_EQ(talk("A/"), both);
        EXPECT_EQ(talk("AT+IFC=1,1\r"), kError);
        EXPECT_EQ(talk("AT+CMEE=2\r"), kOk);
        EXPECT_EQ(talk("AT+IFC=1,1\r"), "\r\n+CME ERROR: operation not supported\r\n");
        EXPECT_EQ(talk("AT+IFC?x\r"), kError);
        EXPECT_EQ(talk("AT+CMEE=1\r"), kOk);
        EXPECT_EQ(talk("AT+IFC=1,1\r"), "\r\n+CME ERROR: 4\r\n");
        EXPECT_EQ(talk("AT+CSQ;+IFC?\r"),
                  "\r\n+CSQ: 24,99\r\n\r\nOK\r\n\r\n+IFC: 0,0\r\n\r\nOK\r\n");
    });
}

TEST(Dialogue, TakesLinesApart) {
    std::string many = "1";
    for (int i = 2; i <= 33; ++i) many += "," + std::to_string(i);
    std::string split = "|1";
    for (int i = 2; i <= 32; ++i) split += "|" + std::to_string(i);
    const auto shown = [](const std::string& line) { return "\r\n" + line + "\r\n\r\nOK\r\n"; };
    const struct {
        std::string typed, received;
    } kCases[] = {
        {"at", kOk},
        {"AT ; ;", kOk},
        {"AT#SHOW", shown("3:")},
        {"at # show = 1 , 2", shown("0:1 , 2|1 | 2")},
        {"AT#SHOW ?", shown("1:")},
        {"AT#SHOW=?", shown("2:")},
        {"AT#SHOW=", shown("4:")},
        {"AT#SHOW=1,\"a,;b\",3", shown("0:1,\"a,;b\",3|1|\"a,;b\"|3")},
        {"AT#SHOW=,", shown("0:,||")},
        {"AT#SHOW=" + many, shown("0:" + many + split + ",33")},
        {"AT+IFC=", kError},
        {"AT#SHOW=\"a;#SHOW", kError},
        {"AT#SHOW==1", kError},
        {"AT#SHOW?=", kError},
        {"AT#SHOW? x", kError},
        {"AT+", kError},
        {"AT&", kError},
        {"AT+" + std::string(1024, 'N'), kError},
        {"AT+IFC?;+IFC?x;+IFC?", "\r\n+IFC: 0,0\r\n\r\nERROR\r\n"},
        {"AT+CSQ;", "\r\n+CSQ: 24,99\r\n\r\nOK\r\n"},
        {"AT+CMEE=0;+CSQ", "\r\nOK\r\n\r\n+CSQ: 24,99\r\n\r\nOK\r\n"},
        {"AT+NOBODY;+IFC?", kError},
        // A semicolon in quotes separates nothing on its way to the modem either.
        {"AT+CGDCONT=7,\"IP\",\"a;b\"", kOk},
    };
    run([&](M2MB_ATP_T*) {
        for (const auto& [typed, received] : kCases)
            EXPECT_EQ(talk(typed + "\r"), received) << typed;
        EXPECT_NE(talk("AT+CGDCONT?\r").find("\"a;b\""), std::string::npos);
    });
}

TEST(Dialogue, TakesWhateverIsTyped) {
    const std::string longest = "AT#SHOW=" + std::string(4090, 'x');  // 4 characters too many
    const std::string kept = std::string(4096 - 6, 'x');
    const struct {
        std::string typed, received;
    } kCases[] = {
        {"A/", kOk},  // nothing has run yet
        {"noise AT#SHOW?x\b\r", "\r\n1:\r\n\r\nOK\r\n"},
        {"AT#SHO\b\b\b\b\bTwrong\b\b\b\b\b+IFC?\r", "\r\n+IFC: 0,0\r\n\r\nOK\r\n"},
        {"AT\b\b\b\b\b", ""},
        {"A/", "\r\n+IFC: 0,0\r\n\r\nOK\r\n"},
        {"AT#/", "\r\n+IFC: 0,0\r\n\r\nOK\r\n"},
        {"AT##", ""},
        {"\r", kError},
        {"AT#SHOW=a\0b\r"s, "\r\n0:a\r\n\r\nOK\r\n"},
        {"\0\0\xFF\x80\r"s, ""},
        {"AT\rAT\rAT\r", "\r\nOK\r\n\r\nOK\r\n\r\nOK\r\n"},
        {"AT#SHOW\rAT#SHOW\r", "\r\n3:\r\n\r\nOK\r\n"},  // the rest came too early
        {"AT\r", kOk},
    };
    run([&](M2MB_ATP_T*) {
        for (const auto& [typed, received] : kCases) EXPECT_EQ(talk(typed), received) << typed;
        EXPECT_EQ(talk(longest + "\r"), "\r\n0:" + kept + "|" + kept + "\r\n\r\nOK\r\n");
        EXPECT_EQ(talk("AT\r"), kOk);
    });
}

}  // namespace
